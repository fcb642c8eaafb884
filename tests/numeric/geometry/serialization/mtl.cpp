/*
 * Checks how Wavefront material text becomes a tag tree and how the materials of a mesh are
 * written as such text. The loading tests compare the whole tree, or the message of the
 * ParseError. The saving tests build a mesh tree step by step and compare what SaveMtl writes and
 * NeedsMaterialLibrary answers.
 */
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "tests/support/document.hpp"
#include "tests/support/failure.hpp"

#include <gtest/gtest.h>

namespace orvan::numeric::geometry
{

using rt::bits::ttree::ByteSink;
using testing::FailureOf;

namespace
{

std::string SavedMtl(const TagTree& mesh)
{
    return Written([&](ByteSink& sink) { SaveMtl(sink, mesh); });
}

} // namespace

// Kd before the first newmtl belongs to no material and is dropped. A name loses its leading
// blanks but keeps a trailing one and the #, and Ns10 needs no blank before its number.
TEST(Mtl, ReadsMaterials)
{
    // The hashes of their names tag them. Of two with one name the later one takes the earlier one's place.
    EXPECT_EQ(LoadMtl("Kd 1 1 1\nnewmtl abc\r\nNs 5\rnewmtl  x # y \n\nnewmtl\n  newmtl abc\nNs10"),
              Tree("6420922261882292859{Title=abc, WavefrontProperties{Ns=10.0}}, " +
                   std::to_string(HashText("x # y ")) + "{Title='x # y '}, 0{Title=''}"));
    EXPECT_EQ(LoadMtl(""), TagTree());
}

TEST(Mtl, ReadsProperties)
{
    // A null pointer means that no properties are left. At most one option is taken off a file
    // name, and only if its arguments fit: -bm takes one number, so '0.5 n.png' remains. In
    // 7e512a.png the digits belong to the name, not to -s.
    const std::pair<const char*, const char*> cases[] = {
        {"Kd 1 0 0.5", "Kd{r=1.0, g=0.0, b=0.5}"},
        {"Ke .5\nKe 2", "Ke{r=2.0, g=2.0, b=2.0}"},
        {"d 0.5\nNi 1\nKm 2", "d=0.5, Ni=1.0, Km=2.0"},
        {"disp d.png\ndecal e.png", "disp=d.png, decal=e.png"},
        {"map_Kd", "map_Kd"},
        {"map_Kd tex 1.png", "map_Kd='tex 1.png'"},
        {"map_Kd -s 2 2 1 tex.png", "map_Kd=tex.png"},
        {"map_Kd -s 2 2 1 -o 0 0 0 tex.png", "map_Kd='-o 0 0 0 tex.png'"},
        {"bump -bm 0.5 0.5 n.png", "bump='0.5 n.png'"},
        {"map_d -mm 1 n.png", "map_d='-mm 1 n.png'"},
        {"map_Kd -s 2 2 7e512a.png", "map_Kd=7e512a.png"},
        {"refl -type cube_top a.png", "refl=a.png"},
        {"map_Ks -clamp on -imfchan r a.png", "map_Ks='-imfchan r a.png'"},
        {"map_Ks -texres 512 a.png", "map_Ks=a.png"},
        {"map_Ks -texres -1 a.png", "map_Ks='-texres -1 a.png'"},
        {"map_bump -imfchan l a.png", "map_bump=a.png"},
        {"Ka\nNs\nTr 0.5\nillum 2\nKd spectral a.rfl 1\nPr 1 # x\n# y", nullptr},
    };
    for (const auto& [text, properties] : cases)
    {
        TagTree expected = Tree("0{Title=''}");
        if (properties)
            Merge(expected, Tag("0") / "WavefrontProperties", Tree(properties));
        EXPECT_EQ(LoadMtl("newmtl\n" + std::string(text)), expected) << text;
    }
}

TEST(Mtl, RefusesWhatItWouldMisread)
{
    // An incomplete parse gives the offset of the first character not taken: 'Kd 0.5 0.5' reads
    // the first number for all channels and stops at the second, 9 + 7 = 16. An empty failure
    // means that loading succeeds. Errors{Syntax} also refuses what is otherwise skipped, such as
    // Tr.
    const struct
    {
        const char* options;
        std::string_view text;
        const char* failure;
    } cases[] = {
        {"", "Ns 10 # shiny", "wavefront parsing incomplete: 6"},
        {"", {"N\0s\0", 4}, "wavefront parsing incomplete: 1"},
        {"", "newmtl a\nKd 0.5 0.5", "wavefront parsing incomplete: 16"},
        {"Errors{Syntax}",
         "# a\nillum 2\nsharpness 60\nKa spectral a.rfl 1\nTf xyz 1 1 1\nd -halo 0.5\nmap_aat on\n\n ", ""},
        {"Errors{Syntax}", "\nTr 0.5", "wavefront parsing incomplete: 1"},
        {"Errors{Syntax}", "Ke xyz 1 1 1", "wavefront parsing incomplete: 0"},
        {"Errors{Syntax}", "Ka\n", "wavefront parsing incomplete: 0"},
    };

    for (const auto& [options, text, failure] : cases)
        EXPECT_EQ(FailureOf<rt::diag::ParseError>([&] { LoadMtl(text, Tree(options)); }), failure) << text;
}

TEST(Mtl, WritesEachMaterialOnce)
{
    const char* const cloth = "Properties{Material=Cloth}";
    const char* const textured = "Properties{Material=Cloth, Uvs{''{Sampler=map_Kd, Texture=a.png}}}";
    TagTree mesh = Tree(cloth);
    TagTree& components = Merge(mesh, kComponents);
    components.Append("", Tree(cloth));
    components.Append("", Tree(textured));
    components.Append("", Tree(textured));
    components.Append("", Tree("Properties{Uvs{''{Sampler, Texture}}}"));
    components.Append("", Tree("Properties"));

    const std::string common = "\nillum 0\nKd 1.0 1.0 1.0\n";
    // The mesh and its five components give three materials. The textured Cloth needs another name
    // than the plain one but is written once, and empty Sampler and Texture values still make a
    // line, a blank one.
    EXPECT_EQ(SavedMtl(mesh), "newmtl Cloth" + common +                                            //
                                  "newmtl Cloth_7217115081258000206" + common + "map_Kd a.png\n" + //
                                  "newmtl textured_" + std::to_string(CombineHash(0xe6546b64, 0)) + common +
                                  "\n");
    EXPECT_TRUE(NeedsMaterialLibrary(mesh));

    EXPECT_EQ(FailureOf<rt::bits::ttree::NavigationError>(
                  [&] { SavedMtl(Tree("Properties{Uvs{''{Texture=a.png}}}")); }),
              "path resolution failed: Sampler");
}

TEST(Mtl, AMeshWithItsOwnLibraryNeedsNone)
{
    const char* const ownLibrary = "Material=a, Uvs{''{Sampler=b, Texture=c}}, Wavefront{MaterialLibrary=d}";
    TagTree mesh = Tree("Properties{" + std::string(ownLibrary) + "}");
    EXPECT_FALSE(NeedsMaterialLibrary(mesh));
    EXPECT_EQ(SavedMtl(mesh), "");
    Merge(mesh, kComponents).Append("", Tree("Properties{Uvs}"));
    EXPECT_FALSE(NeedsMaterialLibrary(mesh));
    // The library of the mesh does not cover its components. A Material node needs one even
    // without a value, unlike the empty Uvs before.
    Merge(mesh, kComponents).Append("", Tree("Properties{Material}"));
    EXPECT_TRUE(NeedsMaterialLibrary(mesh));
}

} // namespace orvan::numeric::geometry
