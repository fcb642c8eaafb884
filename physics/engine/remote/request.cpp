/*
 * Rewrites requests in place, removing along with a path the parents it would leave empty.
 */
#include "physics/engine/remote/request.hpp"

namespace orvan::physics
{

void EraseRequest(TagTree& request, const rt::bits::ttree::Path& path)
{
    TagTree* node = &request;
    // The highest node that has nothing but the path below it.
    TagTree* parent = nullptr;
    TagTree::Tagged* erased = nullptr;
    for (const auto& atom : path.Atoms())
    {
        TagTree::Tagged* const child = node->FindUnique(atom.text);
        if (!child)
            return;
        // Take the path A/B/C. If A, B and C are single children but D stands beside A, A goes
        // whole; if B also held X, only C would go.
        if (!parent || node->Size() > 1)
        {
            parent = node;
            erased = child;
        }
        node = &child->tree;
    }
    parent->Erase(*erased);
}

void ReplaceRequest(TagTree& request, const rt::bits::ttree::Path& path,
                    const rt::bits::ttree::Path& replacement,
                    rt::bits::ttree::MergeSource<Array<char>> source)
{
    if (!Find(request, path))
        return;
    // Merged first, so a source that raises leaves the old path in place.
    Merge(request, replacement, std::move(source));
    EraseRequest(request, path);
}

} // namespace orvan::physics
