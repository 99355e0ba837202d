// The table of data callbacks, and the way of a report through it.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "kernel/containers/atomic.h"

#include <array>

namespace {

struct CallbackSlot {
    const void* owner = nullptr; ///< null: free
    OSPRYDataCallback callback = nullptr;
    void* refcon = nullptr;
    std::uint16_t next = 0; ///< of the same service; 0 ends the chain
};

struct CallbackTable {
    static constexpr std::size_t size = 48;

    kor_lock lock{};
    std::uint32_t readers = 0;
    bool writer_waits = false;
    std::array<CallbackSlot, size> slots{};
    std::array<OSPRYCallbackStatistics, size> statistics{};
};
constinit CallbackTable callbacks;

/// Only the first reader takes the lock to come in. While anybody is inside no writer can be at
/// work, so further readers go on: one of them may be a callback that publishes, and a writer that
/// held it up would wait for ever.
class TableReader {
  public:
    TableReader() {
        for (std::uint32_t inside = callbacks.readers; inside != 0;)
            if (_kor_swap(&callbacks.readers, inside, inside + 1)) return;
        const kor_lock_guard guard(callbacks.lock);
        __atomic_add_fetch(&callbacks.readers, 1, __ATOMIC_ACQ_REL);
    }
    ~TableReader() {
        if (__atomic_sub_fetch(&callbacks.readers, 1, __ATOMIC_ACQ_REL) == 0 &&
            callbacks.writer_waits)
            _kor_thread_wakeup(&callbacks);
    }
    TableReader(const TableReader&) = delete;
    TableReader& operator=(const TableReader&) = delete;
};

class TableWriter {
  public:
    TableWriter() {
        callbacks.writer_waits = true;
        _kor_wait_until(&callbacks,
                        [] { return __atomic_load_n(&callbacks.readers, __ATOMIC_ACQUIRE) == 0; });
        callbacks.writer_waits = false;
    }

  private:
    const kor_lock_guard guard_{callbacks.lock};
};

/// The link that leads to such a slot of the service, or the one that ends its chain.
std::uint16_t& link_to(OSPRYServiceRecord& record, OSPRYDataCallback callback, const void* refcon,
                       const void* owner) {
    std::uint16_t* link = &record.callbackHead;
    while (*link != 0) {
        CallbackSlot& slot = callbacks.slots[*link];
        if (slot.owner == owner && slot.callback == callback && slot.refcon == refcon) break;
        link = &slot.next;
    }
    return *link;
}

void call_slot(std::uint16_t index, const OSPRYReport& report) {
    const CallbackSlot& slot = callbacks.slots[index];
    OSPRYCallbackStatistics& statistics = callbacks.statistics[index];
    const std::uint64_t started_at = statistics.started_at = OSPRY_get_current_ticks();
    slot.callback(slot.refcon, report);
    statistics.ended_at = OSPRY_get_current_ticks();
    const std::uint64_t taken = statistics.ended_at - started_at;
    statistics.total += taken;
    statistics.longest = std::max(statistics.longest, static_cast<std::uint32_t>(taken));
    ++statistics.calls;
}

constexpr bool is_passed_by_reference(std::uint16_t type) {
    return type == 0xe0 || type == 0xee || type == 0xf4 || type == 0xf7;
}

} // namespace

OSPRYReportHeader OSPRY_report_header_init(std::uint16_t type, std::size_t payloadSize,
                                           ZephPacketKind kind, std::uint16_t value) {
    return {.payloadSize = static_cast<std::uint32_t>(payloadSize),
            .subtype = OSPRYReportHeader::subtype_of(kind),
            .type = type,
            .value = value,
            .timestamp = OSPRY_get_current_timestamp(),
            .replyCapacity =
                kind == ZephPacketKind::command ? std::uint32_t{zeph::reply_capacity} : 0};
}

