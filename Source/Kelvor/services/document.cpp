/*
 * Gives scripts handles to the nodes of tag trees, and a service that creates, loads, saves and
 * reshapes whole trees. A document owns its tree through a shared pointer and points at the root;
 * a reference made from it points at some node and shares that ownership. Access goes through
 * Dereference, which raises once the node is gone, and the methods for scripts run inside Try,
 * which reports failures through a result or a fallback value. Reading goes through FindNode,
 * which may find nothing, and attaching goes through MergeNode, which always yields a node.
 */
#include "Source/Kelvor/services/document.hpp"

#include "Source/Kelvor/system/encoding.hpp"
#include "engine/object/declare.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/data/document.hpp"

using orvan::const_string;
using orvan::TagTree;
using orvan::kelvor::AsBytes;
using orvan::kelvor::AsText;
using orvan::kelvor::Context;
using orvan::kelvor::MakeDocument;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::rt::bits::fs::CoercePath;
using orvan::rt::bits::ttree::Query;
namespace diag = orvan::rt::diag;
namespace str = orvan::rt::bits::str;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "services/document_030419"};

/// Names the node that a reference points at, in place of a query.
const FString kItself = "[$]";

// Converts by number, so both enumerations must keep the same order. The last combiner is 8, so 8
// passes and 9 raises; the test is needed because a value from a script needn't be one of the
// names.
orvan::Combiner ToCombiner(EKelvorDocumentCombiner combiner)
{
    if (combiner > EKelvorDocumentCombiner::replaceExistingRecursive)
        ORVAN_RAISE(diag::ArgumentError, "combiner is invalid");
    return static_cast<orvan::Combiner>(combiner);
}

} // namespace

// The unnamed parameter only selects the overload. ResolveExecEx uses all three outcomes: a node
// was found, the default was taken, or the call failed.
const UEnum& StaticEnum(EKelvorDocumentResult)
{
    static const UEnum type(kHeader, "EKelvorDocumentResult",
                            {{"then", 0}, {"default_", 1, "Default"}, {"failed", 2}});
    return type;
}

const UEnum& StaticEnum(EKelvorDocumentCombiner)
{
    // The numbers combine three policies with three scopes: 3 * scope + policy.
    // keepExistingChildren has scope 1 and policy 1, and so is 4. ToCombiner relies on these
    // numbers.
    static const UEnum type(kHeader, "EKelvorDocumentCombiner",
                            {{"trapExistingRoot", 0},
                             {"keepExistingRoot", 1},
                             {"replaceExistingRoot", 2},
                             {"trapExistingChildren", 3},
                             {"keepExistingChildren", 4},
                             {"replaceExistingChildren", 5},
                             {"trapExistingRecursive", 6},
                             {"keepExistingRecursive", 7},
                             {"replaceExistingRecursive", 8}});
    return type;
}

const UEnum& StaticEnum(EKelvorDocumentType)
{
    // Save and Write cast these numbers to the serializer's formats, so the order matters. Write
    // takes "unknown" as no format at all.
    static const UEnum type(kHeader, "EKelvorDocumentType",
                            {{"tbn", 0, "Binary"},
                             {"tba", 1, "Archive"},
                             {"tyn", 2, "YAML"},
                             {"txn", 3, "XML"},
                             {"tjn", 4, "JSON"},
                             {"unknown", 5}});
    return type;
}

