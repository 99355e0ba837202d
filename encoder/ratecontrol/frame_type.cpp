/*
 * Chooses the type and temporal layer of each frame as it comes in display order. FrameType first
 * fits the pass's saved times to the clock of the new frame, then goes one of two ways: PlainType
 * counts B frames between P frames, GroupType finds a place in a pattern of up to eight frames.
 * Both ask first whether a key frame is requested or due, and both may code a P frame in its place
 * and the key frame one later. This state is kept for each pass, so SelectPass must come before
 * the calls that belong to a pass.
 */
#include "encoder/ratecontrol/frame_type.h"

#include "arch/round_up.h"
#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

constexpr std::uint32_t never = 0xFFFFFFFF; ///< an IDR period
constexpr std::uint32_t halfGroup = 4;

/// Layer by place in a group of eight, for streams of so many layers above the base.
constexpr std::uint16_t layers[][2 * halfGroup] = {{0, 0, 0, 0, 0, 0, 0, 0},
                                                   {0, 1, 0, 1, 0, 1, 0, 1},
                                                   {0, 2, 1, 2, 0, 2, 1, 2},
                                                   {0, 3, 2, 3, 1, 3, 2, 3}};
constexpr std::uint32_t mostLayers = std::size(layers) - 1;

bool IsKnown(std::uint32_t rate) { return rate != 0 && rate != NOT_GIVEN; }

} // namespace

MirelStatus CFrameType::init(const sCFrameTypeInitParams& newParams) {
    if (newParams.temporalLayerCount > mostLayers) return MIREL_STATUS_INVALID_PARAMETERS;
    *this = CFrameType();
    params = newParams;
    // Pass 0 comes last so that it stays selected.
    for (std::uint32_t index : {1u, 0u}) {
        SelectPass(index);
        Start({});
    }
    StartAnew(); // the first frame may have any number
    return MIREL_STATUS_SUCCESS;
}

void CFrameType::StartAnew() {
    for (Pass& p : passes) {
        p.keyRequest = KEY_REQUEST_IDR;
        p.inBRun = false; // what has waited for a closing frame is lost, too
        p.isClosed = true;
    }
}

void CFrameType::UpdateFpsAndDuration(float, float duration) { averageDuration = duration; }

FrameTypeDecision CFrameType::FrameType(RCFrameInfo* info, std::uint32_t& lowDelay) {
    lowDelay = params.lowDelay;
    if (!info) return {FRAME_TYPE_NONE, 0, 0, false};
    Pass& p = passes[pass];
    if (info->frameNumber == 0) {
        Start(*info);
        return {FRAME_TYPE_IDR, 0, 0, false};
    }
    FollowClock(*info);
    if (p.hierMode == HIERARCHY_NONE) return {PlainType(*info), 0, 0, false};
    const FrameTypeDecision decision = GroupType(*info);
    if (decision.type == FRAME_TYPE_IDR) p.sinceIdr = 0;
    info->groupPosition = p.sinceIdr;
    return decision;
}

// The parameters set the hierarchy anew, even after a key frame has switched it to P frames only.
// The wish for that switch is kept, so the next key frame in a group makes it again.
void CFrameType::Start(const RCFrameInfo& info) {
    const double pts = static_cast<double>(info.pts);
    const KeyGrid grid = {info.frameNumber, pts};
    const bool transition = passes[pass].transitionToPOnly;
    passes[pass] = {.hierMode = static_cast<HierarchicalMode>(params.hierMode),
                    .temporalLayerMode = params.temporalLayerMode,
                    .timescale = info.timescale,
                    .intra = grid,
                    .idr = grid,
                    .keyRequest = 0,
                    .followsKeyFrame = true,
                    .bCountdown = params.bFrames,
                    .inBRun = false,
                    .sinceIdr = 0,
                    .position = 0,
                    .previousPts = pts,
                    .basePts = pts,
                    .isClosed = false,
                    .transitionToPOnly = transition};
}

