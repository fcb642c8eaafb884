// What is simulated in this process, against what the physics process makes of the same.

#include "tests/physics/simulator/module.hpp"

namespace orvan::physics
{

namespace
{

float GreatestDistance(std::span<const Vector3> left, std::span<const Vector3> right)
{
    EXPECT_EQ(left.size(), right.size());
    float greatest = 0;
    for (std::size_t vertex = 0; vertex < std::min(left.size(), right.size()); ++vertex)
        greatest = std::max(greatest, Length(left[vertex] - right[vertex]));
    return greatest;
}

class RirSceneTest : public ::testing::Test
{
protected:
    RirSceneTest()
    {
        remote_.Host();
        local_.Simulate();
    }

    testing::LogCapture log_{rt::diag::log::Severity::Info};
    Module remote_{log_};
    Module local_{log_};
};

} // namespace

TEST_F(RirSceneTest, DrapesAsTheOtherEngineDoes)
{
    for (Module* const module : {&remote_, &local_})
    {
        module->Start(SheetOverBox());
        module->Advance(100);
    }
    EXPECT_LT(GreatestDistance(PositionsOf(remote_.Get<ClothBody>("Garments.7")),
                               PositionsOf(local_.Get<ClothBody>("Garments.7"))),
              1e-3f);
}

} // namespace orvan::physics
