#pragma once

#include "engine/world/world.hpp"

/// A base for scripts' objects that live in a world, whose functions then need no other object to find it.
class UKelvorAttachedObject : public UObject
{
public:
    static const UClass& StaticClass();

    void Setup(UObject* worldContextObject);

    /// Null before Setup.
    UWorld* GetWorld() const override { return world_; }

private:
    UWorld* world_ = nullptr;
};

/// A base for scripts' objects without a world: their functions are given an object that has one.
class UKelvorDetachedObject : public UObject
{
public:
    static const UClass& StaticClass();
};
