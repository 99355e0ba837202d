/*
 * Simulates two magnetometers that share one way to turn the surrounding field into counts. One
 * measures on an alarm, queues packets in a FIFO and drives a watermark line from its level; the
 * other has no alarm and measures at the moment its data registers are read. Both show in their
 * registers the same cross-axis bytes that measure() applies, so a reader can allow for the
 * mixing.
 */
#include "chip/devices/hub/magnetometers.h"

#include "arch/saturate.h"

#include <bit>
#include <utility>

namespace chip::hub {

namespace d601 = hscdt_registers::d601;
namespace d602 = hscdt_registers::d602;

std::array<std::int16_t, 3> Magnetometer::measure(double time, double sensitivity) const {
    const auto [x, y, z] = world_.magnetic_field(time);
    const auto& b = settings_.cross_axis;
    // Each axis takes in the two others, so the bytes come in the order xy, xz, yx, yz, zx, zy:
    // with b[0] = 40 and y = 20, x gains 800 units. The charger's field is added afterwards,
    // unmixed.
    const Vector3 seen = Vector3{x, y, z} +
                         Vector3{b[0] * y + b[1] * z, b[2] * x + b[3] * z, b[4] * x + b[5] * y} *
                             hscdt_registers::cross_axis_unit +
                         settings_.charger_field * world_.charging_current.at(time);
    const auto count = [sensitivity](double value) {
        return arch::saturate<std::int16_t>(std::round(value / sensitivity));
    };
    return {count(seen.x), count(seen.y), count(seen.z)};
}

FifoMagnetometer::FifoMagnetometer(Clock& clock, const Surroundings& world, Line& watermark,
                                   const Settings& settings)
    : Magnetometer(clock, world, settings), watermark_(watermark) {
    place(d602::maker, std::array{d602::maker_id, d602::device_id, settings.revision});
    place(d602::cross_axis, settings.cross_axis);
}

std::uint8_t FifoMagnetometer::fetch(std::uint8_t first, std::size_t index) {
    if (first != d602::fifo_data) return at(first + index);
    if (fifo_.empty()) return d602::Packet::invalid;
    const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof(d602::Packet)>>(fifo_.front());
    // The packet has been copied, so its last byte can still be answered after it goes. The index
    // may run on, and the next byte is then the first of the following packet.
    if ((index + 1) % bytes.size() == 0) fifo_.pop_front();
    report();
    return bytes[index % bytes.size()];
}

/// In ticks; 0 while it doesn't measure.
std::uint64_t FifoMagnetometer::period() {
    constexpr std::uint64_t periods[] = {5000, 10'000, 20'000, 100'000};
    const std::uint8_t mode = at(d602::mode);
    return mode & (d602::low_noise | d602::low_power) ? 24 * periods[mode & d602::rate] : 0;
}

void FifoMagnetometer::store(std::uint8_t address, std::uint8_t value) {
    const std::uint64_t before = period();
    at(address) = value;
    if (at(d602::fifo_control) & d602::fifo_flush) fifo_.clear();
    // Only a changed period moves the alarm; other writes leave the rhythm alone.
    if (period() != before)
        clock_.set_alarm(*this, next_ = period() ? clock_.now() + period() : Clock::never);
    report();
}

void FifoMagnetometer::ring() {
    using d602::Packet;
    constexpr std::size_t capacity = 64;
    const double sensitivity = d602::is_fine(settings_.revision)
                                   ? hscdt_registers::fine_sensitivity
                                   : hscdt_registers::coarse_sensitivity;
    const auto flags =
        static_cast<std::uint8_t>(Packet::has_field | Packet::has_temperature |
                                  (at(d602::mode) & d602::rate) << Packet::rate_shift);
    // Without a period, next_ is never and the loop doesn't run; otherwise each overdue packet is
    // measured at its own time. When 64 are waiting, the oldest makes room.
    for (; next_ <= clock_.now(); next_ += period()) {
        const double time = seconds_of(next_);
        if (fifo_.size() == capacity) fifo_.pop_front();
        fifo_.push_back({std::exchange(next_status, 0), flags, 0, Packet::filler,
                         arch::saturate<std::int16_t>(world_.temperature.at(time) * 32),
                         measure(time, sensitivity)});
    }
    clock_.set_alarm(*this, next_);
    report();
}

void FifoMagnetometer::report() {
    const std::uint8_t control = at(d602::fifo_control);
    const std::size_t level = control & d602::watermark;
    watermark_.set((control & d602::fifo_enable) && level != 0 && fifo_.size() >= level);
}

PolledMagnetometer::PolledMagnetometer(Clock& clock, const Surroundings& world,
                                       const Settings& settings)
    : Magnetometer(clock, world, settings) {
    at(d601::device) = d601::device_id;
    place(d601::cross_axis, settings.cross_axis);
}

std::uint8_t PolledMagnetometer::fetch(std::uint8_t first, std::size_t index) {
    // Measures only on the first byte of a read that starts at the data, so that the rest of that
    // read comes from one sample. Outside the measuring state the old values stay.
    if (first == d601::data && index == 0 && (at(d601::mode) & d601::state) == d601::measuring) {
        const double time = seconds_of(clock_.now());
        place(d601::data,
              d601::Sample{measure(time, hscdt_registers::fine_sensitivity),
                           arch::saturate<std::int16_t>(world_.temperature.at(time) * 16)});
    }
    return at(first + index);
}

} // namespace chip::hub
