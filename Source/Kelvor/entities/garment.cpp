/*
 * Loads a garment with its grades into one document and turns it into geometries for its patterns,
 * with or without a running cloth simulation. Setup calls Load, which also fills patterns; Yield
 * rebuilds the edges if those were edited, takes over the cloth's positions and fills the
 * geometries. SimulationLocked copies the document into the shapes graph, and
 * SimulationStateTransitioned then looks up the cloth made from it, to which Fasten and Grade pass
 * their changes. Components, patterns, geometries and boundaries belong together by index, so
 * their order must stay the same.
 */
#include "Source/Kelvor/entities/garment.hpp"

#include "Source/Kelvor/system/statistics.hpp"
#include "engine/object/declare.hpp"
#include "numeric/geometry/parts.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/engine/body.hpp"
#include "physics/tailor/boundary_properties.hpp"
#include "physics/tailor/boundary_strip.hpp"
#include "physics/tailor/fasteners.hpp"
#include "physics/tailor/unwelding.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/data/document.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cmath>

using orvan::const_string;
using orvan::TagTree;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::rt::bits::ttree::Tag;
namespace diag = orvan::rt::diag;
namespace geo = orvan::numeric::geometry;
namespace physics = orvan::physics;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "entities/garment_120419"};

/// A pattern without any thickness has no edge.
constexpr float kLeastThickness = 1.1920929e-7f;

/// Gives the texture of a component to the vertices that it has when it is cut open.
void UnweldUvs(TagTree& component)
{
    TagTree& unwelded = Resolve(component, geo::kUnwelded);
    const auto& mapping = Fetch(std::as_const(unwelded), geo::kVertexMapping);
    const auto& uvs = Fetch(std::as_const(component), geo::kUv0s);
    // The mapping gives the original vertex for each one of the cut mesh: {0, 1, 1} with
    // coordinates a and b yields a, b, b. It is checked first because the loop below reads uvs
    // without any test.
    geo::CheckIndices(mapping, uvs.size(), geo::kUnwelded / geo::kVertexMapping);
    std::ranges::transform(mapping, FetchResized(unwelded, geo::kUv0s, mapping.size()).begin(),
                           [&](int vertex) { return uvs[vertex]; });
}

/// Gives a component the properties of its fabric where it has none of its own.
void AdoptFabric(const TagTree& garment, TagTree& component)
{
    // The material's text is the name of a fabric. A component without a material, or with one
    // that isn't among the garment's fabrics, stays as it is.
    const TagTree* const material = Find(component, geo::kMaterial);
    const TagTree& fabrics = FindOr(garment, geo::kFabrics);
    const auto* const fabric = material ? fabrics.FindUnique(Text(*material)) : nullptr;
    if (!fabric)
        return;
    for (const auto& [name, path] :
         {std::pair("PhysicalProperties", orvan::rt::bits::ttree::PathExpr<3>(geo::kPhysicalProperties)),
          std::pair("VisualProperties", orvan::rt::bits::ttree::PathExpr<3>(geo::kVisualProperties))})
    {
        const auto* const properties = fabric->tree.FindUnique(name);
        // Each group is taken whole or not at all: a component with some physical properties of
        // its own gets none of the fabric's, even for values that it lacks.
        if (properties && !Find(component, path))
            Merge(component, path, properties->tree);
    }
}

/// Buttons and zippers begin as the document has them, if it says so of each.
void FastenAsStored(TagTree& garment)
{
    const auto isTold = [&](const auto& path)
    {
        // This also holds for an empty list, so a garment with buttons and no zippers can pass;
        // hasAny rules out the one that has neither. If only two of three buttons say whether they
        // are fastened, nothing is updated.
        return std::ranges::all_of(FindOr(garment, path),
                                   [](const auto& fastener) { return Find(fastener.tree, "Fastened"); });
    };
    const bool hasAny = FindOr(garment, geo::kButtons).Size() + FindOr(garment, geo::kZippers).Size() > 0;
    if (hasAny && isTold(geo::kButtons) && isTold(geo::kZippers))
        physics::UpdateFastenersStates(garment);
}

