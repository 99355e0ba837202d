// The infrared camera's sequences of exposed frames and short ones with a projector's pattern.

#include "camera/drivers/Algorithm/3A/exposure/Bracketer.h"
#include "camera/drivers/Algorithm/3A/exposure/CAEAFEIR.h"

using namespace aaa;
using namespace aaa::exposure;

namespace {

/// The patterns of a plan's short frames.
struct Patterns {
    u32 single;    ///< by itself, or ahead of the pairs
    u32 odd, even; ///< in a pair, by its number
    u32 withParam; ///< in a pair that has a parameter
};

// Selectors count from 1. A 0 wraps to the largest number and, like one past the table, falls back
// to a choice by the face. A selector A of 3 gives 6 for the single frame and 7 for all pairs; a 0
// gives 5 for the single frame and, with a good face, 4 for the pairs.
Patterns patterns_of(const sAEBracketingParams::Infrared& plan, bool goodFace, bool forceType5) {
    const u32 byFace = goodFace ? 4 : 5;
    constexpr Patterns selectA[] = {{6, 6, 6, 0}, {5, 5, 5, 0}, {6, 7, 7, 0},
                                    {5, 4, 4, 0}, {6, 6, 7, 0}, {5, 5, 4, 0}};
    constexpr u32 selectB[] = {6, 5, 7, 4};
    const u32 a = plan.strobeSelectA - 1, b = plan.strobeSelectB - 1;
    Patterns patterns = a < std::size(selectA) ? selectA[a] : Patterns{5, byFace, byFace, 0};
    patterns.withParam = b < std::size(selectB) ? selectB[b] : byFace;
    // The single pattern needs no such step, as no row above gives it a 4.
    for (u32* const pattern : {&patterns.odd, &patterns.even, &patterns.withParam})
        if (forceType5 && *pattern == 4) *pattern = 5;
    return patterns;
}

constexpr bool is_infrared_mode(u32 mode) {
    // The range test relies on the order of the mode constants; the LED probe pairs lie outside it
    // and are named separately.
    return (mode >= AE_BRACKET_MODE_IR_PLANNED && mode <= AE_BRACKET_MODE_IR_PROJECTOR) ||
           mode == AE_BRACKET_MODE_IR_LED_PROBE_PAIRS;
}

} // namespace

/// Appends frames to a batch.
class CAEAFEIR::BatchWriter {
  public:
    // Keeps references to the core, the batch and the parameters, so a writer must not outlive the
    // call that made it. The bracketer is told of one frame more than planned when a short frame
    // leads.
    BatchWriter(CAEAFEIR& core, const Batch& batch, const sAEBracketingParams& params,
                const Exposed& exposed)
        : core_(core), limits(core.s.limits), batch_(batch), params_(params), plan(params.infrared),
          exposed_(exposed), lead_(params.plan.mode == AE_BRACKET_MODE_IR_LED_PROBE_PAIRS),
          bracketer_(core, core.s, batch, params.plan.mode, params.plan.count + lead_),
          patterns_(core.settings.irForceType6
                        ? Patterns{6, 6, 6, 6}
                        : patterns_of(plan, exposed.faceMetric > good_face_metric,
                                      core.settings.irForceType5)) {}

    /// Frames without a time or a gain of their own get the base's.
    void Planned(u32 baseTicks, u16 baseGain) {
        const auto& planned = params_.exposures;
        // The index i runs through the whole plan, while the writer's own count starts at 0 for
        // the batch's arrays.
        for (u32 i = batch_.start; i < batch_.end; ++i) {
            const u32 strobe = plan.irStrobe[i],
                      extra = limits.RoundedTicks(planned.irFrameExtraUs[i]);
            // A time of 0 stays 0 through the minimum and so still selects the base's. With a
            // limit of 4000 µs, a planned 5000 becomes 4000.
            const u32 time = std::min(planned.times[i], core_.LitLimit());
            // Metered strobes get a real exposure. Others show a pattern, for which the fixed
            // short time at unity gain is used along with the pair's parameter.
            if (is_metered(strobe))
                Add(AE_BRACKET_MODE_IR_PLANNED, time != 0 ? limits.RoundedTicks(time) : baseTicks,
                    planned.gains[i] != 0 ? planned.gains[i] : baseGain, {strobe}, extra);
            else
                Add(AE_BRACKET_MODE_IR_PLANNED, core_.ShortFrameExposure(), unity,
                    {strobe, plan.irPairParam[i]}, extra);
        }
    }

