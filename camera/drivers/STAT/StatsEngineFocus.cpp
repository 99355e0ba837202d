// The focus windows, tiles and filters.

#include "camera/drivers/STAT/engine_access.h"

namespace focus = isp::statistics::focus;
using isp::statistics::bits_of, isp::statistics::Coefficient;

namespace {

// Checks the number before the window's control fields are worked out from it, so callers can use
// the result directly. Nothing is read or written yet.
focus::Control checked_control(std::uint32_t id) {
    PELLUM_CHECK(PRE, id < FE_NUM_AF_WINDOWS);
    return focus::control(id);
}

// Sets one flag in the controls of all windows, whether they are on or not. The caller picks the
// flag with a pointer to member, such as &focus::Control::sums.
void all_windows_set(StatsEngine& engine, isp::Flag focus::Control::*flag, bool on) {
    // The flag of window 0 is the base, and first[id] steps from it to the same flag of window id.
    // This needs controls that are evenly spaced.
    const isp::Flag first = focus::control(0).*flag;
    for (std::uint32_t id = 0; id < FE_NUM_AF_WINDOWS; ++id)
        set(engine, first[id](on));
}

/// Sets each of the register's bits whose value isn't 0, and clears the others of the list.
void bits_set(StatsEngine& engine, std::uint32_t offset,
              std::initializer_list<std::pair<std::uint8_t, std::uint8_t>> bits) {
    // Starts with no bits at all and collects the list, so that the register is set once and not
    // bit by bit.
    isp::Setting all = {offset, 0, 0};
    // Any value but 0 counts as on, so 2 sets the bit just as 1 does.
    for (const auto& [bit, value] : bits)
        all = all | isp::Flag{offset, bit}(value != 0);
    set(engine, all);
}

// Turns a mode into the set of tile outputs it stands for. The masks have 21, 10 and 5 bits, and
// each lies within the one before it.
std::uint32_t tile_output_mask(eAFTileOutSelMode mode) {
    constexpr std::uint32_t masks[] = {0x1FFFFF, 0xC5F30, 0x85300};
    // A mode behind the end of the list gives 0, which selects no output.
    return mode < std::size(masks) ? masks[mode] : 0;
}

// The 3 by 3 filters exist for each space up to FEAF_SPACE_BAYER_Y, two for each. The test relies
// on that value being the last valid one in the enum.
Coefficient square_filter(eFEAF2DFitlerColorSpace space, std::uint16_t filter) {
    PELLUM_CHECK_TEXT(ASSERT, "0", space <= FEAF_SPACE_BAYER_Y && filter < 2);
    return focus::square_taps(space, filter);
}

// Returns the filter number unchanged, so that the check can stand inside the index expression of
// its callers. They pass a count of 2 for the band-pass filters and 1 for the IIR filters, where
// only filter 0 is accepted.
std::uint16_t bayer_filter(eFEAF2DFitlerColorSpace space, std::uint16_t filter, unsigned count) {
    PELLUM_CHECK_TEXT(ASSERT, "0", space == FEAF_SPACE_BAYER_Y && filter < count);
    return filter;
}

} // namespace

// --- windows -------------------------------------------------------------------------------------

void StatsEngine::AFCongfig(u32 id, bool on) {
    // Both counts are cleared even when the window is switched on. Whoever wants them must call
    // AFCountValidPixEnableSet or AFCountCamYValidPixEnableSet after this, not before.
    const focus::Control it = checked_control(id);
    set(*this, it.on(on), it.valid_count(false), it.camera_valid_count(false));
}

bool StatsEngine::IsAFWindowEnable(u32 id) const { return get(*this, checked_control(id).on); }

void StatsEngine::AFWindowCongfig(u32 id, u16 x0, u16 y0, u16 x1, u16 y1) {
    // The region isn't part of the control fields, so checked_control doesn't help here and the
    // number is checked directly.
    PELLUM_CHECK(PRE, id < FE_NUM_AF_WINDOWS);
    set_region(*this, focus::region(id), x0, y0, x1, y1);
}

void StatsEngine::AFWindowGet(u32 id, sBTRect* rect) const {
    // Both checks come before the registers are read, so a failed one leaves the rectangle
    // untouched.
    PELLUM_CHECK(PRE, rect != 0);
    PELLUM_CHECK(PRE, id < FE_NUM_AF_WINDOWS);
    *rect = get_region(*this, focus::region(id));
}