const UClass& UKelvorDocumentReference::StaticClass()
{
    using namespace declare;
    using Self = UKelvorDocumentReference;
    // These helpers only build metadata for the editor: the short title on a node, the name shown
    // for a function, and the label of the default value's pin.
    const auto title = [](const char* text) { return Meta("CompactNodeTitle", text); };
    const auto name = [](const char* text) { return Meta("DisplayName", text); };
    const FFunctionOptions defaultPin = Meta("defaultValue.DisplayName", "Default");
    const FFunctionOptions permissive = Advanced("permissive");
    // Built once, on the first call. The strings list the parameters in the order of the methods,
    // with their defaults. The default query has to be the same text as kItself, so that a call
    // without a query means the node itself. Get and GetExec appear under one name, the first as a
    // pure function and the second with a result. ResolveExec is marked as deprecated, and
    // ResolveExecEx shows the same name in its place.
    static const UClass type =
        Class<Self, UKelvorTarskBase>(kHeader, "KelvorDocumentReference", "Kelvor|Document")
            .Metadata({{"BlueprintType", "true"}})
            .Function("Add", &Self::Add, "result, tag, body=None", title("ADD"))
            .Function("AttachBoolean", &Self::AttachBoolean, "result, value, query=[$]",
                      name("Attach (boolean)"))
            .Function("AttachBytes", &Self::AttachBytes, "result, value, query=[$]", name("Attach (bytes)"))
            .Function("AttachFloat", &Self::AttachFloat, "result, value, query=[$]", name("Attach (float)"))
            .Function("AttachInteger", &Self::AttachInteger, "result, value, query=[$]",
                      name("Attach (integer)"))
            .Function("AttachString", &Self::AttachString, "result, value, query=[$]",
                      name("Attach (string)"))
            .Function("Clear", &Self::Clear, "result", title("CLEAR"))
            .Function("Combine", &Self::Combine, "result, source, combiner=replaceExistingChildren",
                      Advanced("combiner"))
            .Function("Equal", &Self::Equal, "other", Pure + title("=="))
            .Function("NotEqual", &Self::NotEqual, "other", Pure + title("!="))
            .Function("Erase", &Self::Erase, "result, query")
            .Function("FetchBoolean", &Self::FetchBoolean,
                      "value, succeeded, query=[$], defaultValue=false, permissive=false",
                      Pure + name("Fetch (boolean)") + defaultPin + permissive)
            .Function("FetchBytes", &Self::FetchBytes, "value, succeeded, query=[$], permissive=false",
                      Pure + name("Fetch (bytes)") + permissive)
            .Function("FetchFloat", &Self::FetchFloat,
                      "value, succeeded, query=[$], defaultValue=0.000000, permissive=false",
                      Pure + name("Fetch (float)") + defaultPin + permissive)
            .Function("FetchInteger", &Self::FetchInteger,
                      "value, succeeded, query=[$], defaultValue=0, permissive=false",
                      Pure + name("Fetch (integer)") + defaultPin + permissive)
            .Function("FetchString", &Self::FetchString,
                      "value, succeeded, query=[$], defaultValue=, permissive=false",
                      Pure + name("Fetch (string)") + defaultPin + permissive)
            .Function("Get", &Self::Get, "tag, body, index", Pure + title("GET"))
            .Function("GetExec", &Self::GetExec, "result, tag, body, index", name("Get"))
            .Function("Keys", &Self::Keys, "keys, succeeded", Pure + title("KEYS"))
            .Function("Values", &Self::Values, "values, succeeded", Pure + title("VALUES"))
            .Function("Length", &Self::Length, "", Pure + title("LENGTH"))
            .Function("LastIndex", &Self::LastIndex, "", Pure + title("LAST INDEX"))
            .Function("Merge", &Self::Merge, "result, query, source=None, combiner=trapExistingRoot",
                      Advanced("combiner"))
            .Function("Resolve", &Self::Resolve, "query=[$], defaultValue=None, permissive=false",
                      Pure + defaultPin + permissive)
            .Function("ResolveExec", &Self::ResolveExec,
                      "result, query=[$], defaultValue=None, permissive=false",
                      name("Resolve") + defaultPin + permissive + Meta("DeprecatedFunction"))
            .Function("ResolveExecEx", &Self::ResolveExecEx,
                      "result, query=[$], defaultValue=None, permissive=false",
                      name("Resolve") + defaultPin + permissive);
    return type;
}

const UClass& UKelvorDocument::StaticClass()
{
    // Adds no functions of its own: scripts use a document through those of its base.
    static const UClass type =
        declare::Class<UKelvorDocument, UKelvorDocumentReference>(kHeader, "KelvorDocument")
            .Metadata({{"BlueprintType", "true"}});
    return type;
}

// The tree is held weakly here, so pointing at a node doesn't keep it alive; share_ does that
// where it is set. The root lives exactly as long as its tree and needs no watch. Any other node
// can be erased while the tree lives on, so it gets a flag that tells of its end.
void UKelvorDocumentReference::PointAt(const std::shared_ptr<TagTree>& tree, TagTree& node)
{
    tree_ = tree;
    node_ = &node;
    isNodeGone_ = &node == tree.get() ? nullptr : TagTree::WatchEnd(node);
}

