// Where autofocus looks, and what else it needs the statistics or the partner camera for.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/commands/forward.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/filters/FESTAT/CFEStat.h"

namespace camera {

namespace {

CFEStat& focus_statistics(const CreskCall& call, std::size_t ch) {
    return *call.controller.channelInfoCresk[ch].hFEStat;
}

sDSCChannelInfoCresk::MovingWindows& moving_windows(const CreskCall& call) {
    return call.controller.channelInfoCresk[call.channel.id].movingWindows;
}

/// Tells the channel's statistics, and its partner's where those measure for it.
int tell_focus_statistics(const CreskCall& call, const sDSCChannelInfo& chDescr, auto tell) {
    const int rc = tell(focus_statistics(call, chDescr.id));
    return rc != 0 || !chDescr.dualFlow ? rc : tell(focus_statistics(call, partner_of(chDescr.id)));
}

int tell_of_windows(const CreskCall& call, sDSCChannelInfo& chDescr, auto tell) {
    return takes_windows(chDescr) ? tell_focus_statistics(call, chDescr, tell) : 0;
}

bool focus_window_is_set(const sCIspRectNormalized& it) { return it.width != 0 && it.height != 0; }

sBTRect focus_region(const sDSCChannelInfo& chDescr, const sCIspRectNormalized& window) {
    return focus_window_is_set(window) ? MapNormalizedRawRect2Stat(chDescr, window) : sBTRect{};
}

/// Into the preview, while the host has switched that display on.
void DrawAFWindows(const CreskCall& call, const sDSCChannelInfo& chDescr, bool fromStatistics) {
    constexpr _eColor first = 4, last = 1, others = 5, without_weight = 3;
    constexpr std::pair<eProcWindowDomain, eProcWindowSize> previews[] = {
        {DOMAIN_BES0, PROC_WINDOW_SIZE_BES0},
        {DOMAIN_BES1, PROC_WINDOW_SIZE_BES1},
        {DOMAIN_YCC, PROC_WINDOW_SIZE_YCC}};
    CROIService* const pService = CROIService::instance;
    PELLUM_CHECK(ASSERT, NULL != pService);
    if ((pService->roiDrawMask >> (8 + eDisplayID_AFWindows) & 1) == 0) return;

    const CProcWindowService& geometry = *CProcWindowService::instance;
    const auto ch = static_cast<std::uint8_t>(chDescr.id);
    const auto [domain, output] = previews[std::min<std::size_t>(chDescr.besOutSel, 2)];
    const sRectSize sensor = *geometry.ProcWindowOutputSizeGet(ch, PROC_WINDOW_SIZE_SENSOR, 0);
    const sRectSize preview = *geometry.ProcWindowOutputSizeGet(ch, output, 0);
    const auto share = [](std::int64_t pixels, std::uint32_t of) {
        return static_cast<float>(quotient(pixels * 1000, of)) / 1000;
    };
    sROIDisplayNode node = {IspTimeStampGet(ch), 0, CAF_WINDOWS, {}};
    for (int i = 0; i < std::ssize(chDescr.windowAF); ++i) {
        const sCIspRectNormalized& it = chDescr.windowAF[i];
        sBTRect raw = {static_cast<std::int32_t>(sensor.width * it.x / 1000),
                       static_cast<std::int32_t>(sensor.height * it.y / 1000),
                       sensor.width * it.width / 1000, sensor.height * it.height / 1000};
        if (fromStatistics && !chDescr.bStatAreasWait)
            focus_statistics(call, ch).AFWindowGet(i, &raw);
        sBTRect shown;
        geometry.MapAbsoluteRect(ch, DOMAIN_SENSOR, domain, &raw, &shown, 0, false);
        const sFloatRect box = {share(shown.x, preview.width), share(shown.y, preview.height),
                                share(shown.width, preview.width),
                                share(shown.height, preview.height)};
        node.boxes[i] = {box.width != 0 && box.height != 0 ? box : sFloatRect{},
                         !chDescr.windowAFFlags[i] ? without_weight
                         : i == 0                  ? first
                         : i == CAF_WINDOWS - 1    ? last
                                                   : others};
    }
    pService->DisplaySetNode(ch, eDisplayID_AFWindows, node);
}

int phase_region_set(const CreskCall& call, const sDSCChannelInfo& chDescr) {
    constexpr int fastest_rate = 118, most_cameras = 2; // at which there is time to wait
    CPDAF& phase = *call.controller.hPDAF;
    const bool wait = chDescr.frameRateMax >> 8 <= fastest_rate &&
                      call.controller.groups.activeChCnt() <= most_cameras;
    return phase.setUserDefinedROI(chDescr.id, chDescr.windowAF, chDescr.windowAFFlags, wait);
}

/// An empty window is switched off.
int focus_window_place(const CreskCall& call, sDSCChannelInfo& chDescr, int id,
                       const sCIspRectNormalized& window) {
    chDescr.windowAF[id] = window;
    const bool set = focus_window_is_set(window);
    const sBTRect rect = focus_region(chDescr, window);
    const int rc = tell_of_windows(call, chDescr, [&](CFEStat& stat) {
        return stat.AFWindowSet(id, rect, true) |
               stat.AFWindowEnable(id, set && chDescr.windowAFFlags[id], true);
    });
    call.Echo("  AF Window Set [#%d: %u, %u, %u, %u] %s\n", id, rect.x, rect.y, rect.width,
              rect.height, verdict(rc));
    if (rc != 0) return rc;
    DrawAFWindows(call, chDescr, true);
    return phase_region_set(call, chDescr);
}

/// One of the rear cameras in step gets such an order.
bool is_for_rear_group(const CreskCall& call, const sCIspControllerCmdHdrCh& header) {
    return header.dest.group && call.controller.msSyncActive && is_rear(call.channel.id);
}

bool is_in_group(const CreskCall& call, std::size_t ch) {
    const CDSControllerCresk& it = call.controller;
    return has_channel(it.SyncGroupMask(call.channel.id), ch) && it.channelInfo[ch].IsSetUp();
}

int focus_window_set(CreskCall& call, const sCIspCmdVemraChAFWindowParamSet& it) {
    CDSControllerCresk& controller = call.controller;
    if (it.winID >= CAF_WINDOWS) return call.Refuse("no such focus window");
    if (controller.WindowParamsValidate(it.window))
        return call.Refuse("the window leaves the frame");
    const auto id = static_cast<int>(it.winID);
    if (!is_for_rear_group(call, it.header))
        return focus_window_place(call, call.channel, id, it.window);
    int rc = 0;
    for (const std::size_t ch : {WIDE_CAM_CH, TELE_CAM_CH}) {
        if (!is_in_group(call, ch)) continue;
        sCIspRectNormalized own;
        controller.MapRefCamNormalizedRect2TargetCam(ch, &it.window, &own);
        rc |= focus_window_place(call, controller.channelInfo[ch], id, own);
    }
    return rc;
}

int focus_window_get(CreskCall& call, sCIspCmdVemraChAFWindowParamGet& it) {
    if (it.winID >= CAF_WINDOWS) return call.Refuse("no such focus window");
    const sCIspRectNormalized& kept = call.channel.windowAF[it.winID];
    if (!call.channel.bStatWindowsSet) return it.window = kept, 0;
    sBTRect rect = focus_region(call.channel, kept);
    if (!call.channel.bStatAreasWait &&
        focus_statistics(call, call.channel.id).AFWindowGet(static_cast<int>(it.winID), &rect) != 0)
        return -1;
    it.window = StatWindow2User(call.channel, rect);
    DrawAFWindows(call, call.channel, true);
    return 0;
}

int ProcessAFWindowWeightSet(CreskCall& call, const sCIspCmdVemraChAFWindowWeightSet& weights) {
    sDSCChannelInfo& chDescr = call.channel;
    if (chDescr.hAF->WindowWeightSet(chDescr.id, weights.value.data(), true) != 0) return -1;
    sCFEStatAFWindowsSet windows = {};
    for (int i = 0; i < std::ssize(chDescr.windowAF); ++i) {
        chDescr.windowAFFlags[i] = weights.value[i] != 0;
        if (!focus_window_is_set(chDescr.windowAF[i])) continue;
        const sBTRect& rect = windows.window[i] =
            MapNormalizedRawRect2Stat(chDescr, chDescr.windowAF[i]);
        windows.enable[i] = chDescr.windowAFFlags[i];
        call.Echo("  AF Window Set [#%d: %u, %u, %u, %u] %s\n\n", i, rect.x, rect.y, rect.width,
                  rect.height, verdict(0));
    }
    const int rc = tell_of_windows(
        call, chDescr, [&](CFEStat& stat) { return stat.AFWindowsSet(&windows, true); });
    if (rc != 0) return rc;
    DrawAFWindows(call, chDescr, false);
    return phase_region_set(call, chDescr);
}

/// Which window follows the largest face, -1 for none, and its size over the face's.
int focus_face_window_set(CreskCall& call, const wire::Pair<std::uint16_t>& it) {
    constexpr std::uint16_t same_size = 0x1000;
    const std::uint16_t window = it.first, scale = it.second != 0 ? it.second : same_size;
    if (window >= CAF_WINDOWS && window != FE_STATS_NO_WINDOW)
        return call.Refuse("no such focus window");
    auto& kept = moving_windows(call);
    kept.ofFace = window, kept.scale = scale;
    call.Echo("  AF FD Config [win %u] [scale %d]\n", window, scale);
    return tell_of_windows(call, call.channel,
                           [&](CFEStat& stat) { return stat.AF4FDWindowSet(window, scale, true); });
}

int focus_floating_window_set(CreskCall& call, const wire::Value<std::uint16_t>& mask) {
    call.Echo("  AF Floating Config [mask %u]\n", mask.value);
    moving_windows(call).floating = mask.value;
    return tell_of_windows(call, call.channel, [&](CFEStat& stat) {
        return stat.AFFloatingWindowSet(mask.value, true);
    });
}

void begin_focus(const CreskCall& call, sDSCChannelInfo& chDescr, const sAFFocusNow& it) {
    constexpr std::uint32_t with_faces = 2;
    chDescr.focusNow = it;
    tell_of_windows(call, chDescr, [&](CFEStat& stat) {
        return stat.AF4FDEnableSet(it.strictness == with_faces, true);
    });
    must(chDescr.hAF->ContinuousFocusEnable(chDescr.id, true,
                                            static_cast<std::uint8_t>(it.secFocus)));
    CPDAF& phase = *call.controller.hPDAF;
    // Also one that would do without it: its own lock replaces the last one's.
    if (phase.isEnabled(chDescr.id)) must(phase.focusNow(chDescr.id, it));
}

int ProcessFocusNow(CreskCall& call, sCIspCmdVemraChAFFocusNow& command) {
    sDSCChannelInfo& chDescr = call.channel;
    sAFFocusNow& it = command.value;
    if (it.intent > AF_INTENT_LAST) return call.Refuse("no such intent");
    if (it.secFocus != AF_CONTINUOUS_ONE_SHOT && it.secFocus != AF_CONTINUOUS_PEAK_TRACKING)
        return call.Refuse("no such way to focus");
    it.intent = std::min<std::uint32_t>(it.intent, AF_INTENT_VIDEO);
    PELLUM_MESSAGE(call.controller.DbgLevelGet(),
                   "focusNowCresk: focusPixelsEnable = %d  lock = %d  strictness = %d  "
                   "secFocus = %d  intent = %d  time = %d\n",
                   it.focusPixelsEnable, it.lock, it.strictness, it.secFocus, it.intent, it.time);
    begin_focus(call, chDescr, it);
    // The wide camera gets the order for both, but the other one may lead.
    if (const std::size_t partner = partner_of(chDescr.id);
        is_for_rear_group(call, command.header) && is_in_group(call, partner))
        begin_focus(call, call.controller.channelInfo[partner], it);
    return chDescr.hAF->FocusNow(chDescr.id, it);
}

template <eAFProperty property>
constexpr auto focus_property = [](CreskCall& call, const wire::Value<std::uint8_t>& on) {
    return call.channel.hAF->PropertyWrite(call.channel.id, property, on.value, PELLUM_FOR_EVER);
};

int focus_behaviour_set(CreskCall& call, const wire::Value<std::uint32_t>& behaviour) {
    const eCAF_FOCUS_MULTICAM_BEHAVIOR it{behaviour.value};
    call.controller.hPDAF->setMultiCamBehavior(it == CAF_FOCUS_MULTICAM_MASTER_ONLY
                                                   ? PDAFMultiCamBehavior::MASTER_ONLY
                                                   : PDAFMultiCamBehavior::ALL);
    return call.channel.hAF->FocusMultiCamBehaviorSet(call.channel.id, it);
}

constexpr HostHandler<CreskCall> focus_window_handlers[] = {
    on<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_GET, focus_window_get>,
    on<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET, focus_window_set>,
    on<CISP_CMD_VEMRA_CH_AF_WINDOW_WEIGHT_SET, ProcessAFWindowWeightSet>,
    on<CISP_CMD_VEMRA_CH_AF_WINDOW_FD_CONFIG, focus_face_window_set>,
    on<CISP_CMD_VEMRA_CH_AF_WINDOW_FLOATING_CONFIG, focus_floating_window_set>,
    on<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW, ProcessFocusNow>,
    on<CISP_CMD_VEMRA_CH_AF_MASTER_SLAVE_APS_FOCUS_ENABLE,
       focus_property<AF_PROPERTY_SLAVE_POSITIONAL_FOCUS>>,
    on<CISP_CMD_VEMRA_CH_AF_MASTER_SLAVE_CONTRAST_FOCUS_ENABLE,
       focus_property<AF_PROPERTY_SLAVE_CONTRAST_FOCUS>>,
    on<CISP_CMD_VEMRA_CH_FOCUS_SLAVE_POS_GET, passed<&CAFVemra::FocusSlavePosGet>>,
    on<CISP_CMD_VEMRA_CH_FOCUS_SLAVE_DIST_GET, passed<&CAFVemra::FocusSlaveDistGet>>,
    on<CISP_CMD_VEMRA_CH_FOCUS_MULTICAM_BEHAVIOR_SET, focus_behaviour_set>,
};

} // namespace

HostHandlers<CreskCall> focus_window_commands() { return focus_window_handlers; }

} // namespace camera
