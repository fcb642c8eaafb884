/*
 * Tests loading and saving meshes as files and streams: how the format is chosen from a name, an
 * extension or the contents, and what happens to the material libraries beside an obj file. Load
 * and Save take the format from the path unless one is given. Saving an obj file can also add to a
 * library, where the materials of others have to survive. Failed saves must leave the old files as
 * they were. Some results are also counted by the assimp program, and the Stanford writer is
 * compared with its exact text.
 */
#include "numeric/geometry/serialization/mesh_file.hpp"

#include "numeric/geometry/serialization/formats.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/document.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/full_disk.hpp"
#include "tests/support/temporary_folder.hpp"

#include <cstdio>
#include <sstream>

namespace orvan::numeric::geometry
{

using rt::bits::ttree::ByteSink;
using testing::FailureOf;
using testing::TemporaryFolder;

namespace
{

TagTree MakeSquare()
{
    return MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {{0, 1, 2}, {1, 3, 2}});
}

/// The numbers of vertices and triangles that another program finds in a mesh file.
std::string Inspect(const boost::filesystem::path& path)
{
    const std::string command = "assimp info '" + path.string() + "'";
    // The pointer closes the pipe when the function ends. If assimp isn't installed, nothing is
    // read, the result is empty and the comparisons fail.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> output(::popen(command.c_str(), "r"), ::pclose);
    std::string numbers;
    char line[256];
    while (std::fgets(line, sizeof(line), output.get()))
    {
        char name[16];
        int number;
        // A line such as "Vertices: 4" adds Vertices4. The limit of 15 letters leaves room for the
        // final zero in name.
        if (std::sscanf(line, "%15[A-Za-z]: %d", name, &number) == 2 &&
            (std::string_view(name) == "Vertices" || std::string_view(name) == "Faces"))
            numbers += name + std::to_string(number);
    }
    return numbers;
}

} // namespace

TEST(MeshFile, FormatsHaveNamesAndExtensions)
{
    const struct
    {
        MeshFormat format;
        const char* name;
        const char* extension;
    } cases[] = {
        {MeshFormat::Tarsk, "tarsk", "tbn"},
        {MeshFormat::Wavefront, "Wavefront", "obj"},
        {MeshFormat::Stanford, "Stanford", "ply"},
        {MeshFormat::Horde, "horde", "geo"},
    };

    for (const auto& [format, name, extension] : cases)
    {
        EXPECT_EQ(CoerceMeshFormat(name), format);
        EXPECT_EQ(CoerceMeshExtension(format), extension);
        // Only the part after the last dot counts.
        EXPECT_EQ(MeshFormatFromExtension("a.b." + std::string(extension)), format);
    }
    EXPECT_EQ(MeshFormatFromExtension("a.OBJ"), MeshFormat::Wavefront);
    // Without a dot there is no extension, it must match as a whole, and a dot in the name of a
    // folder doesn't count.
    for (const char* const path : {"a", "obj", "a.obj2", "a.ob", "a.txt", "a.obj/b"})
        EXPECT_EQ(MeshFormatFromExtension(path), MeshFormat::Unknown) << path;
    // Names of formats are compared with their case, unlike extensions.
    EXPECT_EQ(FailureOf<rt::diag::CastError>([] { CoerceMeshFormat("HORDE"); }),
              "mesh format coercion failed: HORDE");
    EXPECT_THROW(CoerceMeshExtension(MeshFormat::Unknown), rt::diag::CastError);
}

TEST(MeshFile, ContentsTellTheirFormat)
{
    // The format is guessed from the whole beginning or from one character alone, which is less
    // strict: "p 1" isn't a Stanford file, but its p could start one. Empty contents count as
    // Tarsk both ways.
    const struct
    {
        std::string_view bytes;
        MeshFormat byBytes;
        MeshFormat byFirst;
    } cases[] = {
        {"", MeshFormat::Tarsk, MeshFormat::Tarsk},
        {":a", MeshFormat::Tarsk, MeshFormat::Tarsk},
        {"ply\n", MeshFormat::Stanford, MeshFormat::Stanford},
        {"p 1", MeshFormat::Unknown, MeshFormat::Stanford},
        {"H3DG", MeshFormat::Horde, MeshFormat::Horde},
        {"H3D", MeshFormat::Unknown, MeshFormat::Horde},
        {"#", MeshFormat::Wavefront, MeshFormat::Wavefront},
        {"v 1", MeshFormat::Wavefront, MeshFormat::Wavefront},
        {"vt 1", MeshFormat::Unknown, MeshFormat::Wavefront},
        {"\xEF\xBB\xBFo a", MeshFormat::Wavefront, MeshFormat::Wavefront},
        {"o a", MeshFormat::Unknown, MeshFormat::Unknown},
    };

    for (const auto& [bytes, byBytes, byFirst] : cases)
    {
        EXPECT_EQ(DetectMeshFormat(bytes), byBytes) << bytes;
        // An empty text has no first character to take, so it is passed as a missing one.
        EXPECT_EQ(DetectMeshFormat(bytes.empty() ? std::nullopt : std::optional(bytes.front())), byFirst)
            << bytes;
    }
}

