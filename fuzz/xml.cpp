#include "fuzz/document.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::rt::bits::ttree;

    // The options that keep all blanks and the order of children.
    const XmlLoadOptions exactLoad{.limits = {.depth = 0, .nodeNumber = 0},
                                   .whitespaces = args::XmlWhitespaces::Preserve};
    const XmlSaveOptions exactSave{.indent = 0, .payloadStyle = args::XmlPayloadStyle::Element};
    CheckRoundTrip(LoadXml, SaveXml, {bytes, size}, exactLoad, exactSave);

    // The ones that make the most of a text.
    TryLoad(LoadXml, {bytes, size},
            {.elements = args::XmlElements::Isolate,
             .attributes = args::XmlAttributes::Isolate,
             .dataNodes = args::XmlDataNodes::Expand,
             .piNodes = args::XmlPiNodes::Expand});
    return 0;
}