OSPRYResult OSPRY_service_register_data_callback(OSPRYServiceRecord* record,
                                                 OSPRYDataCallback callback, void* refcon,
                                                 const void* owner) {
    if (!record || !callback || !refcon || !owner)
        return OSPRY_fail("ospry",
                          !record     ? 771
                          : !callback ? 772
                          : !refcon   ? 773
                                      : 774,
                          OSPRY_ERR_BAD_ARGUMENT);
    const TableWriter writer;
    std::uint16_t& link = link_to(*record, callback, refcon, owner);
    if (link != 0) return OSPRY_OK;
    const auto first = callbacks.slots.begin();
    const auto slot =
        std::ranges::find(first + 1, callbacks.slots.end(), nullptr, &CallbackSlot::owner);
    if (slot == callbacks.slots.end()) OSPRY_abort("ospry", 782);
    *slot = {owner, callback, refcon};
    link = static_cast<std::uint16_t>(slot - first);
    callbacks.statistics[link] = {};
    return OSPRY_OK;
}

OSPRYResult OSPRY_service_unregister_endpoint_callback(OSPRYServiceRecord* record,
                                                       SharedMemoryEndpoint* endpoint,
                                                       const void* owner) {
    if (!record || !owner) return OSPRY_fail("ospry", !record ? 795 : 796, OSPRY_ERR_BAD_ARGUMENT);
    const TableWriter writer;
    std::uint16_t& link = link_to(*record, OSPRY_endpoint_forward_report, endpoint, owner);
    if (link == 0) return OSPRY_OK;
    CallbackSlot& slot = callbacks.slots[link];
    link = slot.next;
    slot = {};
    return OSPRY_OK;
}

void OSPRY_service_publish(OSPRYServiceRecord* record, std::uint16_t type, std::uint32_t flags,
                           std::uint64_t timestamp, const void* data, std::size_t length) {
    if (!record) return;
    struct {
        OSPRYReportHeader header;
        std::byte payload[OSPRY_report::longest_copied_payload];
    } whole;
    whole.header = {
        .payloadSize = static_cast<std::uint32_t>(length), .type = type, .timestamp = timestamp};
    if (type >= 0xc0 && type <= 0xff) flags |= OSPRY_report::high_type;
    OSPRYReport report{record, &whole.header, {static_cast<const std::byte*>(data), length}, flags};
    if (!is_passed_by_reference(type)) {
        if (length > sizeof whole.payload) OSPRY_abort("ospry", 247, length);
        report.payload = {whole.payload, OSPRY_iovec_copy(whole.payload, {&report.payload, 1})};
    }

    const TableReader reader;
    for (std::uint16_t index = record->callbackHead; index; index = callbacks.slots[index].next)
        call_slot(index, report);
}

OSPRY_SAMPLE_PATH void OSPRY_service_deliver(std::span<const OSPRYReport> reports,
                                             const void* owner) {
    const TableReader reader;
    std::uint16_t index = reports.front().record->callbackHead;
    while (index != 0 && callbacks.slots[index].owner != owner)
        index = callbacks.slots[index].next;
    if (index == 0) return;
    for (const OSPRYReport& report : reports)
        call_slot(index, report);
}

std::span<const OSPRYCallbackStatistics> OSPRY_callback_statistics() {
    return callbacks.statistics;
}

bool OSPRY_endpoint_report(SharedMemoryEndpoint* endpoint, OSPRYServiceRecord* record,
                           OSPRYPieces pieces) {
    return endpoint->adapter.sendReport(record, zeph::doorbell::service_report, 0, pieces);
}

OSPRYResult OSPRY_endpoint_report_wake(SharedMemoryEndpoint* endpoint, OSPRYServiceRecord* record,
                                       std::uint32_t reason, OSPRYPieces pieces) {
    return endpoint->adapter.sendReport(record, reason, OSPRY_report::wake, pieces)
               ? OSPRY_OK
               : OSPRY_ERR_GENERAL;
}
