// The host has the lens measured on the finished device: what all measurements have in common, and
// the resonances of both actuators.

#include "camera/common/services/CLensService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/LensBench.h"
#include "camera/drivers/LensCtrlDrv/step_response.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "pellum/make.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <type_traits>

// --- in common -----------------------------------------------------------------------------------

template <typename Record>
int CLensCtrlDrv::Measure(const char* operation, Record& result,
                          std::uint32_t (CLensCtrlDrv::*procedure)(LensBench&, Record&)) {
    // The stabiliser's resonances have no lower limit of temperature; the other records are
    // flagged below 0.
    constexpr float coldest =
        std::is_same_v<Record, sLCGldIdentCalibration> ? -std::numeric_limits<float>::max() : 0;
    constexpr float hottest = 65;
    Trace(operation);
    if (!HasAps()) return missing;
    // Asked before the run mode is changed below, as afterwards it would tell of the measurement's
    // own mode.
    const bool wasUndamped = IsUndamped(RunMode()) || RunMode() == LC_APS_MODE_GCOL;
    if (CLensService::instance != nullptr)
        CLensService::instance->SetApsRunMode(channel, LC_APS_MODE_CODE);
    // The chip is reset, and opens its own loops. The stabiliser's goes on afterwards.
    const bool holds = OisInnerLoopIsClosed();
    ApsInnerLoopSet(false);
    OisInnerLoopSet(false);
    // The procedure works on a record of its own, and the caller's changes only at the end. When
    // the answer is missing, it isn't touched.
    Record it = {};
    {
        // The block ends the bench's life before the drivers are set up again below.
        LensBench bench(*pAF, pOis, pSensor);
        // Anything but 0 empties the record, even if it was partly filled, and leaves the reason
        // in the flags. Measure still answers 0, so a caller has to look at the flags to know
        // whether the values count.
        const std::uint32_t spoilt = (this->*procedure)(bench, it);
        if (spoilt != 0) {
            it = {};
            it.flags = spoilt;
        } else {
            // By this serial ApsFieldCalibrationSet later knows whether a record belongs to the
            // module.
            std::ranges::copy(bench.Serial(), it.moduleSerial);
            // The temperature is a doubt about the values and doesn't discard them: the flag is
            // added to those the procedure has set.
            if (bench.Temperature() < coldest || bench.Temperature() > hottest)
                it.flags |= LC_CAL_TEMPERATURE;
        }
    }
    // What the streams go on with.
    if (pOis != nullptr && oisMode != LC_OIS_MODE_OFF && !oisSafeMode) pOis->SetOISBias(true);
    // AFPlantCal switches both off and may return early; turning them on here covers all its ways
    // out.
    pAF->ARCOnOff(true);
    pAF->FocusISRCEnableSet(true);
    // The measurement has driven the coil since, so the value kept for these modes is read afresh.
    if (wasUndamped) pAF->APSGetRawActuatorValue(&apsRawActuatorValue);
    isCodeDue_ = true;
    if (holds) OisInnerLoopSet(true);
    result = it;
    return 0;
}

int CLensCtrlDrv::ApsFieldCalibration(sLCApsFieldCalibration& result) {
    return Measure("ApsFieldCalibration", result, &CLensCtrlDrv::FieldEndstopCalibration);
}
int CLensCtrlDrv::AfIdentCalibration(sLCAfIdentCalibration& result) {
    // Lives until Measure has returned, and so covers the restoring at its end too.
    const RearCameraPower power;
    return Measure("AfIdentCalibration", result, &CLensCtrlDrv::AFPlantCal);
}
int CLensCtrlDrv::GldIdentCalibration(sLCGldIdentCalibration& result) {
    const RearCameraPower power;
    return Measure("GldIdentCalibration", result, &CLensCtrlDrv::GaldrinPlantCal);
}
int CLensCtrlDrv::ApsGldIntrCalibration(sLCApsGldIntrCalibration& result) {
    const RearCameraPower power;
    return Measure("ApsGldIntrCalibration", result, &CLensCtrlDrv::APSGAldrinCal);
}
int CLensCtrlDrv::GldEndStopCalibration(sLCGldEndStopCalibration& result) {
    const RearCameraPower power;
    return Measure("GldEndStopCalibration", result, &CLensCtrlDrv::GaldrinEndStopCal);
}

