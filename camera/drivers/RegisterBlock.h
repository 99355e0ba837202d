#pragma once
// A block of 32-bit registers, addressed by offset. Changes of single fields are read-modify-write
// and not atomic.

#include "arch/change.h"

class RegisterBlock {
  public:
    constexpr explicit RegisterBlock(std::uintptr_t base) : base_(base) {}
    explicit RegisterBlock(const void* base) : base_(reinterpret_cast<std::uintptr_t>(base)) {}

    std::uint32_t read(std::uintptr_t offset) const { return arch::read32(base_ + offset); }
    void write(std::uintptr_t offset, std::uint32_t value) const {
        arch::write32(base_ + offset, value);
    }
    /// The bits of `mask` become those of `value`.
    void change(std::uintptr_t offset, std::uint32_t mask, std::uint32_t value) const {
        arch::change32(base_ + offset, mask, value & mask);
    }
    void set(std::uintptr_t offset, std::uint32_t bits, bool on = true) const {
        change(offset, bits, on ? bits : 0);
    }
    void clear(std::uintptr_t offset, std::uint32_t bits) const { change(offset, bits, 0); }
    /// Reads a write-one-to-clear register and clears what it has read.
    std::uint32_t acknowledge(std::uintptr_t offset) const {
        const std::uint32_t status = read(offset);
        write(offset, status);
        return status;
    }

  private:
    std::uintptr_t base_;
};
