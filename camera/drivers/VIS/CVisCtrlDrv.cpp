// The frame's way through the stabiliser. What the core works in is stretched across, to the shape
// of the output.

#include "camera/drivers/VIS/CVisCtrlDrv.h"

#include "arch/saturate.h"
#include "camera/IspEngine/driver/CISPBESProcDrv.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CServices.h"
#include "camera/drivers/VIS/frame_times.h"
#include "camera/records/host/sections.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

constexpr std::uint32_t section_version = 4;
constexpr std::uint32_t followed = 1, warped = 2; ///< flags of the debug section
constexpr int most_slices = 47;                   ///< that the scaler takes
constexpr std::uint32_t lens_at_rest = 4;         ///< mode of the optical stabiliser

/// Between frames the lens is where the host or its own loop has put it, not where it drifts.
bool is_absolute(std::uint32_t mode) { return mode == 2 || mode == 5 || mode == 9; }

/// Chooses 32, 64 or 128 rows; 0: the scaler's slices don't reach that far.
int slice_step(int least, int rows) {
    // Doubles until 47 slices cover the rows. For 2160 rows, 32 reaches only 1504, so the step is
    // 64. Above 6016 rows even 128 falls short.
    int step = least;
    while (step < 128 && step * most_slices < rows)
        step *= 2;
    return step * most_slices >= rows ? step : 0;
}

/// How often the device's attitude counts within a frame.
int poses_of(std::uint16_t frameRate) {
    // GeometrySet also picks its smallest slice step by this number: 6 poses start at 32 rows, 1
    // or 2 go straight to 128.
    return is_above_120(frameRate) ? 1 : frameRate >= frames_a_second(115) ? 2 : 6;
}

} // namespace

CVisCtrlDrv::CVisCtrlDrv(const char* name, CObject* parent, std::uint32_t ch)
    : CObject(name, parent), channel(ch) {}

// The two flags make the next frame load the lens data and start the core again. An index of 0
// tells HallFeed that no earlier frame has read positions.
void CVisCtrlDrv::StreamReset() {
    lensDataLoaded = initialised = false;
    galdrinMode = from_the_middle;
    nextLenXYServiceIndex = 0;
    nextMotionIndex.reset();
}

