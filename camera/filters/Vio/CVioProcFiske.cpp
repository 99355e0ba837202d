#include "camera/filters/Vio/CVioProcFiske.h"

#include "arch/round_up.h"
#include "camera/IspEngine/agent/CIspEngineSubAgent.h"
#include "camera/IspEngine/agent/OperationRunner.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/common/trace.h"
#include "camera/records/frame_info.h"
#include "pellum/make.h"
#include "rtxc/arm.h"

namespace {

constexpr std::uint32_t shared_size = 512, least_reserve = 2048;

constexpr std::uint32_t in_lines(std::uint32_t size) { return arch::round_up(size, 64); }

/// The first action's input is the frame's picture; all else lies in the output.
struct FrameRequest final : OperationRunner::Request {
    isp::Refusal Bind(std::size_t action, std::size_t slot, const sCIspActionBuffer& entry,
                      OperationRunner::Place& place) const override {
        sCIspActionBuffer at = entry;
        const bool is_picture = action == 0 && slot == RES_KEY_INPUT;
        if (is_picture) at.offset = 0;
        ISP_REQUIRE(is_picture || (entry.bufferId & entry.whole) == 0);
        place = OperationRunner::Place::In(is_picture ? picture : results, at);
        return nullptr;
    }

    std::span<std::byte> picture, results;
};

/// Takes the place of `kept` only when it is sound.
template <typename Item>
isp::Refusal replace_list(isp::HostBytes list, isp::Items<Item>& kept, bool& has) {
    isp::Items<Item> items;
    ISP_TRY(isp::read_list(list, items));
    kept = std::move(items);
    has = true;
    return nullptr;
}

} // namespace

