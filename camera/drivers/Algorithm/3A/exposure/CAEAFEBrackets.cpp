// From a plan to a batch of exposures.

#include "camera/drivers/Algorithm/3A/exposure/Bracketer.h"

#include "camera/records/channels.h"

#include <bit>
#include <tuple>

using namespace aaa;
using namespace aaa::exposure;

namespace {

// How a frame's exposure is worked out, leaving aside whether one camera or a pair takes it. Each
// kind other than none leads to one Bracketer call in GetMetaDataBracketing; none makes the batch
// refused.
enum class BracketKind { none, steps, still, stabilised, manual };

struct BracketMode {
    BracketKind kind;
    bool dual = false;
};
// Indexed directly by plan.mode, so the order of the entries has to follow the values of the
// bracket modes. Entry 4 is none: a plan with that mode is refused unless its manual flag is set.
constexpr BracketMode bracket_modes[] = {
    {BracketKind::steps},        {BracketKind::steps},       {BracketKind::still},
    {BracketKind::stabilised},   {BracketKind::none},        {BracketKind::steps, true},
    {BracketKind::steps, true},  {BracketKind::still, true}, {BracketKind::stabilised, true},
    {BracketKind::manual, true},
};

// The manual flag wins over the table and gives a single-camera manual bracket, except for
// AE_BRACKET_MODE_DUAL_MANUAL, which keeps its table entry and so stays dual. A mode past the
// table's end becomes none instead of reading out of bounds.
BracketMode mode_of(const sAEBracketingParams::Plan& plan) {
    if (plan.manual && plan.mode != AE_BRACKET_MODE_DUAL_MANUAL) return {BracketKind::manual};
    return plan.mode < std::size(bracket_modes) ? bracket_modes[plan.mode]
                                                : BracketMode{BracketKind::none};
}

/// With the infrared camera as the partner.
constexpr bool is_rgbir(u32 mode) {
    // An inclusive range test, so it relies on the values between the two modes all being ones
    // that can run with infrared.
    return mode >= AE_BRACKET_MODE_DUAL_AUTO && mode <= AE_BRACKET_MODE_DUAL_SIS;
}

/// One camera's arrays of a plan.
struct PlanSide {
    // These point into the caller's plan and own nothing. They are indexed by a frame's place in
    // the whole plan, not by its slot in the batch.
    const s16* steps;
    const u32* times;
    const u16* gains;
    const s16* focus;
};
// Own belongs to the camera that the batch's metadata describes, partner to the other one of the
// pair.
struct PlanSides {
    PlanSide own, partner;
};
// Decides which of the plan's two sets of arrays belongs to the camera being served. Exposure and
// focus both go through here, so a camera gets its steps and its lens offsets from the same side.
PlanSides sides_of(const sAEBracketingParams& params, const sMetaData& meta) {
    const auto& all = params.exposures;
    const PlanSide first = {all.evSteps, all.times, all.gains, params.focus.focusDelta};
    const PlanSide second = {all.evStepsPartner, all.exposuresPartner, all.gainsPartner,
                             params.focus.focusDeltaPartner};
    // The sides swap only for a dual plan without infrared, when this camera is not the preview's
    // master. The plan's first arrays are the master's, so the secondary camera has to read the
    // partner arrays as its own.
    const bool secondary =
        mode_of(params.plan).dual && !params.plan.withInfrared && !meta.masterCamPreview;
    return secondary ? PlanSides{second, first} : PlanSides{first, second};
}

/// The lines in the log about a batch's frames.
class BracketLog : Part {
  public:
    // Keeps a reference to the limits, which must outlive the log. The batch builders make it as a
    // temporary for a single call.
    BracketLog(const CObject& core, const Limits& sensor) : Part(core), limits(sensor) {}

// Expands to the arguments for "(%lld): exp %d (%f)" in that order; a change here has to be
// matched in each format string that uses it.
#define FIGURES(set) ll(set.currentEIT), set.exposure, Us(set.exposure)
#define GAIN(set) set.analogGain, Gain(set.analogGain)
    // Kinds without a branch, which are manual and single-camera steps, write nothing. The dual
    // test comes before the single one for still and stabilised, as the plain test would match
    // pairs too.
    void Planned(BracketMode mode, const EITUpdateParams& own, const EITUpdateParams& other) const {
        const int index = own.bracketIndex;
        if (mode.kind == BracketKind::steps && mode.dual) {
            AE_MESSAGE(
                "#%d Dual Auto Bracketing Master (%lld): exp %d (%f), v %u, gain 0x%x (%f)\n",
                index, FIGURES(own), own.vFrameSize, GAIN(own));
            AE_MESSAGE("#%d Dual Auto Bracketing Slave  (%lld): exp %d (%f), gain 0x%x (%f)\n",
                       index, FIGURES(other), GAIN(other));
        } else if (mode.kind == BracketKind::still && mode.dual) {
            AE_MESSAGE("#%d Dual SIS Bracketing Master (%lld): exp %d (%f), gain 0x%x (%f)\n",
                       index, FIGURES(own), GAIN(own));
            AE_MESSAGE("#%d Dual SIS Bracketing Slave  (%lld): exp %d (%f), gain 0x%x (%f)\n",
                       index, FIGURES(other), GAIN(other));
        } else if (mode.kind == BracketKind::still) {
            AE_MESSAGE("#%d SIS Bracketing (%lld): exp %d (%f), gain 0x%x (%f)\n", index,
                       FIGURES(own), GAIN(own));
        } else if (mode.kind == BracketKind::stabilised && mode.dual) {
            AE_MESSAGE("Dual OIS M (%lld): exp %d (%.1f), gain 0x%x (%.2f) vSize %d", FIGURES(own),
                       GAIN(own), own.vFrameSize);
            AE_MESSAGE("Dual OIS S (%lld): exp %d (%.1f), gain 0x%x (%.2f) vSize %d",
                       FIGURES(other), GAIN(other), other.vFrameSize);
        } else if (mode.kind == BracketKind::stabilised) {
            AE_MESSAGE("#%d OIS Bracketing (%d), (%lld): exp %d (%f), gain 0x%x (%f)\n", index,
                       own.bracketTag, FIGURES(own), GAIN(own));
        }
    }
    void WithInfrared(bool still, const EITUpdateParams& own, const EITUpdateParams& ir,
                      u32 strobe) const {
        const int index = own.bracketIndex;
        if (still) {
            AE_MESSAGE("#%d Dual SIS BKT RGB (%lld): exp %d (%f), v %u, gain 0x%x (%f)\n", index,
                       FIGURES(own), own.vFrameSize, GAIN(own));
            AE_MESSAGE("#%d Dual SIS BKT IR: exp %d (%f), gain 0x%x, strobe %d\n", index,
                       ir.exposure, Us(ir.exposure), ir.analogGain, strobe);
        } else {
            AE_MESSAGE("#%d Dual HDR BKT RGB exp %f us, v %u, gain 0x%x\n", index, Us(own.exposure),
                       own.vFrameSize, own.analogGain);
            AE_MESSAGE("#%d Dual HDR BKT IR: exp %d (%f), gain 0x%x, strobe %d\n", index,
                       ir.exposure, Us(ir.exposure), ir.analogGain, strobe);
        }
    }
#undef FIGURES
#undef GAIN

// A second meaning for the same name, for the unified lines: seven arguments that match "[%d] tp
// %d v %u" followed by the two exposures and the two gains.
#define FIGURES(set)                                                                               \
    set.bracketIndex, set.frameTag, set.vFrameSize, Us(set.exposure), Us(set.sifrShutter),         \
        Gain(set.analogGain), Gain(set.sifrAG)
    void Unified(const EITUpdateParams& own, const EITUpdateParams& other,
                 const sAEUnifiedBracketingParams::Partner& planned, float scale) const {
        AE_MESSAGE("PreviewMaster[%d] tp %d v %u, exp (%.1f, %.1f) us, gain (%.2f, %.2f)",
                   FIGURES(own));
        if (planned.infrared)
            AE_MESSAGE("PreviewSlaveIR[%d] v %u, exp %f us, gain %f, pat %d", other.bracketIndex,
                       other.vFrameSize, Us(other.exposure), Gain(other.analogGain),
                       planned.strobe);
        else
            AE_MESSAGE(
                "PreviewSlave[%d] tp %d v %u, exp (%.1f, %.1f) us, gain (%.2f, %.2f), m/s %f\n",
                FIGURES(other), scale);
    }
#undef FIGURES

