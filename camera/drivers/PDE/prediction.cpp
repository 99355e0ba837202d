// Where in the secondary picture a match may lie, and how matches are collected.
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/engine_registers.h"
#include "camera/drivers/PDE/radial_table.h"

#include <algorithm>

namespace {

constexpr TarsaNumber plane_format[] = {{19, 31}, {19, 31}, {8, 22},  {19, 31}, {19, 31},
                                        {8, 22},  {35, 32}, {35, 32}, {22, 24}};
// Differs from plane_format in the first row alone, which holds the numerator of a line's slope.
constexpr TarsaNumber line_format[] = {{29, 31}, {29, 31}, {18, 22}, {19, 31}, {19, 31},
                                       {8, 22},  {35, 32}, {35, 32}, {22, 24}};

/// Two signed numbers in the halves of a word.
void put_pair(tarsaRegs_t& regs, std::uint32_t offset, unsigned bits, std::uint32_t low,
              std::uint32_t high) {
    regs.put({{offset, {0, bits}, low}, {offset, {16, bits}, high}});
}

} // namespace

/// Where the secondary picture shows what lies at a distance.
Pixel RegsUpdate::MatchAtDistance(Pixel pixel, double distance) const {
    // Planes at a given distance face straight ahead. The recorded reference plane has its own
    // normal, referencePlaneNormal_.
    constexpr Normal3 ahead = {0, 0, 1};
    // The order of camsA_ that the other methods rely on when they use plain indices.
    const auto& [primary, secondary, projector, reference] = camsA_;
    if (config_->stereoMode)
        return RegsUpdate_ApplyHomographyBetweenCams(distance, ahead, primary, secondary, pixel);
    // A projector sends a dot always the same way, and the reference tells which.
    if (config_->swapCameras) {
        // The primary picture is the recorded one here. The reference plane turns its pixel into
        // the dot's direction, which is the same for the projector, and the plane at `distance`
        // then shows where the secondary camera sees that dot.
        const Pixel dot = RegsUpdate_ApplyHomographyBetweenCams(
            referenceDistance_, referencePlaneNormal_, primary, reference, pixel);
        return RegsUpdate_ApplyHomographyBetweenCams(distance, ahead, projector, secondary, dot);
    }
    // The same two steps the other way round: the plane at `distance` tells which dot the primary
    // camera sees, and the reference plane tells where the recorded picture has it.
    const Pixel dot =
        RegsUpdate_ApplyHomographyBetweenCams(distance, ahead, primary, projector, pixel);
    return RegsUpdate_ApplyHomographyBetweenCams(referenceDistance_, referencePlaneNormal_,
                                                 reference, secondary, dot);
}

// Gives the range of match minus pixel, in pixels of the unshifted secondary picture. Limits from
// the configuration are returned as they are, without margins or rounding.
RegsUpdate::SearchWindow RegsUpdate::FindSearchWindow() const {
    const PCEDepthConfig& config = *config_;
    if (!config.searchFromGeometry)
        return {config.searchMinX, config.searchMaxX, config.searchMinY, config.searchMaxY};
    // Starts inside out, so that the first match sets all four limits.
    SearchWindow window = {HUGE_VAL, -HUGE_VAL, HUGE_VAL, -HUGE_VAL};
    // A grid of 4 by 4 pixels that includes the corners: for a width of 1000 the columns are 0,
    // 333, 666 and 999.
    for (int i = 0; i < 16; ++i) {
        const Pixel pixel = {i % 4 * ((camsA_[0].width - 1.0) / 3),
                             i / 4 * ((camsA_[0].height - 1.0) / 3)};
        // Only the two ends of the range are tried; distances between them are taken to give
        // matches between theirs.
        for (const double distance : {config.maxDistance, config.minDistance}) {
            const Pixel match = MatchAtDistance(pixel, distance);
            window.xmin = std::min(window.xmin, match.x - pixel.x);
            window.xmax = std::max(window.xmax, match.x - pixel.x);
            window.ymin = std::min(window.ymin, match.y - pixel.y);
            window.ymax = std::max(window.ymax, match.y - pixel.y);
        }
    }
    // The margin is added before rounding, and rounding goes outwards so the window never shrinks:
    // -12.3 with a margin of 2 becomes -15.
    return {std::floor(window.xmin - config.searchMarginX),
            std::ceil(window.xmax + config.searchMarginX),
            std::floor(window.ymin - config.searchMarginY),
            std::ceil(window.ymax + config.searchMarginY)};
}

