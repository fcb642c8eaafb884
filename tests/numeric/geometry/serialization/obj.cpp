/*
 * Checks how Wavefront OBJ text becomes a mesh tree and how such a tree is written. Loading tests
 * look at the streams, triangles and components that LoadObj makes, or at the message of its
 * ParseError; saving tests compare text from SavedObj, partly for meshes that were loaded just
 * before. References in the text count from one, or backwards from the end, while indices in the
 * tree count from zero.
 */
#include "numeric/geometry/serialization/formats.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/document.hpp"
#include "tests/support/failure.hpp"

namespace orvan::numeric::geometry
{

using rt::bits::ttree::ByteSink;
using rt::bits::ttree::Text;
using ::testing::ElementsAre;
using testing::FailureOf;

namespace
{

std::string SavedObj(const TagTree& mesh)
{
    return Written([&](ByteSink& sink) { SaveObj(sink, mesh); });
}

} // namespace

TEST(Obj, ReadsWhatOtherProgramsWrite)
{
    // A fourth number of v divides the other three: 4 5 0.5 with 2 gives 2 2.5 0.25.
    const TagTree mesh = LoadObj("# made by hand\r\n"
                                 "o Cube\rmtllib cube.mtl\n\n"
                                 "v 1 2 3\n"
                                 "\t v\t4 5e0 .5 2 \r\n"
                                 "v 7 8 9 1\n"
                                 "vn 0 0 1\r"
                                 "f 1//1 2//1 3//1\n"
                                 "v -1 -2. -3\n"
                                 "v 1 2\n" // no position, so it is no line that counts
                                 "s off\ng top  \nusemtl red\n"
                                 "f -4 -3 -2 -1\n"
                                 "f 1 2/3/\n" // no face with two corners
                                 "l 1 2\n  "
                                 "#  end ");
    EXPECT_THAT(Fetch(mesh, kPositions),
                ElementsAre(Vector3{1, 2, 3}, Vector3{2, 2.5, 0.25}, Vector3{7, 8, 9}, Vector3{-1, -2, -3}));
    // The four corners -4 to -1 are split as a fan around the first one, which gives 0 1 2 and 0 2
    // 3.
    EXPECT_THAT(Fetch(mesh, kTriangles),
                ElementsAre(Triangle{0, 1, 2}, Triangle{0, 1, 2}, Triangle{0, 2, 3}));
    // Blanks after the # are dropped, but a trailing one stays. With the default options nothing
    // of o, g, mtllib or usemtl is kept.
    EXPECT_EQ(Resolve(mesh, "Properties"), Tree("Wavefront{Comments{''='made by hand', ''='end '}}"));
    EXPECT_EQ(mesh.Size(), 3u);
}

TEST(Obj, RefusesWhatItWouldMisread)
{
    const std::string triangle = "v 1 2 3\nv 1 2 3\nv 1 2 3\nvt 0\nvt 0\nvt 0\nvt 0\n";

    // After an invalid reference the number is the corner, counted from zero: 'f 1 -2 1' gives 1,
    // as -2 points before the only position. Corners with and without texture coordinates may be
    // mixed unless Errors{Topology} is set, and even then if Components puts the two kinds of face
    // into different groups.
    const struct
    {
        const char* options;
        std::string text;
        const char* failure;
    } cases[] = {
        {"", "v 1 2 3 # x", "wavefront parsing incomplete: 8"},
        {"", "v 1 2 3\nvn 1 2 3 \t 4", "wavefront parsing incomplete: 19"},
        {"", "\n\nv 1 2 3\nf 1 1 1/ /", "wavefront parsing incomplete: 19"},
        {"", {"\xFF\xFEv\0\n\0", 6}, "wavefront parsing incomplete: 3"}, // 16-bit characters
        {"", "v 1 2 3\nv 1 -1e39 3", "wavefront number is out of range: -1e39"},
        {"", "vt 1 9e999", "wavefront number is out of range: 9e999"},
        {"", "v 1 2 3\nf 0 1 1", "wavefront vertex reference is invalid: 0"},
        {"", "v 1 2 3\nf 1 1 2", "wavefront vertex reference is invalid: 2"},
        {"", "v 1 2 3\nf 1 -2 1", "wavefront vertex reference is invalid: 1"},
        {"", "v 1 2 3\nf 1/1 1 1", "wavefront vertex reference is invalid: 0"},
        {"", "v 1 2 3\nf 1//-2147483648 1 1", "wavefront vertex reference is invalid: 0"},
        {"", triangle + "f 1/1 2/2 3/3\nf 1 2 3\nf 3/1 2/2 1/3", ""},

        {"Errors{Syntax}", "o a\ns off\nl 1 2\nusemap m\n# x\n\n \nmtllib a\ng b\nusemtl c\ncurv2 1\n", ""},
        {"Errors{Syntax}", "o a\n maplib a", "wavefront parsing incomplete: 5"},
        {"Errors{Syntax}", "v 1 2\n", "wavefront parsing incomplete: 0"},

        {"Errors{Topology}", triangle + "f 1/1 2/2 3/3\nf 1 2 3",
         "wavefront face elements are inconsistent: 3"},
        {"Errors{Topology}", triangle + "f 1 2 3\nf 1/1 2/2 3/3",
         "wavefront face elements are inconsistent: 3"},
        {"Errors{Topology}", triangle + "f 1/1 2/2 3/3\nf 2/1 3/2 1/3",
         "wavefront vertex references are inconsistent: 4"},
        {"Errors{Topology}, Components", triangle + "f 1/1 2/2 3/3\ng a\nf 1 2 3", ""},
    };

    for (const auto& [options, text, failure] : cases)
        EXPECT_EQ(FailureOf<rt::diag::ParseError>([&] { LoadObj(text, Tree(options)); }), failure) << text;
}

TEST(Obj, CornersMayLackReferences)
{
    const std::string vertices =
        "v 0 0 0\nv 1 0 0\nv 0 1 0\nvt 1\nvt 2\nvt 3\nvn 1 0 0\nvn 2 0 0\nvn 3 0 0\n";

    // A slash with no number behind it makes no reference, so '1//' is the same as '1'. Negative
    // references count back in their own list: with three entries in each, -3 is the first.
    const struct
    {
        const char* face;
        bool hasTexcoords;
        bool hasNormals;
    } cases[] = {
        {"f 1 2 3", false, false},           {"f 1/ 2/ 3/", false, false},
        {"f 1// 2// 3//", false, false},     {"f 1/1 2/2 3/3", true, false},
        {"f 1/1/ 2/2/ 3/3/", true, false},   {"f 1//1 2//2 3//3", false, true},
        {"f 1/1/1 2/2/2 3/3/3", true, true}, {"f -3/-3/ -2/-2/ -1/-1/", true, false},
    };

    for (const auto& [face, hasTexcoords, hasNormals] : cases)
    {
        const TagTree mesh = LoadObj(vertices + face);
        EXPECT_THAT(Fetch(mesh, kTriangles), ElementsAre(Triangle{0, 1, 2})) << face;
        EXPECT_EQ(Find(mesh, kUv0s) != nullptr, hasTexcoords) << face;
        EXPECT_EQ(Find(mesh, kNormals) != nullptr, hasNormals) << face;
    }
}

TEST(Obj, NoVertexIsLost)
{
    // The leading bytes are a UTF-8 byte order mark, which must not cost the first vertex. Numbers
    // too small for a float, even 1e-999, become zero instead of failing, and -inf is taken as it
    // is.
    const TagTree mesh = LoadObj("\xEF\xBB\xBFv 1e-99 -1e-999 0e99\nv 1 2 3\nv 3.4028235e38 -inf -1e-45");
    constexpr float kLargest = std::numeric_limits<float>::max();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    EXPECT_THAT(Fetch(mesh, kPositions),
                ElementsAre(Vector3{0, 0, 0}, Vector3{1, 2, 3}, Vector3{kLargest, -kInfinity, -1e-45f}));
}

TEST(Obj, VerticesHaveWhatGoesWithTheirPositions)
{
    const std::string vertices = "v 1 0 0\nv 2 0 0\nv 3 0 0\nvt 1 5\nvt 2\nvt 3\nvn 1 0 0\nvn 2 0 0\n";
    // Each position goes with the texture coordinate of its own number, so these fit the vertices.
    // The third corner pairs position 3 with normal 2, and the mesh gets no normals.
    const TagTree plain = LoadObj(vertices + "f 1/1/1 2/2/2 3/3/2");
    EXPECT_THAT(Fetch(plain, kUv0s), ElementsAre(Vector2{1, 5}, Vector2{2, 0}, Vector2{3, 0}));
    EXPECT_EQ(Find(plain, kNormals), nullptr);

    // With no faces to say what belongs together, the lists are matched by number. The third
    // position finds no normal and gets zeros.
    const TagTree points = LoadObj(vertices);
    EXPECT_EQ(Fetch(points, kUv0s).size(), 3u);
    EXPECT_THAT(Fetch(points, kNormals), ElementsAre(Vector3{1, 0, 0}, Vector3{2, 0, 0}, Vector3{0, 0, 0}));
    EXPECT_TRUE(Fetch(points, kTriangles).empty());
}

TEST(Obj, ComponentsGetVerticesForTheirTextureCoordinates)
{
    // A change of group or material starts a component only if faces follow, so 'g unused' and 'g
    // last' leave nothing. The new material within group a makes a second component of that title.
    // A bare usemtl or g goes back to the default, white or default.
    const TagTree mesh = LoadObj("v 1 0 0\nv 2 0 0\nv 3 0 0\nv 4 0 0\n"
                                 "vt 1\nvt 2\nvt 3\nvt 4\nvt 5\nvt 6\nvn 0 0 1\nvn 0 0 2\nvn 0 0 3\n"
                                 "g unused\ng a\nf 1/1 2/2 3/3\nf 1/4 3/3 4/5\n"
                                 "usemtl m\nf 3/3/3 2/2/2 1/1/1\n"
                                 "usemtl\ng\nf 1/6 2/6 3/3\n"
                                 "usemtl m\nf 1 2 3\ng last",
                                 Tree("Components"));

    EXPECT_EQ(Find(mesh, kUv0s), nullptr);
    EXPECT_EQ(Resolve(mesh, kFabrics),
              Tree("15627919841591951194{Title=white}, " + std::to_string(HashText("m")) + "{Title=m}"));
    const TagTree& components = Resolve(mesh, kComponents);
    ASSERT_EQ(components.Size(), 4u);

    const TagTree& seam = Resolve(components, "0");
    EXPECT_EQ(Resolve(seam, kProperties), Tree("Material=15627919841591951194, Title=a"));
    EXPECT_THAT(Fetch(seam, kFaceMapping), ElementsAre(0, 1));
    // Vertices come in the order of their texture coordinates, 1 to 5. The first position is used
    // with 1 and with 4, so it becomes two vertices, 0 and 3.
    EXPECT_THAT(Fetch(seam, kVertexMapping), ElementsAre(0, 1, 2, 0, 3));
    EXPECT_THAT(Fetch(seam, kUv0s),
                ElementsAre(Vector2{1, 0}, Vector2{2, 0}, Vector2{3, 0}, Vector2{4, 0}, Vector2{5, 0}));
    EXPECT_THAT(Fetch(seam, kTriangles), ElementsAre(Triangle{0, 1, 2}, Triangle{3, 2, 4}));
    EXPECT_EQ(Find(seam, kNormals), nullptr);

    // It shares texture coordinates with the first one, and has normals that go with them.
    const TagTree& shared = Resolve(components, "1");
    EXPECT_EQ(Text(Resolve(shared, kTitle)), "a");
    // Faces are counted over the whole text, not within the component.
    EXPECT_THAT(Fetch(shared, kFaceMapping), ElementsAre(2));
    EXPECT_THAT(Fetch(shared, kVertexMapping), ElementsAre(0, 1, 2));
    EXPECT_THAT(Fetch(shared, kTriangles), ElementsAre(Triangle{2, 1, 0}));
    EXPECT_THAT(Fetch(shared, kNormals), ElementsAre(Vector3{0, 0, 1}, Vector3{0, 0, 2}, Vector3{0, 0, 3}));

    // Two vertices have the same texture coordinates.
    const TagTree& folded = Resolve(components, "2");
    EXPECT_EQ(Resolve(folded, kProperties), Tree("Material=15627919841591951194, Title=default"));
    // Texture coordinate 3 comes first, with the third position. Coordinate 6 goes with the first
    // two positions and makes a vertex for each, so 'f 1/6 2/6 3/3' becomes 1 2 0.
    EXPECT_THAT(Fetch(folded, kVertexMapping), ElementsAre(2, 0, 1));
    EXPECT_THAT(Fetch(folded, kUv0s), ElementsAre(Vector2{3, 0}, Vector2{6, 0}, Vector2{6, 0}));
    EXPECT_THAT(Fetch(folded, kTriangles), ElementsAre(Triangle{1, 2, 0}));

    // Corners without texture coordinates make no vertices.
    EXPECT_EQ(Find(components, Tag("3") / "Streams"), nullptr);
}

TEST(Obj, SharedTextureCoordinatesComeBack)
{
    // A strip and its mirror image, which use the same cloth, and whose normals are those of their positions.
    const TagTree mesh =
        LoadObj("v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv -1 0 0\nv -1 1 0\n"
                "vt 5 0\nvt 6 0\nvt 6 1\nvt 5 1\n"
                "vn 1 0 0\nvn 2 0 0\nvn 3 0 0\nvn 4 0 0\nvn 5 0 0\nvn 6 0 0\n"
                "f 1/1/1 2/2/2 3/3/3 4/4/4\nf 5/2/5 1/1/1 4/4/4 6/3/6\nf 2/2/2 1/1/1 5/1/5\n",
                Tree("Components"));
    const TagTree& component = Resolve(mesh, kComponents / "0");
    // Four texture coordinates make seven vertices: 1 goes with positions 1 and 5, 2 with 2 and 5,
    // 3 with 3 and 6, and 4 with 4 alone. The indices are one less.
    EXPECT_THAT(Fetch(component, kVertexMapping), ElementsAre(0, 4, 1, 4, 2, 5, 3));
    EXPECT_THAT(Fetch(component, kTriangles),
                ElementsAre(Triangle{0, 2, 4}, Triangle{0, 4, 6}, Triangle{3, 0, 6}, Triangle{3, 6, 5},
                            Triangle{2, 0, 1}));
    const std::string saved = SavedObj(mesh);
    // Each vertex gets its own vt, repeats included, while the first and last number of a corner
    // are those of its position. Vertex 3 stands for position 4 and becomes 5/4/5.
    EXPECT_EQ(saved.substr(saved.find("s 1")),
              "s 1\nvt 5.0 0.0\nvt 5.0 0.0\nvt 6.0 0.0\nvt 6.0 0.0\nvt 6.0 1.0\nvt 6.0 1.0\nvt 5.0 1.0\n"
              "f 1/1/1 2/3/2 3/5/3\nf 1/1/1 3/5/3 4/7/4\nf 5/4/5 1/1/1 4/7/4\nf 5/4/5 4/7/4 6/6/6\n"
              "f 2/3/2 1/1/1 5/2/5\n");
    // In the saved text each vt goes with one position, so loading it makes the same vertices in
    // the same order and splits nothing further.
    EXPECT_EQ(SavedObj(LoadObj(saved, Tree("Components"))), saved);
}

TEST(Obj, DropsOrphansOnRequest)
{
    // Only vertices behind the last used one go. With 'f 3 4 5' the unused first two stay, so no
    // index has to change; without faces none is left.
    const auto countVertices = [](const std::string& faces)
    {
        const TagTree mesh =
            LoadObj("v 1 0 0\nv 2 0 0\nv 3 0 0\nv 4 0 0\nv 5 0 0\n" + faces, Tree("Repairs{OrphanVertices}"));
        return Fetch(mesh, kPositions).size();
    };
    EXPECT_EQ(countVertices("f 1 2 3"), 3u);
    EXPECT_EQ(countVertices("f 3 4 5"), 5u);
    EXPECT_EQ(countVertices(""), 0u);
}

TEST(Obj, KeepsLibrariesOnRequest)
{
    const TagTree options = Tree("Materials");
    EXPECT_EQ(LoadObj("mtllib x.mtl\n", Tree("")).Size(), 2u);
    // The rest of the line is one name, blanks included. A single library becomes the value of the
    // node, several become children without names.
    EXPECT_EQ(Resolve(LoadObj("mtllib x y.mtl\n", options), kMaterialLibrary), Node("a='x y.mtl'"));
    EXPECT_EQ(Resolve(LoadObj("mtllib x\nmtllib y\n", options), kMaterialLibrary), Tree("''=x, ''=y"));
}

TEST(Obj, WritesAMesh)
{
    TagTree mesh = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0.5, 0}}, {{0, 1, 2}});
    const std::string positions = "v 0.0 0.0 0.0\nv 1.0 0.0 0.0\nv 0.0 0.5 0.0\n";
    EXPECT_EQ(SavedObj(mesh), positions + "s 1\nf 1 2 3\n");

    const std::string normals = "vn 0.0 0.0 1.0\nvn 0.0 0.0 1.0\nvn 0.0 0.0 1.0\n";
    const std::string texcoords = "vt 0.0 0.0\nvt 1.0 0.0\nvt 0.0 1.0\n";
    // The form of a corner follows the streams that exist: 1//1 with normals alone, 1/1/1 with
    // both, 1/1 with texture coordinates alone. The numbers in a corner are equal because the
    // streams run in step with the positions.
    MergeAssign(mesh, kNormals, {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}});
    EXPECT_EQ(SavedObj(mesh), positions + normals + "s 1\nf 1//1 2//2 3//3\n");
    MergeAssign(mesh, kUv0s, {{0, 0}, {1, 0}, {0, 1}});
    EXPECT_EQ(SavedObj(mesh), positions + texcoords + normals + "s 1\nf 1/1/1 2/2/2 3/3/3\n");
    Erase(mesh, kNormals);
    EXPECT_EQ(SavedObj(mesh), positions + texcoords + "s 1\nf 1/1 2/2 3/3\n");

    Merge(mesh, kComments, Tree("''=a, x=' b'"));
    // A material alone changes nothing in the text. Its usemtl appears once the mesh names a
    // library as well.
    Assign(Merge(mesh, kMaterial), "Cloth");
    EXPECT_EQ(SavedObj(mesh), "#a\n# b\n" + positions + texcoords + "s 1\nf 1/1 2/2 3/3\n");
    Assign(Merge(mesh, kMaterialLibrary), "own.mtl");
    EXPECT_EQ(SavedObj(mesh),
              "#a\n# b\n" + positions + texcoords + "mtllib own.mtl\nusemtl Cloth\ns 1\nf 1/1 2/2 3/3\n");

    // The vertices are 0 to 2, so 3 is the first index out of range.
    Fetch(mesh, kTriangles)[0].y = 3;
    EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { SavedObj(mesh); }), "index is out of range");
    // Without faces the library and material statements go too, although their nodes are still
    // there.
    Erase(mesh, kFaces);
    EXPECT_EQ(SavedObj(mesh), "#a\n# b\n" + positions + texcoords);
}