TEST(MeshFile, SavesAndLoadsEachFormat)
{
    const TemporaryFolder folder;
    const TagTree mesh = MakeSquare();
    for (const char* const name : {"a.tbn", "a.Obj", "a.geo", "a.txt"})
    {
        Save(folder / name, mesh);
        // Save falls back to the Tarsk format for an unknown extension, but Load refuses to guess
        // from such a name, so this file needs its format named.
        const bool isBinary = std::string_view(name) == "a.txt";
        const TagTree loaded = Load(folder / name, isBinary ? MeshFormat::Tarsk : MeshFormat::Unknown);
        EXPECT_EQ(Fetch(loaded, kPositions), Fetch(mesh, kPositions)) << name;
        EXPECT_EQ(Fetch(loaded, kTriangles), Fetch(mesh, kTriangles)) << name;
    }

    // A stream has no name, so Load has to recognize each format by the contents.
    for (const MeshFormat format : {MeshFormat::Unknown, MeshFormat::Wavefront, MeshFormat::Horde})
    {
        std::stringstream stream;
        Save(stream, mesh, format);
        const TagTree loaded = Load(stream);
        EXPECT_EQ(Fetch(loaded, kTriangles), Fetch(mesh, kTriangles));
    }
}

TEST(MeshFile, RefusesFormatsThatItCannotHandle)
{
    const TemporaryFolder folder;
    // The action must throw: if it returns, ADD_FAILURE marks the test as failed. The error has to
    // carry both the phrase and the format, since both are read without a check.
    const auto expectUnsupported = [](MeshFormat format, auto action)
    {
        try
        {
            action();
            ADD_FAILURE();
        }
        catch (const rt::diag::ArgumentError& error)
        {
            EXPECT_EQ(*boost::get_error_info<rt::diag::PhraseInfo>(error),
                      "unsupported mesh serialization format");
            EXPECT_EQ(*boost::get_error_info<rt::diag::ValueInfo<MeshFormat>>(error), format);
        }
    };
    // Whether the file exists doesn't matter.
    expectUnsupported(MeshFormat::Stanford, [&] { Load(folder / "a.ply"); });
    expectUnsupported(MeshFormat::Unknown, [&] { Load(folder / "a.txt"); });
    std::stringstream stream("o a");
    expectUnsupported(MeshFormat::Unknown, [&] { Load(stream); });
    // A given format goes before the extension, so the obj in the name doesn't help. The refusal
    // comes before the file is created.
    expectUnsupported(MeshFormat(5), [&] { Save(folder / "a.obj", TagTree(), MeshFormat(5)); });
    expectUnsupported(MeshFormat(5), [&] { Save(stream, TagTree(), MeshFormat(5)); });
    EXPECT_FALSE(exists(folder / "a.obj"));
    EXPECT_EQ(FailureOf<rt::diag::IoError>([&] { Load(folder / "a.obj"); }),
              "file creation failed: No such file or directory");
}

TEST(MeshFile, LoadsTheMaterialLibrariesOfAnObjFile)
{
    const TemporaryFolder folder;
    create_directory(folder / "b");
    folder.Write("a.mtl", "newmtl x\nNs 1\nnewmtl y\nNs 1\n");
    folder.Write("b/c.mtl", "newmtl x\nNs 2\n");
    // The backslash has to work as a separator of folders. A library that doesn't exist and a line
    // without a name are passed over.
    const auto path = folder.Write("a.obj", "mtllib a.mtl\nmtllib b\\c.mtl\nmtllib missing/d.mtl\nmtllib\n");

    // Materials are stored under the hash of their name, not under the name itself.
    const auto property = [](const TagTree& mesh, const char* material)
    {
        return std::string(Text(
            Resolve(mesh, kFabrics / std::to_string(HashText(material)) / "WavefrontProperties" / "Ns")));
    };
    const TagTree mesh = Load(path, MeshFormat::Unknown, Tree("Materials"));
    // Both libraries define x, and the later one wins; y is only in the first.
    EXPECT_EQ(property(mesh, "x"), "2.0");
    EXPECT_EQ(property(mesh, "y"), "1.0");
    // Libraries are read only when the options ask for Materials.
    EXPECT_EQ(Find(Load(path), kFabrics), nullptr);
    // With Errors{File} the missing library is no longer passed over.
    EXPECT_EQ(FailureOf<rt::diag::IoError>(
                  [&] { Load(path, MeshFormat::Unknown, Tree("Materials, Errors{File}")); }),
              "file creation failed: No such file or directory");
}