// Order matters: the window determines shift_, and the matrices, the lenses and the window
// registers all count from the shifted secondary picture. shift_ must therefore be final before
// any of them is produced.
void RegsUpdate::ProducePredictionConfig() {
    const PCEDepthConfig& config = *config_;
    const SearchWindow window = FindSearchWindow();
    shift_.shiftX = config.defaultShiftX;
    shift_.shiftY = config.defaultShiftY;
    if (config.stereoMode) {
        // 127 is the most a signed 8-bit number holds, which is the width of the window's y
        // fields. Shifting by ymin lets the window start at zero.
        if (window.ymax > 127) shift_.shiftY = arch::saturate<std::int16_t>(window.ymin);
        // Rounds down to a multiple of 4 at least 10 pixels below the window. An xmin of -37 gives
        // -48, so the shifted window starts at 11; for whole numbers the start is always 10 to 13,
        // short of saturation.
        shift_.shiftX =
            arch::saturate<std::int16_t>(4 * std::floor((std::floor(window.xmin) - 10) / 4));
    }

    if (config.predictionEnable) {
        // A copy, so camsA_[1] keeps its true centre for other users. Moving the principal point
        // by whole pixels makes all homographies and lines built from it land in shifted
        // coordinates.
        CamParams shifted = camsA_[1];
        shifted.ppx -= shifted.pixelSize * shift_.shiftX;
        shifted.ppy -= shifted.pixelSize * shift_.shiftY;
        ProduceMatchingMatrices(shifted);
        ProduceNeighbours();
        ProducePredictionLenses();
    }
    // Written even when prediction is off, so that the engine does not go on using old matrices.
    regs_.put(
        {{TARSA_RG + tarsa::match::prediction_use, {27, 2}, config.predictionEnable ? 3u : 0u},
         {0x090A0, {19}, config.predictionEnable && config.predictionOption}});

    // The window is stored relative to the shift, in two copies 4 bytes apart.
    for (const std::uint32_t again : {0, 4})
        regs_.put(
            {{TARSA_RG + tarsa::match::window_x, {0, 9}, fixed(window.xmin - shift_.shiftX)},
             {TARSA_RG + tarsa::match::window_x, {16, 9}, fixed(window.xmax - shift_.shiftX)},
             {TARSA_RG + tarsa::match::window_y, {0, 8}, fixed(window.ymin - shift_.shiftY)},
             {TARSA_RG + tarsa::match::window_y, {16, 8}, fixed(window.ymax - shift_.shiftY)}},
            again);
    // Unlike the window registers, this limit does not have the shift taken off. It is rounded up
    // to a multiple of 4, so 35 becomes 36.
    regs_.put({{0x0900C, {0, 11}, fixed(4 * std::ceil(window.ymax / 4))},
               {TARSA_SHIFT, {0, 12}, static_cast<std::uint32_t>(shift_.shiftX)},
               {TARSA_SHIFT, {16, 11}, static_cast<std::uint32_t>(shift_.shiftY)}});
}

