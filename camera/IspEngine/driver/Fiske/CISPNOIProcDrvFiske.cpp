// The block as a whole, its matrices and gammas.

#include "camera/IspEngine/driver/Fiske/CISPNOIProcDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/default_lists.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/noise.h"

namespace {

// Whatever isn't one of the first three matrices ends at the colour correction, where the check
// accepts just NOI_PROC_CSC4. The CSC methods below find their registers through this one choice,
// so a new matrix needs a case here.
const isp::MatrixStage& matrix_of(eCNoiClrProcComponent component) {
    switch (component) {
    case NOI_PROC_CSC1: return isp::noise::to_rgb;
    case NOI_PROC_CSC2: return isp::noise::to_ycc;
    case NOI_PROC_CSC3: return isp::noise::back_to_rgb;
    default:
        PELLUM_CHECK_TEXT(ASSERT, "0", component == NOI_PROC_CSC4);
        return isp::noise::colour_correction;
    }
}

// The check admits two components; after it, everything but NOI_PROC_GAMMA1 means the second
// gamma.
const isp::GammaStage& gamma_of(eCNoiClrProcComponent component) {
    PELLUM_CHECK_TEXT(ASSERT, "0", component == NOI_PROC_GAMMA1 || component == NOI_PROC_GAMMA2);
    return component == NOI_PROC_GAMMA1 ? isp::noise::first_gamma : isp::noise::second_gamma;
}

} // namespace

CISPNOIProcDrvFiske::CISPNOIProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn)
    : CISPNOIProcDrv(name, parent), regs_(pCfgIn, isp::noise::section.id) {
    // A virtual call in a constructor runs this class's own version, and regs_ is already bound to
    // the noise section by then.
    Reset();
}

int CISPNOIProcDrvFiske::Reset() {
    // The defaults have to go first: NFBlockInit() writes its own spatial settings over them, and
    // loading afterwards would undo those.
    blocks::load(regs_, blocks::defaults::noise);
    NFBlockInit();
    return 0;
}

int CISPNOIProcDrvFiske::Standby(bool) { return 0; }

// Makes the temporal filter cover the frame from its origin. The size of the source is a separate
// setting, made by SetSrcSize().
void CISPNOIProcDrvFiske::IOConfig(const sNOIProcIOConfig* config) { CTFRegionSet(0, 0, config->width, config->height); }

void CISPNOIProcDrvFiske::SetSrcSize(std::uint32_t width, std::uint32_t height) {
    // A width that stops the firmware is traced at any level.
    PELLUM_TRACE(width < 128 || width > 4096 ? 200 : debugLevel_, " width=%d", width);
    // Both bounds are allowed, so 128 and 4096 pass.
    PELLUM_CHECK(PRE, width <= 4096 && width >= 128);
    PELLUM_CHECK(PRE, height <= 8190 && height >= 64);
    // An odd width such as 1281 fails here; the height has no such rule.
    PELLUM_CHECK(PRE, !(width & 1));
    set(regs_, isp::noise::source_size(width, height));
}

void CISPNOIProcDrvFiske::CSCBypass(eCNoiClrProcComponent component, bool bypass) { set(regs_, matrix_of(component).bypass(bypass)); }

// Offsets go in before the coefficients and out after them, so a matrix has a set for either side.
void CISPNOIProcDrvFiske::CSCOffsetSet(eCNoiClrProcComponent component, const std::int32_t* in, const std::int32_t* out) { blocks::set_matrix_offsets(regs_, matrix_of(component), in, out); }

void CISPNOIProcDrvFiske::CSCOffsetGet(eCNoiClrProcComponent component, std::int32_t* in, std::int32_t* out) { get_offsets(regs_, matrix_of(component), in, out); }

// Nine coefficients are read from coeffs, enough for a 3 by 3 matrix.
void CISPNOIProcDrvFiske::CSCCoefficientsSet(eCNoiClrProcComponent component, const std::int16_t* coeffs) { set_row(regs_, matrix_of(component).coefficients, coeffs, 9); }

void CISPNOIProcDrvFiske::CSCCoefficientsGet(eCNoiClrProcComponent component, std::int16_t* coeffs) { get_row(regs_, matrix_of(component).coefficients, coeffs, 9); }

// The lower limits are signed and the upper ones aren't, here and in CSCClipGet().
void CISPNOIProcDrvFiske::CSCClipSet(eCNoiClrProcComponent component, const std::int32_t* min, const std::uint32_t* max) { set_clips(regs_, matrix_of(component), min, max); }

void CISPNOIProcDrvFiske::CSCClipGet(eCNoiClrProcComponent component, std::int32_t* min, std::uint32_t* max) { get_clips(regs_, matrix_of(component), min, max); }

void CISPNOIProcDrvFiske::CSCClipCountGet(eCNoiClrProcComponent component, std::uint32_t* low, std::uint32_t* high) { get_clip_counts(regs_, matrix_of(component), low, high); }

void CISPNOIProcDrvFiske::GammaBypass(eCNoiClrProcComponent component, bool bypass) { set(regs_, gamma_of(component).bypass(bypass)); }

// The component picks just the table; offset, colour, size and direction go on to the shared curve
// access, whose result is returned.
int CISPNOIProcDrvFiske::GammaMemAccess(eCNoiClrProcComponent component, std::uint16_t* addr, std::uint16_t offset, std::uint16_t colour, std::uint16_t size, bool write) { return blocks::access_curve(regs_, gamma_of(component).table, addr, offset, colour, size, write); }
