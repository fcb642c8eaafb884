/*
 * Checks XML text against tag trees: saving is compared with exact text, loading with trees in the
 * node notation, and round trips join the two. ToXml and ToLine collect the saver's output in a
 * string, and the two refusal helpers return the message of a failed call. Names with the orvan
 * prefix carry what plain elements cannot: orvan:root holds a document that is not a single
 * element, orvan:empty a child without a tag, and orvan:dt marks a base64 payload. Tags that start
 * with $ work the other way round and keep XML details, such as instructions, inside a tree.
 */
#include "tests/support/document.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::ttree
{

namespace
{

using enum args::XmlPayloadStyle;

std::string ToXml(const TagTree& document, const XmlSaveOptions& options = {})
{
    return Written([&](ByteSink& sink) { SaveXml(sink, document, options); });
}

/// On one line, with short leaves as attributes.
std::string ToLine(std::string_view node)
{
    return ToXml(Node(node), {.indent = 0});
}

std::string LoadRefusal(std::string_view text, const XmlLoadOptions& options = {})
{
    return RefusalOf([&] { LoadXml(text, options); });
}

std::string SaveRefusal(std::string_view node)
{
    return RefusalOf([&] { ToLine(node); });
}

} // namespace

TEST(SaveXml, LaysOutElementsAttributesAndPayloads)
{
    TagTree document = Tree("Title=Mannequin, Streams{Vertices{Positions}}, Details");
    TagTree& positions =
        document.FindUnique("Streams")->tree.FindUnique("Vertices")->tree.FindUnique("Positions")->tree;
    // The length is passed because the literal holds zero bytes, and a conversion from a plain C
    // string would stop at the first. Twelve bytes fill four groups of base64 exactly, hence
    // sixteen letters.
    positions.payload = Array<char>(std::string_view("\0\0\x80\x3F\0\0\0\0\0\0\0\0", 12));
    const std::string rest = R"(
    <Streams>
        <Vertices>
            <Positions orvan:dt="bin.base64">
                AACAPwAAAAAAAAAA
            </Positions>
        </Vertices>
    </Streams>
    <Details />
</orvan:root>)";
    const std::string withAttribute = R"(<orvan:root Title="Mannequin">)" + rest;
    const std::string withElement = R"(<orvan:root>
    <Title>
        Mannequin
    </Title>)" + rest;

    // Title is a short leaf, so by default it becomes an attribute of the root, and with the
    // Element style the first child element. Attributes load as ordinary children, which is why
    // both texts give the same tree.
    EXPECT_EQ(ToXml(document), withAttribute);
    EXPECT_EQ(ToXml(document, {.payloadStyle = Element}), withElement);
    EXPECT_EQ(LoadXml(withAttribute), document);
    EXPECT_EQ(LoadXml(withElement), document);
    // Preserved whitespace joins the payload of the element around it: the root gathers the break
    // and four blanks before Streams, the same before Details, and the break before its end tag.
    // No children arise from it, so Streams stays at index 1, after Title. The base64 payload of
    // Positions is decoded as before.
    const TagTree preserved = LoadXml(withAttribute, {.whitespaces = args::XmlWhitespaces::Preserve});
    EXPECT_EQ(Text(preserved), "\n    \n    \n");
    EXPECT_EQ(Text(preserved.at(1).tree.at(0).tree.at(0).tree), Text(positions));

    // A document with no payload and a single tagged child needs no orvan:root, since that child
    // can serve as the root element.
    EXPECT_EQ(ToXml(Tree("Formats{Xml{Loader{WhitespacesHandling=Preserve}}}")), R"(<Formats>
    <Xml>
        <Loader WhitespacesHandling="Preserve" />
    </Xml>
</Formats>)");
}