TEST(Obj, WritesBackWhatItReadAsComponents)
{
    // Neither component has texture coordinates at all corners.
    const std::string text = "v 0.0 0.0 0.0\nv 1.0 0.0 0.0\nv 0.0 1.0 0.0\nv 1.0 1.0 0.0\nvt 0.0 0.0\n"
                             "usemtl red\nf 1 2 3\nusemtl blue\ng A sleeve #2\nf 2/1 4/1 3\n";
    const TagTree mesh = LoadObj(text, Tree("Components"));
    const std::string saved = SavedObj(mesh);
    // With no texture coordinates of their own, the components refer to the positions of the mesh
    // alone, so the corners 2/1 4/1 3 come back as 2 4 3. Faces before any g get the group
    // default.
    EXPECT_EQ(saved.substr(saved.find("usemtl")),
              "usemtl red\ng default\ns 1\nf 1 2 3\nusemtl blue\ng A sleeve #2\ns 1\nf 2 4 3\n");
    TagTree wrong = mesh;
    // The mesh has faces 0 and 1, so 2 is out of range. The failure names the component by its
    // index.
    Fetch(Resolve(wrong, kComponents / "1"), kFaceMapping)[0] = 2;
    EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { SavedObj(wrong); }),
              "index is out of range: Components.*[1]");
}