CVioProcFiske::CVioProcFiske(const char* name, CObject* parent, int priority, u32,
                             std::size_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
    PELLUM_CHECK(PRE, channels <= channels_.size());
    Spawn(CIspEngineSubAgent::stackSize, 0, nullptr, true);
    Setup();
    ISP_LOG(50, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CVioProcFiske::~CVioProcFiske() = default;

// --- commands ------------------------------------------------------------------------------------

int CVioProcFiske::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                void* arguments) {
    using Self = CVioProcFiske;
    static constexpr camera::Handlers<6> handlers{
        setConfig.on<&Self::CmdSetConfig>(),           setParameters.on<&Self::CmdSetParameters>(),
        propertyWrite.on<&Self::CmdPropertyWrite>(),   setBlobSize.on<&Self::CmdSetBlobSize>(),
        setReserveSize.on<&Self::CmdSetReserveSize>(), setEnable.on<&Self::CmdSetEnable>()};
    const auto handler = handlers[opcode];
    if (handler == nullptr) return -1;
    handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

void CVioProcFiske::CmdSetConfig(const Head& head, eCIspVioConfigType type, const std::byte* list,
                                 u32 size) {
    ISP_LOG(30, "Set config type %d size %d addr %p\n", type, size, static_cast<const void*>(list));
    Channel& it = channels_[head.channel];
    isp::Refusal broken = nullptr;
    if (type == CISP_VIO_CONFIG_OPERATIONS) {
        ISP_LOG(30, "[%lu]: Setting Operation Config: size %d", head.channel, size);
        broken = replace_list({list, size}, it.operations, it.hasOperations);
    } else if (type == CISP_VIO_CONFIG_ACTIONS) {
        ISP_LOG(30, "[%lu]: Setting Action Config: size %d", head.channel, size);
        broken = replace_list({list, size}, it.actions, it.hasActions);
    }
    isp::log_refusal(*this, broken);
    if (broken != nullptr) CAMERA_REFUSE("%s keeps its list", NameGet());
}

void CVioProcFiske::CmdSetParameters(const Head& head, u32 frameDecimation, u32 responseThreshold) {
    constexpr u32 unchanged = sCIspCmdChVioRunTimeParam::unchanged;
    ISP_LOG(30, "Set paramters frameDecimation 0x%x responseThreshold %d\n", frameDecimation,
            responseThreshold);
    sCIspVioShared& shared = channels_[head.channel].shared;
    if (frameDecimation != unchanged) shared.frameDecimation = frameDecimation;
    if (responseThreshold != unchanged) shared.responseThreshold = responseThreshold;
}

void CVioProcFiske::CmdSetBlobSize(const Head& head, u32 size) {
    if (size > largestSection) return CAMERA_REFUSE("%s: no blob of %u bytes", NameGet(), size);
    channels_[head.channel].blobSize = in_lines(size);
    ISP_LOG(30, "Sizes[%lu]: Blob %d Blob_64 %d", head.channel, size, in_lines(size));
}

void CVioProcFiske::CmdSetReserveSize(const Head& head, u32 reserve, u32 dump) {
    if (std::max(reserve, dump) > largestSection)
        return CAMERA_REFUSE("%s: no section of %u bytes", NameGet(), std::max(reserve, dump));
    channels_[head.channel].reserveSize = in_lines(reserve + least_reserve);
    channels_[head.channel].dumpSize = in_lines(dump);
    ISP_LOG(30, "Sizes[%lu]: Reserve %d Reserve_64 %d", head.channel, reserve, in_lines(reserve));
    ISP_LOG(30, "Sizes[%lu]: dumpSize %d dumpSize_64 %d", head.channel, dump, in_lines(dump));
}

void CVioProcFiske::CmdSetEnable(const Head& head, u32 control) {
    ISP_LOG(30, "ch %lu control %d\n", head.channel, control);
    channels_[head.channel].enable = control;
    if (std::ranges::none_of(channels_, [](const Channel& it) { return it.enable != 0; }))
        return runner_.reset();
    char clientName[nameSize];
    if (!runner_)
        runner_ = pellum::make<OperationRunner>("NULL != pIspClient", *this,
                                                NameAppend(clientName, "IspEngVioClient", 0), 3u,
                                                0x474Cu /* GL */);
}

// --- frames --------------------------------------------------------------------------------------

sCIspVioOutputHeader CVioProcFiske::Channel::Header() const {
    sCIspVioOutputHeader header = {1, 0, CISP_VIO_SECTION_TOT, sizeof(header), {}, {}};
    for (auto* section = header.sections;
         const u32 size : {shared_size, blobSize, reserveSize, dumpSize}) {
        *section++ = {size != 0 ? header.outputSize : 0, size};
        header.outputSize += size;
    }
    return header;
}

CVioProcFiske::u32 CVioProcFiske::GetOutputSize(std::size_t ch) const {
    const u32 size = channels_[ch].Header().outputSize;
    ISP_LOG(30, "OutputSize[%lu]: %d", ch, size);
    return size;
}

bool CVioProcFiske::IsSetUp(std::size_t ch) const {
    const Channel& it = channels_[ch];
    if (!it.hasOperations || !it.hasActions)
        PELLUM_ERROR(debugLevel_, "pOpListHdr[%lu]: %x, pActionListHdr[%lu]: %x, not set up yet!!!",
                     ch, it.hasOperations, ch, it.hasActions);
    else if (it.blobSize == 0)
        PELLUM_ERROR(debugLevel_, "blobSize[%lu]: %d, not set up yet!!!", ch, 0);
    return it.hasOperations && it.hasActions && it.blobSize != 0;
}

void CVioProcFiske::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                                    std::size_t size, void* extra) {
    PELLUM_CHECK_TEXT(PRE, "Vio filter takes 2 buffers", buffers == 2);
    PELLUM_CHECK(PRE, NULL != ref[0]);
    PELLUM_CHECK_TEXT(PRE, "NULL != extra", size >= sizeof(sFrameExtraInfo));
    const HeldBuffer image(ref[0]), hostMeta(ref[1]);
    const std::size_t ch = InputPinChannel(pin);
    Channel& channel = channels_[ch];
    if (channel.enable == 0) return void(ISP_LOG(50, "VIO not enabled[%lu]: %d", ch, 0));
    if (!hostMeta) return void(ISP_LOG(30, "VIO enabled, Host meta not available"));
    const auto frame = camera::load<sFrameExtraInfo>(extra);
    ISP_LOG(30, "Extra: frameId %d inWidth %d inHeight %d bufIdx %d\n", frame.frameCount,
            frame.width, frame.height, frame.vioLevel);
    TracePoint(KTRACE_EVENT_CVISOINBUFFERIN);
    const std::uint64_t start = IspTimeCodeGet();
    if (!IsSetUp(ch)) return;

    const HeldBuffer vioBufOut = HeldBuffer::From(buffPool_[pools_.index(ch, 0, 0)]);
    if (!vioBufOut) return void(PELLUM_ERROR(debugLevel_, "Can't get VIO out buffer[%lu]", ch));
    ISP_LOG(40, "Got vioBufOut: %p", static_cast<void*>(vioBufOut.get()));
    std::uint64_t running = start;
    const isp::Refusal broken =
        Process(ch, *image.get(), frame, isp::bytes_of(vioBufOut.get()), running);
    const std::uint64_t done = IspTimeCodeGet();
    isp::log_refusal(*this, broken);
    if (broken != nullptr) return;
    vioBufOut->PayloadSet(channel.Header().outputSize);
    if (!camera::post_buffers(outputPipe_[out_.index(ch, 0, VIO_OUTPUT_PIN_0)], deliveredMessages_,
                              {vioBufOut.get(), hostMeta.get()}))
        PELLUM_WARNING(debugLevel_, "%s: ch %lu has dropped %u outputs", NameGet(), ch,
                       ++channel.dropped);
    ISP_LOG(30, "Vio init %.3fms exec %.3fms release %.3fms",
            CIspEngineSubAgent::Milliseconds(running - start),
            CIspEngineSubAgent::Milliseconds(done - running),
            CIspEngineSubAgent::Milliseconds(IspTimeCodeGet() - done));
}

/// Every point has to answer the channel's threshold, once the host has set one.
void CVioProcFiske::UpdateThreshold(std::size_t ch) {
    const u32 threshold = channels_[ch].shared.responseThreshold;
    if (threshold == sCIspCmdChVioRunTimeParam::unchanged) return;
    for (isp::ListedOperation& it : channels_[ch].operations.All()) {
        ISP_LOG(30,
                it.IsLocal() ? "LocalOp, updating threshold[%lu] %d\n"
                             : "GlobalOp, updating threshold[%lu] %d\n",
                ch, threshold);
        for (auto& row : it.config.key.responseMapThreshold)
            std::ranges::fill(row, static_cast<std::uint16_t>(threshold));
    }
}

isp::Refusal CVioProcFiske::Process(std::size_t ch, const CBuffer& image,
                                    const sFrameExtraInfo& frame, std::span<std::byte> output,
                                    std::uint64_t& running) {
    const Channel& channel = channels_[ch];
    sCIspVioOutputHeader header = channel.Header();
    ISP_REQUIRE(header.outputSize <= output.size());
    ISP_REQUIRE_TEXT("src != NULL", frame.vioLevel < image.Planes().size());
    const CBuffer::Plane& plane = image.Planes()[frame.vioLevel];

    UpdateThreshold(ch);
    FrameRequest request;
    request.operations = channel.operations.All();
    request.actions = channel.actions.All();
    request.picture = {static_cast<std::byte*>(image.DataPointer(frame.vioLevel)), plane.size};
    request.results = output.subspan(header.sections[CISP_VIO_SECTION_BLOB].offset,
                                     channel.blobSize + channel.reserveSize);
    ISP_TRY(runner_->Prepare(request));

    const auto write = [&](u32 offset, const void* data, std::size_t size) {
        std::memcpy(output.data() + offset, data, size);
        WriteBackDataCacheRange(output.data() + offset, size);
    };
    auto& dump = header.sections[CISP_VIO_SECTION_DUMP];
    if (dump.size != 0) {
        ISP_LOG(30,
                dump.size < plane.size ? "Vio dumpSize %d < image size %lu stride %lu"
                                       : "Vio dumpSize %d >= image size %lu stride %lu",
                dump.size, plane.size, plane.stride);
        dump.size = static_cast<u32>(std::min<std::size_t>(dump.size, plane.size));
        InvalidateDataCacheRange(request.picture.data(), dump.size);
        write(dump.offset, request.picture.data(), dump.size);
    }
    header.frameCount = frame.frameCount;
    write(0, &header, sizeof(header));
    write(header.sections[CISP_VIO_SECTION_SHARED].offset, &channel.shared, sizeof(channel.shared));
    running = IspTimeCodeGet();
    runner_->Run(request);
    ISP_LOG(40, "All actions done!\n");
    return nullptr;
}