    void ProbePairs() {
        // This frame comes on top of the planned ones, which is why CanPlay counts one more for
        // this mode.
        if (lead_) ShortFrame();
        Random random(u16(core_.services_.time_code()));
        // CanPlay has made sure that the number of frames is even, so the division drops none.
        for (int pair = 0; pair < (batch_.end - batch_.start) / 2; ++pair) {
            const u32 pattern = pair % 2 == 0 ? patterns_.even : patterns_.odd;
            const u16 param = plan.irPairParam[pair];
            // Mode 1 draws the order of each pair at random, mode 2 takes it from the plan, and in
            // other modes the exposed frame comes first.
            const bool shortFirst = plan.probeMode == 1
                                        ? random.next() & 1
                                        : plan.probeMode == 2 && plan.irPairShortFirst[pair] == 1;
            if (!shortFirst) AddExposed(AE_BRACKET_MODE_IR_PROBE_PAIRS, pattern);
            // A parameter of 0 means none, and the probe then uses the pair's own pattern.
            AddProbe(AE_BRACKET_MODE_IR_PROBE_PAIRS, param == 0 ? pattern : patterns_.withParam,
                     param);
            if (shortFirst) AddExposed(AE_BRACKET_MODE_IR_PROBE_PAIRS, pattern);
            // Advanced only after both frames, so that they carry the same number. It lives in the
            // settings and runs on from batch to batch until Initialize.
            ++core_.settings.irPairSeq;
        }
    }

    void SecretProbe() {
        // With a count of 2 an exposed frame precedes the probe; otherwise the probe goes alone.
        // The test uses the plan's count, so InfraredBatchFits insists that the batch holds the
        // whole plan.
        if (params_.plan.count == 2) AddExposed(AE_BRACKET_MODE_IR_SECRET_PROBE, patterns_.even);
        AddProbe(AE_BRACKET_MODE_IR_SECRET_PROBE, patterns_.even, plan.irPairParam[0]);
        ++core_.settings.irPairSeq;
    }

    void ShortFrame() {
        Add(AE_BRACKET_MODE_IR_SHORT_FRAME, core_.ShortFrameExposure(), unity, {patterns_.single});
    }

    void ProjectorRecords() {
        for (u32 i = batch_.start; i < batch_.end; ++i) {
            const u64 ticks = std::max(limits.minEIT, limits.Ticks(params_.exposures.times[i]));
            // Written before the call below, which advances the count. Entry 0 is left out, as it
            // belongs to the result itself.
            batch_.ae.irFrameRecords[1 + count_] = plan.irFrameRecords[i];
            // Bypasses Add, whose strobe fields would overwrite the records in the same place.
            SetUpBktProjectorEitUpdateParam(AE_BRACKET_MODE_IR_PROJECTOR, limit32(ticks),
                                            params_.exposures.gains[i], 0);
        }
    }

    u8 Count() const { return count_; }

  private:
    // A pair of -1 marks a frame that belongs to none.
    struct Light {
        u32 strobe, aux = 0, alt = 0;
        s32 pair = -1;
    };