// Here windows is a set of bits, unlike the id of the setters below. 0x5 gives the modes to
// windows 0 and 2; a window whose bit is 0 keeps its modes.
void StatsEngine::AFHorzFiltSumModeSet(u16 windows, bool a, bool b, bool c, bool d) {
    // The loop ends at the last window, so bits of the mask beyond it have no effect.
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id)
        if ((windows >> id & 1) != 0)
            set(*this, focus::control(id).horizontal_modes(bits_of(a, b, c, d)));
}

void StatsEngine::AFBayerYSumModeSet(u32 id, u8 a, u8 b) {
    set(*this, checked_control(id).bayer_modes(bits_of(a, b)));
}

void StatsEngine::AFCamYSumModeSet(u32 id, u8 a, u8 b) {
    set(*this, checked_control(id).camera_modes(bits_of(a, b)));
}

// These four modes have a field apart from the two of AFBayerYSumModeSet, so a full setup of Bayer
// luma takes both calls.
void StatsEngine::AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(u32 id, u8 a, u8 b, u8 c, u8 d) {
    set(*this, checked_control(id).other_modes(bits_of(a, b, c, d)));
}

void StatsEngine::AFSumEnableSet(bool on) { all_windows_set(*this, &focus::Control::sums, on); }
void StatsEngine::AFSum2EnableSet(bool on) { all_windows_set(*this, &focus::Control::squares, on); }

// This switches the count for all windows at once. A later AFCongfig clears it again for its own
// window.
void StatsEngine::AFCountValidPixEnableSet(bool on) {
    all_windows_set(*this, &focus::Control::valid_count, on);
}

void StatsEngine::AFCountCamYValidPixEnableSet(bool on) {
    all_windows_set(*this, &focus::Control::camera_valid_count, on);
}

// --- tiles ---------------------------------------------------------------------------------------

void StatsEngine::AFTileRegisonSet(u16 x0, u16 y0, u16 x1, u16 y1) {
    isp::statistics::set_aligned_region(*this, focus::tile_region, x0, y0, x1, y1);
}

// The vertical interval comes first, the other way round from the x and y order of the region.
void StatsEngine::AFTileIntervalSet(u16 down, u16 across) {
    isp::statistics::set_interval(*this, focus::tile_interval, down, across);
}

// Replaces the whole selection: changing from the first mode to the third drops the outputs that
// only the first one has.
void StatsEngine::AFTileOutSelectSet(eAFTileOutSelMode mode) {
    set(*this, focus::tile_outputs(tile_output_mask(mode)));
}

// The integrals use the same masks as the outputs. Switching off clears all of them, whichever
// mode is given, and switching on replaces the earlier set instead of adding to it.
void StatsEngine::AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) {
    set(*this, focus::tile_integrals(on ? tile_output_mask(mode) : 0));
}

void StatsEngine::AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) {
    set(*this, focus::tile_control.horizontal_modes(bits_of(a, b, c, d)));
}

// One call for what takes two on a window: a and b go to the field of AFBayerYSumModeSet, c to f
// to that of AFBayerY_FIRBP_HIIR_VIIR_SumModeSet.
void StatsEngine::AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) {
    set(*this, focus::tile_control.bayer_modes(bits_of(a, b)),
        focus::tile_control.other_modes(bits_of(c, d, e, f)));
}

void StatsEngine::AFTileConfigCamYSumModeSet(bool a, bool b) {
    set(*this, focus::tile_control.camera_modes(bits_of(a, b)));
}

void StatsEngine::AFTileCountValidPixEnableSet(bool on) {
    set(*this, focus::tile_control.valid_count(on));
}

void StatsEngine::AFTileCountCamYValidPixEnableSet(bool on) {
    set(*this, focus::tile_control.camera_valid_count(on));
}

// --- the filters' switches -----------------------------------------------------------------------

void StatsEngine::AFInSelSet(u32 selection) { set(*this, focus::input(selection & 1)); }
// The register holds a bypass, so the switch is inverted.
void StatsEngine::AFLutEnable(bool on) { set(*this, focus::table_bypass(!on)); }

