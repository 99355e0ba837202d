/*
 * Keeps one word of bits for each direction and makes the interrupt lines follow them. Register
 * writes and the host's own calls change these words and then report, so a line stays up until its
 * bit is cleared.
 */
#include "chip/devices/core/doorbells.h"

#include "chip/devices/core/refuse.h"

#include <utility>

namespace chip {

std::uint64_t Doorbells::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4) refuse("doorbells", offset, "their registers have 32 bits");
    // Both registers of a pair read alike: offsets 0x0 and 0x4 give the firmware's bells, 0x8 and
    // 0xc the host's.
    return offset < firmware_sets ? for_firmware_ : for_host_;
}

void Doorbells::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (bytes != 4) refuse("doorbells", offset, "their registers have 32 bits");
    const auto bits = static_cast<std::uint32_t>(value);
    switch (offset) {
    case host_sets:
        for_firmware_ |= bits;
        break;
    case firmware_clears:
        for_firmware_ &= ~bits;
        break;
    case firmware_sets:
        for_host_ |= bits;
        break;
    case host_clears:
        for_host_ &= ~bits;
        break;
    default:
        refuse("doorbells", offset, "there is no such register");
    }
    report();
}

void Doorbells::reset() {
    for_firmware_ = for_host_ = 0;
    report();
}

std::uint32_t Doorbells::take() {
    const std::uint32_t bells = std::exchange(for_host_, 0);
    // Without a bell the host's line is already down.
    if (bells != 0) report();
    return bells;
}

void Doorbells::report() {
    // Bits beyond the last line are kept and can be read, but raise nothing.
    for (std::size_t bell = 0; bell < lines_.size(); ++bell)
        lines_[bell]->set(for_firmware_ >> bell & 1);
    if (host_ != nullptr) host_->set(for_host_ != 0);
}

} // namespace chip
