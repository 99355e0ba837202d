#pragma once
// The services "devmotion", "devmotion6" and "devmotion10": attitude, rotation rate and the user's
// acceleration, 200 times a second for ping-pong clients and at its own interval for the host.

#include "alwayson/motion/device_motion/VQOspryDMProvider.h"

class VQOspryDMService final : public OSPRYService, private VQOspryDMProviderClient {
  public:
    /// Also the service's usage.
    enum Index : std::uint8_t { with_compass = 4, without_compass = 5, with_course = 8 };

    VQOspryDMService(Index index, VQOspryDMProvider& provider)
        : VQOspryDMProviderClient(index != without_compass, index == with_course), fIndex(index),
          fProvider(provider) {}

    void start(RunLoop* loop) override;
    OSPRYResult openClient(OSPRYServiceClient* client) override;
    OSPRYResult closeClient(OSPRYServiceClient* client) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    void powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) override;

  private:
    static constexpr std::uint32_t base_interval = 5000;

    void publishSample(OSPRYBytes sample, std::uint64_t time) override;
    void applyConfiguration();
    void idleTimerFired();
    OSPRYResult answerStatus(OSPRYRequest& request) const;

    const Index fIndex;
    VQOspryDMProvider& fProvider; ///< whose lock guards all that follows
    bool fReady = false, fAlwaysOn = false, fPushEnabled = true;
    std::uint32_t fReportInterval = 0, fDivider = 1, fDecimationCount = 0;
    std::array<OSPRYServiceClient*, 16> fFastPathClients{};
    std::uint8_t fFastPathCount = 0;
    /// Keeps the filter for a while after the last user, who may well come back.
    TimerRunLoopEventSource fIdleTimer;
};
