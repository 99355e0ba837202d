/*
 * Holds a block's registers as a list sorted by offset, which each lookup searches by halves.
 * Firmware's reads and writes go through the at() that also checks the width, and writes respect
 * read_only. The model's own operator[] only needs the register to exist, so it can change what
 * firmware can't.
 */
#include "chip/devices/core/registers.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>

namespace chip {

namespace {
constexpr auto offset_of = [](const auto& entry) -> std::uint64_t {
    return entry.description.offset;
};
}

Registers::Registers(const char* block, std::span<const RegisterDescription> descriptions)
    : block_(block) {
    for (const auto& description : descriptions)
        registers_.push_back({description, description.reset});
    // has() and at() rely on this order, and nothing is added after construction.
    std::ranges::sort(registers_, {}, offset_of);
}

void Registers::reset() {
    for (Register& entry : registers_)
        entry.value = entry.description.reset;
}

bool Registers::has(std::uint64_t offset) const {
    return std::ranges::binary_search(registers_, offset, {}, offset_of);
}

Registers::Register& Registers::at(std::uint64_t offset) {
    // Finds the first register at or after the offset, hence the second comparison: with registers
    // at 0 and 4, offset 2 finds the one at 4 and is refused.
    const auto found = std::ranges::lower_bound(registers_, offset, {}, offset_of);
    if (found == registers_.end() || found->description.offset != offset)
        refuse(block_, offset, "there is no such register");
    return *found;
}

Registers::Register& Registers::at(std::uint64_t offset, unsigned bytes) {
    Register& entry = at(offset);
    // The width must match exactly; half of an 8-byte register can't be read.
    if (entry.description.bytes != bytes) refuse(block_, offset, "an access of the wrong width");
    return entry;
}

std::uint64_t Registers::read(std::uint64_t offset, unsigned bytes) {
    return at(offset, bytes).value;
}

void Registers::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    Register& entry = at(offset, bytes);
    if (entry.description.read_only) refuse(block_, offset, "this register can't be written");
    entry.value = value;
}

} // namespace chip
