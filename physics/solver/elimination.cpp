#include "physics/solver/elimination.hpp"

#include <tbb/enumerable_thread_specific.h>

namespace orvan::physics::solver
{

Elimination::Elimination(const Lists& neighbours)
{
    const std::vector<Joint> joints = Dissect(neighbours);
    std::vector<int> nodeOf(neighbours.size());
    std::vector<int> order(neighbours.size());
    for (int number = 0, next = 0; number < static_cast<int>(joints.size()); ++number)
        for (const int vertex : joints[number].vertices)
        {
            nodeOf[vertex] = number;
            order[vertex] = next++;
        }

    std::vector<int> placeAt(neighbours.size());
    std::vector<int> marks(neighbours.size(), -1);
    for (int number = 0; number < static_cast<int>(joints.size()); ++number)
    {
        // Later vertices that its own ones are connected with, or those that are eliminated below it.
        std::vector<int> dependents;
        const auto add = [&](int vertex)
        {
            const int later = nodeOf[vertex];
            if (later > number && joints[later].first <= number &&
                std::exchange(marks[vertex], number) != number)
                dependents.push_back(vertex);
        };
        for (const int vertex : joints[number].vertices)
            std::ranges::for_each(neighbours[vertex], add);
        for (const int child : joints[number].children)
            if (child >= 0)
                std::ranges::for_each(GetDependents(nodes_[child]), add);
        std::ranges::sort(dependents, {}, [&](int vertex) { return order[vertex]; });
        AddNode(joints[number], dependents, placeAt);
    }
}

void Elimination::AddNode(const Joint& joint, std::span<const int> dependents, std::vector<int>& placeAt)
{
    Node node;
    node.first = joint.first;
    std::ranges::copy(joint.children, node.children);
    node.firstVertex = static_cast<int>(vertices_.size());
    node.ownNum = static_cast<int>(joint.vertices.size());
    node.allNum = node.ownNum + static_cast<int>(dependents.size());
    vertices_.insert(vertices_.end(), joint.vertices.begin(), joint.vertices.end());
    vertices_.insert(vertices_.end(), dependents.begin(), dependents.end());

    for (int index = 0; index < node.allNum; ++index)
        placeAt[vertices_[node.firstVertex + index]] = node.GetPlace(index);
    node.branchSize = node.ownNum;
    for (const int child : joint.children)
    {
        if (child < 0)
            continue;
        node.branchSize += nodes_[child].branchSize;
        nodes_[child].firstTarget = static_cast<int>(targets_.size());
        for (const int vertex : GetDependents(nodes_[child]))
            targets_.push_back(placeAt[vertex]);
    }

    node.firstPlace = static_cast<int>(places_.size());
    places_.resize(places_.size() + node.GetPlacesNum());
    inverses_.resize(places_.size());
    node.firstFactor = factors_.size();
    std::size_t factorsNum = 0;
    for (int column = 0; column < node.GetPaddedNum(); column += 4)
        factorsNum += node.GetPlacesNum() - column;
    factors_.resize(factors_.size() + factorsNum);
    nodes_.push_back(node);
}

std::vector<int> Elimination::GetOrder() const
{
    std::vector<int> order;
    for (const Node& node : nodes_)
        std::ranges::copy(GetOwn(node), std::back_inserter(order));
    return order;
}

void Elimination::Renumber(std::span<const int> numbers)
{
    for (int& vertex : vertices_)
        vertex = numbers[vertex];
}

std::span<const int> Elimination::GetOwn(const Node& node) const
{
    return {vertices_.data() + node.firstVertex, static_cast<std::size_t>(node.ownNum)};
}

std::span<const int> Elimination::GetDependents(const Node& node) const
{
    return {vertices_.data() + node.firstVertex + node.ownNum,
            vertices_.data() + node.firstVertex + node.allNum};
}

/// What is given for the vertices and their neighbours.
struct Elimination::Equations
{
    const Lists& neighbours;
    std::span<const float> inverseMasses;
    std::span<const float> anchors;
    /// For each vertex, how stiff its connections are, and the node that it belongs to.
    std::vector<const float*> stiffnessAt;
    std::vector<int> nodeOf;
};

/// The equations of a node's vertices and their dependents, row by row. Those above the diagonal mean
/// nothing.
struct Elimination::Front
{
    float& At(int row, int column) { return rows[row * width + column / 4][column % 4]; }

