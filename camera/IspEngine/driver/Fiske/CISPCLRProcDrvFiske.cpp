// The block as a whole, its switches and its colour stages.

#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/default_lists.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/colour.h"

namespace clr = isp::colour;

namespace {

// Reads one gain per colour of the stage and hands it on without a range check, so the caller
// answers for both the array's length and its values.
void set_rgb_gains(const ImageRegisters& registers, const isp::GainStage& stage, const std::uint32_t* gains) {
    for (std::uint32_t i = 0; i < stage.colours; ++i)
        set(registers, stage.gain[i](gains[i]));
}

// Checks the values of all colours first and writes them afterwards in one call. Both arrays need
// an entry for each colour of the stage.
void set_gain_offsets(const ImageRegisters& registers, const isp::GainStage& stage, const std::int32_t* preGain, const std::int32_t* postGain) {
    for (std::uint32_t i = 0; i < stage.colours; ++i) {
        // The limits are those of a signed 17-bit number, so -65536 passes and 65536 does not.
        PELLUM_CHECK(PRE, (preGain[i] >= -65536) && (preGain[i] <= 65535));
        PELLUM_CHECK(PRE, (postGain[i] >= -65536) && (postGain[i] <= 65535));
    }
    set_offsets(registers, stage, preGain, postGain);
}

// The lower clip is signed and may go below zero; the upper one is unsigned, from 0 to 65535, and
// so needs just one comparison.
void set_gain_clips(const ImageRegisters& registers, const isp::GainStage& stage, const std::int32_t* min, const std::uint32_t* max) {
    for (std::uint32_t i = 0; i < stage.colours; ++i) {
        PELLUM_CHECK(PRE, (min[i] >= -65536) && (min[i] <= 65535));
        PELLUM_CHECK(PRE, max[i] < 65536);
    }
    set_clips(registers, stage, min, max);
}

} // namespace

// regs_ is built before the two gain stages, which are given their parts of it. Reset comes last,
// as it writes through regs_, so a new object already has the defaults loaded.
CISPCLRProcDrvFiske::CISPCLRProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn)
    : CISPCLRProcDrv(name, parent), regs_(pCfgIn, clr::section.id),
      hGOC1("GOC1", this, regs_.Stage(clr::first_gain_stage), isp::GainStage::rgb(0)),
      hGOC2("GOC2", this, regs_.Stage(clr::second_gain_stage), isp::GainStage::rgb(0)) {
    Reset();
}

// Puts the block in its starting state, both at construction and on a later call. The result is 0
// in all cases.
int CISPCLRProcDrvFiske::Reset() {
    // Has to come first: the list is loaded over the registers, and the calls below then have the
    // last word on what they set.
    blocks::load(regs_, blocks::defaults::colour);
    YSHInit();
    SBMBypass(true);
    HPPBypass(true);
    return 0;
}

// Changes nothing for either argument and reports 0.
int CISPCLRProcDrvFiske::Standby(bool) { return 0; }

void CISPCLRProcDrvFiske::CPPBypass(bool bypass) { set(regs_, clr::chroma_bypass(bypass)); }
void CISPCLRProcDrvFiske::CPPHueSatLutEnable(bool on) { set(regs_, clr::hue_table_on(on)); }
void CISPCLRProcDrvFiske::HDECBypass(bool bypass) { set(regs_, clr::decimation_bypass(bypass)); }

// The route is on just when the bypass is off. Writing both from one argument keeps them from
// contradicting each other.
void CISPCLRProcDrvFiske::TileBypass(bool bypass) { set(regs_, clr::tiles::route(!bypass), clr::tiles::bypass(bypass)); }

// Just the lowest bit of mode counts: 2 acts as 0, and 3 as 1.
void CISPCLRProcDrvFiske::TileConfig(std::uint32_t mode, bool is420) { set(regs_, clr::tiles::mode(mode & 1), clr::tiles::is_420(is420)); }

// --- gains --------------------------------------------------------------------------------------

void CISPCLRProcDrvFiske::GOC1Bypass(bool bypass) { hGOC1.Enable(!bypass); }
// Reads through the stage object and yields 16-bit gains, whereas GOC1GainsSet takes 32-bit ones
// and writes to the registers itself.
void CISPCLRProcDrvFiske::GOC1GainsGet(std::uint16_t* gains) { hGOC1.GainGet(gains); }