    // The strobe is the light really used, so the pair's pattern is noted in alt. A probe has its
    // pattern as the strobe instead.
    void AddExposed(u32 mode, u32 pattern) {
        Add(mode, exposed_.ticks, exposed_.gain,
            {exposed_.strobe, 0, pattern, s32(core_.settings.irPairSeq)});
    }
    void AddProbe(u32 mode, u32 pattern, u32 param) {
        Add(mode, core_.ShortFrameExposure(), unity,
            {pattern, param, 0, s32(core_.settings.irPairSeq)});
    }
    void Add(u32 mode, u32 ticks, u16 gain, Light light, u32 extraTicks = 0) {
        auto& ir = batch_.ae.ir;
        // The light is stored at the current count, and the exposure joins it at the same index
        // before the count moves on.
        ir.irStrobe[count_] = light.strobe;
        ir.irStrobeAux[count_] = light.aux;
        ir.irStrobeAlt[count_] = light.alt;
        ir.irIndex[count_] = light.pair;
        // A dark frame's exposure may be longer, and would put the projector out until the next
        // stream.
        if (light.strobe == strobe_flood)
            ticks = std::min(ticks, limits.RoundedTicks(core_.LitLimit()));
        SetUpBktProjectorEitUpdateParam(mode, ticks, gain, extraTicks);
        // The count has just advanced, so this is the frame now added. The first has no
        // predecessor in the batch; GetMetaDataBracketing sets it apart from the stream's last
        // frame. Later ones are moved only if both neighbours are floods.
        const u32 last = count_ - 1u;
        if (last == 0 || light.strobe != strobe_flood || ir.irStrobe[last - 1] != strobe_flood)
            return;
        EITUpdateParams* const frames = batch_.ae.pair.masterFrames;
        core_.KeepLitFramesApart(frames[last], limits.Microseconds(frames[last - 1].exposure));
    }

    void SetUpBktProjectorEitUpdateParam(u32 mode, u32 ticks, u16 gain, u32 extraTicks) {
        // The core's current parameters serve as the working copy, so after a batch they hold its
        // last frame.
        EITUpdateParams& set = core_.s.curParams;
        // The sum is made in 64 bits so that it cannot wrap, and the length is then limited to
        // what 16 bits hold.
        const u16 lines =
            limit16(std::max<u64>(limits.virtFrmHeight, limits.Lines(u64{ticks} + extraTicks)));
        bracketer_.Fixed(set, ticks, lines, gain,
                         mode == AE_BRACKET_MODE_IR_PROJECTOR ? request_all | AE_REQUEST_PROJECTOR
                                                              : request_infrared);
        // The index counts within the whole plan, not within this batch.
        bracketer_.Finish(set, batch_.start + count_);
        set.bracketMode = u8(mode);
        CLogger::Log("IRBkt mode %d, exp/v/g (%dus/%dus/0x%x), #%d\n", mode,
                     limits.Microseconds(ticks), limits.Microseconds(limits.TicksOfLines(lines)),
                     gain, set.bracketIndex);
        // Only the master has frames here; clearing the slave's entry keeps old values from being
        // sent.
        batch_.ae.pair.slaveFrames[count_] = {};
        batch_.ae.pair.masterFrames[count_++] = set;
    }

    CAEAFEIR& core_;
    const Limits& limits;
    const Batch& batch_;
    const sAEBracketingParams& params_;
    const sAEBracketingParams::Infrared& plan;
    // A copy, because the caller passes a temporary.
    const Exposed exposed_;
    // Must be declared ahead of bracketer_, whose initializer uses it; members are initialized in
    // order of declaration.
    const bool lead_;
    const Bracketer bracketer_;
    const Patterns patterns_;
    // The number of frames written and thus the index of the next.
    u8 count_ = 0;
};

bool CAEAFEIR::CanPlay(u32 mode, int bracketingCaptureCountNextStart,
                       int bracketingCaptureCountStart) const {
    // With the default start of 0 a bare count can be checked before any batch exists.
    const int frames = bracketingCaptureCountNextStart - bracketingCaptureCountStart;
    const bool leads = mode == AE_BRACKET_MODE_IR_LED_PROBE_PAIRS;
    // A leading frame takes a place in the arrays too, so LED probe pairs that would fill them
    // exactly do not fit.
    AE_REQUIRE(frames + leads <= int(AE_BRACKETING_CAPTURE_MAX));
    switch (mode) {
    case AE_BRACKET_MODE_IR_PROBE_PAIRS:
    case AE_BRACKET_MODE_IR_LED_PROBE_PAIRS:
        AE_REQUIRE(((bracketingCaptureCountNextStart - bracketingCaptureCountStart) % 2) == 0);
        break;
    case AE_BRACKET_MODE_IR_SECRET_PROBE:
        AE_REQUIRE((bracketingCaptureCountNextStart - bracketingCaptureCountStart) <= 2);
        break;
    case AE_BRACKET_MODE_IR_SHORT_FRAME:
        AE_REQUIRE((bracketingCaptureCountNextStart - bracketingCaptureCountStart) == 1);
        break;
    }
    return true;
}

