/*
 * Backs a register block with plain bytes: reads and writes copy straight from and to the offset,
 * after a check of the alignment.
 */
#pragma once

#include "chip/device.h"
#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace chip {

/// Registers that read back what was written, of any width, where nobody needs to know their names.
class RegisterMemory final : public Device {
  public:
    RegisterMemory(const char* block, std::size_t size) : block_(block), bytes_(size) {}

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
        // Starts at zero because a narrow read fills only some of the eight bytes.
        std::uint64_t value = 0;
        std::memcpy(&value, place(offset, bytes), bytes);
        return value;
    }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
        std::memcpy(place(offset, bytes), &value, bytes);
        ++writes_;
    }
    // Clears the contents only; the number of writes goes on counting.
    void reset() { std::fill(bytes_.begin(), bytes_.end(), std::byte{}); }
    /// So far.
    std::size_t writes() const { return writes_; }

  private:
    std::byte* place(std::uint64_t offset, unsigned bytes) {
        // Offset 6 passes for a width of 2 but ends the run for a width of 4.
        if (offset % bytes != 0)
            refuse(block_, offset, "a register lies at a multiple of its width");
        return &bytes_[offset];
    }
    const char* block_;
    std::vector<std::byte> bytes_;
    std::size_t writes_ = 0;
};

} // namespace chip
