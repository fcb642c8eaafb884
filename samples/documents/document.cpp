// Shows what is in a document or a mesh file, or writes it in another form, which the new file's extension
// names:
//
//     document mesh0.tbn
//     document mesh0.tbn mesh0.yaml
//     document garment.obj garment.ply

#include "numeric/geometry/serialization/mesh_file.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"

#include <iostream>

namespace
{

using namespace orvan;
using namespace orvan::numeric::geometry;

bool IsMesh(const char* path)
{
    return MeshFormatFromExtension(path) != MeshFormat::Unknown;
}

/// Reads a file with all that is in it.
TagTree Read(const char* path)
{
    if (!IsMesh(path))
        return rt::SeekDocument(path);
    TagTree options;
    for (const char* const option : {"Components", "Materials"})
        Merge(options, option);
    return Load(path, MeshFormat::Unknown, options);
}

} // namespace

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 2 && argumentCount != 3)
    {
        std::cerr << "usage: document FILE [NEW-FILE]\n";
        return 2;
    }
    try
    {
        const TagTree tree = Read(arguments[1]);
        if (argumentCount == 2)
        {
            std::cout << ToText(tree) << '\n';
            if (!std::cout.flush())
                ORVAN_RAISE(rt::diag::IoError, "standard output failed");
        }
        else if (IsMesh(arguments[2]))
            Save(arguments[2], tree);
        else
            rt::SaveDocument(arguments[2], tree);
        return 0;
    }
    catch (...)
    {
        std::cerr << "document: " << rt::diag::SummarizeException() << '\n';
        return 1;
    }
}
