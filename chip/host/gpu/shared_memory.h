#pragma once
// Memory for the records that the host shares with the GPU's firmware. The host chooses where the
// firmware sees it. It grows in blocks, and stays as long as the driver.

#include "chip/coprocessor.h"
#include "graphics/board.h"
#include "graphics/wire/initialisation.h"

#include <functional>
#include <vector>

namespace chip {

/// Ends the run when the host has no more: a driver without its records has nothing to go on with.
SharedMemory lend_for_gpu(Coprocessor& coprocessor, std::size_t size);

class GpuSharedMemory {
  public:
    struct Block {
        SharedMemory memory;
        std::uint64_t address; ///< the firmware's
        bool cached = false;   ///< the firmware maintains its cache for all records in it
        std::size_t used = 0;

        /// What the firmware needs to map it.
        graphics::wire::MemoryDescriptor description() const;
    };

    explicit GpuSharedMemory(Coprocessor& coprocessor) : coprocessor_(coprocessor) {}

    /// Zeroed, at the start of a cache line; a page and more at the start of a page.
    template <typename T>
    T* make(std::size_t count = 1) {
        return static_cast<T*>(allocate(sizeof(T) * count));
    }
    /// For records that the firmware cleans and invalidates.
    template <typename T>
    T* make_cached(std::size_t count = 1) {
        return static_cast<T*>(allocate(sizeof(T) * count, true));
    }
    /// The same for the pointer of a record.
    template <typename T>
    T* make_for(graphics::wire::Pointer<T>& pointer, std::size_t count = 1) {
        T* const made = make<T>(count);
        pointer.address = address_of(made);
        return made;
    }

    /// Where the firmware finds it.
    std::uint64_t address_of(const void* data) const;
    std::uint64_t physical_of(const void* data) const;
    /// The host's view of what a pointer of a record names; null where that isn't shared.
    template <typename T>
    T* view(const graphics::wire::Pointer<T>& pointer) const {
        return reinterpret_cast<T*>(view(pointer.address));
    }
    std::byte* view(std::uint64_t address) const;

    std::span<const Block> blocks() const { return blocks_; }
    /// Hears of every further block, before anything in it is used.
    std::function<void(const Block&)> grown = [](const Block&) {};

  private:
    void* allocate(std::size_t size, bool cached = false);
    const Block& block_of(const void* data) const;

    Coprocessor& coprocessor_;
    std::vector<Block> blocks_;
    std::uint64_t next_address_ = graphics::board::host_space;
};

} // namespace chip