/// The homographies of the nearest and the farthest plane, and each pixel's line of matches.
void RegsUpdate::ProduceMatchingMatrices(const CamParams& secondary) {
    const PCEDepthConfig& config = *config_;
    const auto& [primary, unshifted, projector, reference] = camsA_;
    // The farthest plane comes first unless primary.t has the smaller first component, in which
    // case the two trade places. The other side of the comparison is the secondary camera in
    // stereo and the projector otherwise.
    double distances[] = {config.maxDistance, config.minDistance};
    if (primary.t.data[0] < (config.stereoMode ? unshifted : projector).t.data[0])
        std::swap(distances[0], distances[1]);

    Matrix3 planes[2], fundamental;
    if (config.stereoMode) {
        for (int i = 0; i < 2; ++i)
            planes[i] = RegsUpdate_calcHomographyCoefficients(primary, secondary, distances[i]);
        fundamental = RegsUpdate_CalcFundamentalMatrix(primary, secondary);
    } else {
        // From the camera's picture to the reference.
        const CamParams& picture = config.swapCameras ? secondary : primary;
        // `picture` is what a camera sees live and `pattern` is the recorded one. Swapped cameras
        // exchange the roles, so the matrices are built from picture to pattern first and turned
        // round at the end.
        const CamParams& pattern = config.swapCameras ? primary : secondary;
        const auto through = [this](const CamParams& from, const CamParams& to) {
            return RegsUpdate_calcHomographyCoefficients(from, to, referencePlaneNormal_,
                                                         referenceDistance_);
        };
        // Goes from the reference camera's pixels to the recorded picture. It does not depend on
        // the distance of the scene, so both planes share it.
        const Matrix3 recorded = through(reference, pattern);
        for (int i = 0; i < 2; ++i)
            planes[i] =
                recorded * RegsUpdate_calcHomographyCoefficients(picture, projector, distances[i]);
        // The fundamental matrix pairs the picture with the projector's pixels. To accept pattern
        // pixels instead, the map from pattern to reference goes in on the left, transposed.
        fundamental = through(pattern, reference).transposed() *
                      RegsUpdate_CalcFundamentalMatrix(picture, projector);
        // The registers need primary to secondary, which here is pattern to picture. Transposing
        // reverses the fundamental matrix and inverting reverses the homographies. The planes also
        // change places because reversed offsets change order: 3 and 8 become -3 and -8.
        if (config.swapCameras) {
            fundamental = fundamental.transposed();
            std::swap(planes[0], planes[1]);
            for (Matrix3& plane : planes)
                plane = inverse(plane);
        }
    }
    regs_.put(TARSA_PREDICTION + tarsa::prediction::planes[0], plane_format,
              normalised(planes[0]).data);
    regs_.put(TARSA_PREDICTION + tarsa::prediction::planes[1], plane_format,
              normalised(planes[1]).data);

    const auto& f = fundamental.data;
    // A pixel's line A x + B y + C = 0 is rewritten as y = slope · x + intercept. The rows yield
    // -A, -C and B, so slope is row 0 over row 2 and intercept row 1 over row 2. Dividing by f[5]
    // makes the last element 1 and needs it to be nonzero.
    const Matrix3 lines =
        1 / f[5] * Matrix3{-f[0], -f[1], -f[2], -f[6], -f[7], -f[8], f[3], f[4], f[5]};
    for (const std::uint32_t again : tarsa::prediction::lines)
        regs_.put(TARSA_PREDICTION + again, line_format, lines.data);
}

/// How far a match may lie from those of its neighbours.
void RegsUpdate::ProduceNeighbours() {
    const PCEDepthConfig& config = *config_;
    const auto bits = [](int value) { return static_cast<std::uint32_t>(value); };
    // Nine neighbours in rows of three, each with a word in every block. The settings have just
    // three values, picked by how far the neighbour is from the middle.
    for (std::uint32_t k = 0; k < 9; ++k) {
        const unsigned kind = k == 4 ? 0 : k % 2 != 0 ? 1 : 2; // middle, edge, corner
        // The low range limits are zero or negative in the configuration and are stored as
        // magnitudes. The 4-bit fields hold 15 at most.
        regs_.put({{0x000, {0, 8}, bits(-config.predNbrRange0Low[kind])},
                   {0x000, {8, 8}, bits(config.predNbrRange0High[kind])},
                   {0x000, {16, 4}, bits(-config.predNbrRange1Low[kind])},
                   {0x000, {20, 4}, bits(config.predNbrRange1High[kind])},
                   {0x000, {24, 4}, bits(-config.predNbrRange2Low[kind])},
                   {0x000, {28, 4}, bits(config.predNbrRange2High[kind])},
                   {0x024, {0, 4}, bits(-config.predExtra[0][kind])},
                   {0x024, {4, 4}, bits(-config.predExtra[1][kind])},
                   {0x04C, {0, 8}, bits(4 * config.predNbrGainA[kind])},
                   {0x04C, {8, 8}, bits(4 * config.predNbrGainB[kind])}},
                  TARSA_PREDICTION + 4 * k);
    }

    // Turns a multiple of the picture's size into the 8-pixel cell of the last pixel before it.
    // For a size of 552, once gives 551 / 8 = 68 and zero times gives -1.
    const auto cell = [](int times, std::uint32_t size) {
        return fixed(std::floor((times * double(size) - 1) / 8));
    };
    // The configuration lists left, right, top, bottom, but the register takes left, top, right,
    // bottom.
    const auto& [left, right, top, bottom] = config.predRegion;
    const auto& [width, height] = std::array{camsA_[0].width, camsA_[0].height};
    for (const std::uint32_t region : {0x0A048, 0x0A070})
        regs_.put({{0, {0, 8}, cell(left, width)},
                   {0, {8, 8}, cell(top, height)},
                   {0, {16, 8}, cell(right, width)},
                   {0, {24, 8}, cell(bottom, height)}},
                  region);
    regs_.put({{0x0A074, {0, 8}, fixed(-16 * config.predLimitLow)},
               {0x0A074, {8, 8}, fixed(16 * config.predLimitHigh)}});
}

