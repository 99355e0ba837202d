/*
 * Simulates a motion sensor behind a register bus. Bus transfers read and write a bank of 128
 * registers, and an alarm on the clock makes frames at the period those registers give, measuring
 * the surroundings at each frame's own due time. The frames wait in a FIFO that the bus drains
 * byte by byte. Both paths, exchange() and ring(), end with report(), which sets the watermark
 * line from the new level.
 */
#include "chip/devices/hub/inertial_chip.h"

#include "arch/saturate.h"

#include <bit>
#include <utility>

namespace chip::hub {

namespace bmi = bmi262_registers;

namespace {

constexpr std::size_t fifo_frames = 2048 / sizeof(bmi::Frame);
constexpr std::uint8_t valid_header = 0x80;

void quantise(std::int16_t (&counts)[3], const Vector3& value) {
    counts[0] = arch::saturate<std::int16_t>(std::round(value.x));
    counts[1] = arch::saturate<std::int16_t>(std::round(value.y));
    counts[2] = arch::saturate<std::int16_t>(std::round(value.z));
}

} // namespace

InertialChip::InertialChip(Clock& clock, const Surroundings& world, Line& watermark,
                           const Settings& settings)
    : clock_(clock), world_(world), watermark_(watermark), settings_(settings),
      noise_(settings.seed) {
    registers_[bmi::manufacturer] = bmi::bosch;
    registers_[bmi::device] = settings.id;
    registers_[bmi::revision] = settings.revision;
    // The order matters: both draws come from the one seeded generator, so swapping them gives
    // other biases for the same seed, and a draw added here shifts the noise that follows.
    accel_bias = noise_.vector(settings.accel_bias);
    gyro_bias = noise_.vector(settings.gyro_bias);
}

// --- the bus ----------------------------------------------------------------------------------

void InertialChip::exchange(std::span<std::uint32_t> words) {
    if (words.empty()) return;
    const bool reads = words[0] & bmi::read_bit;
    // The remainder keeps the address within the 128 registers: 0x85 becomes 5. The host gets zero
    // back in this word's place.
    auto address = static_cast<std::uint8_t>(std::exchange(words[0], 0) % registers_.size());
    read_of_frame_ = 0; // a frame that was read in part comes again
    for (std::uint32_t& word : words.subspan(1)) {
        if (reads)
            word = fetch(address);
        else
            store(address, static_cast<std::uint8_t>(std::exchange(word, 0)));
        // The FIFO's address stays put, so one long read can drain frame after frame; other
        // addresses advance and wrap from 127 to 0.
        if (address != bmi::fifo_data) address = (address + 1) % registers_.size();
    }
    report();
}

std::uint8_t InertialChip::fetch(std::uint8_t address) {
    if (address == bmi::status) return static_cast<std::uint8_t>(fifo_.size());
    if (address != bmi::fifo_data) return registers_[address];
    if (fifo_.empty()) return Frame::invalid;
    const std::uint8_t byte =
        std::bit_cast<std::array<std::uint8_t, sizeof(Frame)>>(fifo_.front())[read_of_frame_];
    read_of_frame_ = (read_of_frame_ + 1) % sizeof(Frame);
    if (read_of_frame_ == 0) fifo_.pop_front();
    return byte;
}

void InertialChip::store(std::uint8_t address, std::uint8_t value) {
    if (address <= bmi::revision) return;
    const std::uint32_t before = period();
    registers_[address] = value;
    if (!(registers_[bmi::fifo_control] & bmi::fifo_enable)) fifo_.clear();
    if (period() == before) return;
    // A new rate counts from now, with its first frame a whole period away, at 24 ticks to the
    // microsecond. Writes that leave the period alone have returned above and keep the rhythm.
    next_frame_ = period() == 0 ? Clock::never : clock_.now() + 24 * period();
    clock_.set_alarm(*this, next_frame_);
}

void InertialChip::report() {
    const std::size_t level = registers_[bmi::fifo_control] & bmi::watermark;
    watermark_.set((registers_[bmi::interrupts] & bmi::watermark_interrupt) && level != 0 &&
                   fifo_.size() >= level);
}

// --- measuring --------------------------------------------------------------------------------

std::uint32_t InertialChip::period() const {
    const std::uint8_t power = registers_[bmi::power];
    const unsigned code = power & bmi::rate;
    // Codes 0 to 4 give 1250, 2500, 5000, 10000 and 20000 microseconds; a higher one counts as 0.
    return power & (bmi::accel_only | bmi::both_sensors) ? 1250u << (code > 4 ? 0 : code) : 0;
}

double InertialChip::counts_per_g() const {
    const unsigned halvings = registers_[bmi::accel_range] & bmi::range;
    const std::uint8_t revision = settings_.revision;
    if (settings_.id == bmi::bmi282 || revision == 33 || revision == 49)
        return 32768. / (32 >> halvings);
    // The shift works on whole numbers: 26 halves to 13, then to 6 and not 6.5, which makes 32768
    // / 6 = 5461.3 counts.
    return 32768. / ((revision == 16 ? 26 : 16) >> halvings);
}

/// A sensor that is duty-cycled measures in one of 2, 4, 8 or 16 frames.
bool InertialChip::is_awake(std::uint8_t cycles, unsigned shift) const {
    if (settings_.id != bmi::bmi282 || !(registers_[bmi::power] & cycles)) return true;
    // A setting of 2 gives 2u << 2 = 8, so frames 0, 8 and 16 carry the sensor. Those between are
    // still made, without its flag.
    return frames_ % (2u << (registers_[bmi::averaging] >> shift & 3)) == 0;
}

InertialChip::Frame InertialChip::measure(double time) {
    const std::uint8_t power = registers_[bmi::power];
    Frame frame{};
    frame.header = valid_header;
    frame.flags = static_cast<std::uint8_t>(Frame::has_temperature | (power & bmi::rate)
                                                                         << Frame::rate_shift);
    // Zero stands for 25 degrees and a degree is 512 counts, so 27 degrees gives 1024, and the
    // value saturates from 89 degrees up.
    frame.temperature = arch::saturate<std::int16_t>((world_.temperature.at(time) - 25) * 512);
    if (is_awake(bmi::accel_cycles, 4)) {
        frame.flags |= Frame::has_accel;
        quantise(frame.accel,
                 (world_.acceleration(time) + accel_bias + noise_.vector(settings_.accel_noise)) *
                     counts_per_g());
    }
    if ((power & bmi::both_sensors) && is_awake(bmi::gyro_cycles, 0)) {
        const double counts_per_degree = 16.4 * (1 << (registers_[bmi::gyro_range] & bmi::range));
        frame.flags |= Frame::has_gyro;
        quantise(frame.gyro, (world_.rotation_rate(time - gyro_delay) + gyro_bias +
                              noise_.vector(settings_.gyro_noise)) *
                                 counts_per_degree);
    }
    return frame;
}

void InertialChip::ring() {
    if (frozen_) return;
    // Makes up each overdue frame at its own time. While period() is 0, next_frame_ is never, or
    // the loop would turn without advancing. Time and frames_ move on even when the FIFO is off.
    for (; next_frame_ <= clock_.now(); next_frame_ += 24 * period(), ++frames_) {
        if (!(registers_[bmi::fifo_control] & bmi::fifo_enable)) continue;
        if (fifo_.size() == fifo_frames) fifo_.pop_front();
        fifo_.push_back(measure(seconds_of(next_frame_)));
    }
    clock_.set_alarm(*this, next_frame_);
    report();
}

} // namespace chip::hub
