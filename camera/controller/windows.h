#pragma once
// Tells the processing-window service of a channel's geometry, outside any frame.

#include "camera/common/services/CProcWindowService.h"
#include "camera/controller/channel_info.h"

namespace camera {

class WindowChange {
  public:
    WindowChange& crop(eProcWindowCrop which, const sBTRect& rect) {
        crops_[which] = rect;
        cropMask_ |= 1u << which;
        return *this;
    }
    WindowChange& size(eProcWindowSize which, const sRectSize& size) {
        sizes_[which] = size;
        sizeMask_ |= 1u << which;
        return *this;
    }
    /// A stream's geometry travels with its frames instead, so nothing happens while one runs.
    void apply(const sDSCChannelInfo& chDescr) const {
        if (chDescr.IsBusy()) return;
        CProcWindowService::instance->ProcWindowSet(
            static_cast<std::uint8_t>(chDescr.id), 0, crops_, sizes_, false, cropMask_, sizeMask_,
            VISION_PIPE0_FROM_BES0, PDE_BESIDE_VISION0, chDescr.bSBSEnabled, chDescr.sbsShift != 0,
            true, true);
    }

  private:
    sProcWindowRect crops_[PROC_WINDOW_CROP_TOT] = {};
    sProcWindowSize sizes_[PROC_WINDOW_SIZE_TOT] = {};
    std::uint32_t cropMask_ = 0, sizeMask_ = 0;
};

} // namespace camera
