// The measurement of a frame's tiles.

#include "camera/filters/Algorithm/BlurM/BlurM.h"
#include "camera/filters/Algorithm/BlurM/print.h"
#include "pellum/check.h"

#include <cstring>
#include <iterator>

namespace BlurM {

namespace {

/// The mean of what is above 0, in steps of the image's.
float sharpness(const short* x, int count, unsigned char log) {
    int sum = 0, positive = 0;
    for (int i = 0; i < count; ++i) {
        sum += x[i] > 0 ? x[i] : 0;
        positive += x[i] > 0;
    }
    const float mean = positive != 0 ? float(sum) * 0.0625f / float(positive) : 0;
    if ((log & 1) != 0) CLogger::Print("BlurM: sharpness = %f\n", mean);
    return mean;
}

class Tile {
  public:
    Tile(Scratch& scratch, int width, int height, unsigned char log)
        : scratch_(scratch), width_(width), height_(height), log_(log) {}

    void Take(const unsigned char* from, std::size_t stride);
    void Measure(float blurTh, std::size_t object, sBlurMTileScores& scores);
    void Print(std::size_t object, int row, int column) const;

  private:
    bool IsVerbose() const { return (log_ & 1) != 0; }
    /// Takes from an edge map what noise makes of it. `detail` is the diagonal band, which has more
    /// noise than edges.
    void Clean(int level, const short* detail, const short* emap, int width, int height,
               short* clean);

