#pragma once

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"
#include "camera/records/white_balance/tables.h"

namespace awb {

/// What the flicker detector's verdicts add up to, where no photometer's readings are scored.
struct FlickerEvidence {
    eAWBFlickerDetectionStatus flickerStatus = FLICKER_STATUS_UNKNOWN;
    std::array<float, 3> flickerValue = {};
    u16 flickerDaylightCount = 0; ///< up to 64

    /// Each new verdict counts once, and so does each frame.
    constexpr void count() {
        if (flickerStatus == FLICKER_STATUS_DAYLIGHT)
            flickerDaylightCount = u16(std::min(flickerDaylightCount + 4, 64));
        if (flickerStatus == FLICKER_STATUS_FLICKERING) lose(4);
    }

    constexpr void judge(eAWBFlickerDetectionStatus status) {
        if (status == flickerStatus) return;
        if (flickerStatus == FLICKER_STATUS_DAYLIGHT && status != FLICKER_STATUS_FLICKERING)
            lose(2);
        flickerStatus = status;
        count();
    }

  private:
    constexpr void lose(int amount) {
        flickerDaylightCount = u16(std::max(flickerDaylightCount - amount, 0));
    }
};

} // namespace awb
