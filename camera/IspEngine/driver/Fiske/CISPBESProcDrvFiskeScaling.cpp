// Geometry, formats and coefficients.

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/records/pipeline/outputs.h"

namespace bes = isp::back_end_scaler;

namespace {

// Coefficients in one bank. The phases of scaler 0 stand for both scalers, luma and chroma, so
// their banks must have the same size.
constexpr std::uint32_t bes_bank_size = isp::Scaler::taps * bes::scalers[0].phases;

} // namespace

// The register has a bypass bit, so the switch goes in inverted.
void CISPBESProcDrvFiske::EnableScaler(bool enable, std::uint8_t scalerSel) {
    if (IsScaler(scalerSel, __func__)) set(regs_, bes::scalers[scalerSel].bypass(!enable));
}

// Drops an index out of range without a log, unlike EnableScaler.
void CISPBESProcDrvFiske::SetSrcSize(std::uint32_t width, std::uint32_t height,
                                     std::uint8_t scalerSel) {
    if (scalerSel < std::size(bes::scalers))
        set(regs_, bes::scalers[scalerSel].source_size(width, height));
}

// Positions go in the upper 16 bits: x = 10 is written as 0xA0000. A start of 65536 or more would
// be shifted out.
void CISPBESProcDrvFiske::SetScalerCropStart(std::uint32_t x, std::uint32_t y,
                                             std::uint8_t scalerSel) {
    PELLUM_CHECK_TEXT(ASSERT, "0", scalerSel < std::size(bes::scalers));
    set(regs_, bes::scalers[scalerSel].crop_x(x << 16), bes::scalers[scalerSel].crop_y(y << 16));
}

void CISPBESProcDrvFiske::SetDDAStep(std::uint32_t hStep, std::uint32_t vStep,
                                     std::uint8_t scalerSel) {
    if (scalerSel >= std::size(bes::scalers)) return;
    set(regs_, bes::scalers[scalerSel].step_x(hStep), bes::scalers[scalerSel].step_y(vStep));
}

// The fields hold the count less one, so 5 taps are written as 4, for luma and chroma alike. The
// count must be at least 1.
void CISPBESProcDrvFiske::SetScalerVertNumTap(eBESProcScl_Config_VertNumTap taps,
                                              std::uint8_t scalerSel) {
    PELLUM_MESSAGE(debugLevel_, "SetScalerVertNumTap(): VertNumTap = %d, scalerSel = %d.\n", taps,
                   scalerSel);
    if (!IsScaler(scalerSel, __func__)) return;
    set(regs_, bes::scalers[scalerSel].luma_taps(taps - 1),
        bes::scalers[scalerSel].chroma_taps(taps - 1));
}

