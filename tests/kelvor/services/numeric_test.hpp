#pragma once

#include "Source/Kelvor/services/numeric.hpp"
#include "tests/kelvor/system/project.hpp"

#include <gtest/gtest.h>

namespace orvan::testing
{

/// A project with a numeric service, both driven by calls by name as scripts make them.
class NumericTest : public ::testing::Test
{
protected:
    NumericTest()
    {
        EXPECT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
        CallFunction(service, "Setup", result, project.tarsk.Get());
    }

    ~NumericTest() override { EXPECT_EQ(project.messages, ""); }

    TArray<UKelvorNumericGeometry*> Yield(const TagTree& mesh)
    {
        TArray<UKelvorNumericGeometry*> geometries;
        CallFunction(service, "Yield", result, geometries, kelvor::MakeDocument(*project.tarsk, mesh));
        return geometries;
    }

    Project project;
    UKelvorNumericService* const service = NewObject<UKelvorNumericService>();
    EKelvorResult result{};
};

} // namespace orvan::testing
