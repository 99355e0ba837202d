// Sharpness, contrast and the noise filters: their knobs, and the tables from light to them. Frames
// follow only the chroma filter's table.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/imageflow/filters.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

using Bayer = CAlgoControlBayerProc;
using NoiClr = CAlgoControlNoiClrProc;

template <auto set>
int use_case_knob_set(CreskCall& call, const sCIspCmdChUseCaseKnob& it) {
    return (call.controller.hAlgoControl->*set)(call.channel.id,
                                                eCIspNoiseReductionUseCase{it.useCase}, it.knob);
}

template <auto get>
int use_case_knob_get(CreskCall& call, sCIspCmdChUseCaseKnobGet& it) {
    return (call.controller.hAlgoControl->*get)(call.channel.id,
                                                eCIspNoiseReductionUseCase{it.useCase}, &it.knob);
}

int ltm_processing_mode_set(CreskCall& call, const wire::Value<wire::u32>& mode) {
    const int rc = call.controller.hAlgoControl->LTMProcModeSet(call.channel.id, mode.value);
    if (call.channel.hAF == nullptr) return rc;
    return rc | call.channel.hAF->PropertyWrite(call.channel.id, property::reference_scan,
                                                mode.value == 1, PELLUM_FOR_EVER);
}

// --- knobs that follow the light -----------------------------------------------------------------

template <bool automatic>
int knob_mode_set(CreskCall& call, const wire::Value<wire::u32>& knob) {
    constexpr std::uint32_t unused = 3;
    if (knob.value == unused) return call.Refuse("no such knob");
    return call.controller.hNoiClrProc->LuxAdaptationOpModeSet(call.channel.id, knob.value,
                                                               automatic);
}

int lux_table_set(CreskCall& call, const sCIspCmdChLASetting& it) {
    sLATable table = {it.count, {}, {}};
    std::ranges::copy(it.lux, table.lux);
    std::ranges::copy(it.knob, table.knob);
    return call.controller.hNoiClrProc->LuxAdaptationTableSet(
        call.channel.id, it.table, table, {sLATableBias::Type{it.biasType}, it.biasValue});
}

int lux_table_get(CreskCall& call, sCIspCmdChLASettingGet& it) {
    sLATable table = {};
    sLATableBias bias = {};
    const int rc = call.controller.hNoiClrProc->LuxAdaptationTableGet(call.channel.id, it.table,
                                                                      &table, &bias);
    it.count = table.count;
    std::ranges::copy(table.lux, it.lux);
    std::ranges::copy(table.knob, it.knob);
    it.biasType = static_cast<std::uint16_t>(bias.type);
    it.biasValue = bias.value;
    return rc;
}

int lux_scale_set(CreskCall& call, const sCIspCmdChLAInputMode& it) {
    return call.controller.hNoiClrProc->LuxAdaptationInputModeSet(call.channel.id,
                                                                  eLuxScale{it.scale});
}

int lux_scale_get(CreskCall& call, sCIspCmdChLAInputModeGet& it) {
    eLuxScale scale = {};
    const int rc = call.controller.hNoiClrProc->LuxAdaptationInputModeGet(call.channel.id, &scale);
    it.scale = static_cast<std::uint16_t>(scale);
    return rc;
}

// --- noise in raw pixels -------------------------------------------------------------------------

template <bool on>
int raw_filter_enable(CreskCall& call) {
    const int rc = call.controller.hBayerProc->RNFEnable(call.channel.id, on);
    if (rc == 0) cresk_of(call).bRNFEnable = on;
    return rc;
}

int radial_gains_set(CreskCall& call, const sCIspCmdChSNFRadialGainSet& it) {
    Bayer& bayer = *call.controller.hBayerProc;
    if (bayer.RNFRadiusScaleSet(call.channel.id, it.radiusScale) != 0) return -1;
    return bayer.RNFRadialGainsInit(call.channel.id, it.gains) |
           cresk_of(call).hVisionRes->RadialGainInit(static_cast<std::uint8_t>(it.radiusScale),
                                                     it.gains);
}