TEST(MeshFile, SavesMaterialsBesideAnObjFile)
{
    const TemporaryFolder folder;
    TagTree mesh = MakeSquare();
    Assign(Merge(mesh, kMaterial), "Cloth");
    Save(folder / "shirt.obj", mesh);
    // The library takes its name from the obj file, with the extension changed.
    EXPECT_NE(folder.Read("shirt.obj").find("mtllib shirt.mtl\nusemtl Cloth\n"), std::string::npos);
    EXPECT_EQ(folder.Read("shirt.mtl"), "newmtl Cloth\nillum 0\nKd 1.0 1.0 1.0\n");

    // The library of a.mtl would be a.mtl again, so the mesh would be lost.
    EXPECT_EQ(
        FailureOf<rt::diag::ArgumentError>([&] { Save(folder / "a.mtl", mesh, MeshFormat::Wavefront); }),
        "mesh file would be replaced by its material library");
    // A mesh that names its own library is taken to have its materials there, so no other is
    // written.
    Assign(Merge(mesh, kMaterialLibrary), "own.mtl");
    Save(folder / "plain.obj", mesh);
    EXPECT_FALSE(exists(folder / "plain.mtl"));
}

TEST(MeshFile, ALoadedObjFileKeepsItsMaterials)
{
    const TemporaryFolder folder;
    const std::string red = "newmtl red\nKd 1.0 0.0 0.0\nmap_Kd red.png\n";
    folder.Write("a.mtl", red);
    folder.Write("b.mtl", "newmtl blue\nKd 0.0 0.0 1.0\n");
    // A seam, so that the components have vertices of their own.
    const std::string faces = "v 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0\nvt 1\nvt 2\nvt 3\n"
                              "usemtl red\nf 1/1 2/2 3/3\nusemtl blue\nf 1/4 2/2 3/3\n";

    // With the first library alone, blue is used but defined nowhere; that gap has to survive the
    // round trip as well.
    for (const std::string libraries : {"mtllib a.mtl\n", "mtllib a.mtl\nmtllib b.mtl\n"})
    {
        const auto path = folder.Write("a.obj", libraries + faces);
        const TagTree options = Tree("Components, Materials");
        const TagTree mesh = Load(path, MeshFormat::Unknown, options);
        // Once over the file that it came from and once under a new name. In both cases the mesh
        // still knows its libraries, so a.mtl stays as it is and no c.mtl appears.
        for (const char* const name : {"a.obj", "c.obj"})
        {
            Save(folder / name, mesh);
            const TagTree again = Load(folder / name, MeshFormat::Unknown, options);
            EXPECT_EQ(Resolve(again, kFabrics), Resolve(mesh, kFabrics)) << folder.Read(name);
            EXPECT_EQ(Resolve(again, kMaterialLibrary), Resolve(mesh, kMaterialLibrary));
        }
        EXPECT_EQ(folder.Read("a.mtl"), red);
        EXPECT_FALSE(exists(folder / "c.mtl"));
    }

    // A mesh that doesn't know its library adds what that lacks. A material that was made for a texture goes
    // with it.
    Save(folder / "a.obj", Load(folder / "a.obj", MeshFormat::Unknown, Tree("Components")));
    // The new blue has default values: the mesh was loaded without materials, so the color in
    // b.mtl is unknown to it.
    const std::string both = red + "newmtl blue\nillum 0\nKd 1.0 1.0 1.0\n";
    EXPECT_EQ(folder.Read("a.mtl"), both);
    TagTree mesh = Load(folder / "a.obj", MeshFormat::Unknown, Tree("Components, Materials"));
    // This refers into the mesh, so an assignment in the loop changes what the next Save writes.
    TagTree& textures = Merge(Resolve(mesh, kComponents / "1"), kUvProperties);
    for (const char* const name : {"b.png", "c.png", "a.png", "a.png"})
    {
        textures = Tree("''{Sampler=map_Kd, Texture=" + std::string(name) + "}");
        Save(folder / "a.obj", mesh);
    }
    // A save drops the material that was made for the texture before. After b, c, a and a only the
    // one for a.png is left, and only once.
    EXPECT_EQ(folder.Read("a.mtl"),
              both + "newmtl blue_7217115081258000206\nillum 0\nKd 1.0 1.0 1.0\nmap_Kd a.png\n");
}

