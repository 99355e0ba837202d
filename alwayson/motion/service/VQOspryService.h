#pragma once
// The service "vqa": the host's door to the motion modules. It owns their thread, queues the host's
// commands for them, and makes reports of their results.

#include "alwayson/motion/core/VQServiceModule.h"
#include "alwayson/motion/service/VQBasebandLines.h"
#include "alwayson/motion/service/VQReporter.h"

class VQOspryService final : public OSPRYService, public VQModuleHost {
  public:
    static constexpr std::size_t stack_size = 12288;
    static constexpr std::uint32_t priority = 11;
    /// The message whose pointer and length are both the device's new orientation.
    static constexpr std::uint32_t orientation_notice = 2;

    OSPRYResult init(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    OSPRYResult handleMessage(std::uint32_t kind, OSPRYBytes data, const void* sender,
                              const OSPRYReplyHandler* reply) override;
    void handleNotification(std::uint64_t code, OSPRYBytes data, const void* sender) override;
    void powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) override;

    bool isHostAwake() const override { return fHostPowerState == HostState::awake; }
    void wakeAP(WakeReason reason) override;
    void sendEvent(OSPRYBytes report) override;

  private:
    enum class HostState { asleep, being_woken, awake };

    void accelReported(const OSPRYReport& report);
    void accelDemandChanged();
    void drainLog();

    // On the motion thread.
    void processCommands();
    void handle(const VQCommand& command);
    void setAlarm(const vq::SetAlarm& alarm);
    void configure(const vq::Configure& wanted);

    kor_lock fPowerLock{};
    HostState fHostPowerState = HostState::awake;
    bool fReady = false;
    RunLoop* fMotionRunLoop = nullptr;

    VQOspryServiceInterface fAccelService, fGyroService;
    VQEventSubscriber fAccelDemand;
    VQCameraWish fCamera;

    kor_lock fCommandLock{};
    VQRing<VQCommand, 6> fCommandQueue;
    RunLoopEventSource fCommandSource, fLogSource;

    VQReporter fReporter{*this};
    VQBasebandLines fBaseband{*this, *this};
};
