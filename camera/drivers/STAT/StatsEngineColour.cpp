// Colour spaces, histograms, luma sums and thumbnails.

#include "camera/drivers/STAT/engine_access.h"

#include <bit>

namespace meter = isp::statistics;

namespace {

/// What the words of sFEStatColorHistConfig mean.
struct ColorHistFields {
    // One threshold fewer than weights, as a threshold separates two neighbouring zones. With 16
    // zones the thresholds take 30 bytes and the weights 16, which puts offsetX at byte 46 and
    // scaleX at byte 48, without padding.
    std::uint16_t thresholds[meter::colour_histogram::zones - 1];
    std::uint8_t weights[meter::colour_histogram::zones];
    std::uint16_t offsetX;
    std::uint32_t scaleX;
    // The named filler keeps scaleY on a multiple of 4. As a member, not padding, it has a defined
    // value once the struct is zeroed, which the cast back to the public struct relies on.
    std::uint16_t offsetY, unused;
    std::uint32_t scaleY;
};

// Serves both converters: config is a template parameter, so sFEStatCSCConfig and
// sFEStatCSC2Config only need the same member names. The converter is taken out of bypass here,
// and no argument can put it back. Only the low byte of flags counts: 0x04 switches the option on,
// 0x100 leaves it off.
void converter_set(StatsEngine& engine, const meter::Converter& it, const auto& config) {
    set(engine, it.bypass(false), it.option((config.flags & 0xff) != 0));
    set_row(engine, it.matrix, config.csc, 9);
    // These are the offsets behind the matrix. The ones in front of it aren't part of the config
    // and aren't written here.
    set_row(engine, it.offset_out, config.offset, 3);
    set_row(engine, it.minimum, config.minimum, 3);
    set_row(engine, it.maximum, config.maximum, 3);
    set(engine, it.chroma_scale(config.chromaScale[0], config.chromaScale[1]));
}

// Reads the same fields that converter_set writes, except for the bypass, which the config has no
// place for.
void converter_get(const StatsEngine& engine, const meter::Converter& it, auto& config) {
    // The flags are rebuilt from the option alone, so other bits that a caller once passed to
    // converter_set don't come back.
    config.flags = get(engine, it.option);
    get_row(engine, it.matrix, config.csc, 9);
    get_row(engine, it.offset_out, config.offset, 3);
    get_row(engine, it.minimum, config.minimum, 3);
    get_row(engine, it.maximum, config.maximum, 3);
    // Set as one pair, but read as two separate fields.
    config.chromaScale[0] = static_cast<std::uint16_t>(get(engine, it.chroma_scale.x));
    config.chromaScale[1] = static_cast<std::uint16_t>(get(engine, it.chroma_scale.y));
}

// The common part of both histograms' scale and offset setters; the caller picks the histogram by
// its descriptor.
void bins_set(StatsEngine& engine, const meter::Histogram& it, std::uint32_t comp,
              std::uint32_t scale, std::uint16_t offset) {
    // comp indexes the descriptor's arrays below, so it has to be checked before the first use.
    PELLUM_CHECK(PRE, comp < 3);
    // These two writes replace the whole register without reading it first. The getter goes
    // through the fields instead.
    engine.write(it.offset[comp].offset, offset);
    engine.write(it.scale[comp].offset, scale);
}

void bins_get(const StatsEngine& engine, const meter::Histogram& it, std::uint32_t comp,
              std::uint32_t* scale, std::uint16_t* offset) {
    // The same limit as in bins_set: components 0 to 2.
    PELLUM_CHECK(PRE, comp < 3);
    *offset = static_cast<std::uint16_t>(get(engine, it.offset[comp]));
    *scale = get(engine, it.scale[comp]);
}

} // namespace

// --- colour spaces -------------------------------------------------------------------------------

void StatsEngine::CCMCoefficientsSet(const s16* nine) { set_row(*this, meter::ccm, nine, 9); }
void StatsEngine::CCMCoefficientsGet(s16* nine) const { get_row(*this, meter::ccm, nine, 9); }

// Each pointer must give three values, one for each component.
void StatsEngine::CCMOffsetSet(const s32* in, const s32* out) {
    set_row(*this, meter::ccm_offset_in, in, 3);
    set_row(*this, meter::ccm_offset_out, out, 3);
}

// An offset of -1 comes back as 65535, so a caller who needs the sign must restore it from 16
// bits.
void StatsEngine::CCMOffsetGet(s32* in, s32* out) const {
    get_row(*this, meter::ccm_offset_in, in, 3);
    get_row(*this, meter::ccm_offset_out, out, 3);
}

