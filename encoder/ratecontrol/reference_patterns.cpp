/*
 * Works out one answer at a time from the types and time stamps of the frames so far. Ask keeps
 * the answers of recent frames, and FindOut passes a question asked for the first time to the
 * method that computes it. FirstL0 and FurtherL0 move shared state on, the places and the P frame
 * counts, while FirstL1 and FurtherL1 just read it. The L0 questions of a frame therefore have to
 * come before its L1 ones, and leaving them out for one frame can shift the answers for later
 * frames. Whether a frame may be dropped is reckoned apart from this, with framesSinceBase and the
 * clock.
 */
#include "encoder/ratecontrol/reference_patterns.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr std::uint32_t otherIdr = 9; ///< an IDR frame too, by the host's word

bool IsIdr(const RCFrameInfo& info) {
    return info.frameType == FRAME_TYPE_IDR || info.frameType == otherIdr;
}
} // namespace

std::uint32_t ReferencePatterns::Ask(Question question, const SessionSettings& session,
                                     const FrameClock& clock, const RCFrameInfo& info) {
    // The slot follows from the number, so frame 9 takes over that of frame 1. The same number
    // with another type also clears the slot, and its questions are then worked out again.
    Answers& frame = frames[info.frameNumber % frames.size()];
    if (frame.frameNumber != info.frameNumber || frame.frameType != info.frameType)
        frame = {info.frameNumber, info.frameType, 0, {}};
    if (!(frame.known >> question & 1))
        frame.answers[question] = FindOut(question, session, clock, info);
    frame.known |= 1u << question;
    return frame.answers[question];
}

std::uint32_t ReferencePatterns::FindOut(Question question, const SessionSettings& session,
                                         const FrameClock& clock, const RCFrameInfo& info) {
    switch (question) {
    case isNonReference:
        return IsNonReference(session, clock, info);
    case l00:
        return FirstL0(session, info);
    case l10:
        return FirstL1(session, info);
    case l01:
    case l02:
    case l03:
        return FurtherL0(session, info, question - l00);
    default:
        return FurtherL1(session, info, question - l10);
    }
}

bool ReferencePatterns::IsNonReference(const SessionSettings& session, const FrameClock& clock,
                                       const RCFrameInfo& info) {
    const bool isB = info.frameType == FRAME_TYPE_B;
    if (session.hierMode != HIERARCHY_NONE) return isB;
    if (info.nonReferenceRequest && info.frameType == FRAME_TYPE_P) return true;
    // A stamp of 0 counts as missing, except on frame 0, where a stream may well start at 0.
    const bool hasTime = info.timescale != 0 && (info.pts != 0 || info.frameNumber == 0);
    const bool hasBase = session.baseFrameRate != 0 && session.baseFrameRate != NOT_GIVEN;
    if (!hasTime || !hasBase) return isB && !session.lowDelay;

    const float baseRate = static_cast<float>(session.baseFrameRate);
    // Time stamps are rounded and jitter, and the measured rate with them.
    if (std::round(clock.Rate()) <= baseRate ||
        (info.frameNumber != 0 && clock.AverageDuration(info.timescale) <= 0)) {
        framesSinceBase = 1; // this one is kept
        return false;
    }

    // A frame longer than usual counts for those that are missing.
    const float framesPassed = clock.Rate() * clock.Duration() / static_cast<float>(info.timescale);
    // With P frames at 30 a second and a base rate of 20 this is 1.5. After an IDR frame 0 the
    // count is 1. Frame 1 is due, as 1 + 0.5 reaches 1.5, and leaves 1 + 1 - 1.5 = 0.5. Frame 2
    // may be dropped and makes it 1.5; frame 3 is due and leaves 1. Two frames in three stay.
    const float framesPerBase = clock.Rate() / baseRate;
    const bool isKey = info.frameType == FRAME_TYPE_IDR || info.frameType == FRAME_TYPE_I;
    // Half a frame is left for what the stamps' errors add up to.
    const bool isDue = session.baseFrameRate != 1 && framesSinceBase + 0.5f >= framesPerBase;
    // With low delay all frames but a few are B frames, and count like P frames.
    const bool mayBeDropped = (isB && !session.lowDelay) || (!isKey && !isDue);
    if (mayBeDropped)
        framesSinceBase += framesPassed;
    else if (info.frameNumber == 0)
        framesSinceBase += 1;
    else
        framesSinceBase =
            framesPassed + (session.baseFrameRate == 1 ? 0 : framesSinceBase - framesPerBase);
    return mayBeDropped;
}