void StatsEngine::AFLutMemAccess(u32* addr, u32 offset, u32 size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    // An offset is the number of an entry and ends at 256; a size is a count and may be 257, for
    // the whole range from offset 0.
    PELLUM_CHECK(ASSERT, offset < 257);
    PELLUM_CHECK(ASSERT, size <= 257);
    TableAccess(isp::statistics::focus_table, 0, addr, offset, size, write);
}

// All six modes share one field and are replaced together, so a caller who wants to change one
// must pass the other five as well.
void StatsEngine::AFThdModeSet(u8 a, u8 b, u8 c, u8 d, u8 e, u8 f) {
    set(*this, focus::threshold_modes(bits_of(a, b, c, d, e, f)));
}

void StatsEngine::AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) {
    set(*this, focus::horizontal_on(bits_of(a, b, c, d)));
}

void StatsEngine::AFCamYFiltEnableSet(bool a, bool b) {
    set(*this, focus::camera_on(bits_of(a, b)));
}
// These are the switches of the 3 by 3 filters' outputs only in number, two for Bayer luma; the
// band-pass and IIR filters are switched by the setters that follow.
void StatsEngine::AFBayerYFiltEnableSet(bool a, bool b) {
    set(*this, focus::bayer_on(bits_of(a, b)));
}

void StatsEngine::AFBayerYBPFiltEnableSet(bool a, bool b) {
    set(*this, focus::band_pass_on(bits_of(a, b)));
}

void StatsEngine::AFBayerYHIIRFiltEnableSet(bool on) { set(*this, focus::horizontal_iir_on(on)); }
void StatsEngine::AFBayerYVIIRFiltEnableSet(bool on) { set(*this, focus::vertical_iir_on(on)); }
// Only the lowest bit of the mode is used: 2 acts like 0, and 3 like 1.
void StatsEngine::AFFiltIIRBoundarySet(u8 mode) { set(*this, focus::iir_boundary(mode & 1)); }

// Packs two pairs of bits, with the first of each pair lowest: a = 1, b = 0, c = 0, d = 1 gives
// the values 1 and 2.
void StatsEngine::AFYBPConfigSet(u8 a, u8 b, u8 c, u8 d) {
    set(*this, focus::band_pass_config((a & 1) | b << 1, (c & 1) | d << 1));
}

void StatsEngine::AFCamYOutputFunctionSet(u8 a, u8 b, u8 c, u8 d) {
    // The bit numbers have gaps, so the list names each one with its value.
    bits_set(*this, focus::camera_output, {{0, a}, {1, b}, {4, c}, {5, d}});
}

void StatsEngine::AFBayerYOutputFunctionSet(u8 a, u8 b, u8 c, u8 d, u8 e, u8 f) {
    // This list and the one in AFBayerY_FIRBP_VIIR_OutputFunctionSet share a register but no bit.
    // A change to either list must keep it that way, or one setter would undo the other.
    bits_set(*this, focus::bayer_output, {{0, a}, {1, b}, {4, c}, {8, d}, {9, e}, {12, f}});
}

void StatsEngine::AFBayerY_FIRBP_VIIR_OutputFunctionSet(u8 a, u8 b, u8 c, u8 d, u8 e, u8 f) {
    // Fills the gaps left by the list above: together the two cover bits 0 to 5 and 8 to 13.
    bits_set(*this, focus::bayer_output, {{2, a}, {3, b}, {5, c}, {10, d}, {11, e}, {13, f}});
}

// --- taps ----------------------------------------------------------------------------------------

void StatsEngine::AFHorzFiltCoefSet(const s16* sixteen) {
    // All sixteen taps go in one row, so the caller's array must be complete even if one filter is
    // to change.
    set_row(*this, focus::horizontal_taps, sixteen, 16);
}

void StatsEngine::AFHorzFiltCoefGet(s16* sixteen) const {
    get_row(*this, focus::horizontal_taps, sixteen, 16);
}

void StatsEngine::AFbayerYCSCCoeffSet(const s16* three) {
    set_row(*this, focus::luma_weights, three, 3);
}

void StatsEngine::AFbayerYCSCCoeffGet(s16* three) const {
    get_row(*this, focus::luma_weights, three, 3);
}

