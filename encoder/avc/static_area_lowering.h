#pragma once

#include "encoder/avc/mcpu_blocks.h"
#include "encoder/codec/static_area_task.h"
#include "encoder/records/picture_management.h"

#include <cstdint>
#include <memory>

/// Gives still macroblocks a lower QP now and then, so that they get better instead of staying as
/// they were first coded. Three frames are counted; the first frame of the next period is lowered.
///
/// eStaticAreasLowQpSel 1 counts at once, 2 on a task and with a frame's pause; with 3 the host
/// says when to count and when to lower.
class StaticAreaLowering {
  public:
    struct Frame {
        const MIREL_PICMGMT_PARAMS& picture;
        bool isIntra;
        bool isReference;
        std::int32_t qp;
        std::int32_t previousQp;
    };

    /// False for a map that the sub-processors have no room for. Ends what ran before.
    bool Start(const MIREL_FW_RC_PARAMS& rc, std::uint32_t widthInMbs, std::uint32_t heightInMbs,
               int taskPriority);
    bool IsOn() const { return selector != 0; }
    /// Whether the host's own map, if the frame has one, can be read.
    bool Accepts(const MIREL_PICMGMT_PARAMS& picture) const;

    /// At a frame's start: what the sub-processors are to do. Nothing unless `isOn`.
    avc_block::StaticAreaWords Choose(const Frame& frame, bool isOn);
    /// At each run's start: another client may have had them since.
    void WriteFlags() const;
    /// At the frame's end.
    void Collect(const Frame& frame, std::uint32_t totalLowQPMBHasCBP, CODED_DATA_HDR& header);

    std::uint32_t LoweredMacroblocks() const {
        return lowering.mode != lowering.off ? flags.count << 2 * mapShift : 0;
    }

    /// The lowering that follows when so many of the lowered macroblocks still had a residual.
    static std::int32_t Adapted(std::int32_t delta, std::uint32_t lowered,
                                std::uint32_t withResidual);

  private:
    void FollowHost(const MIREL_PICMGMT_PARAMS& picture);
    bool IsSampled(const Frame& frame) const { return !hasDroppableFrames || frame.isReference; }
    void Count(std::uint32_t frameNumber, bool restarts);

    std::uint32_t selector = 0;
    std::uint32_t mapShift = 0; ///< 1: a bit stands for 2 by 2 macroblocks
    std::uint32_t mapWidth = 0; ///< in words
    std::uint32_t mapWords = 0;
    std::uint32_t mapBits = 0;
    std::uint32_t period = 3;
    bool hasDroppableFrames = false; ///< they are neither counted nor lowered

    std::uint32_t place = 0; ///< of the next sampled frame in its period
    bool hasCounts = false;
    bool bCbp0CntBufReset = true;
    std::int32_t LowerDeltaQP = 0;
    avc_block::StaticAreaWords lowering = {}; ///< of the current frame
    StaticAreas::Flags flags = {};
    StaticAreas areas;
    std::unique_ptr<StaticAreaTask> task;
};
