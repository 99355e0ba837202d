/*
 * Plays the host for shared memory: a task wakes on the channel's signal, frees or allocates from
 * a local heap as the message asks, and replies in the same channel. sm_init() must have made the
 * heap before the first request.
 */
#include "pellum/link/CSharedMemoryHost.h"

#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/port/port.h"

namespace port = pellum::port;

namespace {
sGeneralHeap* heap = nullptr;
}

sGeneralHeap* sm_init(void* base, std::size_t size) {
    constexpr std::size_t alignment = 64;
    return heap = general_heap_init(nullptr, alignment, base, size);
}
void* sm_malloc(std::size_t size) { return general_malloc(heap, size); }
void sm_free(void* pointer) { general_free(heap, pointer); }

// task_ is declared before ch_, so its signal exists when the channel is registered with it.
CSharedMemoryHost::CSharedMemoryHost(const char* name, CObject* parent, int priority,
                                     CChannelManager* chMan, std::size_t index)
    : CObject(name, parent), chMan_(chMan), ch_(chMan->RegisterByIndex(index, task_.Signal())) {
    constexpr std::size_t stack = 1024;
    PELLUM_CHECK_TEXT(ASSERT, "h->ch != 0", ch_ != nullptr);
    task_.Start<&CSharedMemoryHost::Run>(this, priority, stack);
}

CSharedMemoryHost::~CSharedMemoryHost() {
    // Stop() waits for the task, so Answer() can't touch the channel once it is unregistered.
    task_.Stop();
    chMan_->Unregister(ch_);
}

void CSharedMemoryHost::Run() {
    const SEMA semaphores[] = {task_.Signal(), task_.End(), 0};
    while (port::wait_any(semaphores) != task_.End())
        Answer();
}

void CSharedMemoryHost::Answer() {
    std::uint64_t address;
    std::uint32_t size, argument;
    while (IOProcessorChannelReceive(ch_, &address, &size, &argument) == 0) {
        if (address != 0) {
            sm_free(pellum::board.pointer_to(static_cast<std::uint32_t>(address)));
        } else {
            PELLUM_CHECK(ASSERT, size != 0, (void)0); // no other firmware has a block to share
            address = size != 0 ? pellum::board.address_of(sm_malloc(size)) : 0;
        }
        // Freeing is answered as well, with the address it came with, because the asking side
        // waits after every request.
        const int rc = IOProcessorChannelSend(ch_, static_cast<std::uint32_t>(address), 0, 0);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
}
