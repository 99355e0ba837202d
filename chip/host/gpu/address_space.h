#pragma once
// One of the GPU's address spaces, with its page tables.

#include "chip/host/gpu/host.h"

namespace chip {

/// Something that the GPU can reach: the host's pointer, the GPU's address.
template <typename T>
struct GpuObject {
    T* data;
    std::uint64_t address;

    T& operator*() const { return *data; }
};

class GpuAddressSpace {
  public:
    GpuAddressSpace(GpuHost& host, std::uint32_t context);
    GpuAddressSpace(const GpuAddressSpace&) = delete;
    GpuAddressSpace& operator=(const GpuAddressSpace&) = delete;

    std::uint32_t context() const { return context_; }

    /// Zeroed, in pages of its own.
    template <typename T>
    GpuObject<T> make(std::size_t count = 1) {
        const SharedMemory memory = lend_for_gpu(host_.coprocessor, sizeof(T) * count);
        return {reinterpret_cast<T*>(memory.data), map(memory.address, memory.size)};
    }
    /// Whole pages, at addresses that were never used. Answers with the first.
    std::uint64_t map(std::uint64_t physical, std::size_t size);

    // Work that is submitted after these sees them.
    void map_page(std::uint64_t address, std::uint64_t physical);
    void unmap_page(std::uint64_t address);

  private:
    template <typename Entry>
    Entry& entry(std::uint64_t table, std::uint64_t index);
    std::uint64_t& last_entry(std::uint64_t address);
    std::uint64_t make_table(unsigned level);
    void note_change(unsigned level);

    GpuHost& host_;
    const std::uint32_t context_;
    const std::uint64_t first_table_; ///< physical
    /// Above 36 bits, so that every part of an address counts.
    std::uint64_t next_address_ = 0x15'0000'0000;
};

} // namespace chip
