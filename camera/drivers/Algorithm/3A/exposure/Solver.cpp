/*
 * Splits an EIT, the product of exposure time in pixel clock ticks and gain, into those two for
 * the main exposure, then works out the short one and the frame length. Gains are fixed-point with
 * 256 for 1, hence the shifts by 8. The split follows the limits or a table, and both ways end
 * alike: decide on the short frame, set its time and gain, fit the frame. Follow, FollowSifrMode
 * and UpdateSifrTurnoffEIT must come first, in this order, as they leave the mode, lines and
 * turn-off EIT for that decision. Manual mode carries over from one request to the next.
 */
#include "camera/drivers/Algorithm/3A/exposure/Solver.h"

#include "camera/records/exposure/second_exposure.h"

namespace aaa::exposure {

namespace {

// Stops at 0, since unsigned values would wrap to a huge room when the short frame needs more
// lines than there are.
constexpr u64 less(u64 value, u64 loss) { return value > loss ? value - loss : 0; }

/// What rounding takes off a time is left to the gain. With fewer steps than these it would exceed
/// its cap; with more it would be below 1.
u64 fewest_steps(const Limits& limits, u64 eit, u64 step) {
    // With an eit of 1000, a cap of 4 (1024) and steps of 100 this is min(3, 10) = 3. An eit below
    // one step gives 0, which the callers have to raise.
    const u64 atCap = gain_for(eit, limits.maxHighAGC);
    return std::min(quotient(atCap + step - 1, step), quotient(eit, step));
}

} // namespace

void Solver::Follow(const sMetaData& frame) {
    sifrMode = frame.isSifrOn != 0;
    sifrHold = frame.ae.sifrSkipRatio != 0;
    minFrameLength = frame.sensorHeight;
}

// --- by the limits -------------------------------------------------------------------------------

Solver::Choice Solver::Manual(u64 eit) const {
    // The frame's limit is applied last, so it wins over minEIT. The time ignores the EIT; gain
    // alone follows it, and outside the range from 1 to the cap the EIT isn't met.
    const u64 time =
        std::min<u64>(std::max(limits.Ticks(manualITimeUs), limits.minEIT), limits.maxFrameTicks);
    return {mode_manual, time,
            std::min<u64>(std::max<u64>(gain_for(eit, time), unity), limits.maxHighAGC)};
}

Solver::Choice Solver::BelowOneBand(u64 eit) const {
    const bool scaled = limits.shutterLimitUs != 0 && limits.shutterLimit <= limits.unitFlickerEIT;
    // A gain taken out of the EIT before the time is chosen, and put back by the final wanted *
    // scale / time.
    const u64 scale = scaled ? limits.shutterGainScale : unity;
    // With minEITwGainCap 1000 and a least gain of 2, a wanted 1000 gets 1000 ticks at gain 1,
    // 1500 still gets 1000 at 1.5, and from 2000 on the time is half of wanted, all before
    // rounding to lines.
    const u64 wanted = std::max(gain_for(eit, scale), limits.minEIT);
    // The least gain comes in gradually, once the time has reached minEITwGainCap.
    const u64 lines = wanted >= limits.minEITwGainCap * limits.LeastGain() >> 8
                          ? quotient(wanted, limits.TicksOfLines(limits.LeastGain()) >> 8)
                          : limits.Lines(std::min(wanted, limits.minEITwGainCap));
    // The 1 is for an EIT below one line, where the time, which also divides the gain, would be 0.
    const u64 fewest = std::max<u64>(fewest_steps(limits, wanted, limits.virtFrmWidth), 1);
    const u64 time = limits.TicksOfLines(std::max(lines, fewest));
    return {mode_lines, time, quotient(wanted * scale, time)};
}

// The tests run from small EITs to large ones and their order matters, as a case relies on the
// earlier ones having failed. Broadly, time grows in whole bands, then gain rises, then the frame
// gets longer, and the high and digital gains come last.
Solver::Choice Solver::Choose(u64 eit) const {
    const EITModeRanges& range = limits.eitModeRanges;
    const u64 band = limits.unitFlickerEIT, bandAtLeastGain = band * limits.LeastGain() >> 8;
    const u64 longest = limits.maxFlickerConstrainedITime;
    const auto bands = [&](u64 part, u64 perBand) {
        return std::max<u64>(quotient(part, perBand), 1) * band;
    };
    const auto with = [&](ExposureMode mode, u64 time) {
        return Choice{mode, time, gain_for(eit, time)};
    };
    // The time is what would do at this gain, in whole bands.
    const auto atGain = [&](ExposureMode mode, u64 gain, u64 perBand) {
        // With a band of 100, a gain of 2 and perBand 100, an eit of 700 wants 350 ticks. That is
        // 3 bands, and the gain becomes 350 * 512 / 300 = 597, so the product is still about 700.
        const u64 wanted = gain_for(eit, gain);
        const u64 fewest = fewest_steps(limits, eit, band) * band;
        const u64 time = std::min(std::max(bands(wanted, perBand), fewest), longest);
        return Choice{mode, time, quotient(wanted * gain, time)};
    };

    // A limit shorter than a band rules out whole bands, so this case counts in lines. The EIT is
    // raised first because both time and gain are taken from it.
    if (limits.shutterLimit < band && eit < range.shutterLimitEIT) {
        eit = std::max(eit, limits.minEIT);
        const u64 lines = limits.Lines(std::min(limits.shutterLimit, eit));
        return with(mode_shutter_limit, limits.TicksOfLines(std::max<u64>(lines, 1)));
    }
    if (eit < range.maxShutterEIT && eit < range.maxFlickerEIT) return BelowOneBand(eit);
    // Past minAGIntegrationEIT the count of bands stands still, and gain alone carries the EIT
    // further.
    if (eit < std::max(range.minAGIntegrationEIT, range.gainCapInIntegrationEIT))
        return with(mode_bands, bands(std::min(eit, range.minAGIntegrationEIT), bandAtLeastGain));
    if (eit < range.shutterLimitEIT)
        return with(mode_bands, std::min(limits.shutterLimitBanded, bands(eit, band)));
    if (eit < range.maxFlickerEIT)
        return atGain(mode_bands, limits.shutterLimitUs != 0 ? limits.shutterGainScale : unity,
                      bandAtLeastGain);
    if (eit < range.maxAGCEIT)
        return with(mode_gain, limits.GetEITWithFlickerConstrained(limits.maxEITOfOneFrame, band));
    if (eit < range.maxFrameEIT) return atGain(mode_frame_length, limits.maxAGC, band);

    if (eit > range.maxHighAGCEIT) return {mode_digital_gain, longest, limits.maxHighAGC};
    return {mode_high_gain, longest, std::min<u64>(gain_for(eit, longest), limits.maxHighAGC)};
}

void Solver::SetParamsToMeetTargetEITPrimary(u64 eit, EITUpdateParams& set) {
    // The mode is input as well as outcome: Manual returns mode_manual and Choose never does, so
    // manual lasts until exposureMode is set from elsewhere.
    auto [mode, time, gain] = exposureMode == mode_manual ? Manual(eit) : Choose(eit);
    // The host's longest time may be less than a band, and gain makes up for the rest.
    if (const u64 longest = limits.maxFlickerConstrainedITime;
        mode != mode_manual && time > longest) {
        // Needs the old time, so it comes before the cut: 400 ticks at 256 become 300 at 341.
        // Where the cap takes effect, the EIT isn't reached.
        gain = std::min<u64>(quotient(time * gain, longest), limits.maxHighAGC);
        time = longest;
    }
    exposureMode = mode;
    exposureAtLimit = mode == mode_manual || mode == mode_gain;
    atMaxFrame = mode == mode_manual ? time == limits.maxFrameTicks
                                     : mode == mode_high_gain || mode == mode_digital_gain;
    gainCapped = gain >= limits.maxHighAGC;
    set.exposure = limit32(time);
    set.analogGain = limit16(gain);
    set.digitalGain = mode == mode_digital_gain ? limit16(gain_for(eit, limits.maxEIT)) : unity;
}

void Solver::ByLimits(u64 eit, EITUpdateParams& set, u32 frameHeight) {
    // The order counts: the decision on the short frame looks at the main time, the short exposure
    // is derived from the main one, and the frame size needs both and may still shorten them.
    SetParamsToMeetTargetEITPrimary(eit, set);
    AutomaticSifr(eit, set, false);
    if (HasSifr(set)) SetSifrParam(set, sifrRatio);
    ComputeFrameSize(set, frameHeight, false);
    set.request = request_all;
}

// --- by a table ----------------------------------------------------------------------------------

/// The host's limit is in whole microseconds, and may miss by a fraction the bands that it means.
u64 Solver::LongestTime() const {
    return std::min(std::max(limits.maxITimeAtMaxFrame, limits.maxFlickerConstrainedITime),
                    limits.TicksOfLines(u64{limits.maxVirtFrmHeight} + 1));
}

void Solver::ByTable(u64 eit, s32 type, EITUpdateParams& set, TableOptions options) {
    const Table& table = tables[type];
    // On this way the EIT is limited even with noEITClamp, and frameHeight is the one option that
    // is passed on.
    if (table.count == 0) return ByLimits(limits.Limited(eit), set, options.frameHeight);
    if (!options.noEITClamp) eit = limits.Limited(eit);
    const u64 longest = options.noMaxExposure ? 0 : LongestTime();
    const TimeAndGain main = LookUp(table, eit, longest);
    set.exposure = main.exposure;
    set.analogGain = main.gain;
    set.digitalGain = unity;
    // Also makes TimeIsHosts() false, so that a table's times are put on bands beside the short
    // frame even if the mode is still manual.
    exposureAtLimit = false;
    gainCapped = main.gain >= std::min(table.Entries().back().gain, limits.maxHighAGC);

    // Saved because DecideSifr overwrites it; a caller that forces the choice keeps its own
    // weight.
    const float weight = set.sifrWeight;
    AutomaticSifr(eit, set, options.noMaxExposure);
    if (options.sifrChoice >= 0) {
        set.sifrOn = sifrMode ? options.sifrChoice : 0;
        set.sifrTurningOff = 0;
        set.sifrWeight = weight;
    }
    if (HasSifr(set)) {
        // From what the table gave, not from the EIT asked for, so the ratio still holds when the
        // look-up was clamped.
        const u64 mainEIT = u64{main.gain} * main.exposure >> 8;
        const float ratio = options.sifrRatio > 0 ? options.sifrRatio : sifrRatio;
        const u64 shortEIT = TowardsOneBand(saturate<u64>(ratio * float(mainEIT)), mainEIT,
                                            saturate<u64>(limits.unitFlickerEIT / 1.414));
        const TimeAndGain second = LookUp(tables.ForSifr(type), shortEIT, longest);
        set.sifrShutter = second.exposure;
        set.sifrAG = second.gain;
        set.sifrDG = set.digitalGain;
    }
    ComputeFrameSize(set, options.frameHeight, options.noMaxExposure);
    set.request = request_all;
    atMaxFrame = set.vFrameSize >= limits.maxVirtFrmHeight;
}

// --- the short exposure --------------------------------------------------------------------------

bool Solver::FollowSifrMode() {
    // Frames per second times 256; 30 gives 7680.
    const u32 rate =
        limit32(gain_for(limits.pixelClock, limits.TicksOfLines(limits.virtFrmHeight)));
    const double seconds = sifrMode ? camera::sifr_period(rate) : 0;
    sifrLines = u32(limits.Lines(u64(limits.pixelClock * seconds)));
    const float ratio = sifrMode ? usual_sifr_ratio : 0;
    // The ratio is 0 exactly when the mode is off, so a changed ratio tells of a changed mode.
    return std::exchange(sifrRatio, ratio) != ratio;
}

void Solver::UpdateSifrTurnoffEIT(s32 tableType, u8 sensorIndex) {
    const u8 mode = tables[table_preview].mode;
    if (mode == table_mode_preview) {
        const float seconds = sensorIndex == 1 ? 0.6666667f : 1.0666667f;
        sifrTurnoffEIT = saturate<u64>(seconds * float(limits.pixelClock));
        return;
    }
    const s32 type = mode == table_mode_built_in ? tableType : table_preview;
    if (type != CAE_TABLE_NONE && tables[type].count != 0) {
        sifrTurnoffEIT = DetermineSifrTurnoffEIT(type);
        return;
    }
    // Without a table the turn-off is the time left beside the short frame at full gain. If the
    // longest time and the short frame don't fit together, it is at least one frame's EIT, at the
    // lower maxAGC.
    const u64 beside = limits.TicksOfLines(less(limits.maxVirtFrmHeight, sifrLines));
    const bool fits =
        limits.Lines(limits.maxITimeAtMaxFrame) + sifrLines <= limits.maxVirtFrmHeight;
    sifrTurnoffEIT = fits ? beside * limits.maxHighAGC >> 8
                          : std::max(limits.maxEITOfOneFrame, beside) * limits.maxAGC >> 8;
}

u64 Solver::DetermineSifrTurnoffEIT(s32 type) const {
    const Table& table = tables[type];
    const auto linesOf = [&](u64 eit) {
        const TimeAndGain found = LookUp(table, eit, LongestTime(), limits.HighestFlickerFreq());
        return rounded_quotient(found.exposure, limits.virtFrmWidth);
    };
    const u64 room = less(TwoRates() ? limits.virtFrmHeight : limits.maxVirtFrmHeight, sifrLines);
    // An EIT that the gain cap keeps the sensor from would never turn the short frame off.
    const sExposureGainLUTEntry first = table.Entries().front(), last = table.Entries().back();
    // The search keeps low where the time fits and high where it doesn't. The two early returns
    // below establish that, and it is why low is the answer.
    u64 low = u64{first.ticks} * std::min(first.gain, limits.maxHighAGC) >> 8;
    u64 high = u64{last.ticks} * last.gain >> 8;
    if (linesOf(high) <= room) return high;
    if (linesOf(low) >= room) return low;

    // Each step halves the logarithm of the interval, down to 3.5 %.
    constexpr int mostSteps = 16;
    for (int step = 0; step < mostSteps && high > low * 265 >> 8; ++step) {
        // The geometric mean: between 100 and 10000 it tries 1000. A low of 0 would hold the mean
        // at 0, hence the 1; floats keep the product from overflowing.
        const u64 middle = saturate<u64>(std::sqrt(float(std::max<u64>(low, 1)) * float(high)));
        (linesOf(middle) > room ? high : low) = middle;
    }
    return low;
}

/// In whole flicker bands, if it has any and the time isn't the host's.
u64 Solver::TimeBesideSifr() const {
    const u64 lines = TwoRates() ? limits.virtFrmHeight : limits.maxVirtFrmHeight;
    const u64 room = limits.TicksOfLines(less(lines, u64{sifrLines} + limits.sensorBlanking0));
    const u64 band = TimeIsHosts() ? 0 : limits.unitFlickerEIT;
    // Up to 1 % over whole bands is left alone. With a band of 1000, a room of 3005 stays and 3400
    // becomes 3000.
    return band != 0 && room >= band && room % band > band / 100 ? room - room % band : room;
}

/// The short frame also goes when all the gain no longer makes up for the time that it takes. Else
/// the picture would stay too dark to ever reach the turn-off.
u64 Solver::MostWithSifr() const {
    const u64 beside = TimeBesideSifr();
    return beside < limits.maxFlickerConstrainedITime
               ? std::min(sifrTurnoffEIT, beside * limits.GainCap() >> 8)
               : sifrTurnoffEIT;
}

void Solver::DecideSifr(u64 eit, EITUpdateParams& set, bool noMaxExposure) const {
    // Cleared before the early returns, so that these leave a request without a short frame.
    set.sifrOn = set.sifrShutter = 0;
    set.sifrAG = set.sifrDG = set.sifrTurningOff = 0;
    set.sifrWeight = 0;
    if (!sifrMode) return;
    // The host's time is kept, if need be without a short frame.
    if (TimeIsHosts() && !noMaxExposure && set.exposure > TimeBesideSifr()) return;
    // The weight fades over half a stop, and is 0 before the short frame goes.
    constexpr u64 hysteresis = 285, halfStop = 362;
    // A frame that grows with its exposure has time for both.
    const u64 turnOff = noMaxExposure ? sifrTurnoffEIT : MostWithSifr();
    // A turnOff of 1140 gives a turnOn of 1024, and the fade starts at 724. An eit of 850 then has
    // the weight (308 - 256) / 106, about 0.49.
    const u64 turnOn = gain_for(turnOff, hysteresis);
    if (eit < turnOn)
        set.sifrWeight = eit <= gain_for(turnOn, halfStop)
                             ? 1
                             : float(gain_for(turnOn, eit) - unity) / (halfStop - unity);
    // Between turnOn and turnOff the present state is kept, so an EIT that wavers there doesn't
    // switch the short frame on and off.
    set.sifrOn = sifrHold ? eit < turnOff : eit <= turnOn;
}

void Solver::AutomaticSifr(u64 eit, EITUpdateParams& set, bool noMaxExposure) const {
    DecideSifr(eit, set, noMaxExposure);
    // HasSifr() counts this too, so the first request after turning off still gets a short
    // exposure and its lines.
    set.sifrTurningOff = sifrMode && !set.sifrOn && sifrWasOn;
}

/// Under flickering light the short exposure approaches a whole band as the main one does.
u64 Solver::TowardsOneBand(u64 shortEIT, u64 mainEIT, u64 from) const {
    const u64 band = limits.unitFlickerEIT;
    if (!lightFlickers || shortEIT >= band || mainEIT < from) return shortEIT;
    if (mainEIT >= band) return band;
    // The returns above leave from <= mainEIT < band, so the divisor is positive. With a band of
    // 1000, from 500, main 750 and short 187, the part is 0.5 and the result 468.
    const float part = float(mainEIT - from) / float(band - from);
    return saturate<u64>(part * float(mainEIT) + (1 - part) * float(shortEIT));
}

void Solver::SetSifrParam(EITUpdateParams& set, float ratio) const {
    const u64 band = limits.unitFlickerEIT, mainEIT = u64{set.analogGain} * set.exposure >> 8;
    const u64 shortEIT = saturate<u64>(float(mainEIT) * ratio);
    const u32 time = saturate<u32>(float(set.exposure) * ratio);
    if (shortEIT >= band) {
        limits.CheckFlickerFreq();
        set.sifrShutter = limit32(limits.FlickerBands().within(time, shortEIT));
        set.sifrAG = limit16(gain_for(shortEIT, set.sifrShutter));
    } else if (lightFlickers && mainEIT >= band / 2) {
        // At gain 1 the time equals the EIT, so the blended EIT can be used as the time directly.
        set.sifrShutter = limit32(TowardsOneBand(shortEIT, mainEIT, band / 2));
        set.sifrAG = unity;
    } else {
        // Here just the time shrinks: 1000 ticks at gain 2 with a ratio of 0.25 become 250 at gain
        // 2.
        set.sifrShutter = time;
        set.sifrAG = set.analogGain;
    }
    set.sifrDG = set.digitalGain;
}

// --- the frame's length --------------------------------------------------------------------------

void Solver::ComputeFrameSize(EITUpdateParams& set, u32 frameHeight, bool noMaxExposure) const {
    const u64 exposed = rounded_quotient(set.exposure, limits.virtFrmWidth);
    const u64 needed =
        std::max(u64{limits.sensorBlanking1} + minFrameLength, limits.sensorBlanking0 + exposed);
    set.RDOffset = HasSifr(set) ? sifrLines : 0;
    // The short frame's lines come on top: 3000 exposed lines, a blanking of 6 and 500 for the
    // short frame make 3506, if the read-out needs no more and the nominal frame is shorter.
    const u64 lines =
        std::max<u64>(needed + set.RDOffset, frameHeight != 0 ? frameHeight : limits.virtFrmHeight);
    set.vFrameSize = u32(std::min<u64>(lines, longest_frame));
    // Comes before the return because the short frame's share stays the same even when the frame
    // may grow.
    if (HasSifr(set)) CutSifrToItsLines(set);
    if (noMaxExposure) return;

    set.vFrameSize = std::min(set.vFrameSize, limits.maxVirtFrmHeight);
    // With two rates a frame has the nominal or the longest height, nothing between. Beside a
    // short frame it is the nominal one, the height that TimeBesideSifr() also reckons with.
    if (TwoRates() && set.vFrameSize > limits.virtFrmHeight)
        set.vFrameSize = HasSifr(set) ? limits.virtFrmHeight : limits.maxVirtFrmHeight;
    AdjustExposureToBlank(set);
}

void Solver::AdjustExposureToBlank(EITUpdateParams& set) const {
    const u64 alone = limits.TicksOfLines(less(limits.maxVirtFrmHeight, limits.sensorBlanking0));
    const u64 room = HasSifr(set) ? TimeBesideSifr() : alone;
    if (set.exposure <= room) return;
    // Taken from the old time before that is cut: 1200 ticks at 256 in a room of 1000 need 307.
    // Beyond the gain cap the picture gets darker.
    const u64 gain = rounded_quotient(u64{set.analogGain} * set.exposure, room);
    set.analogGain = limit16(std::min<u64>(gain, limits.GainCap()));
    set.exposure = u32(room);
}

void Solver::CutSifrToItsLines(EITUpdateParams& set) const {
    // The short exposure has to end within its own lines less the blanking; gain makes up for what
    // is cut off.
    const u64 room = limits.TicksOfLines(less(sifrLines, limits.sensorBlanking0));
    if (set.sifrShutter <= room) return;
    set.sifrAG = limit16(rounded_quotient(u64{set.sifrAG} * set.sifrShutter, room));
    set.sifrShutter = u32(room);
}

} // namespace aaa::exposure
