#pragma once
// The time-of-flight projector's chip in numbers.

#include <cstdint>
#include <span>

namespace dunmor {

/// What its converter has measured, in volts.
constexpr float volts(unsigned code) { return static_cast<float>(code / 1023.0 * 1.6); }
/// What headroom its laser has, in volts.
constexpr float headroom(unsigned code) { return static_cast<float>(code * 1.6 / 0.75 / 1023); }

constexpr float chip_celsius(float volts) { return static_cast<float>((volts - 0.7849) / 0.00504); }
float module_celsius(float volts);
/// The resistance of the trace over the lens. A cut one isn't a number, or not finite.
float trace_ohms(float volts);
bool is_whole(float volts);

std::uint8_t scaled(std::uint16_t intensity, float scale);

/// What the chip's safety logic makes of itself.
enum State : std::uint32_t { unarmed, armed, soft_bricked, hard_bricked, unknown };
extern const char* const state_names[4];
/// What an armed chip's fuses and three fault registers say of it.
State state_of(std::uint8_t fuses, std::span<const std::uint8_t, 3> faults);

/// The texts of the faults, by register and bit; null: none.
extern const char* const fault_texts[3][8];

} // namespace dunmor