// Returns null where Dereference raises. A reference that was never pointed at anything has no
// flag and an empty weak pointer, and so counts as gone.
TagTree* UKelvorDocumentReference::TryDereference() const
{
    // A node that has moved to another tree lives on after its own.
    const bool isThere = isNodeGone_ ? !*isNodeGone_ : !tree_.expired();
    return isThere ? node_ : nullptr;
}

TagTree& UKelvorDocumentReference::Dereference() const
{
    TagTree* const node = TryDereference();
    if (!node)
        ORVAN_RAISE(diag::RuntimeError, "document reference is not initialized");
    return *node;
}

// For references that come in as arguments: tests the object itself before its node, as a script
// may pass null or an object that is no longer live.
TagTree& UKelvorDocumentReference::Dereference(const UKelvorDocumentReference* reference)
{
    if (!IsLive(reference))
        ORVAN_RAISE(diag::RuntimeError, "document reference is invalid");
    return reference->Dereference();
}

// Afterwards TryDereference returns null, as after construction. Dropping share_ may destroy the
// tree if this was its last owner, so the pointer into it is cleared first.
void UKelvorDocumentReference::Release()
{
    node_ = nullptr;
    isNodeGone_ = nullptr;
    tree_.reset();
    share_ = nullptr;
    UKelvorTarskBase::Release();
}

// A query without a match gives null in either mode. The permissive flag only matters when this
// reference itself is dead: then it gives null too, where otherwise Dereference raises.
TagTree* UKelvorDocumentReference::FindNode(const FString& query, bool permissive) const
{
    TagTree* const node = TryDereference();
    if (!node && permissive)
        return nullptr;
    // The name for the node itself is caught before it can reach the query parser.
    return query == kItself ? &Dereference() : Find(Dereference(), Query(ToConstString(query)));
}

// The writing counterpart of FindNode: it returns a node and not a pointer, because the merge
// makes what the query names if it isn't there yet.
TagTree& UKelvorDocumentReference::MergeNode(const FString& query)
{
    TagTree& node = Dereference();
    return query == kItself ? node : orvan::rt::bits::ttree::Merge(node, Query(ToConstString(query)));
}

/// A reference to another node of the same tree, with what this one is bound to.
UKelvorDocumentReference* UKelvorDocumentReference::MakeReference(TagTree& node) const
{
    // Without a tarsk the new reference is left without its setup but still works on the tree.
    auto* const reference = orvan::kelvor::MakeObject<UKelvorDocumentReference>();
    if (UKelvorTarsk* const tarsk = FindTarsk())
        reference->Setup(tarsk);
    // Sharing the ownership lets a script drop the document and keep using a reference that was
    // made from it. A reference without a share passes on none.
    reference->share_ = share_;
    // The lock may give null for a node that has outlived its tree. PointAt then sees no root and
    // watches the node.
    reference->PointAt(tree_.lock(), node);
    return reference;
}

UKelvorDocumentReference* UKelvorDocumentReference::Add(EKelvorResult& result, FString tag,
                                                        UKelvorDocumentReference* body)
{
    return Try(result, this,
               [&]
               {
                   // Copies the body before the append, so the source stays unchanged and this
                   // reference's own node may serve as the body. Without a body the new node
                   // starts empty.
                   TagTree tree = body ? Dereference(body) : TagTree();
                   return MakeReference(Dereference().Append(ToConstString(tag), std::move(tree)).tree);
               });
}

// The common end of the typed methods below. Finding or making the node and assigning the value
// happen in one Try, so a failure in either reaches the result.
template <typename Value>
void UKelvorDocumentReference::Attach(EKelvorResult& result, const Value& value, const FString& query,
                                      const Context& context)
{
    Try(
        result, this, [&] { Assign(MergeNode(query), value); }, context);
}

void UKelvorDocumentReference::AttachBoolean(EKelvorResult& result, bool value, FString query)
{
    Attach(result, value, query);
}

void UKelvorDocumentReference::AttachBytes(EKelvorResult& result, const TArray<std::uint8_t>& value,
                                           FString query)
{
    // Nodes hold text, so the bytes are stored as text; FetchBytes turns them back with AsBytes.
    Attach(result, AsText(value), query);
}

void UKelvorDocumentReference::AttachFloat(EKelvorResult& result, float value, FString query)
{
    Attach(result, value, query);
}

