// What a day is judged by: the truth, as the world's model knows it, and what explains that a
// sensor is off for a while.

#include "alwayson/test/day.h"

using namespace chip::hub;
using chip::Rotation, chip::Vector3, chip::x_axis, chip::y_axis, chip::z_axis, chip::degree;
namespace isp = zeph::link;
namespace motion = zeph::motion;
namespace property = zeph::property;

namespace {

// --- what the host wants ------------------------------------------------------------------------

struct Wish {
    const char* service;
    std::uint32_t interval; ///< microseconds
};
constexpr Wish wishes[] = {{"accel", 20'000},      {"gyro", 10'000},      {"compass", 50'000},
                           {"pressure", 40'000},   {"als", 200'000},      {"als2", 200'000},
                           {"devmotion6", 20'000}, {"devmotion", 50'000}, {"devmotion10", 50'000}};

// --- what is true -------------------------------------------------------------------------------

Vector3 axes(const Bytes& payload) {
    const auto sample = unpack<zeph::AxisSample>(payload);
    return Vector3{double(sample.x), double(sample.y), double(sample.z)} * (1 / 65536.0);
}
Vector3 to_vector(const motion::Vector& it) { return {it.x, it.y, it.z}; }
Rotation to_rotation(const motion::Quaternion& it) { return {it.w, {it.x, it.y, it.z}}; }
template <typename Sample>
double tilt(const Day& it, const Bytes& payload, double time) {
    const Rotation attitude = to_rotation(unpack<Sample>(payload).attitude);
    return degrees_between(attitude.inverse()(z_axis * -1), it.down(time));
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
    return std::fabs(unpack<zeph::light::Report>(payload).lux - lux) / (lux + 50);
}

/// How far a service's report may be from the truth.
struct Truth {
    const char* service;
    const char* what;
    double most;
    double (*off)(const Day& it, const Bytes& payload, double time);
};
const Truth truths[] = {
    {"accel", "acceleration", 0.004,
     [](const Day& it, const Bytes& payload, double time) {
         return (axes(payload) - it.world.acceleration(time)).length();
     }},
    {"gyro", "rotation", 0.05,
     [](const Day& it, const Bytes& payload, double time) {
         const Vector3 rate = it.world.rotation_rate(time);
         if (rate.length() > 1900) return 0.0; // the chip's range ends
         return (axes(payload) - rate).length() / (rate.length() + 20);
     }},
    {"compass", "field", 0.5,
     [](const Day& it, const Bytes& payload, double time) {
         return (axes(payload) - it.world.magnetic_field(time)).length();
     }},
    {"pressure", "pressure", 1,
     [](const Day& it, const Bytes& payload, double time) {
         const double pascals = unpack<zeph::PressureSample>(payload).pressure / 65.536;
         return std::fabs(pascals - it.world.pressure(time));
     }},
    {"als", "light", 0.03, light},
    {"als2", "light", 0.03, light},
    {"devmotion6", "tilt", 6, tilt<motion::AttitudeSample>},
    {"devmotion6", "tilt at rest", 1, tilt<motion::AttitudeSample>},
    {"devmotion6", "own acceleration", 0.02, own_acceleration<motion::AttitudeSample>},
    {"devmotion", "tilt", 6, tilt<motion::DeviceMotionSample>},
    {"devmotion", "tilt at rest", 1, tilt<motion::DeviceMotionSample>},
    {"devmotion", "north", 3, north},
    {"devmotion", "doubt about north", 60, doubt},
    {"devmotion10", "tilt", 6, tilt<motion::DeviceMotionSample>},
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
/// An event is one of the test's, by its name there, or one that happens() is told of here.
constexpr Explained explained[] = {
    {"waking", "", 0.8, "the sensors start"},
    {"film", "silence of the film", 1.2, "it waits for the gyroscope's bias"},
    {"film", "gap of the film", 1.2, "likewise"},
    {"film", "shake of the film", 1.2, "likewise"},
    {"film", "prediction for the film", 1.2, "likewise"},
    {"motion", "acceleration", 0.3, "the filters follow"},
    {"motion", "field", 0.3, "likewise"},
    {"magnet", "field", 0.3, "likewise"},
    {"motion", "pressure", 1, "likewise"},
    {"height", "pressure", 1, "likewise"},
    {"storm", "pressure", 1, "likewise"},
    {"storm", "floors", 120, "no real weather leaps like this one"},
    {"storm", "end of a climb", 30, "the smoothed height lags, and has to stay the same"},
    {"lift", "end of a climb", 30, "likewise"},
    {"drive amid a climb", "floors", 200, "it goes on behind the drive, and had no steps"},
    {"light", "light", 4, "gain and time follow step by step"},
    {"waking", "light", 4, "likewise"},
    {"light", "gap of als", 6, "in the dark it measures for longer"},
    {"motion", "orientation", 1.6, "it has to last"},
    {"object", "what is near", 1.5, "likewise"},
    {"light", "what is near", 1.5, "the gain follows"},
    {"waking", "what is near", 1.5, "likewise"},

    {"waking", "tilt", 2, "the filter starts"},
    {"waking in motion", "tilt", 4, "likewise, and gravity shows only at rest"},
    {"waking in motion", "tilt at rest", 10, "likewise"},
    {"waking in a fall", "tilt", 30, "it has begun with no gravity at all"},
    {"waking in a fall", "own acceleration", 30, "likewise"},
    {"waking in a fall", "north", 30, "likewise"},
    // The compass tells no tilt, yet its samples make the filter surer of the one it has. So
    // gravity needs 4 s for two thirds of the way, and north 10.
    {"waking in a run", "tilt of devmotion", 8, "it has taken a step's push for gravity"},
    {"waking in a run", "tilt at rest of devmotion", 16, "likewise"},
    {"waking in a run", "north", 12, "likewise"},
    {"rough motion", "tilt", 4, "gravity shows only at rest"},
    {"motion", "tilt at rest", 6, "likewise"},
    {"rough motion", "tilt at rest", 8, "likewise"},
    {"motion", "own acceleration", 6, "likewise"},
    {"rough motion", "own acceleration", 8, "likewise"},
    {"spin", "shake of the film", 3, "it may be faster than the gyroscope can tell"},
    {"spin", "prediction for the film", 3, "likewise"},
    {"spin", "tilt", 60, "likewise, and what is half a turn off comes back slowly"},
    {"spin", "own acceleration", 60, "likewise"},
    {"spin", "course", 60, "likewise"},
    {"mixed motions", "course", for_good, "the device isn't in its holder any more"},

    {"drive", "north of devmotion10", 120, "it may have turned in its holder"},
    {"waking", "north", 5, "the field has to hold"},
    {"waking", "doubt about north", 5, "likewise"},
    {"rough motion", "north", 3, "likewise"},
    {"motion", "doubt about north", 3, "likewise"},
    {"magnet", "north", 3, "likewise"},
    {"spin", "north", 60, "what is half a turn off comes back slowly"},
    {"magnet", "doubt about north", for_good, "it may be the earth's field that has changed"},
    {"beginning beside a magnet", "north", for_good, "the first heading comes from any field"},

    {"motion", "missed: a raise", 3, "it has to have lain still"},
    {"told raise", "missed: a raise", 62, "it is told once a minute, unless it has been put down"},
    {"sleep", "missed: a raise", 2, "the screen has just been put out"},
    {"motion", "woken by a raise", 2, "it may have been one"},
    {"phrase", "woken by the phrase", 1.5, "it has been said"},
    {"tap", "woken by a tap", 0.2, "there was one"},
    {"charger", "woken by the charger", 0.2, "it has something to say"},
    {"record", "woken by a full store", for_good, "the host has left the accelerometer on"},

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
    if (!(off <= most) && !is_explained(what, time)) complain(what, off, most, time);
}

void Day::complain(const std::string& what, double off, double most, double time) {
    std::ostringstream text;
    text.precision(4);
    text << off << " instead of at most " << most << ", at " << time;
    if (sight) sight->note_first(what, text.str());
}

void Day::switch_all(bool on, std::string_view spared) {
    for (const auto& [service, interval] : wishes)
        if (service != spared)
            judge(std::string("refusal by ") + service,
                  !hub.set(service, property::interval, on ? interval : 0), 0);
    hub.set("orientation", property::interval, std::uint32_t{on});
    set_proximity(on ? zeph::proximity::Mode::active : zeph::proximity::Mode::off);
    knows_its_glass_ = false;
    latest_.erase("prox 160");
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
    static const std::map<std::uint32_t, std::string> reasons{
        {zeph::wake::gesture, "a raise"},
        {zeph::wake::phrase, "the phrase"},
        {zeph::wake::touch, "a tap"},
        {zeph::wake::charger, "the charger"},
        {zeph::doorbell::half_full, "a full store"}};
    // Others may follow the first one.
    const std::uint32_t value = hub.wake_requests().front().value;
    const auto reason = reasons.find(value);
    const std::string name = reason != reasons.end() ? reason->second : std::to_string(value);
    judge("woken by " + name, 1, 0);
    comes(name);
    if (name == "a raise") happens("told raise");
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
        const Rotation ahead =
                           to_rotation(record.attitude).inverse() * to_rotation(record.predicted),
                       later = world.pose(to).attitude.inverse() * world.pose(to + 0.015).attitude;
        judge("prediction for the film", (later.inverse() * ahead).as_vector().length() / degree, 1,
              to);
        judge("shake of the film", (truth.inverse() * seen).as_vector().length() / degree, 0.05,
              to);
    }
    if (films_) judge("silence of the film", now() - 1e-6 * double(last_record_.time), 0.02);
}

void Day::look() {
    // The clock stands still then, and nothing more will come.
    if (machine.stopped()) throw std::runtime_error("the hub has stopped: " + machine.stop_text());
    for (auto it = due_.begin(); it != due_.end();) {
        const auto [what, until] = *it++;
        if (now() < until) continue;
        complain("missed: " + what, now() - until, 0, now());
        comes(what);
    }
    hear_wake_requests();
    look_at_film();
    if (is_asleep_) return;
    for (const auto& [service, interval] : wishes)
        judge(std::string("silence of ") + service, now() - latest_[service].time,
              0.15 + 3e-6 * interval);

    const Vector3 gravity = down(now());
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

void Day::end() {
    wake();
    rest(0);
    world.light.set(now(), 300);
    world.nearest_object.set(now(), {2, 0.18});
    world.temperature.set(now(), 25);
    world.ground_pressure.set(now(), 101'325);
    world.hard_iron = {};
    for (const char* const event : {"light", "object", "storm", "magnet"})
        happens(event);
    turn_to(z_axis * -1, 1);
    rest(16);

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
