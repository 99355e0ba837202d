#include "chip/devices/projector/tuskin.h"

namespace chip {

namespace {

namespace tuskin {

constexpr std::uint16_t thresholds = 0x0080, gain_calibration = 0x0880, result = 0x1800;
constexpr std::uint16_t identity = 0x3fe0, status = 0x8860, scan_status = 0x88e0;
constexpr std::uint16_t triggers[] = {0x8820, 0x8840}, controls[] = {0x88a0, 0x88c0};
constexpr std::uint16_t register_stride = 0x20;
constexpr std::uint32_t powered = 2, scans = 3;
constexpr unsigned triggered_modes = 4;

constexpr std::uint16_t otp = 0x4000, otp_stride = 0x200, otp_page = 64, otp_pages = 4;
constexpr std::uint64_t scan_ticks = 2 * 24'000;

} // namespace tuskin

} // namespace

bool Tuskin::is_on() const {
    const std::uint32_t both = number(tuskin::controls[0], 4) & number(tuskin::controls[1], 4);
    return mode != 0 || (both & tuskin::powered) != 0;
}

/// The last byte of the second control or trigger register starts a scan.
void Tuskin::store(std::uint16_t address, std::uint8_t value) {
    const auto start = static_cast<std::uint16_t>(address & ~3);
    if ((start == tuskin::controls[0] || start == tuskin::controls[1]) && !is_armed()) return;
    SmbusRegisters::store(address, value);

    const auto hold = [&](const std::uint16_t(&pair)[2], std::uint32_t first,
                          std::uint32_t second) {
        return address == pair[1] + 3 && number(pair[0], 4) == first &&
               number(pair[1], 4) == second;
    };
    if (mode == 0 ? hold(tuskin::controls, tuskin::scans, tuskin::scans)
                  : mode >= tuskin::triggered_modes &&
                        hold(tuskin::triggers, trigger_codes[0], trigger_codes[1]))
        scan_end_ = clock_.now() + tuskin::scan_ticks;
}

std::uint32_t Tuskin::word(std::uint16_t address) {
    const bool done = !scan_never_ends && clock_.now() >= scan_end_;
    switch (address) {
    case tuskin::identity:
        return identity;
    case tuskin::status:
        return mode << 1;
    case tuskin::scan_status:
        return done;
    case tuskin::result:
        return done ? raw_capacitance : 0;
    case tuskin::gain_calibration:
        return gain_800 << 10 | gain_200;
    // Four numbers of 20 bits, back to back.
    case tuskin::thresholds:
        return thresholds[1] << 20 | thresholds[0];
    case tuskin::thresholds + tuskin::register_stride:
        return thresholds[3] << 28 | thresholds[2] << 8 | thresholds[1] >> 12;
    case tuskin::thresholds + 2 * tuskin::register_stride:
        return thresholds[3] >> 4;
    default:
        return number(address, 4);
    }
}

std::uint8_t Tuskin::fetch(std::uint16_t address) {
    const std::size_t page = std::uint16_t(address - tuskin::otp) / tuskin::otp_stride;
    if (page >= tuskin::otp_pages)
        return static_cast<std::uint8_t>(word(std::uint16_t(address & ~3)) >>
                                         (24 - address % 4 * 8));
    const std::size_t offset = page * tuskin::otp_page + address % tuskin::otp_page;
    return is_on() && offset < otp.size() ? otp[offset] : 0;
}

} // namespace chip
