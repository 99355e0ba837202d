#pragma once
// Where focus looks, in the terms of those who want to know: the host, the blur measurement and the
// overlay.

#include "camera/drivers/Algorithm/3A/focus/CAFAFE.h"
#include "camera/records/focus/messages.h"
#include "camera/records/metadata.h"

namespace af {

/// In the sensor's pixels: all that has a weight, the window that has decided, and a spare. A face
/// is all three.
struct Regions {
    std::array<sBTRect, 3> rects = {};
};

/// The focus windows of one frame.
class FocusWindows {
  public:
    FocusWindows(const _FE_3A_Stats_Fiske& stats, const sMetaData& meta,
                 const aaa::Services& services)
        : stats_(stats), meta_(meta), services_(services) {}

    /// With `floating`, the floating window is the region if there is one.
    void ComputeFocusRoi(Regions& regions, CAFAFE& core, bool floating) const;
    /// The windows' rows of a result, and of the host's section unless that is null.
    void UpdatePyrAFWin(sAFMetaData& out, sCIspMetaDataSharedAF* host, bool blurFocus) const;
    /// From the sensor's pixels to the nearest thousandths of its frame.
    sRect16 Normalised(const sBTRect& rect) const;
    /// Has the regions, in thousandths, drawn into the preview. False: a service is missing.
    bool RecordFocusRoi(std::span<const sRect16, 3> regions) const;

  private:
    sBTRect InSensor(std::int32_t x, std::int32_t y, sStatSize size) const;
    /// Empty when there is no such window.
    sBTRect Window(std::size_t window) const;
    sBTRect Weighted(const aaa::focus::Weights& weights) const;
    void ReportKind(sAFMetaData& out) const;

    const _FE_3A_Stats_Fiske& stats_;
    const sMetaData& meta_;
    const aaa::Services& services_;
};

} // namespace af
