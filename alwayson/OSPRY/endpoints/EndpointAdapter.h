#pragma once
// Between an endpoint and its services: each has a channel, on which packets become its commands
// and its reports become packets.

#include "alwayson/OSPRY/core/OSPRYService.h"
#include "kernel/link/host_buffer.h"

class EndpointAdapter {
  public:
    /// A connected service, and the one command that may be pending on its channel.
    struct Channel : OSPRYCommandCompletion {
        std::uint32_t number = 0;
        OSPRYServiceRecord* record = nullptr;

        volatile bool busy = false;
        std::uint16_t tag = 0;
        bool is_shared = false;
        std::uint64_t reply_address = 0;
        kor_host_buffer request_region{}, reply_region{};
    };

    EndpointAdapter(SharedMemoryEndpoint& endpoint, std::span<Channel> room)
        : endpoint_(endpoint), room_(room) {}

    void connect(OSPRYServiceRecord* record, std::uint32_t channel);
    /// Tells the services that reports can be sent now.
    void registerServices();
    void power(std::uint32_t value);

    /// One entry of the command ring, in the firmware's own memory. A malformed packet stops the
    /// firmware.
    void receive(std::uint32_t channel, OSPRYBytes packet, std::uint32_t entryFlags);
    /// The pieces begin with a whole report header. False when the report is lost. On any thread.
    bool sendReport(const OSPRYServiceRecord* record, std::uint32_t wakeReason, std::uint32_t flags,
                    OSPRYPieces pieces);

  private:
    std::span<Channel> channels() const { return room_.first(connected_); }
    std::uint32_t nextSequence() { return __atomic_fetch_add(&sequence_, 1, __ATOMIC_RELAXED); }
    Channel& channelFor(std::uint32_t number) const;
    void runCommand(Channel& channel, const OSPRYReportHeader& header, OSPRYBytes payload);
    static void commandCompleted(void* adapter, OSPRYCommandCompletion* completion,
                                 OSPRYResult status, OSPRYPieces reply);
    void _sendResponse(std::uint32_t channel, std::uint32_t code, std::uint16_t tag,
                       OSPRYResult status, OSPRYPieces reply);

    SharedMemoryEndpoint& endpoint_;
    const std::span<Channel> room_;
    std::size_t connected_ = 0;
    std::uint32_t sequence_ = 0; ///< of reports and responses alike
};