// Traces the call and answers whether there is a sensor. The records given to the four setters
// below aren't passed on to it.
int CLensCtrlDrv::KeepRecord(const char* operation) const {
    Trace(operation);
    return pSensor != nullptr ? 0 : missing;
}
int CLensCtrlDrv::AfIdentCalibrationSet(sLCAfIdentCalibration) {
    return KeepRecord("AfIdentCalibrationSet");
}
int CLensCtrlDrv::GldIdentCalibrationSet(sLCGldIdentCalibration) {
    return KeepRecord("GldIdentCalibrationSet");
}
int CLensCtrlDrv::ApsGldIntrCalibrationSet(sLCApsGldIntrCalibration) {
    return KeepRecord("ApsGldIntrCalibrationSet");
}
int CLensCtrlDrv::GldEndStopCalibrationSet(sLCGldEndStopCalibration) {
    return KeepRecord("GldEndStopCalibrationSet");
}

// --- resonances ----------------------------------------------------------------------------------

namespace {

/// Where the lens is along each axis before a step and after it, a millisecond apart.
template <std::size_t axes>
class StepRecord {
  public:
    /// `sample` answers places with 8 fraction bits.
    void Before(auto sample) {
        // These samples use the same array that After fills anew. What remains of them is the
        // mean, which becomes the sample at 0, just before the step. StepResponse::size has to be
        // above 200.
        constexpr int quiet = 200;
        Take(quiet, sample, before_);
        for (std::size_t axis = 0; axis < axes; ++axis)
            places_[axis][0] = before_[axis];
    }
    // Leaves index 0 alone, where Before has put the rest. Response makes sense once both have
    // run, in this order.
    void After(auto sample) { Take(lens::StepResponse::size - 1, sample, after_); }

    lens::StepResponse Response(std::size_t axis) const {
        return {places_[axis], before_[axis], after_[axis]};
    }

  private:
    // Fills the places from index 1 on and answers the mean of the last 32 samples: for 200
    // samples those from 169 to 200. Fewer than 32 would make the mean too small, as the divisor
    // is fixed.
    void Take(int samples, auto sample, float (&mean)[axes]) {
        constexpr int at_rest = 32;
        std::int64_t sums[axes] = {};
        for (int k = 1; k <= samples; ++k) {
            const std::array<int, axes> places = sample();
            for (std::size_t axis = 0; axis < axes; ++axis) {
                places_[axis][k] = static_cast<float>(places[axis]) / 256;
                if (k > samples - at_rest) sums[axis] += places[axis];
            }
        }
        // The sums are whole numbers with 8 fraction bits; what the division by 32 drops is less
        // than 1/256.
        for (std::size_t axis = 0; axis < axes; ++axis)
            mean[axis] = static_cast<float>(sums[axis] / at_rest) / 256;
    }

    std::array<float, lens::StepResponse::size> places_[axes];
    float before_[axes], after_[axes];
};

/// A tenth of a second for each turn, and four of them.
constexpr int sine_samples = 400, sine_settles = 300;
float sine_angle(int sample) {
    constexpr float hertz = 10;
    // Samples are a millisecond apart: sample 25 is at a quarter of a turn, with the sine at its
    // peak.
    return 2 * std::numbers::pi_v<float> * hertz * static_cast<float>(sample) / 1000;
}

/// How far one signal swings for each unit of the other.
float gain_of(const FrameTally& output, const FrameTally& input) {
    // A ratio of deviations needs neither the offset nor the delay between the two signals. An
    // input that stood still gives 0.
    return input.Deviation() > 0 ? output.Deviation() / input.Deviation() : 0;
}

// The shift has 8 fraction bits and the limit none: a limit of 5 is exceeded above 1280.
bool is_beyond(float shiftQ8, float limit) { return std::abs(shiftQ8) > limit * 256; }
constexpr float quality_limit = 5, hertz_limit = 10;

} // namespace

