// The filter's life, its properties, and the way from a frame's key points to the next setting.

#include "camera/filters/Algorithm/Keypoint/CKeypointFiske.h"

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/services/CROIService.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/wire/general_process.h"

namespace {

// keyOutOffset counts from the end of the record. An offset past the room, or one that isn't a
// whole number of words, gives an empty list. Otherwise the smallest of three counts wins: the
// record's own, the whole words that still fit behind the offset, and KEYPOINTS_MAX.
std::span<const sKeyPointWord> points_of(const CBuffer& buffer, const sVisionKeypointOutput& it) {
    constexpr std::size_t start = sizeof(it);
    const std::size_t room = std::min(buffer.Size() - start, sVisionKeypointOutput::listRoom);
    if (it.keyOutOffset > room || it.keyOutOffset % sizeof(sKeyPointWord) != 0) return {};
    const std::size_t fits = (room - it.keyOutOffset) / sizeof(sKeyPointWord);
    const auto* const bytes = reinterpret_cast<const std::byte*>(&it) + start + it.keyOutOffset;
    return {reinterpret_cast<const sKeyPointWord*>(bytes),
            std::min<std::size_t>({it.keyCount, fits, KEYPOINTS_MAX})};
}

// The count is that of the bounded list, not the record's own. The sign goes into the magnitude:
// 467 with the negative bit set is reported as -467. Entries behind the last point are zeroed, so
// that no points of an earlier frame stay there.
void report(sCIspMetaDataSharedFoundKeypoints& to, const sVisionKeypointOutput& found,
            std::span<const sKeyPointWord> points) {
    std::ranges::copy(found.tileCount, to.tileCount);
    to.clipCount = found.clipCount;
    to.keyCount = static_cast<std::uint32_t>(points.size());
    const auto end = std::ranges::transform(points, to.points, [](sKeyPointWord it) {
        const int magnitude = static_cast<int>(it.magnitude);
        return sCIspKeypoint{static_cast<std::uint16_t>(it.x), static_cast<std::uint16_t>(it.y),
                             it.negative != 0 ? -magnitude : magnitude};
    });
    std::fill(end.out, std::end(to.points), sCIspKeypoint{});
}

} // namespace

CKeypointFiske::CKeypointFiske(const char* name, CObject* parent, int priority, std::size_t,
                               std::size_t channels)
    : CKeypoint(name, parent, priority, channels) {
    constexpr std::size_t stack_size = 2048;
    Spawn(stack_size, 0, nullptr, true);
}

// A start forgets the properties written before it and sets configId back to 0, so a first frame
// that carries 0 is answered at once.
void CKeypointFiske::Started() {
    keypointState = {};
    ReleaseOutputBuffer();
    CKeypoint::Started();
}

void CKeypointFiske::ChannelStarted(std::size_t ch) {
    PELLUM_CHECK(ASSERT, ch < CKEYPOINT_CHANNEL_TOT);
    CKeypoint::ChannelStarted(ch);
}

void CKeypointFiske::ChannelStopped(std::size_t ch) {
    PELLUM_CHECK(ASSERT, ch < CKEYPOINT_CHANNEL_TOT);
    CKeypoint::ChannelStopped(ch);
}

// --- properties ----------------------------------------------------------------------------------

