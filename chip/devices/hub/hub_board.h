/*
 * Gathers the simulated devices of the hub into one object that owns them. Settings decide which
 * sensors exist, and the constructor builds and connects them. The members are public, so that a
 * caller can reach into a device directly.
 */
#pragma once
// All the hardware that the always-on firmware drives, attached in one line.

#include "chip/devices/core/register_memory.h"
#include "chip/devices/hub/audio_dsp.h"
#include "chip/devices/hub/barometer.h"
#include "chip/devices/hub/charger.h"
#include "chip/devices/hub/inertial_chip.h"
#include "chip/devices/hub/light_sensor.h"
#include "chip/devices/hub/magnetometers.h"
#include "chip/devices/hub/modem.h"
#include "chip/devices/hub/pdm_controller.h"
#include "chip/devices/hub/pins.h"
#include "chip/devices/hub/power.h"
#include "chip/devices/hub/proximity_front_end.h"
#include "chip/devices/hub/script_controller.h"
#include "chip/devices/hub/touch_controller.h"

namespace chip::hub {

// Members are built in the order of their declaration and destroyed in reverse. Devices refer to
// one another, so a member has to stay below those that its constructor is given, as audio_clocks
// stays below power and pins.
class Board {
  public:
    /// Which chips are fitted.
    struct Settings {
        std::optional<InertialChip::Settings> inertial = InertialChip::Settings{};
        std::optional<Magnetometer::Settings> compass_602 = Magnetometer::Settings{};
        // Empty, so this compass is absent unless a caller asks for it.
        std::optional<Magnetometer::Settings> compass_601{};
        std::optional<Barometer::Settings> barometer = Barometer::Settings{};
        std::optional<ProximityFrontEnd::Settings> proximity = ProximityFrontEnd::Settings{};
        PdmController::Detail microphones = PdmController::usual_detail;
    };
    Board(Coprocessor& coprocessor, const Surroundings& world) : Board(coprocessor, world, {}) {}
    Board(Coprocessor& coprocessor, const Surroundings& world, const Settings& settings);

    // Valid only once the constructor has filled scripts.
    ScriptController& spi() { return scripts[zeph::board::spi_block]; }

    Wrapper wrapper;
    PowerManager power;
    ForceWake force_wake;
    RegisterMemory pin_multiplexer{"pin multiplexer", zeph::board::window_size};
    // Deques, because lines, callbacks and buses refer to single elements, which must not move as
    // more are added.
    std::deque<Pins> pins;
    std::deque<ScriptController> scripts; ///< the two I2C buses, then SPI
    SmbusRegisters companion{1};
    // Stays empty when its settings are, so test it before use; the same goes for the chips down
    // to proximity.
    std::optional<InertialChip> inertial;
    std::optional<FifoMagnetometer> compass_602;
    std::optional<PolledMagnetometer> compass_601;
    std::optional<Barometer> barometer;
    std::optional<ProximityFrontEnd> proximity;
    std::deque<LightSensor> light_sensors;
    std::optional<TouchController> touch; ///< always there, like the next
    std::optional<Charger> charger;

    Shim shim, dsp_shim;
    PowerManager audio_power;
    AudioClocks audio_clocks;
    PdmController pdm;
    AudioDsp dsp;

    // Replaced in fit_modem() by a port that has its interrupt.
    Uart modem_port;
    std::optional<Modem> modem;

  private:
    void fit_modem(Coprocessor& coprocessor);
    void fit_screen_and_charger(Coprocessor& coprocessor, const Surroundings& world,
                                const Settings& settings);
};

} // namespace chip::hub
