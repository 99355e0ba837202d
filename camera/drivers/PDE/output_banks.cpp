// The two banks that carry normalised disparities from one camera's pixels to another's.
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/engine_registers.h"
#include "camera/drivers/PDE/radial_table.h"

#include <algorithm>

namespace {

// One entry for each element of the map, row by row, so the order has to follow the matrix's data.
// Both copies of the map in a bank are written with this table.
constexpr TarsaNumber bank_map_format[] = {{24, 26}, {24, 26}, {12, 25}, {24, 26}, {24, 26},
                                           {12, 25}, {34, 31}, {34, 31}, {22, 24}};

/// What a lens does to pixels on their way through a bank. Returns the scale.
std::uint32_t put_bank_lens(tarsaRegs_t& regs, std::uint32_t offset, const CamParams& camera,
                            Lens direction) {
    // The array and the loop below both take their length from form.entries: 76 words, the last at
    // offset + 0x12C.
    constexpr RadialTable form = {
        .entries = 76, .coarseBits = 14, .fineBits = 2, .segmentBits = 2, .fractionBits = 10};
    std::array<double, form.entries> table;
    // The builder fills the table and returns the scale that belongs to it. The scale is not
    // written here: the caller has to put it in the register of the same lens.
    const double scale =
        RegsUpdate_buildLUTForDUC1100(form, camera, camera.pixelSize, direction, table);
    for (std::uint32_t i = 0; i < form.entries; ++i)
        regs.put({offset + 4 * i, {0, 20}, fixed(table[i], 19)});
    return arch::saturate<std::uint32_t>(scale);
}

/// Both lenses' centres, 32 pixels around them, and what the lenses do to pixels.
void put_bank_lenses(tarsaRegs_t& regs, std::uint32_t bank, const CamParams& source,
                     const CamParams& target) {
    namespace reg = tarsa::carrier;
    const double sourceCentre[] = {source.cx(), source.cy()};
    const double targetCentre[] = {target.cx(), target.cy()};
    // Axis 0 is x, axis 1 is y. The source's numbers share a word, x from bit 0 and y from bit 16.
    // The target's fields are 18 and 19 bits wide, too wide for half a word, so each axis gets its
    // own word 4 bytes on.
    for (std::uint32_t axis = 0; axis < 2; ++axis) {
        const double from = sourceCentre[axis], to = targetCentre[axis];
        const unsigned half = 16 * axis;
        for (std::uint32_t word = 0; word < 4; ++word)
            regs.put({0x02C + 4 * word, {half, 11}, fixed(from) - 1}, bank);
        // The limits are measured from the centre outwards and mirror each other: a source centre
        // of 270 gives -302 and 302.
        regs.put({{reg::source.centre, {half, 10}, fixed(from)},
                  {0x040, {half, 11}, fixed(-32 - from)},
                  {0x044, {half, 11}, fixed(from + 32)},
                  {reg::target.centre + 4 * axis, {0, 18}, fixed(to, 7)},
                  {0x05C + 4 * axis, {0, 19}, fixed(-32 - to, 7)},
                  {0x064 + 4 * axis, {0, 19}, fixed(to + 32, 7)}},
                 bank);
    }
    // The tables run in opposite directions: a pixel is freed of the source's distortion before it
    // is moved, and takes on the target's afterwards.
    const std::uint32_t sourceScale =
        put_bank_lens(regs, bank + reg::source.table, source, Lens::undistort);
    const std::uint32_t targetScale =
        put_bank_lens(regs, bank + reg::target.table, target, Lens::distort);
    // Each register in this list has a twin in the next word, such as 0x074 and 0x078, and both
    // get the same value.
    for (const std::uint32_t again : {0, 4})
        regs.put({{reg::source.scale, {0, 20}, sourceScale},
                  {reg::target.scale, {0, 20}, targetScale},
                  {0x074, {0, 22}, 0},
                  {0x07C, {0, 21}, 0},
                  {0x084, {0, 26}, (983040 - 1) * 64}},
                 bank + again);
}

/// Four groups for each direction.
void put_bank_scales(tarsaRegs_t& regs, std::uint32_t bank, double scaleX, double scaleY,
                     bool stereoOutput) {
    // Groups 0 to 3 take the scale in x, groups 4 to 7 the one in y. They lie 0x20 bytes apart, so
    // group 5 starts at bank + 0x2A0 and has its scale at bank + 0x2B4.
    for (std::uint32_t group = 0; group < 8; ++group) {
        const std::uint32_t at = bank + 0x200 + 0x20 * group;
        for (std::uint32_t word = 0; word < 5; ++word)
            regs.put({4 * word, {0, word < 3 ? 18u : 21u}, 0}, at);
        // For stereo output the first group of each direction, 0 and 4, gets a fixed value in
        // place of its scale.
        const bool overridden = stereoOutput && group % 4 == 0;
        regs.put({0x14, {0, 23}, overridden ? 0x40000 : fixed(group < 4 ? scaleX : scaleY, 17)},
                 at);
    }
}

/// The engine knows one over a distance by the primary camera's z. In another camera, which stands
/// `behind` millimetres farther from the scene, that becomes a u² + b u + c: fitted over the
/// engine's range.
Vector3 moved_inverse_distance(double behind) {
    // The fit only comes close to the identity at zero, so a camera that has not moved gets it
    // exactly.
    if (behind == 0) return {0, 1, 0};
    // Each of a, b and c is itself a polynomial in `behind`, with its terms listed from the
    // constant up to the fourth power.
    const auto fit = [behind](const std::array<double, 5>& terms) {
        double sum = 0;
        for (int i = 0; i < 5; ++i)
            sum += terms[i] * std::pow(behind, i);
        return sum;
    };
    // For small moves a is close to -behind, b to 1 and c to 0, as in the series of u / (1 +
    // behind u). With behind = 10 and u = 1/500 they are about -8.990, 0.99782 and 4.8e-7, which
    // gives 1/510.2 where the exact answer is 1/510.
    return {fit({1.102740098525856e-10, -0.999999966914988, 0.011039371132776,
                 -0.0001037937287708287, 9.463922584672482e-07}),
            fit({0.999999999999605, -1.144642326119051e-10, -2.453525427235669e-05,
                 3.033059709007154e-07, -3.085868774908691e-09}),
            fit({9.82304383217777e-17, 2.801983895882887e-14, 5.430460587647579e-09,
                 -7.110416730675044e-11, 7.434758025171421e-13})};
}

} // namespace

