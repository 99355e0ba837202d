// Commands for the blocks that work on raw pixels.

#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

// Takes effect at once in the driver, and is kept in the parameters as well. The driver is told of
// a bypass, hence the inverted flag.
void DPCEnable(Descr& d, Drivers& drv, bool enable) {
    PELLUM_ALGO(d.owner->DbgLevelGet(), " DPCEn=%d", enable);
    d.paramRaw.bDPCEnable = enable;
    drv.hRawDrv.PDCBypass(!enable, 0);
}

void DefectivePixelTableConfig(Descr& d, const void* table, u32 bytes, eImageCaptureType type,
                               u32 id) {
    // Just these two types have a list: the comparison below puts video at index 0 and stills at
    // index 1.
    ALGO_REQUIRE(d, type == IMAGE_CAPTURE_VIDEO || type == IMAGE_CAPTURE_STILL);
    // Bounds the copy below, so it has to come before anything is stored.
    ALGO_REQUIRE(d, bytes <= DPC_MAX_STATIC_DEFECTS * sizeof(u32));
    RawParams::DefectList& list = d.paramRaw.defectList[type == IMAGE_CAPTURE_STILL];
    list.id = id;
    // A null table empties the list whatever `bytes` says. An incomplete last word is dropped: 10
    // bytes make 2 entries.
    list.count = table != nullptr ? bytes / sizeof(u32) : 0;
    // Entries past the new count keep their old contents, so readers have to go by `count`.
    if (list.count != 0) std::memcpy(list.entries.data(), table, list.count * sizeof(u32));
    // What was made of the old list is dropped for all raw streams, whichever of the two lists has
    // changed, or frames would go on with stale defects.
    for (RawStream::StaticDefects& made : d.paramRaw.staticDpc)
        made = {};
}

/// Every frame computes the stage's gain from the two levels.
void BLCConfig(Descr& d, eColorChannel colour, u16, u32 black, u32 after, u32, u32, u32 bits) {
    // Keeps the shifts below between 0 and 8, and the colour within the arrays.
    ALGO_REQUIRE(d, bits >= 8 && bits <= 16 && colour < COLOR_CHANNEL_ALL);
    // Levels are kept as if pixels had 16 bits: a black level of 64 at 10 bits becomes 64 << 6 =
    // 4096. One that doesn't fit its own depth loses its top bits, as 1024 at 10 bits gives 0.
    d.paramRaw.rawBlackLevel[colour] = static_cast<u16>(black << (16 - bits));
    d.paramRaw.rawBlcPostOffset[colour] = static_cast<u16>(after << (16 - bits));
}

/// Each frame sets its outputs itself.
void OutputConfig(Descr&) {}

// Switching on loads the gains again from the stored parameters, even if the filter was on
// already. Switching off clears the flag and leaves the gains in the driver.
void RNFEnable(Descr& d, bool enable) {
    d.paramRaw.rnfEnable = enable;
    if (enable) RNFRadialGainsLoad(d);
}

// Three stages measure from the same optical centre and have to be told together. It goes straight
// to the driver, with no copy in the parameters.
void RNFOptCenterSet(Descr&, Drivers& drv, u16 x, u16 y) {
    drv.hRawDrv.RNFOptCenterSet(x, y);
    drv.hRawDrv.MBNROptCenterSet(x, y);
    drv.hRawDrv.CCFOptCenterSet(x, y);
}

/// Each frame tells its own binning.
void RNFBinningModeSet(Descr&, u8, u8) {}

void RNFKnobGainAdaptationTableSet(Descr& d, const sRNFGainAdaptationTable& table) {
    // An empty table is refused as well as one that is too long, so the earlier one stays in
    // force.
    ALGO_REQUIRE(d, table.count != 0 && table.count <= GAIN_ADAPTATION_TABLE_ENTRIES);
    d.paramRaw.rnfGainAdaptation = table;
}

// Kept twice: the copy in `tuning` starts anew with each stream, while the one in `paramRaw` is
// what RNFKnobGet answers with.
void RNFKnobSet(Descr& d, u8 knob) { d.paramRaw.rnfKnob = d.tuning.rnfKnobCurr = knob; }

