/*
 * Checks how property trees change material records and how a record is limited before the solver
 * gets it.
 */
#include "physics/common/material_properties.hpp"

#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::physics
{

TEST(MaterialProperties, TakeOnlyNumbers)
{
    MaterialProperties materials[3];
    // Only 2 and 0 name a record, so record 1 keeps its default thickness.
    const int vertices[] = {2, -1, 0, 3};
    ChangeMaterials(materials, vertices,
                    Tree("Thickness=0.5, Damping='1 ', StretchConnection{Stiffness=1.5}, "
                         "BendingConnection{Stiffness=nan}, Snapping{Height=3}"));
    EXPECT_EQ(materials[0].thickness, 0.5f);
    EXPECT_EQ(materials[1].thickness, 0.1f);
    // The trailing space makes '1 ' no number, so the default damping stays.
    EXPECT_EQ(materials[2].damping, 0.03f);
    EXPECT_EQ(materials[2].stretchStiffness, 1);
    EXPECT_EQ(materials[2].bendingStiffness, 0);
    EXPECT_EQ(materials[2].snappingHeight, 3);
}

TEST(MaterialProperties, GiveTheSolverNumbersThatItCanDivideBy)
{
    // 1e-40 is below the smallest normal float and becomes 0.
    EXPECT_EQ(MakeSolverMaterial({.inverseMass = 1e-40f}).inverseMass, 0);
    EXPECT_EQ(MakeSolverMaterial({.inverseMass = 1e30f}).inverseMass, 1e6f);
    EXPECT_EQ(MakeSolverMaterial({}).inverseMass, 1);
}

} // namespace orvan::physics
