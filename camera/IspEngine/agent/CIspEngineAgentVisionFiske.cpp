#include "camera/IspEngine/agent/CIspEngineAgentVisionFiske.h"

#include "camera/IspEngine/agent/requests.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/common/trace.h"
#include "pellum/make.h"

namespace {

/// Entries name the request's own buffers.
struct HostRequest final : OperationRunner::Request {
    isp::Refusal Bind(std::size_t, std::size_t, const sCIspActionBuffer& entry,
                      OperationRunner::Place& place) const override {
        ISP_REQUIRE_TEXT("pActionItem->bufferList[j].bufferId == SCISPCMDCHGPGP_BUFFER_INVALID_ID",
                         entry.index() < ioBufs.size() && ioBufs[entry.index()] != nullptr);
        const CBuffer* const buffer = ioBufs[entry.index()];
        if ((entry.bufferId & entry.whole) == 0) {
            place = OperationRunner::Place::In(isp::bytes_of(buffer), entry);
            return nullptr;
        }
        const std::size_t stride = buffer->Stride();
        place =
            OperationRunner::Place::In(isp::bytes_of(buffer), {.format = CISP_INPUT_FORMAT_RAW16});
        place.picture.stride = stride;
        place.picture.height = static_cast<std::uint32_t>(stride != 0 ? place.room / stride : 0);
        return nullptr;
    }

    std::span<CBuffer* const> ioBufs;
};

} // namespace

CIspEngineAgentVisionFiske::CIspEngineAgentVisionFiske(const char* name, CObject* parent,
                                                       int priority, std::size_t channels)
    : CIspEngineSubAgent(name, parent, priority, channels) {
    char clientName[nameSize];
    runner_ = pellum::make<OperationRunner>("NULL != pIspClient", *this,
                                            NameAppend(clientName, "IspEngVisionClient", 0), 2u,
                                            0x474C4750u /* GLGP */);
    SpawnTask();
}

void CIspEngineAgentVisionFiske::SetDualBank(bool on) {
    dualBank_ = on;
    CLogger::Print("GPVis: dual bank %s\n", on ? "On" : "Off");
}

void CIspEngineAgentVisionFiske::BufferProcessor(std::size_t pin, std::size_t buffers,
                                                 CBuffer** ref, std::size_t, void*) {
    PELLUM_CHECK_TEXT(PRE, "GP command only takes one buffer", buffers == 1);
    PELLUM_CHECK(PRE, NULL != ref[0]);
    TracePoint(KTRACE_EVENT_CVISOINBUFFERIN);
    ISP_LOG(50, "new GPGP command starts");
    const std::uint64_t start = runStart_ = IspTimeCodeGet();

    HeldBuffer infoBuffer(ref[0]);
    const auto* const pInfo = infoBuffer.as<sGeneralProcessGPInfo>();
    PELLUM_CHECK(ASSERT, NULL != pInfo);
    isp::log_refusal(*this, Process(*pInfo));
    const std::uint64_t runEnd = IspTimeCodeGet();
    Output(pin, *pInfo);
    infoBuffer.Release();
    ISP_LOG(30, "GPVis init %.3fms exec %.3fms release %.3fms", Milliseconds(runStart_ - start),
            Milliseconds(runEnd - runStart_), Milliseconds(IspTimeCodeGet() - runEnd));
}

isp::Refusal CIspEngineAgentVisionFiske::Process(const sGeneralProcessGPInfo& info) {
    ISP_REQUIRE_TEXT("NULL != pOp", info.opBuf != nullptr);
    ISP_REQUIRE_TEXT("NULL != pAction", info.actBuf != nullptr);
    ISP_REQUIRE(info.ioBufTot <= std::size(info.ioBufs));
    ISP_LOG(40, "GPVis: buf sizes op %zu act %zu meta %zu", info.opBuf->Size(), info.actBuf->Size(),
            isp::bytes_of(info.metaBuf).size());
    for (std::uint32_t i = 0; i < info.ioBufTot; ++i)
        ISP_LOG(40, "GPVis: ioBufs[%d] %p sz %zu", i, static_cast<void*>(info.ioBufs[i]),
                isp::bytes_of(info.ioBufs[i]).size());

    isp::Items<isp::ListedOperation> operations;
    isp::Items<isp::ListedAction> actions;
    ISP_TRY(isp::read_list(isp::bytes_of(info.opBuf), operations));
    ISP_TRY(isp::read_list(isp::bytes_of(info.actBuf), actions));
    HostRequest request;
    request.operations = operations.All();
    request.actions = actions.All();
    request.dualBank = dualBank_;
    request.ioBufs = {info.ioBufs, info.ioBufTot};
    ISP_TRY(runner_->Prepare(request));
    runStart_ = IspTimeCodeGet();
    runner_->Run(request);
    return nullptr;
}

void CIspEngineAgentVisionFiske::Output(std::size_t pin, const sGeneralProcessGPInfo& info) {
    if (outputPipe_[pin] == nullptr) return;
    ISP_LOG(40, "OutputPipe exists, passing buffers onwards!\n");
    PassOn(pin, {info.opBuf, info.actBuf, info.metaBuf});
    const std::size_t count = std::min<std::size_t>(info.ioBufTot, std::size(info.ioBufs));
    const auto at = [&](std::size_t index) { return index < count ? info.ioBufs[index] : nullptr; };
    for (std::size_t i = 0; i < count; i += 5)
        PassOn(pin, {at(i), at(i + 1), at(i + 2), at(i + 3), at(i + 4)});
}