/// Blends an array of two grades into the garment's, which must have the same length.
template <typename ArrayPath>
void Blend(TagTree& garment, const TagTree& firstGrade, const TagTree& secondGrade, const ArrayPath& path,
           float weight)
{
    auto& target = Fetch(garment, path);
    const auto& first = Fetch(firstGrade, path);
    const auto& second = Fetch(secondGrade, path);
    // The lengths are tested before the first write, so a grade that doesn't fit leaves this array
    // unchanged.
    if (first.size() != target.size() || second.size() != target.size())
        ORVAN_RAISE(orvan::rt::bits::ttree::PayloadError, "array size is incompatible",
                    orvan::rt::bits::ttree::QueryInfo(orvan::rt::bits::ttree::Path(path).ToText()));
    // The weight is the first grade's share: 0.75 with the values 4 and 8 gives 5.
    std::ranges::transform(first, second, target.begin(),
                           [weight](const auto& one, const auto& other)
                           { return one * weight + other * (1 - weight); });
}

} // namespace

const UScriptStruct& FKelvorGarmentPattern::StaticStruct()
{
    using declare::Field;
    using Self = FKelvorGarmentPattern;
    constexpr EPropertyFlags kVisible = CPF_Edit | CPF_BlueprintVisible;
    static const UScriptStruct type(kHeader, "KelvorGarmentPattern",
                                    {Field("Thickness", &Self::Thickness, kVisible),
                                     Field("Bias", &Self::Bias, kVisible),
                                     Field("PrivateBias", &Self::PrivateBias, kVisible),
                                     Field("BoundaryCurvature", &Self::BoundaryCurvature, kVisible),
                                     Field("ShadeBoundary", &Self::ShadeBoundary, kVisible),
                                     Field("MirrorBoundaryUvs", &Self::MirrorBoundaryUvs, kVisible),
                                     Field("TensionAnisotropy", &Self::TensionAnisotropy, kVisible)});
    return type;
}

const UClass& UKelvorGarmentEntity::StaticClass()
{
    using namespace declare;
    using Self = UKelvorGarmentEntity;
    // Setup and Release refer to SimulationPostSteps by its name as text, so that has to match the
    // one registered here.
    static const UClass type =
        Class<Self, UKelvorSimulationEntity>(kHeader, "KelvorGarmentEntity", "Kelvor|Garment")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Signature<FKelvorGarmentChangedDelegate>("KelvorGarmentChangedDelegate")
            .Property("OnChanged", &Self::OnChanged, CPF_BlueprintAssignable)
            .Property("patterns", &Self::patterns, CPF_BlueprintVisible)
            .Property("geometries_", &Self::geometries_, CPF_Private | CPF_Transient)
            .Property("boundaries_", &Self::boundaries_, CPF_Private | CPF_Transient)
            .Function("Setup", &Self::Setup, "result, tarsk, path")
            .Function("Fasten", &Self::Fasten, "result, buttons, zippers")
            .Function("Grade", &Self::Grade, "result, grade")
            .Function("Yield", &Self::Yield,
                      "result, mesh, geometries, boundaries, tensions=false, blur=false",
                      Advanced("tensions, blur"))
            .Function("SimulationLocked", &Self::SimulationLocked, "shapesGraph", Private)
            .Function("SimulationStateTransitioned", &Self::SimulationStateTransitioned, "state", Private)
            .Function("SimulationPostSteps", &Self::SimulationPostSteps, "seconds", Private);
    return type;
}

void UKelvorGarmentEntity::Setup(EKelvorResult& result, UKelvorTarsk* tarsk, const FString& path)
{
    TrySetup(result, this, tarsk,
             [&]
             {
                 // Loading comes first, so a garment whose files can't be read is never bound to
                 // the simulation. There may be no service even after binding, hence the test.
                 Load(path);
                 BindSimulation();
                 if (simulationService_)
                     simulationService_->OnPostSteps.AddUnique(this, "SimulationPostSteps");
                 Log("Garment Entity setup (Path={}).", path);
             });
}

