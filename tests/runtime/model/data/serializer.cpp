/*
 * Checks the document serializer from its format names to the errors of its files. Documents go
 * out to a string, a stream or a file and come back by the matching Load, where the format is
 * given, told by the first byte or, on saving to a file, taken from the extension. Setup turns a
 * tree of settings into options for each format's saver and loader, and the cases compare the
 * result with direct calls that are given the same options. Most loops run over kFormats, so a
 * rule checked there holds for the five formats alike. A serializer keeps its options and its
 * output string between calls, and several cases depend on that.
 */
#include "runtime/model/data/serializer.hpp"

#include "runtime/bits/container/ttree/serialization/archive.hpp"
#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "tests/support/document.hpp"
#include "tests/support/full_disk.hpp"
#include "tests/support/io_failure.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gmock/gmock.h>

#include <cerrno>
#include <sstream>

namespace orvan::rt
{

namespace
{

using namespace std::string_view_literals;
using namespace bits::ttree;

constexpr DocFormat kFormats[] = {DocFormat::Binary, DocFormat::Archive, DocFormat::Yaml, DocFormat::Xml,
                                  DocFormat::Json};

/// The phrase and the text of the misuse that an action is refused for.
template <typename Action>
std::string MisuseOf(Action&& action)
{
    try
    {
        action();
        return "none";
    }
    catch (const diag::LogicError& error)
    {
        // The source is optional and follows the phrase after a colon, while the phrase has to be
        // attached to each error that is caught here.
        const auto* const source = boost::get_error_info<diag::SourceInfo>(error);
        return std::string(*boost::get_error_info<diag::PhraseInfo>(error)) +
               (source ? ": " + std::string(*source) : "");
    }
}

// Gives the bytes that the stream overload writes, for comparison with what Save returns from
// memory.
std::string SavedToStream(DocSerializer& serializer, const TagTree& document, DocFormat format)
{
    std::ostringstream stream;
    serializer.Save(stream, document, format);
    return stream.str();
}

} // namespace

TEST(DocFormat, IsNamedByConfigurationsAndExtensions)
{
    const struct
    {
        DocFormat format;
        std::vector<const char*> names;
        std::vector<const char*> extensions;
    } cases[] = {
        {DocFormat::Binary, {"Binary", "binary"}, {"tbn", "bin", "binary", "TBN"}},
        {DocFormat::Archive, {"Archive", "archive"}, {"tba", "tbz", "Tbz"}},
        {DocFormat::Yaml, {"Yaml", "yaml"}, {"tyn", "yml", "yaml", "txt"}},
        {DocFormat::Xml, {"Xml", "xml"}, {"txn", "xml"}},
        {DocFormat::Json, {"Json", "json"}, {"tjn", "json", "JSON"}},
    };

    for (const auto& [format, names, extensions] : cases)
    {
        for (const char* name : names)
            EXPECT_EQ(CoerceDocFormat(name), format) << name;
        // The first extension in each row is the one that the format itself is given, the others
        // are merely understood.
        EXPECT_EQ(CoerceDocExtension(format), extensions.front());
        // The dots in the folder and in the stem show that only what follows the last dot counts.
        for (const char* extension : extensions)
            EXPECT_EQ(DocFormatFromExtension(std::string("a.b/c.d.") + extension), format) << extension;
    }
    // None of these has a known extension: there is no dot, nothing after the dot, a dot in the
    // folder only, a longer extension, or no path at all.
    for (const char* path : {"tbn", "json.", "a.json/b", "a.jsonx", ""})
        EXPECT_EQ(DocFormatFromExtension(path), std::nullopt) << path;

    // Names are stricter than extensions: "JSON" is refused here, though ".JSON" is understood
    // above.
    EXPECT_EQ(MisuseOf([] { CoerceDocFormat("JSON"); }), "document format coercion failed: JSON");
    EXPECT_EQ(MisuseOf([] { CoerceDocExtension(DocFormat(5)); }), "document extension coercion failed");
}

TEST(DocFormat, IsToldByTheFirstByte)
{
    // Each character is a case of its own. The sv suffix keeps the zero byte and what follows it,
    // where a plain literal would end at the zero.
    const std::pair<std::optional<DocFormat>, std::string_view> cases[] = {
        {DocFormat::Binary, "(:"}, {DocFormat::Archive, "\x11\x12"}, {DocFormat::Yaml, "$-_azAZ09"},
        {DocFormat::Xml, "<"},     {DocFormat::Json, "{[\""},        {std::nullopt, " \t\n#.'\0\xEF\x10"sv},
    };
    for (const auto& [format, firstBytes] : cases)
    {
        // The rest of the string stays behind the byte under test, so a detection that looked
        // further would give itself away.
        for (std::size_t index = 0; index < firstBytes.size(); ++index)
            EXPECT_EQ(DetectDocFormat(firstBytes.substr(index)), format) << firstBytes[index];
    }
    // No bytes at all count as Binary, unlike an unknown first byte, which gives no format.
    EXPECT_EQ(DetectDocFormat(""), DocFormat::Binary);
}

TEST(DocSerializer, AnyDocumentSurvivesEveryFormat)
{
    const testing::TemporaryFolder folder;
    const TagTree document = AwkwardDocument();
    const auto serializer = CreateDocSerializer();
    serializer->Setup(Tree("Formats{Xml{Saver{PayloadStyle=Element}}}")); // attributes would come first

    for (const DocFormat format : kFormats)
    {
        SCOPED_TRACE(CoerceDocExtension(format));
        // Here the format is named. The stream below is loaded by its first byte, and the file is
        // saved by its extension.
        EXPECT_EQ(serializer->Load(std::string_view(serializer->Save(document, format)), format), document);

        std::stringstream stream;
        serializer->Save(stream, document, format);
        EXPECT_EQ(serializer->Load(stream), document);

        const auto path = folder / std::string("file.").append(CoerceDocExtension(format));
        serializer->Save(path, document);
        // A file and a stream get the same bytes. The string from memory is compared by loading it
        // only.
        EXPECT_EQ(folder.Read(path.filename().string()), stream.str());
        EXPECT_EQ(serializer->Load(path), document);
    }
}

TEST(DocSerializer, TellsTheFormatOfWhatItHasWritten)
{
    const auto serializer = CreateDocSerializer();
    for (const DocFormat format : kFormats)
    {
        // Payloads that look like markup, begin with a quote or consist of blanks must not mislead
        // the detection, nor may children without a name.
        for (const char* const text :
             {"A", "A=x", "A='<x>'", "A='\"x\"'", "A='\t'", "A=' x '", "A{''=x, B}", "A=x{''=y}"})
        {
            // The child's tree is taken without its tag, so "A" becomes an empty document and
            // "A=x" a payload without children.
            const TagTree document = Tree(text).at(0).tree;
            const std::string bytes = serializer->Save(document, format);
            EXPECT_EQ(serializer->Load(std::string_view(bytes)), document) << bytes;
        }
    }
}

TEST(DocSerializer, SavesToMemoryThatItUsesAgain)
{
    const auto serializer = CreateDocSerializer();
    // Returns the reference itself, so that the addresses of two results can be compared.
    const auto save = [&](std::string_view document) -> std::string&
    { return serializer->Save(Tree(document), DocFormat::Binary); };
    const std::string& kept = save("a, b");
    // Save fills the same string again, so an earlier result changes under its holder: kept now
    // reads "(c)". Whoever needs the text for longer has to copy it or move it out.
    EXPECT_EQ(&save("c"), &kept);
    EXPECT_EQ(kept, "(c)");
    // Moving the string out is allowed. The next saves start over and don't touch what was taken.
    const std::string taken = std::move(save("taken"));
    // The save is refused at the blank in 'b c', after "partly" was accepted. The next result
    // shows that nothing of it is left in the string.
    EXPECT_EQ(RefusalOf([&] { save("partly, 'b c'"); }), "invalid tag character, value  ");
    EXPECT_EQ(save("d"), "(d)");
    EXPECT_EQ(taken, "(taken)");
}

TEST(DocSerializer, BoundsWhatAStrangersDocumentBecomes)
{
    TagTree document;
    for (int count = 0; count < 9000; ++count)
        document.Append("a");
    const auto serializer = CreateDocSerializer();
    // Zero lifts the limit, so that the binary loader is bound by the argument of Load and not by
    // the number of nodes.
    serializer->Setup(Tree("Formats{Binary{Loader{NodeNumberLimit=0}}}"));
    for (const DocFormat format : kFormats)
    {
        const std::string bytes = serializer->Save(document, format);
        // The third argument bounds what the document may become. For 9000 nodes, 1'000'000 leaves
        // about 111 for each and suffices, while 100'000 leaves about 11 and is refused in each
        // format.
        EXPECT_EQ(serializer->Load(std::string_view(bytes), format, 1'000'000), document);
        EXPECT_THROW(serializer->Load(std::string_view(bytes), format, 100'000), diag::SerializationError)
            << CoerceDocExtension(format);
    }
}

TEST(DocSerializer, WarnsOfAFileThatItWouldNotLoad)
{
    const testing::TemporaryFolder folder;
    testing::LogCapture log;
    const auto serializer = CreateDocSerializer(log.Controller().CreateLogger("Test", ""));
    TagTree settings;
    // The loaders get a limit of four nodes and the savers none, so each text below can be written
    // but not each can be read back.
    for (const char* format : {"Binary", "Archive", "Yaml", "Xml", "Json"})
        Merge(settings, Tag("Formats") / format / "Loader", Tree("NodeNumberLimit=4"));
    serializer->Setup(settings);

    int refusedNumber = 0;
    for (const DocFormat format : kFormats)
    {
        for (const char* const text :
             {"a, b, c", "a, b, c, d", "a, b=x{c, d}", "a, b, c, d, e", "a{b{c{d{e, f}}}}"})
        {
            const auto path = folder / std::string("file.").append(CoerceDocExtension(format));
            serializer->Save(path, Tree(text));
            const bool isRefused = !RefusalOf([&] { serializer->Load(path); }).empty();
            const std::vector<std::string> records = log.Take();
            // The bool counts as 0 or 1: a refused load has left exactly one warning and any other
            // none. Take has to remove the records, or those of earlier rounds would be counted
            // again.
            ASSERT_EQ(records.size(), isRefused) << path << ' ' << text;
            refusedNumber += isRefused;
            if (isRefused)
            {
                // The warning names both the file and the limit that it exceeds.
                EXPECT_THAT(records.front(), ::testing::AllOf(::testing::HasSubstr("Path=" + path.string()),
                                                              ::testing::HasSubstr("NodeNumberLimit=4")));
            }
        }
    }
    // The total isn't a multiple of five, so the formats don't agree on each text. That is why the
    // loop compares the warning with the actual refusal and not with a fixed list.
    EXPECT_EQ(refusedNumber, 9);
}

TEST(DocSerializer, ReadsTheBeginningOfWhatIsNoDocument)
{
    const auto serializer = CreateDocSerializer();
    serializer->Setup(Tree("Formats{Archive{Saver}, Xml{Saver{PayloadStyle=Element}}}"));
    TagTree document = Tree("a=1{b, c=2}, d");
    // "d" gets 20'000 children, far more than a beginning may hold, while "a" before it is small
    // and has to come back whole.
    for (int count = 0; count < 20'000; ++count)
        document.FindUnique("d")->tree.Append("e", TagTree(Array<char>(std::to_string(count))));
    for (const DocFormat format : kFormats)
    {
        const std::string bytes = serializer->Save(document, format);
        // The document is read once complete and once cut at 65'000 bytes. Where it is shorter
        // than that, substr simply gives all of it.
        for (const std::size_t size : {bytes.size(), std::size_t{65'000}})
        {
            const TagTree beginning =
                serializer->LoadBeginning(std::string_view(bytes).substr(0, size), format);
            ASSERT_EQ(beginning.Size(), 2u) << CoerceDocExtension(format) << size;
            EXPECT_EQ(beginning.at(0).tree, document.at(0).tree);
            // Fewer than 2000 of the 20'000 children are read even from the complete bytes, so the
            // loader stops by itself and not just where the input ends.
            EXPECT_LT(beginning.at(1).tree.Size(), 2000u);
        }
        // A byte that begins no document gives an empty tree here instead of an error.
        EXPECT_EQ(serializer->LoadBeginning("\x01", format).Size(), 0u);
    }
}

TEST(DocSerializer, TextsOfOtherProgramsSurviveEveryFormat)
{
    // As Python's json.dumps writes them, with and without ensure_ascii.
    const auto serializer = CreateDocSerializer();
    const TagTree document = serializer->Load(std::string_view(
        R"({"de": "J\u00e4ger \"Gr\u00f6\u00dfe\" 5\\6\n", "ru": "\u041f\u043b\u0430\u0442\u044c\u0435", )"
        R"("ar": "\u0641\u0633\u062a\u0627\u0646", "ja": "\u65e5\u672c\t\u7740", "en": "dress \ud83d\udc57"})"));
    EXPECT_EQ(document,
              Tree("de='Jäger \"Größe\" 5\\6\n', ru='Платье', ar='فستان', ja='日本\t着', en='dress 👗'"));
    EXPECT_EQ(serializer->Load(
                  std::string_view(R"({"de": "Jäger \"Größe\" 5\\6\n", "ru": "Платье", "ar": "فستان", )"
                                   R"("ja": "日本\t着", "en": "dress 👗"})")),
              document);
    // No format is passed, so the detection has to work for these texts too.
    for (const DocFormat format : kFormats)
        EXPECT_EQ(serializer->Load(std::string_view(serializer->Save(document, format))), document);
}

TEST(DocSerializer, NothingIsAnEmptyDocument)
{
    const testing::TemporaryFolder folder;
    const auto serializer = CreateDocSerializer();
    std::istringstream stream;
    // Without any bytes there is no error, whatever the source. This holds even for a file named
    // as JSON, although JSON itself has no empty text.
    EXPECT_EQ(serializer->Load(std::string_view()), TagTree());
    EXPECT_EQ(serializer->Load(stream), TagTree());
    EXPECT_EQ(serializer->Load(folder.Write("file.json", "")), TagTree());
}

TEST(DocSerializer, AFailedSaveLeavesTheOldFile)
{
    const testing::TemporaryFolder folder;
    // The name has no extension, so each Save below is told its format.
    const auto path = folder.Write("file", "old");
    const TagTree document = AwkwardDocument();
    const auto serializer = CreateDocSerializer();
    for (const DocFormat format : kFormats)
    {
        SCOPED_TRACE(CoerceDocExtension(format));
        // "a" is accepted before 'b c' is refused, so this save fails when it has already begun.
        // The old content must still be there.
        EXPECT_EQ(RefusalOf([&] { serializer->Save(path, Tree("a, 'b c'"), format); }),
                  "invalid tag character, value  ");
        {
            // The document has to take more than 1000 bytes in each format, or the save would
            // succeed. The block ends the limit before the file is read back.
            const testing::FullDisk disk(1000);
            EXPECT_EQ(testing::IoFailureOf([&] { serializer->Save(path, document, format); }),
                      testing::DescribeIoFailure("file write failed", path, EFBIG));
        }
        EXPECT_EQ(folder.Read("file"), "old");
    }

    // Linux refuses each write to this device. Save reports that through the state of the stream,
    // which is neither flushed nor closed here before it is asked.
    std::ofstream full("/dev/full");
    serializer->Save(full, document, DocFormat::Binary);
    EXPECT_TRUE(full.bad());
}

TEST(DocSerializer, RefusesWhatNamesNoFormat)
{
    const testing::TemporaryFolder folder;
    const auto serializer = CreateDocSerializer();
    // A byte order mark comes first, and its byte 0xEF belongs to no format, even with valid JSON
    // behind it.
    std::stringstream stream("\xEF\xBB\xBF{}");
    // The last case shows that the content decides on loading: the extension is known, but "#"
    // begins no format.
    const std::function<void()> cases[] = {
        [&] { serializer->Save(folder / "file.dat", TagTree()); },
        [&] { serializer->Save(folder / "file", TagTree(), DocFormat(5)); },
        [&] { serializer->Save(stream, TagTree(), DocFormat(5)); },
        [&] { serializer->Save(TagTree(), DocFormat(-1)); },
        [&] { serializer->Load(std::string_view(" {}")); },
        [&] { serializer->Load(std::string_view("{}"), DocFormat(5)); },
        [&] { serializer->Load(stream); },
        [&] { serializer->Load(folder.Write("file.json", "# comment")); },
    };
    for (const auto& action : cases)
        EXPECT_EQ(MisuseOf(action), "invalid document serialization format");
    // The refusal comes before the file is created.
    EXPECT_FALSE(boost::filesystem::exists(folder / "file.dat"));
}

TEST(DocSerializer, AnUnreadableFileIsNoEmptyDocument)
{
    const testing::TemporaryFolder folder;
    const auto serializer = CreateDocSerializer();
    EXPECT_EQ(testing::IoFailureOf([&] { serializer->Load(folder / "missing"); }),
              testing::DescribeIoFailure("file creation failed", folder / "missing", ENOENT));
    // A stream that failed to open yields no bytes, just like an empty one. Load has to tell them
    // apart by the state of the stream.
    std::ifstream missing((folder / "missing").c_str());
    EXPECT_THROW(serializer->Load(missing), diag::IoError);
}

TEST(DocSerializer, SeeksAFileWithoutItsExtension)
{
    const testing::TemporaryFolder folder;
    const auto seek = [&](const char* name) { return SeekDocument(folder / name); };
    // Each file holds its own name, so the loaded document tells which file was found.
    const auto write = [&](const char* name)
    { SaveDocument(folder / name, Tree(std::string("from=") + name)); };

    write("scene.json");
    write("scene.txt");
    EXPECT_EQ(seek("scene.json"), Tree("from=scene.json"));
    // Neither .json nor .txt is tried for a name without an extension, though both files exist.
    EXPECT_EQ(testing::IoFailureOf([&] { seek("scene"); }),
              testing::DescribeIoFailure("file creation failed", folder / "scene", ENOENT));
    // The files stay, so each new one has to win over those before it. The order of preference is
    // therefore the reverse of this list, with .tba first.
    for (const char* name : {"scene.xml", "scene.yml", "scene.bin", "scene.tbn", "scene.tba"})
    {
        write(name);
        EXPECT_EQ(seek("scene"), Tree(std::string("from=") + name));
        // There is no "scene.old", so its extension is replaced by those that are tried.
        EXPECT_EQ(seek("scene.old"), Tree(std::string("from=") + name));
    }

    // A file is what its content says under its full name, and what its extension says otherwise.
    folder.Write("other.tbn", "{}");
    EXPECT_EQ(seek("other.tbn"), TagTree());
    // Without the full name, .tbn makes the file binary, and "{}" is no binary document.
    EXPECT_THROW(seek("other"), BinaryLoadError);
}

TEST(DocSerializer, WritesWithTheConfiguredOptions)
{
    using namespace args;
    const TagTree document =
        Tree("a{b=12345}, c{=1, =2, =1234567890123456789012345678901234567890}, d{e{f, g=5}}");

    // Each row pairs the settings as text with a direct call that has the same options, and both
    // have to write the same bytes.
    const struct
    {
        DocFormat format;
        const char* options;
        std::function<void(ByteSink&)> write;
    } cases[] = {
        {DocFormat::Binary, "TagStyle=Folded, CharPayloadLimit=4",
         [&](ByteSink& sink) {
             SaveBinary(sink, document, {BinaryTagStyle::Folded, 4});
         }},
        {DocFormat::Archive,
         "TagStyle=Folded, CharPayloadLimit=4, Acceleration=+9, CompressionBlockSize=50, "
         "FramelessCompressionLimit=10",
         [&](ByteSink& sink) {
             SaveArchive(sink, document, {{BinaryTagStyle::Folded, 4}, 9, 50, 10});
         }},
        {DocFormat::Yaml, "SequenceStyle=Mapping, CharPayloadLimit=4, PayloadLineWidth=16, Indent=2",
         [&](ByteSink& sink) {
             SaveYaml(sink, document, {2, YamlSequenceStyle::Mapping, 4, 16});
         }},
        {DocFormat::Yaml, "SequenceStyle=Indentless",
         [&](ByteSink& sink) {
             // Only the sequence style is configured here. The other numbers spell out the
             // defaults: an indent of 4, a payload limit of 64 and a line width of 76.
             SaveYaml(sink, document, {4, YamlSequenceStyle::Indentless, 64, 76});
         }},
        {DocFormat::Xml, "PayloadStyle=Element, CharPayloadLimit=4, PayloadLineWidth=16, Indent=0",
         [&](ByteSink& sink) {
             SaveXml(sink, document, {0, XmlPayloadStyle::Element, 4, 16});
         }},
        {DocFormat::Json, "SequenceStyle=Object, CharPayloadLimit=4, Indent=0",
         [&](ByteSink& sink) {
             SaveJson(sink, document, {0, JsonSequenceStyle::Object, 4});
         }},
        {DocFormat::Json, "CharPayloadLimit=-4, Indent=2x, InitialPayloadBuffer=10000, FileBuffer=-1",
         [&](ByteSink& sink) { SaveJson(sink, document); }},
    };

    for (const auto& [format, options, write] : cases)
    {
        const auto serializer = CreateDocSerializer();
        TagTree settings;
        // The format serves as an index, so the names have to stand in the order of the
        // enumerators, beginning at zero.
        Merge(settings,
              Tag("Formats") / std::array{"Binary", "Archive", "Yaml", "Xml", "Json"}[int(format)] / "Saver",
              Tree(options));
        serializer->Setup(settings);
        EXPECT_EQ(serializer->Save(document, format), Written(write)) << options;
    }
}

TEST(DocSerializer, ReadsWithTheConfiguredOptions)
{
    const auto serializer = CreateDocSerializer();
    // The loaders all get the same settings, including those that concern XML alone, so a loader
    // has to pass over names that it doesn't know.
    const auto setUp = [&](std::string options)
    {
        TagTree settings;
        for (const char* format : {"Binary", "Archive", "Yaml", "Xml", "Json"})
            Merge(settings, Tag("Formats") / format / "Loader", Tree(options));
        serializer->Setup(settings);
    };
    const auto loadRefusal = [&](const TagTree& document, DocFormat format)
    {
        const std::string refusal =
            RefusalOf([&] { serializer->Load(std::string_view(serializer->Save(document, format))); });
        // Only the phrase before the first comma is compared. Without a comma, find gives npos and
        // the text stays whole.
        return refusal.substr(0, refusal.find(','));
    };
    const TagTree wide = Tree("a, b, c, d");
    const TagTree deep = Tree("a{b{c{d}}}");
    for (const DocFormat format : kFormats)
    {
        SCOPED_TRACE(CoerceDocExtension(format));
        // One limit is set and the other is unreadable or zero, so that the refusal can come from
        // the one limit alone.
        setUp("NodeNumberLimit=2, DepthLimit=x");
        EXPECT_EQ(loadRefusal(wide, format), "node number limit exceeded");
        setUp("DepthLimit=2, NodeNumberLimit=0");
        EXPECT_EQ(loadRefusal(deep, format), "depth limit exceeded");
        // Neither value can be read, so the defaults apply and the four levels load.
        setUp("DepthLimit=-2, NodeNumberLimit=''");
        EXPECT_EQ(serializer->Load(std::string_view(serializer->Save(deep, format))), deep);
    }

    // Each option has something to act on: an instruction, an attribute, blanks around "f", loose
    // text "h" and a repeated element.
    const std::string_view text = "<?a b?><r x='1'> <e> f </e><e>g</e>h</r>";
    XmlLoadOptions options;
    options.whitespaces = args::XmlWhitespaces::Preserve;
    options.piNodes = args::XmlPiNodes::Expand;
    options.dataNodes = args::XmlDataNodes::Expand;
    options.attributes = args::XmlAttributes::Isolate;
    options.elements = args::XmlElements::Isolate;
    setUp("WhitespacesHandling=Preserve, PiNodesHandling=Expand, DataNodesHandling=Expand, "
          "AttributesHandling=Isolate, ElementsHandling=Isolate");
    EXPECT_EQ(serializer->Load(text), LoadXml(text, options));
}

TEST(DocSerializer, BuiltInOptionsReadWhatConfiguredSaversWrite)
{
    const auto configured = CreateDocSerializer();
    // The empty sections configure the archive without naming any option, while the other
    // serializer isn't set up at all.
    configured->Setup(Tree("Formats{Archive{Saver, Loader}}"));
    const auto builtIn = CreateDocSerializer();
    // The sizes lie below, at and above 32'768, where the bytes might be split differently.
    for (const std::size_t size : {30'000, 32'767, 32'768, 100'000})
    {
        const TagTree document(Array<char>(size, 'x'));
        const std::string framed = SavedToStream(*configured, document, DocFormat::Archive);
        for (const std::string& archive : {configured->Save(document, DocFormat::Archive), framed})
            EXPECT_TRUE(builtIn->Load(std::string_view(archive)) == document) << size;
    }
}

TEST(DocSerializer, WarnsOfNumbersThatItCannotRead)
{
    testing::LogCapture log;
    const auto logger = log.Controller().CreateLogger("Test", "");
    // NodeNumberLimit=0 is a readable number and gives no warning, whereas an empty value does.
    CreateDocSerializer()->Setup(Tree("Formats{Json{Saver{Indent=-1, FileBuffer=1k}, Loader{DepthLimit='', "
                                      "NodeNumberLimit=0}}, archive{Saver{CompressionBlockSize='4 KB'}}}"),
                                 logger);
    const auto warning = [](const std::string& details)
    { return "WARN Test: Setting can't be read, and has its default (" + details + ")."; };
    // The warnings follow the order of the settings and give the path as it was written, hence the
    // small "archive".
    EXPECT_THAT(log.Take(),
                ::testing::ElementsAre(warning("Name=Formats.Json.Saver.Indent,Value=-1,Default=4"),
                                       warning("Name=Formats.Json.Saver.FileBuffer,Value=1k,Default=4096"),
                                       warning("Name=Formats.Json.Loader.DepthLimit,Value=,Default=50"),
                                       warning("Name=Formats.archive.Saver.CompressionBlockSize,Value=4 "
                                               "KB,Default=16384")));
}

TEST(DocSerializer, KeepsItsOptionsWhenNewOnesAreWrong)
{
    const auto serializer = CreateDocSerializer();
    // "Json" and "json" name the same format, so two savers clash, while a saver and a loader may
    // stand apart. 2113929216 is the largest block size that is accepted. 4294967297 is 2^32 + 1
    // and would pass as 1 if it were cut to 32 bits.
    const std::pair<const char*, const char*> cases[] = {
        {"JSON", "document format coercion failed: JSON"},
        {"Json{Saver}, json{Saver}", "duplicate saver for specified format"},
        {"Json{Loader}, json{Loader}", "duplicate loader for specified format"},
        {"Json{Saver}, json{Loader}", "none"},
        {"Binary{Saver{TagStyle=folded}}", "binary tag style coercion failed: folded"},
        {"Archive{Saver{TagStyle=''}}", "binary tag style coercion failed: "},
        {"Json{Saver{SequenceStyle=Mapping}}", "json sequence style coercion failed: Mapping"},
        {"Xml{Saver{PayloadStyle=Text}}", "xml payload style coercion failed: Text"},
        {"Yaml{Saver{SequenceStyle=Array}}", "yaml sequence style coercion failed: Array"},
        {"Xml{Loader{WhitespacesHandling=a}}", "xml whitespaces handling coercion failed: a"},
        {"Xml{Loader{PiNodesHandling=b}}", "xml PI nodes handling coercion failed: b"},
        {"Xml{Loader{DataNodesHandling=c}}", "xml data nodes handling coercion failed: c"},
        {"Xml{Loader{AttributesHandling=d}}", "xml attributes handling coercion failed: d"},
        {"Xml{Loader{ElementsHandling=e}}", "xml elements handling coercion failed: e"},
        {"Archive{Saver{CompressionBlockSize=2113929217}}", "archive limit is out of range"},
        {"Archive{Saver{CompressionBlockSize=2113929216}}", "none"},
        {"Archive{Loader{DecompressionBlockSizeLimit=4294967297}}", "archive limit is out of range"},
    };
    for (const auto& [formats, misuse] : cases)
    {
        // Each round starts with folded tags, which write a{b} as "(a.b)".
        serializer->Setup(Tree("Formats{Binary{Saver{TagStyle=Folded}}}"));
        EXPECT_EQ(MisuseOf([&] { serializer->Setup(Tree(std::string("Formats{") + formats + "}")); }),
                  misuse);
        // An accepted setup replaces all the options, so Binary is back at its default "(a(b))".
        // After a refused one the folded style is still in force. The sv suffix makes this a
        // comparison of text and not of pointers.
        EXPECT_EQ(serializer->Save(Tree("a{b}"), DocFormat::Binary), misuse == "none"sv ? "(a(b))" : "(a.b)");
    }

    serializer->Setup(Tree("Formats{Binary{Saver{TagStyle=Folded}}}"));
    // The number can be read, but no string can be that long. This error comes from the buffer and
    // not from the settings, and it must leave the old options in place too.
    EXPECT_THROW(serializer->Setup(Tree("Formats{Binary{Saver{InitialPayloadBuffer=18446744073709551615}}}")),
                 std::length_error);
    EXPECT_EQ(serializer->Save(Tree("a{b}"), DocFormat::Binary), "(a.b)");
}

} // namespace orvan::rt
