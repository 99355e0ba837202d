#pragma once
// What the core takes from a frame: how its windows, tiles and blur objects are laid out, and how
// sharp each of them is. Counts are limited here, once; all other parts rely on that.

#include "camera/drivers/Algorithm/3A/common/Services.h"
#include "camera/drivers/Algorithm/3A/common/StatsView.h"
#include "camera/drivers/Algorithm/3A/focus/basics.h"

struct sCIspMetaDataSharedAF;

namespace aaa::focus {

using Weights = PerPlace<u8>;

/// The window that the statistics have laid on a face.
struct RoiWindow {
    u16 x = 0, y = 0, width = 0, height = 0, index = 0;

    explicit operator bool() const { return width != 0 || height != 0; }
    bool operator==(const RoiWindow&) const = default;
};

struct BlurObject {
    PerMeasure<PerPlace<double>> tiles;
    PerMeasure<double> average;
};

/// Where blur results show a tap, in pixels of their level. Without one it is empty.
struct TapRegion {
    double left = 0, top = 0, right = 0, bottom = 0;

    /// Whether its tiles show other things than before. A zoom or a subject moves it a little.
    bool IsElsewhere(const TapRegion& before) const {
        constexpr double tiles = 4; // each way
        const auto moved = [](double from, double to, double oldFrom, double oldTo) {
            return std::abs(from + to - oldFrom - oldTo) / 2 > (to - from) / tiles;
        };
        return right > left && (moved(left, right, before.left, before.right) ||
                                moved(top, bottom, before.top, before.bottom));
    }
};

/// All that the filter bank and the blur measurement find at one lens position. Windows count by
/// their rank among those in use.
struct Detail {
    static constexpr std::size_t counters = 4;

    PerFilter<PerPlace<u64>> windows;
    std::array<PerPlace<u32>, counters> windowCounters;
    std::array<PerFilter<PerPlace<u64>>, tile_grids> tiles;
    std::array<BlurObject, BLURM_OBJECTS> blur;
};

/// Brightness and noise of each window. Windows count by their number.
struct WindowLight {
    std::array<PerPlace<float>, 5> means;        ///< Gr, R, B, Gb and luma
    std::array<PerPlace<float>, 6> noiseWeights; ///< green, red and blue, with either green
    std::array<PerPlace<float>, 6> countPercent; ///< of the pixels that didn't clip
    PerPlace<u32> normalise;                     ///< the scores are divided by the brightness
};

/// Who wants the scores, and how they are weighed.
struct Scoring {
    const Weights& weights;
    s32 slaveWindowID;
    sCIspMetaDataSharedAF* host;
    sCIspMetaDataSharedCBAFDebug* debug;
};

/// What the windows came to that were weighed, for the log.
struct WeightedSum {
    u64 sum = 0;
    u32 weights = 0;
};

class Frame {
  public:
    void TakeStats(const StatsView& view);
    void TakeBlur(const sBlurMOutput& output);

    // Three ways to score the windows.
    /// By the 3 x 3 filters. With a face, only its window counts.
    void ScorePlain(const Scoring& scoring);
    /// The same for all windows and in finer units; pixels that clip can be left out.
    void ScoreLegacy(const Scoring& scoring);
    /// By each filter of the bank; the first band-pass filter gives the main score.
    void ScoreBank(const Scoring& scoring);

    /// Under a flash's light, brightness changes during a scan. Windows that clip are then scored
    /// by their contrast, and which those are is settled at the scan's first step.
    enum class Normalise { never, decide, keep };
    /// Before ScoreBank().
    void MeasureLight(Normalise normalise);
    /// The luma with the least noise, if any window tells.
    std::optional<BayerToLuma> BestLumaWeights() const;

    void GetObjAFTileScore(std::size_t grid);
    void GetObjBlurMTileScore(std::size_t object);

    /// Whether a face's grid exists, and its window is large enough for tiles to say more than it.
    bool FaceHasTiles() const { return faceHasTiles_; }
    /// A face before a tap before the middle of the frame.
    u16 BlurObjectToFollow() const;

    // --- the layout; the records themselves are only valid during the frame ---
    StatsView stats;
    const sBlurMOutput* blurOutput = nullptr;
    PerPlace<sStatSize> windowSize = {};
    u16 tallestWindow = 0;
    RoiWindow roi;
    u16 excludedWindowIndex = FE_STATS_NO_WINDOW; ///< it is scored, but not weighed
    bool hasExcludedWindow = false;
    struct Object {
        bool enabled = false;
        u8 tiles = 0;
    };
    std::array<Object, tile_grids> grids;
    std::array<Object, BLURM_OBJECTS> blurObjects;
    TapRegion blurTap;
    u16 blurLensPosition = no_position;

    // --- the scores ---
    std::size_t numValidWindows = 0;
    PerPlace<bool> windowUsed = {};
    PerPlace<u64> windowScores = {}; ///< by rank
    Scores weighted, excludedAverage, slaveAverage, roiAverage;
    WeightedSum weightedSum;
    u64 excludedWindowScore = 0;
    Detail detail = {};
    WindowLight light = {};

  private:
    template <typename Score>
    void ScoreWindows(const Scoring& scoring, bool bank, Score score);
    const _AF_Stat_Elem_Esko& Window(std::size_t window) const;
    bool CountsValidPixels(std::size_t window) const;

    bool faceHasTiles_ = false;
    bool blurHasFace_ = false, blurHasTap_ = false;
};

} // namespace aaa::focus