  private:
    // Multiplying by 1e6 makes the product a double, so it can't overflow 32 bits. At a pixel
    // clock of 24,000,000, 240,000 ticks give 10,000 us.
    double Us(u32 ticks) const { return quotient(ticks * 1e6, limits.pixelClock); }
    static double Gain(u16 gain) { return double(gain) / unity; }

    const Limits& limits;
};

constexpr u32 infrared_partner_lines = 348;

} // namespace

// --- around a bracket ----------------------------------------------------------------------------

void CAEAFE::SetBracketingConstraints(u32 longestMs, s16 gainCap) {
    Limits& limits = s.limits;
    flash.StoreAEParamsWithFlashOff();
    extras.ev0RatioSaved = s.ev0Ratio;
    extras.savedTimes = {limits.maxEITOfOneFrame, limits.maxITimeAtMaxFrame};
    extras.savedGains = {limits.maxAGC, limits.maxHighAGC};
    // The product is taken in 64 bits: 200 ms at a clock of 24,000,000 is 4,800,000,000 before the
    // division, too much for 32 bits, and 4,800,000 ticks after it.
    if (longestMs != 0) limits.LimitIntegrationTime(u64{limits.pixelClock} * longestMs / 1000);
    if (gainCap != 0) {
        limits.maxAGC = limits.maxHighAGC = u16(gainCap);
        // The exposure mode ranges are worked out anew because the gain limits have just changed
        // under them.
        limits.InitExposureModeRanges();
    }
}

