/*
 * Gathers interrupt lines into banks of bits and tells the processor when one that isn't masked is
 * up or triggered. The firmware reads the event register to take the next one, which also masks
 * it, and unmasks it once it has dealt with the cause. Every change of levels, triggers or masks
 * ends in update(), which works out the processor's line afresh.
 */
#include "chip/devices/core/interrupt_controller.h"

#include "arch/wrapper/interrupt_registers.h"
#include "chip/devices/core/refuse.h"

#include <bit>

namespace chip {

namespace {

constexpr const char* name = "interrupt controller";

using namespace interrupt_registers;

// In bytes: a word for each of the four external banks, and one for each of the two local groups.
constexpr std::uint64_t external_size = 4 * 4, local_size = 2 * 4;

constexpr std::size_t internal_bank = 4;
constexpr std::size_t local_bank = 5;
// Local interrupts are masked eight at a time: group 1 is 0xff00.
constexpr std::uint32_t group_of_eight(std::uint64_t group) { return 0xffu << 8 * group; }

constexpr std::array<std::uint32_t, 6> first_identifiers = {
    InterruptController::external,      InterruptController::external + 32,
    InterruptController::external + 64, InterruptController::external + 96,
    InterruptController::internal,      InterruptController::local};
// The banks for internal and local interrupts are only partly used, and line() refuses numbers
// beyond these sizes.
constexpr std::array<std::uint32_t, 6> bank_sizes = {32, 32, 32, 32, 12, 16};

constexpr bool in(std::uint64_t offset, std::uint64_t start, std::uint64_t size) {
    // An offset below the start wraps to a huge number, so one comparison checks both ends.
    return offset - start < size;
}

} // namespace

InterruptController::InterruptController(Line& processor) : processor_(processor) {
    for (std::uint8_t bank = 0; bank < banks; ++bank)
        for (std::uint8_t bit = 0; bit < 32; ++bit) {
            Input& input = inputs_[bank][bit];
            input.controller = this;
            input.bank = bank;
            input.bit = bit;
        }
    reset();
}

void InterruptController::reset() {
    triggered_ = {};
    // All are masked but the internal bank, which no mask register reaches. The levels are left
    // alone, since they belong to the devices that drive the lines: one that is up now still
    // counts after the reset.
    masks_ = {~0u, ~0u, ~0u, ~0u, 0, ~0u};
    local_settings_ = {};
    pulse_ = 0;
    // As if the very last bit had just been taken, so the next search begins at bank 0, bit 0.
    last_bank_ = banks - 1;
    last_bit_ = 31;
    update();
}

Line& InterruptController::line(std::uint32_t identifier) {
    // The subtraction is unsigned, so an identifier below a bank's first wraps and doesn't match.
    for (std::size_t bank = 0; bank < banks; ++bank)
        if (identifier - first_identifiers[bank] < bank_sizes[bank])
            return inputs_[bank][identifier - first_identifiers[bank]];
    refuse(name, identifier, "there is no such interrupt");
}

void InterruptController::set(std::size_t bank, unsigned bit, bool level) {
    levels_[bank] = (levels_[bank] & ~(1u << bit)) | std::uint32_t{level} << bit;
    update();
}

std::uint32_t InterruptController::ready(std::size_t bank) const {
    // A level lasts until its device lowers it, a trigger until the firmware clears it. Either is
    // enough.
    return (levels_[bank] | triggered_[bank]) & ~masks_[bank];
}

void InterruptController::update() {
    std::uint32_t any = 0;
    for (std::size_t bank = 0; bank < banks; ++bank)
        any |= ready(bank);
    processor_.set(any != 0);
}

// Whoever comes after the last one taken is first, so that a busy line doesn't starve the others.
std::uint32_t InterruptController::take_next() {
    // The bits above the last one taken: after bit 3 this is 0xfffffff0, and after bit 31 it is 0.
    const std::uint32_t after_last = ~1u << last_bit_;
    // One step more than there are banks, to come back to the first bank with all its bits. If bit
    // 3 was taken last and is the only one ready, step 0 passes over it and the last step finds
    // it.
    for (std::size_t step = 0; step <= banks; ++step) {
        const auto bank = (last_bank_ + step) % banks;
        const auto bits = step == 0 ? ready(bank) & after_last : ready(bank);
        if (bits == 0) continue;
        last_bank_ = bank;
        last_bit_ = static_cast<unsigned>(std::countr_zero(bits));
        // Otherwise a line that is still up would be delivered again at the next read.
        mask(bank, last_bit_);
        return first_identifiers[bank] + last_bit_;
    }
    return 0;
}

void InterruptController::mask(std::size_t bank, unsigned bit) {
    // This bank can't be unmasked by a register, so masking it here would silence it until the
    // next reset.
    if (bank == internal_bank) return;
    // Taking local interrupt 9 masks 8 to 15 with it, as the registers can only unmask a whole
    // group.
    masks_[bank] |= bank == local_bank ? group_of_eight(bit / 8) : 1u << bit;
    update();
}

std::uint64_t InterruptController::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4) refuse(name, offset, "its registers have 32 bits");
    // Works for any of the register blocks as long as each starts at a multiple of its size:
    // offset 0xa84 is bank 1. For other registers the two values mean nothing and aren't used.
    const auto bank = offset % external_size / 4;
    const auto group = offset % local_size / 4;
    // This read changes state: it masks what it returns and moves the starting point of the next
    // search.
    if (offset == event) return take_next();
    if (offset == pulse) return pulse_;
    if (in(offset, trigger_set, external_size) || in(offset, trigger_clear, external_size))
        return triggered_[bank];
    if (in(offset, mask_set, external_size) || in(offset, mask_clear, external_size))
        return masks_[bank];
    if (in(offset, local_setting, local_size)) return local_settings_[group];
    // The bits of a group are set and cleared together, so any of them tells the state of all
    // eight.
    if (in(offset, local_mask_set, local_size) || in(offset, local_mask_clear, local_size))
        return masks_[local_bank] & group_of_eight(group) ? local_masked : 0;
    refuse(name, offset, "there is no such register");
}

void InterruptController::write(std::uint64_t offset, unsigned bytes, std::uint64_t wide_value) {
    if (bytes != 4) refuse(name, offset, "its registers have 32 bits");
    const auto value = static_cast<std::uint32_t>(wide_value);
    const auto bank = offset % external_size / 4;
    const auto group = offset % local_size / 4;
    // Only the local_masked bit counts. A write without it changes no mask, whether to the set or
    // to the clear register.
    const auto group_bits = value & local_masked ? group_of_eight(group) : 0;
    if (offset == pulse)
        pulse_ = value;
    else if (in(offset, trigger_set, external_size))
        triggered_[bank] |= value;
    else if (in(offset, trigger_clear, external_size))
        triggered_[bank] &= ~value;
    else if (in(offset, mask_set, external_size))
        masks_[bank] |= value;
    else if (in(offset, mask_clear, external_size))
        masks_[bank] &= ~value;
    else if (in(offset, local_setting, local_size))
        local_settings_[group] = value;
    else if (in(offset, local_mask_set, local_size))
        masks_[local_bank] |= group_bits;
    else if (in(offset, local_mask_clear, local_size))
        masks_[local_bank] &= ~group_bits;
    else
        refuse(name, offset, "there is no such register to write");
    // A write may have raised or hidden an interrupt, so the processor's line is worked out again
    // whichever register it was.
    update();
}

} // namespace chip
