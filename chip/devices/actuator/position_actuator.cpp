/*
 * Models a chip with 16-bit registers that drives a floating lens and senses its position. Writes
 * to the first bus address go through receive(), which stores them and reacts to the control word
 * and the loop settings; the second address, served by Port, takes sideways codes or triggers a
 * measurement. Changes of registers, module, gravity, temperature or heat end in drive(), which
 * works out currents and loops from the registers and passes them to the lens. measure() goes the
 * other way and packs sensor readings into a block of bytes.
 */
#include "chip/devices/actuator/position_actuator.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace chip {

namespace {

// Word addresses; byte offsets are twice these, so held_height starts at byte 0x12.
enum : std::uint8_t {
    identity,
    revision,
    control,
    held_height = 0x09,
    first_loop_word = 0x1C,
    status = 0xFF
};
constexpr std::uint16_t too_hot = 0x0040;

constexpr int trim_middle = 0x80;

/// A coil's code lies in the low eleven bits.
constexpr int code_of(unsigned word) { return static_cast<int>(word << 21) >> 21; }
// With a zero of 0 the code is signed and 0x7FF means -1; with a zero of 1024 it means 1023.
constexpr int code_of(unsigned word, int zero) {
    return zero == 0 ? code_of(word) : static_cast<int>(word & 0x7FF) - zero;
}

/// The numbers of a measurement have twelve bits, and follow each other.
void put(std::span<std::uint8_t> block, unsigned place, int value) {
    // Two numbers share three bytes: 0x123 at place 0 and 0x456 at place 1 become 12 34 56. The
    // neighbour's half of the shared byte is kept, and a number without room is left out.
    const unsigned bits = static_cast<unsigned>(value) & 0xFFF, at = place * 3 / 2;
    if (at + 1 >= block.size()) return;
    if (place % 2 == 0) {
        block[at] = static_cast<std::uint8_t>(bits >> 4);
        block[at + 1] = static_cast<std::uint8_t>(bits << 4 | (block[at + 1] & 0x0F));
    } else {
        block[at] = static_cast<std::uint8_t>((block[at] & 0xF0) | bits >> 8);
        block[at + 1] = static_cast<std::uint8_t>(bits);
    }
}

} // namespace

PositionActuator::PositionActuator(Clock& clock, const PositionChip& chip, const LensModule& module,
                                   unsigned part)
    : PoweredChip(1), chip_(chip), part_(part), lens_(clock, module) {}

void PositionActuator::connect(SmbusWire& wire) {
    wire.connect(chip_.addresses[part_], this);
    wire.connect(chip_.addresses[part_] + 1, &port_);
}

void PositionActuator::disconnect(SmbusWire& wire) {
    wire.connect(chip_.addresses[part_], nullptr);
    wire.connect(chip_.addresses[part_] + 1, nullptr);
}

void PositionActuator::set_module(const LensModule& module) {
    // The module goes first, as read_loops() asks it for the kind of focus sensor.
    lens_.set_module(module);
    read_loops();
    drive();
}

void PositionActuator::set_gravity(const Vector3& gravity) {
    lens_.set_gravity(gravity);
    drive();
}

void PositionActuator::set_temperature(double celsius) {
    temperature_ = celsius;
    drive();
}

void PositionActuator::let_go() {
    lens_.let_go();
    drive();
}

void PositionActuator::overheat() {
    is_off_by_heat_ = true;
    set_number(2 * status, 2, too_hot);
    drive();
}

void PositionActuator::restart() {
    // No current is the chip's zero code, which need not be 0.
    set_number(2 * chip_.focus_code, 2, static_cast<std::uint32_t>(chip_.zero_code));
    held_place_ = {};
    read_loops();
    drive();
}

void PositionActuator::receive(std::span<const std::uint8_t> bytes) {
    if (bytes.empty()) return;
    // The first byte is a word address: 1C 12 34 stores 12 at byte 0x38 and 34 at 0x39.
    next_ = static_cast<std::uint16_t>(2 * bytes[0]);
    if (bytes.size() == 1) return; // a read follows
    for (const std::uint8_t byte : bytes.subspan(1))
        (*this)[next_++] = byte;
    // A write that begins at control ends the shutdown by heat, whatever its value.
    if (bytes[0] == control && std::exchange(is_off_by_heat_, false)) set_number(2 * status, 2, 0);
    if (bytes[0] == control && word(control) == chip_.forget_all) {
        forget();
        restart();
    } else if (bytes[0] >= first_loop_word) {
        read_loops();
    }
    drive();
}

// Builds the loops anew from the registers. Callers go on to drive(), which hands the lens the new
// springs.
void PositionActuator::read_loops() {
    if (chip_.has_loops)
        loops_.emplace([this](std::uint8_t address) { return word(address); },
                       module().focus_sensor.is_difference, chip_.codes_a_milliampere);
}

std::uint8_t PositionActuator::send() {
    const std::uint16_t at = next_++;
    if (at / 2 > revision) return static_cast<std::uint8_t>(number(at));
    const unsigned value = at / 2 == identity ? chip_.identity : chip_.revision;
    return static_cast<std::uint8_t>(at % 2 == 0 ? value >> 8 : value);
}