// A crop by itself doesn't switch the scaler on. FSCLOutputSizeSet does that.
void FSCLCropSet(Descr& d, const sBTRect& crop) {
    PELLUM_ALGO(d.owner->DbgLevelGet(), " w=%d,h=%d,x=%d,y=%d", crop.width, crop.height, crop.x,
                crop.y);
    d.paramRaw.fscl.rect = crop;
}

void FSCLOutputSizeSet(Descr& d, u16 width, u16 height) {
    PELLUM_ALGO(d.owner->DbgLevelGet(), " outW=%d,outH=%d", width, height);
    d.paramRaw.fscl.size = {width, height};
    // Giving a size is what enables the scaler. Neither of these two commands disables it again.
    d.paramRaw.bFSCL = true;
}

// The second switch is kept apart from the rest, and the other six move up: on[2] becomes the
// second of `focusPixels`, on[6] the last.
void FocusPixelEnable(Descr& d, const std::array<bool, 7>& on) {
    d.paramRaw.bRawPdpEnable = on[1];
    d.paramRaw.focusPixels = {on[0], on[2], on[3], on[4], on[5], on[6]};
}

void PDAFSensorSet(Descr& d, const PDAF::Sensor& sensor) { d.paramRaw.pdafSensor = sensor; }
void SBSEnable(Descr& d, bool enable) { d.paramRaw.bSBSEnabled = enable; }

void DualRsclEnable(Descr& d, bool enableFHS, bool enableDualRscl) {
    // The first needs the second: the one combination refused is FHS without the dual scaler.
    // Nothing is stored then.
    ALGO_REQUIRE(d, enableFHS ? enableDualRscl : 1);
    PELLUM_ALGO(d.owner->DbgLevelGet(), " ch=%ld, enableFHS=%d, enableDualRscl=%d", d.channel,
                enableFHS, enableDualRscl);
    d.paramRaw.bFHSEnabled = enableFHS;
    d.paramRaw.bDualRsclEnabled = enableDualRscl;
}

void MBNREnable(Descr& d, eCIspNoiseReductionUseCase useCase, eCIspMBNRMode mode, bool chroma) {
    // MBNR_MODE_OFF is the highest mode accepted, and is itself allowed.
    ALGO_REQUIRE(d, useCase < CISP_NOISE_REDUCTION_USE_CASE_TOT && mode <= MBNR_MODE_OFF);
    ALGO_TRACE(d, " ch=%ld,mbnrMode=%d,chromaEn=%d, useCase=%d", d.channel, mode, chroma, useCase);
    d.paramRaw.mbnr[useCase].mode = mode;
    d.paramRaw.mbnr[useCase].chromaEnable = chroma;
    // Derived from the mode here, so that the flag and the mode can't disagree after this command.
    d.paramRaw.mbnrEnable[useCase] = mode != MBNR_MODE_OFF;
}

void MBNRConfig(Descr& d, eCIspNoiseReductionUseCase useCase, u8 luma, u8 chroma, u8 band) {
    // Has to precede the next line, which already indexes by the use case. The band can be checked
    // only once its array is known.
    ALGO_REQUIRE(d, useCase < CISP_NOISE_REDUCTION_USE_CASE_TOT);
    auto& bands = d.paramRaw.mbnr[useCase].strength;
    ALGO_REQUIRE(d, band < std::size(bands));
    ALGO_TRACE(d, " ch=%ld,band=%d,strength(%d,%d), useCase=%d", d.channel, band, luma, chroma,
               useCase);
    bands[band][0] = luma;
    bands[band][1] = chroma;
    // Raised even if the strengths are the same as before. MBNREnable doesn't raise it.
    d.paramRaw.mbnrConfigChanged = true;
}

// Works from its arguments alone. The channel's state is neither read nor changed.
void MsMBNRConfigGet(Descr&, u32 width, u32 height, u32 levels, sMsMbnrM$ConfigInfo& config) {
    config = ComputeMsMbnrM$Config(width, height, false, true, true, levels);
}

// All raw scalers get the same bias at once, and the parameters keep a copy.
void ZeroBiasSet(Descr& d, Drivers& drv, u16 bias) {
    for (CISPRawScaleDrvFiske* const scaler : drv.hRScl)
        scaler->ZeroBiasSet(bias);
    d.paramRaw.zeroBias = bias;
}

