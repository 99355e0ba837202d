/*
 * Computes a bank's checksum, checks a layout of spots, times the breakdown voltage's monitor and
 * turns a thermometer reading into degrees. The functions keep no state and can be called in any
 * order; check takes its limits from x_range and y_range. A layout or period that can't work is
 * reported in the returned optional.
 */
#include "camera/drivers/SENSOR/IMX590/arithmetic.h"

#include <algorithm>
#include <cmath>

namespace tof {

std::uint16_t checksum(std::span<const std::uint8_t> bytes) {
    std::uint16_t crc = 0;
    for (const std::uint8_t byte : bytes) {
        crc ^= byte;
        // Bits leave at the low end, so 0xB400 is 0x002D mirrored. The single byte 0x01 gives
        // 0xB400 after the first step and 0x0168 after the eighth.
        for (int bit = 0; bit < 8; ++bit)
            crc = static_cast<std::uint16_t>(crc >> 1 ^ ((crc & 1) != 0 ? 0xB400 : 0));
    }
    return crc;
}

// --- spots ---------------------------------------------------------------------------------------

/// Two columns share a range.
Range x_range(unsigned column) {
    // The division comes first and drops the odd bit: columns 2 and 3 both get 14 to 83.
    const auto from = static_cast<std::uint8_t>(column / 2 * 14);
    return {from, static_cast<std::uint8_t>(from + 69)};
}
Range y_range(unsigned row) {
    const auto from = static_cast<std::uint8_t>(1 + 9 * row);
    return {from, static_cast<std::uint8_t>(from + 80)};
}

std::optional<SpotFault> check(const sCIspTofBankSpCfg& it) {
    constexpr unsigned columns = sCIspTofBankSpCfg::columns;
    constexpr int x_spacing = 14, y_spacing = 9, width = 140;
    const auto lies_in = [](Range range, std::uint8_t place) {
        return place >= range.from && place <= range.to;
    };
    // Spots are stored row by row, and the first fault in that order is returned, with ranges
    // checked before spacing.
    for (unsigned i = 0; i < it.spots; ++i) {
        const unsigned row = i / columns, column = i % columns;
        if (!lies_in(x_range(column), it.spx[i])) return SpotFault{SpotFault::x_range, i};
        if (!lies_in(y_range(row), it.spy[i])) return SpotFault{SpotFault::y_range, i};
        // The neighbouring column can share this one's range, so the spacing is measured two
        // columns on; exactly 14 is enough.
        if (column + 2 < columns && it.spx[i + 2] - it.spx[i] < x_spacing)
            return SpotFault{SpotFault::x_spacing, i};
        if (row + 1 < it.rows && it.spy[i + columns] - it.spy[i] < y_spacing)
            return SpotFault{SpotFault::y_spacing, i};
    }
    for (unsigned i = 0; i < std::size(it.refSpx); ++i)
        if (it.refSpx[i] >= width) return SpotFault{SpotFault::reference, i};
    return std::nullopt;
}

// --- the breakdown voltage's monitor -------------------------------------------------------------

std::optional<MonitorTiming> monitor_timing(std::uint32_t period, std::uint8_t frequency) {
    // The pace below would be 0, and it is a divisor.
    if (frequency == 0) return std::nullopt;
    constexpr double settling = 29'000, measurement = 3000, unit = 48, longest = 15'000;
    const double pace = frequency / unit;
    const auto settle = static_cast<std::int64_t>(std::ceil(settling / pace));
    const auto measure = static_cast<std::int64_t>(std::ceil(measurement / pace));
    // Signed 64-bit arithmetic lets a short period show up as a negative idle time. With frequency
    // 48 and period 100000 it is 100000 - 29000 - 3000 - 1 = 67999, and the end falls on 99999.
    const std::int64_t idle = period - settle - measure - 1;
    if (idle < 0) return std::nullopt;

    MonitorTiming it = {static_cast<std::uint32_t>(settle), static_cast<std::uint32_t>(idle),
                        static_cast<std::uint32_t>(measure + idle + settle), 0, 0};
    const auto room = [&](double clocks) { return clocks * frequency * 8 / 9.6; };
    it.room = room(static_cast<double>(idle));
    // At the bound this jumps.
    if (room(static_cast<double>(idle) - longest) >= it.least_room)
        it.recharge = static_cast<std::uint32_t>(longest);
    else if (it.room >= it.least_room)
        it.recharge = static_cast<std::uint32_t>(
            std::lround((it.room - it.least_room) / frequency * 8 / 9.6));
    return it;
}

std::uint8_t lowest_frequency(const sCIspTofPriModulation& it) {
    std::uint8_t lowest = 0xFF;
    // last is an index, not a count, so entry 0 is read in every case.
    for (unsigned i = 0; i <= std::min(it.last, it.most); ++i)
        lowest = std::min(lowest, it.entries[i][1]);
    return lowest;
}

// --- temperature ---------------------------------------------------------------------------------

/// A step of the table is 5 degrees.
float celsius(std::uint8_t reading) {
    constexpr std::uint8_t steps[] = {0,   12,  24,  37,  48,  61,  72,  85,  98,  109, 122,
                                      134, 146, 158, 171, 182, 195, 206, 219, 231, 243, 255};
    constexpr float coldest = -15;
    if (reading == 0) return coldest;
    // The table ends with 255, so a step is always found, and starting at the second one keeps
    // above[-1] valid. A reading of 30 finds 37 at index 3 and lacks 7/13 of a step, which gives
    // about -2.7 degrees.
    const auto* const above = std::ranges::lower_bound(steps + 1, std::end(steps), reading);
    const auto missing =
        static_cast<float>(*above - reading) / static_cast<float>(*above - above[-1]);
    return (static_cast<float>(above - steps) - missing) * 5 + coldest;
}

} // namespace tof
