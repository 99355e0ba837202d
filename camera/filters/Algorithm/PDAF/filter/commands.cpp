// What others ask of the phase-detection filter.

#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"

using PDAF::Cameras, PDAF::Channel, PDAF::Rect, PDAF::RoiType;

namespace {

constexpr int thousandths = 1000;

Rect rect_of(const sBTRect& it) {
    return {{it.x, it.y},
            {static_cast<std::int32_t>(it.width), static_cast<std::int32_t>(it.height)}};
}

} // namespace

// Finds the handler by the opcode, which is the index into the table. An opcode without a handler
// ends in the assertion. Refused arguments are not reported by the return value, which is 0 in any
// case.
int CPDAF::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                        void* arguments) {
    using Self = CPDAF;
    namespace cmd = pdaf_command;
    static constexpr camera::Handlers<cmd::opcodes> CPDAFCmdTable{
        cmd::PropertyWrite.on<&Self::CmdPropertyWrite>(),
        cmd::PropertyRead.on<&Self::CmdPropertyRead>(),
        cmd::rpcSetupChanged.on<&Self::CmdRPCSetupChanged>(),
        cmd::setMultiCamBehavior.on<&Self::CmdSetMultiCamBehavior>(),
        cmd::configure.on<&Self::CmdConfigure>(),
        cmd::setUserDefinedROI.on<&Self::CmdSetUserDefinedROI>(),
        cmd::setVisibleRect.on<&Self::CmdSetVisibleRect>(),
        cmd::focusHint.on<&Self::CmdFocusHint>(),
        cmd::focusNow.on<&Self::CmdFocusNow>(),
        cmd::control.on<&Self::CmdControl>(),
        cmd::setDebug.on<&Self::CmdSetDebug>(),
    };
    const auto handler = CPDAFCmdTable[opcode];
    PELLUM_CHECK_TEXT(ASSERT, "false", handler != nullptr);
    // One pointer serves for the arguments and for the answer, so the handler gets the larger of
    // the two sizes.
    handler(static_cast<CIOObject*>(this), opcode, std::max(size, replyCapacity), arguments);
    return 0;
}

// Without a connection to the host, the tasks under way are aborted in each channel that exists.
// If there is one, nothing changes.
void CPDAF::CmdRPCSetupChanged(const camera::NowHead&) {
    if (cameras_->pool.getRPC(true) == nullptr)
        cameras_->each([](Channel& it) { it.abortTasks(); });
}

void CPDAF::CmdSetMultiCamBehavior(const camera::NowHead&, PDAFMultiCamBehavior behavior) {
    // UNSET can't be asked for, since behavior() reads it as "no override". An accepted value
    // takes effect with the next frame, unless behaviorOverride is set, which wins.
    if (behavior == PDAFMultiCamBehavior::UNSET || behavior > PDAFMultiCamBehavior::WIDE_MASTER)
        return CAMERA_REFUSE("%s: no such behaviour of several cameras", NameGet());
    cameras_->behaviorAsked = behavior;
}

// Makes the channel at the first configuration and keeps it for later ones. The output is posted
// and shown even if configuring fails or isn't supported. The user's window is placed after
// configuring, as it is converted by the new sensor, and before focusNow, so that the search
// starts with it.
void CPDAF::CmdConfigure(const Head& head, PDAF::Sensor sensor) {
    const std::size_t ch = head.channel;
    Channel* const before = cameras_->at(ch);
    Channel& channel = before != nullptr ? *before : cameras_->create(ch);
    const bool configured = cameras_->supported && channel.configure(sensor);
    const PDAF::Output output = channel.getOutput();
    channel.controller.forced = false;
    postOutputToCAF(ch, false, output);
    cameras_->showRegions(ch, output);
    if (configured) cameras_->placeUserWindow(ch);
    if (configured) channel.focusNow(Channel::usualRequest(sensor.intent));
}

// --- where to look -------------------------------------------------------------------------------

int CPDAF::setUserDefinedROI(std::size_t channel, std::span<const sCIspRectNormalized> windows,
                             std::span<const bool> weighted, bool wait) {
    // Joins the weighted windows to one rectangle and sends it to the filter as a command, since
    // only the filter's task may touch the cameras. `weighted` needs an entry for each window.
    const bool logs = (cameras_->logging & Cameras::LOG_WINDOWS) != 0;
    Rect all = {};
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const auto [x, y, width, height] = windows[i];
        if (logs)
            CLogger::Print("PDAF:CH%zu AFWIN%02zu    [ %4d x %4d @ (%+5d, %+5d) ] WEIGHT = %d\n",
                           channel, i, width, height, x, y, weighted[i]);
        if (!weighted[i] || width == 0 || height == 0) continue;
        const Rect window = {{x, y}, {width, height}};
        // The union also covers the gaps: 200 x 200 at (100, 100) and 100 x 100 at (400, 100) give
        // 400 x 200 at (100, 100).
        all = all.isEmpty() ? window : all.unifyWithRect(window);
    }
    const auto count = std::ranges::count(weighted, true);
    // One weighted window, or all of them, is taken for a tap. Of nine windows, one or nine give
    // TAP and five give DEFAULT. Windows of no size count here, though they add nothing to the
    // union.
    const RoiType type =
        count == 1 || count == std::ssize(weighted) ? RoiType::TAP : RoiType::DEFAULT;
    const sBTRect rect = {all.start.x, all.start.y, static_cast<u32>(all.size.x),
                          static_cast<u32>(all.size.y)};
    sCIOObjectCmd cmd =
        pdaf_command::setUserDefinedROI.build(*this, {channel, true}, rect, static_cast<u8>(type));
    // The time to wait is either without end or none at all.
    return Cmd(&cmd, wait ? PELLUM_FOR_EVER : 0);
}

