#include "alwayson/test/day.h"

#include "alwayson/audio/test/data.h"
#include "chip/surroundings/activities.h"

using namespace chip::hub;
using chip::Rotation, chip::Vector3, chip::x_axis, chip::y_axis, chip::z_axis, chip::degree;
namespace isp = zeph::link;
namespace motion = zeph::motion;
namespace property = zeph::property;

namespace {

constexpr double for_good = 1e9; // seconds

// --- what the host wants ------------------------------------------------------------------------

struct Wish {
    const char* service;
    std::uint32_t interval; ///< microseconds
};
constexpr Wish wishes[] = {{"accel", 20'000},      {"gyro", 10'000},      {"compass", 50'000},
                           {"pressure", 40'000},   {"als", 200'000},      {"als2", 200'000},
                           {"devmotion6", 20'000}, {"devmotion", 50'000}, {"devmotion10", 50'000}};

// --- what is true -------------------------------------------------------------------------------

double degrees_between(const Vector3& a, const Vector3& b) {
    return std::atan2(a.cross(b).length(), a.dot(b)) / degree;
}
Vector3 axes(const Bytes& payload) {
    const auto sample = unpack<zeph::AxisSample>(payload);
    return Vector3{double(sample.x), double(sample.y), double(sample.z)} * (1 / 65536.0);
}
Vector3 to_vector(const motion::Vector& it) { return {it.x, it.y, it.z}; }
Rotation to_rotation(const motion::Quaternion& it) { return {it.w, {it.x, it.y, it.z}}; }
/// Where gravity points to, in the device's axes.
Vector3 down(const chip::Surroundings& world, double time) {
    return world.pose(time).attitude.inverse()(z_axis * -1);
}

template <typename Sample>
double tilt(const Day& it, const Bytes& payload, double time) {
    const Rotation attitude = to_rotation(unpack<Sample>(payload).attitude);
    return degrees_between(attitude.inverse()(z_axis * -1), down(it.world, time));
}
template <typename Sample>
double own_acceleration(const Day&, const Bytes& payload, double) {
    return to_vector(unpack<Sample>(payload).userAcceleration).length();
}
/// In degrees.
double north_off(const Day& it, const motion::DeviceMotionSample& sample, double time) {
    const Vector3 truth = it.world.pose(time).attitude.inverse()(x_axis);
    return degrees_between(to_rotation(sample.attitude).inverse()(x_axis), truth);
}
/// By the accuracy that it claims, but for 5 degrees.
double north(const Day& it, const Bytes& payload, double time) {
    const auto sample = unpack<motion::DeviceMotionSample>(payload);
    if (sample.flags & motion::status::course_mode) return 0;
    return std::max(north_off(it, sample, time) - 5, 0.0) / sample.headingAccuracy;
}
double course(const Day& it, const Bytes& payload, double time) {
    const auto sample = unpack<motion::DeviceMotionSample>(payload);
    return sample.flags & motion::status::course_mode ? north_off(it, sample, time) : 0;
}
double doubt(const Day&, const Bytes& payload, double) {
    return unpack<motion::DeviceMotionSample>(payload).headingAccuracy;
}
double light(const Day& it, const Bytes& payload, double time) {
    const double lux = it.world.light.at(time);
    return std::fabs(unpack<zeph::light::Report>(payload).lux - lux) / (lux + 20);
}

/// How far a service's report may be from the truth.
struct Truth {
    const char* service;
    const char* what;
    double most;
    double (*off)(const Day& it, const Bytes& payload, double time);
};
const Truth truths[] = {
    {"accel", "acceleration", 0.012,
     [](const Day& it, const Bytes& payload, double time) {
         return (axes(payload) - it.world.acceleration(time)).length();
     }},
    {"gyro", "rotation", 0.05,
     [](const Day& it, const Bytes& payload, double time) {
         const Vector3 rate = it.world.rotation_rate(time);
         if (rate.length() > 1900) return 0.0; // the chip's range ends
         return (axes(payload) - rate).length() / (rate.length() + 20);
     }},
    {"compass", "field", 2,
     [](const Day& it, const Bytes& payload, double time) {
         return (axes(payload) - it.world.magnetic_field(time)).length();
     }},
    {"pressure", "pressure", 5,
     [](const Day& it, const Bytes& payload, double time) {
         const double pascals = unpack<zeph::PressureSample>(payload).pressure / 65.536;
         return std::fabs(pascals - it.world.pressure(time));
     }},
    {"als", "light", 0.05, light},
    {"als2", "light", 0.05, light},
    {"devmotion6", "tilt", 8, tilt<motion::AttitudeSample>},
    {"devmotion6", "tilt at rest", 1, tilt<motion::AttitudeSample>},
    {"devmotion6", "own acceleration", 0.03, own_acceleration<motion::AttitudeSample>},
    {"devmotion", "tilt", 8, tilt<motion::DeviceMotionSample>},
    {"devmotion", "tilt at rest", 1, tilt<motion::DeviceMotionSample>},
    {"devmotion", "north", 3, north},
    {"devmotion", "doubt about north", 60, doubt},
    {"devmotion10", "tilt", 8, tilt<motion::DeviceMotionSample>},
    {"devmotion10", "north", 3, north},
    {"devmotion10", "course", 10, course},
};

// --- what explains that something is off --------------------------------------------------------

struct Explained {
    const char* event;
    const char* what; ///< the complaint's beginning
    double seconds;   ///< so long behind the event's end
    const char* reason;
};
constexpr Explained explained[] = {
    {"waking", "", 0.8, "the sensors start"},
    {"film", "silence of the film", 0.5, "likewise"},
    {"film", "gap of the film", 0.5, "likewise"},
    {"film", "shake of the film", 0.5, "likewise"},
    {"motion", "acceleration", 0.3, "the filters follow"},
    {"motion", "field", 0.3, "likewise"},
    {"magnet", "field", 0.3, "likewise"},
    {"motion", "pressure", 1, "likewise"},
    {"weather", "pressure", 1, "likewise"},
    {"light", "light", 4, "gain and time follow step by step"},
    {"waking", "light", 4, "likewise"},
    {"motion", "orientation", 1.6, "it has to last"},
    {"object", "what is near", 1.5, "likewise"},
    {"light", "what is near", 1.5, "the gain follows"},
    {"waking", "what is near", 1.5, "likewise"},

    {"waking", "tilt", 2, "the filter starts"},
    {"waking in motion", "tilt", 4, "likewise, without rest"},
    {"spin", "tilt of devmotion10", 60,
     "in a vehicle the course makes the filter surer than it is"},
    {"spin", "course", 60, "likewise"},
    {"rough motion", "tilt", 4, "gravity shows only at rest, and the gyroscope not all"},
    {"motion", "tilt at rest", 6, "likewise"},
    {"rough motion", "tilt at rest", 8, "likewise"},
    {"motion", "own acceleration", 6, "likewise"},
    {"rough motion", "own acceleration", 8, "likewise"},
    {"waking", "north", 5, "the field has to hold"},
    {"waking", "doubt", 5, "likewise"},
    {"motion", "doubt", 3, "likewise"},
    {"magnet", "doubt", for_good, "it may be the earth's field that has changed"},
    {"rough motion", "north", 3, "likewise"},
    {"magnet", "north", 3, "likewise"},
    {"waking beside a magnet", "north", for_good, "the first heading comes from any field"},

    {"motion", "a raise", 3, "it has to have lain still"},
    {"told raise", "a raise", 62, "it is told once a minute, unless it has been put down"},
    {"sleep", "a raise", 2, "it has just been put out"},
    {"motion", "woken by a raise", 2, "it may have been one"},
    {"phrase", "woken by the phrase", 1.5, "it has been said"},
    {"tap", "woken by a tap", 0.2, "there was one"},
    {"charger", "woken by the charger", 0.2, "it has something to say"},

    {"mixed motions", "course", for_good, "it isn't in its holder any more"},
    {"mixed motions", "steps", for_good, "a step is a rhythm"},
    {"fidget", "steps", for_good, "likewise"},
    {"cycle", "steps", for_good, "likewise"},
    {"drive", "activity", for_good, "a car may stand"},
    {"tap", "rate of als", for_good, "the hint's interval holds until the host asks again"},
    {"told raise", "rate of als", for_good, "likewise"},
};

} // namespace

bool Day::is_explained(const std::string& what, double time) const {
    return std::ranges::any_of(explained, [&](const Explained& row) {
        const auto event = happened_.find(row.event);
        return event != happened_.end() && what.starts_with(row.what) &&
               time < event->second + row.seconds;
    });
}

void Day::judge(const std::string& what, double off, double most, double time) {
    if (!sight || off <= most || is_explained(what, time)) return;
    if (complaints_.insert(what).second)
        sight->note(what, std::to_string(off) + " at " + std::to_string(time));
}

void Day::expect(const std::string& what, double seconds) {
    if (!is_explained(what, now())) due_[what] = now() + seconds;
}

// --- the host -----------------------------------------------------------------------------------

Day::Day(const Board::Settings& fitted) : BusyHub(fitted) {
    hub.listen([this](const Report& report) { take(report); });
    board.proximity->projector = [this](const ProximityFrontEnd::Scan& scan) {
        return scan.start < lit_until_ && lit_since_ < scan.end;
    };
    board.modem->listener = [this](const Modem::Frame& frame) {
        if (frame.type == zeph::modem::echo_answer) comes("the modem's echo");
    };
}

bool Day::begin() {
    const float scale = static_cast<float>(1 / world.world_field.at(0).length());
    if (!BusyHub::begin() || !camera.open(isp::motion)) return false;
    hub.set("als2", zeph::light::property::calibration, light_calibration());
    // What has been learnt on other days.
    tell_motion(motion::BiasFit{});
    tell_motion(motion::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f});
    hub.command("orientation", motion::service_command,
                pack(motion::orientation_command::form_factor, std::uint16_t{7}));
    follow_walks(1);
    enable_touch_link(1);
    enable_modem_link(1);
    listen(true);
    run(audio::node::low_power_chain, 1);
    switch_all(true);
    return true;
}

void Day::switch_all(bool on) {
    for (const auto& [service, interval] : wishes)
        judge(std::string("refusal by ") + service,
              !hub.set(service, property::interval, on ? interval : 0), 0);
    hub.set("orientation", property::interval, std::uint32_t{on});
    set_proximity(on ? zeph::proximity::Mode::active : zeph::proximity::Mode::off);
    knows_its_glass_ = false;
    latest_.erase("prox 160");
}

void Day::sleep() {
    if (std::exchange(is_asleep_, true)) return;
    film(false);
    switch_all(false);
    hub.command("gesture", motion::service_command,
                pack(motion::GestureControl{.mode = motion::GestureControl::dismissed}));
    happened_.erase("told raise");
    judge("sleep is refused", !hub.sleep(), 0);
}

void Day::wake() {
    if (!std::exchange(is_asleep_, false)) return;
    judge("waking fails", !hub.wake(), 0);
    happens("waking");
    if (now() < moves_until_) happens("waking in motion", moves_until_ - now());
    if (world.hard_iron.length() > 0) happens("waking beside a magnet");
    switch_all(true);
    happens("waking");
}

void Day::film(bool on) {
    if (on && is_asleep_) return;
    films_ = on;
    hub.set("galdrincontrol", isp::motion_option, isp::motion, std::uint32_t{on});
    happens("film");
}

void Day::find_face(double seconds) {
    if (is_asleep_) return;
    constexpr std::uint32_t frame = 33'333, window = 15'000;
    using zeph::proximity::CoexistencePacket;
    const auto send = [this](CoexistencePacket::Event event, std::uint32_t duration = 0) {
        camera.send(isp::tarsa, ZephPacketKind::report, isp::projector_message,
                    pack(CoexistencePacket{
                        .time = machine.now() / 24, .event = event, .duration = duration}));
    };
    send(CoexistencePacket::session_on, frame);
    for (const double end = now() + seconds; now() < end; look()) {
        send(CoexistencePacket::window_open, window);
        hub.pass(window);
        send(CoexistencePacket::window_close);
        lit_since_ = now(), lit_until_ = for_good;
        hub.pass(frame - window);
        lit_until_ = now();
    }
    send(CoexistencePacket::session_off);
}

// --- what it hears ------------------------------------------------------------------------------

void Day::take(const Report& report) {
    const std::string& name = report.service.name;
    const double time = 1e-6 * static_cast<double>(report.header.timestamp);
    const auto number = unpack<std::uint8_t>(report.payload);
    const bool has_kinds = name == "vqa" || name == "prox";
    Latest& latest = latest_[has_kinds ? name + " " + std::to_string(number) : name];
    if (name == "accel" && unpack<zeph::AxisSample>(report.payload).index != 0) return;
    judge("time runs back in " + name, latest.time - time, 0, time);
    judge("time ahead in " + name, time - now(), 1e-4, time);
    for (const auto& [service, interval] : wishes)
        if (name == service && latest.count != 0)
            judge("gap of " + name, 1e6 * (time - latest.time) / interval, 2.2, time);
    for (const Truth& truth : truths)
        if (name == truth.service)
            judge(truth.what + (" of " + name), truth.off(*this, report.payload, time), truth.most,
                  time);

    if (name == "gesture" &&
        unpack<motion::GestureReport>(report.payload).code == motion::Gesture::raised) {
        comes("a raise");
        happens("told raise");
        judge("raised by itself", time - moves_until_, 2, time);
    }
    if (name == "ttw") comes("a tap");
    if (name == "wireless_chrg") comes("the charger");
    if (name == "zeph-voicetrigger") comes("the phrase");
    latest = {time, report.payload, latest.count + 1};
}

void Day::hear_wake_requests() {
    if (!is_asleep_ || hub.wake_requests().empty()) return;
    static const std::map<std::uint32_t, std::string> reasons{{zeph::wake::gesture, "a raise"},
                                                              {zeph::wake::phrase, "the phrase"},
                                                              {zeph::wake::touch, "a tap"},
                                                              {zeph::wake::charger, "the charger"}};
    for (const HubHost::Doorbell& doorbell : hub.wake_requests()) {
        const auto reason = reasons.find(doorbell.value);
        const bool is_known = reason != reasons.end();
        const std::string name = is_known ? reason->second : std::to_string(doorbell.value);
        judge("woken by " + name, 1, 0);
        comes(name);
        if (name == "a raise") happens("told raise");
    }
    wake();
}

void Day::look_at_film() {
    for (const CameraPeer::Packet& packet : std::exchange(camera.received(isp::motion), {})) {
        if (packet.header.type != isp::motion_sample) continue;
        const auto record = unpack<motion::StabilisationRecord>(packet.payload);
        const motion::StabilisationRecord before = std::exchange(last_record_, record);
        const double from = 1e-6 * double(before.time), to = 1e-6 * double(record.time);
        judge("gap of the film", to - from, 0.0099, to);
        const Rotation seen = to_rotation(before.attitude).inverse() * to_rotation(record.attitude);
        const Rotation truth = world.pose(from).attitude.inverse() * world.pose(to).attitude;
        judge("shake of the film", (truth.inverse() * seen).as_vector().length() / degree, 0.05,
              to);
    }
    if (films_) judge("silence of the film", now() - 1e-6 * double(last_record_.time), 0.02);
}

void Day::look() {
    for (auto it = due_.begin(); it != due_.end();) {
        const auto [what, until] = *it++;
        if (now() < until) continue;
        judge("missed: " + what, 1, 0);
        comes(what);
    }
    hear_wake_requests();
    look_at_film();
    if (is_asleep_) return;
    for (const auto& [service, interval] : wishes)
        judge(std::string("silence of ") + service, now() - latest_[service].time,
              0.15 + 3e-6 * interval);

    const Vector3 gravity = down(world, now());
    const std::pair<Vector3, motion::Orientation> sides[] = {
        {x_axis, motion::Orientation::plus_x},       {y_axis, motion::Orientation::plus_y},
        {z_axis, motion::Orientation::face_down},    {x_axis * -1, motion::Orientation::minus_x},
        {y_axis * -1, motion::Orientation::minus_y}, {z_axis * -1, motion::Orientation::face_up}};
    const auto told = unpack<motion::OrientationReport>(latest_["orientation"].payload).orientation;
    for (const auto& [side, orientation] : sides)
        if (gravity.dot(side) > 0.96) judge("orientation", told != orientation, 0);

    const auto object = world.nearest_object.at(now());
    const bool is_near =
        unpack<zeph::proximity::StateReport>(latest_["prox 160"].payload).state != 0;
    if (object.distance > 0.2) {
        judge("what is near", is_near, 0);
        knows_its_glass_ |= !is_explained("what is near", now());
    } else if (object.distance < 0.035 && object.reflectance > 0.1 && knows_its_glass_) {
        judge("what is near", !is_near, 0);
    }
}

void Day::live(double seconds) {
    for (const double end = now() + seconds; now() < end && !machine.stopped(); look()) {
        if (now() < drives_until_ && now() >= next_fix_ && !is_asleep_) {
            next_fix_ = now() + 1;
            // The holder has it look ahead.
            const Vector3 ahead = world.pose(now()).attitude(y_axis - z_axis);
            const double course = std::atan2(-ahead.y, ahead.x) / degree;
            tell_motion(
                motion::Gps{.source = motion::Gps::current,
                            .speed = 15 << 24,
                            .course = static_cast<float>(course < 0 ? course + 360 : course),
                            .courseUncertainty = 3});
        }
        hub.pass(static_cast<std::uint64_t>(std::min(0.1, end - now()) * 1e6) + 1);
    }
    judge("stopped: " + machine.stop_text(), machine.stopped(), 0);
}

// --- what happens -------------------------------------------------------------------------------

void Day::happens(const std::string& event, double seconds) {
    double& until = happened_[event];
    until = std::max(until, now() + seconds);
}

void Day::moves(double seconds, bool isRough) {
    if (now() < moves_until_) happens("mixed motions", seconds);
    happens("motion", seconds);
    if (isRough) happens("rough motion", seconds);
    moves_until_ = std::max(moves_until_, now() + seconds);
}

void Day::turn_to(const Vector3& wanted, double seconds) {
    const Vector3 gravity = down(world, for_good);
    Vector3 axis = wanted.cross(gravity);
    if (axis.length() < 1e-6) axis = gravity.cross(std::fabs(gravity.x) < 0.9 ? x_axis : y_axis);
    world.turn(now(), seconds, axis, degrees_between(wanted, gravity));
    moves(seconds);
}

void Day::raise(double seconds, std::uint64_t seed) {
    if (std::fabs(down(world, now()).z) > 0.95) expect("a raise", seconds + 1.5);
    turn_to({0, -0.866, -0.5}, seconds);
    chip::hold(world, now() + seconds * 0.7, 6, seed);
    moves(seconds * 0.7 + 6);
}

void Day::walk(unsigned steps, const chip::Gait& gait, double rise) {
    moves(chip::go(world, now(), steps, gait, rise) - now(), true);
    happens("weather", moves_until_ - now());
    walked_ += steps;
}

void Day::drive(double seconds, double bend, std::uint64_t seed) {
    turn_to({0, -0.94, -0.34}, 1);
    chip::drive(world, now() + 1, seconds, chip::Carried::mounted, seed);
    world.turn(now() + seconds / 2, 5, down(world, for_good) * -1, bend);
    drives_until_ = now() + seconds + 1;
    moves(seconds + 1, true);
    happens("drive", seconds + 1);
}

void Day::drop(double height) {
    constexpr double stop = 0.006; // seconds
    const double start = now(), fall = std::sqrt(2 * height / chip::Surroundings::gravity);
    const double speed = chip::Surroundings::gravity * fall;
    world.add([=](double time) {
        const double falls = std::clamp(time - start, 0.0, fall);
        const double part = std::clamp((time - start - fall) / stop, 0.0, 1.0);
        return chip::Pose{.position = z_axis * (-speed * falls * falls / fall / 2 -
                                                speed * stop * (part - part * part / 2))};
    });
    moves(fall + stop, true);
}

void Day::tap() {
    expect("a tap", 0.2);
    board.touch->tap(10'000, 10'000);
}

void Day::charge() {
    expect("the charger", 0.2);
    board.charger->report({1, 2, 3, 4, 5});
}

void Day::say(bool isPhrase) {
    const auto words = isPhrase ? audio_data::phrase() : audio_data::other_words();
    const double end = world.sound.play(now(), words, 16'000);
    if (!isPhrase) return;
    if (is_asleep_) expect("the phrase", end - now() + 1.2);
    happens("phrase", end - now());
}

void Day::call_from_modem() {
    expect("the modem's echo", 0.2);
    board.modem->send({.type = zeph::modem::echo_request, .payload = {0, 0, 0, 0, 1, 2, 3}});
}

void Day::end() {
    wake();
    rest(0);
    world.light.set(now(), 300);
    world.nearest_object.set(now(), {2, 0.18});
    world.temperature.set(now(), 25);
    world.ground_pressure.set(now(), 101'325);
    world.hard_iron = {};
    for (const char* const event : {"light", "object", "weather", "magnet"})
        happens(event);
    turn_to(z_axis * -1, 1);
    rest(16);

    tell_motion(motion::Configure{.enableActivity = 1, .enableStepCounting = 1, .sendState = 1});
    live(0.1);
    const double counted = unpack<motion::StepReport>(latest_["vqa 4"].payload).count;
    judge("steps", std::fabs(counted - walked_), 6 + 0.12 * walked_);
    const auto activity = unpack<motion::ActivityReport>(latest_["vqa 3"].payload).word;
    judge("activity", (activity & motion::word::stationary_group) == 0, 0);

    constexpr double while_ = 3;
    const auto before = latest_;
    live(while_);
    for (const auto& [service, interval] : wishes) {
        const double wanted = 1e6 * while_ / interval;
        judge(std::string("rate of ") + service,
              std::fabs(latest_[service].count - before.at(service).count - wanted),
              2 + wanted / 20);
    }

    sleep();
    const auto feels_turns = [this] {
        return ((*board.inertial)[bmi262_registers::power] & bmi262_registers::both_sensors) != 0;
    };
    for (const double start = now(); feels_turns() && now() < start + 60;)
        live(1); // it learns its bias
    judge("power of the gyroscope", feels_turns(), 0);
    judge("power of the light sensor", board.light_sensors[0].is_measuring(), 0);
    judge("power of the proximity sensor", board.proximity->is_powered(), 0);
    const unsigned requests = board.force_wake.dram.requests;
    live(10);
    judge("times that the memory was woken", board.force_wake.dram.requests - requests, 2);
    wake();
    live(2);
}

void Day::tell(const chip::Story& story, std::span<const chip::Event<Day>> events) {
    for (const std::string& step : story) {
        chip::tell(*this, events, step);
        happens(step.substr(0, step.find(' ')));
    }
    end();
}