/// Reads the garment in its grades: mesh0.tbn, mesh1.tbn and so on.
void UKelvorGarmentEntity::Load(const FString& path)
{
    auto& serializer = Fetch<orvan::rt::DocSerializer>(GetObjectTree());
    const boost::filesystem::path folder = orvan::rt::bits::fs::CoercePath(ToConstString(path));
    const auto fileOf = [&](int grade) { return folder / ("mesh" + std::to_string(grade) + ".tbn"); };
    // The first file is required, while the others are optional. If mesh1 is missing, grades that
    // this one may bring along are kept as they are.
    TagTree garment = serializer.Load(fileOf(0));
    if (boost::filesystem::exists(fileOf(1)))
    {
        // One that has been stored after its use may be of any grade, but has all with it.
        const TagTree* const stored = Find(garment, geo::kGrades / orvan::Nth(0));
        TagTree grades;
        const auto add = [&](int grade, const TagTree& source)
        {
            // Grades differ in positions and edge lengths only; all else comes from the first
            // file.
            static const TagTree filter = geo::MakeMask({geo::kPositions, geo::kEdgesLengths});
            orvan::rt::bits::ttree::CopyFiltered(grades.Append(std::to_string(grade)).tree, filter, source);
        };
        add(0, stored ? *stored : garment);
        // Counting ends at the first gap: with mesh0, mesh1 and mesh3 there are two grades.
        for (int grade = 1; boost::filesystem::exists(fileOf(grade)); ++grade)
            add(grade, serializer.Load(fileOf(grade)));
        // The new grades replace the old ones last, since stored points into the garment's own
        // tree and is still read above.
        Merge(garment, geo::kGrades) = std::move(grades);
    }

    const auto load = [&](auto& part)
    {
        TagTree& component = part.tree;
        physics::MovePath(component, "Topology.Boundary.Welds", "Topology.Boundary.Weldings");
        // A component that was stored with its cut mesh keeps it. Either way the cut mesh exists
        // before UnweldUvs, which needs its vertex mapping.
        if (!Find(component, geo::kUnwelded))
            physics::UnweldComponents(component);
        UnweldUvs(component);
        AdoptFabric(garment, component);

        // Read after AdoptFabric, so that a component without visual properties of its own starts
        // with those of its fabric.
        const TagTree& look = FindOr(component, geo::kVisualProperties);
        // One entry is appended for each component in turn, which is what ties patterns to
        // components by index. The fields that aren't set here keep their defaults.
        FKelvorGarmentPattern& pattern = patterns.emplace_back();
        pattern.Thickness = FetchOr(look, "Thickness", 0.f);
        pattern.Bias = FetchOr(look, "Bias", 0.f);
        pattern.PrivateBias = FetchOr(look, "PrivateBias", 0.f);
    };
    geo::ForEachPart(Resolve(garment, geo::kComponents), geo::kComponents, load);
    FastenAsStored(garment);
    // Set at the very end, so a failure while loading never leaves a half-prepared document
    // behind.
    document_ = std::make_shared<TagTree>(std::move(garment));
}

TagTree& UKelvorGarmentEntity::FetchDocument() const
{
    // There is no document before Load has succeeded or after Release, so each method that works
    // on it fails here with the same error.
    if (!document_)
        ORVAN_RAISE(diag::RuntimeError, "garment entity is invalid");
    return *document_;
}

physics::Body* UKelvorGarmentEntity::GetBody()
{
    // Null unless the garment is simulated, which Resnap of the character uses to tell the two
    // apart.
    return clothBody_;
}

void UKelvorGarmentEntity::Release()
{
    // The cloth's last positions aren't fetched here, unlike when the simulation stops, as the
    // document goes too.
    clothBody_ = nullptr;
    if (simulationService_)
        simulationService_->OnPostSteps.Remove(this, "SimulationPostSteps");
    // Another garment may follow.
    document_ = nullptr;
    patterns.clear();
    builtPatterns_.clear();
    // Otherwise Grade would leave the positions of the next garment alone, as if it had already
    // been draped.
    hasBeenSimulated_ = false;
    geometries_.clear();
    boundaries_.clear();
    UKelvorSimulationEntity::Release();
}

