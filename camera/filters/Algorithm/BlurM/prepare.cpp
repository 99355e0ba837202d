// Where to measure: the objects of a frame in each level of its pyramid, and their tiles.

#include "arch/saturate.h"
#include "camera/filters/Algorithm/BlurM/BlurM.h"
#include "camera/filters/Algorithm/BlurM/print.h"
#include "camera/records/channels.h"
#include "pellum/check.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

namespace BlurM {

namespace {

// --- tiles ---------------------------------------------------------------------------------------

double tile_size(double subWindow) {
    const std::uint32_t pixels = arch::saturate<std::uint16_t>(subWindow);
    return std::min<double>(std::bit_ceil(pixels), largest_tile);
}

/// One direction of a region.
struct Extent {
    double levelSize, start, end, maxTiles, subWindow;

    void Even() { subWindow -= std::fmod(subWindow, 2); }
    /// Each tile has its sub-window in the middle, unless it would leave the picture. Answers how
    /// many there are.
    int Place(double tile, double* starts) const {
        const double around = (tile - subWindow) / 2;
        int count = 0;
        for (double at = std::trunc(start - around); at <= end + around && count < maxTiles;
             at = std::trunc(at + subWindow))
            starts[count++] = std::clamp(at, 0.0, std::max(levelSize - tile, 0.0));
        return count;
    }
};

void print_super_size(const char* axis, double tile, int count, const double* starts) {
    const double all = count != 0 ? starts[count - 1] + tile - starts[0] + 1 : 0;
    CLogger::Print("BlurM: AFTile_super%sAdjust = %f\n", axis, all);
}

void print_starts(char axis, int count, const double* starts) {
    CLogger::Print("BlurM: AFTile_TileNum%c = %d\n", axis, count);
    CLogger::Print("BlurM: AFTile_TileStart%c = [\n", axis);
    for (const double start : std::span(starts, static_cast<std::size_t>(count)))
        CLogger::Print("BlurM: %.2f\n", start);
    CLogger::Print("BlurM: \n ");
    CLogger::Print("BlurM: ];\n");
}

// --- regions -------------------------------------------------------------------------------------

constexpr sBlurMLevel::PerObject sBlurMLevel::*geometry[] = {
    &sBlurMLevel::x0,          &sBlurMLevel::y0,          &sBlurMLevel::x1,
    &sBlurMLevel::y1,          &sBlurMLevel::width,       &sBlurMLevel::height,
    &sBlurMLevel::subWinWidth, &sBlurMLevel::subWinHeight};

constexpr double tiles_across[] = {5, 1, 4, 0}, tiles_down[] = {3, 1, 4, 0};

void set_middle(sBlurMLevel& level, const Input& input) {
    const double width = input.width, height = input.height;
    level.x0[BLURM_DEFAULT] = float(width) * 0.45f * 0.5f;
    level.y0[BLURM_DEFAULT] = float(height) * 0.56f * 0.5f;
    level.x1[BLURM_DEFAULT] = width * 0.55 + level.x0[BLURM_DEFAULT];
    level.y1[BLURM_DEFAULT] = height * 0.44 + level.y0[BLURM_DEFAULT];
}

/// From the first window's beginning to the last one's end.
void set_windows(sBlurMLevel& level, std::size_t object, const Record& context, const Input& input,
                 std::size_t last) {
    const auto part = [](std::uint32_t size, std::uint32_t thousandths) {
        return size * thousandths / 1000;
    };
    level.x0[object] = part(input.width, context.winX[0]);
    level.y0[object] = part(input.height, context.winY[0]);
    level.x1[object] = part(input.width, context.winX[last] + context.winW[last]);
    level.y1[object] = part(input.height, context.winY[last] + context.winH[last]);
}

/// Whether the tiles are large enough to be measured, and lie in the picture.
bool is_measurable(const sBlurMLevel& level, std::size_t object, const Input& input) {
    constexpr double smallest = 4;
    const auto fits = [&](double end, double subWindow, double size) {
        return subWindow >= smallest && tile_size(subWindow) <= size && end <= size;
    };
    return fits(level.x1[object], level.subWinWidth[object], input.width) &&
           fits(level.y1[object], level.subWinHeight[object], input.height);
}

/// False: there is no such object in this level.
bool set_region(sBlurMLevel& level, std::size_t object, const Record& context, const Input& input) {
    constexpr double largest_face = 65'536;
    if (object == BLURM_DEFAULT)
        set_middle(level, input);
    else if (object == BLURM_FD && context.isFD != 0)
        set_windows(level, object, context, input, 0);
    else if (object == BLURM_TTF && context.isTTF != 0)
        set_windows(level, object, context, input, window_tot - 1);
    else
        return false;
    const double width = level.x1[object] - level.x0[object];
    const double height = level.y1[object] - level.y0[object];
    level.width[object] = width;
    level.height[object] = height;
    level.subWinWidth[object] = width / tiles_across[object];
    level.subWinHeight[object] = height / tiles_down[object];
    for (const auto member : geometry)
        (level.*member)[object] = std::round(float((level.*member)[object]));
    return (object != BLURM_FD || width * height <= largest_face) &&
           is_measurable(level, object, input);
}

// --- thresholds ----------------------------------------------------------------------------------

/// How much contrast an edge has, by the light. Noise hides less of it in windows, which are looked
/// at for themselves.
struct Law {
    float intercept, slope;
    std::uint16_t dark;
    float inTheDark, inWindows;
    float least, otherwise; ///< what stands for thresholds below the least
};
constexpr Law laws[] = {{5.3261962f, 1.052176f, 6, 0.4f, 0.5f, 4, 4},
                        {-1.9355838f, 0.95736754f, 31, 0.15f, 0.2f, 1, 0.4f}};

const Law& law_of(const Record& context) { return laws[context.channel == TELE_CAM_CH]; }

float threshold(const Record& context, const sBlurMLevel& level, std::size_t object) {
    constexpr float most = 30;
    float blurTh = context.frame.luxIntercept + context.frame.luxSlope * context.lux;
    const double all = level.width[BLURM_DEFAULT] * level.height[BLURM_DEFAULT];
    const double area = level.subWinWidth[object] * level.subWinHeight[object];
    if (area < all) blurTh *= float(area / all);
    blurTh = std::min(blurTh, most);

    if (context.channel >= std::size(laws)) return blurTh;
    const Law& law = law_of(context);
    const bool in_window = object == BLURM_FD || object == BLURM_TTF;
    if (context.lux < law.dark) return law.inTheDark;
    if (in_window) return law.inWindows;
    return blurTh < law.least ? law.otherwise : blurTh;
}

void print_object(const Record& context, std::size_t n, std::size_t k) {
    const sBlurMLevel& level = context.frame.levels[n];
    const Input& input = context.inputs[n];
    CLogger::Print("BlurM: CH%d #%08d PyrLvl[%zu]UseLvl[%d]:%dx%d "
                   "[%.2f %.2f %.2f %.2f %.2f %.2f %.2f %.2f] - %s:%.2fx%.2f\n",
                   context.channel, context.frameNumber, n, context.frame.useLvl, input.width,
                   input.height, level.x0[k], level.y0[k], level.x1[k], level.y1[k], level.width[k],
                   level.height[k], level.subWinWidth[k], level.subWinHeight[k], object_names[k],
                   level.tileWidth[k], level.tileHeight[k]);
    CLogger::Print("BlurM: blurTh = %f (lux = %d)\n", level.blurTh[k], context.lux);
    const auto& starts = level.starts[k];
    print_starts('X', level.tileNumX[k], starts.tileStartX);
    print_starts('Y', level.tileNumY[k], starts.tileStartY);
    CLogger::Print("BlurM: AFTile = [\n");
    for (int j = 0; j < level.tileNumY[k]; ++j)
        for (int i = 0; i < level.tileNumX[k]; ++i)
            CLogger::Print("BlurM: [%.2f, %.2f, %.2f, %.2f];\n", starts.tileStartX[i],
                           starts.tileStartY[j], level.tileWidth[k], level.tileHeight[k]);
    CLogger::Print("BlurM: ];\n");
}

void prepare_level(Record& context, std::size_t n) {
    sBlurMLevel& level = context.frame.levels[n];
    const Input& input = context.inputs[n];
    std::ranges::copy(tiles_across, level.maxTilesX);
    std::ranges::copy(tiles_down, level.maxTilesY);
    for (std::size_t k = 0; k < BLURM_OBJECTS; ++k) {
        level.enable[k] = set_region(level, k, context, input);
        if (level.enable[k] != 0)
            createROI(input.width, input.height, level.x0[k], level.y0[k], level.width[k],
                      level.height[k], level.x1[k], level.y1[k], level.maxTilesX[k],
                      level.maxTilesY[k], &level.subWinWidth[k], &level.subWinHeight[k],
                      &level.tileNumX[k], &level.tileNumY[k], &level.tileWidth[k],
                      &level.tileHeight[k], level.starts[k].tileStartX, level.starts[k].tileStartY,
                      context.logFlags);
        else
            for (const auto member : geometry)
                (level.*member)[k] = 0;
        level.blurTh[k] = threshold(context, level, k);
        if ((context.logFlags & 1) != 0 && level.enable[k] != 0) print_object(context, n, k);
    }
}

/// The coarsest level that still shows enough.
std::uint8_t choose_level(const Record& context) {
    constexpr float usual = 562'900, enough = 0.3f;
    const auto shows_enough = [&](std::size_t n) {
        return float(context.inputs[n].width * context.inputs[n].height) / usual >= enough;
    };
    if (!shows_enough(0) || !shows_enough(1)) return 0;
    return shows_enough(2) ? 2 : 1;
}

} // namespace

void createROI(double levelWidth, double levelHeight, double x0, double y0, double, double,
               double x1, double y1, double maxTilesX, double maxTilesY, double* subWinWidth,
               double* subWinHeight, int* tileNumX, int* tileNumY, double* tileWidth,
               double* tileHeight, double* tileStartX, double* tileStartY, unsigned char log) {
    Extent x = {levelWidth, x0, x1, maxTilesX, *subWinWidth};
    Extent y = {levelHeight, y0, y1, maxTilesY, *subWinHeight};
    x.Even();
    y.Even();
    *subWinWidth = x.subWindow;
    *subWinHeight = y.subWindow;
    *tileWidth = tile_size(*subWinWidth);
    *tileHeight = tile_size(*subWinHeight);
    *tileNumX = x.Place(*tileWidth, tileStartX);
    *tileNumY = y.Place(*tileHeight, tileStartY);
    if ((log & 1) == 0) return;
    CLogger::Print("BlurM: AFTile_subWinWidth = %f\n", *subWinWidth);
    CLogger::Print("BlurM: AFTile_subWinHeight = %f\n", *subWinHeight);
    CLogger::Print("BlurM: AFTile_subWinWidthNearestPow2 = %f\n", *tileWidth);
    CLogger::Print("BlurM: AFTile_subWinHeightNearestPow2 = %f\n", *tileHeight);
    CLogger::Print("BlurM: AFTile_superWidthPow2Adjust = %f\n", (*tileWidth - *subWinWidth) / 2);
    CLogger::Print("BlurM: AFTile_superHeightPow2Adjust = %f\n", (*tileHeight - *subWinHeight) / 2);
    print_super_size("Width", *tileWidth, *tileNumX, tileStartX);
    print_super_size("Height", *tileHeight, *tileNumY, tileStartY);
}

void Prepare(Record* pContext) {
    PELLUM_CHECK(ASSERT, pContext != 0);
    Record& context = *pContext;
    sBlurMFrame& frame = context.frame;
    frame.channel = context.channel;
    frame.frameNumber = context.frameNumber;
    frame.lensPosition = context.lensPosition;
    frame.lensMoving = context.lensMoving;
    frame.lux = context.lux;
    frame.isDEFAULT = context.isDEFAULT;
    frame.isFD = context.isFD;
    frame.isTTF = context.isTTF;

    frame.useLvl = choose_level(context);
    frame.luxSlope = law_of(context).slope;
    frame.luxIntercept = law_of(context).intercept;
    for (std::size_t n = 0; n < BLURM_LEVELS; ++n)
        prepare_level(context, n);
    context.version = context_version;
    context.unused = 1;
    context.status = not_measured;
}

} // namespace BlurM
