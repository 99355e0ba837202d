#pragma once
// An actuator's chip as data.

#include <cstdint>
#include <initializer_list>
#include <span>

namespace focus {

inline constexpr int no_register = -1;

/// A value for the chip, high byte first.
struct Write {
    enum class How : std::uint8_t {
        triggered, ///< queued and sent off
        queued,    ///< it goes with the next triggered one
        awaited    ///< its result is the caller's business
    };

    int reg = no_register;
    std::uint32_t value = 0;
    std::uint8_t bytes = 2;
    How how = How::triggered;
    std::uint8_t pause = 0; ///< ticks afterwards

    constexpr Write queued() const { return {reg, value, bytes, How::queued, pause}; }
    constexpr Write awaited() const { return {reg, value, bytes, How::awaited, pause}; }
    constexpr Write then_wait(std::uint8_t ticks) const { return {reg, value, bytes, how, ticks}; }
};
using Script = std::span<const Write>;

constexpr Write byte(int reg, std::uint32_t value) { return {reg, value, 1}; }
constexpr Write word(int reg, std::uint32_t value) { return {reg, value, 2}; }
constexpr Write word(std::uint32_t value) { return {no_register, value, 2}; }

/// What a probe reads. Without an `identity`, any answer will do.
struct Question {
    int reg = no_register;
    std::uint8_t bytes = 2;
    std::uint16_t identity = 0;
};

/// What a module's maker has measured. All 0: nothing.
struct Calibration {
    float sensitivity = 0;                   ///< µm for a mA
    float dacCurrentStep = 0;                ///< mA for a code
    float infinityChart = 0, macroChart = 0; ///< mm away
};

/// In steps of one position, over the whole travel. All 0: the usual landing of a focus device.
struct Landing {
    std::uint32_t stepDelay = 0; ///< µs
    std::uint16_t maxStep = 0;
};

inline constexpr std::uint16_t any_chip = 0xFFFF; ///< as a module's focus identifier

struct Chip {
    const char* driver;
    std::uint32_t id;
    std::uint8_t address;
    /// The modules' focus identifiers for which the bus is asked. Empty: all.
    std::initializer_list<std::uint16_t> gate = {};
    Question question = {};
    std::uint16_t min = 96, max = 496;   ///< codes
    std::uint16_t rampStep = 3;          ///< codes
    std::uint32_t settlingTime = 25'000; ///< µs
    /// How long parking and waking take, in ns: so much for each step of the ramp, and besides.
    std::uint32_t rampStepTime = 0, rampTime = 0;
    Landing landing = {};
    bool knowsOptics = false;
    bool dacLimiting = false;
    Calibration calibration = {};
};

} // namespace focus
