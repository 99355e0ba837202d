#pragma once
// How much of the chip a set of streams needs.

#include "camera/devices/connectivity.h"
#include "camera/system/system_config.h"

namespace camera {

struct ClockRequest {
    eISPClock level;
    std::uint32_t frequency; ///< Hz
    bool dithers;            ///< it may, between two levels
};
/// For so many pixels a second, with a fifth to spare where the level has it.
ClockRequest clock_for(std::uint64_t load);

/// The receive queues that a camera's sensor interface gets.
struct QueueChain {
    std::uint64_t mask;
    unsigned width; ///< where the next interface's begin
};
QueueChain queue_chain_of(const sConnectivities& camera);

} // namespace camera
