// What only this generation has, or does in its own way: several cameras without a session,
// highlight recovery, and the networks that look at faces and scenes.

#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/controller/commands/forward.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/imageflow/filters.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

/// All cameras that are enabled this way form one group.
int camera_join(FiskeCall& call, const wire::Value<wire::u8>& on) {
    CDSControllerFiske& it = call.controller;
    const std::size_t ch = call.channel.id;
    CameraGroups& groups = it.groups;
    if (groups.bMultiCamSession) {
        PELLUM_WARNING(it.DbgLevelGet(),
                       "MultiCamSession Active, ignore old API, Cnt %d activeChMask %x",
                       groups.activeChCnt(), groups.activeChMask);
        return 0;
    }
    call.channel.multiCamEnabled = on.value != 0;
    if (on.value == 0 || has_channel(groups.activeChMask, ch)) {
        PELLUM_MESSAGE(it.DbgLevelGet(), "MultiCam: enable %u, ch %zu, ChMask: %x\n", on.value, ch,
                       groups.activeChMask);
        return 0;
    }
    groups.syncGroupID.fill(groups.noGroup);
    groups.activeSyncGroupChMask = {}; // some of the last group's cameras may have stopped
    groups.syncGroupID[ch] = 0;
    groups.activeChMask |= 1u << ch;
    PELLUM_MESSAGE(it.DbgLevelGet(), "ch %zx activeChCnt %d activeChMask %x enable %d", ch,
                   groups.activeChCnt(), groups.activeChMask, on.value);
    if (groups.activeChCnt() == 1) return 0;
    it.SyncGroupJoin(0, groups.activeChMask);
    return it.GroupsAnnounce(groups.syncGroupID.data());
}

/// How much more light the slave needs than its master; 8 fraction bits.
int slave_exposure_ratio_set(FiskeCall& call, const wire::Value<wire::u32>& asked) {
    const std::size_t ch = call.channel.id;
    const float ratio = static_cast<float>(asked.value) / 256;
    call.channel.hIC->PropertyWrite(ch, property::exposure_ratio, asked.value);
    const int rc = call.channel.hAE->PropertyWrite(ch, AE_PROPERTY_EXPOSURE_SCALE, asked.value,
                                                   PELLUM_FOR_EVER);
    call.controller.hAlgoControl->AEMasterSlaveRatioSet(ch, ratio);
    call.controller.hFlow->BackEnd().hFOD->SetSyncExposureRatio(ratio);
    call.Echo("  AE M/S ratio [%6.4f]->[%6.4f] %s\n", ratio, ratio, verdict(rc));
    return rc;
}

int highlights_enable(FiskeCall& call, const wire::Pair<wire::u32>& it) {
    constexpr std::uint32_t use_cases = 3;
    if (it.first >= use_cases) return call.Refuse("no such use case");
    const int rc =
        call.controller.hAlgoControl->HREnable(call.channel.id, it.first, it.second != 0);
    call.Echo("  HR Enable  %u usecase %d %s\n", it.second, it.first, verdict(rc));
    return rc;
}

// --- faces and scenes ----------------------------------------------------------------------------

template <detail::Text text>
int only_echoed(FiskeCall& call) {
    call.Echo("%s\n", text.chars);
    return 0;
}

int scene_output_size_get(FiskeCall& call, wire::Answer<sCIspSceneOutputSizes>& answer) {
    answer.value = {4096, 512000};
    call.Echo("Get AICAM output size %d %d\n", answer.value.results, answer.value.map);
    return 0;
}

void authentication_rate_set(FiskeCall& call, std::uint16_t rate) {
    CDSControllerFiske& it = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    if (rate == 0 || chDescr.configNum == CIMAGESENSOR_CONFIG_INVALID ||
        it.AEMinMaxFrameRateSet(chDescr, rate, false) != 0 ||
        it.AEMinMaxFrameRateSet(chDescr, rate, true) != 0 ||
        chDescr.hIC->InitFrameRateSet(chDescr.id, rate) != 0)
        return;
    chDescr.frameRateMin = chDescr.frameRateMax = chDescr.AttainableRate(rate);
    it.SlaveCameraFrameSkippingControl(chDescr);
    it.PipelineFrequencyRequest(chDescr);
}

int authentication_start(FiskeCall& call, const sCIspCmdChKVZStart& it) {
    constexpr const char* modes[] = {"AUTHENTICATION", "ENROLLMENT", "ATTENTION",
                                     "AUTH_W_COACHING_3DOD"};
    const sImageFlowBackEnd& filters = call.controller.hFlow->BackEnd();
    const std::size_t ch = call.channel.id;
    const bool known = it.mode < std::size(modes);
    const int rc =
        known && it.frameRate <= 0xFFFF
            ? call.channel.hAE->KVZStart(ch, it.mode, it.frameRate, it.sessionID, it.reTry)
            : -1;
    if (rc == 0) { // otherwise another one may be under way
        authentication_rate_set(call, static_cast<std::uint16_t>(it.frameRate));
        filters.hFDDcnProc->PropertyWrite(ch, property::face_flow, it.mode);
        filters.hADDcnProc->PropertyWrite(ch, property::attention_flow, it.mode);
        filters.hADDcnProc->PropertyWrite(ch, property::attention_retry, it.reTry);
        if (filters.hPDEProc != nullptr)
            filters.hPDEProc->PropertyWrite(ch, property::depth_retry, it.reTry);
    }
    CLogger::Log("[%s] CH = 0x%zx  KVZ (%s), fps %.3f, sessionID %u, reTry %u %s\n",
                 call.controller.NameGet(), ch, known ? modes[it.mode] : "INVALID",
                 real(it.frameRate), it.sessionID, it.reTry, verdict(rc));
    return rc;
}