void RegsUpdate::ProducePredictionLenses() {
    const CamParams &primary = camsA_[0], &secondary = camsA_[1];
    // Swapping changes the pixel size alone; the lens and the centre remain those of the secondary
    // camera.
    const CamParams& pixels = config_->swapCameras ? primary : secondary;
    // Unsigned on purpose: subtracting wraps round, so a shift of -48 adds 48 to the centre and
    // the low bits come out right.
    const std::uint32_t shiftX = static_cast<std::uint32_t>(shift_.shiftX);
    const std::uint32_t shiftY = static_cast<std::uint32_t>(shift_.shiftY);
    constexpr RadialTable form = {
        .entries = 64, .coarseBits = 14, .fineBits = 1, .segmentBits = 1, .fractionBits = 11};
    const struct {
        const CamParams& camera;
        double pixelSize;
        Lens direction;
        std::uint32_t table, scale, centre, x, y;
    } lenses[] = {
        {primary, primary.pixelSize, Lens::undistort, tarsa::prediction::primary.table,
         tarsa::prediction::primary.scale, tarsa::prediction::primary.centre, fixed(primary.cx()),
         fixed(primary.cy())},
        {secondary, pixels.pixelSize, Lens::undistort, tarsa::prediction::secondary.table,
         tarsa::prediction::secondary.scale, tarsa::prediction::secondary.centre,
         fixed(secondary.cx()) - shiftX, fixed(secondary.cy()) - shiftY},
        {secondary, pixels.pixelSize, Lens::distort, tarsa::prediction::bent.table,
         tarsa::prediction::bent.scale, tarsa::prediction::bent.centre,
         fixed(secondary.cx()) - shiftX, fixed(secondary.cy()) - shiftY},
    };
    // Each lens gets a table, its scale in both halves of a word, and three words in a row:
    // centre, upper limits and lower limits. The limits are a flat 2000 pixels either way, which
    // fits a signed 13-bit number.
    for (const auto& lens : lenses) {
        std::array<double, form.entries> table;
        const std::uint32_t scale = arch::saturate<std::uint32_t>(RegsUpdate_buildLUTForDUC1100(
            form, lens.camera, lens.pixelSize, lens.direction, table));
        for (std::uint32_t i = 0; i < form.entries; ++i)
            regs_.put({TARSA_PREDICTION + lens.table + 4 * i, {0, 16}, fixed(table[i], 15)});
        put_pair(regs_, TARSA_PREDICTION + lens.scale, 15, scale, scale);
        const std::uint32_t centre = TARSA_PREDICTION + lens.centre;
        put_pair(regs_, centre, 12, lens.x, lens.y);
        put_pair(regs_, centre + 4, 13, fixed(2000), fixed(2000));
        put_pair(regs_, centre + 8, 13, fixed(-2000), fixed(-2000));
    }
}

void RegsUpdate::ProduceGmsConfig() {
    const PCEDepthConfig& config = *config_;
    // A copy, because one preset replaces the windows without changing the configuration.
    std::array<std::uint16_t, 8> windows = config.gmsWindow;
    if (config.depthPreset == 13) {
        // Half the size less 5, so 640 gives 315. Sizes under 10 would go negative and saturate to
        // 0.
        const auto end = [](std::uint32_t size) {
            return arch::saturate<std::uint16_t>(size / 2.0 - 5);
        };
        const std::uint16_t width = end(camsA_[0].width), height = end(camsA_[0].height);
        windows = {5, width, 5, height, 5, width, 5, height};
    }
    regs_.put({{0x000, {0, 6}, 63},
               {0x000, {8, 5}, config.gmsParamA},
               {0x000, {16, 5}, config.gmsParamB},
               {0x000, {24, 3}, 4},
               {0x004, {0, 14}, 1},
               {0x008, {0, 11}, config.gmsEnable & 0x3FFu},
               {0x00C, {5, 2}, 2},
               {0x01C, {0, 10}, 1}},
              TARSA_GMS);
    // Each pair of entries is a window's start and end along one axis, start in the low half.
    for (std::uint32_t i = 0; i < 4; ++i)
        put_pair(regs_, TARSA_GMS + tarsa::points::window_x + 4 * i, 16, windows[2 * i],
                 windows[2 * i + 1]);
}
