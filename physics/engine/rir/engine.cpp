#include "physics/engine/rir/engine.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/common/parameters.hpp"
#include "physics/common/speeds.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/rir/body.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <chrono>

namespace orvan::physics
{

namespace log = rt::diag::log;

namespace
{

class RirSceneImpl : public Scene
{
public:
    RirSceneImpl(const ObjectTree& objects, std::unique_ptr<RirKernel> kernel, TagTree graph)
        : objects_(objects),
          configuration_(Fetch<TagTree>(objects)),
          kernel_(std::move(kernel)),
          simulator_(kernel_->GetSimulator()),
          logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Physics.RirScene"))
    {
        BuildGraph(graph);
        InitializeMaterials();
        RestoreShapes();
        kernel_->Prepare();
        Configure();
        log::Write(logger_, log::Severity::Info, "Scene setup.");
    }

    std::any GetNative() override { return kernel_.get(); }

    void Advance(unsigned steps, const TagTree* parameters) override
    {
        const TagTree former = parameters ? GetPresent(*parameters) : TagTree();
        if (parameters)
            SetParameters(*parameters);
        durations_ = {};
        for (unsigned step = 0; step < steps; ++step)
        {
            kernel_->Simulate();
            ++steps_;
            Durations last = {};
            kernel_->Check(simulator_.QV_GetPerfomanceCounters(last.solver, last.cd, last.cr, last.other),
                           "QV_GetPerfomanceCounters");
            durations_.solver += last.solver;
            durations_.cd += last.cd;
            durations_.cr += last.cr;
            durations_.other += last.other;
        }
        if (parameters)
            SetParameters(former);
        Advanced();
    }

    unsigned GetSteps() override { return steps_; }

    void SetParameters(const TagTree& parameters) override
    {
        kernel_->SetParameters(&parameters);
        Combine(parameters_, parameters, Combiner::ReplaceChildren);
        DumpAt("ParametersSetup");
    }

    TagTree GetParameters(const TagTree& request) override { return kernel_->GetParameters(request); }

    const ObjectTree* GetBodies() override { return &graph_; }

    Body* CastRay(const Ray& ray, unsigned& particle, std::optional<unsigned> group, unsigned token) override
    {
        const std::optional<Hit> hit =
            group || IsTooLargeForFaces() ? FindParticle(ray, group) : FindFace(ray);
        if (!hit)
        {
            RayMissed(token);
            return nullptr;
        }
        Body* const body = hit->body;
        particle = hit->particle;
        RayHit(*body, hit->particle, token);
        return body;
    }

    TagTree Statistics(const TagTree& request) override;

    void Dump(const const_string& name, const std::optional<const_string>& alias, const TagTree*& filter,
              const boost::filesystem::path*& directory) override
    {
        if (!filter)
            filter = Find(configuration_, Dotted("Physics.Rir.Logging.Filter") / alias.value_or(name));
        if (!filter)
            return;
        const boost::filesystem::path* chosen = directory;
        kernel_->Dump(const_string::Copy(rt::bits::str::CoerceFmt("engine-{}", name)), filter, chosen);
    }

private:
    struct Hit
    {
        RirPolyhedralBodyImpl* body;
        /// Of the body.
        unsigned particle;
    };

    /// In microseconds, summed over the steps of an advance.
    struct Durations
    {
        unsigned solver;
        unsigned cd;
        unsigned cr;
        unsigned other;
    };

    TagTree GetPresent(const TagTree& request) const;
    void BuildGraph(TagTree& shapes);
    void AddBody(std::unique_ptr<RirPolyhedralBodyImpl> body);
    void InitializeMaterials();
    void RestoreShapes();
    void Configure();
    bool IsTooLargeForFaces() const;
    std::optional<Hit> FindFace(const Ray& ray) const;
    std::optional<Hit> FindParticle(const Ray& ray, std::optional<unsigned> group) const;
    float MeanTopSpeed(std::span<const Vector3> velocities) const;

    void DumpAt(const char* stage)
    {
        const TagTree* filter = nullptr;
        const boost::filesystem::path* directory = nullptr;
        Dump(const_string::View(stage), std::nullopt, filter, directory);
    }