void UKelvorDocumentReference::AttachInteger(EKelvorResult& result, std::int32_t value, FString query)
{
    Attach(result, value, query);
}

void UKelvorDocumentReference::AttachString(EKelvorResult& result, const FString& value, FString query)
{
    Attach(result, ToConstString(value), query);
}

void UKelvorDocumentReference::Clear(EKelvorResult& result)
{
    // Assigns an empty tree in place: the node stays in its parent and loses its content.
    Try(result, this, [&] { Dereference() = TagTree(); });
}

void UKelvorDocumentReference::Combine(EKelvorResult& result, UKelvorDocumentReference* source,
                                       EKelvorDocumentCombiner combiner)
{
    Try(result, this,
        [&]
        {
            // The source is read as const, so combining can't take anything out of it.
            const TagTree& tree = Dereference(source);
            orvan::rt::bits::ttree::Combine(Dereference(), tree, ToCombiner(combiner));
        });
}

// A dead or null reference on either side gives false.
bool UKelvorDocumentReference::Equal(UKelvorDocumentReference* other) const
{
    return Try(
        this, [&] { return Dereference() == Dereference(other); }, false);
}

// Not the plain opposite of Equal: if a reference is dead, both return false. Negating the result
// of Equal instead would report a difference where nothing could be compared.
bool UKelvorDocumentReference::NotEqual(UKelvorDocumentReference* other) const
{
    return Try(
        this, [&] { return !(Dereference() == Dereference(other)); }, false);
}

void UKelvorDocumentReference::Erase(EKelvorResult& result, FString query)
{
    // The query goes to the parser as it is; the name for the node itself gets no special
    // treatment here, unlike in FindNode and MergeNode.
    Try(result, this, [&] { orvan::rt::bits::ttree::Erase(Dereference(), Query(ToConstString(query))); });
}

/// Leaves value and success as they are when there is no node.
template <typename Value, typename Read>
void UKelvorDocumentReference::Fetch(Value& value, bool& succeeded, const FString& query, bool permissive,
                                     Read read, const Context& context) const
{
    // Every call starts from false, so a script never sees the success of an earlier one.
    succeeded = false;
    Try(
        this,
        [&]
        {
            if (const TagTree* const node = FindNode(query, permissive))
            {
                // The flag is set only after the read has returned. If the read raises, value
                // keeps what the caller put there and succeeded stays false.
                value = read(Text(*node));
                succeeded = true;
            }
        },
        context);
}

void UKelvorDocumentReference::FetchBoolean(bool& value, bool& succeeded, FString query, bool defaultValue,
                                            bool permissive) const
{
    // The default goes in first and is overwritten only by a successful read. The other typed
    // methods work the same way: FetchInteger with default 7 gives 12 for the text "12", and 7
    // with succeeded false if there is no node.
    value = defaultValue;
    Fetch(value, succeeded, query, permissive, str::Coerce<bool>);
}

void UKelvorDocumentReference::FetchBytes(TArray<std::uint8_t>& value, bool& succeeded, FString query,
                                          bool permissive) const
{
    // There is no default for bytes, so a failure leaves the array empty. Only succeeded tells
    // that apart from a node without text.
    value.clear();
    Fetch(value, succeeded, query, permissive, AsBytes);
}

void UKelvorDocumentReference::FetchFloat(float& value, bool& succeeded, FString query, float defaultValue,
                                          bool permissive) const
{
    value = defaultValue;
    Fetch(value, succeeded, query, permissive, str::Coerce<float>);
}

void UKelvorDocumentReference::FetchInteger(std::int32_t& value, bool& succeeded, FString query,
                                            std::int32_t defaultValue, bool permissive) const
{
    value = defaultValue;
    Fetch(value, succeeded, query, permissive, str::Coerce<std::int32_t>);
}

void UKelvorDocumentReference::FetchString(FString& value, bool& succeeded, FString query,
                                           FString defaultValue, bool permissive) const
{
    value = std::move(defaultValue);
    // The lambda gives the conversion a single signature that Fetch can call with the node's text.
    Fetch(value, succeeded, query, permissive, [](std::string_view text) { return ToFString(text); });
}

