/*
 * Builds a tag tree from XML text in two passes. The first runs through the text without building
 * anything, which checks its form and finds the element that stands for the root, if there is one;
 * the second starts there and turns the parts the scanner reports into nodes and payloads. Open
 * elements are kept on a stack of their own, and the innermost one receives the attributes, texts
 * and children that come next. Errors of both passes go through ReadOn, which drops them where a
 * beginning of the document is enough.
 */
#include "runtime/bits/container/ttree/navigation.hpp"
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/container/ttree/serialization/text_format.hpp"
#include "runtime/bits/container/ttree/serialization/xml.hpp"
#include "runtime/bits/container/ttree/serialization/xml_scanner.hpp"

#include <optional>

namespace orvan::rt::bits::ttree
{

namespace
{

using Part = XmlScanner::Part;

/// Reads through the whole text, so that only a well-formed one is made a tree of. Keeps the scanner where it
/// has met the element that stands for the root, if there is one.
void FindRoot(XmlScanner scanner, std::optional<XmlScanner>& root)
{
    for (Part part = scanner.Next(); part != Part::TextEnd; part = scanner.Next())
    {
        if (part == Part::Element && scanner.Depth() == 1 && scanner.Name() == xml::kRoot)
        {
            // If the limits take a beginning, ReadDocument drops this error and goes on with the
            // first root found.
            if (root)
                ORVAN_RAISE(XmlLoadError, "root element shall be singular");
            // The copy stands right behind the element's name, so the parts it reports next are
            // the root's own attributes.
            root = scanner;
        }
    }
}

class XmlReader
{
public:
    XmlReader(std::string_view text, const XmlLoadOptions& options)
        : options_(options), scanner_(text, options.whitespaces)
    {
    }

    void ReadDocument(TagTree& document)
    {
        std::optional<XmlScanner> root;
        // FindRoot gets a copy, so scanner_ still stands at the start of the text afterwards. Once
        // a root is found, what lies outside that element doesn't get into the tree.
        ReadOn(options_.limits, [&] { FindRoot(scanner_, root); });
        // Without an element for it, the root stands for the whole text.
        if (root)
            scanner_ = std::move(*root);

        OpenElement(document);
        while (!open_.empty())
            ReadPart(scanner_.Next());
    }

private:
    struct Element
    {
        // Stays valid while the element is open: only the innermost node gains children, and the
        // ones it had before are closed by then.
        TagTree* node;
        std::size_t textStart; ///< where its text begins in texts_
        bool isBase64 = false;
    };

    void ReadPart(Part part)
    {
        switch (part)
        {
        case Part::Element:
            return ReadElement();
        case Part::Attribute:
            return ReadAttribute();
        case Part::Text:
            return ReadText(scanner_.Decode());
        case Part::CharacterData:
            return ReadText(scanner_.Source());
        case Part::Instruction:
            return ReadInstruction();
        // The lowest entry of open_ is closed by the end of the root element or, where the root
        // stands for the whole text, by TextEnd.
        case Part::ElementEnd:
        case Part::TextEnd:
            return CloseElement();
        }
    }

    void ReadElement()
    {
        // Of the reserved names only the one for an empty tag may occur here. The root's name is
        // refused too, as a root that counts was passed before the second pass began.
        const std::string_view name = scanner_.Name();
        std::string_view tag;
        if (!name.starts_with(xml::kNamespace))
            tag = CheckedName(name);
        else if (name != xml::kEmptyTag)
            ORVAN_RAISE(XmlLoadError, "invalid element in orvan namespace", scanner_.LineOf(name),
                        scanner_.ColumnOf(name));

        CountNode();
        TagTree& node = *open_.back().node;
        OpenElement((options_.elements == args::XmlElements::Isolate ? Merge(node, xml::kElements) : node)
                        .Append(tag)
                        .tree);
    }

    void OpenElement(TagTree& node)
    {
        // The root counts as 1. With a limit of 3, a count of 4 still passes and 5 raises, so
        // three levels fit below the root.
        CheckLimit<XmlLoadError>(open_.size() + 1, options_.limits.depth, "depth limit exceeded");
        open_.push_back({&node, texts_.size()});
    }

