#pragma once
// How services reach each other and the host: look-ups, commands, properties, messages and reports.

#include "alwayson/OSPRY/core/OSPRYService.h"

// --- the services -----------------------------------------------------------------------------

/// Those that have been set up, the late ones last. Written only during the start.
extern std::span<OSPRYServiceRecord*> OSPRY_service_list;

/// Never finds a late service.
bool OSPRY_service_find(std::uint32_t usagePage, std::uint32_t usage, OSPRYServiceRecord** found);
bool OSPRY_service_find_by_name(const char* name, OSPRYServiceRecord** found);
bool OSPRY_service_find_by_id(std::uint32_t id, OSPRYServiceRecord** found);

// --- commands ---------------------------------------------------------------------------------

/// Runs the command on the calling thread and waits for its completion. If that comes later, the
/// caller's run loop goes on meanwhile.
OSPRYResult OSPRY_service_call(OSPRYServiceRecord* record, std::uint32_t code,
                               const void* data = nullptr, std::size_t length = 0,
                               void* reply = nullptr, std::size_t* replyLength = nullptr,
                               const void* sender = nullptr);
template <typename... Arguments>
OSPRYResult OSPRY_service_control(OSPRYServiceRecord* record, std::uint32_t code,
                                  Arguments... arguments) {
    return OSPRY_service_call(record, code, arguments...);
}

/// At most 252 bytes.
OSPRYResult OSPRY_service_set_property(OSPRYServiceRecord* record, std::uint32_t id,
                                       const void* data, std::size_t length, const void* sender);
OSPRYResult OSPRY_service_get_property(OSPRYServiceRecord* record, std::uint32_t id, void* reply,
                                       std::size_t* replyLength, const void* sender);

OSPRYResult OSPRY_service_send_message(OSPRYServiceRecord* record, const void* data,
                                       std::size_t length, const void* sender);
OSPRYResult OSPRY_service_send_message_with_reply(OSPRYServiceRecord* record, std::uint32_t kind,
                                                  const void* data, std::size_t length,
                                                  const void* sender,
                                                  const OSPRYReplyHandler& reply);

OSPRYResult OSPRY_service_notify(OSPRYServiceRecord* record, std::uint32_t kind,
                                 std::uint64_t argument, OSPRYBytes data, const void* sender);
/// Notifies every service, the sender too. Answers the last one's result.
OSPRYResult OSPRY_service_broadcast(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                                    const void* sender);

// --- reports ----------------------------------------------------------------------------------

/// The flags of a report. The upper 16 bits are the reason given for waking the host.
namespace OSPRY_report {
inline constexpr std::uint32_t keep = 1 << 0; ///< for the host, while it is away
inline constexpr std::uint32_t wake = 1 << 1;
inline constexpr std::uint32_t doorbell_now = 1 << 3;
inline constexpr std::uint32_t direct = 1 << 4; ///< into the host's memory, even while it is away
inline constexpr std::uint32_t high_type = 1 << 7; ///< added for the types from 0xc0 to 0xff
inline constexpr unsigned reason_shift = 16;

inline constexpr std::size_t longest_copied_payload = 232;
} // namespace OSPRY_report

/// A header with the current time.
OSPRYReportHeader OSPRY_report_header_init(std::uint16_t type, std::size_t payloadSize,
                                           ZephPacketKind kind = ZephPacketKind::report,
                                           std::uint16_t value = 0);
inline ZephTlPacketHeader OSPRY_transport_header_init(std::uint32_t sequence, std::uint64_t word) {
    return {.sequence = static_cast<std::uint16_t>(sequence), .timestamp = word};
}

/// A published report. It lasts as long as the call.
struct OSPRYReport {
    OSPRYServiceRecord* record;
    const OSPRYReportHeader* header;
    OSPRYBytes payload; ///< without the header, which it follows at once unless it is a large one
    std::uint32_t flags;
};
/// Runs on the publisher's thread. It may publish, but neither register nor unregister.
using OSPRYDataCallback = void (*)(void* refcon, const OSPRYReport& report);

/// For a sensor, the owner is the client that asks it for an interval.
OSPRYResult OSPRY_service_register_data_callback(OSPRYServiceRecord* record,
                                                 OSPRYDataCallback callback, void* refcon,
                                                 const void* owner);
OSPRYResult OSPRY_service_unregister_endpoint_callback(OSPRYServiceRecord* record,
                                                       SharedMemoryEndpoint* endpoint,
                                                       const void* owner);

/// Hands a report to all of the service's callbacks. The types 0xe0, 0xee, 0xf4 and 0xf7 may be of
/// any length.
void OSPRY_service_publish(OSPRYServiceRecord* record, std::uint16_t type, std::uint32_t flags,
                           std::uint64_t timestamp, const void* data, std::size_t length);
inline void OSPRY_service_publish_event(OSPRYServiceRecord* record, std::uint32_t flags,
                                        std::uint64_t timestamp, const void* data,
                                        std::size_t length) {
    OSPRY_service_publish(record, zeph::report::event, flags, timestamp, data, length);
}
/// Hands finished reports of one service to the first callback that the owner has there.
void OSPRY_service_deliver(std::span<const OSPRYReport> reports, const void* owner);

/// What a callback has cost, in ticks of the time base.
struct OSPRYCallbackStatistics {
    std::uint64_t total;
    std::uint32_t calls, longest;
    std::uint64_t started_at, ended_at;
};
/// By slot; the first is never used.
std::span<const OSPRYCallbackStatistics> OSPRY_callback_statistics();

/// Sends the pieces, a header first, as one report of the service and to nobody but the host.
bool OSPRY_endpoint_report(SharedMemoryEndpoint* endpoint, OSPRYServiceRecord* record,
                           OSPRYPieces pieces);
OSPRYResult OSPRY_endpoint_report_wake(SharedMemoryEndpoint* endpoint, OSPRYServiceRecord* record,
                                       std::uint32_t reason, OSPRYPieces pieces);
