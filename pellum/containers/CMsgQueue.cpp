#include "pellum/containers/CMsgQueue.h"

#include "pellum/check.h"

#include <cstring>

namespace {
void copy(void* to, const void* from, std::size_t size) {
    if (size != 0) std::memcpy(to, from, size);
}
} // namespace

template <typename Fill>
int CMsgQueue::PutNew(Fill fill) {
    auto* const entry = static_cast<sEntry*>(pool_->Get());
    if (entry == nullptr) return -1;
    fill(*entry);
    const int rc = Put(entry);
    if (rc != 0) pool_->Return(entry);
    return rc;
}

int CMsgQueue::Put(std::size_t command, std::size_t buffers, CBuffer* const* buffer,
                   std::size_t size, const void* data) {
    PELLUM_CHECK(PRE, buffers <= PELLUMMSG_REF_MAX, return -1);
    PELLUM_CHECK(PRE, size <= PELLUMMSG_REF_EXTRA_SIZE, return -1);
    return PutNew([=](sEntry& it) {
        it.id = ENTRY_BUFFREF;
        auto& message = it.entry.buffRef;
        message.command = command;
        message.buffers = buffers;
        copy(message.ref, buffer, buffers * sizeof(*buffer));
        message.size = size;
        copy(message.extra, data, size);
    });
}

int CMsgQueue::Put(std::size_t command, std::size_t size, const void* arguments,
                   sEntry::Handler handler) {
    if (size > sizeof(sEntry::entry.cmd.arguments)) return -1;
    return PutNew([=](sEntry& it) {
        it.id = ENTRY_CMD;
        auto& request = it.entry.cmd;
        request.command = command;
        request.size = size;
        copy(request.arguments, arguments, size);
        request.handler = handler;
    });
}

sEntry* CMsgQueue::Get(eCListMsgCmdType* kind) {
    auto* const entry = static_cast<sEntry*>(CFifo::Get());
    if (entry != nullptr) *kind = entry->id;
    return entry;
}

sEntry* CMsgQueue::GetIf(eCListMsgCmdType kind) {
    const sEntry* const oldest = PeekByIndex(0);
    if (oldest == nullptr || oldest->id != kind) return nullptr;
    return static_cast<sEntry*>(CFifo::Get());
}

void CMsgQueue::ProcessCmd() {
    eCListMsgCmdType kind;
    while (sEntry* const pEntry = Get(&kind)) {
        PELLUM_CHECK(ASSERT, pEntry->id == ENTRY_CMD);
        auto& request = pEntry->entry.cmd;
        request.handler(owner_, request.command, request.size, request.arguments);
        pool_->Return(pEntry);
    }
}