void CISPCLRProcDrvFiske::GOC1GainsSet(const std::uint32_t* gains) { set_rgb_gains(regs_, clr::first_gain, gains); }

// The range checks in set_gain_offsets apply to both arrays before anything is written.
void CISPCLRProcDrvFiske::GOC1OffsetSet(const std::int32_t* preGain, const std::int32_t* postGain) { set_gain_offsets(regs_, clr::first_gain, preGain, postGain); }

// Fills the caller's arrays, which need room for the stage's colours.
void CISPCLRProcDrvFiske::GOC1OffsetGet(std::int32_t* preGain, std::int32_t* postGain) { get_offsets(regs_, clr::first_gain, preGain, postGain); }

void CISPCLRProcDrvFiske::GOC1ClipSet(const std::int32_t* min, const std::uint32_t* max) { set_gain_clips(regs_, clr::first_gain, min, max); }

void CISPCLRProcDrvFiske::GOC1ClipGet(std::int32_t* min, std::uint32_t* max) { get_clips(regs_, clr::first_gain, min, max); }

void CISPCLRProcDrvFiske::GOC1ClipCountGet(std::uint32_t* low, std::uint32_t* high) { get_clip_counts(regs_, clr::first_gain, low, high); }

// The stage object counts in the opposite sense, hence the negation: a bypass of true disables it.
void CISPCLRProcDrvFiske::GOC2Bypass(bool bypass) { hGOC2.Enable(!bypass); }
void CISPCLRProcDrvFiske::GOC2GainsGet(std::uint16_t* gains) { hGOC2.GainGet(gains); }

// The second stage repeats the first with clr::second_gain, using the same helpers, so a change to
// a helper reaches both.
void CISPCLRProcDrvFiske::GOC2GainsSet(const std::uint32_t* gains) { set_rgb_gains(regs_, clr::second_gain, gains); }

void CISPCLRProcDrvFiske::GOC2OffsetSet(const std::int32_t* preGain, const std::int32_t* postGain) { set_gain_offsets(regs_, clr::second_gain, preGain, postGain); }

void CISPCLRProcDrvFiske::GOC2OffsetGet(std::int32_t* preGain, std::int32_t* postGain) { get_offsets(regs_, clr::second_gain, preGain, postGain); }

// Has the same limits as the first stage: lower clips from -65536 to 65535, upper ones below
// 65536.
void CISPCLRProcDrvFiske::GOC2ClipSet(const std::int32_t* min, const std::uint32_t* max) { set_gain_clips(regs_, clr::second_gain, min, max); }

void CISPCLRProcDrvFiske::GOC2ClipGet(std::int32_t* min, std::uint32_t* max) { get_clips(regs_, clr::second_gain, min, max); }

void CISPCLRProcDrvFiske::GOC2ClipCountGet(std::uint32_t* low, std::uint32_t* high) { get_clip_counts(regs_, clr::second_gain, low, high); }

// --- matrices -----------------------------------------------------------------------------------

void CISPCLRProcDrvFiske::CCMBypass(bool bypass) { set(regs_, clr::correction.bypass(bypass)); }

// Takes exactly nine coefficients from coeffs, with no range check at this level.
void CISPCLRProcDrvFiske::CCMCoefficientsSet(const std::int16_t* coeffs) { set_row(regs_, clr::correction.coefficients, coeffs, 9); }

// coeffs must have room for nine values.
void CISPCLRProcDrvFiske::CCMCoefficientsGet(std::int16_t* coeffs) { get_row(regs_, clr::correction.coefficients, coeffs, 9); }

// Unlike the gain stages' offsets, these are passed on without a check here.
void CISPCLRProcDrvFiske::CCMOffsetSet(const std::int32_t* in, const std::int32_t* out) { blocks::set_matrix_offsets(regs_, clr::correction, in, out); }

void CISPCLRProcDrvFiske::CCMOffsetGet(std::int32_t* in, std::int32_t* out) { get_offsets(regs_, clr::correction, in, out); }

// The limits that set_gain_clips applies to the gain stages are not applied here, so the caller
// must supply values that fit.
void CISPCLRProcDrvFiske::CCMClipSet(const std::int32_t* min, const std::uint32_t* max) { set_clips(regs_, clr::correction, min, max); }

