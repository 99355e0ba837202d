// The block as a whole, and what it passes on to the raw scalers.

#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/default_lists.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"

namespace rscl = isp::raw_scaler;

CISPRawProcDrvFiske::CISPRawProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn)
    : CISPRawProcDrv(name, parent), regs_(blocks::whole_image(pCfgIn, rscl::merge_control.offset)),
      hRScl0("RSCL0", this, pCfgIn, rscl::merge.id, rscl::bases[0]),
      hRScl1("RSCL1", this, pCfgIn, rscl::merge.id, rscl::bases[1]),
      wbg_("WBG", this, regs_.Stage(isp::bayer::white_balance_stage)),
      lsc_("LSC", this, regs_.Stage(isp::bayer::shading_stage)) {
    hWBG = &wbg_;
    hLSC = &lsc_;
    Reset();
}

int CISPRawProcDrvFiske::Reset() {
    using namespace blocks::defaults;
    for (const List& list : {raw_scalers, bayer, demosaic})
        blocks::load(regs_, list);
    hRScl0.Reset();
    hRScl1.Reset();
    lsc_.Enable(false);
    std::ranges::fill(rnfRadialGains, isp::unit_gain);
    BlockInit();
    return 0;
}

CISPRawScaleDrvFiske* CISPRawProcDrvFiske::RawScaleGet(std::uint32_t index) { return index == 0 ? &hRScl0 : &hRScl1; }

CISPGOCDrv* CISPRawProcDrvFiske::BLCGet(std::uint32_t index) { return RawScaleGet(index)->BLCDrvGet(); }

void CISPRawProcDrvFiske::BlockInit() {
    RNFBypassThresholdSet(0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF);
    FsclBlockInit();
    hRScl1.SLINBypass(true);
    hRScl1.BLCDrvGet()->Enable(false);
    hRScl1.PDCBypass(true);
    set(regs_, isp::demosaic::band_noise::options(0), isp::demosaic::band_noise::radial_options(0));
}

int CISPRawProcDrvFiske::Standby(bool) { return 0; }

void CISPRawProcDrvFiske::SetFirstPixel(eFEFirstPixelType type) {
    for (const std::uint32_t base : rscl::bases)
        set(regs_, rscl::first_pixel.in(base)(type));
    set(regs_, isp::bayer::first_pixel(type), isp::demosaic::first_pixel(type));
}

void CISPRawProcDrvFiske::IOConfig(const sRawProcIOConfig* input, const sRawProcIOConfig* output) {
    hRScl0.IOConfig(input, output);
    hRScl1.IOConfig(input, output);
    set(regs_, isp::demosaic::first_pixel(input->firstPixel), isp::demosaic::scaler.output_size(output->width, output->height));
}

void CISPRawProcDrvFiske::SrcFrameSizeSet(std::uint16_t inWidth, std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight, std::uint32_t rsclId) {
    RawScaleGet(rsclId)->SetSrcSize(inWidth, inHeight);
    RawScaleGet(rsclId)->SetCropSrcSize(inWidth, inHeight);
    set(regs_, isp::bayer::source_size(outWidth, outHeight), isp::demosaic::source_size(outWidth, outHeight));
}

void CISPRawProcDrvFiske::DualRsclMergeConfig(bool enable, const sDualRsclMergeConfigInfo* pConfig) {
    if (!enable) return hRScl0.MergeConfig(false, 0, 0, 0, 0, false); // the switch is shared
    PELLUM_CHECK(ASSERT, pConfig);
    for (std::uint32_t i = 0; i < std::size(rscl::bases); ++i)
        RawScaleGet(i)->MergeConfig(true, pConfig->columns[i].start, pConfig->columns[i].end, pConfig->sizes[i].width, pConfig->sizes[i].height, false);
}