TEST(Obj, ATextNeverBecomesAStatement)
{
    TagTree mesh = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {});
    const std::string vertices = SavedObj(mesh).substr(0, 42);
    // The texts given to this mesh hold line ends followed by what would read as a statement of
    // its own.
    TagTree& component = Merge(mesh, kComponents).Append("g\nv 1 1 1", MakeMesh({}, {{0, 1, 2}})).tree;
    MergeAssign(component, kVertexMapping, {0, 1, 2});
    // The mapping ties the component to the vertices of the mesh, so the empty positions from
    // MakeMesh have to go.
    Erase(component, kPositions);
    Assign(Merge(mesh, kComments).Append("").tree, "a\nv 1 1 1\r\nv 2 2 2\rv 3 3 3");
    Assign(Merge(component, kMaterial), "m\r\nv 1 1 1");
    Assign(Merge(component, kMaterialLibrary), "l\nv 1 1 1");
    // In a comment each line gets its own #, and \r\n counts as one line end. In names each
    // character of a line end becomes a blank, so the material has two before its v.
    EXPECT_EQ(SavedObj(mesh), "#a\n#v 1 1 1\n#v 2 2 2\n#v 3 3 3\n" + vertices +
                                  "mtllib l v 1 1 1\nusemtl m  v 1 1 1\ng g v 1 1 1\ns 1\nf 1 2 3\n");

    Erase(component, kMaterialLibrary);
    // Sampler is written as the keyword and Texture as its argument, so a line end kept in either
    // would start a Kd statement.
    Merge(component, kUvProperties).Append("", Tree("Sampler='map_Kd\nKd 0 0 0', Texture='a\nKd 0 0 0'"));
    const std::string library = Written([&](ByteSink& sink) { SaveMtl(sink, mesh); });
    EXPECT_EQ(library.substr(library.find("map")), "map_Kd Kd 0 0 0 a Kd 0 0 0\n");
    // Given the library that already holds the material, SaveMtl returns that text and does not
    // add the material again.
    EXPECT_EQ(Written([&](ByteSink& sink) { SaveMtl(sink, mesh, library); }), library);
}

