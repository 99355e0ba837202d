// What phase detection wants to know of a frame.

#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/drivers/Algorithm/frame_flags.h"
#include "camera/filters/Algorithm/PDAF/channel/Channel.h"
#include "camera/filters/Algorithm/PDAF/clock.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <numbers>
#include <optional>

namespace PDAF {
namespace {

// The activity is an index into the table: 1 gives CBAF_ONESHOT, 4 gives PDAF, and 6 or more gives
// NONE.
FocusMethod method_of(std::uint32_t activity) {
    using enum FocusMethod;
    constexpr FocusMethod methods[] = {NONE, CBAF_ONESHOT,     CBAF_PEAKTRACKING, CBAF_PEAKTRACKING,
                                       PDAF, CBAF_PEAKTRACKING};
    return activity < std::size(methods) ? methods[activity] : NONE;
}

/// The frame's own record of the lens, in the form that the lens service has.
_sLenPositionZ record_of(const sAFMetaData& af) {
    // Fills just the fields that makeFrameInfo reads. The goal passes through an unsigned value
    // and is cast back there, so -5 travels as 65531 and comes out as -5.
    _sLenPositionZ it = {};
    it.startPos = af.lensPosition;
    it.afMode = af.lensMode;
    it.focusState = af.flashFocusCanStart;
    it.focusStatus = static_cast<std::uint16_t>(af.lensGoal);
    it.lensMoving = af.byte2768;
    it.status[1] = af.focusMapRequest;
    return it;
}

/// While the frame was exposed, if the lens's driver keeps a record.
std::optional<_sLenPositionZ> lens_during(const sMetaData& meta, std::uint32_t logFlags) {
    const CLensService* const lens = CLensService::instance;
    if (lens == nullptr || meta.channel >= ISP_CAMERA_CHANNEL_TOT) return {};
    // The frame's timestamp plus its readout time, in clock ticks: 10000 microseconds at 20 MHz
    // add 200000. That product wouldn't fit in 32 bits, hence the 64.
    const std::uint64_t time =
        meta.timestamp + std::uint64_t{meta.readoutTime} * IspTimestampFrequency() / 1'000'000;
    std::uint64_t index, next;
    bool predicted = true; // it rests until there is news
    _sLenPositionZ record = {};
    if (lens->GetLenZIndexByTs(time, index, next, predicted, meta.channel) != 0) return {};
    const bool found = lens->GetLenZByIndex(index, &record, meta.channel) == 0;
    if ((logFlags & Channel::LOG_FRAMES) != 0) {
        const auto ms = [](std::uint64_t code) {
            return double{ClockToMicroSecondConvert(static_cast<std::uint32_t>(code)) / 1000.0};
        };
        CLogger::Print("PDAF:CH%d %-10s #%08lld RVS: %.3f FVS: %.3f meta: %.3f valid: %d pos: %u\n",
                       meta.channel, "LENSSERV", static_cast<long long>(meta.frameCount),
                       ms(record.ispTimeStamp), ms(time), ms(meta.timestamp), record.valid,
                       record.startPos);
    }
    // An empty answer makes makeFrameInfo fall back on the frame's own record.
    return found && record.valid != 0 ? std::optional(record) : std::nullopt;
}

void read_noise_model(FrameInfo& frame) {
    constexpr float unknown[] = {1, 1, 0.1f};
    const CNoiseModel* const service = CNoiseModel::instance;
    if (service == nullptr)
        CLogger::Print("*WARNING*: PDAF noise model not found for channel %d\n", frame.channel);
    const sSensorNoiseModel* const model =
        service != nullptr ? service->SensorNoiseModelGet(frame.channel) : nullptr;
    // The words are read backwards from index 3, as fixed point with 16 fraction bits: 0x8000
    // gives 0.5.
    for (std::size_t i = 0; i < std::size(frame.noiseModel); ++i)
        frame.noiseModel[i] =
            model != nullptr ? static_cast<float>(model->words[3 - i]) / 0x10000 : 0;
    // A missing service, a missing model and a model of zeros all end here, so the frame never
    // carries a noise model of zeros.
    if (std::ranges::all_of(frame.noiseModel, [](float it) { return it == 0; }))
        std::ranges::copy(unknown, frame.noiseModel);
}

void read_gravity(const sMetaData& meta, FrameInfo& frame) {
    _sVector3d gravity;
    const CMotionService* const motion = CMotionService::instance;
    if (motion == nullptr || motion->GetGravityByTs(meta.timestamp, &gravity, false) != 0) return;
    // Each component is taken as the cosine of an angle: 1 gives 0 degrees, 0 gives 90, -1 gives
    // 180. Without the clamp, a component just over 1 would make acos return NaN.
    const float axes[] = {gravity.x, gravity.y, gravity.z};
    std::ranges::transform(axes, frame.gravity, [](float axis) {
        return std::acos(std::clamp(axis, -1.0f, 1.0f)) * 180 / std::numbers::pi_v<float>;
    });
}

} // namespace

// Of these states, makeFrameInfo rules out only STROBE; pre-flash frames can still be active.
FlashState Channel::flashStateOf(const sMetaData& meta) {
    switch (exposure_phase_of(meta)) {
    case ExposurePhase::before_main:
    case ExposurePhase::first_preflash:
    case ExposurePhase::second_preflash:
        return FlashState::PREFLASH;
    case ExposurePhase::main:
        return FlashState::STROBE;
    default:
        return FlashState::OFF;
    }
}

// More than a conversion: it updates flashFocusCanStart_, so frames must come in order.
FrameInfo Channel::makeFrameInfo(const sMetaData& meta) {
    // Values with 8 fraction bits: 384 becomes 1.5.
    const auto eighths = [](std::int32_t value) { return static_cast<float>(value) / 256; };
    const sAEMetaData& ae = meta.ae;
    const Rect& whole = sensor_.config.rect;
    const sBTRect& crop = meta.zoom.crop;
    const _sLenPositionZ lens = lens_during(meta, logging_).value_or(record_of(meta.af));

    FrameInfo frame = {};
    frame.channel = static_cast<std::uint8_t>(ch_);
    frame.frameNumber = meta.frameCount;
    frame.frameIndex = std::bit_cast<std::uint32_t>(meta.syncTag);
    // The metadata counts from zero: a binW of 1 is a factor of 2.
    frame.binningX = meta.binW + 1u;
    frame.binningY = meta.binH + 1u;
    const auto x = static_cast<std::int32_t>(frame.binningX),
               y = static_cast<std::int32_t>(frame.binningY);
    // The crop comes in binned pixels and is scaled to sensor pixels: with a readout that starts
    // at 8, a crop.x of 100 and a factor of 2 give 208. Cutting it to the readout matters to
    // FocusMap, which stores the crop's offset from the readout's corner as unsigned.
    frame.crop = Rect{
        {whole.start.x + crop.x * x, whole.start.y + crop.y * y},
        {static_cast<std::int32_t>(crop.width) * x,
         static_cast<std::int32_t>(crop.height) *
             y}}.intersected(whole);
    if (frame.crop.isEmpty()) frame.crop = {};
    frame.time = time_of(meta.timestamp);
    frame.flashState = flashStateOf(meta);
    frame.active =
        ae.pdafInhibitA == 0 && ae.pdafInhibitB == 0 && frame.flashState != FlashState::STROBE;
    frame.focusMapRequest = lens.status[1];
    frame.focusPosition = lens.startPos;
    frame.lensGoal = static_cast<std::int16_t>(lens.focusStatus);
    frame.lensMoving = lens.lensMoving;
    // Latched for one pre-flash: once a frame reports that focus can start, later pre-flash frames
    // say so too, even if their own record has zero. The first frame outside the pre-flash clears
    // it.
    flashFocusCanStart_ =
        frame.flashState == FlashState::PREFLASH && (flashFocusCanStart_ || lens.focusState != 0);
    frame.flashFocusCanStart = flashFocusCanStart_;
    frame.shiftMapExpected = meta.spd.on;
    frame.noShiftMap = meta.byte10501;
    frame.method = method_of(lens.afMode);
    read_noise_model(frame);
    frame.sensorGain = eighths(ae.gainAnalog) * eighths(ae.gainSensor);
    // The product has 16 fraction bits: 512 and 256 give 2. It is taken in floating point, so
    // large gains can't overflow an integer.
    frame.totalGain =
        ae.gainDigi != 0 && ae.gainFactor32 != 0
            ? static_cast<float>(ae.gainDigi) * static_cast<float>(ae.gainFactor32) / 0x10000
            : 1;
    frame.exposure = static_cast<float>(ae.integrationTimeUs) / 1000;
    frame.flareInput[0] = eighths(meta.pdpLensPosX);
    frame.flareInput[1] = eighths(meta.pdpLensPosY);
    frame.lux = ae.luxLevel;
    frame.frameRate = meta.frameRate;
    read_gravity(meta, frame);
    return frame;
}

} // namespace PDAF
