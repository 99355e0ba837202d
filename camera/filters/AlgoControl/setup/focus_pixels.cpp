// A sensor's focus pixels: they get gains of their own (PDP), are replaced by their neighbours
// (FPX, FPC), and are collected for phase detection (AFE). Phase detection computes the settings.

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/filters/AlgoControl/focus_pixel_dump.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/records/capture/stills.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/host/sections_for_depth.h"
#include "pellum/link/CEnvironment.h"

#include <cmath>
#include <numbers>

namespace algo {
namespace {

/// While the rows of an exposure were collected.
struct Exposing {
    // Finds where the lens was while a frame was exposed and turns that, with the sensor's
    // description, into settings for its focus pixels. PDPSetup() makes the gains for each raw
    // scaler and leaves the window it used in meta.rawPdpRect; FocusPixelCorrectionSet() works on
    // those windows and so has to run after it. An empty window there means that no settings were
    // made. StatsPDPSetup() does the like for a statistics pipe on its own. The lens state goes
    // into the host's record, from which a replayed frame takes it back.
    Exposing(const sMetaData& meta, u64 timestamp, u32 exposureTimeUs) {
        // Multiplies before dividing, so no fraction of the frequency is lost: at 19.2 MHz, 10000
        // microseconds are 192000 ticks.
        const auto ticks = [](u64 microseconds) {
            return microseconds * IspTimestampFrequency() / 1'000'000;
        };
        // The timestamp lies between exposure and readout: the span begins one exposure before it
        // and ends one readout after it. The smaller value keeps an early timestamp from wrapping
        // below 0.
        start = timestamp - std::min(ticks(exposureTimeUs), timestamp);
        end = timestamp + ticks(meta.readoutTime);
    }
    bool lasts() const { return start < end; }
    u64 start, end;
};

/// Where the stabiliser has held the lens meanwhile.
LensShift lens_shift_during(const Exposing& time, u8 channel) {
    // Stays zero without a lens service. If the span is empty or the service has no average for
    // it, the latest position is taken instead.
    LensShift shift = {};
    const CLensService* const lens = CLensService::instance;
    if (lens == nullptr) return shift;
    auto& [x, y] = shift;
    if (!time.lasts() || lens->GetAvgXYPos(channel, time.start, time.end, &x, &y) != 0)
        lens->GetLatestXY(channel, &x, &y);
    return shift;
}

std::optional<u16> lens_position_during(const Exposing& time, u8 channel) {
    const CLensService* const lens = CLensService::instance;
    float position = 0;
    // Unlike the shift, this has no fallback of its own; the caller puts the frame's metadata in
    // its place.
    if (lens == nullptr || !time.lasts() ||
        lens->GetAvgZPos(time.start, time.end, channel, &position) != 0)
        return {};
    // Rounds to the nearest step, 812.7 to 813. A negative position passes through u16 as its
    // two's complement, and LensStateFind() turns it back into s16.
    return u16(arch::saturate<s16>(position + 0.5f));
}

/// Degrees to each axis, if it is known: the newest, as a frame's own may come later than it.
std::optional<std::array<u16, 3>> gravity_angles() {
    _sVector3d gravity;
    const CMotionService* const motion = CMotionService::instance;
    if (motion == nullptr || motion->GetGravityByTs(0, &gravity, false) != 0) return {};
    // An axis of 1 gives 0 degrees, 0 gives 90 and -1 gives 180. The clamp matters because acos()
    // of a value slightly beyond 1 is not a number.
    const auto angle = [](float axis) {
        const float radians = std::acos(std::clamp(axis, -1.0f, 1.0f));
        return arch::saturate<u16>(radians * 180 / std::numbers::pi_v<float> + 0.5f);
    };
    return std::array{angle(gravity.x), angle(gravity.y), angle(gravity.z)};
}

/// Which of a sensor's models of the lens holds, by how the actuator is run.
constexpr u16 no_model = 0xFFFF;
// The caller must have checked that the lens service exists. A run mode beyond the table counts as
// one without a model.
u16 distance_model_of(u8 channel) {
    constexpr u16 models[LC_APS_MODE_TOT] = {0, 1, 0, no_model, 0, no_model, 2, 2, no_model, 0};
    const auto mode = CLensService::instance->GetApsRunMode(channel);
    return mode < LC_APS_MODE_TOT ? models[mode] : no_model;
}

/// With 8 fraction bits.
std::array<s32, 2> fixed(const LensShift& shift) {
    // A shift of 1.5 becomes 384.
    return {arch::saturate<s32>(shift[0] * 256), arch::saturate<s32>(shift[1] * 256)};
}

// Drops one of the 8 fraction bits, so 384 becomes 192, and holds the result within 16 bits.
s16 lens_shift_of(s32 position) { return s16(std::clamp(position >> 1, -32768, 32767)); }

/// The second scaler collects only what goes on to the right of the first one's window.
bool continues(const sBTRect& first, const sBTRect& second) {
    // With a first window of columns 0 to 2000, a second one from 1900 to 3900 passes. One that
    // lies inside the first doesn't, nor does one that begins exactly at 2000, since the two have
    // to overlap. The rows must be the same.
    const s32 right = first.x + s32(first.width);
    return second.y == first.y && second.height == first.height && second.x < right &&
           (second.x < first.x || second.x + s32(second.width) > right);
}

/// Tells the host where the focus pixels lie in the frame.
void PatternsDescribe(const PDAF::Sensor& sensor, const PDAF::ISP::PDP& pdp, const sBTRect& crop,
                      sCIspMetaDataSharedFocusPixelPatterns& to) {
    u32 count = 0;
    for (std::size_t k = 0; k < std::size(to.patterns); ++k) {
        const u32 config = pdp.patternConfig[k], start = pdp.patternStart[k];
        // Bit 0 tells whether a pattern is in use. Those in use are packed to the front of the
        // host's list, so an index there need not be the block's. A config of 0x00100083 is in
        // use, has bank 2, and repeats every 8 columns and 16 rows.
        if ((config & 1) == 0) continue;
        sFocusPixelPattern& pattern = to.patterns[count++];
        pattern.touching = sensor.pDescr->arrangement == 2;
        pattern.bank = (config >> 1 & 3) + 1;
        // The start holds x in its low 13 bits and y from bit 16 on, both relative to the scaler's
        // window. Adding the crop makes them places in the frame.
        pattern.first[0] = u16((start & 0x1FFF) + u32(crop.x));
        pattern.first[1] = u16((start >> 16 & 0x1FFF) + u32(crop.y));
        pattern.spacing[0] = config >> 4 & 0xFFF;
        pattern.spacing[1] = config >> 16 & 0x1FFF;
        pattern.count[0] = pdp.patternCount[k] & 0x7FF;
        pattern.count[1] = pdp.patternCount[k] >> 16 & 0x7FF;
    }
    to.valid = 1;
    to.count = count;
}

} // namespace

/// A recorded frame had its lens where its record says. The short exposure of a frame is collected
/// later than the main one.
LensState FrameSetup::LensStateFind() {
    constexpr u32 replayed_origin = 2;
    const bool is_short = meta.tm.captureFrameType == CISP_CAPTURE_FRAME_SIFR;
    auto* const sifr = frame.host.section<sCIspMetaDataSharedSifr>();
    // Returns before anything is measured or written, so the record that is being replayed keeps
    // its values.
    if (hostRaw != nullptr &&
        (frame.replayed() || (hostInput != nullptr && hostInput->origin == replayed_origin)))
        return {std::to_array(is_short && sifr != nullptr ? sifr->lensShift : hostRaw->lensShift),
                hostRaw->focusDistance};

    const Exposing time(meta, meta.timestamp, ae.integrationTimeUs);
    const LensShift main = lens_shift_during(time, meta.channel);
    LensShift second = {};
    // The short exposure has its own timestamp and duration, but the same readout time. Without
    // one, its shift stays zero.
    if (sifr != nullptr && meta.isSifrOn && ae.sifrTimeUs != 0)
        second = lens_shift_during({meta, sifr->timestamp.value(), ae.sifrTimeUs}, meta.channel);
    const u16 position = lens_position_during(time, meta.channel).value_or(meta.af.lensPosition);
    const auto gravity = gravity_angles();
    u16 model = 0;
    s16 distance = 0;
    // The distance depends on how the camera is tilted as well as on the lens position, so without
    // gravity it stays 0, which stands for unknown.
    if (gravity && CLensService::instance != nullptr) {
        model = distance_model_of(meta.channel);
        // The run mode may have no model. The distance is then 0, while the record still gets the
        // 0xFFFF. The sensor's description must be there, which PDPSetup() checks before it calls.
        if (model != no_model)
            distance = raw.pdafSensor.pDescr->focusDistanceModel[model].PositionToDistance(
                s16((*gravity)[2]), s16(position));
    }
    // These are the values that a later replay reads above instead of asking the services. Unknown
    // gravity is written as zeros.
    if (hostRaw != nullptr) {
        std::ranges::copy(gravity.value_or(std::array<u16, 3>{}), hostRaw->gravityAngles);
        hostRaw->lensPosition = position;
        std::ranges::copy(main, hostRaw->lensShift);
        hostRaw->focusDistance = distance;
        hostRaw->focusDistanceModel = model;
    }
    if (sifr != nullptr) std::ranges::copy(second, sifr->lensShift);
    return {is_short ? second : main, distance};
}

/// The sensor's own settings, moved to `crop` of the frame. False: the block can't move them there.
template <typename Block>
bool FrameSetup::PDPPresetSet(Block& block, const sBTRect& crop, s16 blackLevel) const {
    // The preset is laid out for the image region, so it moves by that region's distance from the
    // crop. A region at 16 and a crop at 8 give 8; a crop at 17 gives -1 and is refused. An odd
    // distance is refused too, as it would swap the colours of the sensor's mosaic.
    const s32 x = meta.imageDataRegion.x - crop.x, y = meta.imageDataRegion.y - crop.y;
    if (x < 0 || y < 0 || (x | y) % 2 != 0) return false;
    // The metadata carries the preset as an address, so the caller must have made sure that it
    // isn't 0.
    block.PDPSetParams(*reinterpret_cast<const PDAF::ISP::PDP*>(meta.pdpPreset), x, y);
    block.PDPSetBlackLevel(blackLevel);
    return true;
}

void FrameSetup::StatsPDPSetup(std::size_t index, const sBTRect& crop) {
    auto& block = *drv.stats[index].hFEStatsDrv.PDPDrvGet();
    const PDAF::Sensor& pdaf = drv.stats[index].pipe.pdafSensor;
    const auto black = s16(meta.slin.performStatsBLCInSlin ? 0 : meta.blackLevel);
    // Bypassed first, so that each early return below leaves the block off.
    block.PDPBypass(true);
    if (!raw.focusPixels.bPdpEnable) return;
    // A preset goes before settings computed here, and if it can't be moved to the crop, the block
    // stays bypassed.
    if (meta.pdpPreset != 0)
        return block.PDPBypass(!PDPPresetSet(block, raw.rawDMASrcCropRect, black));
    if (pdaf.pDescr == nullptr) return;
    PELLUM_CHECK_TEXT(ASSERT, "sensor.pDescr && sensor.pUnit", pdaf.pUnit != nullptr);
    const auto [x, y] =
        fixed(lens_shift_during({meta, meta.timestamp, ae.integrationTimeUs}, meta.channel));
    const PDAF::ISP::Window window = PhaseWindow(pdaf, crop);
    if (!window.is_even()) return;
    block.PDPSet(
        pdaf, {window, 0, black, lens_shift_of(x), lens_shift_of(y), 0, true, true, false, true});
}

void FrameSetup::PDPSetup() {
    const PDAF::Sensor& pdaf = raw.pdafSensor;
    // The record of a frame that was corrected before it was stored can keep this stage off.
    const bool on =
        raw.bRawPdpEnable && !(Corrected() && hostRaw != nullptr && hostRaw->pdpOffInReplay);
    auto* const dump = frame.host.section<sCIspMetaDataSharedFocusPixelDump>();
    // The lens is looked for once for both scalers, and just when settings are computed. With a
    // preset, the lens fields of the host's record are therefore not written.
    const bool generates = on && meta.pdpPreset == 0 && pdaf.pDescr != nullptr;
    const LensState lens = generates ? LensStateFind() : LensState{};
    const auto [x, y] = fixed(lens.shift);
    auto* const patterns = frame.host.section<sCIspMetaDataSharedFocusPixelPatterns>();
    for (std::size_t i = 0; i < std::size(raw.rsclCrop); ++i) {
        CISPRawScaleDrvFiske& scaler = *drv.hRScl[i];
        sBTRect crop = raw.rsclCrop[i];
        // The scaler's crop counts from the rectangle that is read from memory; adding its origin
        // gives places in the frame.
        crop.x += raw.rawDMASrcCropRect.x;
        crop.y += raw.rawDMASrcCropRect.y;
        // Cleared before the first way out of the loop, because FocusPixelCorrectionSet() takes a
        // width of 0 as a scaler without settings. A preset leaves it at 0 as well.
        meta.rawPdpRect[i] = {};
        scaler.PDPBypass(true);
        if (!on || crop.width == 0 || crop.height == 0) continue;
        if (meta.pdpPreset != 0) {
            scaler.PDPBypass(!PDPPresetSet(scaler, crop, s16(meta.blackLevel)));
            continue;
        }
        if (pdaf.pDescr == nullptr) continue;
        PELLUM_CHECK_TEXT(ASSERT, "sensor.pDescr && sensor.pUnit", pdaf.pUnit != nullptr);

        // The phase of the focus pixels is counted on the sensor, so the origin of the binning
        // rectangle is added. PatternsDescribe() below gets the crop without it, as it reports
        // places in the frame.
        sBTRect pixels = crop;
        pixels.x += meta.zoom.binningRect.x;
        pixels.y += meta.zoom.binningRect.y;
        const PDAF::ISP::Window window = PhaseWindow(pdaf, pixels);
        if (!window.is_even()) continue;
        meta.rawPdpRect[i] = {window.startX, window.startY, u32(window.sizeX), u32(window.sizeY)};
        meta.pdpLensPosX = x;
        meta.pdpLensPosY = y;
        // One scratch object serves each scaler in turn, so whatever is to be kept has to be
        // copied out before the next round.
        PDAF::ISP::PDP& settings = drv.scratch.pdp;
        settings.Gen(pdaf, {window, 0, s16(meta.blackLevel), lens_shift_of(x), lens_shift_of(y),
                            lens.focusDistance, true, false, true, true});
        scaler.PDPSetParams(settings, 0, 0);
        if (i == 0 && patterns != nullptr) PatternsDescribe(pdaf, settings, crop, *patterns);
        if (dump != nullptr) dump->scalers[i].pdp = settings;
    }
}

/// A camera may deliver its frames more rarely than focus pixels are to be collected.
bool FrameSetup::FocusPixelsDue() const {
    const Slot slot = meta.masterCam ? Slot::focus_pixels : Slot::slave_focus_pixels;
    // Asking counts in the decimation service, so it should happen once for a frame.
    if (is_due(slot, meta, true)) return true;
    int index = -1, table = -1;
    // If the camera already skips more frames than the threshold, each frame it does deliver is
    // used: with a threshold of 2 and an interval of 3 the answer is yes.
    const sDecimationConfig* const it = CPipelineDecimationService::instance->FindConfigHandler(
        static_cast<u16>(slot), 0, index, table);
    return hostInput != nullptr && it->threshold < hostInput->frameSkippingInterval;
}

/// All but its window.
PDAF::ISP::PDC::Input FrameSetup::PDCInput() const {
    constexpr std::size_t no_output_argument = 5;
    const FocusPixelSwitches& on = raw.focusPixels;
    const auto& config = raw.pdafSensor.config;
    // A boot argument other than 0 switches the collecting off, while the corrections go on.
    u32 noOutput = 0;
    CEnvironment::instance->BootArg(no_output_argument, &noOutput);
    // FocusPixelsDue() stands last, so the decimation service isn't asked for frames that couldn't
    // collect anyway. Binned frames are among those.
    const bool collects = on.bFPXEnable && noOutput == 0 && frame.video() && config.binningX == 1 &&
                          config.binningY == 1 && FocusPixelsDue();
    const sSensorNoiseModel* const model =
        CNoiseModel::instance != nullptr ? CNoiseModel::instance->SensorNoiseModelGet(meta.channel)
                                         : nullptr;
    // A word that is 0 in the noise model counts as unset and gets the default, just as with no
    // model at all.
    const auto noise = [&](std::size_t word, u32 otherwise) {
        return model != nullptr && model->words[word] != 0 ? model->words[word] : otherwise;
    };
    const u16* const gains = meta.awb.normGains;
    const u32* const roi = meta.af.afeWindow;
    // The values go in by position and have to keep the order of the type's fields. The black
    // level's gain is divided out of the digital gain because it is passed by itself: with
    // gainDigi 512, a blc.gain of 256 leaves 512 and one of 512 leaves 256. The two greens are
    // averaged.
    return {{0, 0, 0, 0, config.binningX, config.binningY},
            u8(meta.format.firstPixel & 3),
            ae.luxLevel,
            noise(3, 0x40000),
            noise(2, 0x20000),
            noise(1, 0x2000),
            ae.gainAnalog,
            ae.gainSensor,
            capped<u16>(quotient(u32{ae.gainDigi} << 8, meta.blc.gain)),
            s16(meta.blackLevel),
            capped<u16>(16u * meta.blc.gain),
            gains[0],
            u16((gains[1] + gains[2]) / 2),
            gains[3],
            on.bFPXEnable,
            on.bFPCEnable,
            collects && on.bFPCDMAEnable,
            collects && on.bAFEEnable,
            collects && on.bAFEDMAEnable,
            true,
            {{s32(roi[0]), s32(roi[1])}, {s32(roi[2]), s32(roi[3])}},
            s16(meta.af.afeVerticalMode)};
}

/// Works on the windows that PDPSetup() has made settings for.
void FrameSetup::FocusPixelCorrectionSet(bool correctsDefects) {
    const bool on = raw.focusPixels.bFPXEnable || raw.focusPixels.bFPCEnable;
    auto* const dump = frame.host.section<sCIspMetaDataSharedFocusPixelDump>();
    auto* const patterns = frame.host.section<sCIspMetaDataSharedFocusPixelPatterns>();
    PDAF::ISP::PDC& settings = drv.scratch.pdc;
    // FocusPixelRectsSet() fills entries just for scalers that work, so those of the frame's other
    // scalers have to be zero beforehand.
    std::memset(meta.pdcOutRect, 0, sizeof(meta.pdcOutRect));
    meta.pdcOutFlag = 0;
    // Made once: the decimation service counts each question about focus pixels.
    PDAF::ISP::PDC::Input input = {};
    if (on && meta.rawPdpRect[0].width != 0) input = PDCInput();
    u32 dumped = 0;
    for (std::size_t i = 0; i < std::size(drv.hRScl); ++i) {
        CISPRawScaleDrvFiske& scaler = *drv.hRScl[i];
        const sBTRect& window = meta.rawPdpRect[i];
        if (on && window.width != 0) {
            // Replaces the window part alone; the binning is carried over and the other inputs
            // stay as PDCInput() made them.
            static_cast<PDAF::ISP::Window&>(input) = {window.x,          window.y,
                                                      s32(window.width), s32(window.height),
                                                      input.binningX,    input.binningY};
            // A second window that doesn't go on from the first would collect the same pixels
            // twice or leave a gap. Its focus pixels are still corrected. The flags have to change
            // before Gen() computes the sizes.
            if (i != 0 && !continues(meta.rawPdpRect[0], window))
                input.fpcDmaEnable = input.afeEnable = input.afeDmaEnable = false;
            settings.Gen(raw.pdafSensor, input);
            scaler.PDCSetFP(settings);
            // Focus pixels and defects share a block.
            if (!correctsDefects) scaler.DPCDisable();
            scaler.PDCBypass(false);
            FocusPixelRectsSet(i, settings);
        } else {
            // Replaces what the previous scaler or frame left in the scratch object, since the
            // sizes below are read from it in either case.
            settings.GenBypass();
            scaler.PDCSetConfigFP(settings);
        }
        raw.fpcDmaSize[i] = settings.fpc.dmaByteSize;
        if (i == 0 && patterns != nullptr) patterns->fpcByteSize = raw.fpcDmaSize[0];
        raw.afeDmaSize[i] = settings.afe.dmaByteSize;
        // A size of 0 means that there is nothing to write, so that output stays off.
        d.dmaEnable[i * DMA_PER_SCALER + DMA_FPC] = raw.fpcDmaSize[i] != 0;
        d.dmaEnable[i * DMA_PER_SCALER + DMA_AFE] = raw.afeDmaSize[i] != 0;
        if (dump != nullptr)
            FocusPixelRoomSet(dump->scalers[i], settings, sizeof(dump->data), dumped);
    }
}

/// Where on the sensor a scaler has collected, and where it could have.
void FrameSetup::FocusPixelRectsSet(std::size_t scaler, const PDAF::ISP::PDC& settings) {
    constexpr u32 coordinate = 0x1FFF;
    const sBTRect& window = meta.rawPdpRect[scaler];
    // Row 1 holds the whole window and row 0 the part that was collected, which stays zero if the
    // scaler collects nothing.
    meta.pdcOutRect[1][scaler] = window;
    if (settings.afe.dmaByteSize == 0) return;
    const u32 start = settings.afe.AFERegionStart, end = settings.afe.AFERegionEnd;
    const u32 x = start & coordinate, y = start >> 16 & coordinate;
    // The region counts from the window, and its end is exclusive: a window at x = 100 with a
    // region from 8 to 408 gives x = 108 and a width of 400.
    meta.pdcOutRect[0][scaler] = {window.x + s32(x), window.y + s32(y), (end & coordinate) - x,
                                  (end >> 16 & coordinate) - y};
    meta.pdcOutFlag = settings.afe.control >> 6 & 1;
}

} // namespace algo
