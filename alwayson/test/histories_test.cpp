// Clients come and go, properties are set and set back, and after that the same motion, light and
// sound give the same reports. HUB_STORIES and HUB_SEED choose the stories, HUB_STORY tells one
// again, as a failure has printed it: "interval accel 5000, lock accel 1".

#include "alwayson/audio/test/data.h"
#include "alwayson/motion/wire.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/audio_host.h"
#include "chip/host/hub/camera_peer.h"
#include "chip/host/hub/hid_host.h"
#include "chip/host/hub/ping_pong.h"
#include "chip/native/histories.h"
#include "chip/surroundings/activities.h"

#include <sstream>

namespace {

using namespace chip::hub;
namespace property = zeph::property;
namespace motion = zeph::motion;

constexpr const char* sensors[] = {"accel", "gyro", "compass", "pressure"};
constexpr const char* reporters[] = {"als", "devmotion6", "devmotion", "devmotion10",
                                     "orientation"};

constexpr std::uint32_t microphones_warm = audio::AudioNodeProperties::kPreWarmed,
                        microphones_run = audio::AudioNodeProperties::kIORunning;

/// Its sensors are exact: noise would depend on how much they have measured.
struct Device : HubRig {
    Device()
        : HubRig({.inertial = InertialChip::Settings{.accel_noise = 0, .gyro_noise = 0},
                  .microphones = PdmController::Detail::samples}) {
        boot.without_motion = 0;
        start() && hub.set("als", zeph::light::property::calibration, light_calibration()) &&
            sound.configure_microphones() && sound.load_keyword(audio_data::keyword_blob()) &&
            camera.open(zeph::link::tarsa);
    }

    void pass_until(double time) {
        if (time > now()) hub.pass(static_cast<std::uint64_t>((time - now()) * 1e6));
    }
    void set_proximity(zeph::proximity::Mode mode) {
        set_report(hub, "prox", zeph::proximity::feature::mode, mode);
    }
    void restart_projector_link() {
        hub.set("galdrincontrol", zeph::link::enabled, zeph::link::tarsa, 1u);
    }
    void enable_modem_link(std::uint32_t on) {
        hub.set("baseband", zeph::modem::disabled, std::uint32_t{on == 0});
    }
    void enable_touch_link(std::uint8_t on) { hub.set("ttw", zeph::touch::link_enable, on); }
    /// Activities and steps.
    void follow_walks(std::uint8_t on) {
        tell_motion(motion::Configure{.enableActivity = on, .enableStepCounting = on});
    }
    void tell_motion(const auto& command) {
        hub.command("vqa", motion::service_command, pack(command));
    }
    void tell_speed(std::int32_t speed) {
        tell_motion(motion::Gps{
            .source = motion::Gps::current, .speed = speed, .course = 45, .courseUncertainty = 3});
    }
    void batch(std::int32_t hertz) {
        tell_motion(motion::BatchRates{.accel = hertz, .gyro = hertz, .pressure = hertz});
    }
    void listen(bool on) {
        hub.command(AudioHost::voice_service, on ? voice::command::start : voice::command::reset);
    }
    /// The microphones' own switches, beside their chain.
    void flip(std::uint32_t id, std::uint32_t on) { sound.set(audio::node::input, id, on); }
    void run(audio::Code chain, std::uint32_t on) {
        sound.request(chain,
                      on ? audio::AudioNodeStates::kRunning : audio::AudioNodeStates::kReady);
    }

    /// What a host does when nobody wants anything any more.
    void end_all() {
        for (const char* const sensor : sensors) {
            hub.set(sensor, property::test_mode, 0);
            hub.set(sensor, property::locked, 0);
            hub.set(sensor, property::interval, 0);
            hub.set(sensor, property::latency, 0);
        }
        for (const char* const service : reporters)
            hub.set(service, property::interval, 0);
        for (std::uint32_t trigger = 0; trigger < motion::trigger_count; ++trigger)
            tell_motion(motion::SetAlarm{.clear = 1, .trigger = trigger});
        tell_motion(motion::SimulateMotionState{});
        batch(0);
        set_proximity(zeph::proximity::Mode::off);
        restart_projector_link();
        enable_modem_link(0);
        enable_touch_link(1);
        follow_walks(0);
        listen(false);
        flip(microphones_run, 0);
        flip(microphones_warm, 0);
        run(audio::node::low_power_chain, 0);
        run(audio::node::high_performance_chain, 0);
        if (std::exchange(is_open, false)) client.close();
    }