/// Time stamps may change their unit or jump back: key frames are then counted on from here.
void CFrameType::FollowClock(const RCFrameInfo& info) {
    Pass& p = passes[pass];
    const double unit = p.timescale > 0 && info.timescale > 0
                            ? static_cast<double>(info.timescale) / p.timescale
                            : 1;
    // No saved time is left ahead of the frame, so distances measured from them can't be negative.
    // When the unit goes from 1000 to 90000 ticks a second, a grid at 2000 moves to 180000.
    for (double* pts : {&p.intra.pts, &p.idr.pts, &p.previousPts, &p.basePts})
        *pts = std::min(*pts * unit, static_cast<double>(info.pts));
    if (info.timescale > 0) p.timescale = info.timescale;
}

bool CFrameType::IsTimed(const RCFrameInfo& info) const {
    return info.pts != 0 && info.timescale > 0;
}

double CFrameType::FrameDuration(const RCFrameInfo& info) const {
    return IsKnown(params.frameRate) ? static_cast<double>(info.timescale) / params.frameRate
                                     : averageDuration;
}

/// B frames need a P frame behind them: it takes the place before a key frame.
bool CFrameType::HasClosingFrame() const {
    // With an idrPeriod of 1 there is no place between key frames for a P frame.
    const HierarchicalMode mode = passes[pass].hierMode;
    return mode != HIERARCHY_NONE && mode != HIERARCHY_LAYERS_P && params.idrPeriod != 1;
}

// --- key frames ---

/// The frame's own request or one that was put off; that for an IDR frame wins.
std::uint32_t CFrameType::KeyRequest(const RCFrameInfo& info) const {
    const std::uint32_t putOff = passes[pass].keyRequest;
    return putOff == KEY_REQUEST_IDR || info.keyRequest == 0 ? putOff : info.keyRequest;
}

bool CFrameType::IsKeyFrameDue(const KeyGrid& grid, const RCFrameInfo& info) const {
    // Where a closing frame is needed, the count is met one frame early. With an idrPeriod of 30,
    // frame 29 is due and becomes the P frame; frame 30 is still due and becomes the key frame.
    const std::uint64_t closing = HasClosingFrame() && params.allIntraAreIdr;
    const bool isCounted = params.idrPeriod != 0 && params.idrPeriod != never;
    if (isCounted && info.frameNumber - grid.frame + closing >= params.idrPeriod) return true;
    if (params.keyInterval == 0 || !IsTimed(info)) return false;

    const double interval = static_cast<double>(params.keyInterval) * info.timescale / 10000;
    const double frame = FrameDuration(info);
    // A stamp may come 1/2000 of the interval early and still count, so rounding doesn't cost a
    // whole frame. In the rhythm of four, 1 s at 90000 ticks and 3000 a frame gives 89955, rounded
    // up to 32.5 frames: the key frame is the 33rd, after eight groups of four.
    double earliest = interval - interval / 2000;
    // Groups of four fit between key frames of their own rhythm.
    if (!params.allIntraAreIdr && params.idrPeriod == never && frame > 0)
        earliest = frame * (4 * std::trunc((earliest / frame + 3) / 4) + 0.5);
    if (HasClosingFrame()) earliest -= frame;
    return static_cast<double>(info.pts) - grid.pts >= earliest;
}

void CFrameType::MoveGrid(KeyGrid& grid, const RCFrameInfo& info, bool restarts) const {
    const std::uint64_t frames = info.frameNumber - grid.frame;
    const bool isCounted = params.idrPeriod != 0 && params.idrPeriod != never;
    // A key frame 65 frames after the grid, with a period of 30, moves it by 60, so the next is
    // due 25 frames later and not 30. A restart, or a key frame that came before the count was
    // full, puts the grid on the frame itself. The time below follows the same rule.
    if (!restarts && isCounted && frames >= params.idrPeriod)
        grid.frame += frames / params.idrPeriod * params.idrPeriod;
    else
        grid.frame = info.frameNumber;

    const double ticks = static_cast<double>(info.pts) - grid.pts;
    const double interval = static_cast<double>(params.keyInterval) * info.timescale / 10000;
    if (!restarts && interval > 0 && ticks >= interval)
        grid.pts += std::floor(ticks / interval) * interval;
    else
        grid.pts = static_cast<double>(info.pts);
}