    Scratch& scratch_;
    const int width_, height_;
    const unsigned char log_;
};

void Tile::Take(const unsigned char* from, std::size_t stride) {
    const auto width = static_cast<std::size_t>(width_), height = static_cast<std::size_t>(height_);
    for (std::size_t row = 0; row < height; ++row)
        std::memcpy(scratch_.image + row * width, from + row * stride, width);
    for (std::size_t i = 0; i < width * height; ++i)
        scratch_.tile[i] = static_cast<short>(scratch_.image[i] * 16);
}

void Tile::Print(std::size_t object, int row, int column) const {
    const int k = static_cast<int>(object);
    CLogger::Print("BlurM: PYRYU8[%dx%df][OBJ=%d][Y=%d][X=%d]=[\n", width_, height_, k, row,
                   column);
    printPyrRoiU8(scratch_.image, 0, 0, width_, height_, width_);
    CLogger::Print("BlurM: ];\n");
    CLogger::Print("BlurM: ROIS16[%dx%df][OBJ=%d][Y=%d][X=%d]=[\n", width_, height_, k, row,
                   column);
    print2dRoiDBL(scratch_.tile, 0, 0, width_, height_, width_);
    CLogger::Print("BlurM: ];\n");
}

void Tile::Clean(int level, const short* detail, const short* emap, int width, int height,
                 short* clean) {
    constexpr short noise_factor = 1;
    const int count = width * height;
    const short mean = calcMean(detail, count, log_);
    short madMean, sigma, threshold;
    calcNoiseMAD_Mean(detail, width, height, &mean, &madMean, &sigma, scratch_.deviations, log_);
    const short emapMean = calcMean(emap, count, log_);
    if (IsVerbose()) {
        CLogger::Print("BlurM: d%d_median = %d\n", level, mean);
        CLogger::Print("BlurM: height_d%d = %d\n", level, height);
        CLogger::Print("BlurM: width_d%d = %d\n", level, width);
        CLogger::Print("BlurM: d%d = [\n", level);
        print2dRoiDBL(detail, 0, 0, width, height, width);
        CLogger::Print("BlurM: ];\n");
        CLogger::Print("BlurM: d%d_mad_median = %d\n", level, madMean);
        CLogger::Print("BlurM: d%d_mad_sigma = %d\n", level, sigma);
        CLogger::Print("BlurM: emap%d_median = %d\n", level, emapMean);
    }
    calcNoiseFilter(emap, width, height, &emapMean, &noise_factor, &threshold, &sigma, clean, log_);
}

void Tile::Measure(float blurTh, std::size_t object, sBlurMTileScores& scores) {
    constexpr int pair = 2;
    Scratch& s = scratch_;
    const int halfWidth = width_ / 2, halfHeight = height_ / 2;
    const int quarterWidth = width_ / 4, quarterHeight = height_ / 4;
    const bool wide = static_cast<std::size_t>(halfWidth * height_) > Scratch::half;
    const auto print_band = [&](int level, const short* a, int width, int height) {
        if (!IsVerbose()) return;
        CLogger::Print("BlurM: height_l%d = %d\n", level, height);
        CLogger::Print("BlurM: width_l%d = %d\n", level, width);
        CLogger::Print("BlurM: a%d = [\n", level);
        print2dRoiDBL(a, 0, 0, width, height, width);
        CLogger::Print("BlurM: ];\n");
    };

    hlwt2(s.tile, width_, height_, s.a1, s.hd1, s.vd1, s.d1, wide ? s.wideL : s.L,
          wide ? s.wideH : s.H, log_);
    print_band(1, s.a1, halfWidth, halfHeight);
    calcEmap(s.hd1, s.vd1, s.d1, halfWidth, halfHeight, s.emap1, log_);
    Clean(1, s.d1, s.emap1, halfWidth, halfHeight, s.clean1);
    calcEmax(s.clean1, halfWidth, halfHeight, &pair, s.emax1, quarterWidth, s.window, log_);
    const int count = quarterWidth * quarterHeight;
    scores.sharpnessL1[object] = sharpness(s.emax1, count, log_);

    hlwt2(s.a1, halfWidth, halfHeight, s.a2, s.hd2, s.vd2, s.d2, s.L, s.H, log_);
    print_band(2, s.a2, quarterWidth, quarterHeight);
    calcEmap(s.hd2, s.vd2, s.d2, quarterWidth, quarterHeight, s.emap2, log_);
    Clean(2, s.d2, s.emap2, quarterWidth, quarterHeight, s.clean2);
    scores.sharpnessL2[object] = sharpness(s.clean2, count, log_);

    detectBlur(s.emax1, s.clean2, quarterWidth, quarterHeight, &blurTh, &scores.blurConf[object],
               &scores.blurExtent[object], log_);
}

void measure_object(Record& context, Scratch& scratch, std::size_t object,
                    const unsigned char* plane) {
    const sBlurMLevel& level = context.frame.levels[context.frame.useLvl];
    const std::size_t stride = context.inputs[context.frame.useLvl].stride;
    Tile tile(scratch, static_cast<int>(level.tileWidth[object]),
              static_cast<int>(level.tileHeight[object]), context.logFlags);
    std::size_t t = 0;
    for (int j = 0; j < level.tileNumY[object]; ++j)
        for (int i = 0; i < level.tileNumX[object]; ++i) {
            const auto x = static_cast<std::size_t>(level.starts[object].tileStartX[i]);
            const auto y = static_cast<std::size_t>(level.starts[object].tileStartY[j]);
            PELLUM_CHECK(ASSERT, t < BLURM_TILES);
            tile.Take(plane + stride * y + x, stride);
            if ((context.logFlags & 1) != 0) tile.Print(object, j, i);
            tile.Measure(level.blurTh[object], object, context.tiles[t++]);
        }
}

void print_inputs(const Record& context, const unsigned char** inputs) {
    CLogger::Print("BlurM: #%08d (%4d x %4d) inputCount = %d\n", context.frameNumber,
                   context.frameWidth, context.frameHeight, context.inputCount);
    for (std::size_t i = 0; i < std::size(context.inputs); ++i) {
        const Input& input = context.inputs[i];
        CLogger::Print("BlurM: input[%zu] = %p (level = %d) %d x %d, stride = %d, size = %d\n", i,
                       static_cast<const void*>(inputs[i]), input.level, input.width, input.height,
                       input.stride, input.size);
        if (inputs[i] != nullptr && input.size != 0) print_input(inputs[i], input);
    }
}

void print_scores(const Record& context, std::size_t object) {
    constexpr struct {
        const char* name;
        float (sBlurMTileScores::*scores)[BLURM_OBJECTS];
    } rows[] = {{"sharpnessL1", &sBlurMTileScores::sharpnessL1},
                {"sharpnessL2", &sBlurMTileScores::sharpnessL2},
                {"blurConf", &sBlurMTileScores::blurConf},
                {"blurExtent", &sBlurMTileScores::blurExtent}};
    CLogger::Print("BlurM: Output[OBJ=%s]:\n", object_names[object]);
    for (const auto& row : rows) {
        CLogger::Print("BlurM: %s = [\n", row.name);
        for (std::size_t t = 0; t < BLURM_TILES; ++t)
            CLogger::Print("BlurM: [%2zu %010.6f];\n", t, (context.tiles[t].*row.scores)[object]);
        CLogger::Print("BlurM: ];\n");
    }
}

} // namespace

void Process(Record* pContext, Scratch& scratch, const unsigned char** inputs) {
    PELLUM_CHECK(ASSERT, pContext != 0);
    Record& context = *pContext;
    const bool verbose = (context.logFlags & 1) != 0;
    if (context.version != context_version) {
        context.status = wrong_version;
        if (verbose)
            CLogger::Print("BlurM: incompatible context version (expected %d, got %d)\n",
                           context_version, context.version);
        return;
    }
    if (verbose) print_inputs(context, inputs);
    std::memset(context.tiles, 0, sizeof(context.tiles));
    std::memcpy(context.measuredFrame, &context.frame, sizeof(context.measuredFrame));

    const std::size_t used = context.frame.useLvl;
    PELLUM_CHECK(ASSERT, used < BLURM_LEVELS);
    const std::uint32_t* const enable = context.frame.levels[used].enable;
    for (std::size_t k = 0; k < BLURM_OBJECTS; ++k)
        if (enable[k] != 0) measure_object(context, scratch, k, inputs[used]);
    for (std::size_t k = 0; k < BLURM_OBJECTS; ++k)
        if (verbose && enable[k] != 0) print_scores(context, k);
    context.status = measured;
}

} // namespace BlurM
