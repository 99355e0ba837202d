/*
 * Holds the context derived from the activity beside the overrides and the values sent last, so
 * that a sender can tell a change from a repeat. Call start once the services exist, as it looks
 * them up by name.
 */
#pragma once
// Tells the modem how the device moves, by two lines and by notices, and hears its speed.

#include "alwayson/motion/core/VQOspryServiceInterface.h"
#include "alwayson/motion/core/VQServiceModule.h"

class VQBasebandLines {
  public:
    // The numbers go out in notices and come in through overrideGpio, so their order is part of
    // the protocol.
    enum Context : std::uint8_t { still, unknown, on_foot, in_vehicle, semi_stationary };
    static Context contextOf(const VQActivityState& state);

    VQBasebandLines(OSPRYService& owner, VQModuleHost& service)
        : fOwner(owner), fService(service) {}
    void start(RunLoop* loop);

    // On any thread.
    void overrideGpio(const vq::OverrideGpio& wanted);
    OSPRYResult recvBBUartConfig(std::uint16_t config, const OSPRYReplyHandler& reply);

  private:
    void activityChanged();
    void speedReported(const OSPRYReport& report);
    void setBasebandGpioMotion(std::uint64_t time, bool forced);
    void sendLineValue(bool forced);
    void notify(std::uint8_t code, std::optional<std::uint8_t> value, std::uint64_t time);

    OSPRYService& fOwner;
    VQModuleHost& fService;
    OSPRYServiceRecord* fTrovikService = nullptr;
    VQEventClient<VQActivityState> fState{VQ_channels.activityState};

    kor_lock fLock{};
    std::uint16_t fBasebandConfig = 0;
    Context fMotionContext = unknown, fSentMotionContext = unknown;
    // While empty, the activity's context applies; an empty line override means 0.
    std::optional<Context> fOverrideValue;
    std::optional<std::uint8_t> fLineOverrideValue;
    std::uint8_t fSentLineValue = 0;
};
