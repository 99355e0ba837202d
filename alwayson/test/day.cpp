#include "alwayson/test/day.h"

#include "alwayson/audio/test/data.h"

using namespace chip::hub;
using chip::Rotation, chip::Vector3, chip::x_axis, chip::y_axis, chip::z_axis, chip::degree;
namespace isp = zeph::link;
namespace motion = zeph::motion;
namespace property = zeph::property;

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

void Day::sleep(bool records) {
    if (std::exchange(is_asleep_, true)) return;
    film(false);
    switch_all(false, records ? "accel" : "");
    hub.command("gesture", motion::service_command,
                pack(motion::GestureControl{.mode = motion::GestureControl::dismissed}));
    happened_.erase("told raise");
    comes("a raise"); // it has been dismissed
    judge("sleep is refused", !hub.sleep(), 0);
    recording_.reset();
    // Right behind waking none has come that the record could follow.
    if (records && latest_["accel"].time > happened_["waking"]) recording_ = latest_["accel"];
}

void Day::wake() {
    if (!std::exchange(is_asleep_, false)) return;
    judge("waking fails", !hub.wake(), 0);
    if (recording_) {
        const Latest& latest = latest_["accel"];
        const double recorded = 0.02 * (latest.count - recording_->count);
        judge("loss of the record", std::fabs(recorded - (latest.time - recording_->time)), 0.05);
        judge("end of the record", now() - latest.time, 0.1);
    }
    happens("waking");
    if (now() < moves_until_) happens("waking in motion", moves_until_ - now());
    if (now() < happened_["drop"]) happens("waking in a fall");
    if (now() < happened_["run"]) happens("waking in a run", happened_["run"] - now());
    if (world.hard_iron.length() > 0) happens("beginning beside a magnet");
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

void Day::live(double seconds) {
    for (const double end = now() + seconds; now() < end; look()) {
        if (now() < drives_until_ && now() >= next_fix_ && !is_asleep_) {
            next_fix_ = now() + 1;
            tell_motion(motion::Gps{.source = motion::Gps::current,
                                    .speed = 15 << 24,
                                    .course = static_cast<float>(course_(now())),
                                    .courseUncertainty = 3});
        }
        hub.pass(static_cast<std::uint64_t>(std::min(0.1, end - now()) * 1e6) + 1);
    }
}

// --- what happens -------------------------------------------------------------------------------

void Day::happens(const std::string& event, double seconds) {
    double& until = happened_[event];
    until = std::max(until, now() + seconds);
}

void Day::moves(double seconds, bool isRough) {
    if (now() < moves_until_) happens("mixed motions", seconds);
    comes("a raise"); // another motion may have spoilt it
    happens("motion", seconds);
    if (isRough) happens("rough motion", seconds);
    moves_until_ = std::max(moves_until_, now() + seconds);
}

void Day::turn_to(const Vector3& wanted, double seconds) {
    const Vector3 gravity = down(for_good);
    Vector3 axis = wanted.cross(gravity);
    if (axis.length() < 1e-6) axis = gravity.cross(std::fabs(gravity.x) < 0.9 ? x_axis : y_axis);
    world.turn(now(), seconds, axis, degrees_between(wanted, gravity));
    moves(seconds);
}

void Day::raise(double seconds, std::uint64_t seed) {
    const bool isClear = std::fabs(down(now()).z) > 0.95 && !is_explained("missed: a raise", now());
    turn_to({0, -0.866, -0.5}, seconds);
    chip::hold(world, now() + seconds * 0.7, 6, seed);
    moves(seconds * 0.7 + 6);
    if (isClear) due_["a raise"] = now() + seconds + 1.5;
}

void Day::walk(unsigned steps, const chip::Gait& gait, double rise) {
    const double seconds = chip::go(world, now(), steps, gait, rise) - now();
    moves(seconds, true);
    happens("height", seconds);
    if (gait.bounce > 1) happens("run", seconds);
}

motion::StepReport Day::pedometer() {
    tell_motion(motion::Configure{.enableActivity = 1, .enableStepCounting = 1, .sendState = 1});
    live(0.01);
    return unpack<motion::StepReport>(latest_["vqa 4"].payload);
}

void Day::count_walk(unsigned steps, const chip::Gait& gait, unsigned floors) {
    wake();
    rest(12); // what has shaken it before may still be taken for steps
    const motion::StepReport before = pedometer();
    walk(steps, gait, 3.0 * floors);
    rest(22);
    const motion::StepReport after = pedometer();
    judge("steps", std::fabs(double(after.count) - before.count - steps), 6 + 0.12 * steps);
    judge("floors", std::fabs(double(after.floorsUp) - before.floorsUp - floors), 1);
}

void Day::drive(double seconds, double bend, std::uint64_t seed) {
    turn_to({0, -0.94, -0.34}, 1);
    const Vector3 ahead = world.pose(for_good).attitude(y_axis - z_axis);
    const double course = std::atan2(-ahead.y, ahead.x) / degree, bends_at = now() + seconds / 2;
    course_ = [=](double time) {
        return std::fmod(course - bend * chip::ease(time, bends_at, 5) + 720, 360);
    };
    chip::drive(world, now() + 1, seconds, chip::Carried::mounted, seed);
    world.turn(bends_at, 5, down(for_good) * -1, bend);
    drives_until_ = now() + seconds + 1;
    if (is_explained("end of a climb", now())) happens("drive amid a climb", seconds + 1);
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
    happens("drop", fall);
    if (now() < happened_["waking"] + 0.5) happens("waking in a fall");
}

void Day::tap() {
    due_["a tap"] = now() + 0.2;
    board.touch->tap(10'000, 10'000);
}

void Day::charge() {
    due_["the charger"] = now() + 0.2;
    board.charger->report({1, 2, 3, 4, 5});
}

void Day::say(bool isPhrase) {
    const auto words = isPhrase ? audio_data::phrase() : audio_data::other_words();
    const double end = world.sound.play(now(), words, 16'000);
    if (!isPhrase) return;
    if (is_asleep_) due_["the phrase"] = end + 1.2;
    happens("phrase", end - now());
}

void Day::call_from_modem() {
    due_["the modem's echo"] = now() + 0.2;
    board.modem->send({.type = zeph::modem::echo_request, .payload = {0, 0, 0, 0, 1, 2, 3}});
}

void Day::tell(const chip::Story& story, std::span<const chip::Event<Day>> events) {
    for (const std::string& step : story) {
        chip::tell(*this, events, step);
        happens(step.substr(0, step.find(' ')));
    }
    end();
}
