// From a match to a normalised disparity: both pixels lose their lenses' distortion (DSC), then
// both pictures are turned until matches differ only along x (DXC).
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/engine_registers.h"
#include "camera/drivers/PDE/radial_table.h"

#include <algorithm>

namespace {

// The first 64 entries lie 256 apart, the others 4096. The last entry has index 255 * 4096 =
// 1044480, and `last` is 254 * 4096, so one entry lies beyond the lens's largest radius.
constexpr RadialTable dsc_table = {.entries = 316,
                                   .coarseBits = 12,
                                   .fineBits = 4,
                                   .segmentBits = 2,
                                   .fractionBits = 10,
                                   .last = 1040384};

// In the order of the matrix, row by row: the first two rows share their formats, the third has
// its own.
constexpr TarsaNumber map_format[] = {{24, 26}, {24, 26}, {14, 27}, {24, 26}, {24, 26},
                                      {14, 27}, {34, 31}, {34, 31}, {22, 23}};

/// Returns the scale.
std::uint32_t put_lens(tarsaRegs_t& regs, std::uint32_t offset, const CamParams& camera) {
    std::array<double, dsc_table.entries> table;
    const double scale =
        RegsUpdate_buildLUTForDUC1100(dsc_table, camera, camera.pixelSize, Lens::undistort, table);
    // The table's limit of 0.7 makes at most about 367000 with 19 fraction bits, which fits a
    // signed field of 20 bits.
    for (std::uint32_t i = 0; i < dsc_table.entries; ++i)
        regs.put({offset + 4 * i, {0, 20}, fixed(table[i], 19)});
    return arch::saturate<std::uint32_t>(scale);
}

/// Looks the same way, but counts pixels from where its axis meets the picture.
CamParams turned(CamParams camera, const Matrix3& R) {
    camera.R = R;
    camera.ppx = camera.ppy = 0;
    return camera;
}

// Where both cameras stand in one place, as for the primary map and the stereo pair, the plane's
// distance drops out and only the turn remains.
Matrix3 at_a_metre(const CamParams& from, const CamParams& to) {
    return RegsUpdate_calcHomographyCoefficients(from, to, 1000);
}

/// Axes along the line from one camera to the other. x points to the right.
Matrix3 rectified_axes(const Vector3& between, const Vector3& ahead) {
    // Turns the line around if the other camera is on the left: (-50, 0, 0) still gives x = (1, 0,
    // 0). The two positions must differ, as their distance is a divisor.
    const double direction = between.data[0] < 0 ? -1 : 1;
    const Vector3 x = direction / length(between) * between;
    // Without its part along x, the view direction is at right angles to x. It must not lie along
    // x itself, or nothing is left to normalise.
    Vector3 z = ahead - dot(x, ahead) * x;
    z = 1 / length(z) * z;
    const Vector3 y = cross(z) * x;
    // The elements go row by row, so each axis becomes a column, and column 2 looks ahead as in a
    // camera's R.
    return {x.data[0], y.data[0], z.data[0], x.data[1], y.data[1],
            z.data[1], x.data[2], y.data[2], z.data[2]};
}

} // namespace

