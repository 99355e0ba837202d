/*
 * Holds blocks of shared memory, reserved ahead, in a linked list. Add() fills it, and the static
 * Malloc() looks in the current stock for an exact match of size and tag before it asks the host.
 */
#include "camera/IspEngine/common/Stock.h"

#include "arch/processor.h"
#include "camera/IspEngine/common/shared_memory.h"

#include <memory>
#include <new>
#include <utility>

isp::Stock* isp::Stock::current = nullptr;

isp::Stock::~Stock() {
    current = nullptr;
    // Asking for the head's own size and tag matches the head at once, so each round frees one
    // block.
    while (first_ != nullptr)
        CSharedMemory::Free(Take(first_->size, first_->tag));
}

bool isp::Stock::Add(std::size_t count, std::size_t size, std::uint32_t tag, eCacheMode mode) {
    for (; count > 0; --count) {
        void* const memory =
            insist([=] { return CSharedMemory::Malloc(size, tag, nullptr, mode); });
        auto* const block = new (std::nothrow) Block{first_, memory, size, tag};
        if (memory == nullptr || block == nullptr) {
            // Blocks from earlier rounds stay in the list, and the destructor frees them.
            delete block;
            CSharedMemory::Free(memory);
            return false;
        }
        first_ = block;
    }
    return true;
}

void* isp::Stock::Malloc(std::size_t size, std::uint32_t tag, eCacheMode mode) {
    void* const block = current != nullptr ? current->Take(size, tag) : nullptr;
    return block != nullptr ? block : CSharedMemory::Malloc(size, tag, nullptr, mode);
}

/// Channels are set up on several tasks.
void* isp::Stock::Take(std::size_t size, std::uint32_t tag) {
    std::unique_ptr<Block> block;
    {
        // Interrupts are masked only while the list is searched and changed; the record is deleted
        // after that.
        const arch::IrqMask mask;
        Block** at = &first_;
        // Following the links instead of the blocks lets the first block be unlinked like any
        // other.
        while (*at != nullptr && ((*at)->size != size || (*at)->tag != tag))
            at = &(*at)->next;
        if (*at != nullptr) block.reset(std::exchange(*at, (*at)->next));
    }
    return block ? block->memory : nullptr;
}
