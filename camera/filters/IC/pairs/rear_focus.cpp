// Where the other lens of the rear pair belongs, by the reference camera's. An estimator learns the
// line between the two optical positions from the searches that both have made.

#include "camera/common/services/CTuningParamService.h"
#include "camera/filters/IC/CImageCaptureFiskeDualPrime.h"
#include "camera/filters/IC/core/common.h"

#include <cmath>

namespace {

/// A lens where it stands. Heights have 8 fraction bits, optical positions 16.
class LensReading {
  public:
    // The height is read once, here, so everything derived later describes the same moment even if
    // the lens moves on.
    LensReading(CAutoFocusDevice& device, std::size_t channel, float temperature)
        : device_(device), temperature_(temperature) {
        // Without the lens service the mode counts as off, which still lets a lens with sensors be
        // measured.
        const auto mode = CLensService::instance != nullptr
                              ? CLensService::instance->GetApsRunMode(channel)
                              : LC_APS_MODE_OFF;
        // In an open loop the sensors can't be believed, and some lenses have none.
        const bool isMeasured =
            device.HasAps() && mode != LC_APS_MODE_GCOL && mode != LC_APS_MODE_VELOCITY;
        // Otherwise the last commanded target stands in for the measured position.
        height =
            static_cast<int>(isMeasured ? device.ApsLastPositionGet() : device.ApsLastTargetGet());
    }

    /// µm, as at 25 degrees.
    float Corrected() const { return device_.CorrectForTempTo25(height / 256.0, temperature_); }
    // Corrected() is in µm, so it goes back to 1/256 µm, rounded by the half: 100.5 µm becomes
    // 25728. The device's answer has 16 fraction bits, hence the division.
    float Optical() const {
        const int corrected = arch::saturate<int>(Corrected() * 256 + 0.5f);
        return static_cast<float>(device_.APSGetOpticalFocusPosition(corrected)) / 65536;
    }
    // The way back from Optical(): the device estimates a height as at 25 degrees, which is then
    // converted to this lens's own temperature. The result is in 1/256 µm, like `height`.
    int HeightFor(float optical) const {
        const int at25 = device_.APSGetZEstimateFromDi(arch::saturate<int>(optical * 65536));
        return arch::saturate<int>(device_.CorrectForTempFrom25(at25 / 256.0, temperature_) * 256);
    }
    sMultiStepAFUpdate::Lens Entry() const {
        short drive = 0;
        device_.APSGetRawActuatorValue(&drive);
        return {static_cast<float>(height) / 256, Corrected(), Optical(),
                arch::saturate<std::int16_t>(temperature_), drive};
    }

    int height;

  private:
    CAutoFocusDevice& device_;
    const float temperature_;
};

} // namespace

// Slope and offset are taken as a pair: if either can't be read, neither is stored and both stay
// as the reset left them.
void CImageCaptureFiskeDualPrime::EstimatorDefaultsLoad() {
    estimatorDefaults_ = {};
    CSensorTuningParam* const tuning = CTuningParamService::OfChannel(WIDE_CAM_CH);
    if (tuning == nullptr) return;
    float slope = 0, offset = 0;
    if (!tuning->MSEstimatorDefaultSlopeGet(&slope)) {
        PELLUM_MESSAGE(debugLevel_, "MSEstimatorDefaultSlopeGet() rc = false, using default\n");
    } else if (!tuning->MSEstimatorDefaultOffsetGet(&offset)) {
        PELLUM_MESSAGE(debugLevel_, "MSEstimatorDefaultOffsetGet() rc = false, using default\n");
    } else {
        estimatorDefaults_.defaultSlope = slope;
        estimatorDefaults_.defaultOffset = offset;
    }
}

void CImageCaptureFiskeDualPrime::EstimatorStart() {
    MasterSlaveAFEstimatorConfigParams params;
    CSensorTuningParam* const tuning = CTuningParamService::OfChannel(WIDE_CAM_CH);
    const bool tuned = tuning != nullptr && tuning->MSEstimatorConfigGet(&params);
    // Set after the tuning has been read, so these replace whatever it wrote there. Without tuning
    // the estimator gets null, and these defaults don't reach it either.
    params.defaultSlope = estimatorDefaults_.defaultSlope;
    params.defaultOffset = estimatorDefaults_.defaultOffset;
    hORNAFWrapper.Initialize(tuned ? &params : nullptr);
    estimatorStart_ = IspTimeCodeGet();
    // The history opens with an entry that has no lens readings, just the time and the estimator's
    // initial state.
    sMultiStepAFUpdate first = {};
    first.timeCode = sWordPair::of(estimatorStart_);
    FocusHistoryAppend(CICWRAPPER_CAM_TELE, first);
}

/// Few focus chips have a thermometer, but the sensor beside the lens has one.
float CImageCaptureFiskeDualPrime::LensTemperature(std::size_t ch) const {
    const Stub& camera = Camera(ch);
    return camera.sensorTemperature > 0 ? camera.sensorTemperature
                                        : camera.hAutoFocus->GetLensTemperture();
}