void RegsUpdate::ProduceDscConfig() {
    namespace reg = tarsa::straighten;
    const CamParams &primary = camsA_[0], &secondary = camsA_[1];
    const std::uint32_t scale = put_lens(regs_, TARSA_DSC + reg::primary.table, primary);
    const std::uint32_t secondaryScale =
        put_lens(regs_, TARSA_DSC + reg::secondary.table, secondary);
    // ProduceDxcConfig adds the same difference to the secondary corner. A pixel p is at p - shift
    // here, and the corner there is shift - width / 2, so the shift cancels and p - width / 2
    // remains. Change both together.
    const double shiftX = shift_.shiftX - config_->dscOffsetX;
    const double shiftY = shift_.shiftY - config_->dscOffsetY;
    regs_.put({{0x000, {0}, 1},
               {reg::primary.centre, {0, 20}, fixed(primary.cx() - 8, 9)},
               {reg::primary.centre + 4, {0, 20}, fixed(primary.cy() - 8, 9)},
               {reg::secondary.centre, {0, 20}, fixed(secondary.cx() - 8 - shiftX, 9)},
               {reg::secondary.centre + 4, {0, 20}, fixed(secondary.cy() - 8 - shiftY, 9)},
               {reg::primary.scale, {0, 20}, scale},
               {reg::primary.scale + 4, {0, 20}, scale},
               {reg::secondary.scale, {0, 20}, secondaryScale},
               {reg::secondary.scale + 4, {0, 20}, secondaryScale},
               {0x054, {0, 26}, (dsc_table.last - 1) * 64},
               {0x058, {0, 26}, (dsc_table.last - 1) * 64},
               {0x05C, {0}, 0}},
              TARSA_DSC);
    // 2000 with nine fraction bits is 1024000, just inside a signed field of 21 bits.
    for (const std::uint32_t picture : {0x00C, 0x024})
        for (const std::uint32_t axis : {0, 4})
            regs_.put({{0x0, {0, 21}, fixed(-2000, 9)}, {0x8, {0, 21}, fixed(2000, 9)}},
                      TARSA_DSC + picture + axis);
    for (std::uint32_t word = 0; word < 4; ++word)
        regs_.put({0x044 + 4 * word, {0, 24}, 0}, TARSA_DSC);
    // Twelve tables of 140 words, 0x300 bytes apart; each fills 0x230 of them.
    for (std::uint32_t table = 0; table < 12; ++table)
        for (std::uint32_t i = 0; i < 140; ++i)
            regs_.put({0xD00 + 0x300 * table + 4 * i, {0, 20}, 0}, TARSA_DSC);
}