void RNFRadiusScaleSet(Descr& d, u16 scale) {
    ALGO_REQUIRE(d, scale <= RNF_MAX_RADIUS_SCALE);
    // Stored but not sent: RNFRadialGainsLoad uses the scale when it next runs.
    d.paramRaw.rnfRadiusScale = static_cast<u8>(scale);
}

// `gains` comes without a length and must hold as many values as `rnfRadialGains` does.
void RNFRadialGainsInit(Descr& d, const u16* gains) {
    std::copy_n(gains, d.paramRaw.rnfRadialGains.size(), d.paramRaw.rnfRadialGains.begin());
    RNFRadialGainsLoad(d);
}

/// Previews have no buffers for such copies.
template <bool RawParams::*flag>
void CopyEnable(Descr& d, bool, bool still) {
    // The flag is a template argument, so one body serves both copies. The switch for previews is
    // ignored.
    d.paramRaw.*flag = still;
}

} // namespace

void RNFRadialGainsLoad(Descr& d) {
    RawParams& raw = d.paramRaw;
    // Reset even when there are no drivers to load, since it has to go whenever the gains or their
    // radius change.
    raw.rnfBesideTF.reset();
    // Drivers exist only while the channel has an engine client. Without them the gains just stay
    // in the parameters. The computed table is a temporary that is gone once the call returns.
    if (d.drivers != nullptr)
        d.drivers->hRawDrv.RNFRadialGainsInit(
            ComputeRNFRadialGain(raw.rnfRadialGains, raw.fullImage, raw.rnfRadiusScale).data());
}

// Rows with `stores` or `answers` name the field that a command keeps or returns, so those
// commands have no function above.
constinit const Handlers raw_handlers{
    row<DPCEnable>(algo_command::DPCEnable),
    row<DefectivePixelTableConfig>(algo_command::DefectivePixelTableConfig),
    row<BLCConfig>(algo_command::BLCConfig),
    row<OutputConfig>(algo_command::OutputConfig),
    row<RNFEnable>(algo_command::RNFEnable),
    row<RNFOptCenterSet>(algo_command::RNFOptCenterSet),
    row<RNFBinningModeSet>(algo_command::RNFBinningModeSet),
    row<RNFKnobGainAdaptationTableSet>(algo_command::RNFKnobGainAdaptationTableSet),
    row<RNFKnobSet>(algo_command::RNFKnobSet),
    row<stores_by_use<ALGO_FIELD(paramRaw.rnfStrength)>>(algo_command::RNFStrengthSet),
    row<FSCLCropSet>(algo_command::FSCLCropSet),
    row<FSCLOutputSizeSet>(algo_command::FSCLOutputSizeSet),
    row<PDAFSensorSet>(algo_command::PDAFSensorSet),
    row<SBSEnable>(algo_command::SBSEnable),
    row<DualRsclEnable>(algo_command::DualRsclEnable),
    row<MBNREnable>(algo_command::MBNREnable),
    row<MBNRConfig>(algo_command::MBNRConfig),
    row<MsMBNRConfigGet>(algo_command::MsMBNRM$ConfigGet),
    row<ZeroBiasSet>(algo_command::ZeroBiasSet),
    row<RNFRadiusScaleSet>(algo_command::RNFRadiusScaleSet),
    row<RNFRadialGainsInit>(algo_command::RNFRadialGainsInit),
    row<stores<ALGO_FIELD(paramRaw.rnfGainAdaptationEnable)>>(
        algo_command::RNFKnobGainAdaptationEnable),
    row<answers<ALGO_FIELD(paramRaw.rnfGainAdaptation)>>(
        algo_command::RNFKnobGainAdaptationTableGet),
    row<answers<ALGO_FIELD(paramRaw.rnfKnob)>>(algo_command::RNFKnobGet),
    row<answers_by_use<ALGO_FIELD(paramRaw.rnfStrength)>>(algo_command::RNFStrengthGet),
    row<stores_by_use<ALGO_FIELD(paramRaw.hrEnable)>>(algo_command::HREnable),
    row<answers_by_use<ALGO_FIELD(paramRaw.mbnr)>>(algo_command::MBNRConfigGet),
    row<FocusPixelEnable>(algo_command::FocusPixelEnable),
    row<CopyEnable<&RawParams::pdcRawEnable>>(algo_command::PDCRawEnable),
    row<CopyEnable<&RawParams::fpcDataEnable>>(algo_command::FPCDataEnable),
};

} // namespace algo
