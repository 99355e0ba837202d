// Clients come and go, properties are set and set back, and after that the same motion, light and
// sound give the same reports. HUB_STORIES and HUB_SEED choose the stories, HUB_STORY tells one
// again, as a failure has printed it: "interval accel 5000, lock accel 1".

#include "alwayson/audio/test/data.h"
#include "alwayson/test/busy_hub.h"
#include "chip/native/histories.h"
#include "chip/surroundings/activities.h"

#include <sstream>

namespace {

using namespace chip::hub;
namespace property = zeph::property;
namespace motion = zeph::motion;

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
    void (*run)(BusyHub& it, const std::string& sensor, std::uint32_t value);
};
const Act acts[] = {
    {"interval",
     sensors,
     {0, 1250, 5000, 20'000, 100'000},
     [](BusyHub& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::interval, value);
     }},
    {"latency",
     sensors,
     {0, 5000, 60'000, 500'000},
     [](BusyHub& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::latency, value);
     }},
    {"lock",
     sensors,
     {0, 1, 1},
     [](BusyHub& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::locked, value);
     }},
    {"off",
     sensors,
     {1},
     [](BusyHub& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::power_off, value);
     }},
    {"mode",
     sensors,
     {0, 1, 2, 3, 4, 5, 6},
     [](BusyHub& it, const std::string& sensor, std::uint32_t value) {
         it.hub.set(sensor, property::test_mode, value);
     }},
    {"client",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t wanted) { it.open_client(wanted != 0); }},
    {"capture",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) {
         it.run(audio::node::low_power_chain, on);
     }},
    {"fast", // microphones
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) {
         it.run(audio::node::high_performance_chain, on);
     }},
    {"warm",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) { it.flip(it.microphones_warm, on); }},
    {"run",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) { it.flip(it.microphones_run, on); }},
    {"report",
     reporters,
     {0, 10'000, 150'000, 500'000},
     [](BusyHub& it, const std::string& service, std::uint32_t interval) {
         it.hub.set(service, property::interval, interval);
     }},
    {"alarm",
     {},
     {0, 1, 2, 4, 5, 6, 9, 11, 13},
     [](BusyHub& it, const std::string&, std::uint32_t trigger) {
         it.tell_motion(motion::SetAlarm{.trigger = trigger, .duration = 1'000'000});
     }},
    {"batch",
     {},
     {0, 25, 100},
     [](BusyHub& it, const std::string&, std::uint32_t hertz) {
         it.batch(static_cast<std::int32_t>(hertz));
     }},
    {"simulate",
     {},
     {motion::word::walking, motion::word::driving, motion::word::at_rest},
     [](BusyHub& it, const std::string&, std::uint32_t word) {
         it.tell_motion(motion::SimulateMotionState{.enabled = 1, .value = word});
     }},
    {"drive",
     {},
     {0, 15 << 24},
     [](BusyHub& it, const std::string&, std::uint32_t speed) {
         it.tell_motion(motion::Gps{.source = motion::Gps::current,
                                    .speed = static_cast<std::int32_t>(speed),
                                    .course = 45,
                                    .courseUncertainty = 3});
     }},
    {"tap",
     {},
     {1},
     [](BusyHub& it, const std::string&, std::uint32_t) { it.board.touch->tap(1, 1); }},
    {"near",
     {},
     {0, 1, 2, 3},
     [](BusyHub& it, const std::string&, std::uint32_t mode) {
         it.set_proximity(zeph::proximity::Mode(mode));
     }},
    {"follow",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) {
         it.follow_walks(static_cast<std::uint8_t>(on));
     }},
    {"listen",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) { it.listen(on != 0); }},
    {"walk",
     {},
     {5, 20},
     [](BusyHub& it, const std::string&, std::uint32_t steps) {
         it.pass_until(chip::go(it.world, it.now(), steps, chip::Gait::walking(2)));
     }},
    {"sleep",
     {},
     {5, 100, 400},
     [](BusyHub& it, const std::string&, std::uint32_t milliseconds) {
         it.hub.sleep() && it.hub.pass(1000 * milliseconds) && it.hub.wake();
     }},
    {"pass",
     {},
     {5, 100, 400},
     [](BusyHub& it, const std::string&, std::uint32_t milliseconds) {
         it.hub.pass(1000 * milliseconds);
     }},
    {"projector", // its link begins anew
     {},
     {1},
     [](BusyHub& it, const std::string&, std::uint32_t) { it.restart_projector_link(); }},
    {"projects", // what happens to a session and its windows
     {},
     {0, 1, 1, 2, 3, 3},
     [](BusyHub& it, const std::string&, std::uint32_t event) {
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
     [](BusyHub& it, const std::string&, std::uint32_t code) {
         it.camera.ask(zeph::link::tarsa, static_cast<std::uint16_t>(code));
     }},
    {"modem",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) { it.enable_modem_link(on); }},
    {"touch",
     {},
     {0, 1},
     [](BusyHub& it, const std::string&, std::uint32_t on) {
         it.enable_touch_link(static_cast<std::uint8_t>(on));
     }},
    {"hang", // a bus, for a while
     {},
     {0, 1, zeph::board::spi_block},
     [](BusyHub& it, const std::string&, std::uint32_t bus) {
         it.board.scripts[bus].stall(true);
         it.hub.pass(80'000);
         it.board.scripts[bus].stall(false);
     }},
    {"turn",
     {},
     {10, 180},
     [](BusyHub& it, const std::string&, std::uint32_t degrees) {
         it.world.turn(it.now(), 0.1, chip::x_axis, degrees);
         it.world.turn(it.now() + 0.15, 0.1, chip::x_axis, -double(degrees));
         it.hub.pass(250'000);
     }},
};

constexpr std::uint32_t properties = 92;

void set_and_set_back(BusyHub& it, const std::string& service, std::uint32_t id,
                      std::uint32_t value) {
    const Response old = it.hub.get(service, id);
    if (!old || old.reply.size() > 64 || !it.hub.set(service, id, value)) return;
    it.hub.pass(20'000);
    it.hub.set(service, id, old.reply);
}

void tell(BusyHub& it, const std::string& step) {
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

void see_reports(BusyHub& it, chip::Sight& sight) {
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

void see_properties(BusyHub& it, chip::Sight& sight) {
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

/// All sensors, while the device is turned, a light goes on, a hand comes and a tone sounds.
void look(BusyHub& it, chip::Sight& sight) {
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
void look_on(BusyHub& it, chip::Sight& sight) {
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
    BusyHub it;
    it.begin();
    for (const std::string& step : story)
        tell(it, step);
    it.end_all();
    it.hub.pass(rest);
    it.see_rest(sight);
    look(it, sight);
    look_on(it, sight);
}

TEST(HubHistories, LeavesNoTrace) {
    EXPECT_EQ((chip::Histories{"HUB", invent, live}.judge(3)), 0u);
}

} // namespace