// Undoes SetBracketingConstraints and relies on its saved values, so it may only follow that call.
// The ranges are rebuilt after both the times and the gains are back, so that they don't mix
// narrowed and full limits.
void CAEAFE::RestoreBracketingConstraints() {
    std::tie(s.limits.maxEITOfOneFrame, s.limits.maxITimeAtMaxFrame) = extras.savedTimes;
    std::tie(s.limits.maxAGC, s.limits.maxHighAGC) = extras.savedGains;
    s.limits.InitExposureModeRanges();
    s.limits.paramsChanged = true;
    s.ev0Ratio = extras.ev0RatioSaved;
    // Until exposure runs again, a still's preparation or a lock takes this set for the preview's.
    s.curParams = flash.flashOff.set;
}

// Checks the batch's range before a builder writes any frame. With start below end known, the
// subtraction in the second check can't wrap. Extra is for frames the caller needs room for beyond
// the batch's own.
bool CAEAFE::BatchFits(const Batch& batch, u32 extra) const {
    AE_REQUIRE(batch.start < batch.end && batch.end <= AE_BRACKETING_CAPTURE_MAX);
    AE_REQUIRE(batch.end - batch.start + extra <= AE_BRACKETING_CAPTURE_MAX);
    return true;
}

// Fills in the batch's header once its frames are written. It runs before GetMetaData in each
// builder and also resets focusMoveCount, so AdjustBracketingVsizeForFocus has to come later.
void CAEAFE::DescribeBatch(const Batch& batch, u32 mode, u8 hostFlag) {
    sAEMetaDataExt& ae = batch.ae;
    ae.bracketingCapture = 1;
    ae.bracketMode = u8(mode);
    ae.bracketFlag = hostFlag;
    ae.bracketFrameCount = batch.end - batch.start;
    ae.focusMoveCount = 0;
    // In this mode the frames lie in a camera's own block and not in the pair's arrays, so
    // GetMetaDataMultiChUnifiedBracketing chains them itself.
    if (mode == AE_BRACKET_MODE_MULTI_CHANNEL) return;
    Bracketer::Chain({ae.pair.masterFrames, ae.bracketFrameCount});
    Bracketer::Chain({ae.pair.slaveFrames, ae.bracketFrameCount});
}

// Clears the requests and counts but still hands out metadata, so the host gets an answer that
// holds no bracket. With bracketingCapture at zero, AdjustBracketingVsizeForFocus leaves the
// frames alone. It returns false so that a builder can return its result directly.
bool CAEAFE::RefuseBatch(const Batch& batch) {
    s.curParams.request = batch.ae.updateFlags = 0;
    batch.ae.bracketingCapture = batch.ae.bracketFrameCount = batch.ae.focusMoveCount = 0;
    CAEAFE::GetMetaData(batch.meta, batch.ae, batch.host);
    return false;
}

