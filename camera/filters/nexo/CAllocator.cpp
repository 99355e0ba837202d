/*
 * Gathers the needs of a job into offsets, takes one block for their sum, and writes each buffer's
 * address through the slot its request named. The block comes from the memory shared with the host
 * or, by way of the client, from the neural accelerator's. Requests have to come before
 * allocate(), and the slots must stay valid until then. Freeing keeps the sum and the number of
 * requests.
 */
#include "camera/filters/nexo/CAllocator.h"

#include "arch/round_up.h"
#include "arch/tag.h"
#include "camera/common/CDebugUtility.h"
#include "camera/filters/nexo/CNexoClient.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <span>

namespace {
// Null until endpoint 0 is bound, and again once it is unbound.
CNexoClient* nexo_client() { return CNexoClient::inited[0] ? CNexoClient::instance : nullptr; }
} // namespace

CAllocatorLinear::CAllocatorLinear(std::uint64_t maxSize, Type type)
    : type_(type), maxSize_(maxSize) {
    PELLUM_CHECK(PRE, type < ALLOC_TYPE_TOT);
}

int CAllocatorLinear::request(std::uint64_t* slot, std::uint64_t size, std::uint32_t alignment) {
    PELLUM_CHECK(PRE, startAddr_ == nullptr);
    PELLUM_CHECK(PRE, totReq_ < kMaxRequests);
    // The offset is the sum so far: requests of 100 and 20 bytes, both aligned to 64, lie at 0 and
    // 128 and make a total of 192.
    requests_[totReq_++] = {totSize_, slot};
    totSize_ += arch::round_up(size, std::max(alignment, 1u));
    return 1;
}

int CAllocatorLinear::allocate() {
    constexpr std::uint32_t tag = arch::tag("ALOC");
    PELLUM_CHECK(PRE, maxSize_ == 0 || totSize_ <= maxSize_);
    PELLUM_CHECK(PRE, startAddr_ == nullptr);
    startAddr_ = type_ == ALLOC_TYPE_SHARED ? CSharedMemory::Malloc(totSize_, tag) : FromNexo();
    PELLUM_CHECK(ASSERT, startAddr_ != nullptr);
    for (const auto [offset, slot] : std::span(requests_, totReq_))
        if (slot != nullptr) *slot = reinterpret_cast<std::uintptr_t>(startAddr_) + offset;
    PELLUM_MESSAGE(CDebugUtility::InstanceDbgLevel(), "CAlloc: %zu bytes %d requests", totSize_,
                   totReq_);
    return 1;
}

void* CAllocatorLinear::FromNexo() {
    CNexoClient* const pClient = nexo_client();
    PELLUM_CHECK(ASSERT, pClient);
    std::uint32_t index = 0;
    void* const block = pClient->GetIpcSharedBuffer(totSize_, index);
    index_ = static_cast<std::int32_t>(index);
    CLogger::Debug("MSG: ", nullptr, 0, "Allocate %zu bytes at %p with index %d", totSize_, block,
                   index_);
    return block;
}

int CAllocatorLinear::deallocate() {
    if (startAddr_ == nullptr) return 1;
    PELLUM_MESSAGE(CDebugUtility::InstanceDbgLevel(), "CAlloc: Deallocate");
    if (type_ == ALLOC_TYPE_SHARED)
        CSharedMemory::Free(startAddr_);
    else if (CNexoClient* const client = nexo_client())
        client->ReturnIpcSharedBuffer(startAddr_, static_cast<std::uint32_t>(index_));
    startAddr_ = nullptr;
    index_ = -1;
    for (Request& each : std::span(requests_, totReq_))
        each.slot = nullptr;
    return 1;
}