// The steps depend on each other: motion first, then the geometry that starts the core, then the
// core's input, the core itself and the scaler's table. An early return leaves outWords at 0, so
// the caller sees that there is no table.
void CVisCtrlDrv::Process(const HostBlock& host, const sMetaData* pMetaData, CISPBESProcDrv* pDrv,
                          const Job* pFrameInfo, std::int32_t* pWarpM3DmaBuffer,
                          std::uint32_t bufferWords, std::uint32_t* outWords) {
    PELLUM_CHECK(ASSERT, NULL != pMetaData);
    PELLUM_CHECK(ASSERT, NULL != pDrv);
    PELLUM_CHECK(ASSERT, NULL != pFrameInfo);
    PELLUM_CHECK(ASSERT, NULL != pWarpM3DmaBuffer);
    PELLUM_MESSAGE(debugLevel_, "totalSizeInWord %d", bufferWords);
    *outWords = 0;
    const sMetaData& meta = *pMetaData;

    auto* const debug = host.section<sCIspMetaDataSharedVisDebug>();
    auto* const transform = host.section<sCIspMetaDataSharedVisTransform>();
    const auto* const input = host.section<sCIspMetaDataSharedInput>();
    // Without the host's input section the mode already held is passed on, so LensModeFollow sees
    // no change of mode.
    const std::uint32_t lensMode = input != nullptr ? input->oisMode : galdrinMode;
    if (debug != nullptr) {
        debug->version = section_version;
        // Replaces just its two flags; the other bits in the section stay as they were.
        debug->flags =
            (debug->flags & ~(followed | warped)) | (algOn ? followed : 0) | (warpOn ? warped : 0);
    }
    // The count is cleared up front, so that a frame that returns early doesn't leave the slices
    // of an earlier one looking valid.
    if (transform != nullptr) transform->version = section_version, transform->count = 0;
    if (input != nullptr)
        PELLUM_MESSAGE(debugLevel_, "galdrinMode: %d galdrinControl %d\n", lensMode,
                       visOption.galdrinControl);

    const CMotionService* const motion = CMotionService::instance;
    if (motion == nullptr) {
        PELLUM_MESSAGE(debugLevel_, "No Motion Service\n");
        return;
    }
    // Motion is awaited and read before algOn is looked at, so this happens for frames that aren't
    // steadied too.
    MotionAwait(*motion, meta, *pFrameInfo);
    MotionRead(*motion, meta);
    if (!algOn) {
        PELLUM_MESSAGE(debugLevel_, "VIS is wholly disabled, algOn: %d\n", algOn);
        return;
    }
    if (!GeometrySet(meta, *pFrameInfo)) return;
    // Must follow GeometrySet: on a stream's first frame CoreStart sets galdrinControl to false
    // and would undo what is switched on here.
    LensModeFollow(lensMode);
    // Copied now because TableMake later puts the unstretched width into visOption.inWidth.
    if (debug != nullptr) debug->option = visOption;

    // Comes before MetaInFill, since the first load clears metaIn and overwrites its whole lens
    // record, including the centre and scaling factor that MetaInFill puts there.
    LensDataLoad(meta);
    MetaInFill(meta, *pFrameInfo);
    GyroFeed();
    if (visOption.galdrinControl) {
        PELLUM_CHECK_TEXT(ASSERT, "NULL != pLens", CLensService::instance != nullptr);
        HallFeed(*CLensService::instance);
    }
    GVSGetPicIn(metaIn, picIn);
    picIn.channel = meta.channel;
    PELLUM_MESSAGE(debugLevel_, "[%d ] lensPositionScalingFactor %f cropRatio %f\n", channel,
                   gvsCore.camera.lensPositionScalingFactor, picIn.cropRatio);
    if (debug != nullptr) debug->metaIn = metaIn, debug->picInBefore = picIn;
    GVSProcessOneFrame(gvsCore, picIn, std::span(slices_).first(GVS_MAX_SLICES));
    const std::size_t count = std::min<std::size_t>(gvsCore.derivedTransformCount, GVS_MAX_SLICES);
    for (auto& [h] : std::span(slices_).first(count))
        for (int i = 0; i < 3; ++i) {
            // Moves the origin of the input from the crop's corner to the whole input's.
            // Subtracting a multiple of the divisor's row shifts the quotient: with x = -100, a
            // point that came out at 20 is now at 120.
            h[i] -= static_cast<float>(gvsCore.validRect.x) * h[6 + i];
            h[3 + i] -= static_cast<float>(gvsCore.validRect.y) * h[6 + i];
        }
    if (debug != nullptr) {
        debug->picInAfter = picIn;
        debug->core = gvsCore;
        std::ranges::copy(slices_, debug->slices);
    }
    // Both sections are filled before TableMake rewrites slices_, so their homographies still
    // count in stretched pixels.
    if (transform != nullptr) {
        transform->count = gvsCore.derivedTransformCount;
        std::copy_n(slices_.begin(), GVS_MAX_SLICES, transform->slices);
    }
    TableMake(*pDrv, *pFrameInfo, pWarpM3DmaBuffer, bufferWords, *outWords, debug);
}

