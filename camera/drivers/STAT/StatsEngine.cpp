// The frame, the windows and tiles, and what can be read back.

#include "camera/drivers/STAT/engine_access.h"

#include <bit>
#include <cstring>

namespace meter = isp::statistics;

namespace {

// Height comes first in sStatSize: a region 640 wide and 480 high gives {480, 640}. Both are cut
// to 16 bits.
sStatSize size_of_region(const sBTRect& region) {
    return {static_cast<std::uint16_t>(region.height), static_cast<std::uint16_t>(region.width)};
}

// The first value lands in the highest nibble: 1, 2, 3, 4 give 0x1234. Only the low four bits of
// each count, so 17 acts as 1.
std::uint32_t filter_nibbles(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
    return (a & 15) << 12 | (b & 15) << 8 | (c & 15) << 4 | (d & 15);
}

} // namespace

// Works on the bank in use only, so a driver with two banks has to call it once for each.
// StageEnable needs the stage drivers to be in place.
void StatsEngine::DefaultSwitchesSet() {
    StageEnable(FESTAT_LSC, false);
    LumaRowSumEnable(true);
    HistogramEnable(true);
    ColorHistogramEnable(true);
}

// --- the frame -----------------------------------------------------------------------------------

void StatsEngine::Config(u16, u16, eFEFirstPixelType firstPixel, u16 width, u16 height) {
    set(*this, meter::first_pixel(firstPixel), meter::measured_first_pixel(firstPixel),
        meter::input_size(width, height));
}

// Sets the measured size alone; Config writes the input size and leaves this one as it was.
void StatsEngine::StatBESrcFrameSizeSet(u16 width, u16 height) {
    set(*this, meter::measured_size(width, height));
}

// The register holds a bypass, hence the inversion.
void StatsEngine::SlinEnable(bool on) { set(*this, meter::linearisation_bypass(!on)); }

void StatsEngine::SLinMemAccess(eFEStatsChannel channel, u32* addr, u32 offset, u32 size,
                                bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    // The table has 257 entries, numbered 0 to 256.
    PELLUM_CHECK(ASSERT, offset < 257);
    PELLUM_CHECK(ASSERT, size <= 257);
    PELLUM_CHECK_TEXT(ASSERT, "0", channel <= FESTATS_CHANNEL_ALL);
    // Component 0 stands for all channels at once, so a single channel is shifted up by one:
    // channel 0 is component 1. When write is false, addr receives the entries.
    TableAccess(meter::linearisation_table, channel == FESTATS_CHANNEL_ALL ? 0 : channel + 1, addr,
                offset, size, write);
}

void StatsEngine::DPREnable(bool on) { set(*this, meter::defects_bypass(!on)); }

std::uint32_t StatsEngine::DefectivePixelsGet(eFEStatsChannel channel) const {
    // Each channel has its own counter and there is none for the sum, so FESTATS_CHANNEL_ALL is
    // refused.
    PELLUM_CHECK(PRE, channel < FESTATS_CHANNEL_ALL);
    return get(*this, meter::defect_count[channel]);
}

void StatsEngine::DecimationConfig(u8 horizontal, u8 vertical) {
    using namespace meter::decimation;
    // The checks read the region from the registers, so SDECRegionSet has to come first. A
    // direction that is decimated needs bounds in multiples of 4, where SDECRegionSet asks only
    // for even ones: an end of 638 passes there, but fails here as 638 % 4 is 2. The stage is
    // bypassed only if neither direction is decimated.
    if (horizontal != 0) {
        PELLUM_CHECK_TEXT(ASSERT, "(startXY.f.StartX % 4) == 0", get(*this, start.x) % 4 == 0);
        PELLUM_CHECK_TEXT(ASSERT, "(endXY.f.EndX % 4) == 0", get(*this, end.x) % 4 == 0);
    }
    if (vertical != 0) {
        PELLUM_CHECK_TEXT(ASSERT, "(startXY.f.StartY % 4) == 0", get(*this, start.y) % 4 == 0);
        PELLUM_CHECK_TEXT(ASSERT, "(endXY.f.EndY % 4) == 0", get(*this, end.y) % 4 == 0);
    }
    set(*this, bypass(horizontal == 0 && vertical == 0), across(horizontal != 0),
        down(vertical != 0));
}