// `reference` must be 0 or 1, since the other camera is found as 1 - reference.
void CImageCaptureFiskeDualPrime::MasterSlaveSyncForAF(std::size_t reference) {
    Stub &camera = Camera(reference), &other = Camera(1 - reference);
    if (camera.hAutoFocus == nullptr || other.hAutoFocus == nullptr) return;
    const LensReading own(*camera.hAutoFocus, camera.channel, LensTemperature(reference)),
        theirs(*other.hAutoFocus, other.channel, LensTemperature(1 - reference));
    const int distance = camera.hAutoFocus->APSGetObjectDistance(
        camera.hAutoFocus->APSGetOpticalFocusPosition(own.height));
    const auto describe = [&](const Stub& it, std::array<int, 3> heights) {
        sFocusSyncMeta& sync = it.currSetting->focusSync;
        sync.objectDistance = distance;
        // A 32-bit fixed-point reciprocal: distance 65536 gives 65536. Zero stays zero instead of
        // being divided by, and distance 1 would exceed an int without the saturation.
        sync.inverseDistance = distance != 0 ? arch::saturate<int>(0x1p32 / distance) : 0;
        std::ranges::copy(heights, sync.position);
        it.hAutoFocus->APSGetGCOLLinearEnds(&sync.upperLimit, &sync.lowerLimit);
    };

    // The line leads from the wide lens to the tele lens.
    const float slope = hORNAFWrapper.GetSlope(), offset = hORNAFWrapper.GetOffset();
    // A slope of zero can't be inverted, so the prediction is then the offset alone, even from the
    // tele lens.
    const bool forwards = reference == CICWRAPPER_CAM_WIDE || slope == 0;
    // With offset 0.5 and slope 2, a wide lens at 1.0 predicts 2.5 for the tele lens; from 2.5 the
    // way back gives 1.0.
    const float predicted =
        forwards ? offset + slope * own.Optical() : (own.Optical() - offset) / slope;
    // Two standard deviations of the offset, in the other lens's units: covariance 0.04 gives 0.4
    // forwards, and 0.2 backwards with slope 2.
    const float doubt = 2 * std::sqrt(hORNAFWrapper.GetOffsetCovariance()) / (forwards ? 1 : slope);
    describe(other, {theirs.HeightFor(predicted), theirs.HeightFor(predicted + doubt),
                     theirs.HeightFor(predicted - doubt)});
    describe(camera, {own.height, own.height, own.height});

    // When the other camera's own search has ended, both lenses are sharp on the same thing. Where
    // the host has put its lens says nothing, nor does a search from when that camera led.
    for (std::size_t ch = 0; ch < focusDone_.size(); ++ch) {
        const sAFMetaData& af = Camera(ch).currSetting->af;
        const bool done = af.done && !af.manualActive;
        // The exchange comes first so that the state is remembered on every call, for the
        // reference too. A search that stays done therefore yields one sample.
        const bool ends = !std::exchange(focusDone_[ch], done) && done;
        if (ends && ch != reference) FocusSample(reference);
    }
}

// Relies on the caller having checked that both focus devices exist.
void CImageCaptureFiskeDualPrime::FocusSample(std::size_t reference) {
    const auto read = [&](std::size_t ch) {
        return LensReading(*Camera(ch).hAutoFocus, Camera(ch).channel, LensTemperature(ch)).Entry();
    };
    const ic::u64 now = IspTimeCodeGet();
    sMultiStepAFUpdate entry = {};
    entry.elapsed = static_cast<float>(ic::seconds(now - estimatorStart_));
    entry.timeCode = sWordPair::of(now);
    // Master is the wide lens whichever camera leads, because the estimator's line runs from wide
    // to tele.
    entry.master = read(CICWRAPPER_CAM_WIDE);
    entry.slave = read(CICWRAPPER_CAM_TELE);
    // Has to precede the append, which copies the estimator's state into the entry.
    hORNAFWrapper.Update(entry.master.optical, entry.slave.optical, entry.elapsed);
    FocusHistoryAppend(1 - reference, entry);
}

void CImageCaptureFiskeDualPrime::FocusHistoryAppend(std::size_t ch, sMultiStepAFUpdate entry) {
    entry.slope = hORNAFWrapper.GetSlope();
    entry.offset = hORNAFWrapper.GetOffset();
    entry.offsetCovariance = hORNAFWrapper.GetOffsetCovariance();
    entry.measurementStatus = hORNAFWrapper.GetMeasurementStatus();
    auto& history = Camera(ch).focus.history;
    const u32 size = static_cast<u32>(history.entries.size());
    // In a full ring this slot is the oldest entry's: with size 4, oldest 1 and count 4 it is slot
    // 1, and oldest then moves to 2.
    history.entries[(history.oldest + history.msafCount) % size] = entry;
    if (history.msafCount < size)
        ++history.msafCount;
    else
        history.oldest = (history.oldest + 1) % size;
    history.valid = true;
}
