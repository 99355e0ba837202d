#include "camera/filters/AlgoControl/tuning.h"

#include "arch/saturate.h"
#include "camera/filters/AlgoControl/calculations.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace algo {
namespace {

void BracketApply(FrameTuning& tuning, const sCIspBracketingTuningInfo::Bracket& bracket,
                  int level) {
    tuning.yshKnobCurr = bracket.yshKnob;
    tuning.rnfKnobCurr = bracket.rnfKnob;
    tuning.lceKnobCurr = bracket.lceKnob;
    tuning.mbnrEnableCurr = bracket.mbnrMode != MBNR_MODE_OFF;
    tuning.mbnrConfigCurr.mode = eCIspMBNRMode{bracket.mbnrMode};
    tuning.mbnrConfigCurr.chromaEnable = bracket.mbnrChromaEnable != 0;
    std::memcpy(tuning.mbnrConfigCurr.strength, bracket.mbnrStrength, sizeof(bracket.mbnrStrength));
    tuning.bPreservePedestal = bracket.preservePedestal != 0;
    tuning.pdcRawEnableCurr = bracket.pdcRawEnable != 0;
    tuning.fpcDataEnableCurr = bracket.fpcDataEnable != 0;

    const u32 type = bracket.negativeEVMultiPass;
    if (tuning.bPreservePedestal) {
        if (type != TONE_CURVE_709)
            PELLUM_ALGO_ERROR(level, "Not supported type %d, force to 709", type);
    } else if (type == TONE_CURVE_709) {
        PELLUM_ALGO_ERROR(level, "ToneCurve 709 is not supported, sqrtToneCurve %d",
                          tuning.bSqrtToneCurveCurr);
    } else {
        tuning.bSqrtToneCurveCurr = type == TONE_CURVE_SQRT;
    }
}

void GainsSet(FrameTuning& tuning, const RawParams& raw, const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    tuning.frameTotalGain = total_gain(ae);
    tuning.frameDGain = capped<u32>(u64{ae.gainFactor32} * ae.gainDigi >> 8);
    const u32 recovery = meta.hr.on ? u32(meta.hr.gain >> 4) << 12 : 1 << 20;
    const s32 black = raw.rawBlackLevel[0] + meta.blc.average[0][0] + raw.blcOffsetAdjust;
    tuning.frameNormGain = quotient(recovery, BlackLevelGain(black));
}

} // namespace

u32 total_gain(const sAEMetaData& ae) {
    return arch::saturate<u32>(float(ae.gainAnalog) * (ae.gainSensor / 256.0f) *
                               (ae.gainDigi / 256.0f) * (float(ae.gainFactor32) / 256.0f));
}

const sCIspBracketingTuningInfo::Bracket* BracketOf(const sAlgoControlChDescr& d,
                                                    const sMetaData& meta) {
    const sCIspBracketingTuningInfo& info = d.bracketingTuningInfo;
    const std::size_t count = std::min<std::size_t>(info.bracketCount, info.maxBrackets);
    const bool tuned = is_unified_bracket(meta) || meta.ae.preBracket;
    return tuned && meta.tm.uBracketingCount < count ? &info.brackets[meta.tm.uBracketingCount]
                                                     : nullptr;
}

void TuningParamsUpdate(sAlgoControlChDescr& d, sMetaData& meta, int debugLevel) {
    const RawParams& raw = d.paramRaw;
    const NoiClrParams& noi = d.paramNoiClr;
    const UseCase use = use_case_of(d.bStillCap);
    FrameTuning& tuning = d.tuning;
    tuning = {.useCase = use,
              .rnfKnobCurr = raw.rnfStrength[use],
              .yshKnobCurr = noi.yshKnob[use],
              .lceKnobCurr = noi.lceKnob[use],
              .cnfKnobCurr = noi.cnfKnob,
              .mbnrEnableCurr = raw.mbnrEnable[use],
              .mbnrConfigCurr = raw.mbnr[use]};
    const bool still = d.bStillCap && !meta.ae.preBracket;
    tuning.bSqrtToneCurveCurr = meta.strobeActive ? d.bStillFlash : still && noi.bSqrtToneCurve;
    tuning.pdcRawEnableCurr = still && !d.bStillFlash && raw.pdcRawEnable;
    tuning.fpcDataEnableCurr = still && !d.bStillFlash && raw.fpcDataEnable;
    meta.proc.sdofWord = noi.sdofWord;

    if (const auto* const bracket = BracketOf(d, meta)) {
        BracketApply(tuning, *bracket, debugLevel);
        meta.proc.sdofWord = bracket->sdofWord;
    } else if (is_unified_bracket(meta)) {
        PELLUM_MESSAGE(debugLevel, "bracketing mode is unified but tuning set is not present!!!");
    }
    // Only photographs have buffers for these copies.
    const bool photograph = d.flow_type() == ALGOCTRL_FLOW_STILL;
    tuning.pdcRawEnableCurr &= photograph;
    tuning.fpcDataEnableCurr &= photograph;
    GainsSet(tuning, raw, meta);

    const sScaledWindow& window = meta.zoom.windows.fes;
    const float area = float(window.rect.width) * float(window.rect.height);
    if (raw.bFSCL && !d.bStillCap && area != 0)
        tuning.fsclScale = std::sqrt(float(window.size.width) * float(window.size.height) / area);
}

void AdjustAWBForHR(sMetaData& meta) {
    for (std::size_t i = 0; i < std::size(meta.wbGains); ++i)
        meta.wbGains[i] = meta.hr.on
                              ? capped<u16>(quotient(u32{meta.awb.gains[i]} << 12, meta.hr.gain))
                              : meta.awb.gains[i];
    meta.lsGainForWBG = meta.hr.on ? LSC_UNIT_GAIN : meta.lsNormGain;
}

void ReplaceAWBwithOneFrame(sMetaData& meta, const sAWBMetaData& reference, int debugLevel) {
    sAWBMetaData& awb = meta.awb;
    const auto& [r, gr, gb, b] = awb.gains;
    const auto& [nr, ngr, ngb, nb] = awb.normGains;
    PELLUM_ALGO(debugLevel, " Preview AWB frame %u gains: r %u, gr %u, b %u, gb %u", awb.frameCount,
                r, gr, b, gb);
    PELLUM_ALGO(debugLevel, " Normgains: r %u, gr %u, b %u, gb %u. maxWBGainDown %u", nr, ngr, nb,
                ngb, awb.gainSpread);
    meta.proc.reflowFrame = reference.frameCount;
    std::ranges::copy(reference.wbGains, awb.wbGains);
    std::ranges::copy(reference.gains, awb.gains);
    std::ranges::copy(reference.normGains, awb.normGains);
    std::ranges::copy(reference.colorCalGain, awb.colorCalGain);
    std::ranges::copy(reference.ccm, awb.ccm);
    awb.gainSpread = reference.gainSpread;
    awb.cct = reference.cct;
    PELLUM_ALGO(debugLevel, " It is replaced by frame %u AWB: r %u, gr %u, b %u, gb %u",
                reference.frameCount, r, gr, b, gb);
    PELLUM_ALGO(debugLevel, " Normgain: r %u, gr %u, b %u, gb %u. maxWBGainDown %u", nr, ngr, nb,
                ngb, awb.gainSpread);
    AdjustAWBForHR(meta);
}

} // namespace algo
