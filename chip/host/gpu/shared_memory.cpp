#include "chip/host/gpu/shared_memory.h"

#include "arch/round_up.h"
#include "chip/devices/core/refuse.h"

#include <algorithm>

namespace chip {

namespace wire = graphics::wire;

namespace {

constexpr std::size_t block_size = 1 << 20, cache_line = 64;

} // namespace

SharedMemory lend_for_gpu(Coprocessor& coprocessor, std::size_t size) {
    const SharedMemory memory = coprocessor.lend(arch::round_up(size, wire::host_page));
    if (!memory) refuse("GPU driver", size, "the host has no more memory");
    return memory;
}

wire::MemoryDescriptor GpuSharedMemory::Block::description() const {
    wire::MemoryDescriptor descriptor{};
    descriptor.address = address;
    descriptor.physical = static_cast<std::uint32_t>(memory.address >> descriptor.physical_shift);
    descriptor.page_count = static_cast<std::uint16_t>(memory.size / wire::host_page);
    descriptor.flags =
        wire::MemoryDescriptor::map | (cached ? wire::MemoryDescriptor::cacheable : 0);
    return descriptor;
}

void* GpuSharedMemory::allocate(std::size_t size, bool cached) {
    const std::size_t alignment = size >= wire::host_page ? wire::host_page : cache_line;
    const auto fits = [&](const Block& block) {
        return block.cached == cached &&
               arch::round_up(block.used, alignment) + size <= block.memory.size;
    };
    auto block = std::ranges::find_if(blocks_, fits);
    if (block == blocks_.end()) {
        const Block fresh{lend_for_gpu(coprocessor_, std::max(size, block_size)), next_address_,
                          cached};
        next_address_ += fresh.memory.size;
        if (next_address_ > graphics::board::host_space_end)
            refuse("GPU driver", size, "the firmware has no more addresses");
        blocks_.push_back(fresh);
        grown(fresh);
        block = blocks_.end() - 1;
    }
    block->used = arch::round_up(block->used, alignment);
    std::byte* const data = block->memory.data + block->used;
    block->used += size;
    return data;
}

const GpuSharedMemory::Block& GpuSharedMemory::block_of(const void* data) const {
    const auto found = std::ranges::find_if(blocks_, [data](const Block& block) {
        return data >= block.memory.data && data < block.memory.data + block.memory.size;
    });
    if (found == blocks_.end()) refuse("GPU driver", 0, "this memory isn't shared");
    return *found;
}

std::uint64_t GpuSharedMemory::address_of(const void* data) const {
    const Block& block = block_of(data);
    return block.address +
           static_cast<std::uint64_t>(static_cast<const std::byte*>(data) - block.memory.data);
}

std::uint64_t GpuSharedMemory::physical_of(const void* data) const {
    const Block& block = block_of(data);
    return address_of(data) - block.address + block.memory.address;
}

std::byte* GpuSharedMemory::view(std::uint64_t address) const {
    for (const Block& block : blocks_)
        if (address - block.address < block.memory.size)
            return block.memory.data + (address - block.address);
    return nullptr;
}

} // namespace chip