void UKelvorGarmentEntity::SimulationLocked(UKelvorDocumentReference* shapesGraph)
{
    Try(this,
        [&]
        {
            TagTree& garments = Merge(UKelvorDocumentReference::Dereference(shapesGraph), "Garments");
            // The simulation gets a copy, so later changes to the document reach the cloth only
            // through UpdateBody. The copy is filed under the shape tag, by which
            // SimulationStateTransitioned finds the cloth again.
            TagTree shape = FetchDocument();
            Assign(shape, "Cloth");
            Merge(garments, GetShapeTag()) = std::move(shape);
            LogDebug("Garment Entity locked.");
        });
}

void UKelvorGarmentEntity::SimulationStateTransitioned(EKelvorSimulationState state)
{
    Try(this,
        [&]
        {
            // A cloth that is newly acquired hasn't been told any anisotropy, so UpdatePositions
            // must not rely on what the former one was given.
            bodyAnisotropies_.clear();
            // Cleared and read in one go, so each return below leaves no pointer to the former
            // cloth.
            physics::ClothBody* const formerBody = std::exchange(clothBody_, nullptr);
            if (state == EKelvorSimulationState::stopped)
            {
                // The last chance to fetch the positions: with them in the document, the garment
                // keeps its drape after the simulation has stopped.
                if (formerBody)
                    formerBody->YieldMesh(FetchDocument(), geo::MakeMask({geo::kPositions}));
                LogDebug("Garment Entity unlocked.");
                return;
            }
            const const_string tag = GetShapeTag();
            // The path mirrors the one that SimulationLocked wrote to. The cast gives null for a
            // missing body or one of another kind, and the garment then goes on from its document
            // alone.
            clothBody_ = dynamic_cast<physics::ClothBody*>(FindBody(Tag("Garments") / tag));
            if (!clothBody_)
            {
                LogDebug("Garment Body missing.");
                return;
            }
            // Each step brings back what this names, and all there is without it.
            clothBody_->SetMesh(geo::MakeMask({geo::kPositions}));
            if (const TagTree* const layers = Find(FetchDocument(), geo::kLayers))
                clothBody_->SetupLayers(*layers);
            // From now on the positions are a result of the simulation, and Grade no longer blends
            // them.
            hasBeenSimulated_ = true;
            LogDebug("Garment Body acquired.");
        });
}

void UKelvorGarmentEntity::SimulationPostSteps(float)
{
    // Positions aren't fetched here; that is left to the next Yield, so steps that nobody looks at
    // cost no copy.
    OnChanged.Broadcast();
}

void UKelvorGarmentEntity::UpdateBody(std::initializer_list<orvan::rt::bits::ttree::Path> parts)
{
    // Without a cloth there is nothing to do: the document already has the change, and the next
    // lock copies it from there.
    if (clothBody_)
        clothBody_->UpdateMesh(FetchDocument(), geo::MakeMask(parts));
}

void UKelvorGarmentEntity::Fasten(EKelvorResult& result, const TMap<std::int32_t, bool>& buttons,
                                  const TMap<std::int32_t, float>& zippers)
{
    Try(result, this,
        [&]
        {
            TagTree& garment = FetchDocument();
            // All indices are checked before any state is written. If button 0 is valid but zipper
            // 5 doesn't exist, the call fails and the button stays as it was.
            const auto check = [&](const auto& path, const auto& states)
            {
                for (const auto& [index, state] : states)
                    geo::CheckIndices({&index, 1}, FindOr(garment, path).Size(), path);
            };
            check(geo::kButtons, buttons);
            check(geo::kZippers, zippers);
            const auto fasten = [&](const auto& path, const auto& states)
            {
                // The index is the position in the list, not a name. Resolve is reached only for
                // an index that has passed the check, so an empty map is fine for a garment
                // without such fasteners.
                for (const auto& [index, state] : states)
                    MergeAssign(Resolve(garment, path).FindNth(index)->tree, "Fastened", state);
            };
            fasten(geo::kButtons, buttons);
            fasten(geo::kZippers, zippers);
            // The stored flags have to be complete before the states are derived from them, and
            // only then is the cloth told.
            physics::UpdateFastenersStates(garment);
            UpdateBody({geo::kButtons, geo::kZippers});
        });
}

