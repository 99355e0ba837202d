/*
 * Simulates a thermometer whose conversions take time on the board's clock. A start computes the
 * new count at once, but fetch() holds it back behind the busy bit until the end time has passed.
 */
#include "chip/devices/projector/brell.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

namespace brell {

constexpr std::uint16_t identity = 0, offset = 15, status = 36, conversion = 50;
constexpr std::uint8_t starts = 0x80, busy = 0x40;
constexpr double degrees_a_count = 2.58, highest_count = 63;

} // namespace brell

} // namespace

void Brell::store(std::uint16_t address, std::uint8_t value) {
    if (address != brell::conversion) return SmbusRegisters::store(address, value);
    if (!(value & brell::starts)) return;
    // A start during a conversion drops the unfinished count: the last finished one stays visible,
    // and the wait begins anew.
    if (!is_busy()) result_ = converting_;
    // With an offset of 10, 56 degrees give 10 + 26 / 2.58, so 20. The clamp keeps the count clear
    // of the busy bit.
    const double count = offset + (celsius - 30) / brell::degrees_a_count;
    converting_ =
        static_cast<std::uint8_t>(std::lround(std::clamp(count, 0.0, brell::highest_count)));
    conversion_end_ = clock_.now() + conversion_ticks;
}

/// While a conversion runs, the result of the one before shows.
std::uint8_t Brell::fetch(std::uint16_t address) {
    switch (address) {
    case brell::identity:
        return 0x0e;
    case brell::identity + 1:
        return 0x74;
    case brell::offset:
        return offset;
    case brell::status:
        return status;
    case brell::conversion:
        return is_busy() ? brell::busy | result_ : converting_;
    default:
        return SmbusRegisters::fetch(address);
    }
}

} // namespace chip
