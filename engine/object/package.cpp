/*
 * Makes and finds packages, the outermost objects, and resolves paths. Packages are found by name
 * under a null outer, and the transient one is made on first use and rooted. A path is split at
 * its last dot, and what precedes the dot is resolved in the same way.
 */
#include "engine/object/package.hpp"

#include "engine/object/declare.hpp"

const UClass& UPackage::StaticClass()
{
    static const UClass type =
        declare::Class<UPackage, UObject>({"/Script/CoreUObject", "object/package"}, "Package");
    return type;
}

UPackage* CreatePackage(const FString& name)
{
    if (name.IsEmpty())
        return nullptr;
    // The cast relies on NewObject, which gives an outer to everything but packages.
    if (UObject* const package = FindObject(nullptr, FName(name)))
        return static_cast<UPackage*>(package);
    return NewObject<UPackage>(nullptr, FName(name), RF_Public);
}

UPackage& GetTransientPackage()
{
    static UPackage& package = []() -> UPackage&
    {
        UPackage& made = *NewObject<UPackage>(nullptr, "/Engine/Transient", RF_Transient);
        made.AddToRoot();
        return made;
    }();
    return package;
}

UObject* FindObject(const FString& path)
{
    const std::string text(ToConstString(path));
    const std::size_t dot = text.rfind('.');
    if (dot == text.npos)
        return FindObject(nullptr, FName(path));
    // "/Game/Shirt.Shirt.Body" becomes "/Game/Shirt.Shirt" and "Body".
    const std::string outer = text.substr(0, dot), name = text.substr(dot + 1);
    constexpr std::string_view kDefault = "Default__";
    if (name.starts_with(kDefault))
    {
        const UClass* const type = FindClass(ToFString(outer + '.' + name.substr(kDefault.size())));
        return type ? type->GetDefaultObject() : nullptr;
    }
    const UObject* const found = FindObject(ToFString(outer));
    return found ? FindObject(found, FName(ToFString(name))) : nullptr;
}