    void CloseElement()
    {
        const Element& element = open_.back();
        if (texts_.size() > element.textStart)
        {
            // Has to come before the pop, since ToPayload asks the innermost element whether its
            // text is Base64.
            element.node->payload = ToPayload(std::string_view(texts_).substr(element.textStart));
            texts_.resize(element.textStart);
        }
        open_.pop_back();
    }

    void ReadAttribute()
    {
        const std::string_view name = scanner_.Name();
        // Comes before the test for ignored attributes, because the data type decides how the text
        // is read even then.
        if (name == xml::kDataType)
            return ReadDataType();
        if (name.starts_with(xml::kNamespace))
            ORVAN_RAISE(XmlLoadError, "invalid attribute in orvan namespace", scanner_.LineOf(name),
                        scanner_.ColumnOf(name));
        if (options_.attributes == args::XmlAttributes::Ignore)
            return;

        CountNode();
        TagTree& node = *open_.back().node;
        (options_.attributes == args::XmlAttributes::Isolate ? Merge(node, xml::kAttributes) : node)
            .Append(CheckedName(name), TagTree(Array<char>(scanner_.Decode())));
    }

    void ReadDataType()
    {
        const std::string_view type = scanner_.Decode();
        open_.back().isBase64 = type == xml::kBase64;
        if (type != xml::kBase64 && type != "string")
        {
            // The decoded value may lie in the scanner's buffer, while a line and column can only
            // be told for a piece of the text itself.
            const std::string_view source = scanner_.Source();
            ORVAN_RAISE(XmlLoadError, "invalid data type attribute", scanner_.LineOf(source),
                        scanner_.ColumnOf(source));
        }
    }

    void ReadText(std::string_view text)
    {
        // For <a>x<b/>y</a>, Concatenate gives a the payload "xy", Select gives "x", and Expand
        // gives two $data children, each converted by itself. Select goes by the length, so an
        // empty piece doesn't count as the first one.
        const Element& element = open_.back();
        switch (options_.dataNodes)
        {
        case args::XmlDataNodes::Concatenate:
            texts_ += text;
            break;
        case args::XmlDataNodes::Select:
            if (texts_.size() == element.textStart)
                texts_ += text;
            break;
        case args::XmlDataNodes::Expand:
            CountNode();
            element.node->Append(xml::kData, TagTree(ToPayload(text)));
            break;
        case args::XmlDataNodes::Ignore:
            break;
        }
    }

    Array<char> ToPayload(std::string_view text) const
    {
        return open_.back().isBase64 ? ReadBase64(text) : Array<char>(text);
    }

    void ReadInstruction()
    {
        if (options_.piNodes == args::XmlPiNodes::Ignore)
            return;
        const std::string_view target = scanner_.Name();
        if (target.empty())
            ORVAN_RAISE(RapidxmlLoadError, "expected PI target", scanner_.LineOf(target),
                        scanner_.ColumnOf(target));
        CountNode();
        TagTree& node = open_.back().node->Append(xml::kInstruction).tree;
        node.Append(xml::kTarget, TagTree(Array<char>(target)));
        node.Append(xml::kData, TagTree(Array<char>(scanner_.Source())));
    }

    std::string_view CheckedName(std::string_view name) const
    {
        const std::string_view invalid = name.substr(kTagCharacters.CountLeading(name));
        if (!invalid.empty())
            ORVAN_RAISE(XmlLoadError, "invalid tag character", diag::ValueInfo<char>(invalid.front()),
                        scanner_.LineOf(invalid), scanner_.ColumnOf(invalid));
        return name;
    }

    // Counts elements, attributes, expanded texts and instructions. An instruction counts once
    // despite its two children, and the groups made for isolated parts don't count.
    void CountNode()
    {
        CheckLimit<XmlLoadError>(++nodeCount_, options_.limits.nodeNumber, "node number limit exceeded");
    }

    const XmlLoadOptions& options_;
    XmlScanner scanner_;
    std::vector<Element> open_;
    /// The texts of the open elements, the innermost one's last.
    std::string texts_;
    std::uint64_t nodeCount_ = 0;
};

} // namespace

// The document lives outside the lambda, so the nodes appended before a dropped error are still
// returned.
TagTree LoadXml(std::string_view text, const XmlLoadOptions& options)
{
    TagTree document;
    ReadOn(options.limits, [&] { XmlReader(text, options).ReadDocument(document); });
    return document;
}

} // namespace orvan::rt::bits::ttree
