#pragma once

#include "Source/Kelvor/system/tarsk.hpp"

#include <atomic>
#include <memory>

/// How a search in a document has ended.
enum class EKelvorDocumentResult : std::uint8_t
{
    then,
    default_,
    failed
};

/// What becomes of nodes that are there already; the numbers are those of orvan::Combiner.
enum class EKelvorDocumentCombiner : std::uint8_t
{
    trapExistingRoot,
    keepExistingRoot,
    replaceExistingRoot,
    trapExistingChildren,
    keepExistingChildren,
    replaceExistingChildren,
    trapExistingRecursive,
    keepExistingRecursive,
    replaceExistingRecursive
};

/// The numbers are those of orvan::rt::DocFormat.
enum class EKelvorDocumentType : std::uint8_t
{
    tbn,
    tba,
    tyn,
    txn,
    tjn,
    unknown
};

const UEnum& StaticEnum(EKelvorDocumentResult);
const UEnum& StaticEnum(EKelvorDocumentCombiner);
const UEnum& StaticEnum(EKelvorDocumentType);

/// A script's handle of one node of a document.
///
/// It can be kept for ever: once the node is gone, its functions report that. A reference into a document of
/// the scripts keeps that document alive, one into a document of the module doesn't. Queries are texts such
/// as "Paths.[-1]"; "[$]" stands for the node itself.
class UKelvorDocumentReference : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    UKelvorDocumentReference* Add(EKelvorResult& result, FString tag, UKelvorDocumentReference* body);
    void AttachBoolean(EKelvorResult& result, bool value, FString query);
    void AttachBytes(EKelvorResult& result, const TArray<std::uint8_t>& value, FString query);
    void AttachFloat(EKelvorResult& result, float value, FString query);
    void AttachInteger(EKelvorResult& result, std::int32_t value, FString query);
    void AttachString(EKelvorResult& result, const FString& value, FString query);
    void Clear(EKelvorResult& result);
    void Combine(EKelvorResult& result, UKelvorDocumentReference* source, EKelvorDocumentCombiner combiner);
    bool Equal(UKelvorDocumentReference* other) const;
    bool NotEqual(UKelvorDocumentReference* other) const;
    void Erase(EKelvorResult& result, FString query);
    void FetchBoolean(bool& value, bool& succeeded, FString query, bool defaultValue, bool permissive) const;
    void FetchBytes(TArray<std::uint8_t>& value, bool& succeeded, FString query, bool permissive) const;
    void FetchFloat(float& value, bool& succeeded, FString query, float defaultValue, bool permissive) const;
    void FetchInteger(std::int32_t& value, bool& succeeded, FString query, std::int32_t defaultValue,
                      bool permissive) const;
    void FetchString(FString& value, bool& succeeded, FString query, FString defaultValue,
                     bool permissive) const;
    void Get(FString& tag, UKelvorDocumentReference*& body, std::int32_t index) const;
    void GetExec(EKelvorResult& result, FString& tag, UKelvorDocumentReference*& body,
                 std::int32_t index) const;
    void Keys(TArray<FString>& keys, bool& succeeded) const;
    void Values(TArray<UKelvorDocumentReference*>& values, bool& succeeded) const;
    std::int32_t Length() const;
    std::int32_t LastIndex() const;
    UKelvorDocumentReference* Merge(EKelvorResult& result, FString query, UKelvorDocumentReference* source,
                                    EKelvorDocumentCombiner combiner);
    UKelvorDocumentReference* Resolve(FString query, UKelvorDocumentReference* defaultValue,
                                      bool permissive) const;
    UKelvorDocumentReference* ResolveExec(EKelvorResult& result, FString query,
                                          UKelvorDocumentReference* defaultValue, bool permissive) const;
    UKelvorDocumentReference* ResolveExecEx(EKelvorDocumentResult& result, FString query,
                                            UKelvorDocumentReference* defaultValue, bool permissive) const;

    void Release() override;

    // For the module's own code.

    /// Points at a node of a tree. It doesn't keep the tree alive, unless it is a script's document.
    void PointAt(const std::shared_ptr<orvan::TagTree>& tree, orvan::TagTree& node);

    /// The node. Raises RuntimeError "document reference is not initialized" when there is none, or no
    /// longer.
    orvan::TagTree& Dereference() const;

    /// The node of a reference that a script has passed; raises RuntimeError "document reference is invalid"
    /// for none or a dead one, too.
    static orvan::TagTree& Dereference(const UKelvorDocumentReference* reference);

    /// The node of a query, or null: also for a reference that points nowhere, if that is allowed.
    orvan::TagTree* FindNode(const FString& query, bool permissive) const;

protected:
    bool UsesFramework() const override { return false; }

    /// The tree that scripts share, if it is theirs.
    std::shared_ptr<orvan::TagTree> share_;

private:
    orvan::TagTree* TryDereference() const;
    orvan::TagTree& MergeNode(const FString& query);
    UKelvorDocumentReference* MakeReference(orvan::TagTree& node) const;
    void GetChild(FString& tag, UKelvorDocumentReference*& body, std::int32_t index) const;

    template <typename Value>
    void Attach(EKelvorResult& result, const Value& value, const FString& query,
                const orvan::kelvor::Context& context = std::source_location::current());
    template <typename Value, typename Read>
    void Fetch(Value& value, bool& succeeded, const FString& query, bool permissive, Read read,
               const orvan::kelvor::Context& context = std::source_location::current()) const;

    std::weak_ptr<orvan::TagTree> tree_;
    orvan::TagTree* node_ = nullptr;
    std::shared_ptr<const std::atomic<bool>> isNodeGone_; // null for a root
};

/// A script's own document.
class UKelvorDocument : public UKelvorDocumentReference
{
public:
    static const UClass& StaticClass();

    /// Takes a tree over and points at its root.
    void Own(orvan::TagTree tree);
};

class UKelvorDocumentService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk);
    UKelvorDocument* New() const;
    UKelvorDocument* Empty() const;
    UKelvorDocument* Null() const;
    UKelvorDocument* Copy(UKelvorDocumentReference* source) const;
    UKelvorDocument* Load(EKelvorResult& result, const TArray<std::uint8_t>& source) const;
    void Save(EKelvorResult& result, TArray<std::uint8_t>& target, UKelvorDocumentReference* source,
              EKelvorDocumentType type) const;
    UKelvorDocument* Read(EKelvorResult& result, const FString& path) const;
    UKelvorDocument* Seek(EKelvorResult& result, const FString& path) const;
    void Write(EKelvorResult& result, UKelvorDocumentReference* source, EKelvorDocumentType type,
               const FString& path) const;
    void Flatten(EKelvorResult& result, UKelvorDocument* target, FString tag) const;
    void Transpose(EKelvorResult& result, UKelvorDocument* target, FString tag) const;

private:
    orvan::rt::DocSerializer& GetSerializer() const;
};

namespace orvan::kelvor
{

/// A document for scripts that owns the tree, bound to a framework object. Raises RuntimeError "object
/// creation failed".
UKelvorDocument* MakeDocument(UKelvorTarsk& tarsk, TagTree tree);

/// A reference for scripts to a node of a tree that the module owns. It is cleared when that tree goes.
UKelvorDocumentReference* MakeDocumentReference(UKelvorTarsk& tarsk, const std::shared_ptr<TagTree>& tree,
                                                TagTree& node);

} // namespace orvan::kelvor
