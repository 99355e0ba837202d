/*
 * Works out time, gain and frame length for the frames of a bracket, mostly from the batch's
 * reference EIT: through the solver's tables, through the core's limit solver, or directly with
 * Fixed(). Finish() needs a filled set, since it computes the EIT from it, and Chain() needs the
 * ratios that Finish() writes. The methods are const, yet some change the shared state: they set a
 * solver flag or a limit for one solve and put it back afterwards.
 */
#include "camera/drivers/Algorithm/3A/exposure/Bracketer.h"

#include "camera/records/channels.h"

namespace aaa::exposure {

namespace {

u64 scaled_eit(u64 eit, float factor) {
    // A factor of 1 bypasses float, whose 24 bits of precision would round a large EIT.
    return factor != 1 ? saturate<u64>(factor * float(eit)) : eit;
}
// A step is a 256th of an EV: 256 doubles the exposure, -512 leaves a quarter.
float factor_of(s16 step) { return exponential2(float(step) / 256); }

} // namespace

Bracketer::Bracketer(CAEAFE& core, State& state, const CAEAFE::Batch& batch, u32 mode, u32 count)
    : core_(core), s(state), batch_(batch), meta_(batch.meta), count_(count) {
    // This is the state's current set, not a copy, so what an earlier bracket left in these fields
    // is gone before any frame is solved.
    EITUpdateParams& set = s.curParams;
    set.bracketMode = u8(mode);
    set.bracketTag = set.frameTag = set.focusMove = set.modeSwitchFrame = 0;
    set.focusDelta = 0;
    set.frameUserData[0] = set.frameUserData[1] = 0;
    set.gainLimit = 0;
    set.nextBracketRatio = unity;
}

u64 Bracketer::Scaled(float factor) const { return scaled_eit(batch_.reference, factor); }

/// With SIFR the frame's own length includes the short exposure's read-out.
u32 Bracketer::ShortestFrame() const {
    return meta_.isSifrOn ? s.limits.virtFrmHeight : meta_.ae.vFrameSize;
}

void Bracketer::Step(EITUpdateParams& set, s16 step, float scale) const {
    // The limits apply to this camera's EIT. The camera's scale comes last, so with a scale of 2
    // the solver is asked for twice the limited and reduced value.
    const u64 eit = scaled_eit(ForSensor(s.limits.Limited(Scaled(factor_of(step)))), scale);
    const auto solve = [&](EITUpdateParams& frame) {
        if (s.tables[table_bracket].mode == table_mode_built_in)
            core_.SetParamsToMeetTargetEIT(eit, frame, meta_.ae.vFrameSize);
        else
            s.solver.ByTable(eit, table_bracket, frame, {.frameHeight = meta_.ae.vFrameSize});
    };
    solve(set);
    set.request = request_all;
    if (!set.sifrTurningOff) return;

    // No later frame would make up for the time that the short exposure leaves to this one.
    EITUpdateParams alone = set;
    // Solves again as if the short exposure had not been on. Only time and gain are taken over, so
    // the set keeps its other fields, and the frame length has to follow the new time.
    s.solver.sifrWasOn = false;
    solve(alone);
    s.solver.sifrWasOn = true;
    set.exposure = alone.exposure;
    set.analogGain = alone.analogGain;
    s.solver.ComputeFrameSize(set, meta_.ae.vFrameSize, true);
}

void Bracketer::Still(EITUpdateParams& set, bool tele, float scale) const {
    s.solver.ByTable(ForSensor(Scaled(scale)), tele ? table_short_tele : table_short, set,
                     {.noEITClamp = true, .frameHeight = meta_.ae.vFrameSize});
}

void Bracketer::Stabilised(EITUpdateParams& set, s16 type, bool tele, bool wideGain,
                           float scale) const {
    if (type == AE_BRACKET_FRAME_SHORT) return Still(set, tele, scale);
    const TableType table = tele ? table_long_tele : table_long;
    TableOptions options = {.noEITClamp = true, .frameHeight = meta_.ae.vFrameSize};
    // Any type other than short and long uses the long table at the plain reference.
    if (type != AE_BRACKET_FRAME_LONG)
        return s.solver.ByTable(ForSensor(Scaled(scale)), table, set, options);

    // The preview may have run out of exposure: this frame goes all the way to the target.
    const u64 target = std::max<u64>(s.target.Biased(s.meter.luxLevel, s.holdExposure) >> 8, 1);
    // A brightness below 5 counts as 5, which bounds the ratio for an almost black preview.
    const u64 ratio = gain_for(target, std::max(s.meter.curSceneBrightnessEstimate, 5u));
    // Ratio and bias have 8 fraction bits each, hence the shift by 16. A target of 100 at a
    // brightness of 50 gives 512, and with a bias of 256 the EIT doubles.
    const u64 eit = ratio * Scaled(scale) * s.target.exposureBiasRatio >> 16;
    options.noMaxExposure = true;
    // The cap holds for this one solve. Without the reset below, later solves would get it too.
    s.limits.blankGainCap = wideGain && meta_.channel == WIDE_CAM_CH ? 120 * unity : 0;
    s.solver.ByTable(ForSensor(eit), table, set, options);
    s.limits.blankGainCap = 0;
    set.sifrOn = set.sifrTurningOff = 0;
}

// Leaves the SIFR fields alone: a caller has to settle them before or after.
void Bracketer::Fixed(EITUpdateParams& set, u32 ticks, u32 lines, u16 gain, u16 request) const {
    set.request = request;
    set.exposure = ticks;
    set.vFrameSize = std::min(lines, longest_frame);
    set.analogGain = gain;
    set.digitalGain = unity;
}

void Bracketer::Manual(EITUpdateParams& set, u32 time, u16 gain,
                       std::optional<u32> partnerTime) const {
    const Limits& limits = s.limits;
    const auto ticksOf = [&](u32 us) { return limit32(std::max(limits.Ticks(us), limits.minEIT)); };
    const u32 ticks = ticksOf(time);
    // Without a partner the frame's own time decides.
    u64 lines = limits.Lines(ticksOf(std::max(time, partnerTime.value_or(0))));
    s.solver.DecideSifr(u64{ticks} * gain >> 8, set, true);
    set.RDOffset = set.sifrOn ? s.solver.sifrLines : 0;
    if (set.sifrOn) {
        // The short exposure gets at most a quarter of the long one, and no more than the lines of
        // the read-out offset.
        set.sifrShutter = u32(std::min<u64>(ticks / 4, limits.TicksOfLines(set.RDOffset)));
        set.sifrAG = gain;
        set.sifrDG = unity;
        lines += set.RDOffset + partnerTime.has_value();
    }
    Fixed(set, ticks, std::max(limit32(lines), meta_.ae.vFrameSize), gain, request_all);
}

void Bracketer::Unified(EITUpdateParams& set, const sAEUnifiedFrame& frame, u32 camera) const {
    const u32 kind = std::min(camera, 2u); // wide, tele or front
    s32 table = table_preview;
    u64 eit = Scaled(factor_of(frame.evStep));
    // Relies on the order of the table numbers: those for wide, tele and front follow each other,
    // for the stills as for the corrections.
    if (frame.type != AE_UNIFIED_FRAME_PREVIEW_TABLE)
        table = kind == 0 && s.board.wide_stills_as_front ? table_still_front
                                                          : TableType(table_still + kind);
    if (frame.type == AE_UNIFIED_FRAME_STILL_TABLE)
        eit = BracketEITCorrection(eit, s.tables[table_correction + kind]);
    // A positive SIFR step is cut to 0, so the ratio is at most 1; a step of -512 gives 0.25.
    // Without a valid step it is 0.
    s.solver.ByTable(
        ForSensor(s.limits.Limited(eit)), table, set,
        {.noMaxExposure = true,
         .noEITClamp = true,
         .frameHeight = ShortestFrame(),
         .sifrRatio = frame.sifrStepValid ? factor_of(std::min<s16>(frame.sifrStep, 0)) : 0});
    set.frameTag = frame.frameTag;
}

void Bracketer::Explicit(EITUpdateParams& set,
                         const sCIspCmdChChannelBracketingParams::Frame& frame) const {
    const Limits& limits = s.limits;
    u64 ticks = std::max<u64>(limits.RoundedTicks(frame.exposureUs), limits.minEIT);
    float gain = frame.gain;
    // A shorter time gets a whole band, too, if there is gain to give up for it.
    const float eit = float(ticks) * gain;
    if (const u64 band = limits.unitFlickerEIT;
        frame.flickerAligned && band != 0 && (ticks >= band || eit >= float(band))) {
        // With a band of 1000, 300 ticks at gain 4 become 1000 at 1.2. 1600 ticks at 1.1 would
        // round to 2000, more than their EIT of 1760, so they lose a band: 1000 at 1.76.
        ticks = std::max<u64>(rounded_quotient(ticks, band), 1) * band;
        if (float(ticks) > eit && ticks > band) ticks -= band;
        gain = eit / float(ticks);
    }
    // The 0 lines are provisional: ComputeFrameSize() sets the length once SIFR is decided. That
    // decision takes its EIT from the set, so the set is filled first.
    Fixed(set, limit32(ticks), 0, saturate<u16>(gain * unity + 0.5f), request_all);
    s.solver.DecideSifr(ComputeEIT(set, unity), set, true);
    if (set.sifrOn) s.solver.SetSifrParam(set, Solver::usual_sifr_ratio);
    s.solver.ComputeFrameSize(set, ShortestFrame(), true);
    set.frameTag = frame.frameTag;
}

void Bracketer::Scale(EITUpdateParams& set, float scale) const {
    const auto apply = [&](u32& time, u16& gain) {
        const float wanted = scale * gain;
        // A gain beyond 16 bits is cut to the largest, and the time does not grow to make up for
        // it.
        gain = std::max<u16>(saturate<u16>(wanted), unity);
        // At a scale of 0.25, a gain of 512 would become 128: it stays at 256, and 1000 ticks
        // become 500.
        if (wanted >= unity) return;
        // No gain is below 1: the time takes the rest.
        const u32 eit = time = saturate<u32>(wanted * float(time) / unity);
        if (eit < s.limits.unitFlickerEIT) return;
        s.limits.CheckFlickerFreq();
        // With `eit` as the limit as well, the time never grows. For bands of 300 ticks, 1000
        // become 900, and the gain rises to 284 to keep the product.
        time = u32(s.limits.FlickerBands().within(eit, eit));
        gain = limit16(gain_for(eit, time));
    };
    apply(set.exposure, set.analogGain);
    if (set.sifrShutter != 0) apply(set.sifrShutter, set.sifrAG);
}

void Bracketer::Finish(EITUpdateParams& set, u32 index, float scale) const {
    set.currentEIT = ComputeEIT(set, s.ev0Ratio);
    const float eit = float(set.currentEIT), reference = float(Scaled(scale));
    // The ratio leads back to the reference, while the EV leads away from it: a frame with twice
    // the reference gets 128 and +256.
    set.bracketRatio = std::max(saturate<u32>(quotient(reference, eit) * unity), 1u);
    set.bracketEV = saturate<s16>(logarithm2(quotient(eit, reference)) * 256);
    set.bracketIndex = u8(index);
    set.firstBracket = index == 0;
    set.lastBracket = index + 1 == count_;
    // Only a frame solved in the state's own set is reported; copies are not.
    if (&set == &s.curParams) s.Solved(set);
}

void Bracketer::Infrared(EITUpdateParams& set, u32 ticks, u32 lines, u32 index, u32 strobe) const {
    Fixed(set, ticks, lines, unity, request_infrared);
    Finish(set, index);
    // Overwrites what Finish() has just derived, so it must come after it.
    set.bracketRatio = unity;
    set.bracketEV = 0;
    set.sifrOn = set.sifrTurningOff = 0;
    // `index` counts through the whole bracket, the slot from the batch's start: frame 5 of a
    // batch from 4 goes to slot 1. An index before the start would wrap around.
    const u32 slot = index - batch_.start;
    batch_.ae.ir.irStrobe[slot] = strobe;
    batch_.ae.ir.irStrobeAux[slot] = 0;
    batch_.ae.ir.irIndex[slot] = -1;
    batch_.ae.ir.irExposure = ticks;
}

void Bracketer::Chain(std::span<EITUpdateParams> frames) {
    // Starts at the second frame, so an empty or single-frame span is left alone, and the last
    // frame keeps the ratio it has.
    for (std::size_t i = 1; i < frames.size(); ++i)
        frames[i - 1].nextBracketRatio = frames[i].bracketRatio;
}

} // namespace aaa::exposure