/// False: the frame can't be steadied.
bool CVisCtrlDrv::GeometrySet(const sMetaData& meta, const Job& job) {
    const VisCrop crop = crop_of(meta);
    // Each of these sizes except the crop's rows is a divisor below, here or in MetaInFill, so a
    // zero has to end the frame here.
    if (job.inW < 2 || job.inH < 2 || job.outW == 0 || job.outH == 0 || job.cropW == 0 ||
        job.cropH == 0 || crop.rows == 0 || meta.sensorHeight == 0)
        return false;
    // Stretches the width until both axes scale alike. An input 1920 wide with a crop of 1920x1080
    // for an output of 1280x960 becomes 1440 wide: 1440 / 1280 and 1080 / 960 are both 1.125. The
    // product of three sizes can outgrow 32 bits, hence the wider type.
    const auto width = static_cast<int>(std::min<std::uint64_t>(
        std::uint64_t{job.inW} * job.outW * job.cropH / job.outH / job.cropW, UINT16_MAX));
    const int rows = GVSEffectiveHeight(job.inH, job.outH);
    // Chosen once for each start of the core, which gets it through visOption; a later change of
    // frame rate doesn't alter it.
    if (!initialised) visOption.posesPerFrame = poses_of(meta.frameRate);
    const int step = slice_step(visOption.posesPerFrame > 2 ? 32 : 128, rows);
    if (width < 2 || step == 0 || meta.binH != meta.binW) {
        PELLUM_ERROR(debugLevel_, "[%d] a frame of %dx%d for %dx%d can't be steadied", channel,
                     job.inW, job.inH, job.outW, job.outH);
        return false;
    }

    visOption.inWidth = static_cast<std::uint32_t>(width);
    visOption.inHeight = job.inH;
    visOption.outWidth = job.outW;
    visOption.outHeight = job.outH;
    visOption.derivedTransformStep = step;
    // Rows of the input for each row of the sensor: 1080 of 2160 give 0.5, which is halved again
    // below for a binned sensor.
    visOption.lensPositionScalingFactor = static_cast<float>(1.0 * job.inH / meta.sensorHeight);
    // The options above have to be complete by now, because CoreStart hands them to the core.
    if (!initialised) CoreStart(meta);
    // A running stream's picture may have grown.
    gvsCore.derivedTransformStep = step;
    gvsCore.lensScale = visOption.lensPositionScalingFactor;
    gvsCore.camera.lensPositionScalingFactor = gvsCore.lensScale / (gvsCore.binning ? 2 : 1);
    // The core zooms about its middle. So that is the crop's, and the rest of the input lies aside.
    const _sGvsRect& valid =
        gvsCore.validRect = {-job.asideX * width / job.inW, -job.asideY, width, job.inH};
    PELLUM_MESSAGE(debugLevel_, "[%d, %d] GDC not enabled, validRect: %d, %d, %d, %d\n", channel,
                   meta.frameCount, valid.x, valid.y, width, job.inH);
    PELLUM_MESSAGE(debugLevel_, "visOption width %d height %d", width, job.inH);
    GVSSetupParameters(gvsCore, width, job.inH, job.outW, job.outH);
    // Adds to the centre on each frame, so it relies on GVSSetupParameters having set the centre
    // anew just before. Swapping the two would lose the shift or let it pile up.
    gvsCore.camera.centerX += valid.x, gvsCore.camera.centerY += valid.y;
    return true;
}

// Runs on the first usable frame after StreamReset. The sizes in visOption come from GeometrySet;
// the rest of the options are set here before the core takes them.
void CVisCtrlDrv::CoreStart(const sMetaData& meta) {
    PELLUM_MESSAGE(debugLevel_, "[%d, %d] initialize gvcCore", channel, meta.frameCount);
    visOption.reserved1 = visOption.reserved3[1] = visOption.reserved6[0] = 1;
    visOption.reserved8 = 80;
    visOption.reserved36 = -1;
    visOption.binning = meta.binH != 0;
    visOption.limitToValidRect = 1;
    visOption.noCaptureHistory = 1;
    visOption.marginRatio = 0.05f;
    visOption.marginMode = 1;
    // Starts off even if the lens is already moving; LensModeFollow switches it on in the same
    // frame once the lens service has a position.
    visOption.galdrinControl = false;
    GVSProessInitCore(gvsCore, visOption);
    gvsCore.camera.frontCamera = CServices::GetCameraOrientationByChannelId(channel) == 1;
    PELLUM_MESSAGE(debugLevel_, "gvsCore cameraData center %f %f", gvsCore.camera.centerX,
                   gvsCore.camera.centerY);
    initialised = true;
}

