#include "neural/ssi/src/common/CWorkTaskCore.h"

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"
#include "neural/ssi/src/common/CWorkThreadInfo.h"
#include "neural/ssi/src/common/check_abort.h"

namespace {

constexpr std::size_t work_stack = 0x4000;
constexpr std::size_t work_inputs = 2;
constexpr int work_pipe_depth = 10;
constexpr std::size_t interrupt_notes = 100;

CWorkTask& given(CWorkTask* pWorkIn) {
    PELLUM_CHECK_TEXT(PRE, "__null != pWorkIn", pWorkIn != nullptr);
    return *pWorkIn;
}

} // namespace

CWorkTaskCore::CWorkTaskCore(CWorkTask* pWorkIn, int priority)
    : CMultiFilter("myWork", nullptr, priority, 1, 1, 1, 1, work_inputs, 1, 0),
      work_(given(pWorkIn)), semaProcDone(neural::signal_semaphore("semaProcDone != (SEMA)0")) {
    const void* const self = this;
    NEURAL_TRACE(debugLevel_, "%s: Start the initialization! (%p)\n", NameGet(), self);
    pIntBuf = neural::make<CEispInterruptBuffer>("__null != pIntBuf", interrupt_notes);
    NEURAL_TRACE(debugLevel_, "%s: Created! (%p)\n", NameGet(), self);
    Spawn(work_stack, 1, &semaProcDone, true);
    Setup();
    Start();
    ChannelStart(0);
    myPipe = neural::make<CPipe>("myPipe != 0", "DCNPipeIn", this, work_pipe_depth);
    BindInput(0, 0, 0, myPipe.get());
    NEURAL_TRACE(debugLevel_, "%s: Created! (%p)", NameGet(), self);
}

CWorkTaskCore::~CWorkTaskCore() {
    ChannelStop(0);
    Stop();
    BindInput(0, 0, 0, nullptr);
}

void CWorkTaskCore::Started() {
    CWorkThreadInfo::pInstance->AddWorkThread(this, work_.tag_);
    CMultiFilter::Started();
}

void CWorkTaskCore::Stopped() {
    CWorkThreadInfo::pInstance->DeleteCurrThread(this);
    CMultiFilter::Stopped();
}

void CWorkTaskCore::DataProcessor(std::size_t pin, std::size_t size, void* pRequest) {
    if (pin != 0) return;
    if (!SOFT_CHECK_TEXT("__null != pRequest", pRequest != nullptr) ||
        !SOFT_CHECK(size == sizeof(sReq)) || work_.stopping_)
        return;
    const auto message = neural::posted<sReq>(size, pRequest);
    if (message.type == sReq::drain_queues) DrainQueues();
    if (message.type == sReq::remote_request && message.request.mark == _sRpcMsg::validMark) {
        _sRpcMsg response = {};
        work_.rpcHandler(message.request, response);
    }
    constexpr double ticks_per_ms = 6000.0;
    NEURAL_TRACE(debugLevel_, "%s: one request is finished at %.3f ms", NameGet(),
                 static_cast<double>(IspTimeCodeGet()) / ticks_per_ms);
}

void CWorkTaskCore::DrainQueues() {
    _sMessage message;
    for (std::uint32_t size = sizeof(message); msgQRecv(work_.msgQ, &message, &size) == 0;)
        work_.msgHandler(message, size);
    debug("WL: Finished all message handler\n");
    _sIntInfo note;
    for (std::uint32_t size = sizeof(note); msgQRecv(work_.intQ, &note, &size) == 0;)
        work_.intHandler(note, size);
    debug("WL: Finished all interrupt handler\n");
}

int CWorkTaskCore::SignalProcessor(SEMA semaphore) {
    for (_sIntInfo note; semaphore == semaProcDone && pIntBuf->Get(&note);)
        work_.intHandler(note, sizeof(note));
    return 0;
}

int CWorkTaskCore::CmdProcessor(std::size_t opcode, std::size_t, std::size_t, void*) {
    PELLUM_CHECK_TEXT(ASSERT, "0", opcode <= 1);
    return 0;
}