void UKelvorDocumentReference::GetChild(FString& tag, UKelvorDocumentReference*& body,
                                        std::int32_t index) const
{
    // Both outputs are emptied first, so a failure leaves an empty tag and a null body and not the
    // values of an earlier call.
    tag = {};
    body = nullptr;
    TagTree& node = Dereference();
    // The cast lets one comparison catch both ends: with three children 0 to 2 pass, while -1
    // becomes the largest size and fails like 3 does. It has to come before FindNth, whose result
    // is dereferenced untested.
    orvan::rt::bits::CheckIndex(static_cast<std::size_t>(index), node.Size());
    auto& child = *node.FindNth(index);
    body = MakeReference(child.tree);
    tag = ToFString(child.tag);
}

void UKelvorDocumentReference::Get(FString& tag, UKelvorDocumentReference*& body, std::int32_t index) const
{
    // The pure variant has no result to report, so a script recognises a failure by the null body.
    EKelvorResult ignored;
    Try(ignored, this, [&] { GetChild(tag, body, index); });
}

void UKelvorDocumentReference::GetExec(EKelvorResult& result, FString& tag, UKelvorDocumentReference*& body,
                                       std::int32_t index) const
{
    Try(result, this, [&] { GetChild(tag, body, index); });
}

void UKelvorDocumentReference::Keys(TArray<FString>& keys, bool& succeeded) const
{
    // Emptied before the Try, so that keys from an earlier call don't survive a failure.
    keys.clear();
    EKelvorResult result;
    Try(result, this,
        [&]
        {
            for (const auto& child : Dereference())
                keys.push_back(ToFString(child.tag));
        });
    // A node without children succeeds with an empty array; only a failure gives false.
    succeeded = result == EKelvorResult::then;
}

void UKelvorDocumentReference::Values(TArray<UKelvorDocumentReference*>& values, bool& succeeded) const
{
    values.clear();
    EKelvorResult result;
    Try(result, this,
        [&]
        {
            // Creates one new reference for each child, in the same order as Keys. They point into
            // the tree, so a change made through one changes the tree itself.
            for (auto& child : Dereference())
                values.push_back(MakeReference(child.tree));
        });
    succeeded = result == EKelvorResult::then;
}

// Returns -1 on failure, which keeps a dead reference apart from an empty node with its 0.
std::int32_t UKelvorDocumentReference::Length() const
{
    return Try(
        this, [&] { return static_cast<std::int32_t>(Dereference().Size()); }, -1);
}

// Three children give 2. An empty node and a failure both give -1, so a loop from 0 to this index
// runs zero times in either case; Length tells the two apart.
std::int32_t UKelvorDocumentReference::LastIndex() const
{
    return Try(
        this, [&] { return static_cast<std::int32_t>(Dereference().Size()) - 1; }, -1);
}

UKelvorDocumentReference* UKelvorDocumentReference::Merge(EKelvorResult& result, FString query,
                                                          UKelvorDocumentReference* source,
                                                          EKelvorDocumentCombiner combiner)
{
    return Try(result, this,
               [&]
               {
                   const const_string text = ToConstString(query);
                   TagTree& node = Dereference();
                   // With a source, its content is merged under the query by the chosen combiner,
                   // and as_const keeps it from being changed. Without one, the combiner plays no
                   // part and isn't checked. A source that is given but dead raises and isn't
                   // treated as missing.
                   TagTree& merged =
                       source ? orvan::rt::bits::ttree::Merge(node, Query(text),
                                                              std::as_const(Dereference(source)),
                                                              ToCombiner(combiner))
                              : orvan::rt::bits::ttree::Merge(node, Query(text), orvan::ExtendEmptySource());
                   // Points at the node inside this tree and not at the source, so later edits
                   // through it land here.
                   return MakeReference(merged);
               });
}

// Drops the outcome, so a null result may mean a failure or a default that was itself null.
UKelvorDocumentReference* UKelvorDocumentReference::Resolve(FString query,
                                                            UKelvorDocumentReference* defaultValue,
                                                            bool permissive) const
{
    EKelvorDocumentResult ignored;
    return ResolveExecEx(ignored, std::move(query), defaultValue, permissive);
}

UKelvorDocumentReference* UKelvorDocumentReference::ResolveExec(EKelvorResult& result, FString query,
                                                                UKelvorDocumentReference* defaultValue,
                                                                bool permissive) const
{
    EKelvorDocumentResult detailed;
    UKelvorDocumentReference* const found =
        ResolveExecEx(detailed, std::move(query), defaultValue, permissive);
    // Folds three outcomes into two: taking the default counts as failed here, although the
    // default is still returned.
    result = detailed == EKelvorDocumentResult::then ? EKelvorResult::then : EKelvorResult::failed;
    return found;
}

