#pragma once
// Hands out the pages of parameter buffers and takes them back. A buffer's descriptor is read when
// it is first needed and stays on the chip until it is written back: firmware that changes it
// behind the GPU's back, or forgets it before a power-off, loses pages.

#include "chip/devices/gpu/mmu.h"

namespace chip {

class GpuParameterManager {
  public:
    explicit GpuParameterManager(GpuMmu& mmu) : mmu_(mmu) {}

    /// A page's number; nothing when all are in use.
    std::optional<std::uint32_t> take(std::uint32_t descriptor, std::uint32_t context);
    void give_back(std::uint32_t descriptor, std::uint32_t context, std::uint32_t page);
    /// The firmware has asked for it: work has to wait.
    bool is_held(std::uint32_t descriptor) const { return held_ == descriptor; }

    // The registers.
    void set_table(std::uint64_t address) { table_ = address; }
    void request(std::uint64_t value);
    bool is_granted() const { return held_.has_value(); }
    void write_back(std::uint64_t value);
    void reload(std::uint64_t value);
    void reset();

  private:
    struct Buffer {
        std::uint64_t array; ///< of page numbers, of which those from `next` to `end` are free
        std::uint32_t size;
        std::uint32_t next;
        std::uint32_t end;
        bool is_exhausted;
    };
    using Descriptor = std::array<std::uint32_t, 4>;

    Descriptor& in_memory(std::uint32_t descriptor);
    Buffer& on_chip(std::uint32_t descriptor);
    void store(std::uint32_t descriptor, const Buffer& buffer);

    GpuMmu& mmu_;
    std::uint64_t table_ = 0;
    std::map<std::uint32_t, Buffer> buffers_;
    std::optional<std::uint32_t> held_;
};

} // namespace chip
