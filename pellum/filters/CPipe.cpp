#include "pellum/filters/CPipe.h"

#include "arch/processor.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <algorithm>

namespace {

/// What messages of a kind must keep to; null for what is no kind.
const char* size_rule(pellumMsgKind kind) {
    switch (kind) {
    case pellumMsgKind::data:
        return "PELLUMMSG_PAYLOAD_GET(pMsg) <= sizeof(struct pellumMsgData)";
    case pellumMsgKind::buffer_reference:
        return "PELLUMMSG_PAYLOAD_GET(pMsg) <= sizeof(struct pellumMsgBuffRef)";
    case pellumMsgKind::command:
        return "PELLUMMSG_PAYLOAD_GET(pMsg) <= sizeof(struct pellumMsgCmd)";
    }
    return nullptr;
}

/// Calls something for each buffer that a message really has and answers how many those are.
template <typename Each>
std::size_t for_each_buffer(const pellumMsg& message, Each each) {
    std::size_t count = 0;
    for (CBuffer* const buffer : message.buffers()) {
        if (buffer == nullptr) continue;
        each(*buffer);
        ++count;
    }
    return count;
}

} // namespace

CPipe::CPipe(const char* name, CObject* parent, int messages) : CObject(name, parent) {
    PELLUM_CHECK(PRE, messages > 0);
    const auto depth = static_cast<std::size_t>(messages);
    const std::size_t width = offsetof(pellumMsg, data) + pellum::profile.message_payload;
    array_ = pellum::create_array<std::byte>("array_ != 0", width * depth);
    mutex_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "mutex != (PELLUMMUTEX) 0", mutex_ != 0);
    queue_ = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, queue_ != (PELLUMQUEUE)0);
    Queue().define(width, depth, array_);
}

CPipe::~CPipe() {
    PELLUM_CHECK_TEXT(PRE, "pellumQueueCount (queue) == 0", Queue().count() == 0, Drop());
    PELLUM_CHECK_TEXT(PRE, "filter == (class CObject *)0", filter_ == nullptr, (void)0);
    PELLUM_CHECK(PRE, semaphore_ == (SEMA)0, AttachSemaphore(0));
    CQueuePool::Instance()->Return(queue_);
    CResourcePool::Instance()->ObjectReturn(mutex_);
    delete[] array_;
}

void CPipe::AttachFilter(CObject* consumer) {
    const CScopedLock guard(mutex_);
    filter_ = consumer;
}

void CPipe::AttachSemaphore(SEMA semaphore) {
    const CScopedLock guard(mutex_);
    Queue().attach(pellum::QueueCondition::not_empty, semaphore);
    semaphore_ = semaphore;
}

int CPipe::Post(const pellumMsg* pMsg, int timeout) {
    PELLUM_CHECK(PRE, pMsg != 0, return -1);
    const char* const rule = size_rule(pMsg->kind());
    PELLUM_CHECK_TEXT(PRE, "0", rule != nullptr, return -1);
    PELLUM_CHECK_TEXT(PRE, rule, pMsg->size() <= pellum::profile.message_payload, return -1);

    if (filter_ != nullptr && !Send(*pMsg, timeout)) return -1;
    const std::size_t buffers = for_each_buffer(*pMsg, [](CBuffer&) {});
    const arch::IrqMask mask;
    ++messages_.posted;
    messages_.watermark = std::max(messages_.watermark, Queue().count());
    buffers_.posted += buffers;
    return 0;
}

// Nothing is held while this waits for room. Who stops consuming then empties the pipe, and with it
// ends the wait.
bool CPipe::Send(const pellumMsg& message, int timeout) {
    const std::size_t buffers =
        for_each_buffer(message, [](CBuffer& buffer) { buffer.Reserve(false, 1); });
    BuffersEnter(buffers);
    if (!Queue().put(&message, timeout)) {
        for_each_buffer(message, [](CBuffer& buffer) { buffer.Unreserve(false, 1); });
        BuffersLeave(buffers);
        return false;
    }
    if (filter_ != nullptr) return true;

    // Who consumed had gone before the message was in: nobody would ever take it out.
    const CScopedLock guard(mutex_);
    if (filter_ == nullptr) Drop();
    return true;
}

int CPipe::Pend(pellumMsg* pMsg, int timeout) {
    PELLUM_CHECK(PRE, pMsg != 0, return -1);
    if (!Queue().take(pMsg, timeout)) return -1;
    const std::size_t buffers =
        for_each_buffer(*pMsg, [](CBuffer& buffer) { buffer.Claim(false); });
    BuffersLeave(buffers);
    const arch::IrqMask mask;
    ++messages_.exchanged;
    buffers_.exchanged += buffers;
    return 0;
}

CPipe::Dropped CPipe::Drop() {
    Dropped dropped;
    pellumMsg message;
    while (Pend(&message, 0) == 0) {
        ++dropped.messages;
        dropped.buffers += for_each_buffer(message, [](CBuffer& buffer) { buffer.Release(); });
    }
    return dropped;
}

void CPipe::BuffersEnter(std::size_t count) {
    const arch::IrqMask mask;
    buffersInUse_ += count;
    buffers_.watermark = std::max(buffers_.watermark, buffersInUse_);
}

void CPipe::BuffersLeave(std::size_t count) {
    const arch::IrqMask mask;
    buffersInUse_ -= count;
}

int CPipe::Info() const {
    const PellumPrinter print = Outputter();
    const std::size_t depth = Queue().depth(), used = Queue().count();
    CObject::Info();
    print("  pool messages = %d\n", static_cast<int>(depth));
    print("  downstream filter = %p [%s]\n", static_cast<void*>(filter_),
          filter_ != nullptr ? filter_->NameGet() : "<NONE>");
    print("  Semaphores %#04x [%s]\n", static_cast<unsigned>(semaphore_),
          CSemaphorePool::SemaStatus(semaphore_, nullptr));
    print("  messages:\n");
    print("    posted = %zu\n", messages_.posted);
    print("    exchanged = %zu\n", messages_.exchanged);
    print("    in-use = %zu, watermark = %zu\n", used, messages_.watermark);
    print("    free = %zu\n", depth - used);
    print("  buffer ref messages:\n");
    print("    posted = %zu\n", buffers_.posted);
    print("    exchanged = %zu\n", buffers_.exchanged);
    return print("    in-use = %zu, watermark = %zu\n", buffersInUse_, buffers_.watermark);
}