UKelvorDocumentReference* UKelvorDocumentReference::ResolveExecEx(EKelvorDocumentResult& result,
                                                                  FString query,
                                                                  UKelvorDocumentReference* defaultValue,
                                                                  bool permissive) const
{
    // Set before the Try, so that anything raised inside leaves this outcome behind.
    result = EKelvorDocumentResult::failed;
    return Try(
        this,
        [&]() -> UKelvorDocumentReference*
        {
            TagTree* const node = FindNode(query, permissive);
            // The order of the tests matters: a dead reference with the permissive flag gives the
            // default even when the query names the node itself. For a live one that query returns
            // this very object without making another, and the cast is needed because the method
            // is const.
            UKelvorDocumentReference* const found = !node ? defaultValue
                                                    : query == kItself
                                                        ? const_cast<UKelvorDocumentReference*>(this)
                                                        : MakeReference(*node);
            // Comes after the reference has been made, so a failure there still counts as failed.
            result = node ? EKelvorDocumentResult::then : EKelvorDocumentResult::default_;
            return found;
        },
        nullptr);
}

// The root is its own tree's pointer, so PointAt sets no watch. If the document had a tree before,
// it gives up its share in it; references made earlier keep theirs, and with it the old tree.
void UKelvorDocument::Own(TagTree tree)
{
    share_ = std::make_shared<TagTree>(std::move(tree));
    PointAt(share_, *share_);
}

const UClass& UKelvorDocumentService::StaticClass()
{
    using namespace declare;
    using Self = UKelvorDocumentService;
    // Unlike the helper of the same name for references, this one also adds the words under which
    // a search finds the function.
    const auto title = [](const char* text, const char* keywords)
    { return Meta("CompactNodeTitle", text) + Meta("Keywords", keywords); };
    static const UClass type =
        Class<Self, UKelvorTarskBase>(kHeader, "KelvorDocumentService", "Kelvor|Document")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Function("Setup", &Self::Setup, "result, tarsk")
            .Function("New", &Self::New, "", title("NEW", "Create Make"))
            .Function("Empty", &Self::Empty, "", Pure + title("EMPTY", "Identity"))
            .Function("Null", &Self::Null, "", Pure + title("NONE", "None Invalid"))
            .Function("Copy", &Self::Copy, "source", title("COPY", "Clone Duplicate"))
            .Function("Load", &Self::Load, "result, source")
            .Function("Save", &Self::Save, "result, target, source, type")
            .Function("Read", &Self::Read, "result, path")
            .Function("Seek", &Self::Seek, "result, path")
            .Function("Write", &Self::Write, "result, source, type, path")
            .Function("Flatten", &Self::Flatten, "result, target, tag")
            .Function("Transpose", &Self::Transpose, "result, target, tag");
    return type;
}

void UKelvorDocumentService::Setup(EKelvorResult& result, UKelvorTarsk* tarsk)
{
    TrySetup(result, this, tarsk, [&] { Log("Document Service setup."); });
}

UKelvorDocument* UKelvorDocumentService::New() const
{
    return Try(
        this, [&] { return MakeDocument(GetTarsk(), TagTree()); }, nullptr);
}

// Does the same work as New, with a fresh document on each call. The difference is in the
// registration, where this one is pure.
UKelvorDocument* UKelvorDocumentService::Empty() const
{
    return Try(
        this, [&] { return MakeDocument(GetTarsk(), TagTree()); }, nullptr);
}

// Gives scripts an explicit null, for instance for the source of Merge or the body of Add, where
// null has a meaning of its own.
UKelvorDocument* UKelvorDocumentService::Null() const
{
    return nullptr;
}

UKelvorDocument* UKelvorDocumentService::Copy(UKelvorDocumentReference* source) const
{
    // MakeDocument takes its tree by value, so the source's node is copied and the copy becomes
    // the root of the new document. The source may be any node, not just a root.
    return Try(
        this, [&] { return MakeDocument(GetTarsk(), UKelvorDocumentReference::Dereference(source)); },
        nullptr);
}

