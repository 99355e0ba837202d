#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"

#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/link/HostMemory.h"
#include "pellum/link/host_check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace lending = pellum::lending;

CBufferPoolDynamicManagerSynch::CBufferPoolDynamicManagerSynch(
    const char* name, CObject* parent, int priority, CChannelManager* chManH2T,
    std::size_t indexH2T, CChannelManager* chManT2H, std::size_t indexT2H, std::size_t maxBuff,
    bool describeEmptySlots)
    : CBufferPoolDynamicManager(name, parent, chManH2T, indexH2T, chManT2H, indexT2H, maxBuff,
                                describeEmptySlots),
      lock_(CResourcePool::Instance()->ObjectAcquire()),
      entryList_(pellum::create_array<Entry>("entryList_ != 0", toHost_.Depth())) {
    PELLUM_CHECK_TEXT(ASSERT, "lock != (PELLUMMUTEX) 0", lock_ != 0);
    Start(priority);
}

CBufferPoolDynamicManagerSynch::~CBufferPoolDynamicManagerSynch() {
    PELLUM_CHECK(PRE, inUseList_ == 0, (void)0);
    Stop();
    CResourcePool::Instance()->ObjectReturn(lock_);
    delete[] entryList_;
}

void CBufferPoolDynamicManagerSynch::InstallCallback(Callback callback, void* context) {
    const CScopedLock guard(lock_);
    callback_ = callback;
    context_ = context;
}

// --- from the host ---

void CBufferPoolDynamicManagerSynch::ProcessH2T(std::uint64_t pointer, std::uint32_t param1,
                                                std::uint32_t param2) {
    PELLUM_HOST_CHECK(PELLUM_INTERPROC_BUFF_EXCHANGE_FLAG_CHECK(param2));
    if ((param2 & lending::message) == 0)
        return AddBuffer({.address = {static_cast<std::uint32_t>(pointer)},
                          .length = {},
                          .planes = 1,
                          .pool = param2 & lending::number,
                          .tag = param1});
    PELLUM_HOST_CHECK(param1 >= sizeof(struct pellumInterProcMsg));
    ProcessExchange(pointer);
}

void CBufferPoolDynamicManagerSynch::ProcessExchange(std::uint64_t pointer) {
    pellumInterProcMsg message;
    if (const pellum::HostMemory memory(pointer, sizeof(message)); !memory.bytes().empty()) {
        std::memcpy(&message, memory.bytes().data(), sizeof(message));
    } else {
        PELLUM_ERROR(DbgLevelGet(), "refused a list of buffers at %#llx\n",
                     static_cast<unsigned long long>(pointer));
        return;
    }
    PELLUM_HOST_CHECK(message.id == PELLUM_INTERPROC_MSG_EXCHANGE);
    std::int32_t buffers = message.buff.buffers;
    PELLUM_HOST_CHECK(buffers > 0 && buffers <= PELLUM_INTERPROC_BUFF_TOT,
                      buffers = std::min(buffers, PELLUM_INTERPROC_BUFF_TOT));
    for (std::int32_t i = 0; i < buffers; ++i)
        if (message.buff.descr[i].planes != 0) AddBuffer(message.buff.descr[i]);
}

// --- showing ---

void CBufferPoolDynamicManagerSynch::Entry::Append(const pellumInterProcBuffDescr& descr) {
    if (descr.address[0] != 0) held |= 1u << message.buff.buffers;
    message.buff.descr[message.buff.buffers++] = descr;
}