TEST(MeshFile, SavingAMeshKeepsTheMaterialsOfOthers)
{
    const TemporaryFolder folder;
    const std::string mine = "newmtl Cloth\nillum 0\nKd 1.0 1.0 1.0\n";
    const std::string generated = "newmtl Cloth_7217115081258000206\nillum 0\nKd 1.0 1.0 1.0\nmap_Kd a.png\n";

    // The library beside the obj file before and after a save. Foreign lines are kept with their
    // line ends, and a missing last line end is added before the new material. An indented Cloth
    // counts as defined, even with another color. Materials made for a texture that is no longer
    // used go away, wherever they are.
    const struct
    {
        std::string before;
        std::string after;
    } cases[] = {
        {"", mine},
        {"# shared\r\n\r\nnewmtl blue\r\nKd 0 0 1\r\n# no end",
         "# shared\r\n\r\nnewmtl blue\r\nKd 0 0 1\r\n# no end\n" + mine},
        {"newmtl blue\n  newmtl Cloth\nKd 1 0 0\nnewmtl red\n",
         "newmtl blue\n  newmtl Cloth\nKd 1 0 0\nnewmtl red\n"},
        {generated + "newmtl blue\n" + generated, "newmtl blue\n" + mine},
        // Names that only look as if they were made here, and a material that somebody has changed since.
        {"newmtl Cloth_2\nillum 0\nKd 1.0 1.0 1.0\nmap_Kd a.png\n",
         "newmtl Cloth_2\nillum 0\nKd 1.0 1.0 1.0\nmap_Kd a.png\n" + mine},
        {generated + "Ns 10\n", generated + "Ns 10\n" + mine},
    };

    TagTree mesh = MakeSquare();
    Assign(Merge(mesh, kMaterial), "Cloth");
    for (const auto& [before, after] : cases)
    {
        folder.Write("a.mtl", before);
        // The second save has to recognize the first one's material and change nothing.
        for (int time = 0; time < 2; ++time)
        {
            Save(folder / "a.obj", mesh);
            EXPECT_EQ(folder.Read("a.mtl"), after);
        }
    }

    // The length is given because the text contains zeros, at which a plain literal would end.
    const std::string wide("n\0e\0w\0", 6); // 16-bit characters, which nothing can be added to
    folder.Write("a.mtl", wide);
    EXPECT_THROW(Save(folder / "a.obj", mesh), rt::diag::ParseError);
    EXPECT_EQ(folder.Read("a.mtl"), wide);
}

TEST(MeshFile, ErrorsNameTheFile)
{
    const TemporaryFolder folder;
    folder.Write("a.mtl", "newmtl a\nKd 1 1 1 # white\n");
    // Gives an empty path when nothing is thrown or the error names no file, so both fail the
    // comparison.
    const auto pathOfError = [](auto action) -> boost::filesystem::path
    {
        try
        {
            action();
        }
        catch (const boost::exception& error)
        {
            if (const auto* const path = boost::get_error_info<rt::bits::fs::PathInfo>(error))
                return path->filename();
        }
        return {};
    };
    const auto bad = folder.Write("bad.obj", "v 1 2 3 4 5\n");
    EXPECT_EQ(pathOfError([&] { Load(bad); }), "bad.obj");
    const auto path = folder.Write("a.obj", "mtllib a.mtl\n");
    // The fault is in the library, so the error must name that and not the obj file that was asked
    // for.
    EXPECT_EQ(pathOfError([&] { Load(path, MeshFormat::Unknown, Tree("Materials")); }), "a.mtl");
    // The tree has no positions or triangles, so the save fails and must not leave a file behind.
    EXPECT_EQ(pathOfError([&] { Save(folder / "no_mesh.obj", Tree("a=1")); }), "no_mesh.obj");
    EXPECT_FALSE(exists(folder / "no_mesh.obj"));
}

TEST(MeshFile, LoadsAsManyGroupsAsItSaved)
{
    const TemporaryFolder folder;
    std::string text = "v 0 0 0\n";
    // Each group becomes a component. A limit in the reader that the writer doesn't share would
    // show up in the comparison.
    for (int group = 0; group < 3000; ++group)
        text += "g " + std::to_string(group) + "\nf 1 1 1\n";
    const TagTree mesh = Load(folder.Write("a.obj", text), MeshFormat::Unknown, Tree("Components"));
    Save(folder / "a.tbn", mesh);
    EXPECT_EQ(Load(folder / "a.tbn"), mesh);
}

