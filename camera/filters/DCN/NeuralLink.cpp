#include "camera/filters/DCN/NeuralLink.h"

#include "arch/round_up.h"
#include "camera/common/SysUtil.h"
#include "pellum/board.h"
#include "rtxc/arm.h"

namespace {

constexpr std::uint32_t call_id(std::uint32_t network, std::uint32_t frame) {
    return network << 16 | (frame & 0xFFFF);
}

} // namespace

NeuralLink::NeuralLink(std::uint32_t userId, std::initializer_list<std::uint32_t> builtinProgramIds,
                       CDcnProcFiske* filter)
    : networks_(builtinProgramIds.size()), filter_(filter) {
    PELLUM_CHECK(ASSERT, networks_ <= most_networks);
    for (CNexoModelInfo* model = mInfo; const std::uint32_t id : builtinProgramIds) {
        model->builtinProgramId = id;
        model++->userId = userId;
    }
}

NeuralLink::~NeuralLink() {
    if (CNexoClient::instance != nullptr) CNexoClient::instance->UnRegIpcSapCallBack(this);
}

int NeuralLink::Load(void (*progress)(std::uint32_t net, bool isLoaded)) {
    if (isSilent_) return -1;
    isDown_ = false;
    for (std::uint32_t i = 0; i < networks_; ++i) {
        if (progress != nullptr) progress(i, false);
        if (CDcnProcFiske::NetInitialize(mInfo[i], NetProcDone, this, IpcDownCb) != 0) {
            isDown_ = true;
            return -1;
        }
        if (progress != nullptr) progress(i, true);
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

void NeuralLink::Abandon() {
    if (filter_ != nullptr) { // Run() knows better: the answer may have come this moment
        const CScopedLock guard(mutex_);
        isSilent_ = !isDown_;
    }
    Release();
    isDown_ = true;
}

/// On the task that unbinds.
void NeuralLink::IpcDownCb(void* link) {
    auto& it = *static_cast<NeuralLink*>(link);
    const CScopedLock guard(it.mutex_);
    it.isDown_ = true;
    it.isSilent_ = false;
    pellum::port::signal(it.done_);
    if (it.filter_ != nullptr) it.filter_->LinkGone();
}

/// On the client's task. Answers that nobody waits for any more are dropped.
void NeuralLink::NetProcDone(void* pData, std::size_t size, void* link) {
    PELLUM_CHECK(ASSERT, NULL != pData);
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pContext", link != nullptr);
    auto& it = *static_cast<NeuralLink*>(link);
    it.isSilent_ = false;
    if (it.filter_ != nullptr) return CDcnProcFiske::NetProcDone(pData, size, it.filter_);
    const auto& answer = static_cast<const sNexoIpcProgramCallParam*>(pData)->progCallPacket;
    if (call_id(answer.builtinProgramId, answer.frameNbr) != it.awaited_) return;
    it.isUnserved_ = answer.hdr.cmd == CNexoClient::unserved;
    pellum::port::signal(it.done_);
}

NeuralLink::Answer NeuralLink::Run(std::uint32_t net, std::span<const std::uint64_t> buffers,
                                   std::uint32_t procedure, std::uint32_t frame) {
    constexpr int timeout = 1000;
    CNexoClient* const client = CNexoClient::instance;
    const CNexoModelInfo& model = mInfo[net];
    sNexoIpcProgramCallParam call =
        network_call(model, memory_.index, buffers, procedure, 0, frame);
    pellum::port::clear(done_);
    awaited_ = call_id(model.builtinProgramId, frame);
    const std::uint64_t start = IspTimeCodeGet();
    isSilent_ = true;
    if (isDown_ || client->CallProcedure(model.userId, neural::link::sap, model.builtinProgramId,
                                         &call) != 0) {
        isSilent_ = false;
        return Answer::gone;
    }
    // Whoever unbinds gives the last answers their time, too.
    while (pellum::port::wait(done_, timeout) != PELLUM_OK && !isDown_)
        if (!client->IsUnbinding()) return Answer::silent;
    awaited_ = 0;
    netTime = IspTimeCodeGet() - start;
    return isDown_ || isUnserved_ ? Answer::gone : Answer::done;
}

CachedView::CachedView(std::uint64_t shared, std::size_t size)
    : address(pellum::board.cached_alias(shared)), size_(size) {
    InvalidateDataCacheRange(reinterpret_cast<const void*>(address), size_);
}
CachedView::~CachedView() {
    WriteBackInvalidateDataCacheRange(reinterpret_cast<const void*>(address), size_);
}