// Take IDR, P, B1, B2, P without low delay, all becoming references. B1 gets place 1, the IDR
// frame behind the P frame; B2 gets place 0, which is B1. That leaves placesToAnchor at 2, so a B
// frame after the last P frame gets place 3, past B2 and B1 to the first P frame.
std::uint32_t ReferencePatterns::FirstL0(const SessionSettings& session, const RCFrameInfo& info) {
    const bool becomesReference = !info.notReferenceCandidate;
    if (info.frameType != FRAME_TYPE_B) {
        if (becomesReference) lastReference = info.frameType;
        if (info.frameType == FRAME_TYPE_IDR) placesToAnchor = 0;
        placesToNext = 0;
        return 0;
    }
    if (lastReference == FRAME_TYPE_P) {
        const std::uint32_t place = session.lowDelay ? 0 : placesToAnchor + 1;
        if (becomesReference) {
            lastReference = FRAME_TYPE_B;
            placesToAnchor = 1;
        }
        return place;
    }
    if (lastReference == FRAME_TYPE_B && becomesReference) {
        ++placesToAnchor;
        ++placesToNext;
    }
    return 0;
}

// Relies on FirstL0 having counted this frame already. In the example there, B1 finds placesToNext
// at 0, the P frame; B2 has raised it to 1 and reaches the same P frame past B1. With low delay
// the truth value is the place: 1 after a P or B frame, else 0.
std::uint32_t ReferencePatterns::FirstL1(const SessionSettings& session,
                                         const RCFrameInfo& info) const {
    if (info.frameType != FRAME_TYPE_B) return NO_REFERENCE;
    if (session.lowDelay) return lastReference == FRAME_TYPE_P || lastReference == FRAME_TYPE_B;
    return lastReference == FRAME_TYPE_B ? placesToNext : 0;
}

std::uint32_t ReferencePatterns::FurtherL0(const SessionSettings& session, const RCFrameInfo& info,
                                           std::uint32_t reference) {
    const std::uint32_t length = session.refPatternCounts[reference - 1];
    std::uint32_t& count = pFrames[reference - 1];
    if (IsIdr(info)) count = 0;
    if (info.frameType == FRAME_TYPE_P) ++count;
    if (length <= reference || count < reference) return NO_REFERENCE;

    // The count includes this frame, and the IDR frame makes up for that: at the second P frame
    // after it count is 2, two frames lie behind, and place 1 exists.
    if (info.frameType == FRAME_TYPE_P) return count > reference ? reference : NO_REFERENCE;
    if (info.frameType != FRAME_TYPE_B) return NO_REFERENCE;
    if (reference == 1) return length == 2 ? std::min(count - 1, 2u) : count == 1 ? 0 : 2;
    if (reference == 2) return count >= length ? 3 : 0;
    // The check above leaves count at 3 or more, so the subtraction can't wrap. This also reads
    // the count of reference 1, which moves on just when l01 is asked.
    return pFrames[0] >= length ? 3 : count - 3;
}

std::uint32_t ReferencePatterns::FurtherL1(const SessionSettings& session, const RCFrameInfo& info,
                                           std::uint32_t reference) const {
    // References 2 and 3 share the last entry.
    const std::uint32_t length = session.refPatternCounts[std::min(reference, 2u)];
    if (info.frameType != FRAME_TYPE_B || length <= 1 || pFrames[reference - 1] == 0)
        return NO_REFERENCE;
    if (lastReference == FRAME_TYPE_P) return 1;
    return lastReference == FRAME_TYPE_B ? placesToNext + 1 : 0;
}
