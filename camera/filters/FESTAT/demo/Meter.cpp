/*
 * Connects a statistics filter to a camera and turns the sums in its records into means and spans.
 * The constructor binds the pipes and configures the filter; Start() then sizes the buffers from
 * that configuration, so settings that enlarge a record have to come first. Frames pass from the
 * camera through the input pipe to the filter, which reports on three output pipes, and Next()
 * gathers these into one reading. Accessors point into the record that a reading holds, and Stop()
 * gives the memory back only once no reading holds a buffer.
 */
#include "camera/filters/FESTAT/demo/Meter.h"

#include "arch/tag.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/controller/Cresk/tables.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/link/CSharedMemory.h"

namespace {

constexpr int meter_priority = 35;
constexpr std::size_t meter_commands = 96;

// Divides by the count of pixel filter 0, so 6400 in 64 quads is a mean of 100. With nothing
// counted the divisor is 1, which avoids a division by zero.
Meter::Colour mean_of(const _TILE_Stat_Elem& it) {
    const double quads = std::max(it.count[0], 1u);
    return {it.red[0] / quads, it.green[0] / quads, it.blue[0] / quads};
}

} // namespace

// Tiles lie row by row: with 16 in a row, tile (8, 8) is element 8 * 16 + 8 = 136. The indices
// aren't checked, so x must be below numTilesX.
Meter::Colour Meter::Reading::tile(unsigned x, unsigned y) const {
    return mean_of(record->At<_TILE_Stat_Elem>(record->tiles.offset)[y * record->numTilesX + x]);
}

Meter::Colour Meter::Reading::window(unsigned id) const {
    return mean_of(record->At<_AEAWB_Stat_Elem>(record->AEAWBWindowOffset())[id]);
}

// The area is in pixels and a quad has four, hence 4000 for a thousand quads. A sum of 6,553,600
// in a window of 512 x 512 gives 4000 * 25 = 100,000. An area of zero counts as one pixel.
double Meter::Reading::sharpness(unsigned id) const {
    const _AF_Stat_Elem_Esko& it = record->At<_AF_Stat_Elem_Esko>(record->AFWindowOffset())[id];
    return 4000.0 * double(it.filters.bayerY_3x3[0]) /
           std::max(record->afWindowSize[id].area(), 1u);
}

// The components' histograms follow one another, each of FE_HISTOGRAM_BINS words. The span owns
// nothing and is good only while the reading keeps its record.
std::span<const std::uint32_t> Meter::Reading::histogram(unsigned component) const {
    return {record->At<std::uint32_t>(record->HistOffset()) + component * FE_HISTOGRAM_BINS,
            FE_HISTOGRAM_BINS};
}

std::span<const std::uint32_t> Meter::Reading::colour_histogram() const {
    return {record->At<std::uint32_t>(record->ColorHistOffset()), record->colorHistBytes / 4};
}

// One word for four lines: a height of 3024 gives 756 sums.
std::span<const std::uint32_t> Meter::Reading::row_sums() const {
    return {record->At<std::uint32_t>(record->RowSumOffset()), record->lrsHeight / 4u};
}

// An owner other than the camera's channel makes the engine a borrowed one, and that alone decides
// through Pin() which of the camera's two statistics outputs feeds the input pipe.
Meter::Meter(RawCamera& camera, std::size_t owner)
    : CObject("Meter", nullptr), camera(camera),
      filter("FEStat", nullptr, meter_priority, meter_commands, owner),
      borrowed_(owner != camera.channel) {
    filter.BindInput(0, &input);
    camera.filter.BindOutput(camera.channel, 0, Pin(), &input);
    // The pins follow the order of outputs_: AE, AF, AWB. Next() relies on the first of them to
    // carry the reading.
    for (std::size_t pin = 0; CPipe & pipe : outputs_) {
        pipe.AttachFilter(this);
        filter.BindOutput(pin++, &pipe);
    }

    Configure();
}

// The pipes are members and die right after this body, while the camera lives on. Without the
// unbinding it would keep a pointer to a dead pipe.
Meter::~Meter() {
    camera.filter.BindOutput(camera.channel, 0, Pin(), nullptr);
    filter.BindInput(0, nullptr);
    for (std::size_t pin = 0; CPipe & pipe : outputs_) {
        filter.BindOutput(pin++, nullptr);
        pipe.AttachFilter(nullptr);
    }
}

void Meter::Configure() {
    const sCICConfigurationGet& sensor = camera.sensor;
    const sBTRect frame = {0, 0, sensor.width, sensor.height};
    std::uint32_t configuration = 0;
    camera.filter.ConfigurationCurrentGet(camera.channel, &configuration);
    const auto& binning =
        *CTuningParamService::instance->TuningParams(camera.channel)
             ->IspConfigurationParamGet(static_cast<std::uint16_t>(configuration));
    // The pre-scaler has to match the sensor's binning. A shift of 1 halves the side: the factor
    // is 0x8000 and a width of 4032 becomes 2016. The regions below stay in the sensor's pixels.
    settings->PreScaleSet(0x10000 >> binning.horizontalShift, 0x10000 >> binning.verticalShift,
                          static_cast<std::uint16_t>(frame.width >> binning.horizontalShift),
                          static_cast<std::uint16_t>(frame.height >> binning.verticalShift));
    settings->InputSizeConfig(frame.width, frame.height);
    settings->ComponentRegionSet(FESTAT_DECIMATION, frame, true);
    for (const eCFEStatComponent stage : {FESTAT_BLC, FESTAT_IBLC}) {
        settings->ComponentRegionSet(stage, frame, true);
        settings->ComponentEnable(stage, true, true);
    }
    settings->BlackLevelSet(sensor.blackLevel, sensor.pixelMaxValue,
                            RawPixelCountGet(sensor.rawFormat));
    settings->CSCConfigSet(camera::default_csc);
    settings->CSC2ConfigSet(camera::default_csc2);
    settings->CSCGammaSet(camera::default_csc_gamma.data(), FESTAT_GAMMA_POINTS);
    settings->ColorHistConfigSet(camera::default_color_histogram);
    settings->PixelFilterConfig(camera::every_pixel);
    settings->TilePixelFilterSel({{0, 2, 1, 0}}, true);
    for (std::uint32_t window = 0; window < FE_NUM_AWBAE_WINDOWS; ++window)
        settings->AWBAEPixelFilterSel(window, {}, true);
    settings->StatPixelOutputConfig(0, StatsPipe::noPixelOutput);
    Cover(frame);
}

