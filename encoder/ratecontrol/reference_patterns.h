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
    // Frames beyond the base rate are not referred to: the host may drop them.
    bool IsNonReference(const SessionSettings& session, const FrameClock& clock,
                        const RCFrameInfo& info);

    // To be asked once for each frame, list 0 first. References 1 to 3 exist where the session has
    // a pattern for them.
    uint32_t FirstL0(const SessionSettings& session, const RCFrameInfo& info);
    uint32_t FirstL1(const SessionSettings& session, const RCFrameInfo& info) const;
    uint32_t FurtherL0(const SessionSettings& session, const RCFrameInfo& info, uint32_t reference);
    uint32_t FurtherL1(const SessionSettings& session, const RCFrameInfo& info,
                       uint32_t reference) const;

    // The low-resolution search and the pipe both ask about a frame. Every question moves the
    // pattern on, so the second one gets the first one's answer.
    template <class Question>
    uint32_t Once(const RCFrameInfo& info, uint32_t place, Question question) {
        if (asked.frameNumber != info.frameNumber || asked.frameType != info.frameType)
            asked = {info.frameNumber, info.frameType, 0, {}};
        if (!(asked.known >> place & 1)) asked.answers[place] = question();
        asked.known |= 1u << place;
        return asked.answers[place];
    }

  private:
    struct {
        uint32_t frameNumber;
        uint32_t frameType;
        uint32_t known; // a bit for each answer
        std::array<uint32_t, 8> answers;
    } asked = {};

    // The low-resolution search and the pipe both ask about a frame: they get the same answer.
    struct Answer {
        bool isKnown;
        bool isNonReference;
        uint32_t frameNumber;
    };
    Answer& AnswerFor(const RCFrameInfo& info) {
        return answers[info.frameNumber % answers.size()];
    }

    std::array<Answer, 16> answers = {};
    float framesSinceBase = 0;

    uint32_t lastReference = FRAME_TYPE_I; // its type
    uint32_t placesToAnchor = 0;           // from the last P frame to the one before it, less one
    uint32_t placesToNext = 0; // from the last reference to the P frame displayed after it
    std::array<uint32_t, 3> pFrames = {}; // since the IDR frame, as asked for references 1 to 3
};
