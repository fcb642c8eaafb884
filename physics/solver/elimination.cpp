#include "physics/solver/elimination.hpp"

#include <ranges>

namespace orvan::physics::solver
{

namespace
{

constexpr std::size_t kLeafSize = 24;
/// Each phase works on the branches that end at this depth.
constexpr int kPhaseDepths[] = {4, 2, 0};

} // namespace

Elimination::Elimination(const Lists& neighbours) : marks_(neighbours.size(), -1)
{
    for (auto& distances : distances_)
        distances.resize(neighbours.size());
    std::vector<int> all(neighbours.size());
    std::iota(all.begin(), all.end(), 0);
    if (all.empty())
        return;
    Dissect(neighbours, std::move(all), 0);

    // What each node depends on: later vertices that it or its children are connected with.
    std::vector<int> nodeOf(neighbours.size());
    std::vector<int> order(neighbours.size());
    int next = 0;
    for (int node = 0; node < static_cast<int>(nodes_.size()); ++node)
        for (int index = 0; index < nodes_[node].ownNum; ++index)
        {
            const int vertex = vertices_[nodes_[node].firstVertex + index];
            nodeOf[vertex] = node;
            order[vertex] = next++;
        }
    std::vector<int> own = std::move(vertices_);
    vertices_.clear();
    std::vector<int> placeAt(neighbours.size());
    int placesNum = 0;
    std::vector<int> mark(neighbours.size(), -1);
    for (int number = 0; number < static_cast<int>(nodes_.size()); ++number)
    {
        Node& node = nodes_[number];
        const int firstOwn = node.firstVertex;
        node.firstVertex = static_cast<int>(vertices_.size());
        std::vector<int> dependents;
        const auto add = [&](int vertex)
        {
            if (nodeOf[vertex] > number && std::exchange(mark[vertex], number) != number)
                dependents.push_back(vertex);
        };
        for (int index = 0; index < node.ownNum; ++index)
        {
            const int vertex = own[firstOwn + index];
            vertices_.push_back(vertex);
            for (const int neighbour : neighbours[vertex])
                add(neighbour);
        }
        for (const int child : node.children)
            if (child >= 0)
                for (int index = nodes_[child].ownNum; index < nodes_[child].allNum; ++index)
                    add(vertices_[nodes_[child].firstVertex + index]);
        std::ranges::sort(dependents, {}, [&](int vertex) { return order[vertex]; });
        vertices_.insert(vertices_.end(), dependents.begin(), dependents.end());
        node.allNum = node.ownNum + static_cast<int>(dependents.size());
        node.firstPlace = placesNum;
        placesNum += node.GetPlacesNum();

        for (int index = 0; index < node.allNum; ++index)
            placeAt[vertices_[node.firstVertex + index]] =
                index < node.ownNum ? index : index - node.ownNum + node.GetPaddedNum();
        for (const int child : node.children)
        {
            if (child < 0)
                continue;
            nodes_[child].firstTarget = static_cast<int>(targets_.size());
            for (int index = nodes_[child].ownNum; index < nodes_[child].allNum; ++index)
                targets_.push_back(placeAt[vertices_[nodes_[child].firstVertex + index]]);
        }
        node.firstFactor = factors_.size();
        std::size_t size = 0;
        for (int column = 0; column < node.GetPaddedNum(); column += 4)
            size += node.GetPlacesNum() - column;
        factors_.resize(factors_.size() + size);
    }
    places_.resize(placesNum);
    inverses_.resize(placesNum);

    // Whole branches first, and then what holds them together. Waking threads takes longer than the rest.
    const auto getPhase = [](const Node& node) {
        return std::ranges::find_if(kPhaseDepths, [&](int depth) { return node.depth >= depth; }) -
               kPhaseDepths;
    };
    phases_.resize(std::size(kPhaseDepths));
    std::vector<int> taskOf(nodes_.size(), -1);
    for (int number = static_cast<int>(nodes_.size()) - 1; number >= 0; --number)
    {
        const auto phase = getPhase(nodes_[number]);
        if (taskOf[number] < 0)
        {
            taskOf[number] = static_cast<int>(phases_[phase].size());
            phases_[phase].emplace_back();
        }
        phases_[phase][taskOf[number]].push_back(number);
        for (const int child : nodes_[number].children)
            if (child >= 0 && getPhase(nodes_[child]) == phase)
                taskOf[child] = taskOf[number];
    }
    for (auto& phase : phases_)
        for (auto& task : phase)
            std::ranges::reverse(task);
    std::erase_if(phases_, [](const auto& phase) { return phase.empty(); });
}

std::vector<int> Elimination::GetOrder() const
{
    std::vector<int> order;
    for (const Node& node : nodes_)
        order.insert(order.end(), vertices_.begin() + node.firstVertex,
                     vertices_.begin() + node.firstVertex + node.ownNum);
    return order;
}

void Elimination::Renumber(std::span<const int> numbers)
{
    for (int& vertex : vertices_)
        vertex = numbers[vertex];
}

int Elimination::Dissect(const Lists& neighbours, std::vector<int> vertices, int depth)
{
    Node node;
    node.depth = depth;
    if (vertices.size() > kLeafSize)
    {
        const int inside = marksNum_++;
        for (const int vertex : vertices)
            marks_[vertex] = inside;
        // Returns the vertices that can be reached, by their distances.
        const auto walk = [&](int start, std::vector<int>& distances)
        {
            const int visited = marksNum_++;
            std::vector<int> found = {start};
            marks_[start] = visited;
            distances[start] = 0;
            for (std::size_t next = 0; next < found.size(); ++next)
                for (const int neighbour : neighbours[found[next]])
                    if (marks_[neighbour] == inside)
                    {
                        marks_[neighbour] = visited;
                        distances[neighbour] = distances[found[next]] + 1;
                        found.push_back(neighbour);
                    }
            for (const int vertex : found)
                marks_[vertex] = inside;
            return found;
        };
        std::vector<int> halves[2];
        std::vector<int> between;
        std::vector<int> found = walk(vertices.front(), distances_[0]);
        if (found.size() < vertices.size())
        {
            // Parts that have nothing to do with each other.
            const int taken = marksNum_++;
            for (const int vertex : vertices)
            {
                if (marks_[vertex] != inside)
                    continue;
                found = walk(vertex, distances_[0]);
                for (const int other : found)
                    marks_[other] = taken;
                std::vector<int>& half = halves[halves[0].size() > halves[1].size()];
                half.insert(half.end(), found.begin(), found.end());
            }
        }
        else
        {
            const int start = walk(found.back(), distances_[0]).back();
            const int end = walk(start, distances_[0]).back();
            walk(end, distances_[1]);
            // The middle between both ends, smoothed, as steps along the edges have too many ties.
            std::vector<float> values[2] = {std::vector<float>(vertices.size()),
                                            std::vector<float>(vertices.size())};
            std::vector<int>& numbers = distances_[1];
            for (std::size_t index = 0; index < vertices.size(); ++index)
                values[0][index] =
                    static_cast<float>(distances_[0][vertices[index]] - distances_[1][vertices[index]]);
            for (std::size_t index = 0; index < vertices.size(); ++index)
                numbers[vertices[index]] = static_cast<int>(index);
            constexpr int kSmoothings = 10;
            for (int smoothing = 0; smoothing < kSmoothings; ++smoothing)
            {
                for (std::size_t index = 0; index < vertices.size(); ++index)
                {
                    float sum = values[0][index];
                    float count = 1;
                    for (const int neighbour : neighbours[vertices[index]])
                        if (marks_[neighbour] == inside)
                        {
                            sum += values[0][numbers[neighbour]];
                            ++count;
                        }
                    values[1][index] = sum / count;
                }
                values[0].swap(values[1]);
            }
            std::vector<int> sorted(vertices.size());
            std::iota(sorted.begin(), sorted.end(), 0);
            const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
            std::ranges::nth_element(sorted, middle, {},
                                     [&](int index) { return std::pair(values[0][index], index); });
            const int second = marksNum_++;
            for (auto at = middle; at != sorted.end(); ++at)
                marks_[vertices[*at]] = second;
            for (const int vertex : vertices)
            {
                const bool isSecond = marks_[vertex] == second;
                const bool touches =
                    !isSecond && std::ranges::any_of(neighbours[vertex], [&](int neighbour)
                                                     { return marks_[neighbour] == second; });
                (touches ? between : halves[isSecond]).push_back(vertex);
            }
        }
        vertices = std::move(between);
        for (int half = 0; half < 2; ++half)
            if (!halves[half].empty())
                node.children[half] = Dissect(neighbours, std::move(halves[half]), depth + 1);
    }
    node.firstVertex = static_cast<int>(vertices_.size());
    node.ownNum = static_cast<int>(vertices.size());
    vertices_.insert(vertices_.end(), vertices.begin(), vertices.end());
    nodes_.push_back(node);
    return static_cast<int>(nodes_.size()) - 1;
}

void Elimination::Factor(const Lists& neighbours, std::span<const float> inverseMasses,
                         std::span<const float> anchors, std::span<const float> stiffness)
{
    std::vector<int> starts(neighbours.size() + 1);
    for (std::size_t vertex = 0; vertex < neighbours.size(); ++vertex)
        starts[vertex + 1] = starts[vertex] + static_cast<int>(neighbours[vertex].size());
    std::vector<std::vector<float>> rests(nodes_.size()); // what each node leaves to its parent
    std::vector<int> placeAt(neighbours.size(), -1);
    std::vector<float> front;
    for (std::size_t number = 0; number < nodes_.size(); ++number)
    {
        const Node& node = nodes_[number];
        const int size = node.GetPlacesNum();
        const int padded = node.GetPaddedNum();
        front.assign(static_cast<std::size_t>(size) * size, 0); // row by row, the lower half
        const int* const vertices = vertices_.data() + node.firstVertex;
        for (int index = 0; index < node.allNum; ++index)
            placeAt[vertices[index]] = index < node.ownNum ? index : index - node.ownNum + padded;
        for (int place = 0; place < node.ownNum; ++place)
        {
            const int vertex = vertices[place];
            const float inverseMass = inverseMasses[vertex];
            float sum = anchors[vertex] + (inverseMass > 0 ? 1 / inverseMass : 0);
            const auto others = neighbours[vertex];
            for (std::size_t index = 0; index < others.size(); ++index)
            {
                const float value = stiffness[starts[vertex] + index];
                sum += value;
                const int other = placeAt[others[index]];
                if (other > place)
                    front[static_cast<std::size_t>(other) * size + place] -= value;
            }
            front[static_cast<std::size_t>(place) * size + place] += sum;
        }
        for (int index = 0; index < node.allNum; ++index)
            placeAt[vertices[index]] = -1;
        for (const int child : node.children)
        {
            if (child < 0)
                continue;
            const int count = nodes_[child].allNum - nodes_[child].ownNum;
            const int* const targets = targets_.data() + nodes_[child].firstTarget;
            for (int row = 0; row < count; ++row)
                for (int column = 0; column <= row; ++column)
                    front[static_cast<std::size_t>(targets[row]) * size + targets[column]] +=
                        rests[child][static_cast<std::size_t>(row) * count + column];
            rests[child] = {};
        }

        std::vector<float> scaled(size);
        for (int column = 0; column < padded; ++column)
        {
            const bool moves = column < node.ownNum && inverseMasses[vertices[column]] > 0;
            const float inverse = moves ? 1 / front[static_cast<std::size_t>(column) * size + column] : 0;
            inverses_[node.firstPlace + column] = inverse;
            for (int row = column + 1; row < size; ++row)
            {
                float& value = front[static_cast<std::size_t>(row) * size + column];
                scaled[row] = value;
                value *= inverse;
            }
            for (int row = column + 1; row < size; ++row)
            {
                float* const values = front.data() + static_cast<std::size_t>(row) * size;
                const float factor = values[column];
                if (factor != 0)
                    for (int other = column + 1; other <= row; ++other)
                        values[other] -= factor * scaled[other];
            }
        }
        Lanes* factor = factors_.data() + node.firstFactor;
        for (int column = 0; column < padded; column += 4)
            for (int row = column; row < size; ++row, ++factor)
                for (int lane = 0; lane < 4; ++lane)
                    (*factor)[lane] =
                        row > column + lane ? front[static_cast<std::size_t>(row) * size + column + lane] : 0;
        const int count = size - padded;
        rests[number].resize(static_cast<std::size_t>(count) * count);
        for (int row = 0; row < count; ++row)
            std::copy_n(front.data() + static_cast<std::size_t>(row + padded) * size + padded, row + 1,
                        rests[number].data() + static_cast<std::size_t>(row) * count);
    }
}

void Elimination::ReduceNode(const Node& node)
{
    Lanes* const places = places_.data() + node.firstPlace;
    const int size = node.GetPlacesNum();
    const int padded = node.GetPaddedNum();
    std::fill(places + node.ownNum, places + size, Lanes{});
    for (const int number : node.children)
    {
        if (number < 0)
            continue;
        const Node& child = nodes_[number];
        const Lanes* const left = places_.data() + child.firstPlace + child.GetPaddedNum();
        const int* const targets = targets_.data() + child.firstTarget;
        for (int index = 0; index < child.allNum - child.ownNum; ++index)
            places[targets[index]] += left[index];
    }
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
        // Two rows at once, as each sum would have to wait for the one before.
        Lanes sums[4] = {};
        Lanes others[4] = {};
        int row = 4;
        for (; row + 1 < count; row += 2)
        {
            const Lanes factor = factors[row];
            const Lanes way = own[row];
            const Lanes otherFactor = factors[row + 1];
            const Lanes otherWay = own[row + 1];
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
            sums[lane] += others[lane] + (row < count ? own[row] * factors[row][lane] : Lanes{});
        own[3] = own[3] * inverses[column + 3] - sums[3];
        own[2] = own[2] * inverses[column + 2] - sums[2] - own[3] * factors[3][2];
        own[1] = own[1] * inverses[column + 1] - sums[1] - own[3] * factors[3][1] - own[2] * factors[2][1];
        own[0] = own[0] * inverses[column] - sums[0] - own[3] * factors[3][0] - own[2] * factors[2][0] -
                 own[1] * factors[1][0];
    }
    for (const int number : node.children)
    {
        if (number < 0)
            continue;
        const Node& child = nodes_[number];
        Lanes* const left = places_.data() + child.firstPlace + child.GetPaddedNum();
        const int* const targets = targets_.data() + child.firstTarget;
        for (int index = 0; index < child.allNum - child.ownNum; ++index)
            left[index] = places[targets[index]];
    }
}

} // namespace orvan::physics::solver