void StatsEngine::SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, u16 filter, const s16* nine) {
    // square_filter checks the space and the number before the first tap is written, so a bad pair
    // changes no register.
    set_row(*this, square_filter(space, filter), nine, 9);
}

void StatsEngine::GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, u16 filter, s16* nine) const {
    get_row(*this, square_filter(space, filter), nine, 9);
}

// A band-pass filter has eight taps across and three down, set by separate calls with the same
// filter number.
void StatsEngine::SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, u16 filter, const s16* eight) {
    set_row(*this, focus::band_pass_across(bayer_filter(space, filter, 2)), eight, 8);
}

void StatsEngine::GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, u16 filter, s16* eight) const {
    get_row(*this, focus::band_pass_across(bayer_filter(space, filter, 2)), eight, 8);
}

void StatsEngine::SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, u16 filter, const s16* three) {
    set_row(*this, focus::band_pass_down(bayer_filter(space, filter, 2)), three, 3);
}

void StatsEngine::GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, u16 filter, s16* three) const {
    get_row(*this, focus::band_pass_down(bayer_filter(space, filter, 2)), three, 3);
}

void StatsEngine::AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, u16 filter, const s16* six) {
    // There is one horizontal IIR filter, hence the count of 1; the filter argument must be 0.
    set_row(*this, focus::horizontal_iir[bayer_filter(space, filter, 1)], six, 6);
}

void StatsEngine::AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, u16 filter, s16* six) const {
    get_row(*this, focus::horizontal_iir[bayer_filter(space, filter, 1)], six, 6);
}

void StatsEngine::AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, u16 filter, const s16* six) {
    // Vertical taps have their own registers, but follow the same rule: six values, and filter 0
    // only.
    set_row(*this, focus::vertical_iir[bayer_filter(space, filter, 1)], six, 6);
}

void StatsEngine::AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, u16 filter, s16* six) const {
    get_row(*this, focus::vertical_iir[bayer_filter(space, filter, 1)], six, 6);
}

// --- thresholds ----------------------------------------------------------------------------------

void StatsEngine::AFHorzFiltThdSet(u32 t0, u32 t1, u32 t2, u32 t3) {
    // The array order decides which register each threshold reaches: t0 goes to the first, t3 to
    // the last.
    const u32 thresholds[] = {t0, t1, t2, t3};
    set_row(*this, focus::horizontal_threshold, thresholds, 4);
}

void StatsEngine::AFbayerYThdF0Set(u32 threshold) {
    set(*this, focus::bayer_threshold[0](threshold));
}
void StatsEngine::AFbayerYThdF1Set(u32 threshold) {
    set(*this, focus::bayer_threshold[1](threshold));
}
void StatsEngine::AFcamYThdF0Set(u32 threshold) {
    set(*this, focus::camera_threshold[0](threshold));
}
void StatsEngine::AFcamYThdF1Set(u32 threshold) {
    set(*this, focus::camera_threshold[1](threshold));
}
// The two IIR thresholds lie side by side, with the horizontal filter at index 0 and the vertical
// one at index 1.
void StatsEngine::AFhiirBayerYThdSet(u32 threshold) {
    set(*this, focus::iir_threshold[0](threshold));
}
void StatsEngine::AFviirBayerYThdSet(u32 threshold) {
    set(*this, focus::iir_threshold[1](threshold));
}

void StatsEngine::AFbayerYBPThdSet(u32 filter, u32 threshold) {
    // The number is used as an index, so it is limited to the two band-pass filters first.
    PELLUM_CHECK_TEXT(ASSERT, "0", filter < 2);
    set(*this, focus::band_pass_threshold[filter](threshold));
}

void StatsEngine::AFHorzClipThresSet(u16 red, u16 green, u16 blue) {
    // Four registers are filled from three levels, with green both first and last. Red 100, green
    // 200 and blue 300 are written as 200, 100, 300, 200.
    const u16 levels[] = {green, red, blue, green};
    set_row(*this, focus::horizontal_clip, levels, 4);
}

// The clip level takes no filter number, while the thresholds of camera luma are set for each
// filter.
void StatsEngine::AFCamYFiltClipThresSet(u16 level) { set(*this, focus::camera_clip(level)); }
void StatsEngine::AFBayerYFiltClipThresSet(u16 level) { set(*this, focus::bayer_clip(level)); }
