#pragma once
// What the host has said about the camera as a whole, and what was asked of the chip's performance
// manager (PMP) for it.

#include "camera/wire/system_commands.h"

#include <cstdint>

enum eISPClock : std::uint32_t { ISP_CLOCK_VMIN, ISP_CLOCK_VMID, ISP_CLOCK_VNOM };
enum eCIspStatsMasterMode : std::uint32_t { CISP_STATS_MASTER_OFF };

struct sSysConfig {
    bool directMode = true; ///< the controller runs its actions at once, and posts no events

    std::uint32_t syncChannelMask = 0; ///< a bit for each channel that runs in step with another
    std::uint32_t multiCamEnable = 0;
    std::uint32_t multiCamMask = 0; ///< a bit for each channel that runs at the same time

    eISPClock defaultClock = ISP_CLOCK_VMIN;
    std::uint32_t defaultClockMHz = 0; ///< counts instead, unless 0
    std::uint32_t requestedMHz = 0;
    std::uint16_t ditherMode = 0; ///< its period in microseconds
    std::uint16_t requestedDither = 0;

    // In MB/s. The total is kept even while the PMP isn't told.
    std::uint32_t totalBWR = 0;
    std::uint32_t rBWR = 0;
    std::uint32_t wBWR = 0;
};