int authentication_stop(FiskeCall& call) {
    const int rc = identification_end(call.controller, call.channel);
    if (rc == 0) call.Echo("KVZStop\n");
    return rc;
}

/// They are the infrared camera's, whichever channel is named.
template <std::uint32_t property, detail::Text text>
int network_argument_set(FiskeCall& call, const wire::Value<wire::u16>& argument) {
    call.Echo(text.chars, argument.value);
    if (call.controller.chTot <= IR_CAM_CH) return call.Refuse("there is no infrared camera");
    return call.controller.PropertyWrite(IR_CAM_CH, property, argument.value);
}

int attention_enable(FiskeCall& call, const wire::Value<wire::u8>& on) {
    call.Echo("Attn Enable %d\n", on.value);
    return call.controller.PropertyWrite(call.channel.id, property::attention, on.value);
}

int attention_customise(FiskeCall& call, const sCIspCmdChAttnOnlineCustom& it) {
    if (it.length != (it.enable != 0 ? sizeof(it.storage) : 0) ||
        call.insize < offsetof(sCIspCmdChAttnOnlineCustom, storage) + it.length)
        return call.Refuse("the length doesn't fit the record");
    const FwDetectorOcStorage storage = it.enable != 0 ? it.storage : FwDetectorOcStorage{};
    call.Echo("FD/MT Online Custom. Enable %d L %d\n", it.enable, it.length);
    call.controller.Print(
        " \t version %d attenThreshScale %.1f irDistScale %.1f irDistOffset %.1f \n",
        storage.version, storage.attenThreshScale, storage.irDistScale, storage.irDistOffset);
    return 0;
}

int diagnose(FiskeCall& call, const wire::Value<wire::u32>& mode) {
    constexpr std::uint32_t of_authentication = 2;
    if (mode.value != of_authentication) return call.Refuse("no such diagnosis");
    if (const CObject* const faces = call.controller.hFlow->BackEnd().hFDDcnProc) faces->Info();
    call.channel.hAE->Info();
    return 0;
}

int covered_lens_enable(FiskeCall& call, const wire::Value<wire::u8>& on) {
    return call.controller.hFlow->BackEnd().hFOD->Enable(on.value != 0);
}

int covered_lens_enabled(FiskeCall& call, wire::Answer<wire::u8>& answer) {
    bool on = false;
    const int rc = call.controller.hFlow->BackEnd().hFOD->EnableGet(&on);
    answer.value = on;
    return rc;
}

constexpr HostHandler<FiskeCall> fiske_handlers[] = {
    on<CISP_CMD_CH_MULTI_CAM_ENABLE, camera_join>,
    on<CISP_CMD_CH_AE_MS_RATIO_SET, slave_exposure_ratio_set>,
    on<CISP_CMD_CH_DIAG, diagnose>,

    on<CISP_CMD_CH_HR_UPDATE_SUSPEND, accept>,
    on<CISP_CMD_CH_HR_UPDATE_RESUME, accept>,
    on<CISP_CMD_CH_HR_PARAMS_SET, decline>,
    on<CISP_CMD_CH_HR_ENABLE, highlights_enable>,
    on<CISP_CMD_CH_LTM_META_DATA_CONFIG, passed<&CAlgoControl::LTMMetaDataConfig>>,
    on<CISP_CMD_CH_LTM_STATIC_CLUT_ENABLE, written<&CAlgoControl::PropertyWrite, 0x1404>>,

    on<CISP_CMD_CH_AICAM_ENABLE, only_echoed<"Set AiCam Enable">>,
    on<CISP_CMD_CH_AICAM_DISABLE, only_echoed<"Set AiCam Disable">>,
    on<CISP_CMD_CH_AICAM_START, only_echoed<"Set AiCam Start">>,
    on<CISP_CMD_CH_AICAM_STOP, only_echoed<"Set AiCam Stop">>,
    on<CISP_CMD_CH_AICAM_GET_OUTPUT_SIZE, scene_output_size_get>,
    on<CISP_CMD_CH_KVZ_START, authentication_start>,
    on<CISP_CMD_CH_KVZ_STOP, authentication_stop>,
    on<CISP_CMD_CH_KVZ_ALGO_ARGS_SET, network_argument_set<0x1703, " KVZ ARGS set feature %d\n">>,
    on<CISP_CMD_CH_FD_ALGO_ARGS_SET, network_argument_set<0x1902, "FD ARGS set attr %d\n">>,
    on<CISP_CMD_CH_KVZ_ENABLE, accept>,
    on<CISP_CMD_CH_ATTN_ENABLE, attention_enable>,
    on<CISP_CMD_CH_ATTN_ONLINE_CUSTOM, attention_customise>,
    on<CISP_CMD_CH_FOD_ENABLE, covered_lens_enable>,
    on<CISP_CMD_CH_FOD_ENABLE_GET, covered_lens_enabled>,
};

} // namespace

int identification_end(CDSControllerBase& controller, const sDSCChannelInfo& chDescr) {
    const std::size_t ch = chDescr.id;
    const sImageFlowBackEnd& filters = controller.hFlow->BackEnd();
    if (const int rc = chDescr.hAE->KVZStop(ch)) return rc; // it goes on
    filters.hFDDcnProc->PropertyWrite(ch, property::face_flow_end, 0);
    filters.hADDcnProc->PropertyWrite(ch, property::attention_flow_end, 0);
    if (filters.hPDEProc != nullptr) filters.hPDEProc->PropertyWrite(ch, property::depth_retry, 0);
    return 0;
}

HostHandlers<FiskeCall> fiske_commands() { return fiske_handlers; }

} // namespace camera
