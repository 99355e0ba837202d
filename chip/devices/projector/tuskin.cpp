/*
 * Answers for the capacitance chip's registers. `store()` keeps what is written, and starts a scan
 * when the right pair of words is complete. `fetch()` takes a byte from the OTP or from a word
 * that `word()` makes up at that moment. A scan is nothing but its end time, `scan_end_`, which is
 * compared with the clock when somebody reads.
 */
#include "chip/devices/projector/tuskin.h"

#include "camera/drivers/CAPACITY/tuskin_registers.h"

namespace chip {

namespace {

namespace tuskin {

using namespace tuskin_registers;

constexpr std::uint16_t triggers[] = {trigger_1, trigger_2}, controls[] = {control_mask, control};
constexpr std::uint32_t scans = power | scan;
constexpr unsigned triggered_modes = 4;

constexpr std::uint16_t otp_pages = 4;
constexpr std::uint64_t scan_ticks = 2 * 24'000;

} // namespace tuskin

} // namespace

bool Tuskin::is_on() const {
    // An order counts only if its bit is set in both the mask and the control register.
    const std::uint32_t both = number(tuskin::controls[0], 4) & number(tuskin::controls[1], 4);
    return mode != 0 || (both & tuskin::power) != 0;
}

/// The last byte of the second control or trigger register starts a scan.
void Tuskin::store(std::uint16_t address, std::uint8_t value) {
    const auto start = static_cast<std::uint16_t>(address & ~3);
    // Dropped, not put off: orders written before the arm code must be written again after it.
    if ((start == tuskin::controls[0] || start == tuskin::controls[1]) && !is_armed()) return;
    SmbusRegisters::store(address, value);

    const auto hold = [&](const std::uint16_t(&pair)[2], std::uint32_t first,
                          std::uint32_t second) {
        // Called after the byte is stored, so the second register is complete. Writing the first
        // one last starts nothing.
        return address == pair[1] + 3 && number(pair[0], 4) == first &&
               number(pair[1], 4) == second;
    };
    // Modes 1 to 3 have no way to start a scan.
    if (mode == 0 ? hold(tuskin::controls, tuskin::scans, tuskin::scans)
                  : mode >= tuskin::triggered_modes &&
                        hold(tuskin::triggers, trigger_codes[0], trigger_codes[1]))
        scan_end_ = clock_.now() + tuskin::scan_ticks;
}

std::uint32_t Tuskin::word(std::uint16_t address) {
    const bool done = !scan_never_ends && clock_.now() >= scan_end_;
    switch (address) {
    case tuskin::identification:
        return identity;
    case tuskin::status:
        return mode == 0 ? 0 : mode << 1 | well;
    case tuskin::scan_status:
        return done;
    case tuskin::scan_result:
        return done ? raw_capacitance : 0;
    case tuskin::gain_calibration:
        // `gain_200` must stay below 1024, or it runs into `gain_800`.
        return gain_800 << 10 | gain_200;
    // Four numbers of 20 bits, back to back.
    case tuskin::thresholds_1:
        // The upper 8 bits of `thresholds[1]` fall out of the 32 here and come at the bottom of
        // the next word.
        return thresholds[1] << 20 | thresholds[0];
    case tuskin::thresholds_2:
        return thresholds[3] << 28 | thresholds[2] << 8 | thresholds[1] >> 12;
    case tuskin::thresholds_3:
        return thresholds[3] >> 4;
    default:
        return number(address, 4);
    }
}

std::uint8_t Tuskin::fetch(std::uint16_t address) {
    // An address below the OTP wraps round to a high page, so one comparison turns away both
    // sides.
    const std::size_t page = std::uint16_t(address - tuskin::otp) / tuskin::otp_stride;
    if (page >= tuskin::otp_pages)
        return static_cast<std::uint8_t>(word(std::uint16_t(address & ~3)) >>
                                         (24 - address % 4 * 8));
    // Pages lie `otp_stride` apart as addresses, but back to back in `otp`.
    const std::size_t offset = page * tuskin::otp_chunk + address % tuskin::otp_chunk;
    return is_on() && offset < otp.size() ? otp[offset] : 0;
}

} // namespace chip
