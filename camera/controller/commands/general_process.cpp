// The ISP works on the host's own pictures. Nothing is linked before all of a request has been
// checked, so an invalid one leaves the host's memory with the host.

#include "camera/IspEngine/agent/CIspEngineAgentFiske.h"
#include "camera/IspEngine/agent/lists.h"
#include "camera/common/SysUtil.h"
#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/controller/commands/tables.h"
#include "camera/controller/linked_buffer.h"
#include "camera/controller/post_buffers.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/imageflow/filters.h"
#include "pellum/lending/CVideoBufferPoolDynamicDummy.h"
#include "rtxc/arm.h"

namespace camera {

namespace {

using Generic = sCIspCmdChGeneralProcessGeneric;

CIspEngineAgent& agent_of(const FiskeCall& call) {
    return *call.controller.hFlow->BackEnd().hUserAgent;
}

// --- the host's memory ---------------------------------------------------------------------------

/// 0 for a format that isn't one.
constexpr std::size_t planes_of_input(std::uint16_t format) {
    if (format == CISP_INPUT_FORMAT_YCC420 || format == CISP_INPUT_FORMAT_YCC420_10) return 2;
    return format <= CISP_INPUT_FORMAT_RAW8 ? 1 : 0;
}
constexpr std::size_t planes_of_output(std::uint16_t format) {
    switch (format) {
    case GENERAL_PROCESS_OUTPUT_YCC420:
    case GENERAL_PROCESS_OUTPUT_YCC420_10:
        return 2;
    case GENERAL_PROCESS_OUTPUT_YCC422:
    case GENERAL_PROCESS_OUTPUT_YCC422_10:
    case GENERAL_PROCESS_OUTPUT_RAW:
    case GENERAL_PROCESS_OUTPUT_FACE_MAPS:
        return 1;
    default:
        return 0;
    }
}

struct NamedImage {
    NamedImage(const sCIspHostPlanes& it, std::size_t count)
        : planes{it.first, {it.second.buffer, it.second.size, it.second.stride, 0}}, count(count) {}

    bool IsValid() const {
        return count != 0 && std::all_of(planes, planes + count, is_host_image);
    }
    HeldBuffer Link(auto& pool) const { return HeldBuffer(link(pool, std::span(planes, count))); }