// Takes the gamma stage out of bypass and loads the first count entries of its table. A count of 0
// only ends the bypass: nothing is read from the table argument or written to the engine's.
void StatsEngine::SetCSCGamma(const u16* table, u16 count) {
    // Left uninitialised on purpose of size: only the first count words are filled, and only those
    // are handed on.
    std::array<u32, FESTAT_GAMMA_POINTS> words;
    PELLUM_CHECK_TEXT(ASSERT, "size <= 257", count <= words.size());
    set(*this, meter::gamma_bypass(false));
    // TableAccess takes 32-bit words, so the 16-bit entries are widened in this copy first.
    std::copy_n(table, count, words.begin());
    if (count != 0) TableAccess(meter::gamma_table, 0, words.data(), 0, count, true);
}

// The matrix in front belongs to the config too. It lies in the registers that CCMCoefficientsSet
// writes, so the later of the two calls wins. The CCM offsets stay as CCMOffsetSet left them.
void StatsEngine::CSCSet(const sFEStatCSCConfig* config) {
    CCMCoefficientsSet(config->ccm);
    converter_set(*this, meter::csc, *config);
}

// Reports what the registers hold now, including a matrix that came through CCMCoefficientsSet and
// not through CSCSet.
void StatsEngine::CSCGet(sFEStatCSCConfig* config) const {
    CCMCoefficientsGet(config->ccm);
    converter_get(*this, meter::csc, *config);
}

// The same matrix that CSC2Set fills from its config, so the later call decides.
void StatsEngine::csc2CoefficientsSet(const s16* nine) {
    set_row(*this, meter::csc2.matrix, nine, 9);
}

void StatsEngine::csc2CoefficientsGet(s16* nine) const {
    get_row(*this, meter::csc2.matrix, nine, 9);
}

// CSC2Set also writes the output offsets, but not the input ones. After CSC2OffsetSet followed by
// CSC2Set, the input offsets are still from here and the output offsets are from the config.
void StatsEngine::CSC2OffsetSet(const s32* in, const s32* out) {
    set_row(*this, meter::csc2.offset_in, in, 3);
    set_row(*this, meter::csc2.offset_out, out, 3);
}

void StatsEngine::CSC2OffsetGet(s32* in, s32* out) const {
    get_row(*this, meter::csc2.offset_in, in, 3);
    get_row(*this, meter::csc2.offset_out, out, 3);
}

// Unlike CSCSet, this leaves the CCM matrix alone.
void StatsEngine::CSC2Set(const sFEStatCSC2Config* config) {
    converter_set(*this, meter::csc2, *config);
}

void StatsEngine::CSC2Get(sFEStatCSC2Config* config) const {
    converter_get(*this, meter::csc2, *config);
}

// The registers form one flat array with three entries for each colour space. Row 2 starts at
// entry 6, and the last of the six rows covers entries 15 to 17.
void StatsEngine::AWBAEStatsDBOffsetSet(const s32 (*offsets)[3]) {
    for (u32 space = 0; space < meter::colour_spaces; ++space)
        set_row(*this, meter::sum_offset[3 * space], offsets[space], 3);
}

void StatsEngine::AWBAEStatsDBOffsetGet(s32 (*offsets)[3]) const {
    for (u32 space = 0; space < meter::colour_spaces; ++space)
        get_row(*this, meter::sum_offset[3 * space], offsets[space], 3);
}

// Gains are laid out like the offsets: component c of row s is entry 3 * s + c.
void StatsEngine::AWBAEStatsDBGainSet(const s32 (*gains)[3]) {
    for (u32 space = 0; space < meter::colour_spaces; ++space)
        set_row(*this, meter::sum_gain[3 * space], gains[space], 3);
}

void StatsEngine::AWBAEStatsDBGainGet(s32 (*gains)[3]) const {
    for (u32 space = 0; space < meter::colour_spaces; ++space)
        get_row(*this, meter::sum_gain[3 * space], gains[space], 3);
}

// --- histograms ----------------------------------------------------------------------------------

void StatsEngine::HistogramEnable(bool on) {
    set(*this, meter::histogram.on(on));
    // Called after the write, so that an override which reads the control register finds the new
    // value.
    HistogramControlChanged();
}

void StatsEngine::HistogramConfig(eFEStatsColor color) {
    set(*this, meter::histogram.colour(color));
    HistogramControlChanged();
}

void StatsEngine::HistogramConfigGet(eFEStatsColor* color) const {
    *color = eFEStatsColor{get(*this, meter::histogram.colour)};
}

// Scale and offset have registers of their own and not the control register, so
// HistogramControlChanged isn't called.
void StatsEngine::HistogramScaleOffsetSet(u32 comp, u32 scale, u16 offset) {
    bins_set(*this, meter::histogram, comp, scale, offset);
}

