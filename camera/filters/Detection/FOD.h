#pragma once
// Notices a finger in front of the lens.

#include "camera/standins/StandIn.h"
#include "pellum/filters/CMultiFilter.h"

enum eFODOutput : std::uint32_t {
    FOD_OUTPUT_RESULT,
};

class FOD final : public camera::StandIn<CMultiFilter> {
  public:
    FOD(const char* name, CObject* parent, int priority, std::size_t channels);

    /// Of the slave's exposure to its master's.
    static void SetSyncExposureRatio(float ratio) { syncExposureRatio = ratio; }
    static inline float syncExposureRatio = 1;
};