TEST(Obj, WritesComponentsAsGroups)
{
    // The triangle of the mesh itself is not written here, as the components supply the faces.
    TagTree mesh = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {{0, 0, 0}});
    MergeAssign(mesh, kNormals, {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}});
    TagTree& components = Merge(mesh, kComponents);

    // It stands for vertices of the mesh, but has texture coordinates of its own.
    TagTree& mapped = components.Append("").tree;
    // Vertices 0, 1 and 2 stand for positions 3, 0 and 1. A corner therefore has 4, 1 or 2 for
    // position and normal but 1, 2 or 3 for the texture coordinate.
    MergeAssign(mapped, kVertexMapping, {3, 0, 1});
    MergeAssign(mapped, kUv0s, {{5, 0}, {6, 0}, {7, 0}});
    MergeAssign(mapped, kTriangles, {{0, 1, 2}});
    Assign(Merge(mapped, kMaterial), "red");
    // It has its own positions and nothing else.
    TagTree& own = components.Append("Sleeve", MakeMesh({{8, 0, 0}, {9, 0, 0}, {8, 1, 0}}, {{0, 1, 2}})).tree;
    Assign(Merge(own, kMaterial), "red");
    // It stands for vertices again, behind all those that were written.
    TagTree& last = components.Append("", mapped).tree;
    // Having no material, it needs a bare usemtl in the text, or the red of the group before would
    // go on.
    Erase(last, kMaterial);
    Assign(Merge(last, kMaterialLibrary), "other.mtl");

    const std::string shared =
        SavedObj(MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {})).substr(0, 56);
    const std::string normals = "vn 0.0 0.0 1.0\nvn 0.0 0.0 1.0\nvn 0.0 0.0 1.0\nvn 0.0 0.0 1.0\n";
    const std::string texcoords = "vt 5.0 0.0\nvt 6.0 0.0\nvt 7.0 0.0\n";
    // Numbers run on over the whole text: the positions of Sleeve follow the four shared ones as 5
    // to 7, and the last texture coordinates are 4 to 6. Sleeve has the material of the group
    // before it, so usemtl is not repeated. Components without a name are called by their index.
    EXPECT_EQ(SavedObj(mesh), shared + normals +                                  //
                                  "usemtl red\ng Component0\ns 1\n" + texcoords + //
                                  "f 4/1/4 1/2/1 2/3/2\n"
                                  "g Sleeve\ns 1\nv 8.0 0.0 0.0\nv 9.0 0.0 0.0\nv 8.0 1.0 0.0\n"
                                  "f 5 6 7\n"
                                  "mtllib other.mtl\nusemtl\ng Component2\ns 1\n" +
                                  texcoords + "f 4/4/4 1/5/1 2/6/2\n");

    Fetch(mapped, kVertexMapping)[0] = -1;
    EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { SavedObj(mesh); }),
              "index is out of range: Components.*[0]");
    // The component has no positions of its own, so without the mapping nothing tells where its
    // vertices are.
    Erase(mapped, kVertexMapping);
    EXPECT_EQ(FailureOf<rt::bits::ttree::AccessError>([&] { SavedObj(mesh); }),
              "positions are not deducable for the component: Components.*[0]");
}

} // namespace orvan::numeric::geometry