// --- plans ---------------------------------------------------------------------------------------

bool CAEAFE::Knows(const sAEBracketingParams::Plan& plan) {
    // With infrared, only the mode's range counts and the manual flag is not looked at; otherwise
    // the table and that flag decide.
    return plan.withInfrared ? is_rgbir(plan.mode) : mode_of(plan).kind != BracketKind::none;
}

// Builds the batch in three stages: work out each frame in s.curParams, copy it into the master
// slot and derive the partner from it, then describe and publish the batch. Since s.curParams is
// reused, each frame starts from the one before, and the last one stays there afterwards.
bool CAEAFE::GetMetaDataBracketing(const Batch& batch, const sAEBracketingParams& params,
                                   const SensorConfigParams& own,
                                   const SensorConfigParams& partner) {
    const BracketMode mode = mode_of(params.plan);
    if (mode.kind == BracketKind::none)
        AE_ERROR("%s: refused: bracketing mode %d", NameGet(), params.plan.mode);
    if (mode.kind == BracketKind::none || !BatchFits(batch)) return RefuseBatch(batch);
    Follow(batch.meta);
    const Bracketer bracketer(*this, s, batch, params.plan.mode, params.plan.count);
    const PlanSides sides = sides_of(params, batch.meta);
    const bool tele = batch.meta.channel == TELE_CAM_CH;
    using enum camera::LongFrameGain;
    const bool wideGain =
        s.board.long_frame_gain == always || (mode.dual && s.board.long_frame_gain == in_pairs);

    // Works out one frame for either camera. For the partner the sides trade places and the
    // sensitivity ratio applies, except in a manual bracket, whose times and gains are given for
    // each camera.
    const auto expose = [&](EITUpdateParams& set, u32 index, bool forPartner) {
        const PlanSide& side = forPartner ? sides.partner : sides.own;
        const PlanSide& other = forPartner ? sides.own : sides.partner;
        const bool scales = forPartner && mode.kind != BracketKind::manual;
        const float scale = scales ? quotient(partner.sensitivity, own.sensitivity) : 1;
        // A manual bracket has no steps, so their array isn't read and the step, and with it the
        // tag, is 0.
        const s16 step = mode.kind != BracketKind::manual ? side.steps[index] : 0;
        if (mode.kind == BracketKind::steps) bracketer.Step(set, step, scale);
        // Exactly one camera of the pair is the tele one, so the flag flips for the partner: on
        // the tele channel it is true for the master and false for the partner, and on another
        // channel the reverse.
        if (mode.kind == BracketKind::still) bracketer.Still(set, tele != forPartner, scale);
        if (mode.kind == BracketKind::stabilised)
            bracketer.Stabilised(set, step, tele != forPartner, wideGain, scale);
        if (mode.kind == BracketKind::manual)
            bracketer.Manual(set, side.times[index], side.gains[index],
                             mode.dual ? std::optional(other.times[index]) : std::nullopt);
        bracketer.Finish(set, index, scale);
        // The tag keeps only the low eight bits, so a step of -2 is stored as 254. For the steps
        // kind, bracketEV keeps the signed value.
        set.bracketTag = u8(step);
        if (mode.kind == BracketKind::steps) set.bracketEV = step;
    };
    // The index counts through the whole plan, while slots start at 0 in each batch: with a start
    // of 2 and an end of 5, plan entry 3 goes to slot 1.
    for (u32 index = batch.start; index < batch.end; ++index) {
        expose(s.curParams, index, false);
        EITUpdateParams& master = batch.ae.pair.masterFrames[index - batch.start] = s.curParams;
        // Clearing the slot first means that a single-camera bracket leaves no partner frame
        // behind from an earlier batch.
        EITUpdateParams& slave = batch.ae.pair.slaveFrames[index - batch.start] = {};
        if (mode.dual) {
            // The partner starts as a copy of the master and is then worked out in its own slot,
            // so s.curParams stays the master's for the next frame.
            expose(slave = master, index, true);
            if (mode.kind == BracketKind::manual && !master.sifrOn) slave.sifrOn = 0;
            if (mode.kind == BracketKind::still)
                slave.vFrameSize = std::min(std::max(master.vFrameSize, slave.vFrameSize),
                                            s.limits.maxVirtFrmHeight);
            else
                Bracketer::SameLength(master, slave);
        }
        BracketLog(*this, s.limits).Planned(mode, master, slave);
    }
    DescribeBatch(batch, params.plan.mode, params.plan.hostFlag);
    GetMetaData(batch.meta, batch.ae, batch.host);
    return true;
}