// Checks the request, writes formats and size for one scaler, then derives its scaling if asked.
// The size register includes extraLines but the scale doesn't: an outHeight of 1080 with 8 extra
// lines writes 1088 and still scales to 1080.
void CISPBESProcDrvFiske::SetOutputPictureSizeFormat(
    std::uint16_t inWidth, std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight,
    std::uint16_t extraLines, eBESProcOutputFormat outFormat, std::uint8_t chromaOffsetH,
    std::uint8_t chromaOffsetV, std::uint8_t scl, bool updateScaling, std::uint8_t sharpnessKnob,
    eDMAPixelFormat inFormat, bool) {
    PELLUM_CHECK(PRE, inWidth != 0);
    PELLUM_CHECK(PRE, inHeight != 0);
    // Chroma in 4:2:0 has half the width and height, so an odd size would leave half a sample.
    PELLUM_CHECK(PRE, outWidth % 2 == 0);
    PELLUM_CHECK(PRE, outHeight % 2 == 0);
    PELLUM_CHECK(PRE, outWidth >= 128);
    PELLUM_CHECK(PRE, outHeight >= 64);
    PELLUM_CHECK(PRE, sharpnessKnob <= MAX_SCALER_SHARPNESS_KNOB_LEVEL);
    PELLUM_MESSAGE(debugLevel_, "scl=%d: in:(%d,%d), out:(%d,%d), outFormat=%d\n", scl, inWidth,
                   inHeight, outWidth, outHeight, outFormat);
    // The format tests here and below rest on the order of the enum values, so a new format has to
    // be placed in the matching range.
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      inFormat >= DMA_PIXEL_FORMAT_YCC4228_1PLANE &&
                          inFormat <= DMA_PIXEL_FORMAT_YCC42010_2PLANE);
    PELLUM_MESSAGE(debugLevel_, "BES/AuxScl Proc Output Format %d \n", outFormat);
    PELLUM_CHECK_TEXT(ASSERT, "0", outFormat <= BES_PROC_OUTPUT_Y);

    const bool in420 = inFormat >= DMA_PIXEL_FORMAT_YCC4208_2PLANE;
    // Output of luma alone counts as 4:2:0 here because of its place in the enum; the call to
    // SetScaling takes it out again.
    const bool out420 = outFormat >= BES_PROC_OUTPUT_YCC420;
    // Scaler 0 feeds from the warp, which can't produce these two 4:2:2 outputs.
    if (scl == 0 &&
        (outFormat == BES_PROC_OUTPUT_YCC422 || outFormat == BES_PROC_OUTPUT_YCC422_10)) {
        PELLUM_ERROR(debugLevel_, "Does not support 1 plane for Brune WARP\n");
        PELLUM_CHECK(ASSERT, 0);
    }
    // Input in 4:2:0 can't become 4:2:2, which needs twice the chroma lines; the other direction
    // is allowed.
    PELLUM_CHECK(ASSERT, (!in420) || (in420 == out420));
    if (!IsScaler(scl, __func__)) return;

    // The lowest bit of a chroma offset is what counts, and the vertical one applies to 4:2:0
    // output alone: a chromaOffsetV of 3 gives 1 there and 0 for 4:2:2.
    const bes::BackEndScaler& it = bes::scalers[scl];
    set(regs_, it.output_420(out420), it.input_420(in420), it.chroma_offset_x(chromaOffsetH & 1),
        it.chroma_offset_y(out420 && (chromaOffsetV & 1)),
        it.output_size(outWidth, outHeight + extraLines));
    // Takes back what SetAuxSclPyrConfig may have set, so the pyramid must be configured after
    // this call.
    if (scl == 1) set(regs_, bes::pyramid::chroma_output(false));
    // The scales are capped at largest_step; there is no lower cap, and one below 0x4000 fails the
    // checks in SetScaling.
    if (updateScaling)
        SetScaling(std::min(isp::scale_of(inWidth, outWidth), isp::largest_step),
                   std::min(isp::scale_of(inHeight, outHeight), isp::largest_step),
                   out420 && outFormat != BES_PROC_OUTPUT_Y, scl);
}

// Writes the steps on each call, but a coefficient bank just when another table is chosen for it,
// which saves long runs of register writes.
void CISPBESProcDrvFiske::SetScaling(std::uint32_t hScale, std::uint32_t vScale, bool halfChroma,
                                     std::uint8_t scalerSel) {
    const AlgoMisc& calculators = blocks::calculators();
    PELLUM_CHECK(ASSERT, hScale >= 0x4000);
    PELLUM_CHECK(ASSERT, vScale >= 0x4000);
    SetDDAStep(hScale, vScale, scalerSel);

    const auto load = [&](std::uint8_t& held, std::uint32_t scale,
                          std::initializer_list<isp::Signed> banks) {
        std::uint8_t index;
        const std::int16_t* const coeffs = calculators.GetBESCoeffs(scale, index);
        // The exchange records the new index and gives back the old one: going from 0xFF to 4
        // writes the banks, and a second 4 returns here.
        if (std::exchange(held, index) == index) return;
        for (const isp::Signed& bank : banks)
            set_row(regs_, bank, coeffs, bes_bank_size);
    };
    const isp::Scaler& it = bes::scalers[scalerSel];
    Loaded& loaded = loaded_[scalerSel];
    // The horizontal ratio is the same for luma and chroma, so one index decides for both banks.
    load(loaded.horizontal, hScale, {it.luma_horizontal, it.chroma_horizontal});
    load(loaded.lumaVertical, vScale, {it.luma_vertical});
    // 4:2:0 output has half the chroma lines, so the table is picked for twice the scale: 0x18000
    // becomes 0x30000. The step register still gets vScale itself.
    load(loaded.chromaVertical, halfChroma ? 2 * vScale : vScale, {it.chroma_vertical});
}

