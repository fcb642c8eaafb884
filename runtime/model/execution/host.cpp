#include "runtime/model/execution/host.hpp"

#include "runtime/bits/os/child_group.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <boost/filesystem/operations.hpp>

namespace orvan::rt::exec
{

namespace
{

bits::os::Command FetchCommand(const TagTree& peer)
{
    // The child is in another folder when its program is looked up.
    const boost::filesystem::path program =
        boost::filesystem::absolute(bits::fs::CoercePath(Text(Resolve(peer, "Exe"))));
    diag::log::Ignore(peer, {"Hidden"}); // There are no windows to hide.
    bits::os::Command command{program.string(), {}, program.parent_path()};
    for (const auto& argument : FindOr(peer, "Args"))
        command.arguments.push_back(bits::os::CoerceArgument(Text(argument.tree)));
    if (const TagTree* const folder = Find(peer, "Cwd"))
        command.folder = bits::fs::CoercePath(Text(*folder));
    return command;
}

class HostControllerImpl : public HostController
{
public:
    explicit HostControllerImpl(const TagTree& configuration)
    {
        for (const auto& peer : FindOr(configuration, "Peers"))
            children_.Start(FetchCommand(peer.tree));
    }

private:
    bits::os::ChildGroup children_;
};

} // namespace

std::unique_ptr<HostController> CreateHostController(const TagTree& configuration)
{
    return std::make_unique<HostControllerImpl>(configuration);
}

} // namespace orvan::rt::exec
