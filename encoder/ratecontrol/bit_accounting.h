#pragma once

#include "encoder/ratecontrol/lookahead_window.h"
#include "encoder/ratecontrol/pass_state.h"

#include <cstdint>

/// A frame that has been coded. Its numbers count from the session's start.
struct FrameCost {
    SliceType sliceType;
    std::uint32_t encodeOrder;
    std::uint32_t displayOrder;
    const sCRCStatPerFrame& statistics;
};

/// Books what one frame cost: its bits, the complexity they were spent on, the data-rate limits.
class BitAccounting {
  public:
    /// The window is null in a session of one pass.
    BitAccounting(const SessionSettings& session, PassState& pass, bool finalPass,
                  LookaheadWindow* window, const FrameCost& frame);

    void Book();

  private:
    bool KeepDataRateLimits();
    bool MustDrop(std::uint32_t bits) const;
    void Drop();
    void FollowPressure(bool isHigh);
    void MoveBuffer(double bits);

    std::uint32_t CountBits();
    std::uint32_t Estimate(std::uint32_t bitsFromCAVLC) const;
    float calculateComplexity();
    void BookComplexity(std::uint32_t bits);

    const SessionSettings& s;
    PassState& p;
    const bool isFinalPass;
    LookaheadWindow* const window;
    const FrameCost& frame;
    const bool isIntra;
    const double framesPerSecond;
    const double bitsPerFrame;
    const double shownAt;               ///< seconds
    LookaheadWindow::Bits settled = {}; ///< true bits of the frame two before this one
};

/// Fits a pass's bitrate and tolerance to the data-rate limits in force.
void FollowDataRateLimits(const SessionSettings& session, PassState& pass);
