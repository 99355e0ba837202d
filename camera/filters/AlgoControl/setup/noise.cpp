// From the demosaic to the noise filters and the sharpening.

#include "arch/saturate.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/records/exposure/plans.h"

namespace algo {
namespace {

// Prepares the blocks from the demosaic to the sharpening for one frame. FrameSetup::Run() calls
// the set-ups from its table in the order in which they stand here; they take their input from the
// frame's `meta` and `ae` and the state in `raw`, `noi` and `tuning`, and write to the driver
// blocks. The order matters: MBNRSetup() settles whether several scales run, which makes NFSetup()
// bypass its own filter, and NFSetup() leaves its gains in noi.nfFrameParams for YSHSetup().
// Several coefficients are refreshed only when Recomputes() asks for it, and otherwise the blocks
// keep what they have.
constexpr u64 total_gain(u64 analog, u64 sensor, u64 isp) { return analog * sensor * isp >> 16; }

} // namespace

void FrameSetup::DemosaicSetup() {
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    block.DemosaicSetInputSel(0);
    // The flag is read and raised in one step, so the init runs for the first frame and is skipped
    // for as long as the flag stays up.
    if (!std::exchange(raw.demosaicInitDone, true)) block.DemosaicInit();
    block.DemosaicRadiusScaleSet(RadiusScale()); // it shares its gains with the raw noise filter
    // A bit copy: both types must have the same size and the same order of channels, and the
    // compiler checks only the size.
    const auto gains = std::bit_cast<sBTRGGB16>(meta.wbGains);
    block.DemosaicGainAdaptiveSet(meta.sensorId, frame.general(), tuning.frameTotalGain,
                                  ae.gainAnalog, ae.gainSensor, meta.blc.gain, tuning.frameNormGain,
                                  neutral_knob, ae.hdrRatio, meta.slin.isHDR, frame.binned(), sbs,
                                  meta.configIndex, &gains);
}

void FrameSetup::FSCLSetup() {
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    const auto& [crop, size] = raw.fscl;
    if (frame.video())
        SETUP_MESSAGE(level, " Preview FSCL:inW=%d,inH=%d,x=%d,y=%d,outW=%d,outH=%d", crop.width,
                      crop.height, crop.x, crop.y, size.width, size.height);
    else
        SETUP_MESSAGE(level, " Still FSCL:inW=%d, inH=%d,outW=%d,outH=%d", crop.width, crop.height,
                      size.width, size.height);
    // The host may have switched the scaler off, but the blocks behind it rely on its size.
    const bool changes_size = crop.width != raw.rawOutWidth || crop.height != raw.rawOutHeight ||
                              size.width != crop.width || size.height != crop.height;
    // Only lifts the bypass and never sets it. A 4000x3000 crop of a 4000x3000 raw picture, put
    // out at 4000x3000, leaves it alone; a different size on either side of the scaler needs it
    // lifted.
    if (changes_size) block.FSCLBypass(false);
    // The gain is widened before the product and has 8 fraction bits afterwards: 512 and 512 give
    // 512 * 512 >> 8 = 1024. What exceeds 16 bits is capped instead of wrapping.
    block.SetPictureSize(u32(crop.x), u32(crop.y), u16(crop.width), u16(crop.height),
                         u16(size.width), u16(size.height),
                         capped<u16>(u32{ae.gainSensor} * ae.gainAnalog >> 8), changes_size);
    if (Recomputes(Slot::full_scaler)) {
        block.FsclProcess(meta.sensorId, meta.configIndex, ae.gainAnalog, ae.gainSensor,
                          ae.gainDigi, ae.hdrRatio, tuning.frameNormGain);
        block.FsclApply(sbs);
    }
    block.FSCLDotFixEnable(true);

    const auto output = ycc_output_of(noi.clrProcOutFormat);
    // A format without an entry gives an empty result, hence the test before its outFormat is
    // read.
    drv.hClrDrv.TileBypass(false);
    drv.hClrDrv.TileConfig(noi.clrProcOutCmp ? d.bStillCap : 1,
                           output && output->outFormat >= BES_PROC_OUTPUT_YCC420);
}

void FrameSetup::MBNRSetup() {
    constexpr u32 from_full_scaler = 22, from_multi_scale = 45, band_of_multi_scale = 24,
                  band_of_raw = 0x10018;
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    CISPMSProcDrvFiske& scales = drv.hMsProcDrv;
    const bool update = Recomputes(Slot::band_noise);
    if (d.bCurrFrameMsMBNREnabled) {
        // The size may allow no level at all. Then the flag is taken back here, before NFSetup()
        // and MainProcessingDestSetup() read it; otherwise the noise filter would step aside for
        // scales that don't run.
        raw.msMbnrConfig =
            ComputeMsMbnrM$Config(noi.outWidth, noi.outHeight, false, true, true, 5, level);
        d.bCurrFrameMsMBNREnabled = raw.msMbnrConfig.NumMsMBNRLevels != 0;
    }
    const bool multi_scale = d.bCurrFrameMsMBNREnabled;
    if (tuning.mbnrEnableCurr) {
        block.MBNRSetup(RadiusScale(), !sbs, !sbs);
        // The stored choice is optional, and an empty one differs from both true and false. So the
        // first frame after a pause, like one that changes between single and multiple scales,
        // gets new coefficients.
        const bool other = std::exchange(raw.mbnrMultiScale, multi_scale) != multi_scale;
        // The exchange comes first in the condition so that the change flag is used up even when
        // another reason would have been enough.
        if (std::exchange(raw.mbnrConfigChanged, false) || other || update) MBNRCoefficientsSet();
    } else {
        // Forgets the choice, so that coefficients are written again when the filter returns.
        raw.mbnrMultiScale.reset();
    }
    // Can't wrap below zero, since the flag was cleared above for a count of 0.
    if (multi_scale) scales.SetMsProcConfig({raw.msMbnrConfig.NumMsMBNRLevels - 1u});
    // The DMA channels, both selectors and the four bypasses below follow the same flag and have
    // to change together, or a block would read from a path that nobody feeds.
    d.dmaEnable[DMA_FINE_BAND_OUT] = d.dmaEnable[DMA_FINE_BAND_IN] = multi_scale;
    drv.cfgDb.pipeSel[SELECT_NOISE] = multi_scale ? from_multi_scale : from_full_scaler;
    drv.cfgDb.pipeSel[SELECT_FINE_BAND] = multi_scale ? band_of_multi_scale : band_of_raw;
    scales.MsProcMsPYRBypass(!multi_scale);
    scales.MsProcMsMBNRBypass(!multi_scale);
    scales.MsProcMsSBSBypass(!multi_scale);
    scales.MsProcMsSBMBypass(!multi_scale);

    // Without `sbs` the block has been set up above and is bypassed all the same.
    if (!tuning.mbnrEnableCurr || !sbs) block.MBNRBypass(true);
    if (!sbs) return block.SBSBypass(true);
    block.SBSSetup(true, false, tuning.mbnrEnableCurr);
    // Only ever raised here: an update that is still pending must survive a frame that has none of
    // its own.
    noi.sbsUpdate = noi.sbsUpdate || update;
}

// Besides the tuning it needs what is already in the drivers, the white balance gains among them.
// In a full picture WBGSetup() has run by then, and moving this ahead of it would use the gains of
// an earlier frame.
void FrameSetup::MBNRCoefficientsSet() {
    constexpr std::size_t chroma_knobs = 3, kernel_knob = 8, luma_knobs = 9, strength_knob = 14;
    CISPRawProcDrvFiske& block = drv.hRawDrv;
    const auto& bands = tuning.mbnrConfigCurr.strength;
    // Input step per output pixel in 64ths, rounded to nearest and stored less one. 4000 pixels to
    // 2000 give (256000 + 1000) / 2000 = 128, stored as 127; an unchanged size gives 63.
    const auto step = [](u32 in, u32 out) { return u16(quotient(in * 64 + out / 2, out) - 1); };
    const u16 sx = step(raw.fscl.rect.width, raw.fscl.size.width),
              sy = step(raw.fscl.rect.height, raw.fscl.size.height);
    const float gain = float(tuning.frameNormGain) / 256;
    Matrix3 csc;
    u16 wb[4];
    block.RsmProcCSC2Get(csc.data());
    drv.hWBG.GainGet(wb);

    std::int8_t luma[9], chroma[9];
    AlgoMisc::mpInstance->CalcMBNRNFCoeff(
        capped<u16>(total_gain(ae.gainAnalog, ae.gainSensor, ae.gainDigi)),
        Knob(kernel_knob, bands[0][0]), bands[0][1], tuning.fsclScale, 0, luma, chroma);
    block.MBNRNFCoeffSet(luma, chroma);
    block.MBNRConfig(&meta, neutral_knob, 0, wb, csc.data(), tuning.fsclScale, gain, sx, sy, false);

    // The bands are compared as they were before white balance.
    const u32 least = std::min({wb[COLOR_CHANNEL_GR], wb[COLOR_CHANNEL_R], wb[COLOR_CHANNEL_B]});
    // Only the diagonal is filled, at 0, 4 and 8. With gains of 8192 for red and 4096 for green
    // and blue, `least` is 4096 and the entries are 2048, 4096 and 4096. No entry exceeds 4096, so
    // each fits into s16. The shift that WBGSetup() has applied to all channels alike cancels out
    // in the ratio.
    Matrix3 undo = {};
    for (std::size_t i = 0;
         const eColorChannel c : {COLOR_CHANNEL_R, COLOR_CHANNEL_GR, COLOR_CHANNEL_B})
        undo[4 * i++] = static_cast<s16>(quotient<u32>(4096 * least, wb[c]));
    drv.hMsProcDrv.MsProcMsMBNRCSC2CoeffSet(undo.data());
    // What follows is for the multi-scale filter alone.
    if (!d.bCurrFrameMsMBNREnabled) return;

    u16 lumaSpread[5], chromaSpread[5];
    for (std::size_t i = 0; i < std::size(lumaSpread); ++i) {
        // Band 0 has gone into the kernel above. The five spreads take bands 1, 2, 3, 4 and 4
        // again, as there is no band 5.
        const u8* const band = bands[std::min<std::size_t>(i + 1, 4)];
        lumaSpread[i] = Knob(luma_knobs + i, band[0]);
        // A still with flash gets 0 even where a fixed knob is set, as Knob() isn't asked. The
        // knobs lie side by side: 3 to 7 for chroma, 8 for the kernel, 9 to 13 for luma.
        chromaSpread[i] = d.bStillFlash ? u8{0} : Knob(chroma_knobs + i, band[1]);
    }
    // CTFSetup() comes later in the order, so noi.bypassTF is not yet its decision for this frame.
    drv.hMsProcDrv.MsMBNRSetup(&meta, Knob(strength_knob, neutral_knob), lumaSpread, chromaSpread,
                               tuning.fsclScale, gain, RadiusScale(sbs), sx, sy,
                               tuning.bSqrtToneCurveCurr, !noi.bypassTF && !d.bStillCap);
}

void FrameSetup::CTFSetup() {
    CISPNOIProcDrvFiske& block = drv.hNoiDrv;
    if (noi.tfBypassSettings || !frame.video()) {
        // Leaves the flag raised, so that the next video frame starts the filter anew instead of
        // blending with an old reference.
        noi.bypassTF = true;
        return block.CTFBypass(true);
    }
    const bool bracket = ae.bracketingCapture && is_hdr_bracket(ae.bracketMode);
    const bool idle_slave = d.follows(meta) && d.camProcModeCurr != CISP_CAM_PROCESSING_MODE_COLOR;
    const bool bypass =
        bracket || idle_slave || (Corrected() && hostRaw != nullptr && hostRaw->ctfOffInReplay);
    // The first frame only fills the reference, and so does the first of another size.
    const sSize16& reference = d.flowState[ALGOCTRL_FLOW_VIDEO].ctfSize;
    const bool resized = reference.width != noi.inWidth || reference.height != noi.inHeight;
    // The exchange stands first because the new state must be stored whatever the other conditions
    // say. After a bypassed frame the next one finds true and is bypassed once more to fill the
    // reference, though noi.bypassTF is false by then; the one after that is filtered.
    const bool anew = std::exchange(noi.bypassTF, bypass) || noi.ctfFrameCount == 0 || resized;
    if (anew) noi.tnrAverageCount = 0;
    block.CTFBypass(anew || bypass);

    float strength = 0;
    if (noi.tnrAverageEnable) {
        block.CTFConfig(0, 0, false, false, NOI_PROC_MLUT_MODE_DEFAULT, 0, 0, 0, 0);
        // The table is made from the count before it rises, so averaging begins at 0 after each
        // new start. A bypassed frame adds nothing to the average and isn't counted.
        MakeAverageMotiontable(noi.motionLUT, noi.tnrAverageCount);
        if (!bypass) ++noi.tnrAverageCount;
        u16 selector = 0, offset = 0;
        block.CTFMotionMemAccess(noi.motionLUT.data(), 0, MOTION_TABLE_SIZE, selector, offset,
                                 true);
    } else {
        block.CTFConfig(0, 0, noi.tfHistory, false, eNoiProcMLUTMode{2}, 1, 1, 0, 0);
        strength = CTFMotionSet();
    }
    // Kept for the host with 16 fraction bits: 0.5 becomes 32768. While averaging, the strength
    // stays 0.
    if (hostRaw != nullptr) hostRaw->ctfStrength = arch::saturate<u32>(double{strength} * 65536);
    block.CTFDataFormatConfig(noi.CTFPixFmt, true, false, false, false, false);
    ++noi.ctfFrameCount;
    SETUP_MESSAGE(level, " ch=%ld, frame=%d, tfBypassSettings=%d, bypassTF=%d", d.channel,
                  meta.frameCount, noi.tfBypassSettings, noi.bypassTF);
}

float FrameSetup::CTFMotionSet() {
    constexpr std::size_t strength_knob = 15;
    float sigma[5] = {}, strength = 0;
    // Fills `sigma` and `strength`, from which the motion table is made below; the two calls can't
    // change places.
    drv.hNoiDrv.CTFProcess(u8(d.channel), noi.tfHistory, ae.gainAnalog, ae.gainSensor, ae.gainDigi,
                           meta.blc.gain, frame.binned(), meta.slin.isHDR, meta.configIndex,
                           ae.hdrRatio, arch::saturate<u32>(tuning.fsclScale * 1024),
                           !frame.monochrome(), sigma, &strength, float(tuning.frameNormGain) / 256,
                           Knob(strength_knob, neutral_knob));
    const sCTFTuningParams& bands =
        sensor != nullptr ? *sensor->CTFTuningParamGet() : default_tuning::temporal_filter;
    const float used = MakeMotiontable(noi.motionLUT, bands.bandMaximum, strength, sigma);
    u16 selector = 3, offset = 0;
    drv.hNoiDrv.CTFMotionMemAccess(noi.motionLUT.data(), 0, MOTION_TABLE_SIZE, selector, offset,
                                   true);
    // The strength that the table really uses, which may differ from the one asked for; CTFSetup()
    // records it.
    return used;
}

void FrameSetup::GenerateLuxAdaptiveParams() {
    d.pLuxAdaptiveController->SetLuxLevel(ae.luxLevel);
    // While the table is suspended, the last knob stays in force.
    if (!noi.luxSuspended[LA_TABLE_ID_CNF])
        noi.cnfKnob = d.pLuxAdaptiveController->Knob(LA_TABLE_ID_CNF, ae.luxLevel);
}

void FrameSetup::NFSetup() {
    static constexpr Matrix3 to_ycc = sCLRProcColorRangeSetting().matrix;
    CISPNOIProcDrvFiske& block = drv.hNoiDrv;
    const bool around_still = meta.strobeActive || d.bBracketTuning || frame.still();
    // Entry 1 is for frames around a still and entry 0 for the rest. A still with flash goes
    // without, whatever entry 1 says.
    const bool on = around_still ? noi.cnfEnable[1] && !d.bStillFlash : noi.cnfEnable[0];
    const auto* const recorded = Recorded(hostNoise);
    const bool chroma = recorded != nullptr ? recorded->cnfEnabled
                        : frame.general()   ? meta.proc.gpCnfEnable
                                            : on;
    block.EnableCNF(chroma);
    if (hostNoise != nullptr) hostNoise->cnfEnabled = chroma;

    // Outlives this call, because YSHSetup() computes the sharpening from the same gains, be they
    // live or recorded.
    auto& given = noi.nfFrameParams;
    if (Recomputes(Slot::noise_filter)) {
        u8 luma = noi.nfKnob;
        given = {ae.gainAnalog,
                 ae.gainSensor,
                 ae.gainDigi,
                 ae.hdrRatio,
                 {ae.sceneBrightness, ae.targetBrightness}};
        if (recorded != nullptr) {
            // Filled by position: the recorded level word takes the place that hdrRatio has for a
            // live frame.
            given = {recorded->gainAnalog,
                     recorded->gainSensor,
                     recorded->gainDigi,
                     recorded->nrLevelWord,
                     {recorded->nrWords[0], recorded->nrWords[1]}};
            luma = recorded->nfKnob;
            tuning.cnfKnobCurr = recorded->cnfKnob;
        } else if (frame.general()) {
            tuning.cnfKnobCurr = meta.proc.gpNfLuxParam;
        } else {
            GenerateLuxAdaptiveParams();
            tuning.cnfKnobCurr = noi.cnfKnob;
        }
        const auto& [crop, size] = raw.fscl;
        // Output area per cropped area in 1024ths. A 4000x3000 crop scaled to 2000x1500 gives
        // 3000000 * 1024 / 12000000 = 256. The product needs 64 bits: at 4000x3000 it is already
        // about 12 * 10^9.
        const u32 area = !frame.video() ? 1024
                         : sbs          ? 256
                                        : capped<u32>(quotient(u64{size.width} * size.height * 1024,
                                                               u64{crop.width} * crop.height));
        const auto gains = std::bit_cast<sBTRGGB16>(meta.wbGains);
        block.NFProcess(meta.sensorId, frame.general(), luma, tuning.cnfKnobCurr, given.gainAnalog,
                        given.gainDigi, given.gainSensor, meta.blc.gain, frame.binned(),
                        meta.slin.isHDR, meta.configIndex, given.nrLevelWord, area, sbs, &gains,
                        to_ycc.data());
        block.NFApply();
    }
    // A frame from the host may want it while the stream goes without.
    block.NFBypass(!(on || chroma) || d.bCurrFrameMsMBNREnabled || frame.infrared());
}

/// Takes the gains that NFSetup() has chosen.
void FrameSetup::YSHSetup() {
    constexpr std::size_t knob = 0;
    drv.hClrDrv.YSHBypass(frame.infrared());
    if (frame.infrared()) return;
    const auto* const recorded = Recorded(hostNoise);
    // Updated for each frame with colour, also when the block isn't computed again below.
    tuning.yshKnobCurr = recorded != nullptr ? recorded->yshKnob
                         : frame.general()   ? meta.proc.gpNfKnob
                                             : Knob(knob, tuning.yshKnobCurr);
    // The same slot as in NFSetup(), so the gains taken below are those it has just chosen.
    if (!Recomputes(Slot::noise_filter)) return;
    SETUP_MESSAGE(level, " ch=%ld,frame=%d,shKnobLevel=%d", d.channel, meta.frameCount,
                  tuning.yshKnobCurr);
    const auto& given = noi.nfFrameParams;
    // The total gain keeps 8 fraction bits: 512, 256 and 256 multiply to 2^25, and shifted by 16
    // that is 512. A scale of 1.5 is passed as 384.
    drv.hClrDrv.YSHProcess(
        tuning.yshKnobCurr,
        capped<u32>(total_gain(given.gainAnalog, given.gainSensor, given.gainDigi)),
        arch::saturate<u16>(tuning.fsclScale * 256), float(tuning.frameNormGain) / 256,
        tuning.bSqrtToneCurveCurr);
}

} // namespace algo
