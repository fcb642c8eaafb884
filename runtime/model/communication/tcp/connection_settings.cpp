#include "runtime/model/communication/tcp/connection_settings.hpp"

#include "runtime/model/diagnostics/settings.hpp"

namespace orvan::rt::comm::tcp
{

ConnectionSettings ReadConnectionSettings(const TagTree& settings,
                                          const std::unique_ptr<diag::log::Logger>& logger)
{
    using namespace diag::log;
    ConnectionSettings read;
    read.name = Fetch<const_string>(settings);
    read.authority = bits::ttree::FetchOptional<const_string>(settings, "Authority");
    read.resourceName = bits::ttree::FetchOptional<const_string>(settings, "ResourceName");
    read.socket = ReadSocketOptions(FindOr(settings, "Socket"), logger);
    read.patience = FetchDurationOr(logger, settings, Tag("Handshake") / "Timeout", read.patience);
    const auto fetchTo = [&](std::uint32_t& option, const char* group, const char* name)
    { option = FetchOr(logger, settings, Tag(group) / name, option); };
    fetchTo(read.requestBuffer, "Handshake", "RequestBuffer");
    fetchTo(read.responseBuffer, "Handshake", "ResponseBuffer");
    fetchTo(read.packetizer.initialBuffer, "Packetizer", "InitialBuffer");
    fetchTo(read.packetizer.minimalBuffer, "Packetizer", "MinimalBuffer");
    fetchTo(read.packetizer.maximalBuffer, "Packetizer", "MaximalBuffer");
    return read;
}

} // namespace orvan::rt::comm::tcp
