// Frames that come from the host instead of the sensor: one to be processed again, or a replay.

#include "camera/bases/CICBase.h"
#include "camera/controller/commands/tables.h"
#include "camera/controller/linked_buffer.h"
#include "camera/controller/post_buffers.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/LensShading/CLSC.h"
#include "camera/records/host/sections.h"
#include "camera/wire/properties.h"
#include "pellum/port/port.h"

#include <optional>

namespace camera {

namespace {

// --- reprocessing --------------------------------------------------------------------------------

int reprocess_switch(BaseCall& call) {
    return call.controller.RawReprocessEnable(
        call.channel.id, call.command.hdr.id == CISP_CMD_CH_RAW_FRAME_PROCESS_START);
}

/// The class of an output format in the metadata; 0 for one that can't be written.
constexpr std::uint16_t output_class(std::uint16_t format) {
    constexpr std::uint8_t classes[] = {4, 4, 3, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1,
                                        5, 1, 1, 0, 8, 0, 0, 9, 9, 9, 9, 9};
    return format < std::size(classes) ? classes[format] : 0;
}

/// The output's planes; none without an output. Nothing when they or their format are wrong.
std::optional<std::size_t> output_planes(const HostBlock& meta,
                                         std::span<const sCIspHostImage> planes) {
    if (planes[0].buffer == 0) return 0;
    const auto section = meta.bytes(CISP_META_DATA_OUTPUT);
    if (section.empty()) return std::nullopt;
    const auto format = load<std::uint16_t>(section.data());
    const std::uint16_t kind = output_class(format);
    const std::size_t count = format <= 1 ? 2 : 1;
    if (kind == 0 || !std::ranges::all_of(planes.first(count), is_host_image)) return std::nullopt;
    std::memcpy(section.data() + sizeof(format), &kind, sizeof(kind));
    return count;
}

int frame_reprocess(BaseCall& call, const sCIspCmdChRawFrameProcess& record) {
    constexpr int head_start = 10; // ticks for the capture filter, before algorithm control goes on
    CDSControllerBase& controller = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    const sCIspHostData &now = record.metaData, &next = record.nextMetaData;
    const bool hasNext = next.buffer != 0 && next.size != 0;
    if (chDescr.rawReprocessEnable != FrameSource::reprocessing)
        return call.Refuse("raw reprocessing hasn't been started");
    if (!is_host_image(record.rawData) || !is_host_memory(now.buffer, now.size) ||
        (hasNext && !is_host_memory(next.buffer, next.size)))
        return call.Refuse("that is not the host's memory");

    const WiredHostMemory wired(now.buffer, now.size);
    const HostBlock meta(wired.bytes().data(), now.size);
    const auto* const input = meta.section<sCIspMetaDataSharedInput>();
    const auto& [address, size, stride] = record.secondPlane;
    const sCIspHostImage planes[] = {record.output, {address, size, stride, 0}};
    const std::optional<std::size_t> planeCount = output_planes(meta, planes);
    if (input == nullptr || !planeCount ||
        record.rawData.size < std::uint64_t{record.rawData.stride} * input->size.height)
        return call.Refuse("the metadata don't fit the buffers");
    if (const int rc = controller.RawReprocessConfigurationUpdate(chDescr, meta, false); rc != 0)
        return rc;

    controller.RawReprocessMetadataProcess(meta);
    if (const LinkedBuffer following = hasNext ? link(*call.controller.dummyPool, next) : nullptr)
        controller.RawReprocessMetadataProcess(HostBlock(following.get()));
    {
        const LinkedBuffer raw = link(*call.controller.dummyPool, record.rawData),
                           data = link(*call.controller.dummyPool, now);
        const LinkedBuffer output =
            *planeCount != 0 ? link(*call.controller.dummyPool, {planes, *planeCount}) : nullptr;
        if (!raw || !data || (*planeCount != 0 && !output))
            return call.Refuse("too many frames wait");
        chDescr.hLSC->ConfigRawReprocessLSC(nullptr, data.get(), nullptr, true);
        if (post_buffers(*chDescr.hRaw2ImagePipe, {raw.get(), data.get(), output.get()}) != 0)
            return call.Refuse("too many frames wait");
        call.Echo("  Raw processing, pRaw = %p, meta = %p, output = %p\n",
                  static_cast<void*>(raw.get()), static_cast<void*>(data.get()),
                  static_cast<void*>(output.get()));
    }
    pellum::port::sleep(head_start);
    return record.noGo == 0 ? controller.hAlgoControl->ReProcessingGo(chDescr.id) : 0;
}

int reprocess_go(BaseCall& call) {
    if (call.channel.rawReprocessEnable != FrameSource::reprocessing)
        return call.Refuse("raw reprocessing hasn't been started");
    return call.controller.hAlgoControl->ReProcessingGo(call.channel.id);
}

int still_flow_choose(BaseCall& call, const sCIspCmdChRawFrameProcessStillFlow& record) {
    return call.controller.hAlgoControl->PropertyWrite(call.channel.id,
                                                       property::reprocess_as_still, record.enable);
}

// --- replay --------------------------------------------------------------------------------------

int replay(BaseCall& call, const sCIspCmdChReplay& record) {
    sDSCChannelInfo& chDescr = call.channel;
    PELLUM_MESSAGE(call.controller.DbgLevelGet(), "%zu Replay requested", chDescr.id);
    const auto ends = [](const auto& name) { return std::ranges::count(name, '\0') != 0; };
    const bool fromMemory = record.name[0] == '\0';
    if (!ends(record.name) || !ends(record.metaDataName)) return call.Refuse("a name has no end");
    if (chDescr.rawReprocessEnable == FrameSource::reprocessing)
        return call.Refuse("raw frames are being reprocessed");
    if (fromMemory && (!is_host_image(record.rawData) ||
                       !is_host_memory(record.metaData.buffer, record.metaData.size)))
        return call.Refuse("that is not the host's memory");

    const LinkedBuffer raw =
        fromMemory ? link(*call.controller.dummyPool, record.rawData) : nullptr;
    const LinkedBuffer data =
        fromMemory ? link(*call.controller.dummyPool, record.metaData) : nullptr;
    if (fromMemory && (!raw || !data)) return call.Refuse("too many frames wait");
    const eReplayInputOption option{record.inputOption <= 2 ? record.inputOption : 0};
    const int rc = chDescr.hIC->Replay(chDescr.id, record.name, record.frames, record.loopback != 0,
                                       option, record.metaDataName, raw.get(), data.get());
    // One of no frames cancels the last.
    if (rc == 0)
        chDescr.rawReprocessEnable = record.frames != 0 ? FrameSource::replay : FrameSource::sensor;
    call.Echo("  Replay [%s, %d, loopback %d] %s\n", record.name, record.frames, record.loopback,
              verdict(rc));
    return rc;
}

int yuv_replay_enable(BaseCall& call, const sCIspCmdChYuvReplayEnable& record) {
    call.Echo("YUV replay enable=%d\n", record.enable);
    return call.controller.hAlgoControl->YUVReplayEnable(call.channel.id, record.enable != 0);
}

int replay_interface_enable(BaseCall& call, const sCIspCmdChReplaySifDmaEnable& record) {
    return call.channel.hIC->ReplaySifDMAEn(call.channel.id, record.enable != 0);
}

constexpr HostHandler<BaseCall> reprocess_handlers[] = {
    on<CISP_CMD_CH_RAW_FRAME_PROCESS, frame_reprocess>,
    on<CISP_CMD_CH_RAW_FRAME_PROCESS_START, reprocess_switch>,
    on<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP, reprocess_switch>,
    on<CISP_CMD_CH_RAW_FRAME_PROCESS_GO, reprocess_go>,
    on<CISP_CMD_CH_REPLAY, replay>,
    on<CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW, still_flow_choose>,
    on<CISP_CMD_CH_YUV_REPLAY_ENABLE, yuv_replay_enable>,
    on<CISP_CMD_CH_REPLAY_SIFDMA_ENABLE, replay_interface_enable>,
};

} // namespace

HostHandlers<BaseCall> reprocess_commands() { return reprocess_handlers; }

} // namespace camera
