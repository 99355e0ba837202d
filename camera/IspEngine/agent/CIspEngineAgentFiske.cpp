#include "camera/IspEngine/agent/CIspEngineAgentFiske.h"

#include "camera/IspEngine/agent/CIspEngineAgentBesFiske.h"
#include "camera/IspEngine/agent/CIspEngineAgentVisionFiske.h"
#include "camera/IspEngine/agent/key_self_check.h"
#include "camera/IspEngine/agent/requests.h"
#include "camera/common/trace.h"
#include "pellum/make.h"

CIspEngineAgentFiske::CIspEngineAgentFiske(const char* name, CObject* parent, int priority,
                                           std::size_t, std::size_t channels)
    : CIspEngineAgent(name, parent, priority, channels) {
    Spawn(CIspEngineSubAgent::stackSize, 0, nullptr, true);
    Setup();
    ISP_LOG(50, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
    pBesAgent_ = pellum::make<CIspEngineAgentBesFiske>("pBesAgent_", "BesUserAgent", this,
                                                       priority + 5, channels);
    besInputPipes_ = Connect(*pBesAgent_, CISPENGINEAGENT_OUTPUT_BES, "UserAgentBESPipe",
                             "besInputPipes_[i] != 0");
    pVisionAgent_ = pellum::make<CIspEngineAgentVisionFiske>("pVisionAgent_", "VisionUserAgent",
                                                             this, priority + 5, channels);
    visionInputPipes_ = Connect(*pVisionAgent_, CISPENGINEAGENT_OUTPUT_VISION,
                                "UserAgentVISIONPipe", "visionInputPipes_[i] != 0");
}

CIspEngineAgentFiske::~CIspEngineAgentFiske() {
    Disconnect(*pBesAgent_, CISPENGINEAGENT_OUTPUT_BES);
    Disconnect(*pVisionAgent_, CISPENGINEAGENT_OUTPUT_VISION);
}

/// The workers get no output: the agent's own is bound later, and they end a job by releasing its
/// buffers.
CIspEngineAgentFiske::Pipes CIspEngineAgentFiske::Connect(CMultiFilter& worker,
                                                          eCIspEngineAgentOutput output,
                                                          const char* pipeName, const char* check) {
    constexpr int depth = 4;
    Pipes pipes(in_.channels, check);
    for (std::size_t ch = 0; ch < in_.channels; ++ch) {
        pipes[ch] = pellum::make<CPipe>(check, pipeName, this, depth);
        const int bindStatus = BindOutput(ch, 0, output, pipes[ch].get()) |
                               worker.BindInput(ch, 0, 0, pipes[ch].get());
        PELLUM_CHECK(ASSERT, bindStatus == 0);
    }
    return pipes;
}

void CIspEngineAgentFiske::Disconnect(CMultiFilter& worker, eCIspEngineAgentOutput output) {
    for (std::size_t ch = 0; ch < in_.channels; ++ch) {
        BindOutput(ch, 0, output, nullptr);
        worker.BindInput(ch, 0, 0, nullptr);
    }
}

// --- starting and stopping -----------------------------------------------------------------------

std::array<CMultiFilter*, 2> CIspEngineAgentFiske::Workers() const {
    return {pBesAgent_.get(), pVisionAgent_.get()};
}

void CIspEngineAgentFiske::Started() {
    CIspEngineAgent::Started();
    for (CMultiFilter* const worker : Workers())
        worker->Start();
}

void CIspEngineAgentFiske::Stopped() {
    CIspEngineAgent::Stopped();
    for (CMultiFilter* const worker : Workers())
        worker->Stop();
}

void CIspEngineAgentFiske::ChannelStarted(std::size_t ch) {
    CIspEngineAgent::ChannelStarted(ch);
    for (CMultiFilter* const worker : Workers())
        worker->ChannelStart(ch);
}

void CIspEngineAgentFiske::ChannelStopped(std::size_t ch) {
    CIspEngineAgent::ChannelStopped(ch);
    for (CMultiFilter* const worker : Workers())
        worker->ChannelStop(ch);
}

// --- jobs ----------------------------------------------------------------------------------------

void CIspEngineAgentFiske::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                                           std::size_t size, void* extra) {
    const std::size_t ch = InputPinChannel(pin);
    TracePoint(KTRACE_EVENT_CBESBUFFERIN);
    if (statistics_.requests++ == 0) statistics_.firstTime = IspTimeCodeGet();

    if (buffers > STRIP_JOB_BUFFER_TOT) {
        PELLUM_ERROR(debugLevel_, "Obsolete GP command no longer supported");
    } else if (pin == in_.index(ch, 0, CISPENGINEAGENT_INPUT_STRIP)) {
        CBuffer* job[STRIP_JOB_BUFFER_TOT] = {};
        std::copy_n(ref, buffers, job);
        HandOver(ch, CISPENGINEAGENT_OUTPUT_BES, job, {static_cast<std::byte*>(extra), size});
    } else {
        PELLUM_CHECK(ASSERT, buffers == 1);
        static_cast<sGeneralProcessGPInfo*>(ref[0]->DataPointer())->dispatchTime = IspTimeCodeGet();
        HandOver(ch, CISPENGINEAGENT_OUTPUT_VISION, {ref, 1}, {});
    }
    for (CBuffer* const buffer : std::span(ref, buffers))
        if (buffer != nullptr) buffer->Release();
    statistics_.lastTime = IspTimeCodeGet();
    ISP_LOG(50, "GPGP Command end %.3f", CIspEngineSubAgent::Milliseconds(statistics_.lastTime));
}