int gain_table_set(CreskCall& call, const wire::Value<sCIspGainAdaptationTable>& it) {
    return call.controller.hBayerProc->RNFKnobGainAdaptationTableSet(
        call.channel.id, {it.value.count, it.value.gains, it.value.knobs});
}

int gain_table_get(CreskCall& call, wire::Answer<sCIspGainAdaptationTable>& answer) {
    sRNFGainAdaptationTable it = {};
    const int rc = call.controller.hBayerProc->RNFKnobGainAdaptationTableGet(call.channel.id, &it);
    answer.value = {it.count, it.gains, it.knobs};
    return rc;
}

// --- noise in bands ------------------------------------------------------------------------------

int band_buffers_request(CreskCall& call) {
    const sDSCChannelInfo& chDescr = call.channel;
    return call.controller.hFlow->RequestMBNRBuffers(chDescr.id, chDescr.fesOutputWidth,
                                                     chDescr.fesOutputHeight);
}

int bands_enable(CreskCall& call, const sCIspCmdChMBNREnable& it) {
    PELLUM_TRACE(call.controller.DbgLevelGet(), "ch=%ld,mbnrMode=%d,useCase=%d,enChrom=%d\n",
                 static_cast<long>(call.channel.id), it.mbnrMode, it.useCase, it.enChrom);
    if (it.useCase >= CISP_NOISE_REDUCTION_USE_CASE_TOT) return call.Refuse("no such use case");
    if (it.mbnrMode == CISP_MBNR_MODE_MULTI_SCALE && band_buffers_request(call) != 0) return -1;
    call.channel.bandsChosen = true;
    return call.controller.hAlgoControl->MBNREnable(call.channel.id, it.useCase, it.mbnrMode,
                                                    it.enChrom != 0);
}

int bands_configure(CreskCall& call, const sCIspCmdChMBNRConfig& it) {
    int rc = 0;
    for (std::uint8_t band = 0; band < std::size(it.present) && rc == 0; ++band)
        if (it.present[band] != 0)
            rc = call.controller.hAlgoControl->MBNRConfig(
                call.channel.id, it.useCase, it.strength[band][0], it.strength[band][1], band);
    return rc;
}

int bands_get(CreskCall& call, wire::Answer<sCIspMBNRConfigs>& answer) {
    int rc = 0;
    for (std::uint32_t use = 0; use < answer.value.size(); ++use)
        rc |= call.controller.hAlgoControl->MBNRConfigGet(
            call.channel.id, eCIspNoiseReductionUseCase{use}, &answer.value[use]);
    return rc;
}

int video_hdr_enable(CreskCall& call, const wire::Value<wire::u8>& on) {
    if (on.value != 0 && call.controller.VideoHdrBandsStart(call.channel) != 0) return -1;
    call.channel.bStatsShared = on.value != 0;
    return call.channel.hIC->VHDREnable(call.channel.id, on.value != 0);
}

// --- a set of knobs for each frame of a bracket --------------------------------------------------

void bracket_log(const sCIspBracketingTuningInfo::Bracket& it) {
    const auto& [a, b, c, d, e] = it.mbnrStrength;
    const auto bytes = std::as_bytes(std::span(&it, 1));
    CLogger::Log("tuning sh %d rnf %d lce %d hr %d t %d pdc %d fpc %d mnbr %d %d %d %d %d %d %d %d "
                 "%d %d %d %d %d %d bl %d ltm %d %d\n",
                 it.yshKnob, it.rnfKnob, it.lceKnob, it.hrEnable, it.negativeEVMultiPass,
                 it.pdcRawEnable, it.fpcDataEnable, load<std::uint32_t>(&bytes[20]), it.mbnrMode,
                 it.mbnrChromaEnable, it.mbnrChromaEnable, a[0], a[1], b[0], b[1], c[0], c[1], d[0],
                 d[1], e[0], e[1], it.preservePedestal, it.sdofWord, it.multiPassOverride);
}

