/*
 * Formats trace lines into a ring in shared memory, where new lines overwrite the oldest. The
 * mutex guards the ring and its count. If the ring couldn't be allocated, adding and resetting do
 * nothing.
 */
#include "neural/common/Debug/CTraceBuffer.h"

#include "arch/tag.h"
#include "neural/common/misc/time_code.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <cstdio>

CTraceBuffer* CTraceBuffer::instance = nullptr;

namespace {
constexpr std::uint32_t trace_tag = arch::tag("TBUF");
}

CTraceBuffer::CTraceBuffer(const char* name, CObject* parent, std::uint32_t entries)
    : CObject(name, parent), entries_(entries),
      pPtr_(static_cast<sTraceEntry*>(
          CSharedMemory::Malloc(entries * sizeof(sTraceEntry), trace_tag))) {
    PELLUM_CHECK_TEXT(ASSERT, "__null == instance", instance == nullptr);
    CLogger::Print("CTraceBuffer() create: pPtr=%p\n", static_cast<void*>(pPtr_));
    resetTraceBuffer();
    instance = this;
}

CTraceBuffer::~CTraceBuffer() {
    // Cleared before the memory goes, so that Wanted() turns false first.
    instance = nullptr;
    CSharedMemory::Free(pPtr_);
}

void CTraceBuffer::resetTraceBuffer() {
    if (pPtr_ == nullptr) return;
    // addItem() takes the same mutex again below, so it has to be one that its holder can lock
    // twice.
    const CScopedLock guard(mutex_);
    std::fill_n(pPtr_, entries_, sTraceEntry{});
    count_ = 0;
    addItem(0, "NEXO Trace Buffer starts:\n");
    addItem(0, "TraceBuffer:     %p\n", static_cast<void*>(pPtr_));
}

void CTraceBuffer::addItem(std::uint32_t category, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    addItemV(category, format, arguments);
    va_end(arguments);
}

void CTraceBuffer::addItemV(std::uint32_t category, const char* format, va_list arguments) {
    if (pPtr_ == nullptr) return;
    const CScopedLock guard(mutex_);
    // With 4 entries the fifth line finds count_ at 4, goes into slot 0 and carries the number 5
    // in its flags, as count_ has moved on by then.
    sTraceEntry& entry = pPtr_[count_++ % entries_];
    entry.flags = sTraceEntry::in_use | (count_ & 0xffff);
    entry.category = category;
    entry.timeCode = IspTimeCodeGet();
    std::vsnprintf(entry.text, sizeof(entry.text), format, arguments);
}