// --- plain runs ---

std::uint32_t CFrameType::PlainType(const RCFrameInfo& info) {
    Pass& p = passes[pass];
    const std::uint32_t request = KeyRequest(info);
    if (request != 0 || IsKeyFrameDue(p.intra, info)) {
        const bool isIdr = request == KEY_REQUEST_IDR || IsKeyFrameDue(p.idr, info);
        p.bCountdown = params.bFrames;
        // Nothing may refer past an IDR frame: the B frames before it need a P frame of their own.
        const bool waits = p.inBRun && (isIdr || params.allIntraAreIdr);
        p.inBRun = false;
        // Only a request has to be remembered: the grids have not moved, so a key frame that was
        // due by them is due again at the next frame. That one can't wait a second time, as inBRun
        // is now false.
        p.keyRequest = waits ? request : 0;
        if (waits) return FRAME_TYPE_P;

        p.followsKeyFrame = true;
        MoveGrid(p.intra, info, request != 0);
        if (!isIdr) return FRAME_TYPE_I;
        MoveGrid(p.idr, info, request == KEY_REQUEST_IDR);
        return FRAME_TYPE_IDR;
    }

    if (params.bFrames != 0) {
        // With bFrames at 2 the countdown gives B, B, P and starts over. inBRun stays true after
        // the last B frame, until the P frame behind it is coded.
        p.inBRun = p.bCountdown != 0;
        p.bCountdown = p.inBRun ? p.bCountdown - 1 : params.bFrames;
        return p.inBRun ? FRAME_TYPE_B : FRAME_TYPE_P;
    }
    // With low delay, frames after the first are B frames that refer back only.
    const bool isP = params.lowDelay == 0 || p.followsKeyFrame;
    p.followsKeyFrame = false;
    return isP ? FRAME_TYPE_P : FRAME_TYPE_B;
}

// --- groups ---

std::uint32_t CFrameType::GroupSize() const {
    return passes[pass].hierMode == HIERARCHY_LAYERS_P ? 1u << params.temporalLayerCount
                                                       : 2 * halfGroup;
}

FrameTypeDecision CFrameType::GroupType(const RCFrameInfo& info) {
    Pass& p = passes[pass];
    std::uint32_t framesPassed = 1;
    const double duration = averageDuration > 0 ? averageDuration : FrameDuration(info);
    // Missing frames show only in the time stamps: with a duration of 3000, a gap of 9000 ticks
    // counts as 3 frames. Without a known rate each call counts as one.
    if (IsTimed(info) && IsKnown(params.frameRate) && duration > 0)
        framesPassed =
            std::max(arch::saturate<std::uint32_t>(
                         (static_cast<double>(info.pts) - p.previousPts) / duration + 0.5),
                     1u);
    p.previousPts = static_cast<double>(info.pts);
    // A decoder sees the low bits only: it loses count when half their range is missing.
    p.sinceIdr += std::clamp(framesPassed, 1u, std::max(params.maxPicOrderCntLsb / 4, 1u));

    const std::uint32_t request = KeyRequest(info);
    const bool isKey = request != 0 || IsKeyFrameDue(p.intra, info);
    const FrameTypeDecision decision =
        isKey ? KeyFrameOfGroup(info, request, framesPassed) : FrameOfGroup(info, framesPassed);
    p.inBRun = decision.type == FRAME_TYPE_B || decision.type == FRAME_TYPE_B_NON_REFERENCE;
    return decision;
}

