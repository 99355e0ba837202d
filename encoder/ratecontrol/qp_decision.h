#pragma once

#include <cstdint>

#include "encoder/ratecontrol/lookahead_window.h"
#include "encoder/ratecontrol/pass_state.h"
#include "encoder/ratecontrol/qscale.h"

// One question for a QP. Frames are numbered in the order of coding and in that of display.
struct QpRequest {
    bool isNotB = true;
    SliceType sliceType = SLICE_TYPE_P;
    uint32_t encodeOrder = 0;
    uint32_t displayOrder = 0;
    bool useIntraQpForAll = false;         // fixed QPs only
    uint32_t dSSD = 0;                     // distortion of the frame before
    bool rampBitrateChange = false;        // a new bitrate is reached in steps
    bool bitrateChangeAtIntraOnly = false; // it waits for an I frame, and a small change is ignored
    bool staticFrame = false;
    bool staticAtBitrateChange = false;
};

// Finds the QP of one frame and keeps the pass's state up to date. Bits are taken to be inversely
// proportional to the quantiser step, and the frames before have shown what a step buys.
class QpDecision {
  public:
    // Orders in the request count from the session's start. The window is null except in the final
    // pass of two.
    QpDecision(const SessionSettings& session, PassState& pass, bool finalPass,
               LookaheadWindow* window, const QpRequest& request);

    uint32_t Choose();

  private:
    void CountStaticFrame(bool isFirst);
    void TakeRequestedBitrate();
    void StartRamp(uint32_t wanted);
    void ChangeBitrate(uint32_t wanted);
    void SetBitrate(uint32_t wanted);
    void StepRamp();
    int32_t QpAfterBitrateChange();

    int32_t QpFromAccount();
    double UpdateOverflow();
    void MoveSoftBounds(double overflow);
    void RepayBorrowedBits(double overflow);
    void ForgiveStuckAccount(double& overflow);
    int32_t IntraQp();
    int32_t InterQp(double overflow);
    double BitsPerFrame();

    int32_t LimitSlew(int32_t qp) const;
    int32_t DataRatePressure(int32_t qp) const;
    int32_t LowestUsefulQp();
    int32_t RaiseForDroppable(int32_t qp);
    int32_t RaiseForHierarchy(int32_t qp);
    int32_t LowerForHardFrame(int32_t qp, int32_t lowest);
    int32_t WithinBounds(int32_t qp);

    double SecondsSinceStart() const;
    double SecondsSinceChange() const;
    bool ReadWindow();

    const SessionSettings& s;
    PassState& p;
    const bool isFinalPass;
    LookaheadWindow* const window;
    const QpRequest& request;
    const QScale qscale;
    const int32_t encoded; // frames before this one
    const int32_t displayed;
    const bool isIntra;
    const double now;           // seconds
    const int32_t reference;    // this QP may not move far away from it
    uint32_t bitrateBefore = 0; // 0 unless the bitrate has changed with this frame
};