void Meter::Cover(const sBTRect& area) {
    // The sides of a tile are rounded down to multiples of four. A height of 3024 gives 189, then
    // 188, so the grid ends 16 lines above the bottom of the area; the other statistics still take
    // the whole area.
    const auto width = static_cast<std::uint16_t>(area.width / tiles & ~3u),
               height = static_cast<std::uint16_t>(area.height / tiles & ~3u);
    settings->TileSetup(width, height, {area.x, area.y, width * tiles, height * tiles}, true);
    settings->AFTileSetup(area, true);
    for (const eCFEStatComponent it :
         {FESTAT_ROW_COLUMN_SUMS, FESTAT_COLOR_HISTOGRAM, FESTAT_HISTOGRAM_0}) {
        settings->ComponentRegionSet(it, area, true);
        settings->ComponentEnable(it, true, true);
    }
    settings->ComponentEnable(FESTAT_TILES, true, true);
    settings->ComponentEnable(FESTAT_AF_TILES, true, true);
    settings->AWBWindowSet(0, area, true);
    settings->AWBWindowEnable(0, true, true);
}

void Meter::FocusOn(int window, const sBTRect& area) {
    settings->AFWindowSet(window, area, true);
    settings->AFWindowEnable(window, true, true);
}

int Meter::Start(eBankOpMode banks) {
    constexpr std::uint32_t tag = arch::tag("STAT");
    sCFEStatConfig config = {};
    // Has to follow the configuration, because the size of a record depends on what is switched
    // on.
    filter.ConfigGet(&config);
    const std::size_t size = config.size, alignment = config.alignment;
    const std::size_t bytes = CBufferPoolStatic::PoolSizeGet(buffers, 1, &size, &alignment);
    memory_ = CSharedMemory::Malloc(bytes, tag);
    PELLUM_CHECK(ASSERT, memory_ != 0);
    pool_ = new (std::nothrow)
        CBufferPoolStatic("Stats", nullptr, memory_, bytes, buffers, 1, &size, &alignment, nullptr);
    filter.BindBufferPool(CFESTAT_POOL_STATS, pool_);
    filter.RegisterBankOpModeSet(banks);
    // With a borrowed engine the camera's channel keeps the mode it has.
    if (!borrowed_) camera.filter.RegisterBankOpModeSet(camera.channel, banks);
    return filter.Start();
}

// Dropping what waits in the pipes returns those buffers to the pool, so any still absent are held
// by readings. In that case the result is -1 and pool and memory stay, as a reading may still
// point there. Otherwise the pool is unbound before it is deleted, and its memory goes last.
int Meter::Stop() {
    const int rc = filter.Stop();
    input.Drop();
    for (CPipe& pipe : outputs_)
        pipe.Drop();
    if (!PoolIsFull()) return -1;
    filter.BindBufferPool(CFESTAT_POOL_STATS, nullptr);
    delete std::exchange(pool_, nullptr);
    CSharedMemory::Free(memory_);
    return rc;
}

Meter::Reading Meter::Next(int timeout) {
    Reading reading;
    // The windows of focus are in the record once its own message has come.
    for (CPipe& pipe : outputs_) {
        // Only the first pipe gets the caller's timeout; the others get 2 ms, and their messages
        // are taken only to be let go. If the first has nothing, the others aren't waited for.
        RawCamera::Frame frame = RawCamera::Take(pipe, &pipe == outputs_ ? timeout : 2);
        if (&pipe != outputs_) continue;
        if (!frame) return {};
        reading.buffer = std::move(frame.raw);
        frame.second.Release();
        reading.frame = std::move(frame);
    }
    reading.record = reading.buffer
                         ? reading.buffer.as<_FE_3A_Stats_Fiske>()
                         : reinterpret_cast<const _FE_3A_Stats_Fiske*>(
                               reading.frame.block()
                                   .bytes(CISP_META_DATA_STATS, sizeof(_FE_3A_Stats_Fiske))
                                   .data());
    if (reading.buffer) reading.buffer->Invalidate();
    // Doesn't wait: it ends as soon as the camera has no frame ready. Otherwise untaken frames
    // would keep the camera's buffers.
    while (!keepsFrames && camera.Next(0)) {
    }
    return reading;
}

// Empties what is ready, lets `frames` more go by and returns the one after, so After(3) waits
// four times. The first of those may have begun before the call. Only the last wait decides
// whether the result is empty.
Meter::Reading Meter::After(int frames) {
    while (Next(0)) {
    }
    for (; frames > 0; --frames)
        Next();
    return Next();
}

// Needs a pool, so it may be called only between Start() and a successful Stop(). The comparison
// is right for a signed count, too: a negative one never equals `buffers`.
bool Meter::PoolIsFull() const { return std::cmp_equal(pool_->BufferInPoolGet(), buffers); }