// The visible camera's frames follow the plan's steps or the still rule. Each infrared partner
// starts as a copy of its master, so it keeps the master's place in the bracket, and Infrared then
// sets it up with the plan's strobe.
bool CAEAFE::GetMetaDataRGBIRBracketing(const Batch& batch, const sAEBracketingParams& params) {
    const u32 mode = params.plan.mode;
    const bool known = is_rgbir(mode);
    if (!known) AE_ERROR("%s: Wrong type of bracketing mode (%d) go to RGB+IR", NameGet(), mode);
    if (!known || !BatchFits(batch)) return RefuseBatch(batch);
    Follow(batch.meta);
    const Bracketer bracketer(*this, s, batch, mode, params.plan.count);
    const bool still = mode == AE_BRACKET_MODE_DUAL_SIS;
    EITUpdateParams& set = s.curParams;
    for (u32 index = batch.start; index < batch.end; ++index) {
        const s16 step = params.exposures.evSteps[index];
        const u32 strobe = params.infrared.irStrobe[index];
        // The flag isn't flipped here as it is for a pair of rear cameras, because the frame
        // worked out is always that of the batch's own channel.
        if (still)
            bracketer.Still(set, batch.meta.channel == TELE_CAM_CH);
        else
            bracketer.Step(set, step);
        bracketer.Finish(set, index);
        set.bracketTag = u8(step);
        if (!still) set.bracketEV = step;
        batch.ae.pair.masterFrames[index - batch.start] = set;
        EITUpdateParams& slave = batch.ae.pair.slaveFrames[index - batch.start] = set;
        bracketer.Infrared(slave, bracketer.infrared_partner_ticks, infrared_partner_lines, index,
                           strobe);
        BracketLog(*this, s.limits).WithInfrared(still, set, slave, strobe);
    }
    // The frames already hold their own copies, so this clears the two flags only in s.curParams,
    // which GetMetaData and later exposure work start from.
    set.sifrOn = set.sifrTurningOff = 0;
    batch.ae.irMarker = -1;
    DescribeBatch(batch, mode, params.plan.hostFlag);
    GetMetaData(batch.meta, batch.ae, batch.host);
    return true;
}

// Each plan frame is worked out in s.curParams and copied to the master slot. For a dual plan the
// partner is then derived from that copy, either as an infrared frame or scaled by the sensitivity
// ratio; otherwise its slot stays cleared.
bool CAEAFE::GetMetaDataUnifiedBracketing(const Batch& batch,
                                          const sAEUnifiedBracketingParams& plan,
                                          const SensorConfigParams& own,
                                          const SensorConfigParams& partner) {
    const bool dual = plan.mode == AE_BRACKET_MODE_DUAL_UNIFIED;
    const bool known = dual || plan.mode == AE_BRACKET_MODE_UNIFIED;
    if (!known)
        AE_ERROR("%s: Wrong type of bracketing mode (%d) go to RGB+IR", NameGet(), plan.mode);
    if (!known || !BatchFits(batch)) return RefuseBatch(batch);
    Follow(batch.meta);
    // A pair's bracket goes by the other rear camera's tables.
    const u32 camera = dual ? batch.meta.channel != TELE_CAM_CH : batch.meta.channel;
    const float scale = quotient(partner.sensitivity, own.sensitivity);
    const Bracketer bracketer(*this, s, batch, plan.mode, plan.count);
    EITUpdateParams& set = s.curParams;
    batch.ae.ir.irExposure = 0;
    for (u32 index = batch.start; index < batch.end; ++index) {
        bracketer.Unified(set, plan.frames[index], camera);
        bracketer.Finish(set, index);
        EITUpdateParams& master = batch.ae.pair.masterFrames[index - batch.start] = set;
        EITUpdateParams& slave = batch.ae.pair.slaveFrames[index - batch.start] = {};
        if (!dual) continue;

        const sAEUnifiedBracketingParams::Partner& planned = plan.partnerFrames[index];
        // Copied after Finish, so the partner already has its bracket index; the frame tag is then
        // replaced by the partner's own.
        slave = set;
        slave.frameTag = planned.frameTag;
        if (planned.infrared) {
            bracketer.Infrared(slave, bracketer.infrared_partner_ticks, infrared_partner_lines,
                               index, planned.strobe);
        } else {
            bracketer.Scale(slave, scale); // its place in the bracket is its master's
            // The copied value was the master's, so it has to be computed again once Scale has
            // changed the partner's exposure.
            slave.currentEIT = ComputeEIT(slave, s.ev0Ratio);
        }
        Bracketer::SameLength(master, slave);
        BracketLog(*this, s.limits).Unified(master, slave, planned, scale);
    }
    set.sifrOn = set.sifrTurningOff = 0;
    batch.ae.irMarker = -1;
    DescribeBatch(batch, plan.mode, plan.hostFlag);
    GetMetaData(batch.meta, batch.ae, batch.host);
    return true;
}

