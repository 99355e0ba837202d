#pragma once

#include "encoder/ratecontrol/frame_clock.h"
#include "encoder/ratecontrol/session_settings.h"

#include <array>
#include <cstdint>

/// Which frames become references, and which of them a frame refers to, for one pass.
///
/// A reference is named by its place in the decoded picture buffer, newest first. The places follow
/// from the types of the frames before.
class ReferencePatterns {
  public:
    enum Question : std::uint32_t { isNonReference, l00, l01, l02, l03, l10, l11, l12, l13 };

    /// A place or NO_REFERENCE, or whether the frame is one that nobody refers to: the host may
    /// drop it.
    ///
    /// The low-resolution search and the pipe both ask about a frame. The first time moves the
    /// pattern on, the second one gets the same answer.
    std::uint32_t Ask(Question question, const SessionSettings& session, const FrameClock& clock,
                      const RCFrameInfo& info);

  private:
    struct Answers {
        std::uint32_t frameNumber;
        std::uint32_t frameType;
        std::uint32_t known; ///< a bit for each question
        std::array<std::uint32_t, l13 + 1> answers;
    };

    std::uint32_t FindOut(Question question, const SessionSettings& session,
                          const FrameClock& clock, const RCFrameInfo& info);
    bool IsNonReference(const SessionSettings& session, const FrameClock& clock,
                        const RCFrameInfo& info);
    std::uint32_t FirstL0(const SessionSettings& session, const RCFrameInfo& info);
    std::uint32_t FirstL1(const SessionSettings& session, const RCFrameInfo& info) const;
    /// References 1 to 3, where the session has a pattern for them.
    std::uint32_t FurtherL0(const SessionSettings& session, const RCFrameInfo& info,
                            std::uint32_t reference);
    std::uint32_t FurtherL1(const SessionSettings& session, const RCFrameInfo& info,
                            std::uint32_t reference) const;

    std::array<Answers, 8> frames = {}; ///< more than are on their way at once
    float framesSinceBase = 0;

    std::uint32_t lastReference = FRAME_TYPE_I; ///< its type
    std::uint32_t placesToAnchor = 0; ///< from the last P frame to the one before it, less one
    std::uint32_t placesToNext = 0;   ///< from the last reference to the P frame displayed after it
    std::array<std::uint32_t, 3> pFrames =
        {}; ///< since the IDR frame, as asked for references 1 to 3
};
