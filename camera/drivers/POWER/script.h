#pragma once
// Power sequences are scripts, which CPowerSupply::sendScript() plays.

#include <cstdint>

struct sConfigScript {
    enum Command : std::uint8_t {
        WRITE = 0,
        WRITE_TOO = 1, ///< the same
        DELAY = 17,
        RESET_LINE = 18,
        CLOCK_LINE = 19,
        GPIO = 20,
        END = 255,
    };

    std::uint16_t argument; ///< a register of the chip, a camera's line, or a board GPIO
    std::uint8_t value;
    Command command;
};
static_assert(sizeof(sConfigScript) == 4);

/// The words that scripts are written in.
namespace power_script {

constexpr sConfigScript put(std::uint16_t reg, std::uint8_t value) {
    return {reg, value, sConfigScript::WRITE};
}
constexpr sConfigScript delay(std::uint8_t ms) { return {0, ms, sConfigScript::DELAY}; }
constexpr sConfigScript start_clock(std::uint16_t line) {
    return {line, 0, sConfigScript::CLOCK_LINE};
}
constexpr sConfigScript stop_clock(std::uint16_t line) {
    return {line, 1, sConfigScript::CLOCK_LINE};
}
constexpr sConfigScript hold_reset(std::uint16_t line) {
    return {line, 0, sConfigScript::RESET_LINE};
}
/// The word depends on the kind of pin that the board uses.
constexpr sConfigScript release_reset(std::uint16_t line, std::uint8_t word) {
    return {line, word, sConfigScript::RESET_LINE};
}

} // namespace power_script