// Fills the block of one camera, chosen by dataIdx, so several calls build up one set of metadata.
// MultiChBracketingSetFrameTime can even out the frame lengths once the blocks of all the cameras
// are filled.
bool CAEAFE::GetMetaDataMultiChUnifiedBracketing(const Batch& batch, u32 channelCount, u32 dataIdx,
                                                 const sCIspCmdChChannelBracketingParams& plan,
                                                 bool hostFlag) {
    // The checks sit in a lambda that yields a bool, so a bad block number leads to RefuseBatch
    // like any other bad batch. This has to happen before dataIdx picks a block.
    const auto hasBlock = [&] {
        AE_REQUIRE(dataIdx < CISP_AE_BRACKETING_CHANNEL_COUNT_MAX);
        AE_REQUIRE(channelCount <= CISP_AE_BRACKETING_CHANNEL_COUNT_MAX);
        return true;
    };
    if (!hasBlock() || !BatchFits(batch)) return RefuseBatch(batch);
    Follow(batch.meta);
    constexpr u32 infraredCamera = 3, modeSwitchUs = 15'000;
    const Bracketer bracketer(*this, s, batch, AE_BRACKET_MODE_MULTI_CHANNEL, batch.end);
    auto& block = batch.ae.multi.channels[dataIdx];
    EITUpdateParams& set = s.curParams;
    // Only block 0 starts this value from zero. Calls for other blocks keep what is there, so
    // block 0 has to be filled first.
    if (dataIdx == 0) batch.ae.ir.irExposure = 0;
    for (u32 index = batch.start; index < batch.end; ++index) {
        const auto& frame = plan.frames[index];
        EITUpdateParams& slot = block.frames[index - batch.start];
        if (plan.channelMode == infraredCamera) {
            // An infrared frame is built straight in its slot, and the loop moves on without
            // Finish, so s.curParams is the same for each frame of the batch.
            bracketer.Infrared(slot = set, bracketer.infrared_partner_ticks, infrared_partner_lines,
                               index, frame.strobe);
            slot.frameTag = frame.frameTag;
            continue;
        }
        if (frame.type == AE_UNIFIED_FRAME_EXPLICIT)
            bracketer.Explicit(set, frame);
        else
            bracketer.Unified(set, frame, plan.channelMode);
        bracketer.Finish(set, index);
        // The whole set is copied before the fields below are written, or the copy would overwrite
        // them. They go to the slot alone and don't carry over to the next frame.
        slot = set;
        slot.gainLimit = frame.agLimit;
        slot.frameUserData[0] = frame.userData;
        // The limit's 32 bits are passed on unchanged, with no numeric conversion.
        slot.frameUserData[1] = std::bit_cast<u32>(frame.agLimit);
        slot.modeSwitchFrame = frame.modeSwitchFrame;
        // A frame that switches the sensor's mode is lengthened by 15 ms. At a clock of
        // 300,000,000 and 3,000 ticks a line that is 1,500 lines, so 2,000 lines become 3,500, up
        // to longest_frame.
        if (frame.modeSwitchFrame == 1)
            slot.vFrameSize = u32(std::min<u64>(
                slot.vFrameSize + s.limits.LinesRoundedUp(s.limits.Ticks(modeSwitchUs)),
                longest_frame));
    }
    block.channelMode = plan.channelMode;
    batch.ae.multi.channelCount = s32(channelCount);
    batch.ae.irMarker = -1;
    DescribeBatch(batch, AE_BRACKET_MODE_MULTI_CHANNEL, hostFlag);
    // Needs the frame count that DescribeBatch has just set.
    Bracketer::Chain({block.frames, batch.ae.bracketFrameCount});
    set.request = request_all;
    GetMetaData(batch.meta, batch.ae, batch.host);
    return true;
}

