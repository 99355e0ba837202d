#include "camera/filters/AICam/NeuralLink.h"

#include "arch/round_up.h"
#include "arch/tag.h"
#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"

namespace {

constexpr std::uint32_t networks[] = {NEXO_NET_AICAM_SSD, NEXO_NET_KESTO_TRK_EXEMPLAR,
                                      NEXO_NET_KESTO_TRK_XCORR, NEXO_NET_KESTO_ATTR};

constexpr std::uint32_t call_id(std::uint32_t network, std::uint32_t frame) {
    return network << 16 | (frame & 0xFFFF);
}

} // namespace

NeuralLink::~NeuralLink() {
    if (CNexoClient::instance != nullptr) CNexoClient::instance->UnRegIpcSapCallBack(this);
}

int NeuralLink::Load() {
    isDown_ = false;
    for (std::uint32_t i = 0; i < AC_V1_NET_UID_TOT; ++i) {
        mInfo[i].builtinProgramId = networks[i];
        mInfo[i].userId = arch::tag("acam");
        if (CDcnProcFiske::NetInitialize(mInfo[i], NetProcDone, this, IpcDownCb) != 0) {
            isDown_ = true;
            return -1;
        }
    }
    return isDown_ ? -1 : 0;
}

int NeuralLink::Allocate(std::span<const Request> requests) {
    const auto room = [](const Request& it) { return arch::round_up(it.size, std::uint64_t{64}); };
    memory_ = {};
    for (const Request& it : requests)
        memory_.size += room(it);
    memory_.data = CNexoClient::instance->GetIpcSharedBuffer(memory_.size, memory_.index);
    auto address = reinterpret_cast<std::uintptr_t>(memory_.data);
    for (const Request& it : requests) {
        *it.address = address;
        address += room(it);
    }
    return memory_.data == nullptr || isDown_ ? -1 : 0;
}

/// After the link's end the memory isn't ours to return.
void NeuralLink::Release() {
    if (!isDown_ && memory_.data != nullptr)
        CNexoClient::instance->ReturnIpcSharedBuffer(memory_.data, memory_.index);
    memory_ = {};
}

/// On the task that unbinds.
void NeuralLink::IpcDownCb(void* link) {
    auto& it = *static_cast<NeuralLink*>(link);
    const CScopedLock guard(it.mutex_);
    it.isDown_ = true;
    pellum::port::signal(it.done_);
}

/// On the client's task. Answers that nobody waits for any more are dropped.
void NeuralLink::NetProcDone(void* pData, std::size_t, void* link) {
    PELLUM_CHECK(ASSERT, NULL != pData);
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pContext", link != nullptr);
    auto& it = *static_cast<NeuralLink*>(link);
    const auto& answer = static_cast<const sNexoIpcProgramCallParam*>(pData)->progCallPacket;
    if (call_id(answer.builtinProgramId, answer.frameNbr) == it.awaited_)
        pellum::port::signal(it.done_);
}

bool NeuralLink::Run(eAcV1Net net, std::initializer_list<std::uint64_t> buffers,
                     std::uint32_t procedure, std::uint32_t frame, bool errorNotify) {
    constexpr int timeout = 1000;
    CNexoClient* const client = CNexoClient::instance;
    const CNexoModelInfo& model = mInfo[net];
    sNexoIpcProgramCallParam call =
        network_call(model, memory_.index, buffers, procedure, 0, frame);
    pellum::port::clear(done_);
    awaited_ = call_id(model.builtinProgramId, frame);
    const std::uint64_t start = IspTimeCodeGet();
    if (isDown_ ||
        client->CallProcedure(model.userId, neural::link::sap, model.builtinProgramId, &call) != 0)
        return false;
    // Whoever unbinds gives the last answers their time, too.
    while (pellum::port::wait(done_, timeout) != PELLUM_OK && !isDown_) {
        if (client->IsUnbinding()) continue;
        constexpr const char* names[] = {"detNet timeout %d", "trkNet timeout Ex %d",
                                         "trkNet timeout xcorr %d", "attrNet timeout Ex %d"};
        PELLUM_ERROR(client->DbgLevelGet(), names[net], frame);
        if (errorNotify && CRPCClient::instance != nullptr)
            CRPCClient::instance->ErrorNotification(10, 0, 0);
        PELLUM_CHECK(ASSERT, 0);
    }
    awaited_ = 0;
    netTime = IspTimeCodeGet() - start;
    return !isDown_;
}
