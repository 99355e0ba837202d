#include "chip/devices/hub/hub_board.h"

namespace chip::hub {

namespace board = zeph::board;

Board::Board(Coprocessor& coprocessor, const Surroundings& world, const Settings& settings)
    : wrapper(coprocessor, {.wrapper = board::wrapper, .core = board::core}), power(coprocessor),
      force_wake(coprocessor) {
    coprocessor.attach(board::pin_multiplexer, board::window_size, pin_multiplexer);
    for (const board::GpioBlock& block : board::gpio)
        pins.emplace_back(coprocessor, wrapper, block);
    for (const board::ScriptBlock& block : board::script_blocks) {
        const auto line = [&](std::uint32_t n) -> Line& {
            return wrapper.interrupt(block.first_interrupt + n);
        };
        ScriptController& controller = scripts.emplace_back(
            coprocessor, block, ScriptController::Lines{line(0), line(1), line(2)});
        power.connect(block.power_key, [&controller](bool on) { controller.set_power(on); });
    }

    pins[0].connect_function(board::inertial_pin, spi().trigger(board::inertial_channels.script));
    if (!settings.inertial) return;
    inertial.emplace(coprocessor, world, pins[0].input(board::inertial_pin), *settings.inertial);
    spi().connect(board::inertial_channels.immediate, &*inertial);
    spi().connect(board::inertial_channels.script, &*inertial);
}

} // namespace chip::hub
