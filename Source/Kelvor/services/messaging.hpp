#pragma once

#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/world/frame.hpp"

/// Lets messages through: in each frame it has the router deliver them and completes input and output.
///
/// It goes on until it is released, or until the router or the proactor is stopped or missing.
class UKelvorMessagingService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk);
    void Release() override;

private:
    bool Pump();

    FTSTicker::FDelegateHandle ticker_;
};
