#pragma once
// The firmware with all who want something of it: the host's clients, the camera, and one that
// finds the accelerometer's samples in memory of its own.

#include "alwayson/motion/wire.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/audio_host.h"
#include "chip/host/hub/camera_peer.h"
#include "chip/host/hub/hid_host.h"
#include "chip/host/hub/ping_pong.h"
#include "chip/native/histories.h"

inline constexpr const char* sensors[] = {"accel", "gyro", "compass", "pressure"};
inline constexpr const char* reporters[] = {"als", "devmotion6", "devmotion", "devmotion10",
                                            "orientation"};

struct BusyHub : HubRig {
    static constexpr std::uint32_t microphones_warm = audio::AudioNodeProperties::kPreWarmed,
                                   microphones_run = audio::AudioNodeProperties::kIORunning;

    /// Its sensors are exact: noise would depend on how much they have measured.
    static chip::hub::Board::Settings exact();
    explicit BusyHub(const chip::hub::Board::Settings& fitted = exact()) : HubRig(fitted) {
        boot.without_motion = 0;
    }
    /// Starts it, and tells it all that it needs to know.
    bool begin();

    void pass_until(double time) {
        if (time > now()) hub.pass(static_cast<std::uint64_t>((time - now()) * 1e6));
    }

    chip::hub::Response set_proximity(zeph::proximity::Mode mode) {
        return set_report(hub, "prox", zeph::proximity::feature::mode, mode);
    }
    void restart_projector_link() {
        hub.set("galdrincontrol", zeph::link::enabled, zeph::link::tarsa, 1u);
    }
    void enable_modem_link(std::uint32_t on) {
        hub.set("baseband", zeph::modem::disabled, std::uint32_t{on == 0});
    }
    void enable_touch_link(std::uint8_t on) { hub.set("ttw", zeph::touch::link_enable, on); }
    void tell_motion(const auto& command) {
        hub.command("vqa", zeph::motion::service_command, chip::hub::pack(command));
    }
    /// Activities and steps.
    void follow_walks(std::uint8_t on) {
        tell_motion(zeph::motion::Configure{.enableActivity = on, .enableStepCounting = on});
    }
    void batch(std::int32_t hertz) {
        tell_motion(zeph::motion::BatchRates{.accel = hertz, .gyro = hertz, .pressure = hertz});
    }
    void listen(bool on) {
        hub.command(chip::hub::AudioHost::voice_service,
                    on ? voice::command::start : voice::command::reset);
    }
    /// The microphones' own switches, beside their chain.
    void flip(std::uint32_t id, std::uint32_t on) { sound.set(audio::node::input, id, on); }
    void run(audio::Code chain, std::uint32_t on) {
        sound.request(chain,
                      on ? audio::AudioNodeStates::kRunning : audio::AudioNodeStates::kReady);
    }
    void open_client(bool wanted);

    /// What a host does when nobody wants anything any more.
    void end_all();
    /// What has power though nobody wants it.
    void see_rest(chip::Sight& sight) const;

    chip::hub::AudioHost sound{hub};
    chip::hub::CameraPeer camera{machine, board.wrapper, hub};
    chip::hub::PingPongClient client{machine, hub, "accel", 7};
    bool is_open = false;
};
