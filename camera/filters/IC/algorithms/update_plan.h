#pragma once
// A sensor shows each kind of value after a delay of its own. So one exposure is written in several
// frames, each of which has a row in a queue, and all of it meets in the frame of the last row.

#include <algorithm>
#include <optional>

namespace ic {

struct UpdateDelays {
    std::optional<int> exposure, gain; ///< frames; nothing: there is none to write
    int hdrRatio = 0;                  ///< more than the exposure's
    bool lit = false;                  ///< a projector's frames have a row at each of their edges
    bool waits = false;                ///< for a partner whose frames are lit: that takes one more
};

/// Who goes how many rows before the last one.
struct UpdatePlan {
    int exposure, gain, frameLength, hdrRatio, projector;
    int newRows; ///< the first rows may be in the queue already

    static constexpr UpdatePlan Of(const UpdateDelays& it, int queued) {
        UpdatePlan plan = {};
        plan.projector = it.lit;
        plan.exposure = it.exposure ? *it.exposure + 2 * it.lit : 0;
        plan.gain = it.gain ? *it.gain + it.lit : 0;
        plan.frameLength = it.exposure ? plan.exposure : plan.gain;
        plan.hdrRatio = plan.exposure + it.hdrRatio;
        const int rows = std::max({plan.projector, plan.gain, plan.hdrRatio}) + it.waits;
        const int shared = std::min(rows, queued);
        plan.newRows = rows - (it.lit ? shared / 2 * 2 : shared) + 1;
        return plan;
    }
};

} // namespace ic
