#pragma once
// Memory of the host's for what can't be undone once it has begun. It is there before, or the whole
// is refused. What nobody has taken goes back.

#include "pellum/link/CSharedMemory.h"

namespace isp {

class Stock {
  public:
    Stock() { current = this; }
    ~Stock();
    Stock(const Stock&) = delete;
    Stock& operator=(const Stock&) = delete;

    /// False: the host refuses some of the blocks, even after a second.
    bool Add(std::size_t count, std::size_t size, std::uint32_t tag,
             eCacheMode mode = CACHE_MODE_LEGACY);

    /// A block of that size and tag: from the stock, or else from the host. Null: neither has one.
    static void* Malloc(std::size_t size, std::uint32_t tag, eCacheMode mode = CACHE_MODE_LEGACY);

  private:
    struct Block {
        Block* next;
        void* memory;
        std::size_t size;
        std::uint32_t tag;
    };
    static Stock* current;

    void* Take(std::size_t size, std::uint32_t tag);

    Block* first_ = nullptr;
};

} // namespace isp
