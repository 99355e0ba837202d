// Histograms and thumbnails.

#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/colour.h"

namespace hist = isp::colour::histogram;
namespace b_hist = isp::colour::b_histogram;
namespace local_hist = isp::colour::local_histograms;
namespace global_hist = isp::colour::global_histogram;
namespace thumbnails = isp::colour::thumbnails;

namespace {

void set_inner_region(const ImageRegisters& registers, isp::Region region, std::uint32_t startX, std::uint32_t startY, std::uint32_t endX, std::uint32_t endY) {
    const std::uint32_t start = region.start((startX + 3) & ~3u, (startY + 3) & ~3u).bits;
    const std::uint32_t end = region.end(endX & ~3u, endY & ~3u).bits;
    PELLUM_CHECK_TEXT(ASSERT, "endXY.f.EndX > startXY.f.StartX", region.end.x.of(end) > region.start.x.of(start));
    PELLUM_CHECK_TEXT(ASSERT, "endXY.f.EndY > startXY.f.StartY", region.end.y.of(end) > region.start.y.of(start));
    set_region(registers, region, start, start >> 16, end, end >> 16);
}

} // namespace

void CISPCLRProcDrvFiske::HistBypass(bool bypass) { set(regs_, hist::bypass(bypass)); }
bool CISPCLRProcDrvFiske::IsHistBypass() { return get(regs_, hist::bypass); }

// The block has one place for it.
void CISPCLRProcDrvFiske::HistConfig(eCLRProcHistLocation) { HistBypass(IsHistBypass()); }

void CISPCLRProcDrvFiske::HistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { set_inner_region(regs_, hist::region, startX, startY, endX, endY); }

void CISPCLRProcDrvFiske::HistRegionGet(sBTRect* rect) { *rect = get_region(regs_, hist::region); }

void CISPCLRProcDrvFiske::HistScaleOffsetSet(const std::uint32_t* scale, const std::int32_t* offset) {
    for (std::uint32_t i = 0; i < 3; ++i)
        set(regs_, hist::offsets[i](offset[i]), hist::scales[i](scale[i]));
}

void CISPCLRProcDrvFiske::HistScaleOffsetGet(std::uint32_t* scale, std::int32_t* offset) {
    get_row(regs_, hist::scales, scale, 3);
    get_row(regs_, hist::offsets, offset, 3);
}

int CISPCLRProcDrvFiske::HistMemAccess(std::uint32_t* addr, std::uint16_t offset, std::uint16_t size) { return regs_.Image().AccessTable(hist::table, addr, size, offset, 0, false); }

void CISPCLRProcDrvFiske::BHistBypass(bool bypass) { set(regs_, b_hist::bypass(bypass)); }

void CISPCLRProcDrvFiske::BHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { set_inner_region(regs_, b_hist::region, startX, startY, endX, endY); }

void CISPCLRProcDrvFiske::BHistRegionGet(sBTRect* rect) { *rect = get_region(regs_, b_hist::region); }

int CISPCLRProcDrvFiske::BHistMemAccess(std::uint32_t* addr, std::uint16_t offset, std::uint16_t size) { return regs_.Image().AccessTable(b_hist::table, addr, size, offset, 0, false); }

// --- for tone mapping ---------------------------------------------------------------------------

void CISPCLRProcDrvFiske::LocalHistogramEnable(bool on) { set(regs_, local_hist::on(on)); }

void CISPCLRProcDrvFiske::LocalHistogramConfig(eCLRProcHITHLocalHistInputSel sel) { set(regs_, local_hist::input(sel)); }

void CISPCLRProcDrvFiske::LocalHistogramShiftSet(std::uint8_t shift) { set(regs_, local_hist::count_shift(shift)); }

void CISPCLRProcDrvFiske::LocalHistogramBlockSizeSet(std::uint16_t x, std::uint16_t y) { LocalHistogramBlockSizeSet(x, y, x, y); }

