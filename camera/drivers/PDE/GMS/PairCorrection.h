#pragma once
// How the tele camera's picture has to be moved and scaled to match the wide one's again. Each
// change has a number. The capture filter marks its frames with that of the correction they were
// taken with.

#include "camera/drivers/PDE/GMS/GMSLineFitting.h"

/// For the capture filter.
struct sPDE_GMSCorrections {
    double x, y, efl;
    std::uint16_t corrId;
    std::uint16_t reserved[3];
};
static_assert(sizeof(sPDE_GMSCorrections) == 32);

/// From a task that works them out elsewhere.
struct sPDE_GMSOutputConfig {
    double x, y, focal; ///< the last is one over the ratio
    std::uint16_t corrId;
    std::uint16_t reserved;
    std::uint32_t syncTag;
};
static_assert(sizeof(sPDE_GMSOutputConfig) == 32);

struct PairCorrection {
    std::uint16_t corrId = 0; ///< 0: none so far
    double PPX = 0, PPY = 0;  ///< pixels
    double EFL = 1;           ///< ratio of the focal lengths

    /// Goes part of the way. False: there was nothing to correct.
    bool Update(const GMSFit& fit);
    /// False, and no change: it is the current one, or no correction at all.
    bool Adopt(const sPDE_GMSOutputConfig& result);
    /// On some boards the cameras are mounted a quarter turn from their pictures.
    sPDE_GMSCorrections Message(bool turned) const {
        return {turned ? -PPY : PPX, turned ? -PPX : PPY, EFL, corrId, {}};
    }
};
