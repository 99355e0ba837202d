/*
 * Turns a module's calibration into the camera models that the register producers work on, and
 * derives from them how disparity relates to distance. ProduceDefaultChipConfig fills camsA_ with
 * the matched pair and the projector's views, then the output's view in camsB_[0], and
 * PrepareBanks derives the sources and targets of the carrying banks from these. Principal points
 * are lengths in the unit of pixelSize, not pixel counts, so they stay valid when only the pixel
 * size changes. The order matters: the projector's views and the baseline must be taken before the
 * cameras are swapped, and the banks after it.
 */
#include "camera/drivers/PDE/RegsUpdate.h"

#include <utility>

namespace {

constexpr Matrix3 quarter_turn = {0, 1, 0, -1, 0, 0, 0, 0, 1};

std::uint32_t pixels(double size) { return arch::saturate<std::uint32_t>(size); }
// Rounds up to a multiple of the step: 550 becomes 552 with a step of 8.
std::uint32_t round_up(double size, unsigned step) { return pixels(std::ceil(size / step) * step); }

Vector3 vector(const double (&of)[3]) { return {of[0], of[1], of[2]}; }
Matrix3 matrix(const double (&of)[9]) {
    Matrix3 result;
    for (unsigned i = 0; i < 9; ++i)
        result.data[i] = of[i];
    return result;
}

CamParams lens(const sDepthCameraModel& model) {
    CamParams camera;
    camera.efl = model.efl;
    camera.ppx = model.ppx;
    camera.ppy = model.ppy;
    camera.pixelSize = model.pixelSize;
    camera.lutSize = 256;
    camera.lutRadius = model.idealRadius;
    camera.lutScale = model.observedRadius;
    return camera;
}

/// A camera whose pictures are processed at another size.
CamParams scaled(CamParams camera, std::uint32_t width, std::uint32_t height, double scale) {
    camera.sensorWidth = width;
    camera.sensorHeight = height;
    camera.width = round_up(scale * width, 8);
    camera.height = round_up(scale * height, 8);
    // Larger pixels at the same focal length stand for a smaller picture. The sensor's size above
    // stays unscaled, while width and height may exceed the scaled picture by the rounding.
    camera.pixelSize /= scale;
    return camera;
}

/// The same view through an ideal lens from elsewhere.
CamParams moved(CamParams camera, const Vector3& t, const Matrix3& R) {
    camera.lutSize = 2;
    // The ideal and the observed radius share one table, so the lens leaves each radius as it is.
    camera.lutRadius = camera.lutScale = CamParams::undistorted;
    camera.t = t;
    camera.R = R;
    return camera;
}

} // namespace

bool calibration_fits(const sCIspCmdChTarsaCalibration& calibration) {
    // ProduceDefaultChipConfig relies on this check having passed: with a sum of at most 112, pads
    // that aren't negative fit its 8-bit fields.
    return calibration.irSensorWidth <= 1104 && calibration.irSensorHeight <= 1312 &&
           calibration.projectorPadLeft + calibration.projectorPadRight <= 112;
}

/// The colour camera lies on its side: its picture is turned, and cropped to what the host shows.
CamParams RegsUpdate::ColorView(const sCIspCmdChTarsaCalibration& calibration, double width) const {
    const sDepthCameraModel& color = calibration.color;
    CamParams view = lens(color);
    view.width = view.sensorWidth = pixels(width);
    view.height = view.sensorHeight = pixels(config_->depthHeight);
    view.pixelSize = color.pixelSize * config_->colorWidth / config_->depthHeight;
    // After the turn, x runs against the sensor's y, so the principal point is measured from the
    // far edge, and y runs along the sensor's x. The last term of each sum takes off the margin of
    // a centred crop.
    view.ppx = view.pixelSize * width - color.ppy +
               color.pixelSize * (calibration.colorSensorHeight - config_->colorHeight) / 2;
    view.ppy =
        color.ppx + color.pixelSize * (config_->colorWidth - calibration.colorSensorWidth) / 2;
    view.t = vector(calibration.colorT);
    view.R = matrix(calibration.colorR) * quarter_turn;
    return view;
}

