#include "Source/Kelvor/system/fundamental_library.hpp"

#include "Source/Kelvor/system/digest.hpp"
#include "engine/core/log.hpp"
#include "engine/editor/editor.hpp"
#include "engine/object/declare.hpp"
#include "runtime/bits/container/string/format.hpp"

#include <algorithm>

using orvan::rt::bits::str::CoerceFmt;

namespace
{

using ObjectPool = std::unordered_map<FString, TStrongObjectPtr<UObject>>;

ObjectPool& GetObjectPool()
{
    static ObjectPool pool;
    return pool;
}

template <typename T>
T* TestedCast(EKelvorResult& result, UObject* object)
{
    T* const found = Cast<T>(object);
    result = IsLive(found) ? EKelvorResult::then : EKelvorResult::failed;
    return found;
}

declare::FFunctionOptions In(const char* area)
{
    return declare::Meta("Category", std::string("Kelvor|") + area);
}

} // namespace

const UClass& UKelvorFundamentalLibrary::StaticClass()
{
    using namespace declare;
    using Self = UKelvorFundamentalLibrary;
    static const FFunctionOptions sort = In("Range") + Meta("CompactNodeTitle", "SORT");
    static const UClass type =
        Class<Self, UBlueprintFunctionLibrary>({"/Script/Kelvor", "system/fundamental_260419"},
                                               "KelvorFundamentalLibrary")
            .Function("Persist", &Self::Persist, "key, object=None", In("Pool"))
            .Function("Acquire", &Self::Acquire, "key", In("Pool"))
            .Function("Encode", &Self::Encode, "target, source, encoding=utf8", In("String") + Pure)
            .Function("Decode", &Self::Decode, "target, source, encoding=utf8", In("String") + Pure)
            .Function("Hash", &Self::Hash, "digest, source, hashFunction=sha1", In("String") + Pure)
            .Function("CastToBlueprint", &Self::CastToBlueprint, "result, object", In("System"))
            .Function("CastToClass", &Self::CastToClass, "result, object", In("System"))
            .Function("CastToWorld", &Self::CastToWorld, "result, object", In("System"))
            .Function("GetEditorWorld", &Self::GetEditorWorld, "", In("Editor"))
            .Function("GetGameWorld", &Self::GetGameWorld, "", In("Editor"))
            .Function("Move", &Self::GenericMove, "target, fromIndex, toIndex",
                      In("Range") + Meta("ArrayParm", "target") + Meta("CompactNodeTitle", "MOVE") +
                          Meta("CustomThunk"))
            .Function("SortInt", &Self::SortInt, "target", sort)
            .Function("SortStr", &Self::SortStr, "target", sort);
    return type;
}

void UKelvorFundamentalLibrary::Persist(FString key, UObject* object)
{
    if (object)
        GetObjectPool()[std::move(key)] = object;
    else
        GetObjectPool().erase(key);
}

UObject* UKelvorFundamentalLibrary::Acquire(FString key)
{
    const auto found = GetObjectPool().find(key);
    return found == GetObjectPool().end() ? nullptr : found->second.Get();
}

bool UKelvorFundamentalLibrary::Encode(TArray<std::uint8_t>& target, const FString& source,
                                       EKelvorEncoding encoding)
{
    return orvan::kelvor::Encode(target, source, encoding);
}

bool UKelvorFundamentalLibrary::Decode(FString& target, const TArray<std::uint8_t>& source,
                                       EKelvorEncoding encoding)
{
    return orvan::kelvor::Decode(target, source, encoding);
}

bool UKelvorFundamentalLibrary::Hash(TArray<std::uint8_t>& digest, const TArray<std::uint8_t>& source,
                                     EKelvorHashFunction hashFunction)
{
    const bool isOffered =
        hashFunction == EKelvorHashFunction::crc32 || hashFunction == EKelvorHashFunction::sha1;
    const auto takeBytes = [&](const auto& take) {
        take({reinterpret_cast<const char*>(source.data()), source.size()});
    };
    digest = isOffered ? orvan::kelvor::MakeDigest(hashFunction, takeBytes) : TArray<std::uint8_t>();
    return isOffered;
}

UBlueprint* UKelvorFundamentalLibrary::CastToBlueprint(EKelvorResult& result, UObject* object)
{
    return TestedCast<UBlueprint>(result, object);
}

const UClass* UKelvorFundamentalLibrary::CastToClass(EKelvorResult& result, UObject* object)
{
    return TestedCast<UClass>(result, object);
}

UWorld* UKelvorFundamentalLibrary::CastToWorld(EKelvorResult& result, UObject* object)
{
    return TestedCast<UWorld>(result, object);
}

UWorld* UKelvorFundamentalLibrary::GetEditorWorld()
{
    return GEditor ? GEditor->GetEditorWorldContext().world.Get() : nullptr;
}

UWorld* UKelvorFundamentalLibrary::GetGameWorld()
{
    if (!GEditor)
        return GWorld.Get();
    const FWorldContext* const played = GEditor->GetPIEWorldContext();
    return played ? played->world.Get() : nullptr;
}

void UKelvorFundamentalLibrary::GenericMove(FArrayReference target, std::int32_t fromIndex,
                                            std::int32_t toIndex)
{
    const FValueType& type = *target.property->type;
    const std::int32_t length = type.length(target.array);
    const auto exists = [&](std::int32_t index) { return index >= 0 && index < length; };
    if (length == 0)
    {
        ReportScriptWarning(
            CoerceFmt("Attempted to move elements in empty array {}!", target.property->name));
        return;
    }
    if (!exists(fromIndex) || !exists(toIndex))
    {
        ReportScriptWarning(
            CoerceFmt("Attempted to move element [{}] to [{}] in array {}. Available index range: [0 {})!",
                      fromIndex, toIndex, target.property->name, length));
        return;
    }
    const std::int32_t step = fromIndex < toIndex ? 1 : -1;
    for (std::int32_t index = fromIndex; index != toIndex; index += step)
        type.exchange(target.array, index, index + step);
}

void UKelvorFundamentalLibrary::SortInt(TArray<std::int32_t>& target)
{
    std::sort(target.begin(), target.end());
}

void UKelvorFundamentalLibrary::SortStr(TArray<FString>& target)
{
    std::sort(target.begin(), target.end());
}