void UKelvorGarmentEntity::Grade(EKelvorResult& result, float grade)
{
    Try(result, this,
        [&]
        {
            TagTree& garment = FetchDocument();
            const std::size_t count = FindOr(garment, geo::kGrades).Size();
            // Written as a negated test so that NaN is refused too. With three grades the range is
            // 0 to 2; a garment without grades is treated as having one and accepts just 0.
            if (!(grade >= 0 && grade <= static_cast<float>(std::max<std::size_t>(count, 1) - 1)))
                ORVAN_RAISE(diag::LookupError, "index is out of range", diag::ValueInfo<float>(grade));
            const auto lower = static_cast<std::size_t>(grade);
            MergeAssign(garment, "Grade", static_cast<int>(lower));
            if (count == 0)
                return;
            const TagTree& grades = Resolve(std::as_const(garment), geo::kGrades);
            const TagTree& first = grades.at(lower).tree;
            // At the highest grade there is no next one, so it is blended with itself: with three
            // grades, 2 gives the indices 2 and 2.
            const TagTree& second = grades.at(std::min(lower + 1, count - 1)).tree;
            // The share of the lower grade: 1.25 gives lower = 1 and a weight of 0.75, so a
            // quarter comes from grade 2.
            const float weight = 1 - (grade - static_cast<float>(lower));
            Blend(garment, first, second, geo::kEdgesLengths, weight);
            // A garment that has been simulated keeps its drape; blending the positions would
            // throw it back to its initial shape. Its new size then comes from the edge lengths
            // alone.
            if (!hasBeenSimulated_)
                Blend(garment, first, second, geo::kPositions, weight);
            UpdateBody({geo::kEdgesLengths});
            bodyAnisotropies_.clear(); // the body has forgotten them
        });
}

void UKelvorGarmentEntity::Yield(EKelvorResult& result, UKelvorDocumentReference*& mesh,
                                 TArray<UKelvorNumericGeometry*>& geometries,
                                 TArray<UKelvorNumericGeometry*>& boundaries, bool tensions, bool blur)
{
    const FScopeCycleCounter counter(STAT_Kelvor_Yield);
    mesh = nullptr;
    Try(result, this,
        [&]
        {
            TagTree& garment = FetchDocument();
            const TagTree& components = Resolve(garment, geo::kComponents);
            // Scripts edit patterns directly and nothing reports it, so they are compared with
            // those last built. The second test catches a list that was resized and no longer fits
            // the components.
            if (builtPatterns_ != patterns || patterns.size() != components.Size())
                BuildBoundaries();
            // The positions must be in the document before the patterns are placed and the
            // geometries are filled from it.
            UpdatePositions(tensions, blur);
            orvan::kelvor::PlacePatterns(garment);

            geometries_.resize(components.Size());
            boundaries_.resize(components.Size());
            std::size_t index = 0;
            const auto fill = [&](const auto& part)
            {
                const TagTree& component = part.tree;
                const FKelvorGarmentPattern& pattern = builtPatterns_[index];
                const auto renew = [this](UKelvorNumericGeometry*& geometry)
                {
                    // Geometry objects are reused from call to call; a new one is made only where
                    // the entry is empty or its object is gone.
                    if (!IsLive(geometry))
                        geometry = orvan::kelvor::MakeObject<UKelvorNumericGeometry>(this);
                };
                renew(geometries_[index]);
                orvan::kelvor::FillPatternGeometry(*geometries_[index], garment, component, tensions);
                // The profile exists only for patterns with an edge. The others get null in their
                // place, so boundaries and geometries still share their indices.
                if (Find(component, geo::kEdgeProfile))
                {
                    renew(boundaries_[index]);
                    orvan::kelvor::FillBoundaryGeometry(*boundaries_[index], component, pattern.Thickness,
                                                        pattern.MirrorBoundaryUvs);
                }
                else
                    boundaries_[index] = nullptr;
                ++index;
            };
            geo::ForEachPart(components, geo::kComponents, fill);
            // The caller's arrays are assigned only after all parts are filled, so a failure
            // leaves them as they were.
            geometries = geometries_;
            boundaries = boundaries_;
            mesh = orvan::kelvor::MakeDocumentReference(GetTarsk(), document_, garment);
        });
}