/// Where the lens takes out the shake, the warp must know. The host may switch that on at any time.
/// A frame that overtakes the lens's driver finds the lens at rest, which is no mode of its own.
void CVisCtrlDrv::LensModeFollow(std::uint32_t mode) {
    const CLensService* const lens = CLensService::instance;
    float x, y;
    // The position itself isn't used; the call only tests whether the service has one for this
    // channel. Nothing here switches the control off again, so it lasts until the core is started
    // anew.
    if (!gvsCore.galdrinControl && mode != lens_at_rest && !gvsCore.camera.frontCamera &&
        lens != nullptr && lens->GetLatestXY(channel, &x, &y) == 0)
        gvsCore.galdrinControl = visOption.galdrinControl = true;
    PELLUM_MESSAGE(debugLevel_, "galdrinControl %d \n", visOption.galdrinControl);
    // A lens at rest leaves the mode and absolutePosition alone: the sequence 2, 4, 2 counts as no
    // change at all.
    if (mode == galdrinMode || mode == lens_at_rest) return;
    CLogger::Debug("MSG: ", __func__, __LINE__, "[%d ] GaldrinMode change from %d to %d\n", channel,
                   galdrinMode, mode);
    gvsCore.absolutePosition = is_absolute(mode);
    galdrinMode = mode;
}

void CVisCtrlDrv::LensDataLoad(const sMetaData& meta) {
    // Loaded once and kept until StreamReset, so later frames reuse the lens record in metaIn.
    if (lensDataLoaded) return;
    metaIn = {};
    const CLensService* const pLens = CLensService::instance;
    PELLUM_CHECK(ASSERT, NULL != pLens);
    PELLUM_CHECK_TEXT(ASSERT, "ch == pMetaData->channel", channel == meta.channel);
    const sLensCharacterizationData* const pLensCharacter =
        pLens->GetLenCharacterizationData(channel);
    PELLUM_CHECK(ASSERT, NULL != pLensCharacter);
    metaIn.lens = *pLensCharacter;
    PELLUM_MESSAGE(debugLevel_, "Lens Service Success\n");
    if (CServices::GetCameraOrientationByChannelId(channel) == 1) {
        PELLUM_MESSAGE(debugLevel_, "Front Camera, overwriting lens coefficients! \n");
        constexpr float focal_length = 2860;
        float* const line = metaIn.lens.lensCoefficients;
        // Only entries 1 to 4 are replaced; entry 0 and those behind keep what the service gave.
        line[1] = line[3] = focal_length, line[2] = line[4] = 0;
    }
    for (int i = 0; i < int{LENS_COEFFICIENT_TOT}; ++i)
        PELLUM_MESSAGE(debugLevel_, "Lens Coefficeient[%d] %f\n", i,
                       metaIn.lens.lensCoefficients[i]);
    lensDataLoaded = true;
}