// Fills one bank, with every offset counted from `bank`. It first turns disparity into inverse
// distance as seen from the target, then builds the map and parallax that place a source pixel
// there, and finally writes both along with the scales and lens tables.
void RegsUpdate::ProduceRgsRfvConfig(const CamParams& source, const CamParams& target,
                                     RgsRfvMode_t mode, std::uint32_t bank) {
    namespace reg = tarsa::carrier;
    const PCEDepthConfig& config = *config_;
    // The secondary mode never counts as stereo output, even when the configuration is stereo.
    const bool secondary = mode == RGS_SECONDARY, stereoOutput = !secondary && config.stereoMode;

    // One over the distance, by the normalised disparity.
    const Vector3 moved =
        moved_inverse_distance(dot(camsB_[0].R.column(2), camsB_[0].t - target.t));
    const CamParams& camera = camsA_[config.swapCameras ? 1 : 0];
    // Inverse distance is u = k d + b for a disparity d. Without stereo, disparities are relative
    // to the reference plane, so d = disparityOffset_ gives exactly 1 / referenceDistance_; in
    // stereo the same d gives zero, which is infinity.
    const double k = -camera.pixelSize / (camera.efl * baseline_);
    const double b = (config.stereoMode ? 0 : 1 / referenceDistance_) - k * disparityOffset_;
    const auto& [p1, p2, p3] = moved.data;
    // This is k d + b put into p1 u² + p2 u + p3 and sorted by powers of d.
    const double square = p1 * k * k, linear = p2 * k + 2 * p1 * k * b;
    const double constant = p3 + p2 * b + p1 * b * b;
    // The three coefficients are divided by gain and the parallax is multiplied by it, so their
    // product stays the same. A linear term below 1 in size thus becomes exactly 1 or -1 before it
    // is rounded to fixed point. The divisions need linear to be nonzero.
    const double gain = std::fabs(linear) < 1 ? std::fabs(linear) : 1;

    // A pixel's place in the target: map p + parallax / distance.
    Matrix3 pixels = target.pixels();
    double scaleX = 1, scaleY = 1;
    std::uint32_t width = target.width, height = target.height;
    if (!secondary && config.outputScaleEnable) {
        width = config.outputWidth;
        height = config.outputHeight;
        if (!config.swapCameras) {
            const CamParams& sensor = camsA_[0];
            // Crop limits count sensor pixels, while the map works in pixels of camsB_[0]. The
            // ratio of the widths converts both axes.
            const double ratio = double(camsB_[0].width) / sensor.sensorWidth;
            const bool crop = config.cropEnable;
            const double left = ratio * (crop ? config.cropStartX : 0);
            const double top = ratio * (crop ? config.cropStartY : 0);
            // The crop's end is the last pixel inside it, hence the 1. At ratio 1, a crop from 100
            // to 355 spans 256 pixels; an output 128 wide gives scaleX = 0.5 and an offset of -50,
            // so pixel 100 lands on 0.
            const double right = ratio * (crop ? config.cropEndX + 1.0 : sensor.sensorWidth);
            const double bottom = ratio * (crop ? config.cropEndY + 1.0 : sensor.sensorHeight);
            scaleX = width / (right - left);
            scaleY = height / (bottom - top);
            pixels = Matrix3{scaleX, 0, -left * scaleX, 0, scaleY, -top * scaleY, 0, 0, 1} * pixels;
        }
    }
    const Matrix3 view = pixels * target.R.transposed();
    Matrix3 map;
    Vector3 parallax;
    if (config.swapCameras) {
        // The source's ray is followed to the reference plane and on to the reference camera,
        // which tells the direction in which the projector sent that dot. Distance then shifts the
        // dot along the projector's ray, so the parallax starts from the projector and not from
        // the source.
        const CamParams &projector = camsA_[2], &reference = camsA_[3];
        map = view * projector.R * reference.R.transposed() *
              (referenceDistance_ * identity3 - reference.t * referencePlaneNormal_) *
              source.rays();
        parallax = view * (projector.t - target.t);
    } else {
        map = view * source.R * source.rays();
        parallax = view * (source.t - target.t);
    }
    const auto& m = map.data;
    const double largest =
        std::max({1.0, std::fabs(m[0]), std::fabs(m[1]), std::fabs(m[3]), std::fabs(m[4])});
    map = 1 / largest * map;
    const Vector3 shift = gain * parallax;

    // For a pixel (x, y), parallax + step_one + step · (x, y) adds up to shift's x or y less
    // shift's z times the mapped x or y: the direction in which the pixel moves as inverse
    // distance grows. Width and height are stored less one, so their 10-bit fields reach 1024.
    regs_.put({{reg::options, {0}, 1},
               {reg::options, {1, 2}, stereoOutput ? 0u : 1u},
               {reg::options, {3}, !(k < 0)},
               {reg::options, {4}, 0},
               {reg::options, {5}, 1},
               {reg::options, {6}, 0},
               {reg::options, {7}, secondary},
               {reg::options, {12, 6}, stereoOutput ? 5u : 7u},
               {reg::options, {18}, secondary},
               {0x004, {0, 10}, 0},
               {0x004, {16, 10}, 0},
               {0x008, {0, 10}, width - 1},
               {0x008, {16, 10}, height - 1},
               {0x00C, {0, 26}, 0},
               {0x010, whole_word, 0x01010001},
               {0x014, whole_word, 0x01010001},
               {0x018, {0, 27}, 0x78280A},
               {0x020, {0, 10}, 3},
               {0x020, {16, 10}, 3},
               {0x028, {0, 12}, 0x7FF},
               {0x028, {16, 12}, 0x7FF},
               {0x090, {0, 11}, 0x7F6},
               {0x090, {16, 11}, width + 9},
               {reg::square, {0, 25}, fixed(square / gain, 30)},
               {reg::linear, {0, 28}, fixed(linear / gain, 25)},
               {reg::constant, {0, 23}, fixed(constant / gain, 12)},
               {reg::step_one, {0, 26}, fixed(-shift.data[2] * map.data[2], 23)},
               {reg::step_one + 4, {0, 26}, fixed(-shift.data[2] * map.data[5], 23)},
               {0x0D8, {0, 29}, 0},
               {reg::parallax, {0, 26}, fixed(shift.data[0], 23)},
               {reg::parallax + 4, {0, 26}, fixed(shift.data[1], 23)},
               {reg::step, {0, 30}, fixed(-shift.data[2] * map.data[0], 34)},
               {reg::step + 4, {0, 30}, fixed(-shift.data[2] * map.data[1], 34)},
               {reg::step + 8, {0, 30}, fixed(-shift.data[2] * map.data[3], 34)},
               {reg::step + 12, {0, 30}, fixed(-shift.data[2] * map.data[4], 34)}},
              bank);
    // Written for the secondary mode alone; otherwise this bit is not touched here, unlike bits 7
    // and 18, which are set or cleared each time.
    if (secondary) regs_.put({reg::options, {19}, 1}, bank);
    if (stereoOutput) regs_.put({0x050, {0, 10}, 15}, bank);
    for (const std::uint32_t again : {reg::map, 0x0F4u})
        regs_.put(bank + again, bank_map_format, map.data);
    for (const std::uint32_t word : {0x0BC, 0x0C0, 0x118, 0x11C})
        regs_.put({word, {0, 25}, stereoOutput ? 0x800u : 0u}, bank);
    // The same weight goes into four neighbouring 5-bit fields. A weight of 0.25 becomes 8 and the
    // word 0x42108; 1.0 would be 32 and no longer fit.
    const double weight = secondary ? config.rgsFieldWeight1 : config.rgsFieldWeight0;
    for (unsigned i = 0; i < 4; ++i)
        regs_.put({{0x01C, {8 * i, 6}, 2}, {0x024, {5 * i, 5}, fixed(weight, 5)}}, bank);

    put_bank_scales(regs_, bank, scaleX, scaleY, stereoOutput);
    put_bank_lenses(regs_, bank, source, target);
    // Clears 192 words, from 0x5B0 to 0x8AC of the bank.
    for (std::uint32_t i = 0; i < 12 * 16; ++i)
        regs_.put({0x5B0 + 4 * i, {0, 20}, 0}, bank);
}
