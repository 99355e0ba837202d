/*
 * Carries out a firmware's trapped load or store on a device model. The constructor takes the
 * facts from the exception's registers, so it must run on the same processor before another
 * exception replaces them. perform then moves the value, and falls back on decoding the
 * instruction when the syndrome doesn't describe it.
 */
#include "chip/monitor/access.h"

#include "arch/processor.h"
#include "chip/monitor/guest_memory.h"

namespace chip::monitor {

namespace {

// As the register of a load or store, 31 reads as zero and discards what is written.
constexpr unsigned zero_register = 31;

std::uint64_t value(const Frame& frame, unsigned number) {
    return number == zero_register ? 0 : frame.x[number];
}
void assign(Frame& frame, unsigned number, std::uint64_t value) {
    if (number != zero_register) frame.x[number] = value;
}

constexpr std::uint64_t page_offset = 0xfff;

} // namespace

Access::Access() {
    const auto syndrome = ARCH_READ(esr_el2);
    // HPFAR_EL2 holds the page number from bit 4 on, and FAR_EL2 adds the place within the page:
    // 0x2400000 and an offset of 0x10 give 0x240000010.
    address_ = ARCH_READ(hpfar_el2) >> 4 << 12 | (ARCH_READ(far_el2) & page_offset);
    decoded_ = syndrome >> 24 & 1;
    bytes_ = 1u << (syndrome >> 22 & 3);
    signed_ = syndrome >> 21 & 1;
    register_ = syndrome >> 16 & 31;
    wide_ = syndrome >> 15 & 1;
    writes_ = syndrome >> 6 & 1;
    unmapped_ = (syndrome & 0x3c) == 0x04; // a translation fault, at any level
}

bool Access::perform(Frame& frame, Device& device, std::uint64_t offset) const {
    if (!decoded_) return perform_pair(frame, device, offset);
    const auto unused = 64 - 8 * bytes_;
    if (writes_) {
        device.write(offset, bytes_, value(frame, register_) << unused >> unused);
        return true;
    }
    // Moves the value's top bit to bit 63, so that the shift back can extend the sign: a signed
    // byte 0x80 becomes 0xffffffffffffff80. Into a 32-bit register only 0xffffff80 goes, with the
    // upper half cleared.
    const auto high = device.read(offset, bytes_) << unused;
    const auto result = signed_
                            ? static_cast<std::uint64_t>(static_cast<std::int64_t>(high) >> unused)
                            : high >> unused;
    assign(frame, register_, wide_ ? result : static_cast<std::uint32_t>(result));
    return true;
}

bool Access::perform_pair(Frame& frame, Device& device, std::uint64_t offset) const {
    // ldp or stp of two 64-bit registers, without write-back.
    const auto instruction = instruction_at(ARCH_READ(elr_el2));
    // The mask leaves out bit 22, which tells load from store, as writes_ already does. Forms with
    // write-back fail here, so the base register never needs an update.
    if ((instruction & 0xff800000) != 0xa9000000) return false;
    const unsigned first = instruction & 31, second = instruction >> 10 & 31;
    if (writes_) {
        device.write128(offset, {value(frame, first), value(frame, second)});
        return true;
    }
    const auto entry = device.read128(offset);
    assign(frame, first, entry.low);
    assign(frame, second, entry.high);
    return true;
}

} // namespace chip::monitor
