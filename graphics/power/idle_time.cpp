/*
 * Measures how busy the three data masters and the GPU as a whole are. Idle periods add up in
 * kqoIdleTimes until a sample turns them into percentages and clears them; the host's record
 * carries the state over to a warm start.
 */
#include "graphics/power/idle_time.h"

#include "graphics/core/reports.h"

#include <algorithm>
#include <bit>

namespace graphics {

IdleTimes kqoIdleTimes;

void IdleTime::start(std::uint64_t now) {
    // A second start must not move idle_since, or the idle time so far would be lost.
    if (idle) return;
    idle = 1;
    idle_since = now;
}

void IdleTime::end(std::uint64_t now) {
    if (!idle) return;
    idle = 0;
    accumulated += now - idle_since;
}

std::uint32_t IdleTime::sample(std::uint64_t now) {
    const bool was_idle = idle;
    end(now);
    const std::uint64_t elapsed = now - sampled_at;
    // With 300 of 1000 ticks idle the share is 30 and the answer 70. If no time has passed, the
    // answer is 100.
    const std::uint64_t share =
        elapsed ? std::min<std::uint64_t>(accumulated * 100 / elapsed, 100) : 0;
    accumulated = 0;
    sampled_at = now;
    // A period that still runs is cut at now: its first part counts in this sample, the rest in
    // the next.
    if (was_idle) start(now);
    return static_cast<std::uint32_t>(100 - share);
}

void kqoInitUtilisation(wire::UtilisationRecord& record, std::uint64_t now) {
    if (record.valid) {
        kqoIdleTimes.data_masters =
            std::bit_cast<decltype(IdleTimes::data_masters)>(record.data_masters);
        kqoIdleTimes.whole = std::bit_cast<IdleTime>(record.whole);
        return;
    }
    const IdleTime idle{.idle_since = now, .accumulated = 0, .sampled_at = now, .idle = 1};
    kqoIdleTimes = {{idle, idle, idle}, idle};
    record.valid = 1;
}

void save_idle_times(wire::UtilisationRecord& record) {
    record.data_masters = std::bit_cast<std::array<std::byte, 96>>(kqoIdleTimes.data_masters);
    record.whole = std::bit_cast<std::array<std::byte, 32>>(kqoIdleTimes.whole);
}

void start_idle_period(DataMaster kind) {
    IdleTime& time = kqoIdleTimes.data_masters[index_of(kind)];
    if (time.idle) return;
    const std::uint64_t now = firmware_time();
    time.start(now);
    // The whole is idle only from the moment the last data master becomes idle, and the first to
    // get work ends that.
    if (std::ranges::all_of(kqoIdleTimes.data_masters, [](const IdleTime& t) { return t.idle; }))
        kqoIdleTimes.whole.start(now);
}

void end_idle_period(DataMaster kind) {
    IdleTime& time = kqoIdleTimes.data_masters[index_of(kind)];
    if (!time.idle) return;
    const std::uint64_t now = firmware_time();
    time.end(now);
    kqoIdleTimes.whole.end(now);
}

void kqoSampleUtilisation() {
    const std::uint64_t now = firmware_time();
    std::uint32_t busy[3];
    std::ranges::transform(kqoIdleTimes.data_masters, busy,
                           [&](IdleTime& time) { return time.sample(now); });
    kqoStatsAdd(Statistics::utilisation, busy[0], busy[1], busy[2], kqoIdleTimes.whole.sample(now),
                now);
}

} // namespace graphics
