/*
 * Keeps copies of what the simulator holds for the vertices and connections of a body, so that
 * parts of them can be changed. Load() fetches a category when it is first needed, the setters
 * change the copies and mark the material as pending, and Commit() sends marked categories back as
 * a whole. SetProperties() differs: it hands a material's record to the simulator at once, and
 * then brings those copies in line that are loaded already.
 */
#include "physics/common/rir/body_data.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/sides.hpp"
#include "physics/common/garment_cloth.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics::rir
{

using numeric::Edge;
using numeric::geometry::IsInside;

using Properties = MaterialProperties;

namespace
{

// For values that lie outside of kMaterialProperties or belong to connections rather than
// vertices. Nothing found stays nothing, 1.5 becomes 1, and what is no number becomes 0.
std::optional<float> FetchShare(const TagTree& properties, const rt::bits::ttree::Path& path)
{
    const auto number = FetchOptional<float>(properties, path);
    return number ? std::optional(ToShare(*number)) : std::nullopt;
}

/// The connection's ends as vertices of the material.
Edge EdgeOf(const Connection& connection, unsigned firstVertex)
{
    // Vertices count through all materials of the body: with a first vertex of 100, the ends 103
    // and 105 become 3 and 5. An end in another material gets a number outside of this one's
    // range, so it matches no pair of this material's own vertices.
    return numeric::geometry::MakeEdgeKey(static_cast<int>(connection.vertexA - firstVertex),
                                          static_cast<int>(connection.vertexB - firstVertex));
}

} // namespace

// Groups the properties by the call that moves them, since one call may take several arrays at
// once. What the table doesn't name, such as the inverse mass, is moved property by property as
// kOthers.
BodyData::Category BodyData::CategoryOf(const MaterialProperty& property)
{
    static constexpr std::pair<float Properties::*, Category> kCategories[] = {
        {&Properties::snappingHeight, kSnapping},
        {&Properties::snappingDistance, kSnapping},
        {&Properties::snappingCoefficient, kSnapping},
        {&Properties::frictionDynamic, kFrictions},
        {&Properties::frictionStatic, kFrictions},
        {&Properties::frictionDynamicAmplify, kFrictions},
        {&Properties::frictionStaticAmplify, kFrictions},
        {&Properties::thickness, kThickness},
        {&Properties::damping, kDamping},
        {&Properties::spaceFriction, kSpaceFriction},
        {&Properties::stretchStiffness, kStiffness},
        {&Properties::bendingStiffness, kStiffness},
    };
    const auto* const found =
        std::ranges::find(kCategories, property.member, &std::pair<float Properties::*, Category>::first);
    return found == std::end(kCategories) ? kOthers : found->second;
}

// Tells whether anything is held before the first commit does so. A distance of 1000 with a
// coefficient of 0 holds nothing, while 5 with 0, or 1000 with 0.5, does.
void BodyData::Prepare()
{
    Load(kSnapping);
    for (std::size_t vertex = 0; vertex < snaps_.size(); ++vertex)
        isSnappingActive_ |= IsHeld(ValuesOf(&Properties::snappingDistance)[vertex],
                                    ValuesOf(&Properties::snappingCoefficient)[vertex]);
}

// Fetches a category just once. Fetching it again would overwrite changes in the copies that still
// wait for Commit().
void BodyData::Load(Category category)
{
    if (isLoaded_[category])
        return;
    const std::size_t verticesNum = Simulator().GetVerticesNum();
    // The arrays get their full size first, as the calls below fill them in place.
    for (const MaterialProperty& property : kMaterialProperties)
    {
        if (CategoryOf(property) == category)
            ValuesOf(property) = Array<float>(verticesNum, 0);
    }
    switch (category)
    {
    case kSnapping:
        kernel_.Check(Simulator().QV_GetSnappingsTotal(ValuesOf(&Properties::snappingDistance),
                                                       ValuesOf(&Properties::snappingCoefficient)),
                      "QV_GetSnappingsTotal");
        // A record that isn't filled in has no face and an infinite height, which
        // CommitSnappings() takes as out of range.
        snaps_ = Array<SnapRecord>(verticesNum, SnapRecord());
        Simulator().GetVerticesSnaps(snaps_, ValuesOf(&Properties::snappingHeight));
        break;
    case kFrictions:
        kernel_.Check(Simulator().QV_GetVerticesFrictionsTotal(ValuesOf(&Properties::frictionDynamic),
                                                               ValuesOf(&Properties::frictionStatic),
                                                               ValuesOf(&Properties::frictionDynamicAmplify),
                                                               ValuesOf(&Properties::frictionStaticAmplify)),
                      "QV_GetVerticesFrictionsTotal");
        break;
    case kThickness:
        kernel_.Check(Simulator().QV_GetThicknessesTotal(ValuesOf(&Properties::thickness)),
                      "QV_GetThicknessesTotal");
        break;
    case kDamping:
        kernel_.Check(Simulator().QV_GetDampingsTotal(ValuesOf(&Properties::damping)), "QV_GetDampingsTotal");
        break;
    case kSpaceFriction:
        kernel_.Check(Simulator().QV_GetSpaceFrictionsTotal(ValuesOf(&Properties::spaceFriction)),
                      "QV_GetSpaceFrictionsTotal");
        break;
    case kOthers:
        for (const MaterialProperty& property : kMaterialProperties)
        {
            if (CategoryOf(property) == kOthers)
                kernel_.Check(Simulator().GetPropertyTotal(property.member, ValuesOf(property)),
                              "GetPropertyTotal");
        }
        break;
    case kBraces:
        braceDistances_ = Array<unsigned>(verticesNum, 0);
        braceCoefficients_ = Array<float>(verticesNum, 0);
        kernel_.Check(Simulator().QV_GetBracesTotal(braceDistances_, braceCoefficients_),
                      "QV_GetBracesTotal");
        break;
    default:
        // Stiffness and lengths share the connections, so one fetch loads both. A second one for
        // the other category would drop changes that aren't committed yet.
        LoadConnections();
        isLoaded_[kStiffness] = isLoaded_[kLengths] = true;
    }
    isLoaded_[category] = true;
}

void BodyData::LoadConnections()
{
    connections_.Resize(Simulator().GetConnectionsNum());
    kernel_.Check(Simulator().QV_GetConnectionsTotal(connections_), "QV_GetConnectionsTotal");

    const unsigned verticesNum = Simulator().GetVerticesNum();
    connectionsOfMaterials_.assign(Simulator().GetMaterialsNum(), {});
    for (unsigned material = 0; material < connectionsOfMaterials_.size(); ++material)
    {
        const auto [first, count] = Simulator().GetVertices(material);
        for (int index = 0; const Connection& connection : connections_)
        {
            // The subtraction is unsigned: with a first vertex of 100 and a count of 50, vertex 90
            // wraps to a huge number and fails the same test as vertex 150. One end is enough, so
            // a connection between two materials is listed with both.
            if (connection.vertexA - first < count || connection.vertexB - first < count)
                connectionsOfMaterials_[material].push_back(index);
            ++index;
        }
    }
    std::vector<Edge> starts;
    starts.reserve(connections_.size());
    for (int index = 0; const Connection& connection : connections_)
    {
        // A connection is listed at its vertexA only, so ChangeConnections() has to test just the
        // other end. Those with an end that is no vertex are left out, which keeps the index into
        // marks_ in range there.
        if (connection.vertexA < verticesNum && connection.vertexB < verticesNum)
            starts.push_back({static_cast<int>(connection.vertexA), index});
        ++index;
    }
    connectionsAtVertices_ = numeric::geometry::Lists(verticesNum, starts);
    marks_.assign(verticesNum, 0);
}

// The caller may write to these records, but they are only sent when snapping is pending.
Array<SnapRecord>& BodyData::GetSnaps()
{
    Load(kSnapping);
    return snaps_;
}

std::span<const Connection> BodyData::GetConnections()
{
    Load(kStiffness);
    return connections_;
}

// Replaces a material as a whole. Loaded copies are filled with the same record, so changes of its
// single vertices that still wait in them are dropped.
void BodyData::SetProperties(unsigned material, const TagTree& properties)
{
    MaterialProperties record;
    // The body type comes from the simulator's record, so this has to be read before the document
    // is applied.
    kernel_.Check(Simulator().QV_GetMaterialProperties(material, record), "QV_GetMaterialProperties");
    kernel_.ComposeMaterialProperties(record, record.bodyType, properties);
    kernel_.CheckChange(Simulator().QV_SetMaterialProperties(material, record), "QV_SetMaterialProperties");

    const auto [first, count] = Simulator().GetVertices(material);
    for (const MaterialProperty& property : kMaterialProperties)
    {
        const Category category = CategoryOf(property);
        // What isn't loaded needs no change: Load() will fetch it from the simulator, which has
        // the new record by now. Stiffness belongs to connections and follows below.
        if (category == kStiffness || !IsLoaded(category))
            continue;
        std::fill_n(ValuesOf(property).begin() + first, count, record.*property.member);
        // The simulator has these values already, so nothing of this material waits here any
        // longer. Other materials keep their marks.
        pending_[category].reset(material);
    }
    // The simulator would hold all vertices, however far away they belong.
    if (IsHeld(record.snappingDistance, record.snappingCoefficient))
    {
        // The snaps and heights tell which vertices are out of range, and CommitSnappings()
        // releases those again.
        Load(kSnapping);
        MarkSnappingChanged(material);
    }

    const auto distance = FetchOptional<unsigned>(properties, Tag("Brace") / "Distance");
    const auto coefficient = FetchOptional<float>(properties, Tag("Brace") / "Coefficient");
    if ((distance || coefficient) && IsLoaded(kBraces))
    {
        if (distance)
            std::fill_n(braceDistances_.begin() + first, count, *distance);
        if (coefficient && std::isfinite(*coefficient))
            std::fill_n(braceCoefficients_.begin() + first, count, *coefficient);
        pending_[kBraces].set(material);
    }

    if (!IsLoaded(kStiffness))
        return;
    // Connections that reach into another material are in this list, too, and take the stiffness
    // of this one.
    for (const int index : connectionsOfMaterials_.at(material))
    {
        Connection& connection = connections_[index];
        if (connection.kind == Connection::kStretch)
            connection.stiffness = record.stretchStiffness;
        else if (connection.kind == Connection::kBending)
            connection.stiffness = record.bendingStiffness;
    }
    pending_[kStiffness].reset(material);
}

// The vertices count from the first one of the material. Only the copies change here: what the
// document names is loaded, written and marked, and the simulator gets it with Commit().
void BodyData::SetVerticesProperties(unsigned material, std::span<const int> vertices,
                                     const TagTree& properties)
{
    // Without this, an empty list would still load whole arrays and mark them to be sent.
    if (vertices.empty())
        return;
    const auto [first, count] = Simulator().GetVertices(material);
    const auto change = [&, first = first, count = count](auto& total, const auto& value)
    {
        for (const int vertex : vertices)
        {
            // With a first vertex of 100 and a count of 50, vertex 3 is written at 103. Vertex 60
            // is skipped, as 160 lies behind this material.
            if (IsInside(vertex, count))
                total[first + vertex] = value;
        }
    };
    for (const MaterialProperty& property : kMaterialProperties)
    {
        const Category category = CategoryOf(property);
        const std::optional<float> value =
            category == kStiffness ? std::nullopt : FetchProperty(properties, property);
        if (!value)
            continue;
        // Loading has to come first, since it replaces the array and would wipe out the new value.
        Load(category);
        change(ValuesOf(property), *value);
        pending_[category].set(material);
    }

    const auto distance = FetchOptional<unsigned>(properties, Tag("Brace") / "Distance");
    const auto coefficient = FetchShare(properties, Tag("Brace") / "Coefficient");
    if (distance || coefficient)
    {
        // Larger distances are cut, so 70000 becomes 65535.
        constexpr unsigned kFarthest = 65535;
        Load(kBraces);
        if (distance)
            change(braceDistances_, std::min(*distance, kFarthest));
        if (coefficient)
            change(braceCoefficients_, *coefficient);
        pending_[kBraces].set(material);
    }

    // What is absent stays absent, so a document can change one kind of connection and leave the
    // other alone.
    const auto stretch = FetchShare(properties, Tag("StretchConnection") / "Stiffness");
    const auto bending = FetchShare(properties, Tag("BendingConnection") / "Stiffness");
    if (stretch || bending)
        ChangeConnections(material, vertices, stretch, bending);
}

// Changes connections that have both ends among the vertices. All of these are marked first, so
// that testing the other end takes one lookup instead of a search through the list.
void BodyData::ChangeConnections(unsigned material, std::span<const int> vertices,
                                 std::optional<float> stretch, std::optional<float> bending)
{
    Load(kStiffness);
    const auto [first, count] = Simulator().GetVertices(material);
    // A new number outdates all earlier marks without clearing them. When it overflows to 0, old
    // marks could match again, so they are cleared and counting goes on with 1.
    if (++lastMark_ == 0)
    {
        std::ranges::fill(marks_, 0);
        ++lastMark_;
    }
    for (const int vertex : vertices)
    {
        if (IsInside(vertex, count))
            marks_[first + vertex] = lastMark_;
    }
    for (const int vertex : vertices)
    {
        if (!IsInside(vertex, count))
            continue;
        // With the vertices 3 and 4, a connection from 3 to 4 changes, and one from 3 to 9
        // doesn't. A vertex that is listed twice just sets the same values again.
        for (const int index : connectionsAtVertices_[static_cast<int>(first) + vertex])
        {
            Connection& connection = connections_[index];
            if (marks_[connection.vertexB] != lastMark_)
                continue;
            if (connection.kind == Connection::kStretch)
                connection.stiffness = stretch.value_or(connection.stiffness);
            else if (connection.kind == Connection::kBending)
                connection.stiffness = bending.value_or(connection.stiffness);
        }
    }
    pending_[kStiffness].set(material);
}

// Sets the stiffness of bending connections by the vertices that they join. The pairs must be
// sorted, as they are searched by halving, and each goes with the stiffness at its index.
void BodyData::SetConnectionsStiffness(unsigned material, std::span<const Edge> pairs,
                                       std::span<const float> stiffness)
{
    Load(kStiffness);
    // Pairs without a stiffness are ignored, and so are numbers without a pair.
    pairs = pairs.first(std::min(pairs.size(), stiffness.size()));
    const unsigned first = Simulator().GetVertices(material).first;
    for (const int index : connectionsOfMaterials_.at(material))
    {
        Connection& connection = connections_[index];
        if (connection.kind != Connection::kBending)
            continue;
        const Edge edge = EdgeOf(connection, first);
        // Finds the end of a run of equal pairs, so the last one wins: with the edge (0, 1) at the
        // indices 0 and 1, next is at 2 and stiffness[1] is taken.
        const auto next = std::ranges::upper_bound(pairs, edge);
        if (next != pairs.begin() && next[-1] == edge)
            connection.stiffness = ToShare(stiffness[next - pairs.begin() - 1]);
    }
    pending_[kStiffness].set(material);
}

// There are three lengths for each triangle, one per side. An edge gets the mean of its sides, so
// 1.0 in one triangle and 1.2 in its neighbour make 1.1. An incomplete last triple is left out
// along with its triangle.
void BodyData::SetConnectionsLengths(unsigned material, std::span<const Triangle> triangles,
                                     std::span<const float> lengths)
{
    // The binary search below needs these in the order of their edges, so it relies on
    // ForEachEdge() visiting them in ascending order.
    std::vector<std::pair<Edge, float>> means;
    numeric::geometry::ForEachEdge(triangles.first(std::min(triangles.size(), lengths.size() / 3)),
                                   [&](numeric::geometry::SideRun sides)
                                   {
                                       float sum = 0;
                                       for (const numeric::geometry::Side& side : sides)
                                           sum += lengths[side.Index()];
                                       means.emplace_back(sides.front().edge,
                                                          sum / static_cast<float>(sides.size()));
                                   });

    Load(kLengths);
    const unsigned first = Simulator().GetVertices(material).first;
    for (const int index : connectionsOfMaterials_.at(material))
    {
        Connection& connection = connections_[index];
        if (connection.kind != Connection::kStretch)
        {
            connection.length = -1; // computed by the simulator
            continue;
        }
        const Edge edge = EdgeOf(connection, first);
        const auto mean = std::ranges::lower_bound(means, edge, {}, &std::pair<Edge, float>::first);
        // An edge that no triangle has, or a mean that is negative or not finite, leaves the
        // connection's length as it was.
        if (mean != means.end() && mean->first == edge && mean->second >= 0 && std::isfinite(mean->second))
            connection.length = mean->second;
    }
    pending_[kLengths].set(material);
}

// Sends a category if at least one material waits in it. What is sent covers the whole body, so
// the marks of all materials are cleared together, and only after sending: they stay if that
// throws.
template <typename Send>
void BodyData::Commit(Category category, const Send& send)
{
    if (pending_[category].none())
        return;
    Load(category);
    send();
    pending_[category].reset();
}

void BodyData::Commit()
{
    Commit(kSnapping, [&] { CommitSnappings(); });
    Commit(kFrictions,
           [&]
           {
               kernel_.CheckChange(
                   Simulator().QV_SetVerticesFrictionsTotal(ValuesOf(&Properties::frictionDynamic),
                                                            ValuesOf(&Properties::frictionStatic),
                                                            ValuesOf(&Properties::frictionDynamicAmplify),
                                                            ValuesOf(&Properties::frictionStaticAmplify)),
                   "QV_SetVerticesFrictionsTotal");
           });
    Commit(kThickness,
           [&]
           {
               kernel_.CheckChange(Simulator().QV_SetThicknessesTotal(ValuesOf(&Properties::thickness)),
                                   "QV_SetThicknessesTotal");
           });
    Commit(kDamping,
           [&]
           {
               kernel_.CheckChange(Simulator().QV_SetDampingsTotal(ValuesOf(&Properties::damping)),
                                   "QV_SetDampingsTotal");
           });
    Commit(kSpaceFriction,
           [&]
           {
               kernel_.CheckChange(
                   Simulator().QV_SetSpaceFrictionsTotal(ValuesOf(&Properties::spaceFriction)),
                   "QV_SetSpaceFrictionsTotal");
           });
    Commit(kBraces,
           [&]
           {
               kernel_.CheckChange(Simulator().QV_SetBracesTotal(braceDistances_, braceCoefficients_),
                                   "QV_SetBracesTotal");
               kernel_.CheckChange(Simulator().QV_UpdateConnectionsBraces(), "QV_UpdateConnectionsBraces");
           });
    Commit(kOthers,
           [&]
           {
               for (const MaterialProperty& property : kMaterialProperties)
               {
                   if (CategoryOf(property) == kOthers)
                       kernel_.CheckChange(Simulator().SetPropertyTotal(property.member, ValuesOf(property)),
                                           "SetPropertyTotal");
               }
           });
    // Stiffness and lengths are left to this call because they travel in one array.
    CommitConnections();
}

void BodyData::CommitSnappings()
{
    const auto& [blurDistance, blurIterations, isDirectional] = snappingBlur_;
    const bool isBlurred = blurIterations != 0 && blurDistance > 0.1f;
    const float farthest = isBlurred ? 100.0f : 1000.0f;
    const Array<float>& heights = ValuesOf(&Properties::snappingHeight);
    const Array<float>& wantedDistances = ValuesOf(&Properties::snappingDistance);
    const Array<float>& wantedCoefficients = ValuesOf(&Properties::snappingCoefficient);
    // The changes below go to these copies. The wanted values stay as they are, so the next commit
    // doesn't start from numbers that were blurred before.
    Array<float> distances = wantedDistances;
    Array<float> coefficients = wantedCoefficients;
    // With a wanted height of 2, a vertex is in range both 1.5 above its face and 1.5 below it.
    const auto isInRange = [&](std::size_t vertex)
    { return std::abs(snaps_[vertex].height) <= heights[vertex]; };

    isSnappingActive_ = false;
    for (std::size_t vertex = 0; vertex < snaps_.size(); ++vertex)
    {
        if (isInRange(vertex))
        {
            // Only vertices in range are asked. With blur the others get a distance of 100, which
            // IsHeld() would count as held.
            isSnappingActive_ |= IsHeld(distances[vertex], coefficients[vertex]);
            continue;
        }
        distances[vertex] = farthest;
        coefficients[vertex] = 0;
    }
    if (isBlurred)
    {
        for (Array<float>* const values : {&distances, &coefficients})
            kernel_.Check(Simulator().QV_BlurVerticesMap(*values, blurDistance, blurIterations),
                          "QV_BlurVerticesMap");
    }
    // Here blur may tighten the hold of a vertex in range, but not loosen it: a wanted distance of
    // 2 that was blurred to 30 becomes 2 again, while one that was blurred to 1 stays 1.
    // Coefficients go the other way, as larger ones hold more.
    for (std::size_t vertex = 0; isBlurred && isDirectional && vertex < snaps_.size(); ++vertex)
    {
        if (!isInRange(vertex))
            continue;
        distances[vertex] = std::min(distances[vertex], wantedDistances[vertex]);
        coefficients[vertex] = std::max(coefficients[vertex], wantedCoefficients[vertex]);
    }
    kernel_.CheckChange(Simulator().QV_SetSnappingsTotal(distances, coefficients), "QV_SetSnappingsTotal");
    kernel_.CheckChange(Simulator().QV_SetVerticesSnapTotal(snaps_, heights), "QV_SetVerticesSnapTotal");
}

void BodyData::CommitConnections()
{
    if (pending_[kStiffness].none() && pending_[kLengths].none())
        return;
    // Sent once for both categories, ahead of the updates that belong to each of them.
    kernel_.CheckChange(Simulator().QV_SetConnectionsTotal(connections_), "QV_SetConnectionsTotal");
    Commit(kStiffness,
           [&] {
               kernel_.CheckChange(Simulator().QV_UpdateConnectionsStiffness(),
                                   "QV_UpdateConnectionsStiffness");
           });
    Commit(kLengths,
           [&]
           {
               kernel_.CheckChange(Simulator().QV_UpdateConnectionsLengths(), "QV_UpdateConnectionsLengths");
               // Lengths of -1 are computed by the simulator, so the copies are read again to get
               // the results. No change of stiffness is lost by this, as the whole array was sent
               // above.
               kernel_.Check(Simulator().QV_GetConnectionsTotal(connections_), "QV_GetConnectionsTotal");
           });
}

} // namespace orvan::physics::rir
