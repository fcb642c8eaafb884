/*
 * Writes a tag tree as XML, going through it with a stack of open elements instead of recursion.
 * Starting an element settles its whole start tag at once: which children become attributes, and
 * whether its text has to be Base64. The children are then taken one by one, passing over those
 * the start tag has covered, until the element's end is written. Payloads that can't stand as
 * plain text are encoded, while names, grouped attributes and instructions with characters that
 * aren't allowed raise an error, possibly after part of the output has gone to the sink.
 */
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/container/ttree/serialization/text_format.hpp"
#include "runtime/bits/container/ttree/serialization/xml.hpp"

#include <utility>
#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

constexpr auto Is(std::string_view characters)
{
    return [characters](char character) { return characters.find(character) != characters.npos; };
}

constexpr CharacterSet kMarkup(Is("&<>"));

// Markup is left out because payloads are not escaped: one that holds it is encoded as a whole, so
// "a&b" becomes "YSZi".
constexpr CharacterSet kTextCharacters(
    [](char character)
    {
        return ((character >= ' ' && character <= '~') || Is("\t\n\r")(character)) &&
               !kMarkup.Contains(character);
    });

/// What a leaf may hold that becomes an attribute by itself.
constexpr CharacterSet
    kAttributeCharacters([](char character)
                         { return kTextCharacters.Contains(character) && !Is("\t\n\r\"")(character); });

// Without '>' the data can't hold the "?>" that would end the instruction early.
constexpr CharacterSet
    kInstructionCharacters([](char character)
                           { return kTextCharacters.Contains(character) || Is("&<")(character); });

class XmlWriter
{
public:
    XmlWriter(ByteSink& sink, const XmlSaveOptions& options) : sink_(sink), options_(options) {}

    // A root with the children a and b, or with a payload, is wrapped in the reserved root
    // element, since a document has a single outermost element. With just one child a, that child
    // is written directly.
    void WriteDocument(const TagTree& document)
    {
        // The only child of a root without a payload is the document element, if it is an element.
        if (document.payload.empty() && document.Size() == 1 && !IsReserved(document.at(0).tag))
            StartElement(ElementName(document.at(0).tag), document.at(0).tree);
        else
            StartElement(xml::kRoot, document);
        while (!open_.empty())
            WriteNext();
    }

private:
    /// An element whose children are being written.
    struct Element
    {
        /// Empty for a "$elements" group, whose children belong to the element around it.
        std::string_view name;
        TagTree::const_iterator next;
        TagTree::const_iterator end;
        bool isBase64 = false;
        const TagTree* attributed = nullptr; ///< its node, if short leaves are its attributes
    };

    /// Whether a tag stands for something else than an element or an attribute.
    static bool IsReserved(std::string_view tag) { return tag.starts_with('$'); }

    static std::string_view ElementName(std::string_view tag)
    {
        return tag.empty() ? xml::kEmptyTag : CheckedTag<XmlSaveError>(tag);
    }

    // Writes the start tag and the node's own payload, and leaves the children to WriteNext. An
    // element without content is finished here and never gets onto open_.
    void StartElement(std::string_view name, const TagTree& node)
    {
        sink_.Write('<');
        sink_.Write(name);
        const auto* const attributes = node.FindFirst(xml::kAttributes);
        if (attributes && !node.FindUnique(xml::kAttributes))
            ORVAN_RAISE(XmlSaveError, "attributes subtree shall be singular");
        if (attributes)
            WriteAttributeGroup(attributes->tree);

        // Where a $attributes group exists, no leaf becomes an attribute by itself, so none can
        // repeat a name from the group.
        const bool takesAttributes = !attributes && options_.payloadStyle == args::XmlPayloadStyle::Attribute;
        Element element{name, node.begin(), node.end(), !IsText(node), takesAttributes ? &node : nullptr};
        // Attributes mostly come first, and need no second look then.
        for (; element.next != element.end && IsAttribute(element, *element.next); ++element.next)
            WriteAttribute(*element.next);
        const bool hasContent = !node.payload.empty() || element.next != element.end;
        // Looks through the remaining children before the tag is closed, as later attributes and
        // the data type must still go into it. The exchange returns null for the first $elements
        // group and the earlier group for a second one, which raises.
        const TagTree* elements = nullptr;
        for (auto next = element.next; next != element.end; ++next)
        {
            if (IsAttribute(element, *next))
                WriteAttribute(*next);
            else if (next->tag == xml::kData)
                element.isBase64 = element.isBase64 || !IsText(next->tree);
            else if (next->tag == xml::kElements && std::exchange(elements, &next->tree))
                ORVAN_RAISE(XmlSaveError, "elements subtree shall be singular");
        }
        // The data type holds for all text of the element, so a single $data child that needs
        // Base64 turns the payload and the other $data children to Base64 as well.
        if (element.isBase64)
            sink_.Write(" orvan:dt=\"bin.base64\"");
        if (!hasContent)
            return sink_.Write(" />");
        sink_.Write('>');

        // The element goes below its $elements group, so the group's children are written first
        // and the element's other children after them.
        open_.push_back(element);
        ++depth_;
        WriteText(node, element.isBase64);
        if (elements)
            open_.push_back({{}, elements->begin(), elements->end()});
    }

