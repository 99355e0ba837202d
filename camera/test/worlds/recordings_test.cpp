// Any recording: the one who films trembles, walks and turns, zooms and takes photographs; the
// light changes, the hub is silent, the app is busy. The pictures still come one by one, move no
// more than the hand, and in the end show what the device looks at.

#include "camera/records/lens/control.h"
#include "camera/test/worlds/App.h"
#include "camera/test/worlds/Panorama.h"
#include "chip/native/events.h"

namespace camera::test {
namespace {

using chip::Rotation, chip::Vector3;

/// From 0 to 1, without a jerk.
double eased(double time, double from, double length) {
    const double part = std::clamp((time - from) / length, 0.0, 1.0);
    return part * part * (3 - 2 * part);
}
double wave(double time, double hertz) { return std::sin(2 * std::numbers::pi * hertz * time); }

/// How a device is held. Its movements add up; each gives degrees upwards, aside and about the
/// view, by the machine's seconds.
class Hand {
  public:
    using Movement = std::function<Vector3(double time)>;

    void add(double from, double length, Movement it) {
        movements_.push_back(std::move(it));
        over_ = std::max(over_, from + length);
    }
    /// It begins and ends gently.
    void add_gently(double from, double length, const Movement& it) {
        constexpr double ease = 0.3;
        add(from, length + ease, [=](double time) {
            return it(time) * (eased(time, from, ease) - eased(time, from + length, ease));
        });
    }
    /// When the last movement is.
    double over() const { return over_; }
    Rotation operator()(double time) const {
        Vector3 sum;
        for (const Movement& it : movements_)
            sum = sum + it(time) * chip::degree;
        return Rotation::about(chip::z_axis, sum.z) * Rotation::about(chip::x_axis, sum.x) *
               Rotation::about(chip::y_axis, sum.y);
    }

  private:
    std::vector<Movement> movements_;
    double over_ = 0;
};

/// By how much the middle of three pictures in a row, or its edge, leaves a steady movement. In
/// halves of their width.
double jerk(const std::array<Rotation, 3>& turns, double field) {
    double most = 0;
    for (const Vector3& ray : {chip::z_axis, chip::z_axis + chip::y_axis * field})
        most = std::max(most, (turns[0](ray) - turns[1](ray) * 2 + turns[2](ray)).length());
    return most / field;
}

class Recording {
  public:
    Recording(App& its_app, chip::Sight& complaints)
        : app(its_app), device(app.device), complaints_(complaints) {
        device.hand.movement = [this](double time) { return hand(time); };
        device.on_frame = [this](std::uint16_t, const Device::Frame& it) { take(it); };
        device.on_still = [this](std::uint16_t, const Device::Frame&) {
            photographs_due -= photographs_due > 0; // one may come though it was given up
        };
        excuse(pace, 0.1), excuse(steadiness, 0.2);
        // The first picture tells how much is seen without a zoom, so it has to be a good one. New
        // light may spoil those that come with the story.
        pass(0.1);
    }
    ~Recording() {
        device.on_frame = device.on_still = nullptr;
        device.hand.movement = nullptr;
    }

    App& app;
    Device& device;
    chip::Scene& scene = device.system.board.scene();
    Hand hand;
    int photographs_due = 0;

    double now() const { return static_cast<double>(device.machine.now()) / 24e6; }
    void pass(double seconds) {
        device.pass(static_cast<unsigned>(1000 * seconds) + 1);
        if (device.machine.stopped()) throw std::runtime_error("the cameras have stopped");
    }
    void zoom(double factor) {
        constexpr double until_shown = 0.3;
        app.zoom(zoom_ = factor);
        excuse(steadiness, until_shown);
    }
    void stabilise(std::uint32_t mode) {
        device.camera.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(app.cameras[0], {.value = mode});
        excuse(steadiness, 0.3); // the lens's places count from elsewhere
    }

    void take_photograph_with_flash() {
        photographs_due += app.take_photograph_with_flash();
        flashes_ = true;
    }

    /// Something explains that these suffer, for so long.
    enum Quality { steadiness, pace };
    void excuse(Quality it, double seconds) {
        judged_from_[it] = std::max(judged_from_[it], now() + seconds);
    }