void PositionActuator::Port::receive(std::span<const std::uint8_t> bytes) {
    next_ = 0;
    // The first byte packs the top three bits of both codes, bits 3 to 5 for the first and 0 to 2
    // for the second: 0A 00 FF gives 256 and 767. Other lengths take a measurement now, to be read
    // from its start.
    if (bytes.size() == 3)
        chip_.take_sideways({code_of(unsigned{bytes[0]} >> 3 << 8 | bytes[1]),
                             code_of(unsigned{bytes[0]} << 8 | bytes[2])});
    else
        chip_.measure(std::span(block_).first(chip_.chip().measurement_bytes));
}

void PositionActuator::take_sideways(const std::array<int, 2>& codes) {
    // With the loop on, the codes are a place to hold; otherwise they are coil codes and go to the
    // registers that drive() reads.
    if (loops_ && loops_->is_sideways_enabled())
        held_place_ = codes;
    else
        for (std::uint16_t i = 0; i < codes.size(); ++i)
            set_number(2 * (chip_.sideways_codes + i), 2, static_cast<std::uint32_t>(codes[i]));
    drive();
}

void PositionActuator::drive() {
    // Left as it is, this means no currents and no loops, which is what the lens gets without
    // power, when switched off or when too hot.
    FloatingLens::Drive drive;
    if (has_power() && (word(control) != 0 || chip_.starts_on) && !is_off_by_heat_) {
        const auto current = [&](int address) {
            return code_of(word(static_cast<std::uint8_t>(address))) / chip_.codes_a_milliampere;
        };
        const std::uint8_t sideways = chip_.sideways_codes;
        drive.currents = {code_of(word(chip_.focus_code), chip_.zero_code) /
                              chip_.codes_a_milliampere,
                          {current(sideways), current(sideways + 1)}};
        if (loops_ && loops_->holds_focus()) drive.focus_loop = &loops_->focus_spring();
        if (loops_ && loops_->holds_sideways()) drive.sideways_loop = &loops_->sideways_spring();
    }
    // balance() gets a function that tells what the sensors would read with the lens at rest under
    // given currents, stops included.
    if (drive.focus_loop || drive.sideways_loop)
        drive.currents = loops_->balance(
            drive.currents, code_of(word(held_height)),
            {static_cast<double>(held_place_[0]), static_cast<double>(held_place_[1])},
            [this](const CoilCurrents& currents) {
                return sensed(lens_.rest(currents), currents);
            });
    lens_.drive(drive);
}

LensReadings PositionActuator::sensed(const Vector3& place, const CoilCurrents& currents) const {
    LensReadings all = readings(module(), place, currents, temperature_);
    const std::uint16_t trims = word(chip_.trims), supplies = word(control);
    // The low byte is for the first sensor and the high byte for the second: 0x90 adds 16 counts,
    // 0x80 none.
    all.halls[0] += (trims & 0xFF) - trim_middle;
    all.halls[1] += (trims >> 8) - trim_middle;
    // After the trims, so that a sensor without its full bias reads exactly 0 and measure() adds
    // no noise to it.
    if ((supplies & chip_.hall_bias) != chip_.hall_bias) all.halls = {};
    if ((supplies & chip_.focus_bias) != chip_.focus_bias) all.focus = {};
    return all;
}

void PositionActuator::measure(std::span<std::uint8_t> block) {
    const CoilCurrents& currents = lens_.currents();
    LensReadings all = is_off_by_heat_ ? LensReadings{} : sensed(lens_.place(), currents);
    for (auto* const sensors : {&all.halls, &all.focus})
        for (double& value : *sensors)
            if (value != 0) value += noise_.value(module().noise);
    if (chip_.sends_halves) {
        for (unsigned cell = 0; cell < 2; ++cell) {
            const auto value = static_cast<std::uint16_t>(
                std::lround(std::clamp(all.focus[cell], -2048.0, 2047.0)));
            block[2 * cell] = static_cast<std::uint8_t>(value >> 8);
            block[2 * cell + 1] = static_cast<std::uint8_t>(value);
        }
        return;
    }
    // Both loops work from the raw readings, as all.halls may be overwritten before height() is
    // called.
    const LensReadings raw = all;
    if (loops_ && loops_->holds_sideways()) all.halls = loops_->halls(raw, currents);
    if (loops_ && loops_->holds_focus()) all.focus[0] = loops_->height(raw, currents);

    const std::array<double, 4> values = {all.halls[0], all.halls[1], all.focus[0], all.focus[1]};
    for (unsigned place = 0; place < (chip_.focus_bias != 0 ? 4 : 2); ++place)
        put(block, place,
            static_cast<int>(std::lround(std::clamp(values[place], -2048.0, 2047.0))));

    // Twelve bits again, in the low half of one byte and the whole of the next; left out if the
    // block ends before them.
    const std::size_t at = chip_.thermometer;
    if (at + 1 >= block.size()) return;
    const auto warmth = static_cast<unsigned>(std::clamp(
        std::round(chip_.counts_at_zero + chip_.counts_a_degree * temperature_), 0.0, 4095.0));
    block[at] = static_cast<std::uint8_t>((block[at] & 0xF0) | warmth >> 8);
    block[at + 1] = static_cast<std::uint8_t>(warmth);
}

} // namespace chip
