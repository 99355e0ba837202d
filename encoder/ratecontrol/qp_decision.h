#pragma once

#include "encoder/ratecontrol/lookahead_window.h"
#include "encoder/ratecontrol/pass_state.h"
#include "encoder/ratecontrol/qscale.h"

#include <cstdint>

/// One question for a QP. Frames are numbered in the order of coding and in that of display.
struct QpRequest {
    bool isNotB = true;
    SliceType sliceType = SLICE_TYPE_P;
    std::uint32_t encodeOrder = 0;
    std::uint32_t displayOrder = 0;
    bool useIntraQpForAll = false;  ///< fixed QPs only
    std::uint32_t dSSD = 0;         ///< distortion of the frame before
    bool rampBitrateChange = false; ///< a new bitrate is reached in steps
    bool bitrateChangeAtIntraOnly =
        false; ///< it waits for an I frame, and a small change is ignored
    bool staticFrame = false;
    bool staticAtBitrateChange = false;
};

/// Finds the QP of one frame and keeps the pass's state up to date. Bits are taken to be inversely
/// proportional to the quantiser step, and the frames before have shown what a step buys.
class QpDecision {
  public:
    /// Orders in the request count from the session's start. The window is null except in the final
    /// pass of two.
    QpDecision(const SessionSettings& session, PassState& pass, bool finalPass,
               LookaheadWindow* window, const QpRequest& request);

    std::uint32_t Choose();

  private:
    void CountStaticFrame(bool isFirst);
    void TakeRequestedBitrate();
    void StartRamp(std::uint32_t wanted);
    void ChangeBitrate(std::uint32_t wanted);
    void MoveBitrate(std::uint32_t wanted);
    void StepRamp();
    std::int32_t QpAfterBitrateChange();

    std::int32_t QpFromAccount();
    double UpdateOverflow();
    void MoveSoftBounds(double overflow);
    void RepayBorrowedBits(double overflow);
    void ForgiveStuckAccount(double& overflow);
    std::int32_t IntraQp();
    std::int32_t InterQp(double overflow);

    std::int32_t LimitSlew(std::int32_t qp) const;
    std::int32_t DataRatePressure(std::int32_t qp) const;
    std::int32_t LowestUsefulQp();
    std::int32_t RaiseForDroppable(std::int32_t qp);
    std::int32_t RaiseForHierarchy(std::int32_t qp);
    std::int32_t LowerForHardFrame(std::int32_t qp, std::int32_t lowest);
    std::int32_t WithinBounds(std::int32_t qp);

    double SecondsSinceStart() const;
    double SecondsSinceChange() const;
    void ReadWindow();

    const SessionSettings& s;
    PassState& p;
    const bool isFinalPass;
    LookaheadWindow* const window;
    const QpRequest& request;
    const QScale qscale;
    const std::int32_t encoded; ///< frames before this one
    const std::int32_t displayed;
    const bool isIntra;
    const double now;             ///< seconds
    const std::int32_t reference; ///< this QP may not move far away from it
    std::int32_t bitrateStep = 0; ///< in QPs: what a change of bitrate with this frame is worth
};
