// Commands for the blocks that work on raw pixels.

#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

void DPCEnable(Descr& d, Drivers& drv, bool enable) {
    d.paramRaw.bDPCEnable = enable;
    drv.hRawDrv.PDCBypass(!enable, 0);
}

void DefectivePixelTableConfig(Descr& d, const void* table, u32 bytes, eImageCaptureType type,
                               u32 id) {
    PELLUM_CHECK_TEXT(ASSERT, "0", type == IMAGE_CAPTURE_VIDEO || type == IMAGE_CAPTURE_STILL);
    PELLUM_CHECK_TEXT(PRE, "(DPC_MAX_STATIC_DEFECTS*sizeof(uint32_t)) >= pCmd->size",
                      bytes <= DPC_MAX_STATIC_DEFECTS * sizeof(u32));
    RawParams::DefectList& list = d.paramRaw.defectList[type == IMAGE_CAPTURE_STILL];
    list.id = id;
    list.count = table != nullptr ? bytes / sizeof(u32) : 0;
    if (list.count != 0) std::memcpy(list.entries.data(), table, list.count * sizeof(u32));
    for (RawStream::StaticDefects& made : d.paramRaw.staticDpc)
        made = {};
}

/// Every frame computes the stage's gain from the two levels.
void BLCConfig(Descr& d, eColorChannel colour, u16, u32 black, u32 after, u32, u32, u32 bits) {
    PELLUM_CHECK_TEXT(ASSERT, "leftShift >= 0", bits <= 16);
    PELLUM_CHECK(PRE, colour < COLOR_CHANNEL_ALL);
    d.paramRaw.rawBlackLevel[colour] = static_cast<u16>(black << (16 - bits));
    d.paramRaw.rawBlcPostOffset[colour] = static_cast<u16>(after << (16 - bits));
}

void RNFEnable(Descr& d, bool enable) { d.paramRaw.rnfEnable = enable; }

void RNFOptCenterSet(Descr&, Drivers& drv, u16 x, u16 y) {
    drv.hRawDrv.RNFOptCenterSet(x, y);
    drv.hRawDrv.MBNROptCenterSet(x, y);
}

/// Each frame tells its own binning.
void RNFBinningModeSet(Descr&, u16, u16) {}

void RNFKnobGainAdaptationTableSet(Descr& d, const sRNFGainAdaptationTable& table) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->numEntries != 0", table.count != 0);
    PELLUM_CHECK_TEXT(PRE, "pCmd->numEntries <= GAIN_ADAPTATION_TABLE_ENTRIES",
                      table.count <= GAIN_ADAPTATION_TABLE_ENTRIES);
    d.paramRaw.rnfGainAdaptation = table;
}

void RNFKnobSet(Descr& d, u8 knob) { d.paramRaw.rnfKnob = d.tuning.rnfKnobCurr = knob; }

void RNFStrengthSet(Descr& d, eCIspNoiseReductionUseCase useCase, u8 strength) {
    PELLUM_CHECK(PRE, useCase < CISP_NOISE_REDUCTION_USE_CASE_TOT);
    d.paramRaw.rnfStrength[useCase] = strength;
}

void FSCLCropSet(Descr& d, const sBTRect& crop) { d.paramRaw.fscl.rect = crop; }

void FSCLOutputSizeSet(Descr& d, u16 width, u16 height) {
    d.paramRaw.fscl.size = {width, height};
    d.paramRaw.bFSCL = true;
}

void PDAFSensorSet(Descr& d, const PDAF::Sensor& sensor) { d.paramRaw.pdafSensor = sensor; }
void SBSEnable(Descr& d, bool enable) { d.paramRaw.bSBSEnabled = enable; }

void DualRsclEnable(Descr& d, bool enableFHS, bool enableDualRscl) {
    PELLUM_CHECK(PRE, enableFHS ? enableDualRscl : 1);
    d.paramRaw.bFHSEnabled = enableFHS;
    d.paramRaw.bDualRsclEnabled = enableDualRscl;
}

void MBNREnable(Descr& d, eCIspNoiseReductionUseCase useCase, eCIspMBNRMode mode, bool chroma) {
    PELLUM_CHECK(PRE, useCase < CISP_NOISE_REDUCTION_USE_CASE_TOT);
    d.paramRaw.mbnr[useCase].mode = mode;
    d.paramRaw.mbnr[useCase].chromaEnable = chroma;
    d.paramRaw.mbnrEnable[useCase] = mode != MBNR_MODE_OFF;
}

void MBNRConfig(Descr& d, eCIspNoiseReductionUseCase useCase, u8 luma, u8 chroma, u8 band) {
    PELLUM_CHECK(PRE, useCase < CISP_NOISE_REDUCTION_USE_CASE_TOT);
    auto& bands = d.paramRaw.mbnr[useCase].strength;
    PELLUM_CHECK(PRE, band < std::size(bands));
    bands[band][0] = luma;
    bands[band][1] = chroma;
    d.paramRaw.mbnrConfigChanged = true;
}

void MsMBNRConfigGet(Descr&, u32 width, u32 height, u32 levels, sMsMbnrM$ConfigInfo& config) {
    config = ComputeMsMbnrM$Config(width, height, false, true, true, levels);
}

} // namespace

constinit const Handlers raw_handlers{
    row<DPCEnable>(algo_command::DPCEnable),
    row<DefectivePixelTableConfig>(algo_command::DefectivePixelTableConfig),
    row<BLCConfig>(algo_command::BLCConfig),
    row<RNFEnable>(algo_command::RNFEnable),
    row<RNFOptCenterSet>(algo_command::RNFOptCenterSet),
    row<RNFBinningModeSet>(algo_command::RNFBinningModeSet),
    row<RNFKnobGainAdaptationTableSet>(algo_command::RNFKnobGainAdaptationTableSet),
    row<RNFKnobSet>(algo_command::RNFKnobSet),
    row<RNFStrengthSet>(algo_command::RNFStrengthSet),
    row<FSCLCropSet>(algo_command::FSCLCropSet),
    row<FSCLOutputSizeSet>(algo_command::FSCLOutputSizeSet),
    row<PDAFSensorSet>(algo_command::PDAFSensorSet),
    row<SBSEnable>(algo_command::SBSEnable),
    row<DualRsclEnable>(algo_command::DualRsclEnable),
    row<MBNREnable>(algo_command::MBNREnable),
    row<MBNRConfig>(algo_command::MBNRConfig),
    row<MsMBNRConfigGet>(algo_command::MsMBNRM$ConfigGet),
};

} // namespace algo
