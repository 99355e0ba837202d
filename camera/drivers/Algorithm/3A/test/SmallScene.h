#pragma once
// A scene of 16 x 16 flat patches, and a camera that looks at it. Statistics are worked out in
// closed form, so a frame costs little on either processor. It links no test framework.
//
//     scene.lux = 4000;
//     scene.Shoot();                    // the next frame: scene.meta, scene.Stats()
//     scene.Request(result);            // shows three frames later
//
// Shoot() fills the tiles, the windows of exposure, the luma histogram, the row sums and the
// thumbnail, for all pixel filters alike. What only one core reads, that core's tests add
// afterwards, through Header() and At().

#include "camera/drivers/Algorithm/3A/common/Services.h"
#include "camera/drivers/Algorithm/3A/common/tile_coverage.h"
#include "camera/records/metadata.h"
#include "chip/devices/scene/colour.h"

#include <vector>

namespace aaa::test {

class SmallScene : public Services {
  public:
    // --- the camera ---
    static constexpr u32 pixel_clock = 792'000'000, line_length = 4128;
    static constexpr u32 frame_lines = 6395; ///< at 30 frames a second
    static constexpr u32 width = 4032, height = 3024;
    /// The statistics see half as many pixels each way, and count quads of those.
    static constexpr u32 stats_width = width / 2, stats_height = height / 2;
    static constexpr u32 tile_quads =
        (stats_width / 2 / grid_side) * (stats_height / 2 / grid_side);
    static constexpr u32 thumbnail_width = 32, thumbnail_height = 24;
    static constexpr u32 thumbnail_stride = 4; ///< words of a sample; the last is its luma
    static constexpr u32 request_delay = 3;    ///< frames

    /// The exposure starts as 10 ms at gain 1. `focus_tiles` makes room for so many dense tiles.
    explicit SmallScene(u32 focus_tiles = 0);

    // --- the world; change it between frames ---
    float lux = 3021;  ///< at which 10 ms at gain 1 meter 200
    double kelvin = 0; ///< 0: red, green and blue are equal
    float mains_hz = 0;
    float flicker_depth = 0.5f; ///< of the light's swing, where there are mains
    float flash_lux = 0;        ///< lasts as long as the exposure, or `flash_ticks`
    u32 flash_ticks = ~0u;
    chip::Rgb surface[grid_side][grid_side]; ///< as the sensor sees it; the grey card is 1
    float flash_reach[grid_side][grid_side]; ///< the share of `flash_lux` that a patch gets

    /// Gives a block of patches another surface.
    void Paint(int left, int top, int columns, int rows, chip::Rgb colour);

    // --- frames ---
    /// That of the last frame; the next starts as a copy.
    sMetaData meta = {};

    void Shoot();
    /// The same frame again, with what has changed in the world and in `meta`.
    void Retake();
    /// Takes what the flags say is new, and the counter. Several requests after one frame show in
    /// frames that follow each other.
    void Request(const sAEMetaData& result);

    StatsView Stats() const { return {&Header(), record_.size() * sizeof(u32)}; }
    const StatsView::Header& Header() const {
        return *reinterpret_cast<const StatsView::Header*>(record_.data());
    }
    StatsView::Header& Header() { return *reinterpret_cast<StatsView::Header*>(record_.data()); }
    template <typename T>
    T* At(u32 offset) {
        return Header().At<T>(offset);
    }
    /// A patch in the last frame, from 0 to 255, where it clips.
    chip::Rgb Level(int row, int column) const { return level_[row][column]; }
    /// A face that covers a block of patches.
    static sCIspFDProcFaceDescr Face(int left, int top, int columns, int rows);

    // --- the services ---
    u32 board_id = 194, channels_in_sync = 0;
    bool slow_sync = true;
    std::optional<BayerToLuma> luma_weights = BayerToLuma{4096, 8192, 4096};
    std::optional<_sVector3d> down;
    std::optional<BodyRegion> person;
    std::optional<StageConfidence> stage;

    u64 time_code() const override { return meta.timestamp; }
    u32 board() const override { return board_id; }
    u32 sync_mask() const override { return channels_in_sync; }
    std::optional<BayerToLuma> bayer_to_luma(u32) const override { return luma_weights; }
    void set_bayer_to_luma(u32, BayerToLuma weights) override { luma_weights = weights; }
    bool slow_sync_supported(const sMetaData&) const override { return slow_sync; }
    std::optional<_sVector3d> gravity() const override { return down; }
    std::optional<BodyRegion> body(u8) const override { return person; }
    std::optional<StageConfidence> stage_confidence(u8) override { return stage; }
    sRectSize output_size(u8, eProcWindowSize, u32) const override { return {width, height}; }
    sBTRect crop(u8, eProcWindowCrop, u32) const override { return {0, 0, width, height}; }

  private:
    struct Pending {
        u32 frame;
        sAEMetaData result;
    };

    void LayOut(u32 focus_tiles);
    void StartFrame();
    void Apply(const sAEMetaData& result);
    float Flicker(double line) const;
    void ExposePatches();
    void FillTilesAndWindows();
    void FillHistogram();
    void FillRowSums();
    void FillThumbnail();

    std::vector<u32> record_;
    std::vector<Pending> pending_;
    chip::Rgb level_[grid_side][grid_side];
    u32 frames_ = 0;
    u64 frame_end_ = 0; ///< in periods of the pixel clock
};

} // namespace aaa::test