void CVisCtrlDrv::MetaInFill(const sMetaData& meta, const Job& job) {
    const VisCrop crop = crop_of(meta);
    metaIn.inWidth = visOption.inWidth;
    metaIn.inHeight = visOption.inHeight;
    metaIn.digitalZoomFactor = static_cast<float>(stretched_zoom_of(job));
    metaIn.lens.lensPositionScalingFactor = gvsCore.camera.lensPositionScalingFactor;
    // In stretched pixels and counted from 0: a width of 1440 gives 719.
    metaIn.lens.centerX = (visOption.inWidth >> 1) - 1.0;
    metaIn.lens.centerY = (visOption.inHeight >> 1) - 1.0;
    metaIn.frameTime = seconds_of(meta.timestamp);
    // Needs the frameTime set just above.
    metaIn.acclerationZ = MeanGravityZ(metaIn.frameTime);
    metaIn.readoutTime = crop.readoutTime;
    metaIn.rawHeight = static_cast<std::uint16_t>(meta.sensorHeight);
    metaIn.cropHeight = metaIn.cropHeightScaler = crop.rows;
    metaIn.yCropOffset = crop.y;
    // The part of the readout that goes by before the crop's first row, in thousandths of
    // readoutTime's unit. With 54 of 1080 rows aside and a readoutTime of 20000 it is 1000000.
    // Values too large for 32 bits stop at the limit.
    metaIn.extraOffset =
        arch::saturate<std::int32_t>(1e3 * crop.readoutTime * job.asideY / job.inH);
    metaIn.focusPosition = meta.af.lensPosition;
    metaIn.exposureTime = meta.ae.integrationTimeUs / 1e6;
    PELLUM_MESSAGE(debugLevel_, "dzWidth %f, dzHeight %f, zoomFactor %f\n",
                   1.0 * job.outW / job.cropW, 1.0 * job.outH / job.cropH,
                   metaIn.digitalZoomFactor);
    PELLUM_MESSAGE(debugLevel_, "[%d] cropHeight %d rawHeight %d\n", channel, crop.rows,
                   meta.sensorHeight);
    PELLUM_MESSAGE(debugLevel_, "cropHeightScaler is %d\n", metaIn.cropHeightScaler);
    PELLUM_MESSAGE(debugLevel_, "readoutTime is %d\n", metaIn.readoutTime);
    PELLUM_MESSAGE(debugLevel_, "currentFocusPosition %d exposureTime %f\n", metaIn.focusPosition,
                   metaIn.exposureTime);
}

/// The lens's positions since the last frame. The host may empty their history at any time.
void CVisCtrlDrv::HallFeed(const CLensService& lens) {
    // Cleared first, so a frame without positions doesn't hand the core those of the last one.
    metaIn.hallSampleCount = 0;
    std::uint64_t latest, upper;
    bool predicted = false;
    if (lens.GetLenXYIndexByTs(channel, 0, latest, upper, predicted) != 0) {
        // With no history to go by, the next successful call starts over from the oldest position
        // that fits.
        nextLenXYServiceIndex = 0;
        return;
    }
    // `end` is one past the latest position. Taking the smaller of `end` and the maximum keeps the
    // unsigned subtraction from wrapping, and the loop from gathering more than GVS_MAX_SAMPLES.
    const std::uint64_t end = latest + 1,
                        oldest = end - std::min<std::uint64_t>(end, GVS_MAX_SAMPLES);
    if (nextLenXYServiceIndex != 0 && nextLenXYServiceIndex < oldest)
        PELLUM_MESSAGE(debugLevel_,
                       "nextLenXYServiceIndex + (maxHallDataSampleInPerFrame - 1) < latestIndex: "
                       "Too much time past from previous Frame\n");
    // With the next index at 7 and the latest at 9, this reads 7, 8 and 9. A position that can't
    // be read any more is left out without a gap in hallSample.
    for (std::uint64_t i = std::max(nextLenXYServiceIndex, oldest); i < end; ++i)
        if (_sLenPositionXY sample; lens.GetLenXYByIndex(channel, i, &sample) == 0)
            metaIn.hallSample[metaIn.hallSampleCount++] = {{sample.x, sample.y},
                                                           seconds_of(sample.ispTimeStamp)};
    // Set even where reads failed, so they aren't tried again. If `end` has fallen below the old
    // index, the loop took nothing and this brings the index back into step.
    nextLenXYServiceIndex = end;
}