    const ObjectTree& objects_;
    const TagTree& configuration_;
    const std::unique_ptr<RirKernel> kernel_;
    rir::ClothSimLibInterface& simulator_;
    const std::unique_ptr<log::Logger> logger_;
    /// Each is the material of its position.
    std::vector<std::unique_ptr<RirPolyhedralBodyImpl>> bodies_;
    ObjectTree graph_;
    /// Those in force, of which the kernel tells only some. The configured ones are above them.
    TagTree parameters_ = MakeDefaultParameters();
    /// With those that were left out because everything was at rest.
    unsigned steps_ = 0;
    Durations durations_ = {};
};

/// The values that those have now which others are to replace for some time.
TagTree RirSceneImpl::GetPresent(const TagTree& request) const
{
    TagTree present = kernel_->GetParameters(request);
    for (const auto& [tag, value] : parameters_)
    {
        if (Find(request, tag))
            Merge(present, tag, value, Combiner::ReplaceRoot);
    }
    return present;
}

void RirSceneImpl::BuildGraph(TagTree& shapes)
{
    struct Node
    {
        TagTree* shape;
        ObjectTree* place;
    };

    std::vector<Node> next{{&shapes, &graph_}};
    while (!next.empty())
    {
        const auto [shape, place] = next.back();
        next.pop_back();
        const bool isBody =
            Find(*shape, "Chunk") || (!shape->payload.empty() && Find(*shape, numeric::geometry::kPositions));
        if (isBody)
        {
            auto body = CreateRirBody(objects_, *kernel_, std::move(*shape));
            place->payload = static_cast<Body*>(body.get());
            AddBody(std::move(body));
            continue;
        }
        const auto first = static_cast<std::ptrdiff_t>(next.size());
        for (auto& [tag, child] : *shape)
            next.push_back({&child, &place->Append(tag).tree});
        std::reverse(next.begin() + first, next.end());
    }
}

/// The simulator wants rigid bodies first, then cloth, and then what never moves.
void RirSceneImpl::AddBody(std::unique_ptr<RirPolyhedralBodyImpl> body)
{
    const auto isRigid = [](const auto& other) { return dynamic_cast<RigidBody*>(other.get()) != nullptr; };
    const auto isCloth = [](const auto& other) { return dynamic_cast<ClothBody*>(other.get()) != nullptr; };
    auto place = bodies_.end();
    if (isRigid(body))
        place = bodies_.begin();
    else if (isCloth(body))
        place = std::ranges::find_if(bodies_,
                                     [&](const auto& other) { return !isRigid(other) && !isCloth(other); });
    bodies_.insert(place, std::move(body));
}

void RirSceneImpl::InitializeMaterials()
{
    const auto isRigid = [](const auto& body) { return dynamic_cast<RigidBody*>(body.get()) != nullptr; };
    if (std::ranges::count_if(bodies_, isRigid) != 1)
        ORVAN_RAISE(EngineError, "scene shall contain one rigid body");
    constexpr std::size_t kMostBodies = 4;
    if (bodies_.size() > kMostBodies)
        ORVAN_RAISE(EngineError, "too many bodies for simulation",
                    rt::diag::ValueInfo<std::uint64_t>(bodies_.size()));

    rir::MaterialsInfo info = {};
    kernel_->Check(simulator_.QV_ClearMaterialsInfo(info), "QV_ClearMaterialsInfo");
    for (const auto& body : bodies_)
        body->EstimateMemory(info);
    log::Write(logger_, log::Severity::Info,
               "Memory estimated (NumMaterials={}, NumParticles={}, NumFaces={}, NumSpringConnections={}, "
               "NumPleats={}, NumButtons={}, NumZippers={}, NumLayers={}).",
               info.materialsNum, info.particlesNum, info.facesNum, info.springConnectionsNum, info.pleatsNum,
               info.buttonsNum, info.zippersNum, info.layersNum);
    kernel_->Check(simulator_.QV_Initialize(info), "QV_Initialize");
    log::Write(logger_, log::Severity::Info, "Simulator initialized.");
}

void RirSceneImpl::RestoreShapes()
{
    unsigned bonesNum = 0;
    for (unsigned material = 0; const auto& body : bodies_)
    {
        body->Restore(material++);
        bonesNum += body->GetBonesNum();
    }
    log::Write(logger_, log::Severity::Info, "Shapes restored (ShapesNum={})", bodies_.size());
    if (bonesNum == 0)
        return;
    kernel_->Check(simulator_.QV_SetNumBones(bonesNum), "QV_SetNumBones");
    log::Write(logger_, log::Severity::Info, "Bones setup (BonesNum={})", bonesNum);
}

void RirSceneImpl::Configure()
{
    kernel_->SetupCollisions();
    kernel_->SetParameters(nullptr);
    DumpAt("Configure");
    if (FetchOr(configuration_, Dotted("Physics.Rir.Logging.EvaluateComplexity"), false))
        kernel_->EvaluateComplexity();
}

bool RirSceneImpl::IsTooLargeForFaces() const
{
    return kernel_->GetHardwareType() == RirKernel::kGpuSimulator &&
           (simulator_.GetVerticesNum() >= 16383 || simulator_.GetFacesNum() >= 32767);
}

std::optional<RirSceneImpl::Hit> RirSceneImpl::FindFace(const Ray& ray) const
{
    const unsigned face = simulator_.FindFace(4, ray.origin, ray.direction);
    if (face == rir::kNone)
        return std::nullopt;
    for (const auto& body : bodies_)
    {
        const auto [first, count] = body->GetFaces();
        if (face - first >= count)
            continue;
        const unsigned particle = simulator_.FindVertex(face, ray.origin, ray.direction);
        if (particle != rir::kNone)
            return Hit{body.get(), particle - body->GetVertices().first};
    }
    return std::nullopt;
}

/// Looks for particles that are next to the ray's line. Those of a character only count when there is no
/// other one.
std::optional<RirSceneImpl::Hit> RirSceneImpl::FindParticle(const Ray& ray,
                                                            std::optional<unsigned> group) const
{
    constexpr float kSquaredReach = 2.25f;
    const std::span<const Vector3> positions = kernel_->GetVerticesTotal();
    const float squaredLength = Dot(ray.direction, ray.direction);
    const float factor = squaredLength >= numeric::sda::kLeastSquaredLength ? 1 / squaredLength : 0;
    std::vector<Hit> hits;
    for (const auto& body : bodies_)
    {
        if (group && body->GetGroup() != *group)
            continue;
        const auto [first, count] = body->GetVertices();
        for (unsigned particle = 0; particle < count; ++particle)
        {
            const Vector3 way = positions[first + particle] - ray.origin;
            const Vector3 distance = way - ray.direction * (Dot(way, ray.direction) * factor);
            if (Dot(distance, distance) < kSquaredReach)
                hits.push_back({body.get(), particle});
        }
    }
    if (hits.size() > 1)
        std::erase_if(hits, [](const Hit& hit) { return dynamic_cast<GuidedBody*>(hit.body) != nullptr; });
    const auto nearest = std::ranges::min_element(hits, {},
                                                  [&](const Hit& hit)
                                                  {
                                                      const unsigned first = hit.body->GetVertices().first;
                                                      const Vector3 way =
                                                          positions[first + hit.particle] - ray.origin;
                                                      return Dot(way, way);
                                                  });
    return nearest == hits.end() ? std::nullopt : std::optional(*nearest);
}

TagTree RirSceneImpl::Statistics(const TagTree& request)
{
    TagTree result;
    const auto measure = [&](const char* name, const auto& get)
    {
        if (Find(request, name))
            MergeAssign(result, name, get());
    };
    const auto measureVector = [&](const char* name, auto get, const const_string& call)
    {
        if (!Find(request, name))
            return;
        Vector3 value = {};
        kernel_->Check((simulator_.*get)(value), call);
        result.Append(name, MakeVectorTree(value));
    };
    using Simulator = rir::ClothSimLibInterface;
    measure("ParticlesNum", [&] { return simulator_.GetVerticesNum(); });
    measure("Suspended", [&] { return kernel_->IsSuspended(); });
    measureVector("Position", &Simulator::QV_GetPositionWhole, "QV_GetPositionWhole");
    measureVector("LinearVelocity", &Simulator::QV_GetLinearVelocityWhole, "QV_GetLinearVelocityWhole");
    measure("ParticlesVelocity", [&] { return MeanTopSpeed(kernel_->GetVelocitiesTotal()); });
    measure("ParticlesVelocityOverLimit",
            [&] { return MeanTopSpeed(kernel_->GetVelocitiesOverLimitTotal()); });
    measure("Stitching", [] { return 0.0f; }); // seams are sewn from the start

    const std::pair<const char*, unsigned> durations[] = {{"SolverDuration", durations_.solver},
                                                          {"CdDuration", durations_.cd},
                                                          {"CrDuration", durations_.cr},
                                                          {"OtherDuration", durations_.other}};
    if (std::ranges::any_of(durations, [&](const auto& named) { return Find(request, named.first); }))
    {
        for (const auto& [name, duration] : durations)
            result.Append(name, rt::bits::ttree::MakeDurationTree(std::chrono::microseconds(duration)));
    }
    return result;
}

/// Of all but the rigid body, which is the first one, and what was put away.
float RirSceneImpl::MeanTopSpeed(std::span<const Vector3> velocities) const
{
    const std::span<const Vector3> positions = kernel_->GetVerticesTotal();
    const std::size_t first = simulator_.GetVertices(0).count;
    std::vector<float> speeds;
    for (std::size_t vertex = first; vertex < velocities.size(); ++vertex)
    {
        if (!solver::HasLeft(positions[vertex]))
            speeds.push_back(Length(velocities[vertex]));
    }
    const bool isAllAway = speeds.empty() && first < velocities.size();
    return isAllAway ? 0 : MeanOfGreatest(std::move(speeds));
}

class RirEngineImpl : public Engine
{
public:
    RirEngineImpl(const ObjectTree& objects, const TagTree& profile) : objects_(objects), profile_(profile) {}

    std::unique_ptr<Scene> CreateScene(TagTree graph) override
    {
        auto kernel = CreateRirKernel(objects_, "scene");
        kernel->SetupHardware(FindOr(profile_, "Hardware"));
        auto scene = std::make_unique<RirSceneImpl>(objects_, std::move(kernel), std::move(graph));
        SceneReady(*scene);
        return scene;
    }

    bool IsRemote() override { return false; }

private:
    const ObjectTree& objects_;
    const TagTree profile_;
};

} // namespace

std::unique_ptr<Engine> CreateRirEngine(const ObjectTree& objects, const TagTree& profile)
{
    return std::make_unique<RirEngineImpl>(objects, profile);
}

} // namespace orvan::physics