int CKeypointFiske::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                 void* arguments) {
    using Self = CKeypointFiske;
    static constexpr camera::Handlers<2> handlers{propertyWrite.on<&Self::CmdPropertyWrite>(),
                                                  propertyRead.on<&Self::CmdPropertyRead>()};
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    // Commands must be marked as immediate; PropertyWrite and PropertyRead mark theirs so.
    PELLUM_CHECK_TEXT(ASSERT, "((struct sCIOObjectChCmdHdr *)extra)->immediate == true",
                      camera::load<camera::ChannelHead>(arguments).now);
    handlers[opcode](static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

// An unknown id changes nothing. Shifts are read as signed, so 0xFFFFFFFF becomes -1 and ends the
// forcing.
void CKeypointFiske::CmdPropertyWrite(const camera::ChannelHead& head, u32 id, u32 value) {
    sKeypointState& state = keypointState[head.channel];
    const auto shift = static_cast<std::int32_t>(value);
    const bool on = value != 0;
    // clang-format off
    switch (id) {
    case PRINT_ONCE:          state.printOnce = value; break;
    case RESPONSE_SHIFT:      state.forcedResponseShift = shift; break;
    case KEY_OUT_SHIFT:       state.forcedKeyOutShift = shift; break;
    case MAG_LOW:             state.magLow = value; break;
    case MAG_HIGH:            state.magHigh = value; break;
    case ADAPTIVE:            state.adaptiveOn = on; break;
    case KEY_OUT_SHIFT_ADAPT: state.keyOutShiftAdapt = on; break;
    case ISP_PROPERTY_KEYPOINT_RESET_THRESH:
        CLogger::Print("ISP_PROPERTY_KEYPOINT_RESET_THRESH\n");
        // The value isn't looked at: a write of 0 asks for the reset too. Adapt clears the flag
        // after one setting.
        state.resetThresh = true;
        break;
    case FIXED_THRESHOLD:
        // Any value counts, 0 too; the threshold then stays fixed until Started puts the state
        // back.
        state.fixedThreshold = value;
        state.fixedThresholdOn = true;
        break;
    case DISPLAY:
        // The channel's flag decides whether UpdateKeyROI works out boxes; the service is told
        // without a channel.
        state.displayEnable = on;
        if (CROIService* const service = CROIService::instance)
            service->DisplayEnable(eDisplayID_Keypoints, on);
        break;
    }
    // clang-format on
}

// An unknown id leaves value as it was. A shift that isn't forced reads as 0xFFFFFFFF, and the
// reset as 1 until Adapt has used it.
void CKeypointFiske::CmdPropertyRead(const camera::ChannelHead& head, u32 id, u32& value) {
    const sKeypointState& state = keypointState[head.channel];
    // clang-format off
    switch (id) {
    case PRINT_ONCE:          value = state.printOnce; break;
    case RESPONSE_SHIFT:      value = static_cast<u32>(state.forcedResponseShift); break;
    case KEY_OUT_SHIFT:       value = static_cast<u32>(state.forcedKeyOutShift); break;
    case FIXED_THRESHOLD:     value = state.fixedThreshold; break;
    case DISPLAY:             value = state.displayEnable; break;
    case MAG_LOW:             value = state.magLow; break;
    case MAG_HIGH:            value = state.magHigh; break;
    case ADAPTIVE:            value = state.adaptiveOn; break;
    case KEY_OUT_SHIFT_ADAPT: value = state.keyOutShiftAdapt; break;
    case ISP_PROPERTY_KEYPOINT_RESET_THRESH: value = state.resetThresh; break;
    }
    // clang-format on
}

// --- frames --------------------------------------------------------------------------------------

void CKeypointFiske::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                     std::size_t size, void* extra) {
    const auto [unused, metaData, host, keys] = camera::take_buffers<4>({buffers, count});
    const std::size_t channel = InputPinChannel(pin);
    // The pipe is looked at first, so that no buffer is taken when there is nowhere to send it.
    // Without a pipe or a buffer the frame is dropped whole: no setting, no report and no boxes.
    if (outputPipe_[out_.index(channel, 0, CKEYPOINT_OUTPUT)] == nullptr ||
        !RequestOutputBuffer(channel))
        return;
    const auto* const pMetaData = metaData.as<sMetaData>();
    const auto* const ptr = keys.as<sVisionKeypointOutput>();
    PELLUM_CHECK(ASSERT, pMetaData && ptr);
    // This refers into the keys buffer, which must stay held until UpdateKeyROI is done.
    const Found found = {*ptr, points_of(*keys.get(), *ptr)};
    if (IsNewest(keypointState[channel], ptr->configId))
        Adapt(channel, *pMetaData, found, host.get());
    const auto info = camera::take_extra<sFrameExtraInfo>(size, extra);
    UpdateKeyROI(*pMetaData, found, size != 0 ? &info : nullptr);
    // If Adapt did not run, the buffer goes back unused.
    ReleaseOutputBuffer();
}

/// Whether a frame was searched with the last setting. A stop may have lost that, or a reset
/// forgotten it; then the frames' own counts.
bool CKeypointFiske::IsNewest(Channel& state, u32 configId) {
    constexpr u32 patience = 32; // frames, about a second
    // While the numbers differ, 31 frames are refused and the 32nd is accepted. Its number is then
    // adopted: with 3 awaited and 0 in the frames, the 32nd sets configId to 0 and Adapt sends 1.
    if (configId != state.configId && ++state.waited < patience) return false;
    state.waited = 0;
    state.configId = configId;
    return true;
}

void CKeypointFiske::Adapt(std::size_t channel, const sMetaData& meta, const Found& found,
                           CBuffer* host) {
    Channel& state = keypointState[channel];
    u32 maxMag = 0;
    for (const sKeyPointWord it : found.points)
        maxMag = std::max<u32>(maxMag, it.magnitude);
    *pSetting = keypoint::adapt(state, found.record, maxMag);
    // This has to follow the call of adapt: Print shows the thresholds just put into pSetting, and
    // adapt still needs resetThresh. Reading clears both flags, so each works for one setting.
    if (std::exchange(state.printOnce, 0) != 0) Print(meta, found, maxMag);
    if (std::exchange(state.resetThresh, false)) CLogger::Print("resetThresh %d\n", 1);
    if (auto* const section = HostBlock(host).section<sCIspMetaDataSharedFoundKeypoints>())
        report(*section, found.record, found.points);

    // adapt has left the identifier unset. It must be in place before WriteBack, so that the whole
    // setting is written back before it is posted.
    pSetting->configId = ++state.configId;
    output_->WriteBack();
    const bool posted = camera::post_buffers(outputPipe_[out_.index(channel, 0, CKEYPOINT_OUTPUT)],
                                             deliveredMessages_, {output_.get()});
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", posted);
}