void CISPCLRProcDrvFiske::CCMClipGet(std::int32_t* min, std::uint32_t* max) { get_clips(regs_, clr::correction, min, max); }

void CISPCLRProcDrvFiske::CCMClipCountGet(std::uint32_t* low, std::uint32_t* high) { get_clip_counts(regs_, clr::correction, low, high); }

void CISPCLRProcDrvFiske::CSCBypass(bool bypass) { set(regs_, clr::to_ycc.bypass(bypass)); }

// As for the other matrix, nine values are read; only the register group differs.
void CISPCLRProcDrvFiske::CSCCoefficientsSet(const std::int16_t* coeffs) { set_row(regs_, clr::to_ycc.coefficients, coeffs, 9); }

void CISPCLRProcDrvFiske::CSCCoefficientsGet(std::int16_t* coeffs) { get_row(regs_, clr::to_ycc.coefficients, coeffs, 9); }

void CISPCLRProcDrvFiske::CSCOffsetSet(const std::int32_t* in, const std::int32_t* out) { blocks::set_matrix_offsets(regs_, clr::to_ycc, in, out); }

void CISPCLRProcDrvFiske::CSCOffsetGet(std::int32_t* in, std::int32_t* out) { get_offsets(regs_, clr::to_ycc, in, out); }

// Passes the limits on unchecked, as CCMClipSet does.
void CISPCLRProcDrvFiske::CSCClipSet(const std::int32_t* min, const std::uint32_t* max) { set_clips(regs_, clr::to_ycc, min, max); }

void CISPCLRProcDrvFiske::CSCClipGet(std::int32_t* min, std::uint32_t* max) { get_clips(regs_, clr::to_ycc, min, max); }

void CISPCLRProcDrvFiske::CSCClipCountGet(std::uint32_t* low, std::uint32_t* high) { get_clip_counts(regs_, clr::to_ycc, low, high); }

// --- tables -------------------------------------------------------------------------------------

void CISPCLRProcDrvFiske::GammaBypass(bool bypass) { set(regs_, clr::gamma.bypass(bypass)); }
// Asks the register and not a stored flag, so the answer also covers what Reset loaded.
bool CISPCLRProcDrvFiske::IsGammaBypass() { return get(regs_, clr::gamma.bypass); }

// One buffer serves both directions, chosen by write. The result is that of access_curve, passed
// on unchanged.
int CISPCLRProcDrvFiske::GammaMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t component, std::uint16_t size, bool write) { return blocks::access_curve(regs_, clr::gamma.table, addr, offset, component, size, write); }

void CISPCLRProcDrvFiske::CLUTBypass(bool bypass) { set(regs_, clr::look_up::bypass(bypass)); }
bool CISPCLRProcDrvFiske::IsCLUTBypass() { return get(regs_, clr::look_up::bypass); }

void CISPCLRProcDrvFiske::CLutConfig(bool first, bool second) { set(regs_, clr::look_up::first_option(first), clr::look_up::second_option(second)); }

// in goes to the first offset and out to the second, three values each.
void CISPCLRProcDrvFiske::CLutOffsetSet(const std::int32_t* in, const std::int32_t* out) {
    set_row(regs_, clr::look_up::first_offset, in, 3);
    set_row(regs_, clr::look_up::second_offset, out, 3);
}

// The limits on offset and size are checked apart and not as a sum, so the caller must see that
// the two together stay within the table.
int CISPCLRProcDrvFiske::CLutMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size, eClrProcCLUT_CLUTMemConfig_Component component, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset <= 16912);
    PELLUM_CHECK(PRE, size <= 4913);
    // AccessTable takes size before offset, the reverse of this method's order. Both have the same
    // type, so a swap would compile unnoticed.
    return regs_.Image().AccessTable(clr::look_up::table, addr, size, offset, component, write);
}

// Works like CLutMemAccess on the smaller table: a size of 65 passes and 66 does not, and offsets
// run from 0 to 64. Here too the sum is left to the caller.
int CISPCLRProcDrvFiske::CLutPreGammaAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size, eClrProcCLUT_PreGammaMemConfig_Component component, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset <= 64);
    PELLUM_CHECK(PRE, size <= 65);
    // Size goes before offset here as well.
    return regs_.Image().AccessTable(clr::look_up::gamma_table, addr, size, offset, component, write);
}
