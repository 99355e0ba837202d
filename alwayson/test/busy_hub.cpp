/*
 * Switches the hub's clients on and off for tests that keep many of them busy at once. The set-up
 * gives the firmware what it needs before any use, the ending withdraws every wish in a fixed
 * sequence, and a further step notes what the board still keeps powered. An ending works from any
 * state, since most of its commands merely set a value.
 */
#include "alwayson/test/busy_hub.h"

#include "alwayson/audio/test/data.h"

using namespace chip::hub;
namespace property = zeph::property;
namespace motion = zeph::motion;

Board::Settings BusyHub::exact() {
    return {.inertial = InertialChip::Settings{.accel_noise = 0, .gyro_noise = 0},
            .microphones = PdmController::Detail::samples};
}

bool BusyHub::begin() {
    // The chain stops at the first step that fails, so a false result may leave the later ones
    // undone.
    return start() && hub.set("als", zeph::light::property::calibration, light_calibration()) &&
           sound.configure_microphones() && sound.load_keyword(audio_data::keyword_blob()) &&
           camera.open(zeph::link::tarsa);
}

void BusyHub::open_client(bool wanted) {
    // Acts on a change only, so closing a client that isn't open does nothing.
    if (std::exchange(is_open, wanted) != wanted) wanted ? client.open(34) : client.close();
}

void BusyHub::end_all() {
    // Test mode and lock go first, and the interval and latency follow.
    for (const char* const sensor : sensors) {
        hub.set(sensor, property::test_mode, 0);
        hub.set(sensor, property::locked, 0);
        hub.set(sensor, property::interval, 0);
        hub.set(sensor, property::latency, 0);
    }
    hub.set("accel", property::clamp_to_filter, 1); // else the chip may rest at a lower rate
    for (const char* const service : reporters)
        hub.set(service, property::interval, 0);
    for (std::uint32_t trigger = 0; trigger < motion::trigger_count; ++trigger)
        tell_motion(motion::SetAlarm{.clear = 1, .trigger = trigger});
    // A command with default fields takes back a simulated state.
    tell_motion(motion::SimulateMotionState{});
    batch(0);
    set_proximity(zeph::proximity::Mode::off);
    // Not all ends switched off: the links of projector and touch are left enabled, the modem's
    // disabled.
    restart_projector_link();
    enable_modem_link(0);
    enable_touch_link(1);
    follow_walks(0);
    listen(false);
    flip(microphones_run, 0);
    flip(microphones_warm, 0);
    run(audio::node::low_power_chain, 0);
    run(audio::node::high_performance_chain, 0);
    open_client(false);
}

void BusyHub::see_rest(chip::Sight& sight) const {
    sight.note("resting motion sensors", std::to_string(board.inertial->period()));
    sight.note("resting barometer", std::to_string(board.barometer->is_measuring()));
    sight.note("resting light sensor", std::to_string(board.light_sensors[0].is_measuring()));
    sight.note("resting proximity", std::to_string(board.proximity->is_powered()));
    sight.note("resting microphones", std::to_string(board.audio_clocks.microphone_hertz()));
}