// The register holds the index of the last level: 4 levels write 3. A count of 0 is raised to 1
// first, so that the subtraction can't wrap.
void CISPBESProcDrvFiske::SetAuxSclPyrConfig(bool enable, bool chroma, std::uint32_t levels) {
    using namespace bes::pyramid;
    set(regs_, last_level(std::max(levels, 1u) - 1), chroma_bypass(!chroma), bypass(!enable));
    // Overrides the 4:2:0 flag that SetOutputPictureSizeFormat wrote for scaler 1. Without chroma,
    // both fields keep their values.
    if (chroma) set(regs_, bes::scalers[1].output_420(false), chroma_output(true));
}

// The three flags are joined and written as one word, so a caller has to give the right value for
// each, even to change one.
void CISPBESProcDrvFiske::SetBesProcTileConfig(std::uint8_t scalerSel, bool bOut420, bool bIn420,
                                               bool compressed) {
    // The same rule as for the picture formats: 4:2:0 input needs 4:2:0 output.
    PELLUM_CHECK(ASSERT, !bOut420 ? !bIn420 : bOut420);
    if (scalerSel >= std::size(bes::scalers)) return;
    const bes::BackEndScaler& it = bes::scalers[scalerSel];
    set(regs_, whole(it.tiles_compressed(compressed) | it.tiles_input_420(bIn420) |
                     it.tiles_output_420(bOut420)));
}

// The warp's configuration is that of scaler 0, and the word replaces it as given.
void CISPBESProcDrvFiske::SetWarpConfig(std::uint32_t word) {
    set(regs_, bes::scalers[0].config(word));
}
std::uint32_t CISPBESProcDrvFiske::GetWarpConfig() { return get(regs_, bes::scalers[0].config); }
// The auxiliary counterpart, on scaler 1.
void CISPBESProcDrvFiske::SetAuxSclConfig(std::uint32_t word) {
    set(regs_, bes::scalers[1].config(word));
}
std::uint32_t CISPBESProcDrvFiske::GetAuxSclConfig() { return get(regs_, bes::scalers[1].config); }

// Subtracts the ISP's base to turn the absolute address into a register offset, so base + 0x100
// gives 0x100. The address has to be the start of a bank, since a full bank is moved.
void CISPBESProcDrvFiske::ScalerCoeffAccess(std::int16_t* coeffs, std::uint64_t address,
                                            bool write) {
    access_row(regs_, isp::Signed{static_cast<std::uint32_t>(address - QISP_BASE_ADDR(0)), 0, 16},
               coeffs, bes_bank_size, write);
}

// In this and the next three methods, coeffs must span bes_bank_size values. What they write isn't
// noted in loaded_, so SetScaling still compares with the index it loaded last.
void CISPBESProcDrvFiske::ScalerCoeffYHorzAccess(std::int16_t* coeffs, std::uint8_t scalerSel,
                                                 bool write) {
    if (IsScaler(scalerSel, __func__))
        access_row(regs_, bes::scalers[scalerSel].luma_horizontal, coeffs, bes_bank_size, write);
}

void CISPBESProcDrvFiske::ScalerCoeffYVertAccess(std::int16_t* coeffs, std::uint8_t scalerSel,
                                                 bool write) {
    if (IsScaler(scalerSel, __func__))
        access_row(regs_, bes::scalers[scalerSel].luma_vertical, coeffs, bes_bank_size, write);
}

void CISPBESProcDrvFiske::ScalerCoeffCHHorzAccess(std::int16_t* coeffs, std::uint8_t scalerSel,
                                                  bool write) {
    if (IsScaler(scalerSel, __func__))
        access_row(regs_, bes::scalers[scalerSel].chroma_horizontal, coeffs, bes_bank_size, write);
}

// This is the bank that SetScaling fills by the doubled scale for 4:2:0 output.
void CISPBESProcDrvFiske::ScalerCoeffCHVertAccess(std::int16_t* coeffs, std::uint8_t scalerSel,
                                                  bool write) {
    if (IsScaler(scalerSel, __func__))
        access_row(regs_, bes::scalers[scalerSel].chroma_vertical, coeffs, bes_bank_size, write);
}