    int width = 0;
    std::vector<Lanes> rows;
};

void Elimination::Factor(const Lists& neighbours, std::span<const float> inverseMasses,
                         std::span<const float> anchors, std::span<const float> stiffness)
{
    Equations equations = {neighbours, inverseMasses, anchors, {}, std::vector<int>(neighbours.size())};
    const float* first = stiffness.data();
    for (int vertex = 0; vertex < static_cast<int>(neighbours.size()); ++vertex)
    {
        equations.stiffnessAt.push_back(first);
        first += neighbours[vertex].size();
    }
    for (int number = 0; number < static_cast<int>(nodes_.size()); ++number)
        for (const int vertex : GetOwn(nodes_[number]))
            equations.nodeOf[vertex] = number;

    std::vector<Front> fronts(nodes_.size());
    tbb::enumerable_thread_specific<std::vector<int>> placeAt(neighbours.size(), -1);
    if (!nodes_.empty())
        Climb(static_cast<int>(nodes_.size()) - 1,
              [&](const Node& node)
              {
                  const auto number = &node - nodes_.data();
                  fronts[number] = Enter(node, equations, placeAt.local());
                  for (const int child : node.children)
                      if (child >= 0)
                          TakeOver(nodes_[child], std::exchange(fronts[child], {}), fronts[number]);
                  Eliminate(node, fronts[number]);
              });
}

Elimination::Front Elimination::Enter(const Node& node, const Equations& equations, std::vector<int>& placeAt)
{
    const auto number = &node - nodes_.data();
    Front front;
    front.width = (node.GetPlacesNum() + 3) / 4;
    front.rows.resize(static_cast<std::size_t>(front.width) * node.GetPlacesNum());
    const std::span<const int> all = {vertices_.data() + node.firstVertex,
                                      static_cast<std::size_t>(node.allNum)};
    for (int index = 0; index < node.allNum; ++index)
        placeAt[all[index]] = node.GetPlace(index);
    for (int place = 0; place < node.ownNum; ++place)
    {
        const int vertex = all[place];
        const float inverseMass = equations.inverseMasses[vertex];
        const float mass = inverseMass > 0 ? equations.anchors[vertex] + 1 / inverseMass : 0;
        inverses_[node.firstPlace + place] = mass; // until it is eliminated
        float sum = mass;
        const float* stiffness = equations.stiffnessAt[vertex];
        for (const int other : equations.neighbours[vertex])
        {
            const float value = *stiffness++;
            sum += value;
            const int otherNode = equations.nodeOf[other];
            if (placeAt[other] > place)
                front.At(placeAt[other], place) -= value;
            else if (placeAt[other] < 0 && (otherNode < node.first || otherNode > number))
                sum += value; // Nothing is known of the other one, which may go the opposite way.
        }
        front.At(place, place) += sum;
    }
    for (const int vertex : all)
        placeAt[vertex] = -1;
    return front;
}

void Elimination::TakeOver(const Node& child, Front from, Front& front) const
{
    const int first = child.GetPaddedNum();
    const int count = child.allNum - child.ownNum;
    const int* const targets = targets_.data() + child.firstTarget;
    for (int row = 0; row < count; ++row)
        for (int column = 0; column <= row; ++column)
            front.At(targets[row], targets[column]) += from.At(first + row, first + column);
}

void Elimination::Eliminate(const Node& node, Front& front)
{
    const int size = node.GetPlacesNum();
    const int width = front.width;
    Lanes* factors = factors_.data() + node.firstFactor;
    std::vector<std::array<Lanes, 4>> across(width); // factors of four columns, for four rows each
    for (int column = 0; column < node.GetPaddedNum(); column += 4)
    {
        float* const inverses = inverses_.data() + node.firstPlace + column;
        for (int row = column; row < size; ++row)
        {
            Lanes& values = front.rows[row * width + column / 4];
            Lanes factor = {};
            const int lanesNum = std::min(row - column, 4);
            for (int lane = 0; lane <= std::min(lanesNum, 3); ++lane)
            {
                for (int before = 0; before < lane; ++before)
                    values[lane] -= values[before] * (lane < lanesNum ? factors[lane] : factor)[before];
                if (lane < lanesNum)
                    factor[lane] = values[lane] * inverses[lane];
                else if (inverses[lane] > 0) // Whatever is rounded, nothing gets lighter than it is.
                    inverses[lane] = 1 / std::max(values[lane], inverses[lane]);
            }
            factors[row - column] = factor;
            for (int lane = 0; lane < 4; ++lane)
                across[row / 4][lane][row % 4] = factor[lane];
        }
        for (int row = column + 4; row < size; ++row)
        {
            Lanes* const values = front.rows.data() + row * width;
            const Lanes own = values[column / 4];
            for (int other = column / 4 + 1; other <= row / 4; ++other)
                values[other] -= across[other][0] * own[0] + across[other][1] * own[1] +
                                 (across[other][2] * own[2] + across[other][3] * own[3]);
        }
        factors += size - column;
    }
}

template <typename Visit>
void Elimination::ForTargets(const Node& node, const Visit& visit)
{
    for (const int number : node.children)
    {
        if (number < 0)
            continue;
        const Node& child = nodes_[number];
        Lanes* const left = places_.data() + child.firstPlace + child.GetPaddedNum();
        const int* const targets = targets_.data() + child.firstTarget;
        for (int index = 0; index < child.allNum - child.ownNum; ++index)
            visit(targets[index], left[index]);
    }
}

void Elimination::ReduceNode(const Node& node)
{
    Lanes* const places = places_.data() + node.firstPlace;
    const int size = node.GetPlacesNum();
    const int padded = node.GetPaddedNum();
    std::fill(places + node.ownNum, places + size, Lanes{});
    ForTargets(node, [&](int target, Lanes& left) { places[target] += left; });
    const Lanes* factors = factors_.data() + node.firstFactor;
    for (int column = 0; column < padded; column += 4)
    {
        Lanes* const own = places + column;
        const Lanes first = own[0];
        const Lanes second = own[1] - first * factors[1][0];
        const Lanes third = own[2] - first * factors[2][0] - second * factors[2][1];
        const Lanes fourth = own[3] - first * factors[3][0] - second * factors[3][1] - third * factors[3][2];
        own[1] = second;
        own[2] = third;
        own[3] = fourth;
        const int count = size - column;
        for (int row = 4; row < count; ++row)
        {
            const Lanes factor = factors[row];
            own[row] -= first * factor[0] + second * factor[1] + (third * factor[2] + fourth * factor[3]);
        }
        factors += count;
    }
}

void Elimination::ExpandNode(const Node& node)
{
    Lanes* const places = places_.data() + node.firstPlace;
    const int size = node.GetPlacesNum();
    const int padded = node.GetPaddedNum();
    const float* const inverses = inverses_.data() + node.firstPlace;
    // Its parent has left there what the dependents have moved.
    const Lanes* factors = factors_.data() + node.firstFactor;
    for (int column = 0; column < padded; column += 4)
        factors += size - column;
    for (int column = padded - 4; column >= 0; column -= 4)
    {
        const int count = size - column;
        factors -= count;
        Lanes* const own = places + column;
        // Two rows at once, as each sum would have to wait for the one before. They go backwards, as the
        // columns do: the processor fetches factors ahead that are read in one direction.
        Lanes sums[4] = {};
        Lanes others[4] = {};
        int row = count - 1;
        for (; row > 4; row -= 2)
        {
            const Lanes factor = factors[row];
            const Lanes way = own[row];
            const Lanes otherFactor = factors[row - 1];
            const Lanes otherWay = own[row - 1];
            sums[0] += way * factor[0];
            sums[1] += way * factor[1];
            sums[2] += way * factor[2];
            sums[3] += way * factor[3];
            others[0] += otherWay * otherFactor[0];
            others[1] += otherWay * otherFactor[1];
            others[2] += otherWay * otherFactor[2];
            others[3] += otherWay * otherFactor[3];
        }
        for (int lane = 0; lane < 4; ++lane)
            sums[lane] += others[lane] + (row == 4 ? own[row] * factors[row][lane] : Lanes{});
        own[3] = own[3] * inverses[column + 3] - sums[3];
        own[2] = own[2] * inverses[column + 2] - sums[2] - own[3] * factors[3][2];
        own[1] = own[1] * inverses[column + 1] - sums[1] - own[3] * factors[3][1] - own[2] * factors[2][1];
        own[0] = own[0] * inverses[column] - sums[0] - own[3] * factors[3][0] - own[2] * factors[2][0] -
                 own[1] * factors[1][0];
    }
    ForTargets(node, [&](int target, Lanes& left) { left = places[target]; });
}

} // namespace orvan::physics::solver