    const sCIspHostImage planes[2];
    const std::size_t count;
};

bool is_host_data(const sCIspHostData& it) { return is_host_memory(it.buffer, it.size); }

/// The command fails, and the host finds the flag in its record.
int fail(FiskeCall& call, auto& request, eCIspGeneralProcessError flag, const char* reason) {
    request.errorFlags = flag;
    return call.Refuse(reason);
}

// --- sessions ------------------------------------------------------------------------------------

int session_start(FiskeCall& call, sCIspCmdChGeneralProcessStart& it) {
    CDSControllerFiske& controller = call.controller;
    if (it.type >= GENERAL_PROCESSING_TOT) return call.Refuse("no such kind of session");
    const eGeneralProcessingType type{it.type};
    std::uint16_t session = 0;
    if (const int rc = controller.hTimeMachine->GeneralProcessSessionStart(type, &session); rc != 0)
        return rc;
    it.sessionId = session;
    controller.generalProcessSession[session] = {type, call.channel.id};
    controller.generalProcessChannels |= 1u << call.channel.id;
    return controller.hFlow->GeneralProcessStart(call.channel.id);
}

int session_stop(FiskeCall& call, const wire::Value<wire::u16>& session) {
    return call.controller.GeneralProcessSessionEnd(session.value);
}

int compress_config(FiskeCall& call, const sCIspCmdChGeneralProcessCompressConfig& it) {
    PELLUM_MESSAGE(call.controller.DbgLevelGet(),
                   "received compress config: inCompressEn %d outCompressEn %d\n",
                   it.param.inputCompressEn, it.param.outputCompressEn);
    return agent_of(call).StripProcessingCompressConfigSet(&it);
}

// --- one picture ---------------------------------------------------------------------------------

void sections_show(int level, const sCIspGeneralProcessParamHeader& header) {
    constexpr const char* names[] = {"SENSOR", "IMAGE", "STABILIZATION", "VISION"};
    for (std::size_t i = 0; i < std::size(names); ++i)
        PELLUM_MESSAGE(level, "pGeneralProcessParam->offsets[CISP_GENERAL_PROCESS_PARAM_%s] = %d\n",
                       names[i], header.offsets[i]);
}

void tile_show(int level, const sCBesWarpCmd& it) {
    PELLUM_MESSAGE(level, "warpSliceCount=%d, warpSliceHeight=%d\n", it.warpSliceCount,
                   it.warpSliceHeight);
    PELLUM_MESSAGE(level, "inputW=%d, inputH=%d, inputStartX=%d, inputStartY=%d\n", it.inputW,
                   it.inputH, it.inputStartX, it.inputStartY);
    PELLUM_MESSAGE(level, "outputW=%d, outputH=%d, outputStartX=%d, outputStartY=%d\n", it.outputW,
                   it.outputH, it.outputStartX, it.outputStartY);
}

/// Checks the tiles of a warp, if the block has one, and writes the pictures' formats to them.
bool ValidateGeneralProcessInputParam(int level, std::span<std::byte> block,
                                      std::uint8_t inputFormat, std::uint8_t outputFormat) {
    using Info = _sCBesWarpPicTileInfo;
    sCIspGeneralProcessParamHeader header;
    if (!isp::copy_from(block, 0, header)) return false;
    sections_show(level, header);
    const std::uint32_t at = header.offsets[CISP_GENERAL_PROCESS_PARAM_STABILIZATION];
    if (at == 0) return true;
    Info info;
    if (!isp::copy_from(block, at, info) || info.tileCount > std::size(info.tiles)) return false;
    block[at + offsetof(Info, inputFormat)] = std::byte{inputFormat};
    block[at + offsetof(Info, outputFormat)] = std::byte{outputFormat};
    WriteBackDataCacheRange(&block[at], offsetof(Info, tiles));
    PELLUM_MESSAGE(level, "pGeneralProcessVIS->tileCount = %d\n", info.tileCount);
    PELLUM_MESSAGE(level, "pGeneralProcessVIS->inputFormat = %d\n", inputFormat);
    PELLUM_MESSAGE(level, "pGeneralProcessVIS->outputFormat = %d\n", outputFormat);
    return std::all_of(info.tiles, info.tiles + info.tileCount, [&](const sCBesWarpCmd& it) {
        tile_show(level, it);
        return it.warpSliceCount <= MAX_BES_WARP_SLICES &&
               std::has_single_bit(it.warpSliceHeight) && it.warpSliceHeight >= 16 &&
               it.warpSliceHeight <= 128;
    });
}

NamedImage input_of(const sCIspCmdChGeneralProcess& it) {
    return {it.inputImage.planes, planes_of_input(it.inputImage.picture.format)};
}
NamedImage output_of(const sCIspGeneralProcessImage& it) {
    return {it.planes, planes_of_output(it.picture.format)};
}

/// What is wrong with it; null when nothing is.
const char* fault_of(const FiskeCall& call, const sCIspCmdChGeneralProcess& it) {
    if (!call.Sent(it.outputData, it.outputTot)) return "too many outputs";
    if (it.sessionId >= MAX_GENERAL_PROCESS_SESSIONS ||
        !call.controller.generalProcessSession[it.sessionId] ||
        (call.controller.generalProcessChannels >> call.channel.id & 1) == 0)
        return "no such session";
    if (!is_host_data(it.inputParameter) ||
        (it.outputMetaData.buffer != 0 && !is_host_data(it.outputMetaData)))
        return "that is not the host's memory";
    if (!input_of(it).IsValid() ||
        !std::all_of(it.outputData, it.outputData + it.outputTot,
                     [](const auto& output) { return output_of(output).IsValid(); }))
        return "a picture has no such format, or is not the host's memory";
    const WiredHostMemory block(it.inputParameter.buffer, it.inputParameter.size);
    if (!ValidateGeneralProcessInputParam(
            call.controller.DbgLevelGet(), block.bytes(),
            static_cast<std::uint8_t>(it.inputImage.picture.format),
            static_cast<std::uint8_t>(it.outputData[0].picture.format)))
        return "the parameters are invalid";
    return nullptr;
}

bool strips_fill_the_queue(const FiskeCall& call) {
    constexpr std::uint32_t GENERAL_PROCESS_PIPE_DEPTH = 8;
    const CDSControllerFiske& controller = call.controller;
    std::uint32_t besProcessedCnt = 0;
    agent_of(call).StripProcessingFrameCntGet(&besProcessedCnt);
    const std::uint32_t frameInQueue =
        std::min(controller.stripProcessingFrameCnt - besProcessedCnt,
                 controller.stripProcessingFrameCnt - controller.stripsBeforeStop);
    const int level = controller.DbgLevelGet();
    PELLUM_MESSAGE(level, "stripProcessingFrameCnt = %d\n", controller.stripProcessingFrameCnt);
    PELLUM_MESSAGE(level, "besProcessedCnt = %d\n", besProcessedCnt);
    PELLUM_MESSAGE(level, "frameInQueue = %d\n", frameInQueue);
    PELLUM_MESSAGE(level, "GENERAL_PROCESS_PIPE_DEPTH-2 = %d\n", GENERAL_PROCESS_PIPE_DEPTH - 2);
    return frameInQueue > GENERAL_PROCESS_PIPE_DEPTH - 2;
}

int process(FiskeCall& call, sCIspCmdChGeneralProcess& it) {
    constexpr auto busy = GENERAL_PROCESS_ERROR_RESOURCE;
    CDSControllerFiske& controller = call.controller;
    it.errorFlags = 0;
    if (const char* const fault = fault_of(call, it))
        return fail(call, it, GENERAL_PROCESS_ERROR_REQUEST, fault);
    const bool counts =
        !call.channel.started &&
        controller.generalProcessSession[it.sessionId]->type == GENERAL_PROCESSING_STRIP;
    if (counts && strips_fill_the_queue(call)) return fail(call, it, busy, "too many strips wait");
    if (controller.generalProcessIODescrPool->BufferInPoolGet() == 0)
        return fail(call, it, busy, "pIODescrBuffer == 0");

    CBufferPoolDynamicDummy& pool = *controller.dummyPool;
    const bool wantsMeta = it.outputMetaData.buffer != 0;
    const LinkedBuffer parameters = link(pool, it.inputParameter),
                       meta = wantsMeta ? link(pool, it.outputMetaData) : nullptr;
    const HeldBuffer input = input_of(it).Link(pool);
    if (!parameters) return fail(call, it, busy, "pGenProcessInputParamBuffer == 0");
    if (wantsMeta && !meta) return fail(call, it, busy, "pGenProcessOutputMetaDataBuffer == 0");
    if (!input) return fail(call, it, busy, "pGenProcessInputBuffer == 0");

    sGeneralProcessIODescr io = {
        it.sessionId, controller.stripProcessingFrameCnt, {it.inputImage.picture}, it.outputTot};
    HeldBuffer outputs[MAX_GENERAL_PROCESS_OUTPUTS];
    for (std::size_t i = 0; i < it.outputTot; ++i) {
        outputs[i] = output_of(it.outputData[i]).Link(pool);
        if (!outputs[i]) return fail(call, it, busy, "pGenProcessOutputBuffer == 0");
        io.outputs[i] = {it.outputData[i].picture, outputs[i].get()};
    }
    const HeldBuffer descr(controller.generalProcessIODescrPool->Carry(io));
    if (post_buffers(*call.channel.hGeneralProcessPipe,
                     {input.get(), parameters.get(), meta.get(), descr.get()}) != 0)
        return fail(call, it, busy, "hGeneralProcessPipe full");
    controller.stripProcessingFrameCnt += counts;
    return 0;
}

// --- operations and actions ----------------------------------------------------------------------

NamedImage image_of(const Generic::Buffer& it) { return {it.planes, planes_of_output(it.type)}; }

/// Only a full pipe makes the command fail; all else is told by the flags alone.
int generic_request(FiskeCall& call, Generic& it) {
    CDSControllerFiske& controller = call.controller;
    const auto flag = [&](eCIspGeneralProcessError error, const char* reason) {
        fail(call, it, error, reason);
        return 0;
    };
    constexpr auto busy = GENERAL_PROCESS_ERROR_RESOURCE, invalid = GENERAL_PROCESS_ERROR_REQUEST;
    it.errorFlags = 0;
    const bool wantsMeta = it.outputMetaData.buffer != 0;
    if (!call.Sent(it.buffers, it.bufferTot) ||
        it.bufferTot >= sGeneralProcessGPInfo::max_gp_buffer_nbr)
        return flag(invalid, "too many buffers");
    const std::span buffers(it.buffers, it.bufferTot);
    if (!is_host_data(it.operationList) || !is_host_data(it.actionList) ||
        (wantsMeta && !is_host_data(it.outputMetaData)) ||
        !std::ranges::all_of(buffers, &NamedImage::IsValid, image_of))
        return flag(invalid, "a buffer has no such type, or is not the host's memory");
    if (!call.channel.started && (controller.generalProcessChannels >> call.channel.id & 1) == 0)
        return flag(invalid, "the channel has neither a session nor a stream");
    if (controller.generalProcessGPInfoPool->BufferInPoolGet() == 0)
        return flag(busy, "pIODescrBuffer == 0");

    CBufferPoolDynamicDummy& pool = *controller.dummyPool;
    const LinkedBuffer operations = link(pool, it.operationList),
                       actions = link(pool, it.actionList),
                       meta = wantsMeta ? link(pool, it.outputMetaData) : nullptr;
    if (!operations) return flag(busy, "operationList == 0");
    if (!actions) return flag(busy, "actionList == 0");
    PELLUM_MESSAGE(controller.DbgLevelGet(), "Received GPGP : operation 0x%llx %p paraBuf %p\n",
                   static_cast<unsigned long long>(it.operationList.tag),
                   static_cast<void*>(operations.get()), static_cast<void*>(actions.get()));
    if (wantsMeta && !meta) return flag(busy, "outputMetaData == 0");

    sGeneralProcessGPInfo info = {0,          it.bufferTot,    operations.get(), actions.get(),
                                  meta.get(), IspTimeCodeGet()};
    HeldBuffer linked[sGeneralProcessGPInfo::max_gp_buffer_nbr];
    for (std::size_t i = 0; i < buffers.size(); ++i) {
        linked[i] = image_of(buffers[i]).Link(*controller.dummyVideoPool);
        if (!linked[i]) return flag(busy, "pOutputBuffer == 0");
        info.ioBufs[i] = linked[i].get();
    }
    const HeldBuffer record(controller.generalProcessGPInfoPool->Carry(info));
    if (post_buffers(*call.channel.hUserAgentGPGPPipe, {record.get()}) != 0)
        return fail(call, it, busy, "hGeneralProcessPipe full");
    return 0;
}

constexpr HostHandler<FiskeCall> general_process_handlers[] = {
    on<CISP_CMD_CH_GENERAL_PROCESS, process>,
    on<CISP_CMD_CH_GENERAL_PROCESS_START, session_start>,
    on<CISP_CMD_CH_GENERAL_PROCESS_STOP, session_stop>,
    on<CISP_CMD_CH_GENERAL_PROCESS_GENERIC_REQUEST, generic_request>,
    on<CISP_CMD_CH_GENERAL_PROCESS_COMPRESS_CONFIG, compress_config>,
};

} // namespace

HostHandlers<FiskeCall> general_process_commands() { return general_process_handlers; }

} // namespace camera

