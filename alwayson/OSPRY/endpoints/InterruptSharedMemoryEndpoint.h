#pragma once
// An endpoint of the camera's firmware. Its service brings the rings' memory, the interrupt with
// which the camera rings, and the way to ring back.

#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"

class InterruptSharedMemoryEndpoint final : public SharedMemoryEndpoint {
  public:
    struct Doorbell {
        void (*ring)(void* context, std::uint32_t argument) = nullptr;
        void* context = nullptr;
        std::uint32_t argument = 0;
    };

    explicit InterruptSharedMemoryEndpoint(const char* title)
        : SharedMemoryEndpoint(title, 2, interrupt_driven, channel_, nullptr) {}

    /// Either may be empty, not both. OSPRY_ERR_BAD_ARGUMENT when one is too small for a ring.
    OSPRYResult setRings(std::span<std::byte> reports, std::span<std::byte> commands);
    void resetRings();
    void initInterrupt(std::uint32_t line, const Doorbell& doorbell);
    bool isReady() const { return (report_ring_.exists() || command_ring_.exists()) && line_; }

    /// Stops the firmware unless the endpoint is ready.
    void start(RunLoop* loop) override;
    void power(bool on);

    bool send(std::uint32_t channel, OSPRYPieces pieces, std::uint32_t reportFlags,
              std::uint32_t wakeReason) override;
    void ringDoorbell(std::uint32_t value) override;

  private:
    void serve();

    EndpointAdapter::Channel channel_[1];
    kor_lock lock_{};
    RunLoopEventSource source_;
    Doorbell doorbell_{};
    std::optional<std::uint32_t> line_;
};
