#pragma once
// Moves that need no scan: toward the target of phase detection, to a position of the host's, and
// to one that follows the master camera.

#include "camera/drivers/Algorithm/3A/focus/Core.h"

namespace aaa::focus {

constexpr bool drives_lens(PDAF::Status status) {
    return status == PDAF::Status::TRACKING || status == PDAF::Status::PENDING;
}

class Positioning {
  public:
    static constexpr u32 no_tag = 0xdeadbeef;

    explicit Positioning(Core& core) : core_(core), run_(core.run) {}

    void UpdatePDAF(const CPDAFResult& result);
    void ProcessPDAF(const CPDAFResult& result);

    void ManualPositionSet(u32 tag, u16 position, bool clearDetails);
    void ProcessManualPosition(bool perFilter);
    void FollowPositionSet(u16 position, bool clearDetails);
    void ProcessFollowPosition(bool perFilter);

    float pdafConfidence = 0, pdafTargetRaw = 0, pdafTargetFiltered = 0;
    s16 pdafTargetPos = -1;
    u16 pdafStartPos = 0; ///< where the lens was before the last step
    u16 manualTargetPos = 0, followTargetPos = 0;
    u32 manualTag = no_tag, manualTagReported = no_tag;

  private:
    void RestartHistory(bool details);
    void Move(eAFMoveState& state, u16 target, bool perFilter, eAFMoveState last);

    Core& core_;
    Run& run_;
};

} // namespace aaa::focus