int bracket_tuning_set(CreskCall& call, wire::Value<sCIspBracketingTuningInfo>& record) {
    sCIspBracketingTuningInfo& info = record.value;
    info.bracketCount &= 0xFF; // the host's is a byte
    if (info.bracketCount > info.maxBrackets) return call.Refuse("too many brackets");
    PELLUM_TRACE(call.controller.DbgLevelGet(),
                 "PreBracketing buffer pool type %u bracketCount %u\n", info.outputMode,
                 info.bracketCount);
    for (const auto& bracket : std::span(info.brackets, info.bracketCount)) {
        bracket_log(bracket);
        if (bracket.mbnrMode == CISP_MBNR_MODE_MULTI_SCALE && band_buffers_request(call) != 0)
            return -1;
    }
    call.controller.hTimeMachine->BracketingTuningSet(call.channel.id, &info);
    return call.controller.hAlgoControl->BracketingTuningSet(call.channel.id, &info);
}

// --- the temporal filter -------------------------------------------------------------------------

int temporal_start(CreskCall& call) {
    const sDSCChannelInfo& chDescr = call.channel;
    if (cresk_of(call).tfRefBuffer != nullptr) call.status = 2;
    if (!call.NeedsConfiguration()) return 0;
    const int shift = chDescr.bSBSEnabled;
    return call.controller.TemporalFilterStart(chDescr.id,
                                               (chDescr.fesMaxOutputWidth + 1u) >> shift,
                                               (chDescr.fesMaxOutputHeight + 1u) >> shift, false);
}

int temporal_stop(CreskCall& call) {
    const sBTRect& frame = call.channel.sensorRect;
    return call.controller.TemporalFilterStop(call.channel.id, frame.width, frame.height);
}

template <bool on>
int temporal_enable(CreskCall& call) {
    if (on && cresk_of(call).tfRefBuffer == nullptr) {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "Temporal filtering is not started yet!");
        return -1;
    }
    const int rc = call.controller.hNoiClrProc->TFEnable(call.channel.id, on);
    if (rc == 0) cresk_of(call).bTFEnabled = on;
    return rc;
}

int averaging_start(CreskCall& call, const wire::Pair<wire::u32>& it) {
    return call.controller.hNoiClrProc->TFTNRAverageEnable(call.channel.id, it.first != 0,
                                                           it.second);
}

int averaging_stop(CreskCall& call) {
    NoiClr& noise = *call.controller.hNoiClrProc;
    const sDSCChannelInfoCresk& cresk = cresk_of(call);
    const int rc = noise.TFTNRAverageEnable(call.channel.id, false, 0);
    return rc |
           noise.TFConfig(call.channel.id, cresk.tfParam0, cresk.tfParam1, cresk.bTFHistEnable);
}

