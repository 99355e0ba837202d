#include "camera/IspEngine/common/Stock.h"

#include "arch/processor.h"
#include "camera/IspEngine/common/shared_memory.h"

#include <new>
#include <utility>

isp::Stock* isp::Stock::current = nullptr;

isp::Stock::~Stock() {
    current = nullptr;
    while (first_ != nullptr)
        CSharedMemory::Free(std::exchange(first_, first_->next));
}

bool isp::Stock::Add(std::size_t count, std::size_t size, std::uint32_t tag, eCacheMode mode) {
    for (; count > 0; --count) {
        void* const block = insist([=] { return CSharedMemory::Malloc(size, tag, nullptr, mode); });
        if (block == nullptr) return false;
        first_ = new (block) Block{first_, size, tag};
    }
    return true;
}

void* isp::Stock::Malloc(std::size_t size, std::uint32_t tag, eCacheMode mode) {
    void* const block = current != nullptr ? current->Take(size, tag) : nullptr;
    return block != nullptr ? block : CSharedMemory::Malloc(size, tag, nullptr, mode);
}

/// Channels are set up on several tasks.
void* isp::Stock::Take(std::size_t size, std::uint32_t tag) {
    const arch::IrqMask mask;
    Block** at = &first_;
    while (*at != nullptr && ((*at)->size != size || (*at)->tag != tag))
        at = &(*at)->next;
    return *at != nullptr ? std::exchange(*at, (*at)->next) : nullptr;
}