TEST(MeshFile, AFailedSaveKeepsWhatWasThere)
{
    const TemporaryFolder folder;
    TagTree mesh = MakeSquare();
    Assign(Merge(mesh, kMaterial), "Cloth");
    folder.Write("a.obj", "old");
    folder.Write("a.mtl", "old");
    folder.Write("a.ply", "old");
    {
        // Writing fails only within this block; the saves after it have to fail because of the
        // mesh.
        const testing::FullDisk fullDisk(20);
        EXPECT_THROW(Save(folder / "a.obj", mesh), rt::diag::IoError);
        EXPECT_THROW(Save(folder / "a.ply", mesh), rt::diag::IoError);
    }
    // The mesh has four vertices, so 9 leads nowhere.
    Fetch(mesh, kTriangles)[0].x = 9;
    EXPECT_THROW(Save(folder / "a.obj", mesh), rt::diag::LookupError);
    EXPECT_THROW(Save(folder / "a.ply", mesh), rt::diag::LookupError);
    // The library counts too: it must not be replaced when the obj file that goes with it can't be
    // written.
    for (const char* const name : {"a.obj", "a.mtl", "a.ply"})
        EXPECT_EQ(folder.Read(name), "old") << name;
}

TEST(MeshFile, OtherProgramsReadWhatIsSaved)
{
    const TemporaryFolder folder;
    TagTree mesh = MakeSquare();
    Assign(Merge(mesh, kMaterial), "Cloth");
    MergeAssign(mesh, kNormals, {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}});
    MergeAssign(mesh, kColors, {{255, 0, 0, 255}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}});
    for (const char* const name : {"a.obj", "a.ply"})
    {
        Save(folder / name, mesh);
        EXPECT_EQ(Inspect(folder / name), "Vertices4Faces2") << name;
    }

    // With components only these are written: 4 + 3 vertices and 2 + 1 faces. The mesh's own
    // square would make it 11 and 5.
    Merge(mesh, kComponents).Append("", MakeSquare());
    Merge(mesh, kComponents).Append("", MakeMesh({{5, 0, 0}, {6, 0, 0}, {5, 1, 0}}, {{0, 1, 2}}));
    Save(folder / "components.obj", mesh);
    EXPECT_EQ(Inspect(folder / "components.obj"), "Vertices7Faces3");
}

TEST(Stanford, WritesWhatEachVertexHas)
{
    // Gives the text that the writer makes of a mesh, without a file.
    const auto saved = [](const TagTree& mesh)
    { return Written([&](ByteSink& sink) { SaveStanford(sink, mesh); }); };
    TagTree mesh = MakeMesh({{0, 0, 0.5}, {1, 0, 0}}, {{0, 1, 0}});
    // A row of a face starts with its number of corners, 3. Normals and colors appear neither in
    // the header nor in the rows when the mesh has none.
    EXPECT_EQ(saved(mesh), "ply\nformat ascii 1.0\nelement vertex 2\n"
                           "property float x\nproperty float y\nproperty float z\n"
                           "element face 1\nproperty list uchar int vertex_indices\nend_header\n"
                           "0.0 0.0 0.5\n1.0 0.0 0.0\n3 0 1 0\n");

    MergeAssign(mesh, kNormals, {{0, 0, 1}, {0, 1, 0}});
    MergeAssign(mesh, kColors, {{255, 0, 1, 128}, {0, 0, 0, 0}});
    EXPECT_EQ(saved(mesh),
              "ply\nformat ascii 1.0\nelement vertex 2\n"
              "property float x\nproperty float y\nproperty float z\n"
              "property float nx\nproperty float ny\nproperty float nz\n"
              "property uchar red\nproperty uchar green\nproperty uchar blue\nproperty uchar alpha\n"
              "element face 1\nproperty list uchar int vertex_indices\nend_header\n"
              "0.0 0.0 0.5 0.0 0.0 1.0 255 0 1 128\n1.0 0.0 0.0 0.0 1.0 0.0 0 0 0 0\n3 0 1 0\n");

    // One color for two vertices is as good as none: the stream is left out without an error, and
    // the result equals that of the plain mesh. Missing positions, however, are an error.
    Fetch(mesh, kColors).Resize(1);
    Erase(mesh, kNormals);
    EXPECT_EQ(saved(mesh), saved(MakeMesh({{0, 0, 0.5}, {1, 0, 0}}, {{0, 1, 0}})));
    EXPECT_EQ(FailureOf<rt::bits::ttree::NavigationError>([&] { saved(TagTree()); }),
              "path resolution failed: Streams.Vertices.Positions");
}

} // namespace orvan::numeric::geometry
