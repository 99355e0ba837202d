#pragma once
// An endpoint of the host's. Mailbox messages agree on the shared memory, ring the doorbells, and
// tell when the host comes and goes.

#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"

/// Sizes in bytes.
struct OSPRYEndpointConfig {
    std::uint32_t storeThreshold = 50; ///< percent: a fuller store ring rings the doorbell
    std::uint32_t toHostSize = 0x4000;
    std::uint32_t fromHostSize = 0x4000;
    std::uint32_t storeSize = 0;
};

/// Waits for room in the mailbox.
void OSPRY_endpoint_send_message(std::uint32_t handle, zeph::MessageType type,
                                 std::uint64_t value = 0);

class MailboxSharedMemoryEndpoint : public SharedMemoryEndpoint {
  public:
    MailboxSharedMemoryEndpoint(const char* title, std::uint32_t options,
                                std::span<EndpointAdapter::Channel> channels,
                                EndpointStore* keeper = nullptr,
                                const OSPRYEndpointConfig& sizes = {})
        : SharedMemoryEndpoint(title, 0, options, channels, keeper), config(sizes) {}

    void prepare() override;
    void start(RunLoop* loop) override;
    void ringDoorbell(std::uint32_t value) override;
    void wakeHost(std::uint32_t reason) override;

    OSPRYEndpointConfig config; ///< may change until the endpoint is prepared

  protected:
    ~MailboxSharedMemoryEndpoint() = default;

  private:
    /// Which message of the host's the handshake waits for.
    enum class Awaits : std::uint8_t { hello, memory, extra_step, nothing };

    void tell(zeph::MessageType type, std::uint64_t value = 0) const {
        OSPRY_endpoint_send_message(source_.handle, type, value);
    }
    std::uint32_t areaSize() const {
        return config.storeSize + config.fromHostSize + config.toHostSize;
    }
    static std::uint32_t messageArrived(void* endpoint, std::uint64_t word);
    void takeTurn();
    bool serveCommands();
    void drainMessages();
    void handshake(zeph::Message message);
    void layOutArea(std::uint64_t address);
    void hostStarts();

    EndpointRunLoopEventSource source_;
    Awaits awaits_ = Awaits::hello;
    bool commands_wait_ = false;    ///< and hold up the messages behind the one that told of them
    volatile bool is_told_ = false; ///< the newest message that waits tells of commands
    kor_host_buffer area_{};
    MailboxSharedMemoryEndpoint* next_in_turn_ = nullptr;
    bool waits_for_turn_ = false;

    kor_lock wake_lock_{};
    std::optional<std::uint8_t> client_id_; ///< for keeping the host's domain awake
    bool holds_host_awake_ = false;
};