// Gives back switches, not the numbers passed in: after DecimationConfig(2, 0) it yields 1 and 0.
// Both pointers must be valid.
void StatsEngine::DecimationGet(u8* horizontal, u8* vertical) const {
    *horizontal = get(*this, meter::decimation::across);
    *vertical = get(*this, meter::decimation::down);
}

void StatsEngine::SDECRegionSet(u16 startX, u16 startY, u16 endX, u16 endY) {
    PELLUM_CHECK(ASSERT, (startX % 2) == 0);
    PELLUM_CHECK(ASSERT, (startY % 2) == 0);
    PELLUM_CHECK(ASSERT, (endX % 2) == 0);
    PELLUM_CHECK(ASSERT, (endY % 2) == 0);
    set(*this, meter::decimation::start(startX, startY), meter::decimation::end(endX, endY));
}

void StatsEngine::DecimationClipPreserveSet(bool on) {
    set(*this, meter::decimation::keep_clipped(on));
}

// --- windows and tiles ---------------------------------------------------------------------------

void StatsEngine::AWBAECongfig(u32 id, bool on) {
    PELLUM_CHECK(PRE, id < FE_NUM_AWBAE_WINDOWS);
    set(*this, meter::window::on[id](on));
}

bool StatsEngine::IsAWBAEWindowEnable(u32 id) const {
    PELLUM_CHECK(PRE, id < FE_NUM_AWBAE_WINDOWS);
    return get(*this, meter::window::on[id]);
}

void StatsEngine::AWBAEWindowCongfig(u32 id, u16 x0, u16 y0, u16 x1, u16 y1) {
    PELLUM_CHECK(PRE, id < FE_NUM_AWBAE_WINDOWS);
    meter::set_aligned_region(*this, meter::window::region(id), x0, y0, x1, y1);
}

// Gives origin and size, where AWBAEWindowCongfig takes two corners. The registers are read even
// if the window is off, so ask IsAWBAEWindowEnable about that.
void StatsEngine::AWBAEWindowGet(u32 id, sBTRect* rect) const {
    PELLUM_CHECK(PRE, rect != 0);
    PELLUM_CHECK(PRE, id < FE_NUM_AWBAE_WINDOWS);
    *rect = get_region(*this, meter::window::region(id));
}

// The four selections share one register field and are replaced together; there is no way here to
// change just one.
void StatsEngine::AWBAEPixelFilterSel(u32 id, u8 a, u8 b, u8 c, u8 d) {
    PELLUM_CHECK(PRE, id < FE_NUM_AWBAE_WINDOWS);
    set(*this, meter::window::filters[id](filter_nibbles(a, b, c, d)));
}

void StatsEngine::TilePixelFilterSel(u8 a, u8 b, u8 c, u8 d) {
    set(*this, meter::tiles::filters(filter_nibbles(a, b, c, d)));
}

void StatsEngine::TileRegisonSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    meter::set_aligned_region(*this, meter::tiles::region, x0, y0, x1, y1);
}

// The vertical interval comes first, unlike the x before y of the regions.
void StatsEngine::TileIntervalSet(u16 down, u16 across) {
    meter::set_interval(*this, meter::tiles::interval, down, across);
}

// Only the lowest bit of condition counts: 3 acts as 1, and 2 as 0.
void StatsEngine::PixelFilterConfig(u32 filter, eFEStatsColor color, u32 condition, bool on) {
    namespace it = meter::pixel_filter;
    PELLUM_CHECK(PRE, filter < it::count);
    set(*this, it::condition[filter](condition & 1), it::on[filter](on), it::colour[filter](color));
}

// The first four values are unsigned and fill the two chroma pairs; the last four are signed and
// describe the line. All are written for the one filter, so the caller must supply the full set.
void StatsEngine::PixelFilterWinConfig(u32 filter, u32 a, u32 b, u32 c, u32 d, s32 e, s32 f, s32 g,
                                       s32 h) {
    using namespace meter::pixel_filter;
    PELLUM_CHECK(PRE, filter < count);
    set(*this, first_chroma[filter](a, b), second_chroma[filter](c, d), line_x[filter](e),
        line_y[filter](f), line_offset[filter](g), line_distance[filter](h));
}

