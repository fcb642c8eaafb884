/*
 * Renders a path for error messages by joining its atoms with dots; dotted and query texts go in
 * as written, and a last tag b after a tag a reads a.b[-1].
 */
#include "runtime/bits/container/ttree/path.hpp"

namespace orvan::rt::bits::ttree
{

const_string Path::ToText() const
{
    std::string text;
    for (const PathAtom& atom : atoms_)
    {
        if (&atom != atoms_.data())
            text += '.';
        if (atom.kind == PathAtom::Kind::Ordinal)
            text += "*[" + std::to_string(atom.ordinal) + "]";
        else
            text += std::string_view(atom.text);
        if (atom.kind == PathAtom::Kind::LastTag)
            text += "[-1]";
    }
    return const_string::Copy(text);
}

} // namespace orvan::rt::bits::ttree