// Lets the lens ring after a step of 50 codes to find its resonance, then swings it with a slow
// sine to find how far it goes for each code. Shaking in any of the phases ends the measurement
// with LC_CAL_MOTION.
std::uint32_t CLensCtrlDrv::AFPlantCal(LensBench& bench, sLCAfIdentCalibration& it) {
    constexpr std::int16_t step = 50;
    constexpr int reach = 30, cross_limit = 10'001;
    const auto factory = pellum::try_make<sApsCalData>();
    const auto record = pellum::try_make<StepRecord<1>>();
    if (factory == nullptr || record == nullptr) return foundNothing;
    pAF->APSCalibrationDataGet(factory.get());
    const lens::Resonance usual = {factory->AFResFrequency, factory->AFResFrequencyQ};

    bench.Start();
    pAF->ARCOnOff(false);
    pAF->FocusISRCEnableSet(false);
    bench.MoveStabiliser({0, 0});
    LensBench::Reading reading;
    // Also leaves its reading outside the lambda, for the check of the sensors at the end.
    const auto height = [&] {
        reading = bench.ReadAfterMillisecond();
        return std::array{bench.HeightOf(reading)};
    };
    const std::int16_t rest = bench.RestCode();
    record->Before(height);
    // Asked before the step as well, so that a moved device doesn't cost the rest of the
    // measurement.
    if (bench.WasShaken()) return LC_CAL_MOTION;
    bench.DriveFocus(rest + step);
    record->After(height);
    if (bench.WasShaken()) return LC_CAL_MOTION;

    const lens::StepResponse response = record->Response(0);
    lens::Resonance found = {};
    // A first estimate, whose quality of 1 is a placeholder until resonance_near finds a better
    // one. Without ringing the frequency stays 0.
    if (const auto ringing = lens::ringing_of(response)) found = {ringing->hertz, 1};
    if (apsArcControlDisable) {
        it.gelModel = 1;
        // Put in all four parameters when the gel's model can't be fitted.
        constexpr float none = 9999;
        std::ranges::copy(
            lens::gel_of(response, usual).value_or(std::array{none, none, none, none}),
            it.gelParams);
    }
    // With the ARC control disabled the search starts from the factory's frequency, else from the
    // ringing's. If it finds nothing, the first estimate stays.
    found = lens::resonance_near(apsArcControlDisable ? usual.hertz : found.hertz, reach, response)
                .value_or(found);

    FrameTally drives, heights;
    for (int i = 0; i < sine_samples; ++i) {
        // The first command falls from rest + 50 back to rest; the 300 samples that aren't counted
        // take up that jump too.
        const auto drive = static_cast<std::int16_t>(rest + step * std::sin(sine_angle(i)));
        bench.DriveFocus(drive);
        const auto [at] = height();
        if (i < sine_settles) continue;
        // Tallies the whole code that was sent, not the exact sine, so rounding doesn't spoil the
        // ratio.
        drives.Add(drive);
        heights.Add(static_cast<float>(at) / 256);
    }
    if (bench.WasShaken()) return LC_CAL_MOTION;

    float gain = 0;
    pAF->APSGainGet(&gain);
    it.resFreqQ8 = 256 * found.hertz;
    it.resQQ8 = 256 * found.quality;
    // 256 means that the lens goes as far for each code as pAF's gain says. A swing of 0.5 against
    // a gain of 0.4 gives 320. Without a gain it is 0.
    it.sensitivityRatioQ8 = gain != 0 ? 256 * gain_of(heights, drives) / gain : 0;
    // Factory less found, so a resonance that has dropped gives a positive shift: from 80 to 72 Hz
    // it is 2048, still within the limit of 2560.
    it.resFreqShiftQ8 = 256 * (usual.hertz - found.hertz);
    // Without a factory quality there is nothing to compare, and 0 keeps the flag down.
    it.resQShiftQ8 = usual.quality != 0 ? 256 * (usual.quality - found.quality) : 0;
    if (is_beyond(it.resQShiftQ8, quality_limit)) it.flags |= LC_CAL_SHIFT_A;
    if (is_beyond(it.resFreqShiftQ8, hertz_limit)) it.flags |= LC_CAL_SHIFT_B;
    if (std::abs(bench.CrossOf(reading)) > cross_limit) it.flags |= LC_CAL_SENSORS;
    return 0;
}

