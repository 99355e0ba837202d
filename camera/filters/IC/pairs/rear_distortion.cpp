// The rear pair and its distortion driver: calibrations go there, and what it makes of them to the
// frames and to the host.

#include "camera/filters/IC/CImageCaptureFiskeDualPrime.h"
#include "camera/filters/IC/algorithms/distortion_records.h"
#include "camera/filters/IC/core/common.h"
#include "pellum/make.h"

// One record serves both cameras in turn, the second's calibration overwriting the first's, and it
// is freed when the method ends.
void CImageCaptureFiskeDualPrime::AllChannelsReady() {
    const auto distCalData = pellum::make<sDistortionCalData>("distCalData != 0");
    for (std::size_t ch = 0; ch < cameras; ++ch)
        CalibrationLoad(ch, *distCalData);
    EstimatorDefaultsLoad();
    EstimatorStart(); // they may get into step when both already stream
}

void CImageCaptureFiskeDualPrime::CalibrationLoad(std::size_t ch, sDistortionCalData& calibration) {
    constexpr std::size_t chart = 0, position = 2; // where the lens was measured
    const Stub& camera = Camera(ch);
    if (camera.hSensor == nullptr || camera.hSensor->DistCalDataGet(&calibration) != 0) return;
    sExtBaseCalData extrinsics = {};
    // The extrinsics may be missing: the driver then gets null, and not the zeros that the record
    // holds.
    const bool placed = camera.hSensor->ExtBaseCalDataGet(&extrinsics) == 0;
    hDist->SetCalibrationData(LensOf(ch), &calibration, placed ? &extrinsics : nullptr);
    // An unknown version is reported and no more: the driver has the data by now, and the loading
    // goes on.
    if (const u32 version = extrinsics.version; ch == CICWRAPPER_CAM_TELE && placed &&
                                                version != EXTRINSIC_Y37 &&
                                                version != EXTRINSIC_V1 && version != EXTRINSIC_V2)
        PELLUM_MESSAGE(debugLevel_, "Extrinsic Cal Data Version error, got %0x \n", version);

    if (camera.hAutoFocus == nullptr) return;
    // The height below is read by the layout c3, so a version outside this range must not get that
    // far.
    if (calibration.version < DISTORTION_Y37 || calibration.version > DISTORTION_V5) {
        PELLUM_MESSAGE(debugLevel_, "Dist Cal Data Version error, got %0x \n", calibration.version);
        return;
    }
    // The actuator keeps the optical position that it was last asked for.
    const float height = camera.hAutoFocus->CorrectForTempTo25(
        calibration.c3.charts[chart].focus_pfl_zestimate[position],
        calibration.c3.charts[chart].focus_sensor_temp[position]);
    // In 256ths: a height of 1.5 is asked for as 384.
    camera.hAutoFocus->APSGetOpticalFocusPosition(arch::saturate<int>(height * 256));
}

// The host's record is left as it was when the sensor has no calibration; GroupCommand still
// reports the command as handled.
void CImageCaptureFiskeDualPrime::GetDistortionInfo(std::size_t ch, sCICCmdDistortionInfo& info) {
    const auto lens = pellum::make<sDistStatic>("distCalData != 0");
    CImageSensor* const sensor = Camera(ch).hSensor;
    if (sensor == nullptr || sensor->DistCalDataGet(&lens->calibration) != 0) return;
    if (!ic::distortion_info_fill(info, lens->calibration)) {
        PELLUM_ERROR(debugLevel_, "%s: the distortion's polynomials have unknown orders",
                     NameGet());
        return;
    }
    if (hDist->GetDistortionStatic(LensOf(ch), lens.get()) == 0)
        ic::extrinsic_matrix_fill(info, *lens);
}

// places holds pointers to the caller's memory, and the sensor writes its calibration straight
// into it. If that fails, the parameters and extrinsics are not touched.
void CImageCaptureFiskeDualPrime::GetDistortionData(std::size_t ch,
                                                    const sCICCmdDistortionData& places) {
    CImageSensor* const sensor = Camera(ch).hSensor;
    if (sensor == nullptr || sensor->DistCalDataGet(places.calibration) != 0) return;
    const auto lens = pellum::make<sDistStatic>("distParams != 0");
    sDistortion now = {};
    hDist->GetDistortionParams(LensOf(ch), &now);
    hDist->GetDistortionStatic(LensOf(ch), lens.get());
    ic::distortion_params_fill(*places.parameters, now, *lens);
    // The parameters are of use without the extrinsics, so a failure here just clears the latter;
    // otherwise the host would find what was in its memory before.
    if (sensor->ExtBaseCalDataGet(places.extrinsics) == 0)
        ic::extrinsic_signs_flip(*places.extrinsics);
    else
        ic::clear(*places.extrinsics);
}

void CImageCaptureFiskeDualPrime::CentresUpdate() {
    for (std::size_t ch = 0; ch < cameras; ++ch) {
        const Stub& camera = Camera(ch);
        if (camera.currSetting == nullptr) continue;
        // Without an autofocus or the lens service the shift stays zero, and the driver is still
        // called.
        sCenterCorrection shift = {};
        if (camera.hAutoFocus != nullptr && CLensService::instance != nullptr) {
            CLensService::instance->GetLatestXY(camera.channel, &shift.x, &shift.y);
            shift.temperature = LensTemperature(ch);
        }
        // One slot belongs to each lens. A camera fills its own and leaves null in the other, as
        // its shift says nothing of that lens.
        hDist->CenterXYAdjust(LensOf(ch) == 0 ? &shift : nullptr,
                              LensOf(ch) == 1 ? &shift : nullptr, nullptr);
        if (sDistortion now; hDist->GetDistortionParams(LensOf(ch), &now) == 0)
            ic::frame_centres_fill(camera.currSetting->distortion, now);
    }
}

void CImageCaptureFiskeDualPrime::CropWindowsUpdate() {
    std::array<sBTRect, cameras> crops;
    std::array<int, cameras> distances; ///< of the images; 0: the driver knows the usual one
    for (std::size_t ch = 0; ch < cameras; ++ch) {
        const Stub& camera = Camera(ch);
        if (camera.hAutoFocus == nullptr || camera.currSetting == nullptr) return;
        const auto& [crop, size] = camera.zoom.windows.fes;
        // Where the camera halves lines, the crop's width is doubled for the driver: 1000 is
        // passed as 2000.
        hDist->SetImageSize(LensOf(ch), static_cast<ic::u16>(size.width),
                            static_cast<ic::u16>(size.height),
                            {crop.width << camera.HalvesLines(), crop.height});
        crops[ch] = camera.zoom.windows.outputCrop[0];
        sApsPositionSample lens = {};
        if (CLensService::instance != nullptr)
            CLensService::instance->GetLatestApsPos(camera.channel, &lens);
        // A position of 0.5 becomes 128000. With no lens service the record stays zero, and so
        // does the distance.
        distances[ch] = arch::saturate<int>(lens.focusPosition * 256000);
    }
    // The windows depend on both cameras together, hence the two loops: sizes and distances first,
    // then this call, then the results read back for each.
    hDist->GetCropWindow(&crops[CICWRAPPER_CAM_WIDE], &crops[CICWRAPPER_CAM_TELE],
                         distances[CICWRAPPER_CAM_WIDE], distances[CICWRAPPER_CAM_TELE], nullptr,
                         0);
    for (std::size_t ch = 0; ch < cameras; ++ch)
        if (sDistortion now; hDist->GetDistortionParams(LensOf(ch), &now) == 0)
            ic::frame_crop_fill(Camera(ch).currSetting->distortion, now);
}