/// Makes the edges of all patterns as scripts want them.
void UKelvorGarmentEntity::BuildBoundaries()
{
    TagTree& garment = FetchDocument();
    TagTree& components = Resolve(garment, geo::kComponents);
    // Scripts may have changed the length: missing entries are added with defaults and surplus
    // ones are dropped.
    patterns.resize(components.Size());
    std::size_t ordinal = 0;
    const auto store = [&](auto& component)
    {
        const FKelvorGarmentPattern& pattern = patterns[ordinal++];
        // One NaN or infinity among the four makes the sum not finite, so a single test covers
        // them all. Finite values so large that their sum overflows are refused as well.
        if (!std::isfinite(pattern.Thickness + pattern.Bias + pattern.PrivateBias +
                           pattern.BoundaryCurvature))
            ORVAN_RAISE(diag::ArgumentError, "garment pattern is invalid");
        TagTree& look = Merge(component.tree, geo::kVisualProperties);
        // Both biases go into the document as one: 0.2 and a private 0.1 are stored as 0.3, with
        // the private one set to 0 below. The entry in patterns keeps them apart.
        MergeAssign(look, "Bias", pattern.Bias + pattern.PrivateBias);
        if (TagTree* const own = Find(look, "PrivateBias"))
            Assign(*own, 0); // or whoever stores the garment and loads it again would get it twice
        MergeAssign(look, "Thickness", pattern.Thickness);
    };
    geo::ForEachPart(components, geo::kComponents, store);
    // Runs after the loop, since it works on the garment's document and needs the values that were
    // just stored there.
    physics::ApplyBoundaryProperties(garment, orvan::kelvor::kThicknessUnit);

    const float error =
        FetchOr(Fetch<TagTree>(GetObjectTree()), Tag("Kelvor") / "Garment" / "Boundary" / "Error", 0.1f);
    for (std::size_t index = 0; index < patterns.size(); ++index)
    {
        const FKelvorGarmentPattern& pattern = patterns[index];
        TagTree& component = components.FindNth(static_cast<std::int64_t>(index))->tree;
        // The old profile goes first, so a pattern whose thickness was set to zero loses its edge,
        // and Yield then returns no boundary for it.
        if (Find(component, geo::kEdgeProfile))
            Erase(component, geo::kEdgeProfile);
        if (pattern.Thickness > kLeastThickness && Find(component, geo::kOutline))
            Merge(component, geo::kEdgeProfile,
                  physics::MakeBoundaryProfile(pattern.Thickness, pattern.BoundaryCurvature,
                                               pattern.ShadeBoundary, error));
    }
    // Noted only on success. After an error the lists still differ, so the next Yield tries again.
    builtPatterns_ = patterns;
}

/// Takes the simulation's positions over into the document, which keeps them afterwards.
void UKelvorGarmentEntity::UpdatePositions(bool tensions, bool blur)
{
    // Without a cloth, the positions that the document already has are used, and tensions aren't
    // computed.
    if (!clothBody_)
        return;
    if (!tensions)
    {
        clothBody_->YieldMesh(FetchDocument(), geo::MakeMask({geo::kPositions}));
        return;
    }
    // This list remembers what the cloth was last told for each pattern, so that only changed
    // values are sent. It is cleared when the cloth is exchanged or regraded.
    bodyAnisotropies_.resize(patterns.size());
    for (std::size_t index = 0; index < patterns.size(); ++index)
    {
        // The body computes its weights anew after each call.
        if (bodyAnisotropies_[index] != patterns[index].TensionAnisotropy)
            clothBody_->SetTensionAnisotropy(static_cast<unsigned>(index), patterns[index].TensionAnisotropy);
        bodyAnisotropies_[index] = patterns[index].TensionAnisotropy;
    }
    // The filter has to be set before the mesh is fetched, as it applies to what YieldMesh
    // returns.
    clothBody_->SetMeshFilter(blur, blur);
    clothBody_->YieldMesh(FetchDocument(), geo::MakeMask({geo::kPositions, geo::kTensions}));
}
