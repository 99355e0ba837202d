// Face detection: in the channel's frames, or in single pictures of the host's.

#include "camera/controller/base/face_geometry.h"
#include "camera/controller/commands/forward.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"
#include "pellum/hardware/CMMU.h"

namespace camera {

namespace {

template <int (CDSControllerBase::*step)(sDSCChannelInfo&)>
int detection_step(BaseCall& call) {
    return (call.controller.*step)(call.channel);
}

int detection_enable(BaseCall& call, const wire::Value<wire::u8>& variants) {
    constexpr std::uint32_t both = FD_OPTION_HARDWARE | FD_OPTION_DEPTH;
    CDSControllerBase& it = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    call.Echo("  FDEnableMask 0x%x\n", variants.value);
    const std::uint32_t asked = (variants.value & both) != 0 ? variants.value & both : both;
    if ((asked & FD_OPTION_HARDWARE) != 0 &&
        (chDescr.kestoForceEnable ||
         !it.pSysConfigurator->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION))) {
        it.Print("\033[31mKESTO Toggle On\033[39m\n");
        if (it.PropertyWrite(chDescr.id, property::pyramid, 1) != 0) return -1;
        it.hFlow->ConfigKesto(1, chDescr.id);
    }
    // What runs already is still there to be ended.
    if (chDescr.fdState == chDescr.FD_OFF) chDescr.fdEnableRequested = 0;
    chDescr.fdEnableRequested |= asked;
    return it.FDEnable(chDescr);
}

int detection_disable(BaseCall& call) {
    if (call.channel.fdState == call.channel.FD_STARTED)
        return call.Refuse("faces are being found");
    call.controller.hFlow->ConfigKesto(0, call.channel.id);
    return call.controller.FDDisable(call.channel);
}

int detection_config_get(BaseCall& call, wire::Answer<sCIspFaceDetectionState>& answer) {
    const sDSCChannelInfo& it = call.channel;
    answer.value = {it.fdState, it.fdMaxFaces, it.fdNumFaces,
                    static_cast<std::uint32_t>(arch::round_up(
                        call.controller.hFlow->FDBufferOutputSize(it.id), CMMU::cacheLineSize))};
    return 0;
}

int detection_config_set(BaseCall& call, sCIspCmdChFaceDetectionConfigSet& it) {
    CDSControllerBase& controller = call.controller;
    const std::size_t ch = call.channel.id;
    call.channel.fdNumFaces = it.nFace = std::clamp(it.nFace, 1u, call.channel.fdMaxFaces);
    PELLUM_MESSAGE(controller.DbgLevelGet(), "FDConfig Eye %d Blink %d Smile %d nFace %d", it.eye,
                   it.blink, it.smile, it.nFace);
    int rc = controller.PropertyWrite(ch, property::scene_attributes,
                                      (it.smile | it.blink | it.eye) != 0);
    rc |= controller.PropertyWrite(ch, 0x1B19, it.switches[0] == 0);
    return rc | controller.PropertyWrite(ch, 0x1B18, it.switches[1] == 0);
}

int detection_input_set(BaseCall& call, const wire::Pair<wire::u32>& size) {
    const std::uint32_t width = size.first, height = size.second;
    if (width > 640 || height > 480 || (width | height) % 2 != 0 || width * height % 8 != 0)
        return call.Refuse("the detector takes no such size");
    call.channel.fdInputWidth = width;
    call.channel.fdInputHeight = height;
    call.Echo("  FD Input Set %s\n", verdict(0));
    return 0;
}

int detection_window_set(BaseCall& call, const wire::Value<sCIspRectNormalized>& window) {
    if (call.controller.WindowParamsValidate(window.value))
        return call.Refuse("the window leaves the frame");
    if (!call.NeedsConfiguration()) return 0;
    call.channel.fdUserWindow = window.value;
    return call.controller.FDInputSizeConfig(call.channel);
}

int detection_window_get(BaseCall& call, wire::Answer<sCIspRectNormalized>& answer) {
    if (!call.NeedsConfiguration()) return 0;
    UpdateFDCrop(call.channel); // the preview may show another part by now
    answer.value = fd_window_for_host(call.channel);
    return 0;
}

// --- pictures of the host's ----------------------------------------------------------------------

int offline_start(BaseCall& call) {
    const int rc = call.controller.FDEnable(call.channel);
    return rc != 0 ? rc : call.controller.FDStart(call.channel);
}

int offline_stop(BaseCall& call) { return call.controller.FDEnd(call.channel); }

constexpr HostHandler<BaseCall> face_handlers[] = {
    on<CISP_CMD_CH_FACE_DETECTION_START, detection_step<&CDSControllerBase::FDStart>>,
    on<CISP_CMD_CH_FACE_DETECTION_STOP, detection_step<&CDSControllerBase::FDStop>>,
    on<CISP_CMD_CH_FACE_DETECTION_CONFIG_GET, detection_config_get>,
    on<CISP_CMD_CH_FACE_DETECTION_CONFIG_SET, detection_config_set>,
    on<CISP_CMD_CH_FACE_DETECTION_DISABLE, detection_disable>,
    on<CISP_CMD_CH_FACE_DETECTION_ENABLE, detection_enable>,
    on<CISP_CMD_CH_FACE_DETECTION_INPUT_SET, detection_input_set>,
    on<CISP_CMD_CH_FACE_DETECTION_IMAGE_ORIENTATION_SET, passed<&CICBase::SetImageOrientation>>,
    on<CISP_CMD_CH_FACE_DETECTION_OFFLINE_START, offline_start>,
    on<CISP_CMD_CH_FACE_DETECTION_OFFLINE_STOP, offline_stop>,
    on<CISP_CMD_CH_FACE_DETECTION_MODE_SET, accept>,
    on<CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_SET, detection_window_set>,
    on<CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_GET, detection_window_get>,
};

} // namespace

HostHandlers<BaseCall> face_commands() { return face_handlers; }

} // namespace camera