void StatsEngine::PixelFilterLumaMinMaxConfig(u32 filter, u16 minimum, u16 maximum) {
    PELLUM_CHECK(PRE, filter < meter::pixel_filter::count);
    set(*this, meter::pixel_filter::luma[filter](minimum, maximum));
}

// --- results -------------------------------------------------------------------------------------

void StatsEngine::AWBAEStatsGet(_AEAWB_Stat_Elem* element, u16 winNumber) const {
    PELLUM_CHECK(PRE, winNumber < FE_NUM_AWBAE_WINDOWS);
    // The words are gathered first and then turned into the element in one piece. The bit_cast
    // compiles only if both have the same size, so an element that is not whole words is caught at
    // build time.
    std::array<u32, sizeof(*element) / 4> words;
    for (u32 word = 0; word < words.size(); ++word)
        words[word] = ResultRead(meter::window::result(winNumber, word));
    *element = std::bit_cast<_AEAWB_Stat_Elem>(words);
}

void StatsEngine::AFStatsGet(_AF_Stat_Elem_Esko* element, u16 winNumber) const {
    PELLUM_CHECK(PRE, winNumber < FE_NUM_AF_WINDOWS);
    // Starts from what the caller's element holds, because words marked no_result are skipped and
    // keep their old content. The element therefore has to be initialized before the call.
    auto words = std::bit_cast<std::array<u32, meter::focus::result_words>>(*element);
    for (u32 word = 0; word < words.size(); ++word)
        if (const u32 at = meter::focus::result(winNumber, word); at != meter::focus::no_result)
            words[word] = ResultRead(at);
    *element = std::bit_cast<_AF_Stat_Elem_Esko>(words);
}

void StatsEngine::AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Esko* element, u16 winNumber) const {
    PELLUM_CHECK(PRE, winNumber < FE_NUM_AF_WINDOWS);
    // Up to validCount the full element is made of pairs of words, of which the short one takes
    // the first; from there on it takes every word. With validCount at byte 32 there are 4 pairs:
    // words 0 to 3 come from 0, 2, 4 and 6, then word 4 from 8 and word 5 from 9.
    constexpr u32 pairs = offsetof(_AF_Stat_Elem_Esko, validCount) / 8;
    std::array<u32, sizeof(*element) / 4> words;
    for (u32 word = 0; word < words.size(); ++word)
        words[word] = ResultRead(meter::focus::result(winNumber, word + std::min(word, pairs)));
    *element = std::bit_cast<_AF_Stat_Elem_8Bit_Esko>(words);
}

void StatsEngine::StatsHdrGet(_FE_3A_Stats_Fiske* pHdr) const {
    PELLUM_CHECK(PRE, pHdr != 0);
    _FE_3A_Stats_Fiske& header = *pHdr;
    // The second histogram of the header is reported as off, whatever the registers say.
    header.hist1Enable = 0;
    header.reserved176 = header.reserved184 = 0;
    header.histEnable = get(*this, meter::histogram.on);
    header.hist0BEnable = get(*this, meter::second_histogram.on);
    header.colorHistEnable = get(*this, meter::colour_histogram::on);
    header.lrsEnable = get(*this, meter::luma_sums::rows);
    header.lcsEnable = get(*this, meter::luma_sums::columns);
    // There is one sum for each row and each column, so the region's height gives the number of
    // row sums and its width that of column sums.
    const sStatSize summed = size_of_region(get_region(*this, meter::luma_sums::region));
    header.lrsHeight = summed.height;
    header.lcsWidth = summed.width;

    // The loops here and in StatsAFHdrUpdate only add bits to these three, so they have to start
    // from 0.
    header.wideWindows = header.anyAEWindow = header.anyAFWindow = 0;
    for (u32 id = 0; id < FE_NUM_AWBAE_WINDOWS; ++id) {
        // One read serves both the on and the wide bit, so the two belong to the same moment.
        const u32 control = read(meter::window::on[id].offset);
        const bool on = meter::window::on.of(control);
        const sStatSize size =
            on ? size_of_region(get_region(*this, meter::window::region(id))) : sStatSize{};
        // Exposure and white balance share their windows, so each one is entered twice. A window
        // that is off has size zero, whatever its region registers hold.
        header.aeWindowSize[id] = header.awbWindowSize[id] = size;
        header.aeWindowEnable[id] = header.awbWindowEnable[id] = on;
        // Bit id belongs to window id, so a wide window 3 adds 8. It is recorded even for a window
        // that is off.
        header.wideWindows |= meter::window::wide.of(control) << id;
        header.anyAEWindow |= static_cast<bool>(size);
    }
    header.anyAWBWindow = header.anyAEWindow;
    // Has to follow the clearing of anyAFWindow above, which StatsAFHdrUpdate does not do itself.
    StatsAFHdrUpdate(pHdr);

    const sStatSize tiled = size_of_region(get_region(*this, meter::tiles::region));
    // Rounds up, so that a partial tile at the edge counts: 480 at an interval of 60 gives 539 /
    // 60 = 8, and 490 gives 549 / 60 = 9.
    const auto tiles = [](u32 size, u32 interval) {
        return static_cast<u16>(isp::quotient(size + interval - 1, interval));
    };
    header.tileRegionWidth = tiled.width;
    header.tileRegionHeight = tiled.height;
    header.numTilesX = tiles(tiled.width, get(*this, meter::tiles::interval.x));
    header.numTilesY = tiles(tiled.height, get(*this, meter::tiles::interval.y));
}

