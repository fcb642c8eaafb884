#include "Source/Kelvor/services/messaging.hpp"

#include "engine/object/declare.hpp"
#include "runtime/model/communication/router.hpp"
#include "runtime/model/execution/proactor.hpp"

using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::rt::comm::Router;
using orvan::rt::exec::PollMode;
using orvan::rt::exec::PollStatus;
using orvan::rt::exec::Proactor;

namespace
{

/// Polls a component, and answers whether to do so again. What a handler throws is no reason to stop.
template <typename Component, typename Poll>
bool PollComponent(const UKelvorTarskBase& service, Poll poll)
{
    Component* component = nullptr;
    const PollStatus status = Try(
        &service,
        [&]
        {
            component = &Fetch<Component>(service.GetObjectTree());
            return poll(*component);
        },
        PollStatus::Idle);
    return component && status != PollStatus::Stopped;
}

} // namespace

const UClass& UKelvorMessagingService::StaticClass()
{
    static const UClass type =
        declare::Class<UKelvorMessagingService, UKelvorTarskBase>(
            {"/Script/Kelvor", "services/messaging_040819"}, "KelvorMessagingService", "Kelvor|Messaging")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Function("Setup", &UKelvorMessagingService::Setup, "result, tarsk");
    return type;
}

void UKelvorMessagingService::Setup(EKelvorResult& result, UKelvorTarsk* tarsk)
{
    TrySetup(result, this, tarsk,
             [&]
             {
                 // The loop would stop for good as soon as it has nothing to wait for.
                 if (auto* const proactor = TryFetch<Proactor>(GetObjectTree()))
                     proactor->Schedule(std::chrono::nanoseconds::max(), [] {});
                 ticker_ = FTSTicker::GetCoreTicker().AddTicker(TWeakObjectPtr<UKelvorMessagingService>(this),
                                                                [this](float) { return Pump(); });
             });
}

bool UKelvorMessagingService::Pump()
{
    const auto dispatch = [](Router& router) { return router.Dispatch(); };
    const auto poll = [](Proactor& proactor) { return proactor.Poll(PollMode::NonBlocking); };
    // A message handler may have released the framework with all its components.
    return PollComponent<Router>(*this, dispatch) && IsValid() && PollComponent<Proactor>(*this, poll);
}

void UKelvorMessagingService::Release()
{
    FTSTicker::RemoveTicker(ticker_);
    UKelvorTarskBase::Release();
}