void RegsUpdate::ProduceDxcConfig() {
    namespace reg = tarsa::disparity;
    const PCEDepthConfig& config = *config_;
    // The camera that looks, and what it is compared with.
    CamParams target = camsA_[config.swapCameras && !config.stereoMode ? 1 : 0];
    // In stereo mode camera 0 stays the target even if the cameras are to be swapped.
    CamParams source = camsA_[config.swapCameras && !config.stereoMode ? 0 : 1];
    // Both are copies, so that centring them leaves the members as they are for the other steps.
    target.centre(target);
    source.centre(source);

    // With dxcIdentity these values go to the registers as they are, but stereo mode still
    // replaces `factor` and `limit`.
    Matrix3 secondaryMap = identity3, primaryMap = identity3;
    double offsetX = 0, offsetY = 0, cornerX = 0, cornerY = 0;
    Vector3 depth = {0, 0, 1}; ///< how the output's z grows along the rectified axes
    double depthOffset = 0, factor = 1, limit = disparityOffset_;
    if (!config.dxcIdentity) {
        const Vector3 between = (config.stereoMode ? source : camsA_[2]).t - target.t;
        const Matrix3 axes = rectified_axes(between, camsA_[0].R.column(2));
        primaryMap = at_a_metre(target, turned(target, axes));
        if (config.stereoMode) {
            // The secondary picture gets the target's optics and axes but keeps its own position.
            // With equal optics and axes, matches share a row.
            CamParams rectified = turned(target, axes);
            rectified.t = source.t;
            secondaryMap = at_a_metre(source, rectified);
        } else {
            // Through the wall of the reference to where the projector's ray goes now.
            CamParams reference = camsA_[3], projector = camsA_[2];
            reference.centre(source);
            projector.centre(projector);
            CamParams rectified = turned(reference, axes);
            rectified.efl = target.efl;
            rectified.pixelSize = projector.pixelSize;
            // Applied from right to left: first from the source through the reference plane, then
            // from the projector into the turned reference.
            secondaryMap =
                normalised(at_a_metre(projector, rectified) *
                           RegsUpdate_calcHomographyCoefficients(
                               source, reference, referencePlaneNormal_, referenceDistance_));
        }
        // The maps were built by role, but the registers belong to pictures. Without stereo, a
        // swap makes camera 0 the source, so `first` is camera 0 either way, as in
        // ProduceDscConfig.
        if (config.swapCameras) std::swap(primaryMap, secondaryMap);

        const CamParams& first = config.swapCameras ? source : target;
        const CamParams& second = config.swapCameras ? target : source;
        offsetX = shift_.shiftX - config.dscOffsetX - second.width / 2.0;
        offsetY = shift_.shiftY - config.dscOffsetY - second.height / 2.0;
        // Places count from the middle of the picture: one 640 wide starts at -320.
        cornerX = first.width / -2.0;
        cornerY = first.height / -2.0;

        const double focus = target.efl / target.pixelSize;
        const Vector3 ahead = camsB_[0].R.column(2);
        // The output camera's view direction, seen in the rectified axes. Its x and y are divided
        // by the focus because they are multiplied by pixels; if both look the same way, (0, 0, 1)
        // remains.
        depth = axes.transposed() * ahead;
        depth.data[0] /= focus;
        depth.data[1] /= focus;
        // Disparity is focus * baseline / depth, so a shift in depth divided by focus * baseline
        // can be weighed with a disparity.
        depthOffset = dot(ahead, camsB_[0].t - target.t) / (focus * baseline_);
        // Converts from the real distance of the cameras to the nominal baseline: 75 over 70 gives
        // 1.071. After a swap, matches move the other way, hence the sign.
        factor = (config.swapCameras ? -1 : 1) * std::fabs(baseline_ / length(between));
        // The disparity of the reference plane, plus the offset: a focus of 580, a baseline of 75
        // and a distance of 1000 give 43.5.
        limit = std::min(focus * baseline_ / referenceDistance_ + disparityOffset_, 512.0);
    }
    if (config.stereoMode) {
        const CamParams& primary = camsA_[0];
        // Runs after the general case, whose factor and limit it overrides.
        const auto [wall, step] = PairDisparities();
        // Both pictures lie along the line between the cameras, which is longer than its x.
        const double between = std::copysign(length(primary.t), primary.t.data[0]);
        factor = -(primary.pixelSize / primary.efl) / between / step;
        limit = 1 / (referenceDistance_ * step) + wall;
    }

    regs_.put({{0x000, {0, 2}, 3},
               {reg::secondary_corner, {0, 20}, fixed(offsetX, 8)},
               {reg::secondary_corner + 4, {0, 20}, fixed(offsetY, 8)},
               {reg::primary_corner, {0, 20}, fixed(cornerX, 8)},
               {reg::primary_corner + 4, {0, 20}, fixed(cornerY, 8)},
               {reg::factor, {0, 24}, fixed(factor, 20)},
               {0x018, {0, 21}, 0},
               {0x01C, {0, 25}, 0},
               {reg::most, {0, 21}, fixed(limit, 10)},
               {reg::depth_x, {0, 19}, fixed(depth.data[0], 28)},
               {reg::depth_y, {0, 19}, fixed(depth.data[1], 28)},
               {0x02C, {0, 16}, fixed(depthOffset, 25)},
               {reg::depth_one, {0, 24}, fixed(depth.data[2], 23)},
               {0x038, {0, 8}, 0},
               {0x038, {16, 8}, 0xFF},
               {0x07C, {0}, config.stereoMode}},
              TARSA_DXC);

    // The secondary picture needs no y.
    const std::span<const TarsaNumber> rows = map_format;
    // The third row directly follows the first, three words on.
    regs_.put(TARSA_DXC + reg::secondary_map, rows.first(3), secondaryMap.data);
    regs_.put(TARSA_DXC + reg::secondary_map + 12, rows.last(3), secondaryMap.data + 6);
    regs_.put(TARSA_DXC + reg::primary_map, rows, primaryMap.data);
}
