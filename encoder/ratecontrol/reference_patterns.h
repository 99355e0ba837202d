#pragma once

#include <array>
#include <cstdint>

#include "encoder/ratecontrol/frame_clock.h"
#include "encoder/ratecontrol/session_settings.h"

// Which frames become references, and which of them a frame refers to, for one pass.
//
// A reference is named by its place in the decoded picture buffer, newest first. The places follow
// from the types of the frames before.
class ReferencePatterns {
  public:
    enum Question : uint32_t { isNonReference, l00, l01, l02, l03, l10, l11, l12, l13 };

    // A place or NO_REFERENCE, or whether the frame is one that nobody refers to: the host may drop
    // it.
    //
    // The low-resolution search and the pipe both ask about a frame. The first time moves the
    // pattern on, the second one gets the same answer.
    uint32_t Ask(Question question, const SessionSettings& session, const FrameClock& clock,
                 const RCFrameInfo& info);

  private:
    struct Answers {
        uint32_t frameNumber;
        uint32_t frameType;
        uint32_t known; // a bit for each question
        std::array<uint32_t, l13 + 1> answers;
    };

    uint32_t FindOut(Question question, const SessionSettings& session, const FrameClock& clock,
                     const RCFrameInfo& info);
    bool IsNonReference(const SessionSettings& session, const FrameClock& clock,
                        const RCFrameInfo& info);
    uint32_t FirstL0(const SessionSettings& session, const RCFrameInfo& info);
    uint32_t FirstL1(const SessionSettings& session, const RCFrameInfo& info) const;
    // References 1 to 3, where the session has a pattern for them.
    uint32_t FurtherL0(const SessionSettings& session, const RCFrameInfo& info, uint32_t reference);
    uint32_t FurtherL1(const SessionSettings& session, const RCFrameInfo& info,
                       uint32_t reference) const;

    std::array<Answers, 8> frames = {}; // more than are on their way at once
    float framesSinceBase = 0;

    uint32_t lastReference = FRAME_TYPE_I; // its type
    uint32_t placesToAnchor = 0;           // from the last P frame to the one before it, less one
    uint32_t placesToNext = 0; // from the last reference to the P frame displayed after it
    std::array<uint32_t, 3> pFrames = {}; // since the IDR frame, as asked for references 1 to 3
};