void StatsEngine::StatsAFHdrUpdate(_FE_3A_Stats_Fiske* pHdr) const {
    PELLUM_CHECK(PRE, pHdr != 0);
    // Serves only to take fields out of a control word already read. One copy does for all
    // windows, as its offset is not used.
    constexpr meter::focus::Control bits{0};
    _FE_3A_Stats_Fiske& header = *pHdr;
    std::ranges::fill(header.afExtensions, 0);
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id) {
        const u32 control = read(meter::focus::control(id).on.offset);
        const bool on = bits.on.of(control);
        // The region of a window that is off is not read; its start and size are reported as zero.
        const sBTRect region = on ? get_region(*this, meter::focus::region(id)) : sBTRect{};
        header.afWindowSize[id] = size_of_region(region);
        header.afWindowStartX[id] = region.x;
        header.afWindowStartY[id] = region.y;
        header.afWindowEnable[id] = on;
        // Three masks with a bit for each window: sums, squares, and either kind of valid count.
        // Window 2 with only the camera's count adds 4 to the third. They come from the control
        // word, on or off.
        header.afExtensions[0] |= bits.sums.of(control) << id;
        header.afExtensions[1] |= bits.squares.of(control) << id;
        header.afExtensions[2] |=
            (bits.valid_count.of(control) || bits.camera_valid_count.of(control)) << id;
        header.anyAFWindow |= static_cast<bool>(header.afWindowSize[id]);
    }
}

void StatsEngine::RegionGet(eCFEStatComponent component, sBTRect* rect) const {
    PELLUM_CHECK(PRE, rect != 0);
    // FESTAT_IBLC is answered from the focus stage's region; StageDrivers sets both inverse stages
    // together, so one can speak for the two.
    static constexpr std::pair<eCFEStatComponent, isp::Region> regions[] = {
        {FESTAT_BLC, meter::black_level.region},
        {FESTAT_IBLC, meter::focus_black_level.region},
        {FESTAT_COLOR_HISTOGRAM, meter::colour_histogram::region},
        {FESTAT_ROW_COLUMN_SUMS, meter::luma_sums::region},
        {FESTAT_HISTOGRAM_0, meter::histogram.region},
        {FESTAT_TILES, meter::tiles::region},
        {FESTAT_LSC, meter::shading.region},
        {FESTAT_THUMBNAIL, meter::local::thumbnail_region},
        {FESTAT_LOCAL_HISTOGRAM, meter::local::histogram_region},
        {FESTAT_HISTOGRAM_0B, meter::second_histogram.region},
    };
    for (const auto& [it, region] : regions)
        if (it == component) return void(*rect = get_region(*this, region));
    // Reached only by a component that is not in the table, and rect is not written for it. Two
    // known ones fail with a text of their own; the next check fails for the rest.
    PELLUM_CHECK_TEXT(ASSERT, "0", component != FESTAT_HISTOGRAM_1 && component != FESTAT_FPNS);
    PELLUM_CHECK(ASSERT, false);
}
