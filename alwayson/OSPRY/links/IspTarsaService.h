#pragma once
// The link between the camera's dot projector and the proximity service. It has a run loop of its
// own, since the camera waits only milliseconds for an answer.

#include "alwayson/OSPRY/links/GaldrinService.h"

class IspTarsaService final : public GaldrinService {
  public:
    /// The report in which other services get the camera's messages.
    static constexpr std::uint16_t projector_report = 0xe7;
    /// What the proximity service gets, with its command 32.
    struct [[gnu::packed]] Subscription {
        sQuentiState::Type kind;
        OSPRYServiceRecord* subscriber;
        bool enable;
    };

    OSPRYResult init(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult dispatch(const OSPRYCommand& command) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    OSPRYResult handleMessage(std::uint32_t kind, OSPRYBytes data, const void* sender,
                              const OSPRYReplyHandler* reply) override;
    void notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                const void* sender) override;

    /// There from `init` on.
    RunLoop* runLoop = nullptr;

  private:
    void packetReceived(const OSPRYReportHeader& header, OSPRYBytes payload) override;
    OSPRYResult subscribe(sQuentiState::Type kind, bool on, OSPRYRequest& request);

    OSPRYServiceRecord *proximity_ = nullptr, *control_ = nullptr;
    bool dumps_ = false;
    std::byte last_payload_[32] = {};
    std::size_t last_length_ = 0;
    alignas(16) std::byte stack_[4096];
};