TEST(SaveXml, ChoosesAFormForEachNode)
{
    const std::string letters(64, 'x');

    // A leaf becomes an attribute if it has a short text without quotes or tabs and its tag occurs
    // once among its siblings, as XML forbids repeated attribute names: of B, B, C and B, just C
    // moves into the start tag. A text of 76 characters still fits there. A payload with < or a
    // byte outside ASCII turns to base64, whereas values under $attributes are escaped. With
    // $elements present, the payload comes first, then the content of $elements, then the
    // remaining children in order.
    const struct
    {
        std::string node;
        std::string text;
    } cases[] = {
        {"{}", "<orvan:root />"},
        {"=x", "<orvan:root>x</orvan:root>"},
        {"{=x}", "<orvan:empty>x</orvan:empty>"},
        {"{A{=x, B=y}}", R"(<A B="y"><orvan:empty>x</orvan:empty></A>)"},
        {"=x{A=1}", R"(<orvan:root A="1">x</orvan:root>)"},
        {"{A=a<b}", R"(<A orvan:dt="bin.base64">YTxi</A>)"},
        {"{A{B, C='a\"b', D='a\tb', E=1}}", "<A E=\"1\"><B /><C>a\"b</C><D>a\tb</D></A>"},
        {"{A{B=1, B='a\"b', C=2, B=3}}", "<A C=\"2\"><B>1</B><B>a\"b</B><B>3</B></A>"},
        {"{A=" + letters + "}", "<A>" + letters + "</A>"},
        {"{A{B=" + letters + "123456789012}}", "<A B=\"" + letters + "123456789012\" />"},
        {"{A{B=J\xC3\xBC}}", R"(<A><B orvan:dt="bin.base64">SsO8</B></A>)"},
        // What only reserved tags can express.
        {"{A{$attributes{B='<a & \"b\">'}, C=1}}", R"(<A B="&lt;a &amp; &quot;b&quot;&gt;"><C>1</C></A>)"},
        {"{A{$attributes{B=1}}}", R"(<A B="1"></A>)"},
        {"{A=x{B{C}, $data=y, $elements{D, =1}, $data, $instruction{$target=go, $data='fast & <now'}}}",
         "<A>x<D /><orvan:empty>1</orvan:empty><B><C /></B>y<?go fast & <now?></A>"},
        {"{A=x{$data=<, $instruction{$target=go, $data}}}", R"(<A orvan:dt="bin.base64">eAPA<?go?></A>)"},
    };

    for (const auto& [node, text] : cases)
        EXPECT_EQ(ToLine(node), text) << node;
}

TEST(SaveXml, BreaksLongBase64Lines)
{
    TagTree document;
    // A line holds 76 letters, which encode 57 bytes. The 58th byte therefore starts a second line
    // as AA, which is not indented, and with exactly 57 bytes no empty line may follow.
    document.payload = Array<char>(58, '\0');
    EXPECT_EQ(ToXml(document),
              "<orvan:root orvan:dt=\"bin.base64\">\n    " + std::string(76, 'A') + "\nAA\n</orvan:root>");
    document.payload.Resize(57);
    EXPECT_EQ(ToXml(document),
              "<orvan:root orvan:dt=\"bin.base64\">\n    " + std::string(76, 'A') + "\n</orvan:root>");
}

TEST(SaveXml, RefusesWhatItCannotExpress)
{
    // An attribute needs a tag and a payload and may not have children. An instruction needs one
    // $target with text and one $data without children, though $data may be empty. Its data may
    // not contain ?> because that would end the instruction early.
    const struct
    {
        std::string_view node;
        std::string_view refusal;
    } cases[] = {
        {"{a.b}", "invalid tag character, value ."},
        {"{A{B.C=1}}", "invalid tag character, value ."},
        {"{$other=1}", "invalid tag character, value $"},
        {"{A{$attributes, $attributes}}", "attributes subtree shall be singular"},
        {"{A{$attributes{B=1{C}}}}", "attribute subtree shall be empty"},
        {"{A{$attributes{B}}}", "attribute payload shall not be empty"},
        {"{A{$attributes{=1}}}", "attribute tag shall not be empty"},
        {"{A{$attributes{B='\x7F'}}}", "invalid attribute character, value \x7F"},
        {"{A{$elements, $elements}}", "elements subtree shall be singular"},
        {"{A{$instruction{$target=a}}}", "invalid instruction subtree"},
        {"{A{$instruction{$target=a, $data, $data}}}", "invalid instruction subtree"},
        {"{A{$instruction{$target, $data=a}}}", "invalid instruction subtree"},
        {"{A{$instruction{$target=a, $data{b}}}}", "invalid instruction subtree"},
        {"{A{$instruction{$target='a b', $data}}}", "invalid instruction target character, value  "},
        {"{A{$instruction{$target=a, $data='?>'}}}", "invalid instruction data character, value >"},
    };

    for (const auto& [node, refusal] : cases)
        EXPECT_EQ(SaveRefusal(node), refusal) << node;
}