int RegsUpdate::ProduceDefaultChipConfig(const sCIspCmdChTarsaCalibration& calibration) {
    const PCEDepthConfig& config = *config_;
    const double scale = config.processingScale;
    const std::uint32_t irWidth = calibration.irSensorWidth, irHeight = calibration.irSensorHeight;
    CamParams& primary = camsA_[0];
    CamParams& secondary = camsA_[1];

    if (config.stereoMode) {
        projectorPadLeft_ = projectorPadRight_ = 0;
        primary = ColorView(calibration, std::ceil(config.depthWidth / 16) * 16);
        shift_.irScale = config.irScaleOverride;
        // The infrared picture is processed in steps that are as fine as the colour picture's.
        if (shift_.irScale == 0)
            shift_.irScale = std::round(32 * (calibration_.color.efl / primary.pixelSize) *
                                        calibration_.ir.pixelSize / calibration_.ir.efl) /
                             32;
        secondary = scaled(lens(calibration.ir), irWidth, irHeight, shift_.irScale);
    } else {
        projectorPadLeft_ = static_cast<std::uint8_t>(calibration.projectorPadLeft);
        projectorPadRight_ = static_cast<std::uint8_t>(calibration.projectorPadRight);
        primary = scaled(lens(calibration.ir), irWidth, irHeight, scale);
        shift_.irScale = scale;
        secondary = scaled(lens(calibration.projector),
                           projectorPadLeft_ + irWidth + projectorPadRight_, irHeight, scale);
        // The left pad moves the picture's origin. The calibration's own pixel size is right here
        // because the pad is counted in unscaled pixels.
        secondary.ppx += calibration.projector.pixelSize * projectorPadLeft_;
    }

    referenceDistance_ = calibration.referenceDistance;
    referencePlaneNormal_ = vector(calibration.referenceNormal).transposed();
    camsA_[2] = moved(secondary, vector(calibration.projectorT), matrix(calibration.projectorR));
    camsA_[3] = moved(secondary, vector(calibration.referenceCameraT), identity3);
    baseline_ = (config.stereoMode ? secondary : camsA_[2]).t.data[0] - primary.t.data[0];

    CamParams& output = camsB_[0];
    if (config.stereoMode || config.colorAlignedOutput) {
        output = ColorView(calibration, config.depthWidth);
    } else {
        output = moved(lens(calibration.ir), {}, identity3);
        output.width = 552;
        output.height = 656;
        // The 552 columns span the whole sensor: with 1104 columns, each output pixel is two
        // sensor pixels wide.
        output.pixelSize *= irWidth / 552.0;
    }

    // The references name slots, so from here on they stand for the exchanged contents. The choice
    // of `camera` below undoes that and finds the view that was built as the primary one.
    if (config.swapCameras) std::swap(primary, secondary);
    PrepareBanks();

    // Matches differ in the infrared camera's pixels, and its lens may not be the reference's.
    const CamParams& camera = config.swapCameras ? secondary : primary;
    // Disparity times distance, in pixels times millimetres. A baseline of 25 mm and a focal
    // length of 560 pixels give 14000.
    const double pixelsBaseline = baseline_ * camera.efl / camera.pixelSize;
    double offset;
    if (config.stereoMode)
        offset = baseline_ <= 0 ? 4 : std::ceil(pixelsBaseline / config.minDistance);
    else if (baseline_ > 0)
        offset = std::ceil(pixelsBaseline * (1 / config.minDistance - 1 / referenceDistance_));
    else
        offset = std::ceil(pixelsBaseline * (1e-5 - 1 / referenceDistance_)) + 10;
    disparityOffset_ = static_cast<std::uint16_t>(arch::saturate<std::int32_t>(offset));

    // The square is odd exactly when the side is. The thresholds are 256ths of the window, the
    // first rounded up and the second down: a base of 100 with 36 pixels gives 15 and 14.
    const unsigned window = config.windowSize * config.windowSize;
    if (window % 2 != 0) return REGS_WINDOW_SIZE;
    rgThreshold0_ = static_cast<std::uint8_t>((config.rgThresholdBase0 * window + 255) / 256);
    rgThreshold1_ = static_cast<std::uint8_t>(config.rgThresholdBase1 * window / 256);
    dxToDisparityScale_ = -1 / pixelsBaseline;
    // The line passes through the reference: with an offset of 66 and a scale of -1/14000, a
    // disparity of 66 gives 1/500, and 0 gives about 1/149.
    dxToDisparityOffset_ = 1 / referenceDistance_ - dxToDisparityScale_ * disparityOffset_;
    return 0;
}

/// The views between which the two banks carry disparities.
void RegsUpdate::PrepareBanks() {
    const CamParams& output = camsB_[0];
    // A cell of the matching stands for two pixels, and the first one for the eighth.
    CamParams& cells = camsB_[1];
    cells = camsA_[0];
    cells.width /= 2;
    cells.height /= 2;
    cells.pixelSize *= 2;
    // Four cells are eight pixels, so this has to follow the doubling of the pixel size.
    cells.ppx -= 4 * cells.pixelSize;
    cells.ppy -= 4 * cells.pixelSize;
    if (config_->swapCameras) {
        camsB_[2] = output;
        camsB_[3] = cells;
        return;
    }

    // The secondary camera's picture in the output's size, with the projector's pads beside it.
    const double scale = config_->processingScale;
    CamParams& view = camsB_[2];
    view = camsA_[config_->stereoMode ? 1 : 2];
    const double pixelSize = cells.pixelSize * scale * camsA_[0].sensorWidth * 0.5 / output.width;
    // Moves the principal point by half the change in extent, which keeps the picture centred. It
    // needs the old pixel size and width, so both are replaced only afterwards.
    view.ppx += (pixelSize * output.width - view.pixelSize * view.width) / 2;
    view.ppy += (pixelSize * output.height - view.pixelSize * view.height) / 2;
    view.pixelSize = pixelSize;
    view.height = output.height;
    view.width = round_up(
        std::ceil(scale * (projectorPadLeft_ + projectorPadRight_) * 0.5 + output.width), 4);
    view.ppx += pixelSize * scale * projectorPadLeft_ * 0.5;
    view.R = output.R;
    if (!config_->stereoMode)
        view.ppx += (view.t.data[0] - cells.t.data[0]) * view.efl / referenceDistance_;
    // Without the first bank, the second one gets what has been matched.
    camsB_[3] = config_->skipRgsBank0 ? cells : view;
    camsB_[4] = output;
}
