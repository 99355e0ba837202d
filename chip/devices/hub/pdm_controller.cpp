/*
 * Simulates a microphone controller that computes its audio on demand. catch_up() makes the frames
 * that have come due, and runs when a decimator's status is read, when the shim's channel asks, on
 * an alarm, and before new settings or power take effect. update() turns registers and clocks into
 * the cached values that pace and shape the frames. Each frame holds one sample for each active
 * decimator and goes to the channel.
 */
#include "chip/devices/hub/pdm_controller.h"

#include "chip/surroundings/surroundings.h"

#include <algorithm>
#include <bit>

namespace chip::hub {

namespace pdmc = audio_registers::pdmc;

PdmController::PdmController(Coprocessor& coprocessor, const Sound& sound, AudioClocks& clocks,
                             PowerManager& power, Shim::Channel& channel, Detail detail)
    : clock_(coprocessor), sound_(sound), clocks_(clocks), channel_(channel), detail_(detail) {
    using namespace audio_registers;
    coprocessor.attach(pdm_controller.base, pdm_controller.size, registers_);
    registers_.written = [this](std::uint64_t) { update(); };
    registers_.reader = [this](std::uint64_t offset) -> std::uint32_t {
        constexpr std::uint32_t fifo_entries = 64;
        if (offset == pdmc::capabilities) return fifo_entries << pdmc::fifo_size_shift;
        if (offset == pdmc::status) return is_running() ? pdmc::running : 0;
        return offset == pdmc::reset ? 0 : registers_[offset];
    };
    for (std::uint32_t number = 0; Decimator & each : decimators_) {
        const audio_registers::Window window = decimator_window(number++);
        coprocessor.attach(window.base, window.size, each.registers);
        each.registers.written = [this, &each](std::uint64_t offset) {
            if (offset != decimator::reset || each.registers[offset] != 0) return;
            // Frames up to now have to be made before start() touches the decimator.
            catch_up();
            each.start();
            update();
        };
        each.registers.reader = [this, &each](std::uint64_t offset) {
            return offset == decimator::status ? (catch_up(), each.status) : each.registers[offset];
        };
    }
    clocks.changed = [this] { update(); };
    channel.catch_up = [this] { catch_up(); };
    power.connect(ZEPH_PMGR_DEVICE_PDMC_LPD, [this](bool on) { set_power(on); });
}

/// Registers don't last without power, and take no writes meanwhile.
void PdmController::set_power(bool on) {
    if (on == has_power_) return;
    catch_up();
    has_power_ = on;
    registers_.clear();
    for (Decimator& each : decimators_) {
        each.registers.clear();
        each.start();
    }
    update();
}

void PdmController::update() {
    // The cached values still describe the time up to now, so they are used before they are
    // replaced.
    catch_up();
    const bool was_running = is_running();
    active_ = registers_[pdmc::control] >> pdmc::decimators_shift & 0xf;
    // Packing 0 gives 4 bytes a sample, 2 gives 2 and 3 gives 1.
    sample_size_ = 4 - (registers_[pdmc::packing] >> pdmc::packing_shift & 3);
    // The lowest active decimator sets the pace: for active_ = 0b0110 it is number 1. One with a
    // different ratio yields zeros in make_frame().
    ratio_ = active_ ? decimators_[std::countr_zero(active_)].ratio() : 0;
    const double hertz = clocks_.microphone_hertz();
    const bool runs = has_power_ && (registers_[pdmc::control] & pdmc::command) == pdmc::run &&
                      clocks_.feeds_controller() && hertz != 0 && ratio_ != 0;
    bit_time_ = runs ? 1 / hertz : 0;
    clock_started_ = clocks_.microphones_started();
    if (runs == was_running) return;
    // Only a start or a stop gets here, so changes on the run keep the rhythm. The first frame
    // comes after a whole period: a ratio of 64 at 1.024 MHz makes 62.5 microseconds.
    next_frame_ = seconds_of(clock_.now()) + ratio_ * bit_time_;
    ring();
}

/// Often enough for the shim's threshold.
void PdmController::ring() {
    catch_up();
    clock_.set_alarm(*this, is_running() ? clock_.now() + 24 * 10'000 : Clock::never);
}

void PdmController::catch_up() {
    if (!is_running()) return;
    for (const double now = seconds_of(clock_.now()); next_frame_ <= now;) {
        make_frame();
        next_frame_ += ratio_ * bit_time_;
    }
}

double PdmController::air(double time, unsigned microphone) const {
    // Falls from 1 to 0 over thump_time and is squared below, so the offset is 0.4 at the start,
    // 0.1 after 10 ms and 0 from 20 ms on.
    const double unsettled = std::clamp(1 - (time - clock_started_) / thump_time, 0.0, 1.0);
    return sound_.at(time, microphone) + 0.4 * unsettled * unsettled;
}

void PdmController::make_frame() {
    std::uint8_t frame[4 * audio_registers::decimators];
    std::size_t size = 0;
    for (unsigned number = 0; number < decimators_.size(); ++number) {
        if (!(active_ >> number & 1)) continue;
        Decimator& decimator = decimators_[number];
        const Decimator::Air heard = [this, number](double time) { return air(time, number); };
        const double value = decimator.ratio() != ratio_ ? 0
                             : detail_ == Detail::bits
                                 ? decimator.next(heard, next_frame_, bit_time_)
                                 : decimator.next_roughly(heard, next_frame_, bit_time_);
        const double full_scale = 1ull << (8 * sample_size_ - 1);
        // With 2 bytes, full scale is 32768: a value of 0.5 becomes 16384, and 1.0 is held to
        // 32767, as 32768 would read as negative.
        const auto sample = std::llrint(std::min(value * full_scale, full_scale - 1));
        for (std::uint32_t byte = 0; byte < sample_size_; ++byte)
            frame[size++] = static_cast<std::uint8_t>(sample >> 8 * byte);
    }
    if (channel_.push({frame, size})) return listener({frame, size});
    // A frame that finds no room is lost whole, and each active decimator records it.
    for (unsigned number = 0; number < decimators_.size(); ++number)
        if (active_ >> number & 1)
            decimators_[number].status |= audio_registers::decimator::overflow(2);
}

} // namespace chip::hub