TEST(LoadXml, FindsTheRootAndSkipsWhatIsNoContent)
{
    // Without orvan:root, the top elements become children of the tree. If it is present, it
    // supplies the whole tree and its siblings are dropped, even a.b, whose tag would otherwise be
    // refused. Text around comments and child elements is joined into one payload and trimmed at
    // its ends, while CDATA keeps its blanks. Base64 is joined before decoding too: QQQQ gives 41
    // 04 10 in hex. Unknown entities and a lone & stay as written. Input ends at a zero byte, so
    // the last case passes its length explicitly.
    const struct
    {
        std::string_view text;
        std::string_view node;
    } cases[] = {
        {"", "{}"},
        {"\xEF\xBB\xBF <?xml version=\"1.0\"?> <!-- <a> --> <!DOCTYPE a [ <!ELEMENT a (#PCDATA)> ]> <!x> "
         "<?go?>\n",
         "{}"},
        {"<orvan:root />", "{}"},
        {"<a/>\n<b>x</b><a c='\"'/>", "{a, b=x, a{c='\"'}}"},
        {"<a.b c:d='1'/><orvan:root e='1'>x<f/></orvan:root><g/>", "=x{e=1, f}"},
        {"<a>x<!-- <b> -->y<b\n c = '1' >z</b >&lt;</a>", "{a='xy<'{b=z{c=1}}}"},
        {"<a orvan:dt='string' b='&lt;&gt;&amp;&quot;&#65;&#x42;&#xfc;&#8364;&#x1F600;&other;&'/>",
         "{a{b='<>&\"AB\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80&other;&'}}"},
        {"<a> \n x  y\t</a>", "{a='x  y'}"},
        {"<a> <![CDATA[ x&lt;</a> ]]> </a>", "{a=' x&lt;</a> '}"},
        {"<a b='1' orvan:dt='bin.base64'>Q Q\n<!-- -->QQ\r</a>", "{a='A\x04\x10'{b=1}}"},
        {"<a orvan:dt='bin.base64'>\n  QQ==\n</a>", "{a=A}"},
        {std::string_view("<a/>\0<", 6), "{a}"},
    };

    for (const auto& [text, node] : cases)
        EXPECT_EQ(LoadXml(text), Node(node)) << text;
    EXPECT_EQ(Text(LoadXml("<orvan:root>&apos;</orvan:root>")), "'");
}