    AudioHost sound{hub};
    CameraPeer camera{machine, board.wrapper, hub};
    PingPongClient client{machine, hub, "accel", 7};
    bool is_open = false;
};

// --- what a host does ---------------------------------------------------------------------------

std::uint32_t number(std::istream& words) {
    std::uint32_t value = 0;
    words >> value;
    return value;
}

struct Act {
    const char* name;
    std::span<const char* const> subjects;
    std::vector<std::uint32_t> numbers; ///< to choose from
    void (*run)(Device& it, const std::string& sensor, std::uint32_t value);
};
const Act acts[] = {
    {"interval",
     sensors,
     {0, 1250, 5000, 20'000, 100'000},
     [](Device& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::interval, value);
     }},
    {"latency",
     sensors,
     {0, 5000, 60'000, 500'000},
     [](Device& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::latency, value);
     }},
    {"lock",
     sensors,
     {0, 1, 1},
     [](Device& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::locked, value);
     }},
    {"off",
     sensors,
     {1},
     [](Device& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::power_off, value);
     }},
    {"mode",
     sensors,
     {0, 1, 2, 3, 4, 5, 6},
     [](Device& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::test_mode, value);
     }},
    {"client",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t wanted) {
         if (it.is_open != (wanted != 0)) wanted ? it.client.open(34) : it.client.close();
         it.is_open = wanted != 0;
     }},
    {"capture",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) {
         it.run(audio::node::low_power_chain, on);
     }},
    {"fast", // microphones
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) {
         it.run(audio::node::high_performance_chain, on);
     }},
    {"warm",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) { it.flip(microphones_warm, on); }},
    {"run",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) { it.flip(microphones_run, on); }},
    {"report",
     reporters,
     {0, 10'000, 150'000, 500'000},
     [](Device& it, const std::string& service, std::uint32_t interval) {
         it.hub.set(service, property::interval, interval);
     }},
    {"alarm",
     {},
     {0, 1, 2, 4, 5, 6, 9, 11, 13},
     [](Device& it, const std::string&, std::uint32_t trigger) {
         it.tell_motion(motion::SetAlarm{.trigger = trigger, .duration = 1'000'000});
     }},
    {"batch",
     {},
     {0, 25, 100},
     [](Device& it, const std::string&, std::uint32_t hertz) {
         it.batch(static_cast<std::int32_t>(hertz));
     }},
    {"simulate",
     {},
     {motion::word::walking, motion::word::driving, motion::word::at_rest},
     [](Device& it, const std::string&, std::uint32_t word) {
         it.tell_motion(motion::SimulateMotionState{.enabled = 1, .value = word});
     }},
    {"drive",
     {},
     {0, 15 << 24},
     [](Device& it, const std::string&, std::uint32_t speed) {
         it.tell_speed(static_cast<std::int32_t>(speed));
     }},
    {"tap",
     {},
     {1},
     [](Device& it, const std::string&, std::uint32_t) { it.board.touch->tap(1, 1); }},
    {"near",
     {},
     {0, 1, 2, 3},
     [](Device& it, const std::string&, std::uint32_t mode) {
         it.set_proximity(zeph::proximity::Mode(mode));
     }},
    {"follow",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) {
         it.follow_walks(static_cast<std::uint8_t>(on));
     }},
    {"listen",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) { it.listen(on != 0); }},
    {"walk",
     {},
     {5, 20},
     [](Device& it, const std::string&, std::uint32_t steps) {
         it.pass_until(chip::go(it.world, it.now(), steps, chip::Gait::walking(2)));
     }},
    {"sleep",
     {},
     {5, 100, 400},
     [](Device& it, const std::string&, std::uint32_t milliseconds) {
         it.hub.sleep() && it.hub.pass(1000 * milliseconds) && it.hub.wake();
     }},
    {"pass",
     {},
     {5, 100, 400},
     [](Device& it, const std::string&, std::uint32_t milliseconds) {
         it.hub.pass(1000 * milliseconds);
     }},
    {"projector", // its link begins anew
     {},
     {1},
     [](Device& it, const std::string&, std::uint32_t) { it.restart_projector_link(); }},
    {"projects", // what happens to a session and its windows
     {},
     {0, 1, 1, 2, 3, 3},
     [](Device& it, const std::string&, std::uint32_t event) {
         using Packet = zeph::proximity::CoexistencePacket;
         it.camera.send(zeph::link::tarsa, ZephPacketKind::report, zeph::link::projector_message,
                        pack(Packet{.time = it.machine.now() / 24,
                                    .event = Packet::Event(event),
                                    .duration = event == Packet::session_on ? 33'333u : 15'000u}));
     }},
    {"ask", // the proximity sensor, for the camera
     {},
     {zeph::link::subscribe_detection, zeph::link::unsubscribe_detection,
      zeph::link::subscribe_proximity, zeph::link::unsubscribe_proximity},
     [](Device& it, const std::string&, std::uint32_t code) {
         it.camera.ask(zeph::link::tarsa, static_cast<std::uint16_t>(code));
     }},
    {"modem",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) { it.enable_modem_link(on); }},
    {"touch",
     {},
     {0, 1},
     [](Device& it, const std::string&, std::uint32_t on) {
         it.enable_touch_link(static_cast<std::uint8_t>(on));
     }},
    {"hang", // a bus, for a while
     {},
     {0, 1, zeph::board::spi_block},
     [](Device& it, const std::string&, std::uint32_t bus) {
         it.board.scripts[bus].stall(true);
         it.hub.pass(80'000);
         it.board.scripts[bus].stall(false);
     }},
    {"turn",
     {},
     {10, 180},
     [](Device& it, const std::string&, std::uint32_t degrees) {
         it.world.turn(it.now(), 0.1, chip::x_axis, degrees);
         it.world.turn(it.now() + 0.15, 0.1, chip::x_axis, -double(degrees));
         it.hub.pass(250'000);
     }},
};

constexpr std::uint32_t properties = 92;

void set_and_set_back(Device& it, const std::string& service, std::uint32_t id,
                      std::uint32_t value) {
    const Response old = it.hub.get(service, id);
    if (!old || old.reply.size() > 64 || !it.hub.set(service, id, value)) return;
    it.hub.pass(20'000);
    it.hub.set(service, id, old.reply);
}

void tell(Device& it, const std::string& step) {
    std::istringstream words(step);
    std::string name, subject;
    words >> name;
    if (name == "property") {
        words >> subject;
        const std::uint32_t id = number(words);
        return set_and_set_back(it, subject, id, number(words));
    }
    if (name == "properties") {
        words >> subject;
        const std::uint32_t value = number(words);
        for (std::uint32_t id = 0; id < properties; ++id)
            set_and_set_back(it, subject, id, value);
        return;
    }
    const auto act = std::ranges::find(acts, name, &Act::name);
    if (act == std::end(acts)) throw std::invalid_argument("no act " + name);
    if (!act->subjects.empty()) words >> subject;
    act->run(it, subject, number(words));
}

chip::Story invent(std::mt19937& random) {
    const auto one_of = [&](const auto& choices) { return choices[random() % std::size(choices)]; };
    chip::Story story;
    for (std::size_t length = 4 + random() % 9; story.size() < length;) {
        std::ostringstream step;
        if (random() % 3 == 0) {
            constexpr const char* services[] = {"accel", "gyro",      "compass", "pressure",
                                                "als",   "devmotion", "gesture", "orientation"};
            constexpr std::uint32_t values[] = {0, 1, 2, 3, 8, 100, 20'000};
            step << "properties " << one_of(services) << " " << one_of(values);
        } else {
            const Act& act = acts[random() % std::size(acts)];
            step << act.name << " ";
            if (!act.subjects.empty()) step << one_of(act.subjects) << " ";
            step << one_of(act.numbers);
        }
        story.push_back(step.str());
    }
    return story;
}

// --- what it sees -------------------------------------------------------------------------------

void measure_axes(chip::Sight& sight, const std::string& name, const auto& vector,
                  double tolerance) {
    sight.measure(name + " x", vector.x, tolerance);
    sight.measure(name + " y", vector.y, tolerance);
    sight.measure(name + " z", vector.z, tolerance);
}

/// A service's last report, when the device is at rest again.
void see_report(const HubRig::Heard& report, chip::Sight& sight) {
    const std::string& name = report.service;
    const std::span<const std::byte> payload = report.payload;
    if (name == "accel") measure_axes(sight, name, report.axes(), 0.01 * 65536);
    if (name == "gyro") measure_axes(sight, name, report.axes(), 0.1 * 65536);
    if (name == "compass") measure_axes(sight, name, report.axes(), 0.2 * 65536);
    if (name == "pressure")
        sight.measure(name, unpack<zeph::PressureSample>(payload).pressure, 2 * 65.536);
    if (name == "als") sight.measure(name, unpack<zeph::light::Report>(payload).lux, 20);
    if (name == "prox") sight.note(name, std::to_string(payload.size()) + " bytes");
    if (name == "devmotion") {
        const auto sample = unpack<motion::DeviceMotionSample>(payload);
        const auto& [x, y, z, w] = sample.attitude;
        const motion::Vector up{2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)};
        measure_axes(sight, "up", up, 0.03);
        measure_axes(sight, "own acceleration", sample.userAcceleration, 0.02);
    }
    if (const auto block = AudioBlock::from(report.header, report.payload, report.was_stored);
        name == AudioHost::audio_service && block && !block->samples.empty())
        sight.measure("loudest sample", std::ranges::max(block->samples), 60); // of 3,000 or so
}

/// Calibrations are meant to last.
bool is_learned(const HubRig::Heard& report) {
    constexpr motion::Kind kinds[] = {motion::Kind::compass, motion::Kind::bias};
    return report.service == "vqa" &&
           std::ranges::count(kinds, unpack<motion::Kind>(report.payload)) != 0;
}

void see_reports(Device& it, chip::Sight& sight) {
    std::map<std::string, std::vector<const HubRig::Heard*>> kinds;
    for (const HubRig::Heard& each : it.heard) {
        if (is_learned(each)) continue;
        std::string kind = each.service + " " + std::to_string(each.header.type);
        if (each.service == "vqa") kind += " " + std::to_string(unpack<std::uint8_t>(each.payload));
        kinds[kind].push_back(&each);
    }
    for (const auto& [kind, reports] : kinds) {
        const double count = static_cast<double>(reports.size());
        sight.measure("reports of " + kind, count, 1 + count / 100);
        see_report(*reports.back(), sight);
    }
    const auto latest = it.client.latest();
    sight.note("a client's sample", latest ? std::to_string(latest->payload.size()) : "none");
}

void see_properties(Device& it, chip::Sight& sight) {
    for (const Service& service : it.hub.services())
        for (std::uint32_t id = 0; id < properties; ++id) {
            const bool is_of_the_moment = (id >= property::register_dump && id < 61) ||
                                          id == property::statistics ||
                                          id == zeph::link::last_payload;
            if (is_of_the_moment) continue;
            const Response answer = it.hub.get(service.name, id);
            std::ostringstream text;
            text << std::hex << answer.status;
            for (const std::byte byte : answer.reply)
                text << " " << static_cast<unsigned>(byte);
            sight.note(service.name + " property " + std::to_string(id), text.str());
        }
}

/// What has power though nobody wants it.
void see_rest(Device& it, chip::Sight& sight) {
    const Board& board = it.board;
    sight.note("resting motion sensors", std::to_string(board.inertial->period()));
    sight.note("resting barometer", std::to_string(board.barometer->is_measuring()));
    sight.note("resting light sensor", std::to_string(board.light_sensors[0].is_measuring()));
    sight.note("resting proximity", std::to_string(board.proximity->is_powered()));
    sight.note("resting microphones", std::to_string(board.audio_clocks.microphone_hertz()));
}

/// All sensors, while the device is turned, a light goes on, a hand comes and a tone sounds.
void look(Device& it, chip::Sight& sight) {
    const double start = it.now();
    it.heard.clear();
    it.world.turn(start + 1, 0.5, chip::z_axis, 90);
    it.world.turn(start + 1.6, 0.3, chip::x_axis, 60);
    it.world.light.set(start + 1, 1000);
    it.world.nearest_object.set(start + 1, {0.03, 0.88});
    it.world.sound.tone(start, 9, 1000, 0.1);
    for (const char* const sensor : sensors)
        it.hub.set(sensor, property::interval, 10'000);
    it.hub.set("als", property::interval, 500'000);
    it.hub.set("devmotion", property::interval, 20'000);
    it.set_proximity(zeph::proximity::Mode::active);
    it.client.open(34);
    it.run(audio::node::low_power_chain, 1);
    it.pass_until(start + 3);
    see_reports(it, sight);
    see_properties(it, sight);
}

/// A walk, and then a phrase that wakes the host.
void look_on(Device& it, chip::Sight& sight) {
    it.end_all();
    it.heard.clear();
    it.follow_walks(1);
    it.pass_until(chip::go(it.world, it.now() + 1, 20, chip::Gait::walking(1)) + 4);
    std::vector<std::uint32_t> steps;
    for (const HubRig::Heard& each : it.take("vqa"))
        if (unpack<motion::Kind>(each.payload) == motion::Kind::steps)
            steps.push_back(unpack<motion::StepReport>(each.payload).count);
    sight.measure("steps", steps.empty() ? 0 : steps.back() - steps.front(), 3);

    it.listen(true);
    it.run(audio::node::low_power_chain, 1);
    it.hub.sleep();
    it.world.sound.play(it.now() + 0.3, audio_data::phrase(), 16000);
    it.hub.pass(2'500'000);
    for (const HubHost::Doorbell& doorbell : it.hub.wake_requests())
        sight.note("the host is woken", std::to_string(doorbell.value));
}

void live(const chip::Story& story, chip::Sight& sight) {
    constexpr std::uint64_t rest = 30'000'000; // in which the gyroscope learns its bias
    Device it;
    for (const std::string& step : story)
        tell(it, step);
    it.end_all();
    it.hub.pass(rest);
    see_rest(it, sight);
    look(it, sight);
    look_on(it, sight);
    if (it.machine.stopped()) sight.note("last words", it.machine.stop_text());
}

TEST(HubHistories, LeavesNoTrace) {
    EXPECT_EQ((chip::Histories{"HUB", invent, live}.judge(3)), 0u);
}

} // namespace