void CISPRawProcDrvFiske::SLINBypass(bool bypass) { hRScl0.SLINBypass(bypass); }
void CISPRawProcDrvFiske::SlinEnable(bool on) { hRScl0.SlinEnable(on); }
void CISPRawProcDrvFiske::FPNRBypass(bool bypass) { hRScl0.FPNRBypass(bypass); }
void CISPRawProcDrvFiske::ZeroBiasSet(std::uint16_t bias) { hRScl0.ZeroBiasSet(bias); }
bool CISPRawProcDrvFiske::IsPDCBypass() { return hRScl0.IsPDCBypass(); }
void CISPRawProcDrvFiske::DPCDisable() { hRScl0.DPCDisable(); }
bool CISPRawProcDrvFiske::IsDPCEnabled() { return hRScl0.IsDPCEnabled(); }
void CISPRawProcDrvFiske::DPCOutputConfig(std::uint32_t size) { hRScl0.DPCOutputConfig(size); }
void CISPRawProcDrvFiske::PDCSetFP(const PDAF::ISP::PDC& pdc) { hRScl0.PDCSetFP(pdc); }
void CISPRawProcDrvFiske::PDCSetConfigFP(const PDAF::ISP::PDC& pdc) { hRScl0.PDCSetConfigFP(pdc); }
void CISPRawProcDrvFiske::PDPSetBlackLevel(std::int16_t level) { hRScl0.PDPSetBlackLevel(level); }

int CISPRawProcDrvFiske::SLinMemAccess(eColorChannel channel, std::uint32_t* addr, std::uint32_t offset, std::uint32_t size, bool write) { return hRScl0.SLinMemAccess(channel, addr, offset, size, write); }

void CISPRawProcDrvFiske::SLinOffsetInSet(eColorChannel channel, std::int32_t offset) { hRScl0.SLinOffsetInSet(channel, offset); }

void CISPRawProcDrvFiske::PDCBypass(bool bypass, std::uint32_t index) { RawScaleGet(index)->PDCBypass(bypass); }

void CISPRawProcDrvFiske::DPCInputStaticTableConfig(std::uint32_t size) { hRScl0.DPCInputStaticTableConfig(size); }

void CISPRawProcDrvFiske::DynamicDPCOutputConfig(bool enable, std::uint32_t size) { hRScl0.DynamicDPCOutputConfig(enable, size); }

void CISPRawProcDrvFiske::DPCDefectivePixelCountGet(std::uint32_t* c0, std::uint32_t* c1, std::uint32_t* c2, std::uint32_t* c3) { hRScl0.DPCDefectivePixelCountGet(c0, c1, c2, c3); }

void CISPRawProcDrvFiske::DPCConfigSettings(const sRawProcDPCCreskSettings* settings) { hRScl0.DPCConfigSettings(settings); }

void CISPRawProcDrvFiske::DPCConfig(const sRawProcDPCCreskConfig* config) { hRScl0.DPCConfig(config); }

bool CISPRawProcDrvFiske::IsFPCEnabled(std::uint32_t index) { return RawScaleGet(index)->IsFPCEnabled(); }

void CISPRawProcDrvFiske::PDPBypass(bool bypass, std::uint32_t rsclId) { PELLUM_CHECK(PRE, rsclId < 2); RawScaleGet(rsclId)->PDPBypass(bypass); }

bool CISPRawProcDrvFiske::IsPDPBypass(std::uint32_t index) { return RawScaleGet(index)->IsPDPBypass(); }

int CISPRawProcDrvFiske::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) { return hRScl0.PDPSet(sensor, input); }

int CISPRawProcDrvFiske::PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX, std::int32_t offsetY) { return hRScl0.PDPSetParams(params, offsetX, offsetY); }

void CISPRawProcDrvFiske::FHSBypass(bool bypass, std::uint32_t index) { RawScaleGet(index)->FHSBypass(bypass); }

void CISPRawProcDrvFiske::FHSConfig(std::uint16_t inWidth, std::uint16_t outWidth, std::uint32_t index) { RawScaleGet(index)->FHSConfig(inWidth, outWidth); }