TEST(LoadXml, HandlesEachKindOfNodeAsAsked)
{
    // The empty CDATA section, the blank after x and the text after c tell the options apart. By
    // default the pieces are joined as xy. Expand makes a $data child of each piece, even the
    // empty one, and Select takes x, skipping the empty piece before it. Isolate works on both
    // levels, a and c alike. The instruction is dropped unless piNodes is Expand.
    constexpr std::string_view kText = "<a b='1'><![CDATA[]]>x <c d='2'/>y<?go fast now?></a>";

    const struct
    {
        XmlLoadOptions options;
        std::string_view node;
    } cases[] = {
        {{}, "{a=xy{b=1, c{d=2}}}"},
        {{.elements = args::XmlElements::Isolate}, "{$elements{a=xy{b=1, $elements{c{d=2}}}}}"},
        {{.attributes = args::XmlAttributes::Isolate}, "{a=xy{$attributes{b=1}, c{$attributes{d=2}}}}"},
        {{.attributes = args::XmlAttributes::Ignore}, "{a=xy{c}}"},
        {{.dataNodes = args::XmlDataNodes::Expand}, "{a{b=1, $data, $data=x, c{d=2}, $data=y}}"},
        {{.dataNodes = args::XmlDataNodes::Select}, "{a=x{b=1, c{d=2}}}"},
        {{.dataNodes = args::XmlDataNodes::Ignore}, "{a{b=1, c{d=2}}}"},
        {{.piNodes = args::XmlPiNodes::Expand},
         "{a=xy{b=1, c{d=2}, $instruction{$target=go, $data='fast now'}}}"},
        {{.whitespaces = args::XmlWhitespaces::Preserve}, "{a='x y'{b=1, c{d=2}}}"},
    };

    for (const auto& [options, node] : cases)
        EXPECT_EQ(LoadXml(kText, options), Node(node)) << node;
}

TEST(LoadXml, KeepsPartsOfTheRootApartSoThatTheySaveAgain)
{
    // A reserved child of the root may not be mistaken for a lone top element on saving. With
    // isolated elements the tree has the single child $elements, and the saver must still write
    // orvan:root around a, or the second text would differ from the first.
    const struct
    {
        XmlLoadOptions options;
        std::string_view text;
    } cases[] = {
        {{.elements = args::XmlElements::Isolate}, "<orvan:root><a /></orvan:root>"},
        {{.attributes = args::XmlAttributes::Isolate}, "<orvan:root a=\"1\"></orvan:root>"},
        {{.dataNodes = args::XmlDataNodes::Expand}, "<orvan:root>x</orvan:root>"},
        {{.piNodes = args::XmlPiNodes::Expand}, "<orvan:root><?go fast?></orvan:root>"},
    };

    for (const auto& [options, text] : cases)
        EXPECT_EQ(ToXml(LoadXml(text, options), {.indent = 0}), text);
}

TEST(LoadXml, SaysWhatItRefusesAndWhere)
{
    // Lines and columns count from 1. An error about a missing character names the place where it
    // was expected: in the case of &#65 and a blank, that is column 8. Input that ends too soon is
    // reported one past its last character, and a bad numeric entity at its &. The value 110000 in
    // hex is one above the last Unicode code point. A second orvan:root and bad base64 are
    // reported without a place.
    const struct
    {
        std::string_view text;
        std::string_view refusal;
        XmlLoadOptions options = {};
    } cases[] = {
        {"x", "expected <, line 1, column 1"},
        {"<a/> x", "expected <, line 1, column 6"},
        {"< a/>", "expected element name, line 1, column 2"},
        {"</a>", "expected element name, line 1, column 2"},
        {"<a>\n<b", "expected >, line 2, column 3"},
        {"<a / >", "expected >, line 1, column 5"},
        {"<a b>", "expected =, line 1, column 5"},
        {"<a b=c>", "expected ' or \", line 1, column 6"},
        {"<a b=", "expected ' or \", line 1, column 6"},
        {"<a b='c\">", "expected ' or \", line 1, column 10"},
        {"<a>\n</b>", "invalid closing tag name, line 2, column 4"},
        {"<a></a b>", "expected >, line 1, column 8"},
        {"<a>x", "unexpected end of data, line 1, column 5"},
        {"<a>\n", "unexpected end of data, line 2, column 1"},
        {"<!-- ->", "unexpected end of data, line 1, column 8"},
        {"<!DOCTYPE a [>", "unexpected end of data, line 1, column 15"},
        {"<a><![CDATA[</a>", "unexpected end of data, line 1, column 17"},
        {"<a>&#x110000;</a>", "invalid numeric character entity, line 1, column 4"},
        {"<a>&#99999999999;</a>", "invalid numeric character entity, line 1, column 4"},
        {"<a>&#65 </a>", "expected ;, line 1, column 8"},
        {"<a><? ?></a>", "expected PI target, line 1, column 6", {.piNodes = args::XmlPiNodes::Expand}},
        {"<orvan:root/><orvan:root/>", "root element shall be singular"},
        {"<a>\n <orvan:root/></a>", "invalid element in orvan namespace, line 2, column 3"},
        {"<a orvan:x='1'/>", "invalid attribute in orvan namespace, line 1, column 4"},
        {"<a orvan:dt=''/>", "invalid data type attribute, line 1, column 14"},
        {"<a xmlns:orvan='x'/>", "invalid tag character, value :, line 1, column 9"},
        {"<a>\n<b.c/></a>", "invalid tag character, value ., line 2, column 3"},
        {"<a orvan:dt='bin.base64'>Q\tQ</a>", "attempt to decode a value not in base64 char set"},
    };

    for (const auto& [text, refusal, options] : cases)
        EXPECT_EQ(LoadRefusal(text, options), refusal) << text;
}

