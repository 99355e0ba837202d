/*
 * Builds the simulated hub and wires its chips to buses, pins and interrupts. The constructor
 * first makes the shared blocks, then the pins and script controllers, and only then the chips,
 * which need lines and buses from both. Two helpers add the modem and the devices on the I2C
 * buses. Much of the wiring is by reference, so the order of these steps matters.
 */
#include "chip/devices/hub/hub_board.h"

namespace chip::hub {

namespace board = zeph::board;

// The coprocessor and the surroundings must outlive the board, since chips such as the barometer
// keep references to them. The pins are still empty when audio_clocks is given them; the body
// fills them.
Board::Board(Coprocessor& coprocessor, const Surroundings& world, const Settings& settings)
    : wrapper(coprocessor, {.wrapper = board::wrapper, .core = board::core}),
      power(coprocessor, board::power_manager, board::power_table), force_wake(coprocessor),
      shim(coprocessor, wrapper, board::shim), dsp_shim(coprocessor, wrapper, board::dsp_shim),
      audio_power(coprocessor, board::audio_power_manager, board::audio_power_table),
      audio_clocks(coprocessor, power, pins),
      pdm(coprocessor, world.sound, audio_clocks, power, shim.add(board::microphone_channel),
          settings.microphones),
      dsp(coprocessor, world.sound, audio_clocks, audio_power,
          wrapper.interrupt(audio_registers::misc::fifo_interrupt_line)) {
    coprocessor.attach(board::pin_multiplexer, board::window_size, pin_multiplexer);
    for (const board::GpioBlock& block : board::gpio)
        pins.emplace_back(coprocessor, wrapper, block);
    for (const board::ScriptBlock& block : board::script_blocks) {
        // Each block has three consecutive interrupts, starting at its first.
        const auto line = [&](std::uint32_t n) -> Line& {
            return wrapper.interrupt(block.first_interrupt + n);
        };
        ScriptController& controller = scripts.emplace_back(
            coprocessor, block, ScriptController::Lines{line(0), line(1), line(2)});
        // The callback holds a reference to the controller, which stays valid because a deque
        // doesn't move its elements when it grows at the end.
        power.connect(block.power_key, [&controller](bool on) { controller.set_power(on); });
    }

    // The identity is split with its low byte first: 0x1234 would be stored as 34 12.
    companion[0] = board::companion_identity & 0xff;
    companion[1] = board::companion_identity >> 8;
    scripts[0].i2c().connect(board::companion_address, &companion);

    // Gives a chip its interrupt line, and lets the same pin trigger the script channel of the SPI
    // block.
    const auto trigger = [this](std::uint16_t pin, board::Channels channels) -> Line& {
        pins[0].connect_function(pin, spi().trigger(channels.script));
        return pins[0].input(pin);
    };
    // A chip without settings is left out, but its trigger() argument has been evaluated by then,
    // so the pin is routed all the same. A fitted chip answers on two channels, one immediate and
    // one for scripts.
    const auto fit = [&](auto& chip, const auto& wanted, board::Channels channels, auto&... pin) {
        if (!wanted) return;
        chip.emplace(coprocessor, world, pin..., *wanted);
        spi().connect(channels.immediate, &*chip);
        spi().connect(channels.script, &*chip);
    };
    fit(inertial, settings.inertial, board::inertial_channels,
        trigger(board::inertial_pin, board::inertial_channels));
    fit(compass_602, settings.compass_602, board::compass_602_channels,
        trigger(board::compass_pin, board::compass_602_channels));
    // This one is given no pin.
    fit(compass_601, settings.compass_601, board::compass_601_channels);
    fit(barometer, settings.barometer, board::barometer_channels,
        trigger(board::barometer_pin, board::barometer_channels));
    // The barometer answers on a third channel as well, if it is fitted.
    if (barometer) spi().connect(board::barometer_trigger_channel, &*barometer);
    fit_modem(coprocessor);
    fit_screen_and_charger(coprocessor, world, settings);
}

void Board::fit_modem(Coprocessor& coprocessor) {
    const board::SerialPort& port = board::modem_port;
    // The port is replaced as a whole to give it its interrupt, so this has to precede attaching
    // and connecting it.
    modem_port = Uart({.any = &wrapper.interrupt(port.interrupt)});
    coprocessor.attach(port.address, board::window_size, modem_port);
    Shim::Channel &out = shim.add(port.transmit_channel), &in = shim.add(port.receive_channel);
    // Bytes to send are taken from the out channel and received ones are pushed into the in
    // channel. The callbacks keep references to both, so the channels must stay in place.
    modem_port.connect({.take = [&out] { return out.take(); },
                        .push =
                            [&in](std::uint8_t byte) {
                                return in.push({&byte, 1});
                            },
                        .end_burst = [&in] { in.end_burst(); }});
    // New data in the channel is what sets the transmitter going.
    out.written = [this] { modem_port.start_transmitting(); };
    modem.emplace(coprocessor, modem_port, pins[0].input(port.receive_pin));
}

void Board::fit_screen_and_charger(Coprocessor& coprocessor, const Surroundings& world,
                                   const Settings& settings) {
    // Unlike the constructor's helper, this one triggers scripts on the first I2C block.
    const auto trigger = [this](std::uint16_t pin, board::Channels channels) -> Line& {
        pins[0].connect_function(pin, scripts[0].trigger(channels.script));
        return pins[0].input(pin);
    };
    if (settings.proximity) {
        proximity.emplace(coprocessor, world,
                          trigger(board::proximity_pin, board::proximity_channels),
                          *settings.proximity);
        // The pin works both ways: it carries the chip's interrupt and also drives its pulse
        // input.
        pins[0].connect_output(board::proximity_pin, proximity->pulse_input());
        scripts[0].i2c().connect(vl62l0::address_byte >> 1, &*proximity);
    }
    for (const board::LightSensor& place : board::light_sensors) {
        const std::uint32_t identifier = 0x7200'0000u + place.address_byte;
        light_sensors.emplace_back(coprocessor, world, trigger(place.pin, place.channels),
                                   identifier);
        // Address bytes hold the address above the read bit, so 0x52 means 0x29. The bus is given
        // a pointer to the sensor, which later additions to the deque leave valid.
        scripts[0].i2c().connect(place.address_byte >> 1, &light_sensors.back());
    }
    coprocessor.attach(board::touch_uart, Uart::size,
                       touch.emplace(coprocessor, wrapper.interrupt(board::touch_interrupt)));
    // The charger sits alone on the second I2C bus here, and its interrupt goes to the second pin
    // block.
    scripts[1].i2c().connect(board::charger_address_byte >> 1,
                             &charger.emplace(pins[1].input(board::charger_pin)));
}

} // namespace chip::hub