    /// In the end everything is as in the beginning, but for where the device looks.
    void judge_rest() {
        constexpr double at_rest = 1.5, latest = 5; // with flash a photograph takes a while
        constexpr double old = 0.5;
        constexpr double aside = 1 * chip::degree, otherwise_zoomed = 0.02;
        zoom(1), stabilise(LC_OIS_MODE_VIDEO);
        scene.light.lux = 1000;
        pass(std::max(hand.over() - now(), 0.0) + at_rest);
        for (const double end = now() + latest; photographs_due > 0 && now() < end;)
            pass(0.1);
        const double newest = now() - time_;
        if (newest > old) return complain("the film ends", newest, "seconds ago");
        const Vector3 off = (hand(now()).inverse() * view_.turn).as_vector();
        if (off.length() > aside)
            complain("it looks aside", off.length() / chip::degree, "degrees");
        if (std::abs(view_.width / whole_.width - 1) > otherwise_zoomed)
            complain("it stays zoomed", whole_.width / view_.width, "times");
        if (photographs_due > 0) complain("photographs", photographs_due, "missing");
    }

  private:
    void complain(const char* what, double number, const char* unit) {
        std::ostringstream text;
        text.precision(3);
        text << number << ' ' << unit << ", at " << now();
        complaints_.note_first(what, text.str());
    }
    void take(const Device::Frame& frame) {
        const HostBlock block(frame.metadata.data(), frame.metadata.size());
        if (!block) {
            if (now() > judged_from_[pace]) complaints_.note("a picture", "without metadata");
            return;
        }
        // What the flash lights is the photograph's. When it comes, depends on the light and on the
        // film's rate.
        flashes_ = flashes_ && photographs_due > 0;
        if (flashes_) excuse(pace, 0.2);
        const double time = device.hand.seconds_at(block.header()->timestamp.value());
        if (time > judged_from_[pace]) judge_pace(time - time_);
        if (time - time_ > 1.5 * period()) clear_ = 0; // a turn goes on while a frame is missing
        time_ = time;
        look(*frame.picture);
    }
    double period() const { return device.system.cameras[app.cameras[0]].frame().period_seconds; }
    void judge_pace(double since_last) {
        constexpr double missing = 1.9; // frames
        const double frames = since_last / period();
        if (frames > missing || frames <= 0) complain("frames", frames, "from one to the next");
    }
    /// Pictures may show a part of the frame, or all of it in other proportions.
    std::vector<panorama::View> first_guesses(const chip::PreviewStream::Picture& picture) const {
        const chip::SensorFrame& frame = device.system.cameras[app.cameras[0]].frame();
        const double all = scene.optics[app.cameras[0]].field;
        std::vector<panorama::View> guesses;
        for (const double shape : {1.0 * picture.height / picture.width,
                                   1.0 * frame.height * frame.bin_y / (frame.width * frame.bin_x)})
            for (double width = all; width > all / 3; width *= 0.94)
                guesses.push_back({hand(time_), width, width * shape});
        return guesses;
    }
    void look(const chip::PreviewStream::Picture& picture) {
        constexpr double forgotten = 0.1, much = 0.015, more_than_the_hand = 1.3;
        constexpr double unclear = 0.3; // while the light has just changed
        // Less than two of the wall's waves don't tell exactly enough where the camera looks.
        constexpr double narrow = 0.15;
        std::vector<panorama::View> guesses = {
            view_, {hand(time_), whole_.width / zoom_, whole_.height / zoom_}};
        if (whole_.width == 0) guesses = first_guesses(picture);
        view_ = panorama::find(picture, guesses);
        if (whole_.width == 0) whole_ = view_;
        clear_ = view_.difference < unclear && view_.width > narrow ? clear_ + 1 : 0;
        shown_ = {view_.turn, shown_[0], shown_[1]};
        shaken_ = std::max(hand_jerk(), (1 - forgotten) * shaken_);
        const double jump = jerk(shown_, view_.width) - caught_up();
        if (time_ > judged_from_[steadiness] && clear_ >= shown_.size() &&
            jump > much + more_than_the_hand * shaken_)
            complain("it jumps", 50 * jump, "% of its width");
    }