// --- frame lengths -------------------------------------------------------------------------------

void CAEAFE::MultiChBracketingSetFrameTime(sAEMetaDataExt& ae) {
    if (ae.bracketMode != AE_BRACKET_MODE_MULTI_CHANNEL) return;
    // A negative count gives an empty span and one that is too large stops at the array's end.
    const std::span cameras(
        ae.multi.channels, std::clamp<s32>(ae.multi.channelCount, 0, std::size(ae.multi.channels)));
    for (u32 k = 0; k < std::min<u32>(ae.bracketFrameCount, AE_BRACKETING_CAPTURE_MAX); ++k) {
        u32 longest = 0;
        for (const auto& camera : cameras)
            longest = std::max(longest, camera.frames[k].vFrameSize);
        for (auto& camera : cameras)
            camera.frames[k].vFrameSize = longest;
    }
}

// Runs on a batch that is already built, and lengthens frames after which the lens moves. Running
// it twice would add the room twice.
void CAEAFE::AdjustBracketingVsizeForFocus(const Batch& batch, const sAEBracketingParams& params) {
    sAEMetaDataExt& ae = batch.ae;
    ae.focusMoveCount = 0;
    if (!ae.bracketingCapture || !BatchFits(batch)) return;
    constexpr u32 lensMoveUs = 16'000;
    const u64 moveLines = s.limits.LinesRoundedUp(s.limits.Ticks(lensMoveUs));
    const PlanSides sides = sides_of(params, batch.meta);

    // The lens moves after a frame's read-out, and has to rest before the next exposure starts.
    const auto makeRoom = [&](EITUpdateParams* frame, const s16* deltas, u32 index) {
        // Last refers to the whole plan, not the batch, and keeps deltas[index + 1] inside the
        // array.
        const bool last = index + 1 >= std::min<u32>(params.plan.count, AE_BRACKETING_CAPTURE_MAX);
        frame->focusDelta = deltas[index];
        frame->focusMove = 0;
        frame->request &= ~AE_REQUEST_FOCUS;
        // The lens counts as being at 0 before the first frame. With offsets 0, 5, 5, 0, frames 1
        // and 3 request a move.
        if (deltas[index] != (index != 0 ? deltas[index - 1] : 0))
            frame->request |= AE_REQUEST_FOCUS;
        // After the plan's last frame the lens returns to 0. With offsets 0, 5, 5, 0, frames 0 and
        // 2 get longer, as the offset changes after each of them.
        if (deltas[index] == (last ? 0 : deltas[index + 1])) return;
        // The frame after the bracket uses the exposure in the batch's metadata. Within the batch
        // the comparison serves as an index: 1 picks the next slot, while 0 falls back on this
        // frame's own exposure when the next one belongs to a later batch.
        const u32 next = last ? batch.meta.ae.exposure : frame[index + 1 < batch.end].exposure;
        frame->vFrameSize = limit32(frame->vFrameSize + moveLines + s.limits.LinesRoundedUp(next));
    };
    EITUpdateParams* const master = ae.pair.masterFrames;
    EITUpdateParams* const slave = ae.pair.slaveFrames;
    for (u32 index = batch.start, k = 0; index < batch.end; ++index, ++k) {
        makeRoom(master + k, sides.own.focus, index);
        makeRoom(slave + k, sides.partner.focus, index);
        // Both cameras need their room first, as either lens may be the one that moves.
        Bracketer::SameLength(master[k], slave[k]);
    }
    // Looks at the batch's first slot, so a later batch that starts with the lens away from 0 is
    // marked too. It has to follow the loop, which clears focusMove in each frame.
    if (master->focusDelta != 0 || slave->focusDelta != 0)
        ae.focusMoveCount = master->focusMove = slave->focusMove = 1;
}