// What still waits goes back to the host undone.
void CDSControllerFiske::GeneralProcessEnd(std::size_t ch) {
    if ((generalProcessChannels >> ch & 1) == 0) return;
    generalProcessChannels &= ~(1u << ch);
    hFlow->GeneralProcessStop(ch);
    stripsBeforeStop = stripProcessingFrameCnt;
    for (std::uint16_t id = 0; id < generalProcessSession.size(); ++id)
        if (generalProcessSession[id] && generalProcessSession[id]->channel == ch)
            GeneralProcessSessionEnd(id);
}

int CDSControllerFiske::GeneralProcessSessionEnd(std::uint16_t id) {
    std::uint16_t remaining = 0;
    if (const int rc = hTimeMachine->GeneralProcessSessionStop(id, &remaining); rc != 0) return rc;
    // Strips that still waited have gone back past the agent, by whose count others are taken.
    const auto ended = std::exchange(generalProcessSession[id], std::nullopt);
    if (ended && ended->type == GENERAL_PROCESSING_STRIP)
        stripsBeforeStop = stripProcessingFrameCnt;
    for (std::size_t ch = 0; remaining == 0 && ch < ISP_CAMERA_CHANNEL_TOT; ++ch)
        GeneralProcessEnd(ch);
    return 0;
}
