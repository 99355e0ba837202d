#pragma once

#include "encoder/codec/static_area_task.h"
#include "encoder/hevc/cropping.h"
#include "encoder/hevc/mcpu_blocks.h"
#include "encoder/records/coded_data.h"

#include <cstdint>
#include <memory>

/// Gives still macroblocks a lower QP now and then, so that they get better instead of staying as
/// they were first coded. Three frames of a period are counted; the P frame after them gets the map
/// of those that stayed still, and an intra frame gets the last map again.
///
/// eStaticAreasLowQpSel 1 counts at once, 2 on a task; with 3 the host says when to count and when
/// to lower.
class StaticAreaMaps {
  public:
    struct Pattern {
        std::uint32_t GOP_M;
        std::uint32_t frameRate;
        std::uint32_t idrPeriod;
        bool isHierarchical;
        bool hasDataRateLimit;
    };

    struct Frame {
        const MIREL_PICMGMT_PARAMS& picture;
        const _sMIRELFrameInfo& info;
        std::uint32_t sliceType;
        bool isReference;
        std::uint32_t pass; ///< of rate control
        bool hasStatistics;
        std::uint32_t encodeOrder;
        std::int32_t qp;
        std::int32_t previousQp;
    };

    enum Sent : std::uint32_t { none, byFirmware, byHost };
    /// What the frame's sub-processors are told.
    struct Lowering {
        Sent mapMode;
        std::int32_t LowerDeltaQP;
        std::int32_t referenceQp; ///< of the still macroblocks in the last intra frame
        std::uint32_t hostValue;
        std::uint32_t loweredTotal;
    };

    /// False for a map that the sub-processors have no room for. Ends what ran before.
    bool Start(std::uint32_t selector, const HEVC_SEQUENCE_HEADER_PARAMS& sps,
               const ValidArea& valid, int taskPriority);
    void SetPattern(const Pattern& pattern);
    /// The first lowering follows from rate control's first QP, without the bit depth's offset.
    void BeginWithQp(std::int32_t qp);
    /// Whether the host's own map, if the frame has one, can be read.
    bool Accepts(const MIREL_PICMGMT_PARAMS& picture) const;

    /// At a frame's start.
    void Choose(const Frame& frame, bool isOn);
    const Lowering& Chosen() const { return lowering; }
    /// At each run's start: another client may have had the sub-processors since.
    void WriteMap() const;
    /// At the frame's end.
    void Collect(const Frame& frame, std::uint32_t totalLowQPMBHasCBP, CODED_DATA_HDR& header);

    bool IsHalfSize() const { return isHalfSize; }
    std::uint32_t MapWidth() const { return (width + 31) / 32; }
    bool AccumulatesMap() const { return !task || (accumCbp0Cnts != 3 && accumCbp0Cnts != 7); }

  private:
    enum IbMode : std::uint32_t { keep, again, REFERENCE_LOWERDELTAQP, RESET_LOWERDELTAQP };

    std::uint32_t MapWords() const { return MapWidth() * height; }
    IbMode ModeOf(const Frame& frame) const;
    void FollowHost(const MIREL_PICMGMT_PARAMS& picture);
    void FollowPattern(const Frame& frame);
    void Send(Sent by);
    void CountAnew();
    void Adapt(const Frame& frame, std::uint32_t withResidual);
    void Count(const Frame& frame);

    std::uint32_t selector = 0;
    bool isHalfSize = false; ///< a bit stands for 2 by 2 macroblocks
    std::uint32_t width = 0; ///< in bits
    std::uint32_t height = 0;
    std::uint32_t validWidth = 0;
    Pattern pattern = {};
    std::uint32_t samples[3] = {}; ///< the frames of a period that are counted; two may be one

    std::uint32_t accumCbp0Cnts = 0; ///< frames of this period
    bool bCbp0CntBufReset = true;
    bool previousIsIDR = false;
    std::int32_t firstDeltaQp = 0;
    std::int32_t LowerDeltaQP = 0;
    std::int32_t prevLowerDeltaQP = 0;
    std::int32_t referenceQps[2] = {}; ///< by pass; outlast an INIT, as the stream does
    Lowering lowering = {};
    StaticAreas::Flags flags = {}; ///< the last map that was sent
    hevc_block::StaticBorder border = {};
    StaticAreas areas;
    std::unique_ptr<StaticAreaTask> task;
};
