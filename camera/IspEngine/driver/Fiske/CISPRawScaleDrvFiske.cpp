#include "camera/IspEngine/driver/Fiske/CISPRawScaleDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"

namespace rscl = isp::raw_scaler;

CISPRawScaleDrvFiske::CISPRawScaleDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn, std::uint32_t sectionId, std::uint32_t blockOffset)
    : CISPRawScaleDrv(name, parent), regs_(pCfgIn, sectionId, blockOffset), shared_(pCfgIn, sectionId),
      scalerIndex(blockOffset != rscl::bases[0]),
      hPDP("PDP", this, pCfgIn, sectionId, rscl::bases[scalerIndex] + rscl::phase_pixel_stage),
      hBLC("BLC", this, shared_.Stage(rscl::bases[scalerIndex] + rscl::black_level_stage)) {
    Reset();
}

int CISPRawScaleDrvFiske::Unit(const char* check) const {
    PELLUM_CHECK_TEXT(ASSERT, check, regs_.Offset() == rscl::bases[scalerIndex]);
    return static_cast<int>(scalerIndex);
}

int CISPRawScaleDrvFiske::Reset() {
    set(regs_, rscl::defects::output_on(true), rscl::defects::correction_on(true), rscl::defects::mode(true));
    return 0;
}

int CISPRawScaleDrvFiske::Standby(bool) { return 0; }

void CISPRawScaleDrvFiske::IOConfig(const sRawProcIOConfig* input, const sRawProcIOConfig* /*output*/) {
    PELLUM_MESSAGE(debugLevel_, "w %d h %d\n", input->width, input->height);
    set(regs_, rscl::first_pixel(input->firstPixel), rscl::source_size(input->width, input->height));
}

void CISPRawScaleDrvFiske::SetSrcSize(std::uint32_t width, std::uint32_t height) {
    PELLUM_MESSAGE(debugLevel_, "w %d h %d\n", width, height);
    set(regs_, rscl::source_size(width, height));
    set(shared_, rscl::merge_source_size[scalerIndex](width, height));
}

void CISPRawScaleDrvFiske::SetCropSrcSize(std::uint32_t width, std::uint32_t height) {
    PELLUM_CHECK(PRE, width <= 8192 && width >= 128);
    PELLUM_CHECK(PRE, height <= 8190 && height >= 64);
}

void CISPRawScaleDrvFiske::MergeConfig(bool merge, std::uint32_t start, std::uint32_t end, std::uint32_t width, std::uint32_t height, bool) {
    if (merge)
        set(shared_, whole(rscl::merge_columns[scalerIndex](start, end)), whole(rscl::merge_source_size[scalerIndex](width, height)));
    set(shared_, rscl::merge_control(merge ? rscl::merge_on : rscl::merge_off));
}

void CISPRawScaleDrvFiske::FHSBypass(bool bypass) { set(regs_, rscl::horizontal::bypass(bypass)); }

void CISPRawScaleDrvFiske::FHSConfig(std::uint16_t inWidth, std::uint16_t outWidth) {
    using namespace rscl::horizontal;
    static constexpr std::int16_t taps[] = {2048, 2048, -1024, 0, 0};
    set(regs_, bypass(false), mode(false));
    for (std::uint32_t group = 0; group < 4; ++group)
        set_row(regs_, coefficients[5 * group], taps, std::size(taps));
    fill_row(regs_, start, 0, 5);
    set(regs_, whole(output_width(outWidth)), step(isp::scale_of(inWidth, outWidth)), end(0));
}

void CISPRawScaleDrvFiske::SLINBypass(bool bypass) { set(regs_, rscl::linearisation::bypass(bypass)); }

void CISPRawScaleDrvFiske::SlinEnable(bool on) { SLINBypass(!on); }

int CISPRawScaleDrvFiske::SLinMemAccess(eColorChannel channel, std::uint32_t* addr, std::uint32_t offset, std::uint32_t size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(ASSERT, offset == 0);
    PELLUM_CHECK(ASSERT, size <= 257);
    const int table = rscl::linearisation::table(Unit());
    PELLUM_CHECK_TEXT(ASSERT, "0", channel <= COLOR_CHANNEL_ALL);
    return regs_.Image().AccessTable(table, addr, size, 0, channel == COLOR_CHANNEL_ALL ? 0 : channel + 1, write);
}

void CISPRawScaleDrvFiske::SLinOffsetInSet(eColorChannel channel, std::int32_t offset) {
    PELLUM_CHECK_TEXT(ASSERT, "0", channel <= COLOR_CHANNEL_ALL);
    set(regs_, whole(rscl::linearisation::input_offset[channel](offset)));
}

void CISPRawScaleDrvFiske::ZeroBiasSet(std::uint16_t bias) { set(regs_, rscl::zero_bias(bias)); }

void CISPRawScaleDrvFiske::FPNRBypass(bool bypass) { set(regs_, rscl::fixed_pattern_bypass(bypass)); }

void CISPRawScaleDrvFiske::PDPBypass(bool bypass) { hPDP.PDPBypass(bypass); }

bool CISPRawScaleDrvFiske::IsPDPBypass() { return hPDP.IsPDPBypass(); }

int CISPRawScaleDrvFiske::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) { return hPDP.PDPSet(sensor, input); }

int CISPRawScaleDrvFiske::PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX, std::int32_t offsetY) { return hPDP.PDPSetParams(params, offsetX, offsetY); }

void CISPRawScaleDrvFiske::PDPSetBlackLevel(std::int16_t level) { hPDP.PDPSetBlackLevel(level); }