TEST(LoadXml, AcceptsOneLevelAndOneNodeMoreThanTheLimits)
{
    // The root of the tree is level 1 whether or not orvan:root is written. With a limit of 1, a
    // passes as level 2 and b inside it is refused as level 3. An attribute adds no level.
    EXPECT_EQ(LoadRefusal("<orvan:root><a b='1'/><a/></orvan:root>", {.limits = {.depth = 1}}), "");
    EXPECT_EQ(LoadRefusal("<a b='1'/>", {.limits = {.depth = 1}}), "");
    EXPECT_EQ(LoadRefusal("<a><b/></a>", {.limits = {.depth = 1}}), "depth limit exceeded, value 3");

    // Attributes do count as nodes: a, b and c make three, one more than the limit, and pass,
    // while d is the fourth.
    EXPECT_EQ(LoadRefusal("<a b='1'/><c/>", {.limits = {.nodeNumber = 2}}), "");
    EXPECT_EQ(LoadRefusal("<a b='1'/><c/><d/>", {.limits = {.nodeNumber = 2}}),
              "node number limit exceeded, value 4");
}

TEST(Xml, BringsBackAnyDocument)
{
    // The Element style is needed to keep the order of the children. With attributes, a short leaf
    // would move ahead of siblings written as elements, and the loaded tree would differ.
    for (const std::uint64_t indent : {0, 4})
        EXPECT_EQ(LoadXml(ToXml(AwkwardDocument(), {.indent = indent, .payloadStyle = Element})),
                  AwkwardDocument());

    // Short leaves come first, as attributes.
    for (const char* const node :
         {"{}", "=a", "{''}", "{a}", "{a, b}", "=a{b}", "{a='b  b'{c=' d ', e}}", "{a=1, a=2, a}"})
        EXPECT_EQ(LoadXml(ToXml(Node(node))), Node(node)) << node;
}

TEST(Xml, CopesWithAnyDepthWhenThereIsNoLimit)
{
    std::string text;
    for (int level = 0; level < 100000; ++level)
        text += "<a>";
    for (int level = 0; level < 100000; ++level)
        text += "</a>";
    // No limits are passed here, so the defaults apply. A limit of 1 reports value 3, so value 52
    // stands for a default of 50. The root is one of these levels, which makes the 51st element
    // the one refused.
    EXPECT_EQ(LoadRefusal(text), "depth limit exceeded, value 52");
    const TagTree document = LoadXml(text, {.limits = {.depth = 0, .nodeNumber = 0}});
    // Saving, loading and comparing each handle 100000 levels, so a stack frame per level could
    // exhaust the stack. The second load has to lift the limits again, as they belong to the call
    // and not to the tree.
    EXPECT_EQ(LoadXml(ToXml(document, {.indent = 0}), {.limits = {.depth = 0, .nodeNumber = 0}}), document);
}

} // namespace orvan::rt::bits::ttree