void StatsEngine::HistogramScaleOffsetGet(u32 comp, u32* scale, u16* offset) const {
    bins_get(*this, meter::histogram, comp, scale, offset);
}

void StatsEngine::HistogramRegionSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    meter::set_aligned_region(*this, meter::histogram.region, x0, y0, x1, y1);
}

// The direction depends on write: true copies from addr into the table, as SetCSCGamma does with
// its own, and false copies from the table to addr. Component 0 stands for all components.
void StatsEngine::ComponentHistMemAccess(u32* addr, u32 offset, u32 size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    // size counts 32-bit words, not bytes.
    PELLUM_CHECK(ASSERT, size <= 768);
    TableAccess(meter::histogram_table, 0, addr, offset, size, write);
}

// The second histogram has its own switch, colour, scales and region, but reports changes through
// the same hook as the first.
void StatsEngine::Histogram0BEnable(bool on) {
    set(*this, meter::second_histogram.on(on));
    HistogramControlChanged();
}

void StatsEngine::Histogram0BConfig(eFEStatsColor color) {
    set(*this, meter::second_histogram.colour(color));
    HistogramControlChanged();
}

void StatsEngine::Histogram0BConfigGet(eFEStatsColor* color) const {
    *color = eFEStatsColor{get(*this, meter::second_histogram.colour)};
}

void StatsEngine::Histogram0BScaleOffsetSet(u32 comp, u32 scale, u16 offset) {
    bins_set(*this, meter::second_histogram, comp, scale, offset);
}

void StatsEngine::Histogram0BScaleOffsetGet(u32 comp, u32* scale, u16* offset) const {
    bins_get(*this, meter::second_histogram, comp, scale, offset);
}

void StatsEngine::Histogram0BRegionSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    meter::set_aligned_region(*this, meter::second_histogram.region, x0, y0, x1, y1);
}

// --- the colour histogram ------------------------------------------------------------------------

void StatsEngine::ColorHistogramEnable(bool on) {
    set(*this, meter::colour_histogram::on(on));
    HistogramControlChanged();
}

void StatsEngine::ColorHistogramConfig(eFEStatsColor color) {
    // The register only has one flag for the choice, so another colour would pass for YC1C2 if it
    // weren't stopped here.
    PELLUM_CHECK(PRE, color == FESTATS_COLOR_YC1C2 || color == FESTATS_COLOR_camYC1C2);
    set(*this, meter::colour_histogram::of_camera_space(color == FESTATS_COLOR_camYC1C2));
    HistogramControlChanged();
}

void StatsEngine::ColorHistogramRegionSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    meter::set_aligned_region(*this, meter::colour_histogram::region, x0, y0, x1, y1);
}

void StatsEngine::ColorHistograLumaThresholdSet(int index, u16 value) {
    // The index is signed, so both ends are tested, although the message names only the upper one.
    PELLUM_CHECK_TEXT(PRE, "index < 15", index >= 0 && index < 15);
    set(*this, whole(meter::colour_histogram::luma_threshold[index](value)));
}

// Writes four neighbouring registers as one row that starts at offset_x, so the order of the array
// must match the order of the registers. Scales are limited to 16 bits here; SetColorHistConfig
// takes 32.
void StatsEngine::ColorHistograZoomPanControl(u16 offsetX, u16 scaleX, u16 offsetY, u16 scaleY) {
    const u32 words[] = {offsetX, scaleX, offsetY, scaleY};
    set_row(*this, meter::colour_histogram::offset_x, words, 4);
}

void StatsEngine::SetColorHistConfig(const sFEStatColorHistConfig* config) {
    using namespace meter::colour_histogram;
    // The cast compiles only while both structs have the same size. It doesn't notice swapped
    // members, so a change to the order in either struct must be repeated in the other.
    const auto it = std::bit_cast<ColorHistFields>(*config);
    set_row(*this, luma_threshold, it.thresholds, zones - 1);
    set_row(*this, zone_weight, it.weights, zones);
    set(*this, whole(offset_x(it.offsetX)), whole(scale_x(it.scaleX)), whole(offset_y(it.offsetY)),
        whole(scale_y(it.scaleY)));
}

void StatsEngine::GetColorHistConfig(sFEStatColorHistConfig* config) const {
    using namespace meter::colour_histogram;
    // Zeroed so that the filler has a value too; it comes out as 0 in the caller's config.
    ColorHistFields it = {};
    get_row(*this, luma_threshold, it.thresholds, zones - 1);
    get_row(*this, zone_weight, it.weights, zones);
    it.offsetX = static_cast<u16>(get(*this, offset_x));
    it.offsetY = static_cast<u16>(get(*this, offset_y));
    it.scaleX = get(*this, scale_x);
    it.scaleY = get(*this, scale_y);
    *config = std::bit_cast<sFEStatColorHistConfig>(it);
}

