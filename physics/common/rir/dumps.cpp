// What the simulator holds, for others and for diagnosis.

#include "physics/cloth_library/shape.hpp"
#include "physics/common/rir/kernel_impl.hpp"
#include "physics/common/rir/signature.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"
#include "runtime/model/data/document.hpp"

#include <boost/filesystem/path.hpp>

namespace orvan::physics
{

namespace
{

/// The most vertices that any vertex is connected to.
template <typename Select>
int CountRelations(std::span<const rir::Connection> connections, unsigned verticesNum, const Select& select)
{
    std::vector<std::pair<unsigned, unsigned>> pairs;
    for (const rir::Connection& connection : connections)
    {
        // Connections with an end beyond the vertices are left out, as they would index past the
        // counts below. The smaller vertex goes first, so that a connection from 5 to 2 equals one
        // from 2 to 5.
        if (select(connection) && std::max(connection.vertexA, connection.vertexB) < verticesNum)
            pairs.push_back(std::minmax(connection.vertexA, connection.vertexB));
    }
    // Equal pairs must be neighbours for unique to find them. Connections 0-1, 1-0 and 1-2 leave
    // two pairs, which give the counts 1, 2, 1 and the result 2.
    std::ranges::sort(pairs);
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    std::vector<int> counts(verticesNum);
    for (const auto& [first, second] : pairs)
    {
        ++counts[first];
        ++counts[second];
    }
    // Without vertices there is no largest element to read.
    return counts.empty() ? 0 : *std::ranges::max_element(counts);
}

void WriteFile(const boost::filesystem::path& path, std::span<const char> bytes)
{
    rt::bits::fs::FileWriter writer(path);
    writer.Write({bytes.data(), bytes.size()});
    writer.Commit();
}

} // namespace

TagTree RirKernelImpl::DumpMaterial(unsigned material, std::optional<std::span<const char>> key)
{
    // Changes are gathered in bodyData_ until they are committed. Without this the dump would lack
    // the latest ones.
    bodyData_.Commit();
    MaterialProperties record;
    Check(simulator_->QV_GetMaterialProperties(material, record), "QV_GetMaterialProperties");
    if (hardwareType_ == kGpuSimulator)
    {
        // Brings the processor's copy up to date, which the dump is made of.
        std::vector<Vector3> positions(simulator_->GetVerticesNum());
        Check(simulator_->QV_GetVerticesTotal(positions), "QV_GetVerticesTotal");
    }
    Array<char> chunk(simulator_->GetMaterialsDumpSize(material, 1));
    Check(simulator_->QV_DumpMaterials(material, 1, chunk), "QV_DumpMaterials");

    TagTree shape;
    Assign(shape, rir::CoerceShapeType(record.bodyType));
    if (key)
    {
        // Salting comes before signing, since the spare words lie within the signed bytes and the
        // signature would no longer match if they changed afterwards. Without a key the chunk gets
        // neither.
        rir::Salt(chunk);
        const std::span<const char> bytes(chunk);
        MergeAssign(shape, "Signature", rir::Sign(bytes.first(rir::GetSignedSize(bytes.size())), *key));
    }
    // Comes last because the chunk is moved away, and the span that is signed above points into
    // it.
    MergeAssign(shape, "Chunk", std::move(chunk));
    return shape;
}

void RirKernelImpl::DumpAt(const char* stage, const const_string& prefix)
{
    // A stage is dumped only if the configuration has a node for it, which then also selects the
    // kinds of dumps.
    const TagTree* filter = Find(configuration_, Dotted("Physics.Rir.Logging.Filter") / stage);
    const boost::filesystem::path* directory = nullptr;
    if (filter)
        Dump(const_string::Copy(rt::bits::str::CoerceFmt(prefix, name_)), filter, directory);
}

// Null for the filter or the directory means the configured default. Both are references to
// pointers, so the caller's pointers are set to the defaults too and can be passed on to further
// calls.
void RirKernelImpl::Dump(const const_string& prefix, const TagTree*& filter,
                         const boost::filesystem::path*& directory)
{
    const std::string name = rt::bits::str::CoerceFmt("physics-dump-step-{}-call-{}-{}",
                                                      simulator_->GetStepsNum(), dumpsNum_, prefix);
    if (!filter)
        filter = &FindOr(configuration_, Dotted("Physics.Rir.Logging.Filter.Default"));
    if (!directory)
        directory = &loggingDirectory_;
    if (Find(*filter, "DumpCpu"))
    {
        Array<char> dump(simulator_->GetDumpSize());
        Check(simulator_->QV_Dump(dump), "QV_Dump");
        WriteFile(*directory / (name + "-cpu.bin"), dump);
    }
    if (hardwareType_ == kGpuSimulator && Find(*filter, "DumpGpu"))
    {
        Array<char> dump(simulator_->GetGpuDumpSize());
        Check(simulator_->QV_DumpGPU(dump), "QV_DumpGPU");
        WriteFile(*directory / (name + "-gpu.bin"), dump);
    }
    // Counts calls rather than files, so it grows even if the filter selects nothing. It keeps the
    // names of several dumps within one step apart.
    ++dumpsNum_;
}

void RirKernelImpl::EvaluateComplexity()
{
    const std::span<const rir::Connection> connections = bodyData_.GetConnections();
    const auto count = [&](unsigned kind)
    {
        // Kind 0 selects all connections. Two vertices that are joined by both stretch and bending
        // count once there, so the first figure can be less than the sum of the other two.
        return CountRelations(connections, simulator_->GetVerticesNum(),
                              [&](const rir::Connection& connection)
                              { return kind == 0 || connection.kind == kind; });
    };
    log::Write(logger_, log::Severity::Info,
               "Surface complexity evaluated (VerticesRelations={}, VerticesStretchRelations={}, "
               "VerticesBendRelations={}).",
               count(0), count(rir::Connection::kStretch), count(rir::Connection::kBending));
}

} // namespace orvan::physics
