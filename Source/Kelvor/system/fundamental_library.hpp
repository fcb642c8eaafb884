#pragma once

#include "Source/Kelvor/system/encoding.hpp"
#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/editor/blueprint.hpp"

/// What scripts of the editor need and the engine offers to native code only. Nothing here is reported: a
/// function that fails says so by its result.
class UKelvorFundamentalLibrary : public UBlueprintFunctionLibrary
{
public:
    static const UClass& StaticClass();

    /// Keeps an object alive under a key, in place of the one that the key had; null only lets that one go.
    /// Letters' case doesn't matter.
    static void Persist(FString key, UObject* object);
    /// Null also when the object was given up meanwhile.
    static UObject* Acquire(FString key);

    static bool Encode(TArray<std::uint8_t>& target, const FString& source, EKelvorEncoding encoding);
    static bool Decode(FString& target, const TArray<std::uint8_t>& source, EKelvorEncoding encoding);
    /// Only CRC-32, the lowest byte first, and SHA-1.
    static bool Hash(TArray<std::uint8_t>& digest, const TArray<std::uint8_t>& source,
                     EKelvorHashFunction hashFunction);

    // These fail for an object that is given up, too, but still return it.
    static UBlueprint* CastToBlueprint(EKelvorResult& result, UObject* object);
    static const UClass* CastToClass(EKelvorResult& result, UObject* object);
    static UWorld* CastToWorld(EKelvorResult& result, UObject* object);

    static UWorld* GetEditorWorld();
    /// The game that is played in the editor, or without an editor the only one.
    static UWorld* GetGameWorld();

    /// Moves an element to another index; those between make room. Scripts know it as Move.
    static void GenericMove(FArrayReference target, std::int32_t fromIndex, std::int32_t toIndex);
    static void SortInt(TArray<std::int32_t>& target);
    static void SortStr(TArray<FString>& target);
};