void StatsEngine::ColorHistMemAccess(u32* addr, u32 offset, u32 size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    // The offset names a first entry, so it must be below 4096, while the size may reach it:
    // offset 0 with size 4096 passes, offset 4096 doesn't, even with size 0.
    PELLUM_CHECK(ASSERT, offset < 4096);
    PELLUM_CHECK(ASSERT, size <= 4096);
    TableAccess(meter::colour_histogram_table, 0, addr, offset, size, write);
}

// --- luma sums -----------------------------------------------------------------------------------

void StatsEngine::LumaRowSumEnable(bool on) { set(*this, meter::luma_sums::rows(on)); }
// Rows and columns are switched separately, but the class has just one setter for their region,
// the one below.
void StatsEngine::LumaColSumEnable(bool on) { set(*this, meter::luma_sums::columns(on)); }

void StatsEngine::LumaRowSumRegionSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    meter::set_aligned_region(*this, meter::luma_sums::region, x0, y0, x1, y1);
}

// --- thumbnails and local histograms -------------------------------------------------------------

void StatsEngine::LocalStatCCMSet(const s32* nine) {
    set_row(*this, meter::local::matrix, nine, 9);
}

void StatsEngine::LocalStatOffsetSet(const s32* in, const s32* out) {
    set_row(*this, meter::local::offset_in, in, 3);
    set_row(*this, meter::local::offset_out, out, 3);
}

void StatsEngine::LTMCoeffAvgYSet(const s16* three) {
    set_row(*this, meter::local::luma_weights, three, 3);
}

void StatsEngine::ThumbnailEnable(u32 index, bool on) {
    PELLUM_CHECK(PRE, index < MAX_THUMBNAIL_COUNT);
    set(*this, meter::local::thumbnail_on[index](on));
}

// Mode and input belong to one thumbnail, while the region and the downsampling step take no index
// and so are common to all.
void StatsEngine::ThumbnailConfig(u32 index, u32 genMode, u32 inputSel) {
    PELLUM_CHECK(PRE, index < MAX_THUMBNAIL_COUNT);
    PELLUM_CHECK(PRE, genMode < FESTATS_THUMBNAIL_GEN_TOTAL);
    PELLUM_CHECK(PRE, inputSel < FESTATS_THUMBNAIL_INPUT_TOTAL);
    set(*this, meter::local::thumbnail_mode[index](genMode),
        meter::local::thumbnail_input[index](inputSel));
}

// Goes through set_region, not through the set_aligned_region of the histograms and luma sums.
void StatsEngine::ThumbnailRegionSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    set_region(*this, meter::local::thumbnail_region, x0, y0, x1, y1);
}

// Sets the step, its middle and the reciprocal of its area together, since the last two are
// derived from the first. For 21 by 11 the step becomes 20 by 10, the middle 10 and 6, and the
// reciprocal 2^34 / 200, cut to 85899345.
void StatsEngine::ThumbnailDownsampleFactorSet(u16 x, u16 y) {
    using namespace meter::local;
    // The minimums keep the division below valid: a y of 1 would round down to 0. The smallest
    // area, 16 * 2, gives 2^29, which fits in the 32 bits of the result.
    PELLUM_CHECK(PRE, x >= 16);
    PELLUM_CHECK(PRE, y >= 2);
    // Clears the lowest bit, because the step has to be even. Even the largest area, 65534 *
    // 65534, still fits in 32 bits.
    const u32 across = x & ~1u, down = y & ~1u;
    set(*this, whole(thumbnail_step(across, down)),
        whole(thumbnail_middle((across / 2 + 1) & ~1u, (down / 2 + 1) & ~1u)),
        thumbnail_reciprocal(static_cast<u32>((1ull << 34) / (across * down))));
}

void StatsEngine::LocalHistogramEnable(bool on) { set(*this, meter::local::histogram_on(on)); }

void StatsEngine::LocalHistogramConfig(u32 inputSel) {
    set(*this, meter::local::histogram_input(inputSel));
}

void StatsEngine::LocalHistRegionSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    set_region(*this, meter::local::histogram_region, x0, y0, x1, y1);
}

// Unlike the thumbnail step, the block size is passed on without rounding, and nothing else is
// derived from it.
void StatsEngine::LocalHistogramBlockSizeSet(u16 x, u16 y) {
    PELLUM_CHECK(PRE, x >= 64);
    PELLUM_CHECK(PRE, y >= 2);
    set(*this, meter::local::histogram_block(x, y));
}