    /// Writes the next child of the innermost element, or the element's end.
    void WriteNext()
    {
        Element& element = open_.back();
        if (element.next == element.end)
            return EndElement();

        // Moves on before anything is started: StartElement may grow open_, after which the
        // reference to its last entry must not be used. The child belongs to the tree and is not
        // affected.
        const TagTree::Tagged& child = *element.next++;
        const bool isGroup = element.name.empty();
        if (!isGroup && child.tag == xml::kData)
            return WriteText(child.tree, element.isBase64);
        if (!isGroup && child.tag == xml::kInstruction)
            return WriteInstruction(child.tree);
        // StartElement has written these already. IsAttribute depends only on the tree and the
        // options, so it answers here as it did there; if the two differed, a child would be lost
        // or written twice.
        if (!isGroup &&
            (child.tag == xml::kAttributes || child.tag == xml::kElements || IsAttribute(element, child)))
            return;
        StartLine();
        StartElement(ElementName(child.tag), child.tree);
    }

    void EndElement()
    {
        const std::string_view name = open_.back().name;
        open_.pop_back();
        // Only a group has an empty name, since an element with an empty tag gets a reserved one.
        // StartElement raised the depth for the element alone, so a group's end leaves it as it
        // is.
        if (name.empty())
            return;
        --depth_;
        StartLine();
        sink_.Write("</");
        sink_.Write(name);
        sink_.Write('>');
    }

    // Unlike leaves that become attributes by themselves, these can't fall back to being elements,
    // so whatever doesn't fit an attribute raises an error.
    void WriteAttributeGroup(const TagTree& attributes)
    {
        for (const auto& [tag, attribute] : attributes)
        {
            // Without a name it could not be read back.
            if (tag.empty())
                ORVAN_RAISE(XmlSaveError, "attribute tag shall not be empty");
            if (attribute.Size() > 0)
                ORVAN_RAISE(XmlSaveError, "attribute subtree shall be empty");
            if (attribute.payload.empty())
                ORVAN_RAISE(XmlSaveError, "attribute payload shall not be empty");
            WriteAttribute(tag, Escaped(Text(attribute)));
        }
    }

    static std::string Escaped(std::string_view value)
    {
        std::string escaped;
        for (const char character : value)
        {
            switch (character)
            {
            case '"':
                escaped += "&quot;";
                break;
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            default:
                // The markup and the quote are handled above, so this refuses the other characters
                // that plain text may not have, such as bytes beyond ASCII.
                escaped +=
                    Checked<XmlSaveError>({&character, 1}, kTextCharacters, "invalid attribute character");
            }
        }
        return escaped;
    }

    bool IsAttribute(const Element& element, const TagTree::Tagged& child) const
    {
        const std::string_view payload = Text(child.tree);
        // No element has two attributes of one name, and a list must keep its order.
        return element.attributed && child.tree.Size() == 0 && !payload.empty() && !child.tag.empty() &&
               !IsReserved(child.tag) &&
               IsPlainText(payload, options_.payloadLineWidth, kAttributeCharacters) &&
               element.attributed->FindUnique(child.tag);
    }

    void WriteAttribute(const TagTree::Tagged& attribute)
    {
        WriteAttribute(attribute.tag, Text(attribute.tree));
    }

    // Writes the value unchanged. Callers pass one that is escaped, or that IsAttribute has found
    // free of quotes and markup.
    void WriteAttribute(std::string_view tag, std::string_view value)
    {
        sink_.Write(' ');
        sink_.Write(CheckedTag<XmlSaveError>(tag));
        sink_.Write("=\"");
        sink_.Write(value);
        sink_.Write('"');
    }

    // An empty payload counts as text, so it doesn't make its element Base64. "a b" may pass,
    // while " a" is encoded to keep its blank.
    bool IsText(const TagTree& node) const
    {
        // Blanks at the ends of a text are taken for its layout.
        constexpr auto kIsBlank = Is(" \t\n\r");
        const std::string_view text = Text(node);
        return text.empty() || (!kIsBlank(text.front()) && !kIsBlank(text.back()) &&
                                IsPlainText(text, options_.charPayloadLimit, kTextCharacters));
    }

    /// Writes the payload of a node, if there is one.
    void WriteText(const TagTree& node, bool isBase64)
    {
        if (node.payload.empty())
            return;
        StartLine();
        if (isBase64)
            WriteBase64(sink_, Text(node), options_.payloadLineWidth);
        else
            sink_.Write(Text(node));
    }

    void WriteInstruction(const TagTree& instruction)
    {
        const auto* const target = instruction.FindUnique(xml::kTarget);
        const auto* const data = instruction.FindUnique(xml::kData);
        // Exactly the two children that the reader makes are accepted, both without children of
        // their own. The data may be empty, the target may not.
        if (instruction.Size() != 2 || !target || !data || target->tree.Size() > 0 || data->tree.Size() > 0 ||
            target->tree.payload.empty())
            ORVAN_RAISE(XmlSaveError, "invalid instruction subtree");

        sink_.Write("<?");
        sink_.Write(Checked<XmlSaveError>(Text(target->tree), kTagCharacters,
                                          "invalid instruction target character"));
        if (!data->tree.payload.empty())
        {
            sink_.Write(' ');
            sink_.Write(Checked<XmlSaveError>(Text(data->tree), kInstructionCharacters,
                                              "invalid instruction data character"));
        }
        sink_.Write("?>");
    }

    // With an indent of 2 and two open elements, the line starts with four blanks. An indent of 0
    // adds no line breaks here, so everything follows directly.
    void StartLine()
    {
        if (options_.indent == 0)
            return;
        sink_.Write('\n');
        sink_.Fill(depth_ * options_.indent, ' ');
    }

    ByteSink& sink_;
    const XmlSaveOptions& options_;
    std::vector<Element> open_;
    std::uint64_t depth_ = 0;
};

} // namespace

void SaveXml(ByteSink& sink, const TagTree& document, const XmlSaveOptions& options)
{
    XmlWriter(sink, options).WriteDocument(document);
}

} // namespace orvan::rt::bits::ttree