bool CAEAFEIR::InfraredBatchFits(const Batch& batch, const sAEBracketingParams& params) const {
    const auto& plan = params.plan;
    if (!BatchFits(batch) || !CanPlay(plan.mode, batch.end, batch.start)) return false;
    // A secret probe may not be split: a count of 2 in batches of one frame each is refused, since
    // 2 is not 1.
    if (plan.mode != AE_BRACKET_MODE_IR_SECRET_PROBE || plan.count == batch.end - batch.start)
        return true;
    AE_ERROR("%s: secret probe capture count incorrect: %u\n", NameGet(), plan.count);
    return false;
}

bool CAEAFEIR::GetMetaDataBracketing(const Batch& batch, const sAEBracketingParams& params,
                                     const SensorConfigParams& own,
                                     const SensorConfigParams& partner) {
    const u32 mode = params.plan.mode;
    const bool infrared = is_infrared_mode(mode) && !params.plan.manual;
    // Checked before Follow and the law, so a refused batch leaves their state as it was.
    if (infrared && !InfraredBatchFits(batch, params)) return RefuseBatch(batch);
    const sMetaData& meta = batch.meta;
    Follow(meta);
    if (s.holdExposure) irMeta.second.reset(); // the host may have changed what is held since
    // A second exposure that is already there stands for the whole bracket, and the law is not run
    // again. Batches left to the base also depend on this step.
    if (!irMeta.second) SetParamsToMeetTargetEIT(batch.reference, s.curParams, 0);
    if (!infrared) return CAEAFE::GetMetaDataBracketing(batch, params, own, partner);

    const InfraredExposure base = irMeta.second.value_or(irMeta.next);
    const u32 baseTicks = s.limits.RoundedTicks(base.time);
    // With a stored face exposure the law's present time and gain are combined with the stored
    // strobe and metric. Without one the exposed frames repeat the frame that meta describes, in
    // its own ticks.
    BatchWriter writer(*this, batch, params,
                       kvz ? Exposed{baseTicks, base.gain, kvz->strobe, kvz->faceMetric}
                           : Exposed{meta.ae.exposure, meta.ae.gainAnalog,
                                     irMeta.illumLevel != 0 ? strobe_flood : strobe_dark,
                                     s.faces.faces.fdDescr.faceMetric});
    sAEMetaDataExt& ae = batch.ae;
    if (mode == AE_BRACKET_MODE_IR_PLANNED)
        writer.Planned(baseTicks, base.gain);
    else if (mode == AE_BRACKET_MODE_IR_SECRET_PROBE)
        writer.SecretProbe();
    else if (mode == AE_BRACKET_MODE_IR_SHORT_FRAME)
        writer.ShortFrame();
    else if (mode == AE_BRACKET_MODE_IR_PROJECTOR)
        writer.ProjectorRecords();
    else
        writer.ProbePairs();

    // The projector's records lie where the strobes would.
    if (mode != AE_BRACKET_MODE_IR_PROJECTOR) {
        ae.ir.irExposure = baseTicks;
        // The writer keeps only the batch's own frames apart. Its first flood may follow a lit
        // frame of the stream, so it is moved here, before the frames are chained.
        if (ae.ir.irStrobe[0] == strobe_flood && meta.ae.strobePattern == strobe_flood)
            KeepLitFramesApart(ae.pair.masterFrames[0], irMeta.irPrevExposureUs);
    }
    DescribeBatch(batch, mode, params.plan.hostFlag);
    ae.bracketFrameCount = writer.Count();
    Bracketer::Chain({ae.pair.masterFrames, ae.bracketFrameCount});
    ae.irMarker = s32(settings.irValueA);
    ae.aeMode = AE_UPDATE_REGULAR;
    // Named explicitly to pass by this class's override, which could turn the batch into a doublet
    // and would rewrite the strobe fields. The marker and the host's values are therefore set
    // here.
    CAEAFE::GetMetaData(meta, ae, batch.host);
    MiscHostMetadataSet(ae, batch.host);
    return true;
}