UKelvorDocument* UKelvorDocumentService::Load(EKelvorResult& result, const TArray<std::uint8_t>& source) const
{
    // No format is passed along, so telling it from the bytes is left to the serializer.
    return Try(result, this, [&] { return MakeDocument(GetTarsk(), GetSerializer().Load(AsText(source))); });
}

void UKelvorDocumentService::Save(EKelvorResult& result, TArray<std::uint8_t>& target,
                                  UKelvorDocumentReference* source, EKelvorDocumentType type) const
{
    Try(result, this,
        [&]
        {
            const TagTree& tree = UKelvorDocumentReference::Dereference(source);
            // The target is assigned only once the serializer has returned, so a failure leaves
            // the caller's array as it was.
            target = AsBytes(GetSerializer().Save(tree, static_cast<orvan::rt::DocFormat>(type)));
        });
}

UKelvorDocument* UKelvorDocumentService::Read(EKelvorResult& result, const FString& path) const
{
    return Try(result, this,
               [&]
               {
                   Log("Reading Document file (Path={}).", path);
                   return MakeDocument(GetTarsk(), GetSerializer().Load(CoercePath(ToConstString(path))));
               });
}

UKelvorDocument* UKelvorDocumentService::Seek(EKelvorResult& result, const FString& path) const
{
    // Differs from Read in the serializer's method that it calls, and in that it logs nothing.
    return Try(result, this,
               [&]
               { return MakeDocument(GetTarsk(), GetSerializer().Seek(CoercePath(ToConstString(path)))); });
}

void UKelvorDocumentService::Write(EKelvorResult& result, UKelvorDocumentReference* source,
                                   EKelvorDocumentType type, const FString& path) const
{
    Try(result, this,
        [&]
        {
            Log("Writing Document file (Path={}, Type={}).", path, static_cast<int>(type));
            // Stays empty for "unknown", which leaves the choice of format to the serializer; the
            // other types are cast by number.
            std::optional<orvan::rt::DocFormat> format;
            if (type != EKelvorDocumentType::unknown)
                format = static_cast<orvan::rt::DocFormat>(type);
            GetSerializer().Save(CoercePath(ToConstString(path)),
                                 UKelvorDocumentReference::Dereference(source), format);
        });
}

void UKelvorDocumentService::Flatten(EKelvorResult& result, UKelvorDocument* target, FString tag) const
{
    Try(result, this,
        [&]
        {
            TagTree& tree = UKelvorDocumentReference::Dereference(target);
            // The result is assigned to the root that is already there, so the document and other
            // handles to the root go on pointing at it. References to the nodes below shouldn't be
            // relied on afterwards.
            tree = orvan::rt::bits::ttree::FlattenTree(tree, ToConstString(tag));
        });
}

void UKelvorDocumentService::Transpose(EKelvorResult& result, UKelvorDocument* target, FString tag) const
{
    Try(result, this,
        [&]
        {
            TagTree& tree = UKelvorDocumentReference::Dereference(target);
            // Replaces the root's content in place, as in Flatten.
            tree = orvan::rt::bits::ttree::TransposeTree(tree, ToConstString(tag));
        });
}

orvan::rt::DocSerializer& UKelvorDocumentService::GetSerializer() const
{
    // Looked up on each use and not kept, so the service holds no pointer that could outlast the
    // object tree's serializer.
    return Fetch<orvan::rt::DocSerializer>(GetObjectTree());
}

namespace orvan::kelvor
{

// The tree comes by value: callers move in a fresh one or let an existing one be copied, and from
// here on the document is its owner.
UKelvorDocument* MakeDocument(UKelvorTarsk& tarsk, TagTree tree)
{
    auto* const document = MakeObject<UKelvorDocument>();
    document->Setup(&tarsk);
    document->Own(std::move(tree));
    return document;
}

// Unlike MakeReference, this sets no share, so the reference doesn't keep the tree alive. The
// caller has to hold the tree for as long as the reference is to be of use; after that Dereference
// raises. The node must belong to the given tree.
UKelvorDocumentReference* MakeDocumentReference(UKelvorTarsk& tarsk, const std::shared_ptr<TagTree>& tree,
                                                TagTree& node)
{
    auto* const reference = MakeObject<UKelvorDocumentReference>();
    reference->Setup(&tarsk);
    reference->PointAt(tree, node);
    return reference;
}

} // namespace orvan::kelvor