FrameTypeDecision CFrameType::KeyFrameOfGroup(const RCFrameInfo& info, std::uint32_t request,
                                              std::uint32_t framesPassed) {
    Pass& p = passes[pass];
    const bool isIdr = request == KEY_REQUEST_IDR || params.allIntraAreIdr;
    // A request can't wait, except where it would cut off B frames that wait themselves.
    const bool mayWait = request == 0 ? HasClosingFrame() : isIdr && p.inBRun;
    // The request is used up here, unless the closing P frame below has to pass it on. isClosed
    // then sends the next frame straight to the key frame.
    p.keyRequest = 0;
    if (mayWait && !p.isClosed) {
        p.isClosed = true;
        p.keyRequest = request;
        // The other half group starts here.
        p.position = halfGroup - ((p.position + framesPassed) & halfGroup);
        // The place is now 0 or 4, both in a low layer. With one frame passed, position 2 leads to
        // 4 and position 6 to 0.
        return {FRAME_TYPE_P, layers[params.temporalLayerCount][p.position],
                layers[mostLayers][p.position], true};
    }

    p.isClosed = false;
    p.position = 0;
    p.intra = p.idr = {info.frameNumber, static_cast<double>(info.pts)};
    p.basePts = static_cast<double>(info.pts);
    // Groups may change their kind only here, where no B frame waits for a P frame. The mode has
    // to be 0 as well, or TypeAt could still give B frames at places 2 and 6.
    if (p.transitionToPOnly) {
        p.hierMode = HIERARCHY_LAYERS_P;
        p.temporalLayerMode = 0;
    }
    return {isIdr ? FRAME_TYPE_IDR : FRAME_TYPE_I, 0, 0, false};
}

FrameTypeDecision CFrameType::FrameOfGroup(const RCFrameInfo& info, std::uint32_t framesPassed) {
    Pass& p = passes[pass];
    const std::uint32_t count = params.temporalLayerCount;
    p.position += framesPassed;

    // Where frames are missing, the next half group starts early, also for one if B frames wait for
    // it.
    const bool isAwaited = HasClosingFrame() && p.position % halfGroup < framesPassed;
    // The remainder is below framesPassed when the step has reached or crossed a multiple of four.
    // From position 3 with two frames passed, 5 % 4 = 1 is below 2, so position goes on to 8 and a
    // P frame comes now. Without a gap the rounding changes nothing.
    if (isAwaited || framesPassed >= halfGroup) p.position = arch::round_up(p.position, halfGroup);
    // From 12 missed places on, the pattern is given up for this frame, which goes to the base
    // layer.
    if (framesPassed / halfGroup > 2) return {FRAME_TYPE_P, 0, 0, false};

    const std::uint32_t place = p.position % GroupSize();
    if (IsKnown(params.frameRate))
        return {TypeAt(place), layers[count][place], layers[mostLayers][place], false};

    // Only time tells the base frames.
    if (IsTimed(info) && IsKnown(params.baseFrameRate) &&
        static_cast<double>(info.pts) - p.basePts >=
            static_cast<double>(info.timescale) / params.baseFrameRate) {
        p.basePts = static_cast<double>(info.pts);
        p.position = 0;
        return {FRAME_TYPE_P, 0, 0, false};
    }
    // Layer 0 is left to the frames chosen by time above, so even place 0 gets layer 1 if there is
    // one. With two layers above the base, places 1 to 4 get layers 2, 2, 2 and 1.
    const std::uint32_t level = place % 2 ? 3 : place % halfGroup ? 2 : 1;
    const std::uint32_t layer = level == 1 ? count != 0 : std::min(count, level);
    return {TypeAt(place), static_cast<std::uint16_t>(layer), static_cast<std::uint16_t>(level),
            false};
}

std::uint32_t CFrameType::TypeAt(std::uint32_t place) const {
    const Pass& p = passes[pass];
    if (place % halfGroup == 0) return FRAME_TYPE_P;
    if (place % 2 != 0) return p.hierMode == HIERARCHY_LAYERS_P ? FRAME_TYPE_P : FRAME_TYPE_B;
    // Places 2 and 6, in the middle of a half group, are B frames in a full B hierarchy or from a
    // certain layer mode on: 1 with a single layer above the base, otherwise 2.
    const bool isB = p.hierMode == HIERARCHY_B ||
                     p.temporalLayerMode > (params.temporalLayerCount == 1 ? 0u : 1u);
    return isB ? FRAME_TYPE_B_NON_REFERENCE : FRAME_TYPE_P;
}