void CISPCLRProcDrvFiske::LocalHistogramBlockSizeSet(std::uint16_t x, std::uint16_t y, std::uint16_t strideX, std::uint16_t strideY) {
    PELLUM_CHECK(PRE, x >= 64);
    PELLUM_CHECK(PRE, y >= 2);
    PELLUM_CHECK(PRE, (strideX << 1) >= x);
    PELLUM_CHECK(PRE, (strideY << 1) >= y);
    set(regs_, local_hist::block_size(x, y), whole(local_hist::block_stride(strideX, strideY)));
}

void CISPCLRProcDrvFiske::LocalHistogramOffsetScaleSet(std::uint16_t offset, std::uint16_t scale) { set(regs_, local_hist::offset(offset), local_hist::scale(scale)); }

void CISPCLRProcDrvFiske::LocalHistogramOffsetScaleGet(std::uint16_t* offset, std::uint16_t* scale) {
    *offset = static_cast<std::uint16_t>(get(regs_, local_hist::offset));
    *scale = static_cast<std::uint16_t>(get(regs_, local_hist::scale));
}

void CISPCLRProcDrvFiske::LocalHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { set_region(regs_, local_hist::region, startX, startY, endX, endY); }

void CISPCLRProcDrvFiske::LocalHistRegionGet(sBTRect* rect) { *rect = get_region(regs_, local_hist::region); }

void CISPCLRProcDrvFiske::GlobalHistogramEnable(bool on) { set(regs_, global_hist::on(on)); }

void CISPCLRProcDrvFiske::GlobalHistogramOffsetScaleSet(const std::uint16_t* offsets, const std::uint16_t* scales) {
    set_row(regs_, global_hist::offsets, offsets, 4);
    set_row(regs_, global_hist::scales, scales, 4);
}

void CISPCLRProcDrvFiske::GlobalHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { set_region(regs_, global_hist::region, startX, startY, endX, endY); }

void CISPCLRProcDrvFiske::GlobalHistRegionGet(sBTRect* rect) { *rect = get_region(regs_, global_hist::region); }

void CISPCLRProcDrvFiske::ThumbnailEnable(std::uint16_t index, bool on) {
    PELLUM_CHECK_TEXT(PRE, "index < FESTATS_THUMBNAIL_INPUT_TOTAL", index < thumbnails::count);
    set(regs_, thumbnails::on[index](on));
}

void CISPCLRProcDrvFiske::ThumbnailConfig(std::uint16_t index, eCLRProcHITHThumbnailGenSel genMode, eCLRProcHITHThumbnailInputSel inputSel) {
    PELLUM_CHECK_TEXT(PRE, "index < HITH_THUMBNAIL_INPUT_TOTAL", index < thumbnails::count);
    PELLUM_CHECK(PRE, genMode < HITH_THUMBNAIL_GEN_TOTAL);
    PELLUM_CHECK(PRE, inputSel < HITH_THUMBNAIL_INPUT_TOTAL);
    set(regs_, thumbnails::input[index](inputSel), thumbnails::mode[index](genMode));
}

void CISPCLRProcDrvFiske::ThumbnailRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { set_region(regs_, thumbnails::region, startX, startY, endX, endY); }

void CISPCLRProcDrvFiske::ThumbnailRegionGet(sBTRect* rect) { *rect = get_region(regs_, thumbnails::region); }

void CISPCLRProcDrvFiske::ThumbnailDownsampleFactorSet(std::uint16_t x, std::uint16_t y) {
    PELLUM_CHECK(PRE, x >= 16);
    PELLUM_CHECK(PRE, y >= 2);
    const std::uint32_t width = x & ~1u, height = y & ~1u;
    set(regs_, whole(thumbnails::cell_size(width, height)), whole(thumbnails::first_centre((width / 2 + 1) & ~1u, (height / 2 + 1) & ~1u)),
        thumbnails::cell_reciprocal(isp::ratio(1, width * height)));
}