// Where too many don't stop the firmware, those without a place go back one by one.
void CBufferPoolDynamicManagerSynch::GiveAccessToHost(std::size_t pin, std::size_t buffers,
                                                      CBuffer* const* buffer, std::size_t size,
                                                      const void* extra) {
    PELLUM_CHECK(PRE, buffers <= PELLUM_INTERPROC_BUFF_TOT, (void)0);
    // The caller holds a buffer of that entry, so it can't be delivered meanwhile.
    auto* entry = static_cast<Entry*>(FindFirstSyncEntry(buffers, buffer));
    const auto more = std::ranges::count_if(
        std::span(buffer, buffers), [this](const CBuffer* it) { return TakesDescriptor(it); });
    // Those of a photograph and of its depth, say, may be too many for one message.
    if (entry != nullptr && entry->message.buff.buffers + more > PELLUM_INTERPROC_BUFF_TOT)
        entry = nullptr;
    const bool is_new = entry == nullptr;
    if (is_new) entry = &entryList_[toHost_.Take()]; // without the lock: deliveries free messages

    const CScopedLock guard(lock_);
    if (is_new) {
        *entry = {.next = inUseList_,
                  .pin = static_cast<std::uint32_t>(pin),
                  .held = 0,
                  .message = {.id = PELLUM_INTERPROC_MSG_ACCESS, .buff = {}}};
        inUseList_ = entry;
    }
    pellumInterProcMsgBuff* const pBuffMsg = &entry->message.buff;
    for (CBuffer* const it : std::span(buffer, buffers)) {
        pellumInterProcBuffDescr descr;
        if (!BufferRefFill(&descr, it)) continue;
        if (pBuffMsg->buffers == PELLUM_INTERPROC_BUFF_TOT) break;
        entry->Append(descr);
        SetBufferSyncEntry(it, entry);
    }
    PELLUM_CHECK(PRE, size <= sizeof(pBuffMsg->extra), size = sizeof(pBuffMsg->extra));
    std::copy_n(static_cast<const std::byte*>(extra), size, pBuffMsg->extra);
    pBuffMsg->extraSize = static_cast<std::uint32_t>(size);
}

// --- releases ---

bool CBufferPoolDynamicManagerSynch::Return(CBufferPoolDynamic* pool, CBuffer* buffer, bool) {
    const void* const address = buffer->Planes().empty() ? nullptr : buffer->DataPointer();
    if (address != nullptr) {
        const CScopedLock guard(lock_);
        const bool is_shown = IsShown(address);
        if (is_shown) pool->Vacate(buffer); // before the host can lend it again
        Match(address);
        if (is_shown) return false;
    }
    return CBufferPoolDynamicManager::Return(pool, buffer, true);
}

int CBufferPoolDynamicManagerSynch::Entry::Find(const void* address) const {
    const std::uint32_t wanted = pellum::board.address_of(address);
    for (int i = 0; i < message.buff.buffers; ++i)
        if ((held >> i & 1) != 0 && message.buff.descr[i].address[0] == wanted) return i;
    return -1;
}

bool CBufferPoolDynamicManagerSynch::IsShown(const void* address) const {
    const Entry* entry = inUseList_;
    while (entry != nullptr && entry->Find(address) < 0)
        entry = entry->next;
    return entry != nullptr;
}

/// The buffer is released in every message that lists it. Those that wait for no other go out.
void CBufferPoolDynamicManagerSynch::Match(const void* address) {
    bool isCounted = false;
    for (Entry** at = &inUseList_; *at != nullptr;) {
        Entry& entry = **at;
        if (const int found = entry.Find(address); found >= 0) {
            entry.held &= ~(1u << found);
            if (!std::exchange(isCounted, true))
                CountReturned(entry.message.buff.descr[found].pool);
        }
        if (entry.held != 0) {
            at = &entry.next;
            continue;
        }
        *at = entry.next;
        Deliver(entry);
    }
}

void CBufferPoolDynamicManagerSynch::Deliver(const Entry& entry) {
    const auto ticket = static_cast<pellum::ReturnChannel::Ticket>(&entry - entryList_);
    if (callback_ != nullptr && callback_(context_, &entry.message.buff) != 0)
        toHost_.Give(ticket);
    else
        toHost_.Send(ticket, entry.message, entry.pin | lending::message);
}

int CBufferPoolDynamicManagerSynch::Info() const {
    const PellumPrinter print = Outputter();
    CBufferPoolDynamicManager::Info();
    const CScopedLock guard(lock_);
    const int result = print("  Buffers waiting to be delivered:\n");
    unsigned number = 0;
    for (const Entry* entry = inUseList_; entry != nullptr; entry = entry->next) {
        const pellumInterProcMsgBuff& list = entry->message.buff;
        print("    [%02u] [pin = %u] Buffers %u, to be released %u\n", number++, entry->pin,
              list.buffers, std::popcount(entry->held));
        for (int i = 0; i < list.buffers; ++i) {
            const pellumInterProcBuffDescr& descr = list.descr[i];
            const CBufferPool* const pool = Pool(descr.pool);
            print("      [%u] pool[%u] %p [%s], tag = %#08lx\n", i, descr.pool,
                  static_cast<const void*>(pool), pool != nullptr ? pool->NameGet() : "NULL",
                  static_cast<unsigned long>(descr.tag));
        }
    }
    return inUseList_ != nullptr ? result : print("    NONE\n");
}
