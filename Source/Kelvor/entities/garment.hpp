#pragma once

#include "Source/Kelvor/entities/pattern_geometry.hpp"
#include "Source/Kelvor/services/simulation.hpp"

namespace orvan::physics
{

class ClothBody;

} // namespace orvan::physics

/// How a pattern looks. Lengths are the cloth's.
struct FKelvorGarmentPattern
{
    static const UScriptStruct& StaticStruct();

    friend bool operator==(const FKelvorGarmentPattern&, const FKelvorGarmentPattern&) = default;

    float Thickness = 0;
    /// How far the drawn cloth stands off the simulated one.
    float Bias = 0;
    float PrivateBias = 0;
    /// Of the edge: 1 is round.
    float BoundaryCurvature = 0;
    bool ShadeBoundary = false;
    bool MirrorBoundaryUvs = false;
    /// How much tension counts along and across the threads.
    FVector2f TensionAnisotropy = {0.5f, 0.5f};
};

using FKelvorGarmentChangedDelegate = TMulticastScriptDelegate<>;

/// A garment from a folder of documents, which is simulated as cloth and drawn pattern by pattern.
class UKelvorGarmentEntity : public UKelvorSimulationEntity
{
public:
    static const UClass& StaticClass();

    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk, const FString& path);

    /// Closes and opens buttons, and zippers up to a share of their length, by their positions.
    void Fasten(EKelvorResult& result, const TMap<std::int32_t, bool>& buttons,
                const TMap<std::int32_t, float>& zippers);

    /// Chooses a size: a number between two grades blends them.
    void Grade(EKelvorResult& result, float grade);

    /// The garment of this moment: a document of its patterns, a geometry for each, and one for the edge of
    /// each, or null. The same geometries are filled again by each call.
    void Yield(EKelvorResult& result, UKelvorDocumentReference*& mesh,
               TArray<UKelvorNumericGeometry*>& geometries, TArray<UKelvorNumericGeometry*>& boundaries,
               bool tensions, bool blur);

    orvan::physics::Body* GetBody() override;
    void Release() override;

    /// The garment, or null before `Setup`.
    const std::shared_ptr<orvan::TagTree>& GetDocument() const { return document_; }

    /// Hands parts of the document to the simulation, if it runs.
    void UpdateBody(std::initializer_list<orvan::rt::bits::ttree::Path> parts);

    FKelvorGarmentChangedDelegate OnChanged;
    TArray<FKelvorGarmentPattern> patterns;

private:
    void Load(const FString& path);
    void SimulationLocked(UKelvorDocumentReference* shapesGraph);
    void SimulationStateTransitioned(EKelvorSimulationState state);
    void SimulationPostSteps(float seconds);
    void BuildBoundaries();
    void UpdatePositions(bool tensions, bool blur);
    orvan::TagTree& FetchDocument() const;

    std::shared_ptr<orvan::TagTree> document_;
    orvan::physics::ClothBody* clothBody_ = nullptr; // while the simulation runs
    TArray<FKelvorGarmentPattern> builtPatterns_;    // that the document's boundaries were built for
    TArray<FVector2f> bodyAnisotropies_;             // that the body was told
    bool hasBeenSimulated_ = false;
    TArray<UKelvorNumericGeometry*> geometries_;
    TArray<UKelvorNumericGeometry*> boundaries_;
};
