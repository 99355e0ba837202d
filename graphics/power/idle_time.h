#pragma once
// How long data masters have had nothing to do.

#include "graphics/core/shared.h"

#include <array>
#include <cstdint>

namespace graphics {

/// The host keeps this for a firmware that starts warm.
struct IdleTime {
    std::uint64_t idle_since;
    std::uint64_t accumulated; ///< of the periods that are over
    std::uint64_t sampled_at;
    std::uint64_t idle;

    void start(std::uint64_t now);
    void end(std::uint64_t now);
    /// Busy time in percent since the last sample.
    std::uint32_t sample(std::uint64_t now);
};
static_assert(sizeof(IdleTime) == 32);

struct IdleTimes {
    std::array<IdleTime, 3> data_masters;
    IdleTime whole; ///< all at once
};
extern IdleTimes kqoIdleTimes;

/// Goes on with the host's copy, if it has one.
void kqoInitUtilisation(wire::UtilisationRecord& record, std::uint64_t now);
/// For the next start.
void save_idle_times(wire::UtilisationRecord& record);

// Both do nothing when it is so already.
void start_idle_period(DataMaster kind);
void end_idle_period(DataMaster kind);

/// Reports how busy the GPU has been since the last time.
void kqoSampleUtilisation();

} // namespace graphics