void CVisCtrlDrv::TableMake(CISPBESProcDrv& scaler, const Job& job, std::int32_t* table,
                            std::uint32_t room, std::uint32_t& words,
                            sCIspMetaDataSharedVisDebug* debug) {
    // The scaler counts from the output's corner, in pixels that aren't stretched.
    const float ox = static_cast<float>(gvsCore.overscanWidth),
                oy = static_cast<float>(gvsCore.overscanHeight);
    // Has to be taken before visOption.inWidth gets the unstretched width further down; after that
    // it would be 1.
    const float ratio = static_cast<float>(visOption.inWidth) / static_cast<float>(job.inW);
    PELLUM_MESSAGE(debugLevel_, "[%d] overscanWidth %d overscanHeight %d\n", channel,
                   gvsCore.overscanWidth, gvsCore.overscanHeight);
    // Slices beyond what the scaler takes are cut off; slice_step has picked a step with which 47
    // cover the rows.
    const std::uint32_t count = std::min<std::uint32_t>(gvsCore.derivedTransformCount, most_slices);
    for (sHomography& slice : std::span(slices_).first(count)) {
        for (float* const row : {slice.h, slice.h + 3, slice.h + 6})
            row[2] += row[0] * ox + row[1] * oy;
        for (float* const value : {slice.h, slice.h + 1, slice.h + 2})
            *value /= ratio;
    }
    // GeometrySet puts the stretched width back on the next frame.
    visOption.inWidth = job.inW;

    std::uint32_t made = 0, config = 0;
    PELLUM_MESSAGE(debugLevel_, "Setting VIS M3 header\n");
    // The table is written even with the warp off, but its size then never reaches `words`, which
    // stays at the 0 set by Process.
    scaler.SetWarperM3DmaBuffer(&slices_[0].h, count,
                                static_cast<std::uint32_t>(visOption.derivedTransformStep), job.inW,
                                job.inH, job.outW, job.outH, 0, 0, 1, table, room, &made);
    const std::uint32_t lines = job.inW > 2048 ? 0 : job.inW > 1024 ? 1 : 2;
    if (!warpOn) {
        PELLUM_MESSAGE(debugLevel_, "lineconfig %d index %d\n", lines, job.scaleIndex);
        config = scaler.SetupWarpConfig(0, 0, 0, 7, lines, 0, 0, job.scaleIndex, 1, 0, 0, 0);
    } else {
        const std::uint8_t shift = job.verticalShift;
        PELLUM_MESSAGE(debugLevel_, "Scale %d VIS out %d %d\n", job.scaleIndex, job.outW, job.outH);
        PELLUM_MESSAGE(debugLevel_, "VIS Crop In %d %d\n", job.cropW, job.cropH);
        // The shift applies to the height and outParam but not to the width: with a shift of 1,
        // 1080 rows become 540.
        scaler.SetOutputPictureSizeFormat(
            job.cropW, job.cropH, job.outW, static_cast<std::uint16_t>(job.outH >> shift),
            static_cast<std::uint16_t>(job.outParam >> shift),
            static_cast<eBESProcOutputFormat>(job.outFormat),
            static_cast<std::uint8_t>(job.outParamA), static_cast<std::uint8_t>(job.outParamB),
            static_cast<std::uint8_t>(job.scaleIndex), true,
            static_cast<std::uint8_t>(job.sharpnessKnob), DMA_PIXEL_FORMAT_YCC4228_1PLANE, false);
        // An empty table must not switch the warp on; `config` and `words` then both remain 0.
        if (made != 0)
            config = scaler.SetupWarpConfig(0, 1, 1, 7, lines, 0, 0, job.scaleIndex, 1, 0, 3, 1);
        words = made;
    }
    // Waits until the end because the configuration is known only now; 0 means that none was set
    // up.
    if (debug != nullptr) {
        std::ranges::fill(debug->reserved436C, 0);
        std::ranges::fill(debug->reserved5274, 0);
        debug->warpConfig = config;
    }
}