    /// Some rows are exposed before the frame's time, and others after it.
    double hand_jerk() const {
        double most = 0;
        for (const double part : {-0.5, -0.25, 0.0, 0.25, 0.5}) {
            const auto held = [&](int ago) { return hand(time_ + (part - ago) * period()); };
            most = std::max(most, jerk({held(0), held(1), held(2)}, view_.width));
        }
        return most;
    }
    /// A steadied picture lags behind a turn until a corner has used up its room, a tenth of the
    /// width or height. From there on it goes as fast as the hand, at once. In halves of its width.
    double caught_up() const {
        constexpr double nearly_all = 0.08;
        const auto [width, height] = std::pair(view_.width, view_.height);
        const Rotation held = hand(time_);
        const auto [across, down, about] = (held.inverse() * shown_[0]).as_vector();
        const double used = std::max((std::abs(across) + std::abs(about) * height) / width,
                                     (std::abs(down) + std::abs(about) * width) / height);
        const Rotation turned = hand(time_ - period()).inverse() * held;
        return used > nearly_all ? turned.as_vector().length() / width : 0;
    }

    chip::Sight& complaints_;
    panorama::View view_ = {}, whole_ = {}; ///< the newest picture's, and that without a zoom
    double zoom_ = 1;
    std::array<Rotation, 3> shown_;
    double time_ = 0, shaken_ = 0; ///< the newest frame's time; the hand's latest jerks
    std::size_t clear_ = 0;        ///< so many pictures in a row
    bool flashes_ = false;         ///< its photograph hasn't come yet
    std::array<double, 2> judged_from_ = {};
};

using chip::Numbers;
using enum chip::Range::Spread;
using enum Recording::Quality;
const chip::Range degrees = {0.1, 2, by_ratio}, seconds = {0.1, 3, by_ratio};

const chip::Event<Recording> events[] = {
    {"wait", 4, {{0.05, 1.5, by_ratio}}, [](Recording& it, Numbers n) { it.pass(n[0]); }},
    {"tremble", // this many times a second
     2,
     {degrees, {1, 9}, seconds},
     [](Recording& it, Numbers n) {
         it.hand.add_gently(it.now(), n[2], [size = n[0], rate = n[1]](double at) {
             return Vector3{wave(at, rate), 0.6 * wave(at, 0.77 * rate),
                            0.3 * wave(at, 0.41 * rate)} *
                    size;
         });
     }},
    {"walk",
     2,
     {degrees, seconds},
     [](Recording& it, Numbers n) {
         it.hand.add_gently(it.now(), n[1], [size = n[0]](double at) {
             return Vector3{wave(at, 1.9) + 0.15 * wave(at, 7.6), 0.8 * wave(at, 0.95),
                            0.7 * wave(at + 0.1, 0.95)} *
                    size;
         });
     }},
    {"turn", // upwards, aside, and about the view
     2,
     {{-10, 10}, {-20, 20}, {-10, 10}, {0.6, 3, by_ratio}},
     [](Recording& it, Numbers n) {
         it.hand.add(it.now(), n[3],
                     [from = it.now(), length = n[3], by = Vector3{n[0], n[1], n[2]}](double at) {
                         return by * eased(at, from, length);
                     });
     }},
    {"knock",
     1,
     {{0.5, 5, by_ratio}},
     [](Recording& it, Numbers n) {
         it.hand.add(it.now(), 0.5, [from = it.now(), size = n[0]](double at) {
             const double since = std::max(at - from, 0.0) / 0.05;
             return Vector3{std::sin(3 * since), 0.7 * std::sin(2 * since), 0} *
                    (size * std::exp(-since));
         });
     }},
    {"zoom", 2, {{1, 3, by_ratio}}, [](Recording& it, Numbers n) { it.zoom(n[0]); }},
    {"photograph",
     1,
     {},
     [](Recording& it, Numbers) { it.photographs_due += it.app.take_photograph(); }},
    {"flash", 1, {}, [](Recording& it, Numbers) { it.take_photograph_with_flash(); }},
    {"light",
     1,
     {{20, 20000, by_ratio}},
     [](Recording& it, Numbers n) { it.scene.light.lux = n[0]; }},
    {"rate",
     1,
     {{24, 30}},
     [](Recording& it, Numbers n) { it.app.film(n[0]), it.excuse(pace, 0.3); }},
    {"lens", // another mode of its stabiliser
     1,
     {{0, 5, whole}},
     [](Recording& it, Numbers n) { it.stabilise(static_cast<std::uint32_t>(n[0])); }},
    {"silence", // of the hub; then the steady picture begins anew
     1,
     {{0.01, 2.5, by_ratio}},
     [](Recording& it, Numbers n) {
         it.device.hand.fall_silent(n[0]);
         it.excuse(steadiness, n[0] + 0.5);
     }},
    {"hub", // loaded anew, with another heading
     1,
     {{0.05, 1.5, by_ratio}, {-3, 3}},
     [](Recording& it, Numbers n) {
         // A sample from just before its new start would be timed by its new clock.
         constexpr double a_sample = 0.005;
         it.device.hand.fall_silent(n[0] + a_sample);
         it.excuse(steadiness, n[0] + 0.5);
         it.pass(n[0]);
         it.device.hand.begin_anew(n[1]);
     }},
    {"rest",
     1,
     {{0.04, 2, by_ratio}},
     [](Recording& it, Numbers n) {
         const auto enter = [&](std::uint32_t whether) {
             it.device.camera.ask<CISP_CMD_CH_STANDBY>(it.app.cameras[0], {.enter = whether});
         };
         it.excuse(pace, n[0] + 0.5), it.excuse(steadiness, n[0] + 1);
         it.photographs_due = 0; // a flash that hasn't come yet is given up
         enter(1);
         it.pass(n[0]);
         enter(0);
     }},
    {"busy", // is the app: buffers run out
     1,
     {{0.02, 0.4, by_ratio}},
     [](Recording& it, Numbers n) {
         it.excuse(pace, n[0] + 0.3), it.excuse(steadiness, n[0] + 0.3);
         it.device.machine.run_until(static_cast<std::uint64_t>(24e6 * n[0]), [] { return false; });
         it.pass(0.2); // the next frames have no metadata, and make no photograph
     }},
};

struct AnyRecording : testing::Test {
    void judge(std::uint16_t camera, std::optional<std::uint32_t> configuration, double rate,
               std::initializer_list<const char*> usual) {
        constexpr unsigned settled = 1000; // milliseconds
        constexpr chip::Detail zoomable{264};
        Device device;
        App app(device, {camera});
        app.configuration = configuration;
        if (camera == front)
            device.width *= 2, device.height *= 2; // less shows a part of the frame
        device.system.board.scene().surfaces = panorama::surfaces();
        device.system.board.front_end().set_detail(zoomable);
        ASSERT_TRUE(app.start());
        app.film(rate);
        device.pass(settled);
        const auto invent = [](std::mt19937& random) {
            return chip::invent_story<Recording>(events, random, 4 + random() % 10);
        };
        const auto live = [&](const chip::Story& story, chip::Sight& complaints) {
            Recording it(app, complaints);
            chip::tell<Recording>(it, events, story);
            it.judge_rest();
        };
        EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge(usual)), 0u);
    }
};

TEST_F(AnyRecording, IsSteadyAndWhole) { judge(wide, {}, 30, {"rate 29.97, walk 1.5 2, wait 2"}); }
TEST_F(AnyRecording, IsSteadyAndWholeAtTheHighestRate) {
    judge(wide, 3, 120, {"silence 0.1, wait 0.1", "rest 0.1696, flash, busy 0.372"});
}
TEST_F(AnyRecording, InFullDetailIsSteadyAndWhole) {
    judge(wide, 4, 60, {"zoom 2, walk 1 1, wait 1"});
}
TEST_F(AnyRecording, OfTheTeleCameraIsSteadyAndWhole) {
    judge(tele, {}, 30, {"light 20000, zoom 2, wait 1"});
}
TEST_F(AnyRecording, OfTheFrontCameraIsWhole) { judge(front, {}, 30, {"turn 5 -10 3 1, zoom 2"}); }

} // namespace
} // namespace camera::test