void CAEAFEIR::AdjustBracketingVsizeForFocus(const Batch& batch, const sAEBracketingParams&) {
    sAEMetaDataExt& ae = batch.ae;
    ae.focusMoveCount = 0;
    // The count is limited to the arrays' size before it is used as a bound.
    for (u32 k = 0; k < std::min<u32>(ae.bracketFrameCount, AE_BRACKETING_CAPTURE_MAX); ++k)
        for (EITUpdateParams* const set : {&ae.pair.masterFrames[k], &ae.pair.slaveFrames[k]})
            set->sifrOn = set->focusMove = set->frameTag = set->sifrTurningOff = 0;
}

bool CAEAFEIR::SetProjectorRepeatSequence(const sAEProjectorRepeatSequenceParams& sequence,
                                          sAEMetaDataIR& ae, HostSection* host,
                                          const sMetaData& meta) {
    AE_REQUIRE(sequence.repeatCount <= AE_BRACKETING_CAPTURE_MAX);
    constexpr u32 longestUs = 9000;
    Follow(meta);
    // An EIT of 0 skips the branch for held exposure, so the law decides even then.
    SetParamsToMeetTargetEIT(0, s.curParams, 0);
    // The result itself keeps the first frame apart from the last lit one, these from each other.
    EITUpdateParams repeated = s.curParams;
    // Starts again from the plain length, as the law's result may have been stretched for the
    // frame before it.
    repeated.vFrameSize = FrameSizeFor(repeated.exposure);
    // One flood lengthens all the frames. Given its own exposure as the one before, the times
    // cancel out and the frame itself must last 16.5 ms.
    if (std::ranges::count(std::span(sequence.repeatStrobe, sequence.repeatCount), strobe_flood))
        KeepLitFramesApart(repeated, ExposureToExpTimeUS(repeated.exposure));
    for (int k = 0; k < sequence.repeatCount; ++k) {
        const u32 strobe = ae.ir.irStrobe[k] = sequence.repeatStrobe[k];
        ae.ir.irStrobeAux[k] = 0;
        ae.ir.irIndex[k] = -1;
        EITUpdateParams& set = ae.pair.masterFrames[k] = repeated;
        set.request = request_infrared;
        set.bracketMode = AE_BRACKET_MODE_NONE;
        // With a limit of 4000 µs a flood gets at most 4000, while a metered frame without the
        // flood may have 9000.
        const u32 longest = strobe == strobe_flood ? std::min(longestUs, LitLimit()) : longestUs;
        set.exposure = is_metered(strobe) ? std::min(set.exposure, s.limits.RoundedTicks(longest))
                                          : ShortFrameExposure();
        // Recomputed because the exposure may have been cut since the copy.
        set.currentEIT = ComputeEIT(set, s.ev0Ratio);
        AE_MESSAGE("AE-IR:SetProjectorRepeatSequence[%d] = e %u(%u us), v %d, g 0x%x, p %d\n", k,
                   set.exposure, ExposureToExpTimeUS(set.exposure), set.vFrameSize, set.analogGain,
                   strobe);
    }
    // An empty sequence ends the one that is running.
    ae.aeMode = sequence.repeatCount > 0 ? AE_UPDATE_IR_REPEAT : AE_UPDATE_IR_CANCEL;
    ae.updateFlags = request_infrared;
    ae.bracketingCapture = 0;
    ae.bracketFrameCount = sequence.repeatCount;
    ae.bracketFlag = sequence.repeatFlag;
    ae.irMarker = s32(settings.irValueA);
    CAEAFE::GetMetaData(meta, ae, host);
    MiscHostMetadataSet(ae, host);
    return true;
}
