#include "arch/processor.h"
#include "graphics/core/ring_writer.h"

namespace graphics {

namespace {

/// Records that found no room, to be reported with the next one that does.
struct {
    std::uint32_t count;
    std::uint64_t since;
} dropped;

RingNotifier notifier;

/// A report of dropped records needs a place of its own.
bool has_room(const wire::RingControl& control) {
    return free_records(control.read, control.write) >= (dropped.count ? 2 : 1);
}

/// How long a thread waits for the host, which then has a problem of its own.
constexpr std::uint64_t patience = 11'000 * ticks_per_microsecond;

bool wait_for_room(const wire::RingControl& control) {
    const std::uint64_t start = firmware_time();
    bool told = notify_host();
    if (dropped.count) return false;
    while (!has_room(control)) {
        if (firmware_time() - start >= patience) return false;
        if (!told) told = notify_host();
        arch::relax();
    }
    return true;
}

void write_record(TraceCode code, std::uint32_t word, const std::array<std::uint64_t, 4>& values) {
    const auto& [control, records] = kqoInitRecord->trace;
    wire::TraceRecord& record = records[control->write % wire::ring_size];
    record.kind = wire::TraceRecord::trace;
    record.time = firmware_time();
    for (std::size_t i = 0; i < values.size(); ++i)
        record.values[i] = values[i];
    record.code = static_cast<std::uint32_t>(code) | static_cast<std::uint32_t>(current_context())
                                                         << wire::TraceRecord::context_shift;
    record.word = word;
    advance(*control);
}

} // namespace

void kqoTraceEvent(TraceCode code, std::uint32_t word, const std::array<std::uint64_t, 4>& values) {
    const RingClaim claim;
    if (!claim) return;
    const wire::RingControl& control = *kqoInitRecord->trace.control;
    if (!has_room(control) && !(claim.may_wait() && wait_for_room(control))) {
        if (dropped.count++ == 0) dropped.since = firmware_time();
        return;
    }
    write_record(code, word, values);
    if (dropped.count) {
        write_record(TraceCode::dropped_records, 0,
                     {dropped.count, firmware_time() - dropped.since});
        dropped.count = 0;
    }
    // The last words before the GPU or the processor goes off.
    const bool goes_off =
        (code == TraceCode::performance_state || code == TraceCode::local_power) && values[0] == 0;
    notifier.after_write(control, goes_off);
}

} // namespace graphics