/// Waits for room in the worker's pipe.
void CIspEngineAgentFiske::HandOver(std::size_t ch, eCIspEngineAgentOutput output,
                                    std::span<CBuffer* const> buffers,
                                    std::span<const std::byte> extra) {
    CPipe* const pipe = outputPipe_[out_.index(ch, 0, output)];
    if (pipe == nullptr) return;
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, deliveredMessages_++,
                                     PELLUMMSG_REF_SIZE + extra.size());
    message.references.count = buffers.size();
    std::ranges::copy(buffers, message.references.buffers);
    std::ranges::copy(extra, message.references.extra);
    pipe->Post(&message, PELLUM_FOR_EVER);
}

// --- commands ------------------------------------------------------------------------------------

int CIspEngineAgentFiske::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                       void* arguments) {
    using Self = CIspEngineAgentFiske;
    static constexpr camera::Handlers<20> handlers{
        propertyWrite.on<&Self::CmdPropertyWrite>(),
        compressConfigSet.on<&Self::CmdCompressConfigSet>()};
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    else if (opcode != 7 && opcode != 9 && opcode != 13 && opcode != 17) // these have no effect
        CAMERA_REFUSE("%s: no command %zu", NameGet(), opcode);
    return 0;
}

void CIspEngineAgentFiske::CmdPropertyWrite(const Head&, u32 id, u32 value) {
    if (id == PROPERTY_VISION_DUAL_BANK) pVisionAgent_->SetDualBank(value != 0);
    if (id == PROPERTY_KEY_FILE_TEST) execGPCommand(*this);
    if (id != PROPERTY_STATISTICS) return;
    if (value == 0)
        statistics_ = {};
    else
        CLogger::Print(
            "Tot request %d, duration %.3f ms\n", statistics_.requests,
            CIspEngineSubAgent::Milliseconds(statistics_.lastTime - statistics_.firstTime));
}

int CIspEngineAgentFiske::StripProcessingFrameCntGet(u32* count) const {
    *count = pBesAgent_->StripProcessingFrameCntGet();
    return 0;
}

void CIspEngineAgentFiske::CmdCompressConfigSet(
    const Head&, const sCIspCmdChGeneralProcessCompressConfig* config) {
    pBesAgent_->CompressConfigSet(config->param);
}
