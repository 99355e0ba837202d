/*
 * Simulates a camera frame by frame and writes the statistics record that exposure and white
 * balance code reads. Shoot() advances the clock, applies at most one pending request and then
 * renders; Retake() renders again at the same moment. Rendering first turns surface, light, flash
 * and gains into one level a patch, held in level_, and the tile, window, histogram, row sum and
 * thumbnail steps derive their numbers from that. Time is counted in pixel clock ticks, and
 * frame_end_ ties timestamps and flicker to the same clock.
 */
#include "camera/drivers/Algorithm/3A/test/SmallScene.h"

#include "arch/round_up.h"
#include "camera/records/exposure/result.h"

#include <numbers>

namespace aaa::test {

namespace {

/// The level of a grey card for a lux and a second. Exposure meters 3.5 times a grey level.
constexpr float level_per_lux_second = 200.25f / 3.5f / (3021 * 0.01f);
// Rounded down to a multiple of 128: 1000 lines would give 896.
constexpr u32 row_sum_lines = SmallScene::stats_height / 128 * 128;

// Green counts twice, as in a quad of one red, two green and one blue pixel. Channels capped at
// 255 keep the result within 255.
constexpr float luma_of(chip::Rgb level) { return (level.r + 2 * level.g + level.b) / 4; }

// Adds to what is there, so callers clear the element first. Every pixel filter gets the same
// sums, and dividing a sum by its count gives back the level.
void add_patch(_TILE_Stat_Elem& sums, chip::Rgb level) {
    const auto sum = [](float value) { return u32(value * SmallScene::tile_quads + 0.5f); };
    for (std::size_t filter = 0; filter < FE_NUM_PIXEL_FILTERS; ++filter) {
        sums.red[filter] += sum(level.r);
        sums.green[filter] += sum(level.g);
        sums.blue[filter] += sum(level.b);
        sums.count[filter] += SmallScene::tile_quads;
    }
}

} // namespace

SmallScene::SmallScene(u32 focus_tiles) {
    // The record has to be laid out before anything is rendered into it.
    LayOut(focus_tiles);
    Paint(0, 0, grid_side, grid_side, chip::grey(1));
    for (auto& row : flash_reach)
        std::ranges::fill(row, 1.0f);

    meta.valid = meta.masterCam = meta.masterCamPreview = 1;
    meta.sensorWidth = width;
    meta.sensorHeight = height;
    meta.rawImageSize = {width, height};
    // Lines times ticks a line, over ticks a second, in microseconds. The product is widened to 64
    // bits so it doesn't overflow.
    meta.readoutTime = u32(u64{height} * line_length * 1'000'000 / pixel_clock);
    meta.controlROI = {0, 0, 1000, 1000};
    meta.lsNormGain = meta.statGain = meta.lsGainForWBG = 1 << 13;
    meta.awb.colorCalGain[0] = meta.awb.colorCalGain[1] = 1 << 14;
    sAEMetaData& ae = meta.ae;
    // Exposure is in ticks, so this is 10 ms.
    ae.exposure = pixel_clock / 100;
    ae.vFrameSize = frame_lines;
    // In these gains and ratios 256 stands for one, so together they leave the level unchanged.
    ae.gainAnalog = ae.gainSensor = ae.gainDigi = ae.intermediateGain = 256;
    ae.gainFactor = ae.ev0Ratio = ae.hdrRatio = ae.exposureBias = 256;
}

void SmallScene::LayOut(u32 focus_tiles) {
    const auto aligned = [](u32 offset) { return arch::round_up(offset, 64); };
    constexpr u32 largest_misc = 65536;
    const sStatArea tiles = {
        StatsView::Header::firstAreaOffset, grid_side * grid_side * sizeof(_TILE_Stat_Elem), {}};
    const sStatArea misc = {tiles.end(), largest_misc, {}};
    const sStatArea thumbnail = {
        misc.end(), thumbnail_width * thumbnail_height * thumbnail_stride * 2, {}};
    const u32 focus_bytes = focus_tiles * sizeof(_AF_Tile_Stat_Elem);
    // The areas follow one another: tiles, misc, thumbnail, focus tiles. Offsets are in bytes but
    // the record holds u32 words, hence the division after rounding up to 64 bytes.
    record_.resize(aligned(thumbnail.end() + focus_bytes) / sizeof(u32));

    // Fetched after the resize, which may move the storage.
    StatsView::Header& head = Header();
    head.statBufferSizeTotal = u32(record_.size() * sizeof(u32));
    head.tiles = tiles;
    head.misc = misc;
    head.thumbnail = thumbnail;
    head.afTileOffset = thumbnail.end();
    head.afTileSize = focus_bytes;
    head.scaleX = head.scaleY = 1 << 16;
    head.decimationX = head.decimationY = 1;
    head.inputWidth = head.tileRegionWidth = stats_width;
    head.inputHeight = head.tileRegionHeight = stats_height;
    head.thumbnailSize = {stats_height, stats_width};
    head.numTilesX = head.numTilesY = grid_side;
    head.lrsEnable = head.colorHistEnable = head.histEnable = 1;
    head.lrsHeight = row_sum_lines;
    head.faceAFWindow = head.floatingAFWindow = FE_STATS_NO_WINDOW;
    head.aeWindowSize[0] = head.awbWindowSize[0] = {stats_height, stats_width};
    head.aeWindowEnable[0] = head.awbWindowEnable[0] = head.anyAEWindow = head.anyAWBWindow = 1;
}

// Coordinates are in patches, and the rectangle must lie inside the grid, as they index the
// surface directly.
void SmallScene::Paint(int left, int top, int columns, int rows, chip::Rgb colour) {
    for (int row = top; row < top + rows; ++row)
        std::fill_n(&surface[row][left], columns, colour);
}

sCIspFDProcFaceDescr SmallScene::Face(int left, int top, int columns, int rows) {
    constexpr int across = width / grid_side, down = height / grid_side;
    sCIspFDProcFaceDescr face = {};
    // Converts patches to sensor pixels, so a face covers exactly the patches that Paint fills for
    // the same arguments.
    face.rect = {left * across, top * down, u32(columns * across), u32(rows * down)};
    face.present = 1;
    return face;
}

void SmallScene::Request(const sAEMetaData& result) {
    // A request takes effect after the delay, and at least one frame after the one before it. With
    // a delay of d, two requests made in frame 10 land in frames 10 + d and 11 + d.
    const u32 earliest = meta.frameCount + request_delay;
    pending_.push_back(
        {pending_.empty() ? earliest : std::max(earliest, pending_.back().frame + 1), result});
}

void SmallScene::Apply(const sAEMetaData& result) {
    sAEMetaData& ae = meta.ae;
    // Exposure, gains and frame length change only when flagged; the fields further down are
    // copied with every result.
    const u16 flags = result.updateFlags;
    if (flags & AE_REQUEST_EXPOSURE) {
        ae.exposure = result.exposure;
        ae.sifrShutter = result.sifrShutter;
    }
    if (flags & AE_REQUEST_ANALOG_GAIN) ae.gainAnalog = result.gainAnalog;
    if (flags & AE_REQUEST_ISP_GAIN) ae.gainDigi = result.gainDigi;
    if (flags & AE_REQUEST_FRAME_LENGTH) ae.vFrameSize = result.vFrameSize;
    ae.counter = result.counter;
    ae.ev0Ratio = result.ev0Ratio;
    ae.gainFactor = result.gainFactor;
    ae.sifrSkipRatio = result.sifrSkipRatio;
    ae.sifrWeight = result.sifrWeight;
    ae.sifrAG = result.sifrAG;
    ae.sifrDG = result.sifrDG;
    ae.sifrSensorDigitalGain = 256;
    ae.RDOffset = result.sifrSkipRatio != 0 ? result.RDOffset : 0; // as the capture leaves it
    ae.strobePattern = result.strobePattern;
    // A negative configuration keeps the current binning.
    if (result.contextSwitchConfig >= 0) meta.binningKind = result.contextSwitchConfig;
}

void SmallScene::StartFrame() {
    meta.frameCount = frames_++;
    // Pending frames strictly increase, so taking one request a frame keeps up. It is applied
    // before the frame length is read, so a new length already counts for this frame.
    if (!pending_.empty() && pending_.front().frame <= meta.frameCount) {
        Apply(pending_.front().result);
        pending_.erase(pending_.begin());
    }
    const u64 frame_ticks = u64{meta.ae.vFrameSize} * line_length;
    // Taken before frame_end_ moves on, so it marks the start of the frame, in sixths of a
    // microsecond: 6,000,000 a second.
    meta.timestamp = frame_end_ / (pixel_clock / 6'000'000);
    frame_end_ += frame_ticks;
    // Frames a second with eight fractional bits: 30 becomes 7680.
    meta.frameRate = u16(quotient(u64{pixel_clock} << 8, frame_ticks));
    meta.ae.integrationTimeUs =
        u32(rounded_quotient(u64{meta.ae.exposure} * 1'000'000, pixel_clock));
}

void SmallScene::Shoot() {
    StartFrame();
    Retake();
}

void SmallScene::Retake() {
    // Must come first, since the other steps read the levels it stores.
    ExposePatches();
    FillTilesAndWindows();
    FillHistogram();
    FillRowSums();
    FillThumbnail();
}

/// The mean of the light while a line of the sensor integrates, over its mean at all times.
float SmallScene::Flicker(double line) const {
    // Without mains the light is steady; without exposure the division by length below would be by
    // zero.
    if (mains_hz == 0 || meta.ae.exposure == 0) return 1;
    // Light pulses twice in each mains cycle, hence 4 pi rather than 2 pi. At 50 Hz an exposure of
    // 10 ms spans 2 pi, one whole pulse, and the factor is 1 on every line.
    const double radians_a_tick = 4 * std::numbers::pi * mains_hz / pixel_clock;
    const double end = (double(frame_end_) + line * line_length) * radians_a_tick;
    const double length = meta.ae.exposure * radians_a_tick;
    return float(1 + flicker_depth * (std::sin(end) - std::sin(end - length)) / length);
}

void SmallScene::ExposePatches() {
    const sAEMetaData& ae = meta.ae;
    // A configuration that bins collects more light, and says so with a smaller gain factor.
    const float gain = float(ae.gainAnalog) * ae.gainSensor / 65536 * ae.gainDigi /
                       std::max<u16>(ae.gainFactor, 1);
    // Turns lux times ticks into a level. At unit gain 1000 lux for 10 ms is 10 lux seconds, or
    // about 19 levels on a grey card. A kelvin of 0 means neutral light.
    const chip::Rgb white = (kelvin != 0 ? chip::sensor_white(kelvin) : chip::grey(1)) *
                            (level_per_lux_second * gain / pixel_clock);
    // The flash lights at most flash_ticks of the exposure, so a longer one gathers more ambient
    // light but no more flash.
    const float flash = flash_lux * float(std::min(ae.exposure, flash_ticks));
    for (int row = 0; row < grid_side; ++row) {
        const float ambient = lux * float(ae.exposure) * Flicker((row + 0.5) * height / grid_side);
        for (int column = 0; column < grid_side; ++column) {
            const chip::Rgb level =
                surface[row][column] * white * (ambient + flash * flash_reach[row][column]);
            // Channels saturate separately, so a bright coloured patch shifts towards white.
            level_[row][column] = {std::min(level.r, 255.0f), std::min(level.g, 255.0f),
                                   std::min(level.b, 255.0f)};
        }
    }
}

/// Windows lie around the centre, and take whole patches.
void SmallScene::FillTilesAndWindows() {
    // The tile grid comes from the header and may be coarser than the patches: at half as many
    // tiles each way, four patches add up in one tile.
    const StatsView::Header& head = Header();
    const int across = head.numTilesX, down = head.numTilesY;
    _TILE_Stat_Elem* const tiles = At<_TILE_Stat_Elem>(head.tiles.offset);
    std::fill_n(tiles, across * down, _TILE_Stat_Elem{});
    for (int row = 0; row < grid_side; ++row)
        for (int column = 0; column < grid_side; ++column)
            add_patch(tiles[row * down / grid_side * across + column * across / grid_side],
                      level_[row][column]);

    _AEAWB_Stat_Elem* window = At<_AEAWB_Stat_Elem>(head.AEAWBWindowOffset());
    for (const sStatSize size : head.aeWindowSize) {
        *window = {};
        // Sizes are cut to whole patches, so one smaller than a patch gives none. The loop then
        // doesn't run, and nothing is divided by zero columns.
        const int columns = std::min<int>(size.width * grid_side / stats_width, grid_side);
        const int rows = std::min<int>(size.height * grid_side / stats_height, grid_side);
        for (int i = 0; i < rows * columns; ++i)
            add_patch(*window, level_[(grid_side - rows) / 2 + i / columns]
                                     [(grid_side - columns) / 2 + i % columns]);
        ++window;
    }
}

void SmallScene::FillHistogram() {
    if (!Header().histEnable) return;
    u32* const bins = At<u32>(Header().HistOffset());
    std::fill_n(bins, FE_HISTOGRAM_BINS, 0);
    // The luma is truncated to its bin, 18.9 falling in 18, and each patch adds all its quads.
    for (const auto& row : level_)
        for (const chip::Rgb level : row)
            bins[u8(luma_of(level))] += tile_quads;
}

/// Those of the first patch's surface.
void SmallScene::FillRowSums() {
    if (!Header().lrsEnable) return;
    constexpr u32 lines_a_sum = 4, sensor_lines = lines_a_sum * height / stats_height;
    // The patch's level already contains the flicker at its own centre line. It is divided out
    // here, so that each sum can take the flicker of its own lines.
    const float mean = luma_of(level_[0][0]) / Flicker(0.5 * height / grid_side) * stats_width;
    u32* const sums = At<u32>(Header().RowSumOffset());
    for (u32 i = 0; i < Header().lrsHeight / lines_a_sum; ++i)
        sums[i] = u32(mean * Flicker((i + 0.5) * sensor_lines));
}

/// A sample has 64 times the luma that exposure meters.
void SmallScene::FillThumbnail() {
    u16* sample = At<u16>(Header().thumbnail.offset);
    for (u32 y = 0; y < thumbnail_height; ++y)
        for (u32 x = 0; x < thumbnail_width; ++x, sample += thumbnail_stride) {
            const chip::Rgb level =
                level_[y * grid_side / thumbnail_height][x * grid_side / thumbnail_width];
            // Only the last value of each sample is written. The largest is 255 * 3.5 * 64 =
            // 57120, which fits a u16.
            sample[thumbnail_stride - 1] = u16(luma_of(level) * 3.5f * 64);
        }
}

} // namespace aaa::test