void CPDAF::CmdSetUserDefinedROI(const Head& head, sBTRect windows, u8 type) {
    // Kept even if the camera has no channel yet or isn't enabled; CmdConfigure places it later.
    cameras_->userWindows[head.channel] = {rect_of(windows), RoiType{type}};
    const Channel* const channel = cameras_->at(head.channel);
    if (channel != nullptr && channel->enabled()) cameras_->placeUserWindow(head.channel);
}

// Converts the user's window to pixels of the sensor and puts it into one of the two slots. The
// channel must exist, and its sensor must be configured.
void Cameras::placeUserWindow(std::size_t ch) {
    const auto& [window, type] = userWindows[ch];
    Rect rect = at(ch)->sensor().normalizedConfigToAbsoluteSensor(window, thousandths);
    // An empty result may still have a position; it is cleared, so that the slots hold a plain
    // empty rectangle.
    if (rect.isEmpty()) rect = {};
    const bool tap = class_of(type) == USER_CLASS;
    if ((logging & LOG_WINDOWS) != 0)
        CLogger::Print("PDAF:CH%zu AFRECT     [ %4d x %4d @ (%+5d, %+5d) ] TYPE = %s\n", ch,
                       rect.size.x, rect.size.y, rect.start.x, rect.start.y,
                       tap ? "TAP" : "DEFAULT");
    // Both slots are written each time, one of them empty, so that a former tap doesn't outlive a
    // default window, nor the other way round.
    roiManagers[ch].defaultSlot = {RoiType::DEFAULT, tap ? Rect{} : rect, 1, true};
    roiManagers[ch].tapSlot = {RoiType::TAP, tap ? rect : Rect{}, 1, true};
}

void CPDAF::CmdSetVisibleRect(const Head& head, sBTRect rect) {
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->ch < ISP_CAMERA_CHANNEL_TOT",
                      head.channel < ISP_CAMERA_CHANNEL_TOT);
    // Stays in thousandths; prepareChannel converts it for each frame, so a new sensor
    // configuration needs nothing done here.
    cameras_->visibleRects[head.channel] = rect_of(rect);
}

// --- when to focus -------------------------------------------------------------------------------

void CPDAF::CmdFocusHint(const Head& head) {
    // The hint is counted below even if there is no channel, as judge() looks at the counts of the
    // cameras.
    if (Channel* const channel = cameras_->at(head.channel)) channel->focusHint();
    cameras_->countHint(head.channel);
}

void CPDAF::CmdFocusNow(const Head& head, sAFFocusNow request) {
    constexpr u32 with_faces = 2, faces_people_pets = 7;
    // Both checks come before anything is changed, so a refused request leaves the regions and the
    // channel as they were.
    if (request.intent > AF_INTENT_LAST)
        return CAMERA_REFUSE("%s: no intent %u", NameGet(), request.intent);
    if (request.secFocus != AF_CONTINUOUS_ONE_SHOT &&
        request.secFocus != AF_CONTINUOUS_PEAK_TRACKING)
        return CAMERA_REFUSE("%s: no way %u to focus", NameGet(), request.secFocus);
    Channel* const channel = cameras_->at(head.channel);
    PDAF::ROIManager& rois = cameras_->roiManagers[head.channel];
    // Below 2, objects don't matter; from 2 on, all three category bits are set. forceCategories
    // comes after it, because the host's states must win over this mask.
    rois.objectCategoryMask = request.strictness < with_faces ? 0 : faces_people_pets;
    cameras_->forceCategories();
    // Each intent but AF_INTENT_PHOTO is treated as video.
    rois.intent = request.intent == AF_INTENT_PHOTO ? PDAF::PHOTO : PDAF::VIDEO;
    if (channel != nullptr) channel->focusNow(request);
    // The override is written after focusNow, which gets the request with its own intent, and so
    // has the last word. A negative one means there is none.
    if (cameras_->intentOverride < 0) return;
    rois.intent = PDAF::Intent(cameras_->intentOverride);
    if (channel != nullptr) channel->intent = rois.intent;
}

void CPDAF::CmdSetDebug(const Head& head, u32 mask, bool enable) {
    Channel* const channel = cameras_->at(head.channel);
    u32& debug = cameras_->debug[head.channel];
    // Sets or clears just the bits of the mask: clearing 6 in 7 leaves 1. The value is kept here
    // even while there is no channel.
    debug = enable ? debug | mask : debug & ~mask;
    if (channel != nullptr) channel->debug = debug;
}
