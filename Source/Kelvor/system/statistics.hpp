/*
 * Defines the module's figures for the engine's statistics as inline variables, so that whatever
 * includes them shares one set: times in cycles, but for SubSteps, which is a count.
 */
#pragma once

#include "engine/core/statistics.hpp"

// What the module measures in each frame.

inline constexpr FStatGroup STATGROUP_Kelvor = {"Kelvor", "STATCAT_Advanced"};

// The group is a constant expression and so is ready before these objects are constructed.
inline FStat STAT_Kelvor_Animate(STATGROUP_Kelvor, "Animate", EStatKind::Cycles);
inline FStat STAT_Kelvor_Resnap(STATGROUP_Kelvor, "Resnap", EStatKind::Cycles);
inline FStat STAT_Kelvor_Yield(STATGROUP_Kelvor, "Yield", EStatKind::Cycles);
// Takes a number of steps, not a duration.
inline FStat STAT_Kelvor_SubSteps(STATGROUP_Kelvor, "SubSteps", EStatKind::Counter);
inline FStat STAT_Kelvor_Rendezvous(STATGROUP_Kelvor, "Rendezvous", EStatKind::Cycles);
inline FStat STAT_Kelvor_Roundtrip(STATGROUP_Kelvor, "Roundtrip", EStatKind::Cycles);

// Of the physics process, as it reports them.
inline FStat STAT_Kelvor_Advance(STATGROUP_Kelvor, "Advance", EStatKind::Cycles);
inline FStat STAT_Kelvor_Simulate(STATGROUP_Kelvor, "Simulate", EStatKind::Cycles);
inline FStat STAT_Kelvor_Solver(STATGROUP_Kelvor, "Solver", EStatKind::Cycles);
inline FStat STAT_Kelvor_Cd(STATGROUP_Kelvor, "CD", EStatKind::Cycles);
inline FStat STAT_Kelvor_Cr(STATGROUP_Kelvor, "CR", EStatKind::Cycles);
inline FStat STAT_Kelvor_Other(STATGROUP_Kelvor, "Other", EStatKind::Cycles);
