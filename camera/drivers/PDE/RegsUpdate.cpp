/*
 * Builds the register image in regs_ by running the producers in turn and handing a result code
 * from step to step. A whole build takes one of three paths by its preset: 14 and 15 return before
 * the camera models are made, 11 runs a short list, and the others run the full one. The models
 * come first because the carrying banks and the line budget read them. An update for another
 * output makes the models again but writes only the output's part, so it relies on the image that
 * a whole build left.
 */
#include "camera/drivers/PDE/RegsUpdate.h"

int RegsUpdate::CreateRegistersList(const sCIspCmdChTarsaCalibration& calibration,
                                    const PCEDepthConfig& config) {
    const std::uint8_t preset = config.depthPreset;
    if (preset == 14 || preset == 15) {
        config_ = &config;
        // The map that the list's registers make has these.
        dxToDisparityOffset_ = -0.004518248175182481;
        dxToDisparityScale_ = 0.00007664233576642335;
        ProduceRearSDoFConfig();
        ProduceRearSDoFDmaConfig();
        return 0;
    }
    if (!calibration_fits(calibration)) return REGS_CALIBRATION;
    // The copy has to come before ProduceDefaultChipConfig, which takes a stereo pair's lens ratio
    // from calibration_ and not from its argument.
    calibration_ = calibration;
    config_ = &config;
    int result = ProduceDefaultChipConfig(calibration);
    if (result == 0) result = CheckOutputScale();
    // As long as the defaults aren't the vendor's whole list, they leave registers as the last
    // build had them.
    tarsaResetValues(&regs_);
    PresetVelmo(&regs_);
    if (preset == 11) {
        if (result != 0) return result;
        ProduceExtractedPreset();
        result = ProduceDmaConfig();
        if (result == 0) ProduceDrConfig();
        return result;
    }
    if (result == 0) {
        ProduceBaseConfig();
        ProduceExtractedPreset();
        ProduceDrConfig();
        ProducePredictionConfig();
        ProduceRgConfig();
        ProduceGmsConfig();
        ProduceDscConfig();
        ProduceDxcConfig();
    }
    // Switching the bank off is written even after a failure, but its contents are computed only
    // if the models were made without one.
    if (config.skipRgsBank0)
        regs_.put({TARSA_RGS_0, {0}, 0});
    else if (result == 0)
        ProduceRgsRfvConfig(camsB_[1], camsB_[2], RGS_SECONDARY, TARSA_RGS_0);
    if (result == 0 || config.skipRgsBank1) regs_.put({TARSA_RGS_0, {20}, config.skipRgsBank1});
    result = ProduceOutputBank(result);
    if (result != 0) return result;
    ProduceS2dConfig();
    result = ProduceDmaConfig();
    if (result != 0) return result;
    // This comes last because it reads values back from regs_ and replaces line counts there.
    if (preset == 12 || preset == 13) FitLineBudget();
    return 0;
}

int RegsUpdate::UpdateRegistersForTargetCamera(const sCIspCmdChTarsaCalibration& calibration,
                                               const PCEDepthConfig& config) {
    if (!calibration_fits(calibration)) return REGS_CALIBRATION;
    // Nothing is reset and calibration_ isn't replaced, so registers that ProduceOutputBank
    // doesn't write keep their values from the last whole build.
    config_ = &config;
    int result = ProduceDefaultChipConfig(calibration);
    if (result == 0) result = CheckOutputScale();
    return ProduceOutputBank(result);
}

/// A crop may be shown at twice its size at most.
int RegsUpdate::CheckOutputScale() const {
    const PCEDepthConfig& config = *config_;
    if (!config.outputScaleEnable || !config.cropEnable) return 0;
    // Both ends of a crop belong to it, and 0.5 turns processed pixels into cells of the matching.
    // At a scale of 1, columns 0 to 551 make 276 cells: an output 552 wide is exactly twice that
    // and passes, 553 fails.
    const auto too_large = [&config](std::uint16_t output, int first, int last) {
        return output / (config.processingScale * (last + 1 - first) * 0.5) > 2;
    };
    return too_large(config.outputWidth, config.cropStartX, config.cropEndX) ||
                   too_large(config.outputHeight, config.cropStartY, config.cropEndY)
               ? REGS_OUTPUT_SCALE
               : 0;
}

/// What a new crop changes, unless a build has failed with `result` already.
int RegsUpdate::ProduceOutputBank(int result) {
    if (config_->skipRgsBank1) regs_.put({TARSA_RGS_1, {0}, 0});
    if (result != 0) return result;
    if (!config_->skipRgsBank1) ProduceRgsRfvConfig(camsB_[3], camsB_[4], RGS_OUTPUT, TARSA_RGS_1);
    regs_.put({0x1B048, {12, 2}, config_->swapCameras ? 2u : 0u});
    ProducePsbConfig();
    return 0;
}

/// With two cameras, fewer lines of the infrared picture do if the colour picture ends before it.
void RegsUpdate::FitLineBudget() {
    const std::int32_t reach = arch::Field{0, 11}.signed_of(regs_.at(0x0900C));
    // A negative reach wraps as unsigned, and the sum wraps back to the right number. A height of
    // 640 and a reach of -20 give 627 with the 7 added, which the mask cuts to 624, the next
    // multiple of 8 above 620.
    const std::uint32_t lines = (camsA_[0].height + static_cast<std::uint32_t>(reach) + 7) & ~7u;
    const std::uint32_t step = regs_.at(TARSA_SCALER_0 + 0x020) & 0x3FFFF;
    // The step is a fixed-point number with 17 fractional bits. 196608 means 1.5 infrared lines
    // for each line, so 624 lines need 936.
    const std::uint32_t needed =
        arch::saturate<std::uint32_t>(std::ceil(std::ldexp(step, -17) * lines));
    // Four lines of margin are kept. If they reach the sensor's height there is nothing to save,
    // and the registers stay as they are.
    if (needed + 4 >= camsA_[1].sensorHeight) return;
    regs_.put({{0x090C4, {16, 11}, lines - 1},
               {TARSA_SCALER_0 + 0x010, {12, 12}, lines - 1},
               {TARSA_READ_SIZE_0, {16, 16}, needed + 4},
               {TARSA_READ_CHANNELS + 0x1C, {16, 14}, needed + 4},
               {TARSA_SCALER_0 + 0x00C, {11, 11}, needed + 3},
               {TARSA_SCALER_0 + 0x024, {11, 11}, needed + 3}});
}

void RegsUpdate::GetNormalizedDxToCanoncialDisparity(double& offset, double& scale) const {
    // The factor 1000 goes from one over millimetres to one over metres. Unless the output is
    // fp16, a disparity counts in steps of 1/32. With the constants of presets 14 and 15, a value
    // of 2304 is a disparity of 72: 72 * 0.076642 - 4.518248 = 1, which is one metre.
    offset = dxToDisparityOffset_ * 1000;
    scale = dxToDisparityScale_ * 1000 * (fp16Output_ ? 1 : 1 / 32.0);
}