// Finds each axis's resonance from one step of 50 µm and then its gain from a circle of 20 µm.
// Without a stabiliser it answers 0 and leaves the record empty.
std::uint32_t CLensCtrlDrv::GaldrinPlantCal(LensBench& bench, sLCGldIdentCalibration& it) {
    constexpr int step = 50 << 8, radius = 20 << 8, reach = 20;
    if (pOis == nullptr) return 0;
    const auto factory = pellum::try_make<sOisCalData>();
    const auto record = pellum::try_make<StepRecord<2>>();
    if (factory == nullptr || record == nullptr) return foundNothing;

    bench.Start();
    pOis->OisCalibrationDataGet(factory.get());
    OisBoostModeSet(eLCOpticalImageStabilizationBoostMode{1});
    bench.MoveStabiliser({0, 0});
    const auto place = [&] {
        const auto [x, y] = bench.ReadAfterMillisecond().place;
        return std::array{x, y};
    };
    record->Before(place);
    // Both axes step at once, so that one recording holds the ringing of both.
    bench.MoveStabiliser({step, step});
    record->After(place);
    if (bench.WasShaken()) return LC_CAL_MOTION;

    // The peaks of a sampled swing are a little off; this corrects them for usual lenses.
    lens::Resonance found[2];
    for (std::size_t axis = 0; axis < 2; ++axis) {
        const lens::StepResponse response = record->Response(axis);
        // A ringing of 60 Hz becomes 59.77 - 0.85 = 58.92 Hz. The quality comes from the decay and
        // the overshoot alike: with 0.05 for both it is 0.3666 * 20 + 0.4662 = 7.80.
        if (const auto ringing = lens::ringing_of(response))
            found[axis] = {0.99618716373019f * ringing->hertz - 0.846553559990145f,
                           0.366645848369674f *
                                   (0.5f / ringing->decay + 0.5f / ringing->overshoot) +
                               0.466175786919388f};
        // Searches around the corrected frequency; the estimate above stays if that finds nothing.
        found[axis] =
            lens::resonance_near(found[axis].hertz, reach, response).value_or(found[axis]);
    }

    FrameTally wanted[2], measured[2];
    for (int i = 0; i < sine_samples; ++i) {
        // Sine and cosine make a circle, on which both axes swing equally far and are measured in
        // the same turn.
        const int target[] = {static_cast<int>(radius * std::sin(sine_angle(i))),
                              static_cast<int>(radius * std::cos(sine_angle(i)))};
        bench.MoveStabiliser({target[0], target[1]});
        const auto at = place();
        if (i < sine_settles) continue;
        for (std::size_t axis = 0; axis < 2; ++axis) {
            wanted[axis].Add(static_cast<float>(target[axis]) / 256);
            measured[axis].Add(static_cast<float>(at[axis]) / 256);
        }
    }
    if (bench.WasShaken()) return LC_CAL_MOTION;

    // Factory less found, as for the focus.
    const auto hertzShift = [&](int i) { return 256 * (factory->oisResFreq[i] - found[i].hertz); };
    const auto qualityShift = [&](int i) { return 256 * (factory->oisResQ[i] - found[i].quality); };
    it.resFreqXQ8 = 256 * found[0].hertz;
    it.resQXQ8 = 256 * found[0].quality;
    // 256 means that the stabiliser follows fully; 19 µm of swing for 20 µm commanded would be
    // 243.
    it.trackingGainXQ8 = 256 * gain_of(measured[0], wanted[0]);
    it.resFreqYQ8 = 256 * found[1].hertz;
    it.resQYQ8 = 256 * found[1].quality;
    it.trackingGainYQ8 = 256 * gain_of(measured[1], wanted[1]);
    it.resFreqShiftXQ8 = hertzShift(0);
    it.resQShiftXQ8 = qualityShift(0);
    it.resFreqShiftYQ8 = hertzShift(1);
    it.resQShiftYQ8 = qualityShift(1);
    // One axis beyond its limit is enough for the flag.
    if (is_beyond(it.resQShiftXQ8, quality_limit) || is_beyond(it.resQShiftYQ8, quality_limit))
        it.flags |= LC_CAL_SHIFT_A;
    if (is_beyond(it.resFreqShiftXQ8, hertz_limit) || is_beyond(it.resFreqShiftYQ8, hertz_limit))
        it.flags |= LC_CAL_SHIFT_B;
    return 0;
}
