#pragma once
// The section of the host's block that tells of a frame's pulse. Temperatures are 1/32 degree.

#include "camera/records/host/metadata.h"

struct sCIspMetaDataSharedProjector {
    static constexpr eCIspMetaDataSection section = CISP_META_DATA_PROJECTOR;

    std::uint16_t format = 0x1009;
    std::uint16_t enabled;
    std::uint16_t frameType; ///< 8 dark, 3 flood, 1 dots
    std::uint16_t index;     ///< within its step of the sequence
    std::uint32_t reserved = 0;
    std::uint32_t pulseWidth; ///< µs
    std::uint32_t currents[3];
    std::uint16_t pattern, variant;
    std::int32_t temperatures[6]; ///< thermistor and die: idle and active; then both in standby
    std::uint32_t moreCurrents[2];
    std::int32_t brellTemperature;
    std::uint16_t idle; ///< a frame between those of the sequence
    std::uint32_t throttle = 0;
    std::array<std::uint32_t, 2> faults = {};
};
static_assert(sizeof(sCIspMetaDataSharedProjector) == 84 &&
              sizeof(sCIspMetaDataSharedProjector) <= host_sections[CISP_META_DATA_PROJECTOR].size);