constexpr HostHandler<CreskCall> knob_handlers[] = {
    on<CISP_CMD_CH_SCALER_SHARPNESS_SET, passed<&CAlgoControlBESProc::ScalerSharpnessKnobSet>>,
    on<CISP_CMD_CH_SCALER_SHARPNESS_GET, passed<&CAlgoControlBESProc::ScalerSharpnessKnobGet>>,
    on<CISP_CMD_CH_SHARPNESS_SET, use_case_knob_set<&CAlgoControl::SHKnobSet>>,
    on<CISP_CMD_CH_SHARPNESS_GET, use_case_knob_get<&CAlgoControl::SHKnobGet>>,
    on<CISP_CMD_CH_LCE_KNOB_SET, use_case_knob_set<&CAlgoControl::LCEKnobSet>>,
    on<CISP_CMD_CH_LCE_KNOB_GET, use_case_knob_get<&CAlgoControl::LCEKnobGet>>,
    on<CISP_CMD_CH_LTM_PROCESSING_MODE_SET, ltm_processing_mode_set>,

    on<CISP_CMD_CH_NOISE_REDUCTION_SET, passed<&NoiClr::NFKnobSet>>,
    on<CISP_CMD_CH_NOISE_REDUCTION_GET, passed<&NoiClr::NFKnobGet>>,
    on<CISP_CMD_CH_CNR_SET, passed<&NoiClr::CNFKnobSet>>,
    on<CISP_CMD_CH_CNR_GET, passed<&NoiClr::CNFKnobGet>>,
    on<CISP_CMD_CH_CNR_START, passed<&NoiClr::CNFEnable, true, false>>,
    on<CISP_CMD_CH_CNR_STOP, passed<&NoiClr::CNFEnable, false, false>>,
    on<CISP_CMD_CH_CNR_CAPTURE_ENABLE, passed<&NoiClr::CNFEnable, true>>,

    on<CISP_CMD_CH_KNOB_MANUAL_CONTROL_ENABLE, knob_mode_set<false>>,
    on<CISP_CMD_CH_KNOB_MANUAL_CONTROL_DISABLE, knob_mode_set<true>>,
    on<CISP_CMD_CH_BE_LASETTING_SET, lux_table_set>,
    on<CISP_CMD_CH_BE_LASETTING_GET, lux_table_get>,
    on<CISP_CMD_CH_BE_LA_INPUTMODE_SET, lux_scale_set>,
    on<CISP_CMD_CH_BE_LA_INPUTMODE_GET, lux_scale_get>,
    on<CISP_CMD_CH_BE_LA_SUSPEND, passed<&NoiClr::LuxAdaptationSuspend>>,
    on<CISP_CMD_CH_BE_LA_RESUME, passed<&NoiClr::LuxAdaptationResume>>,

    on<CISP_CMD_VEMRA_CH_SNF_START, raw_filter_enable<true>>,
    on<CISP_CMD_VEMRA_CH_SNF_STOP, raw_filter_enable<false>>,
    on<CISP_CMD_VEMRA_CH_SNF_SET, passed<&Bayer::RNFKnobSet>>,
    on<CISP_CMD_VEMRA_CH_SNF_GET, passed<&Bayer::RNFKnobGet>>,
    on<CISP_CMD_VEMRA_CH_SNF_RADIAL_GAIN_SET, radial_gains_set>,
    on<CISP_CMD_CH_RNF_STRENGTH_SET, use_case_knob_set<&CAlgoControl::RNFStrengthSet>>,
    on<CISP_CMD_CH_RNF_STRENGTH_GET, use_case_knob_get<&CAlgoControl::RNFStrengthGet>>,
    on<CISP_CMD_CH_GAIN_ADAPTATION_ENABLE, passed<&Bayer::RNFKnobGainAdaptationEnable>>,
    on<CISP_CMD_CH_GAIN_ADAPTATION_TABLE_SET, gain_table_set>,
    on<CISP_CMD_CH_GAIN_ADAPTATION_TABLE_GET, gain_table_get>,

    on<CISP_CMD_CH_MBNR_ENABLE, bands_enable>,
    on<CISP_CMD_CH_MBNR_CONFIG, bands_configure>,
    on<CISP_CMD_CH_MBNR_CONFIG_GET, bands_get>,
    on<CISP_CMD_CH_VHDR_ENABLE, video_hdr_enable>,
    on<CISP_CMD_CH_BRACKETING_TUNING_SET, bracket_tuning_set>,

    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_START, temporal_start>,
    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_STOP, temporal_stop>,
    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_ENABLE, temporal_enable<true>>,
    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_DISABLE, temporal_enable<false>>,
    on<CISP_CMD_VEMRA_CH_MOTION_HISTORY_START, accept>,
    on<CISP_CMD_VEMRA_CH_MOTION_HISTORY_STOP, accept>,
    on<CISP_CMD_VEMRA_CH_TNR_AVERAGE_START, averaging_start>,
    on<CISP_CMD_VEMRA_CH_TNR_AVERAGE_STOP, averaging_stop>,
    on<CISP_CMD_VEMRA_CH_TNR_AVERAGE_FRAME_COUNT_SET, passed<&NoiClr::TFTNRAverageFrameCountSet>>,
    on<CISP_CMD_VEMRA_CH_CTF_PARAM_SET, passed<&CAlgoControl::CTFParamSet>>,
};

} // namespace

HostHandlers<CreskCall> knob_commands() { return knob_handlers; }

} // namespace camera
