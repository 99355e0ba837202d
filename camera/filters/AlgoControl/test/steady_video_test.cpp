// The video's stabiliser as algorithm control asks it, and what a host and its user see of it. The
// driver is asked directly, for any size.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/drivers/VIS/test/shaken_camera.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/host/preset.h"
#include "camera/records/lens/control.h"

#include <random>

namespace camera::test {
namespace {

std::uint64_t ticks(double seconds) {
    return static_cast<std::uint64_t>(seconds * IspTimestampFrequency());
}

/// A device that moves, and its wide camera with a lens that a stabiliser may move.
struct MovingCamera : ShakenDevice {
    static constexpr std::uint16_t width = 4032, height = 3024;
    static constexpr double readout = 0.016, exposure = 0.010;

    MovingCamera(AlgoChannel& channel, Angles how)
        : ShakenDevice{std::move(how)}, d(channel.Descriptor()) {
        d.hVisDrv->algOn = true;
        layout.enable(sCIspMetaDataSharedInput::section, true);
        layout.enable(sCIspMetaDataSharedVisDebug::section, true);
        layout.enable(sCIspMetaDataSharedVisTransform::section, true);
        block.resize(layout.size() / 4);
        layout.write_directory(*host().header());
        meta.frameRate = 30 << 8;
        meta.sensorHeight = height;
        meta.readoutTime = static_cast<std::uint32_t>(readout * 1e6);
        meta.ae.integrationTimeUs = static_cast<std::uint32_t>(exposure * 1e6);
        meta.zoom.sensorReadOutCropRect = meta.zoom.windows.fes.rect = {0, 0, width, height};
    }
    HostBlock host() { return {block.data(), 4 * block.size()}; }

    /// Widths and heights: of the scaler's input, of its output, and of the crop.
    std::uint32_t frame(const std::array<std::uint16_t, 6>& sizes, Point aside = {}) {
        const auto [inW, inH, outW, outH, cropW, cropH] = sizes;
        CVisCtrlDrv::_sVisProcessFrameInfo job = {inW, inH, outW, outH, cropW, cropH, 0,
                                                  0,   0,   0,    0,    0,     0};
        job.asideX = static_cast<int>(aside.x), job.asideY = static_cast<int>(aside.y);
        constexpr double late = 0.003; ///< are the records of the motion
        now += 1 / 30.0;
        meta.timestamp = ticks(now);
        for (; sampled < now + readout; sampled += 0.005) {
            sMotionDataMeta sample = {};
            sample.kind = MOTION_DATA_PROCESSED;
            sample.ispTimeStamp = ticks(sampled);
            sample.attitude = attitude(sampled - late);
            sample.gravity = {0, 0.6f, -0.8f};
            motion.AddMotionData(&sample);
        }
        std::uint32_t words = 0;
        d.hVisDrv->Process(host(), &meta, &d.drivers->hBESDrv, &job, table.data(),
                           static_cast<std::uint32_t>(table.size()), &words);
        return words;
    }
    template <typename Value>
    Value seen(std::size_t section, std::size_t offset) {
        return load<Value>(host().bytes(section).data() + offset);
    }

    sAlgoControlChDescr& d;
    CMotionService motion{"Motion", nullptr, 0, 0};
    CLensService lens{"Lens", nullptr, 0, 0};
    HostLayout layout;
    std::vector<std::uint32_t> block;
    sMetaData meta = {};
    double now = 1, sampled = 0.9;
    std::array<std::int32_t, 1728 / 4> table = {};
};

constexpr std::size_t debug = 16, transform = 20;

/// A stabiliser for the lens, a host and a user do what they like. Tells where the recording shows
/// a far point, in pixels from its middle, as if it weren't zoomed.
class Recording : public MovingCamera {
  public:
    /// While the lens is on, it takes out the shake, too.
    Recording(AlgoChannel& channel, const Angles& how, bool isOn)
        : MovingCamera(channel,
                       [this, how](double time) {
                           const auto [x, y] = how(time);
                           return Point{x + turned_, y};
                       }),
          hand_{how} {
        if (isOn) stabilise(LC_OIS_MODE_VIDEO, middle);
        film(60);
    }

    /// By how much the point moves, from where it was before, and on the average from frame to
    /// frame.
    struct Movement {
        double away, between;
    };
    Movement film(int frames) {
        const Point before = last_;
        Movement it = {};
        for (int i = 0; i < frames; ++i) {
            const Point previous = std::exchange(last_, take());
            it.away = std::max(it.away, std::hypot(last_.x - before.x, last_.y - before.y));
            it.between += std::pow(std::hypot(last_.x - previous.x, last_.y - previous.y), 2);
        }
        it.between = std::sqrt(it.between / frames);
        return it;
    }

    // --- what may happen ---
    void stabilise(eLCOpticalImageStabilizationMode mode, Point place) {
        host().section<sCIspMetaDataSharedInput>()->oisMode = mode;
        if (std::exchange(isOn_, mode != LC_OIS_MODE_OFF) && !isOn_) fallen_ = passed() + 0.2;
        wanted_ = place;
    }
    /// The device is held otherwise, and nobody sees where that leaves its lens.
    void sink(Point place) {
        wanted_ = place;
        film(30);
    }
    /// Who cuts the frame, in their order. Each counts from the first pixel that the last one left.
    enum Cutter { sensor_interface, memory, front_end };
    void zoom(double factor, Cutter by) {
        const auto part = [factor](int size) { return static_cast<std::uint32_t>(size / factor); };
        view_ = {0, 0, part(width), part(height)};
        view_.x = static_cast<int>(width - view_.width) / 2;
        view_.y = static_cast<int>(height - view_.height) / 2;
        zoom_ = factor;
        const sBTRect all = {0, 0, width, height}, rest = {0, 0, view_.width, view_.height};
        meta.zoom.sensorReadOutCropRect = by == sensor_interface ? view_ : all;
        meta.zoom.rawDMASrcCropRect = by == sensor_interface ? rest : by == memory ? view_ : all;
        meta.zoom.windows.fes.rect = by == front_end ? view_ : rest;
        meta.readoutTime = static_cast<std::uint32_t>(
            readout * 1e6 * meta.zoom.sensorReadOutCropRect.height / height);
    }
    /// The first frame after it counts as the one before.
    void standby(double turn) {
        now += 2;
        turned_ += turn;
        last_ = take();
    }
    void grow() { input_ = {1408, 1056}; }
    void show_corner() { part_ = 0.5; }

    // µm; gravity leaves the lens at the last.
    static constexpr Point middle = {0, 0}, aside = {40, -25}, sunk = {-15, 35},
                           resting = {20, -15};

  private:
    static constexpr double pixel = 1.4;    ///< µm
    static constexpr double focal = 2771.0; ///< pixels; see the lens's usual calibration
    static constexpr std::uint16_t out_width = 704, out_height = 528;

    Point take() {
        pass(now + 1 / 30.0 + readout);
        const auto [in_width, in_height] = input_;
        const auto cropped = [this](int size) { return static_cast<std::uint16_t>(size * part_); };
        const Point aside = {(part_ - 1) / 2 * in_width, (part_ - 1) / 2 * in_height};
        frame({in_width, in_height, out_width, out_height, cropped(in_width), cropped(in_height)},
              aside);

        Point at = {};                // on the sensor
        for (int i = 0; i < 4; ++i) { // each row has its own time
            const double time = now + readout * at.y / height - exposure / 2;
            const Point view = ahead(time), shift = place(time);
            at = {(width - 1) / 2.0 + focal * view.x + shift.x / pixel,
                  (height - 1) / 2.0 + focal * view.y + shift.y / pixel};
        }
        const double scale = 1.0 * in_height / view_.height;
        const auto core = seen<_sGVSStorageCore>(debug, 0x8018);
        const auto* const warp = host().section<sCIspMetaDataSharedVisTransform>();
        const double whole = 1.1 * out_height / in_height;
        const Point it =
            shown(core, warp->slices, whole / part_,
                  {(at.x + 0.5 - view_.x) * scale - 0.5, (at.y + 0.5 - view_.y) * scale - 0.5});
        return {((it.x - out_width / 2.0) * part_ + aside.x * whole) / zoom_,
                ((it.y - out_height / 2.0) * part_ + aside.y * whole) / zoom_};
    }

    // --- the lens, by the millisecond ---
    void pass(double until) {
        constexpr double sluggishness = 5;
        while (passed() < until) {
            if (isOn_ || passed() < fallen_) tell(lens_);
            const auto [right, down] = hand_.ahead(passed());
            const double helped = isOn_ ? focal * pixel : 0;
            places_.push_back(lens_);
            lens_.x += (wanted_.x - helped * right - lens_.x) / sluggishness;
            lens_.y += (wanted_.y - helped * down - lens_.y) / sluggishness;
        }
    }
    double passed() const { return 0.5 + static_cast<double>(places_.size()) / 1000; }
    Point place(double time) const {
        return places_.at(static_cast<std::size_t>((time - 0.5) * 1000));
    }
    void tell(Point place) {
        _sLenPositionXY sample = {};
        sample.x = static_cast<float>(place.x), sample.y = static_cast<float>(place.y);
        sample.ispTimeStamp = ticks(passed());
        lens.AddLenXYPos(0, &sample);
    }

    const ShakenDevice hand_;
    bool isOn_ = false;
    double fallen_ = 0; ///< when the lens had come to rest since it was let go
    Point wanted_ = resting, lens_ = resting;
    std::vector<Point> places_;
    double turned_ = 0, zoom_ = 1;
    sBTRect view_ = {0, 0, width, height};
    std::array<std::uint16_t, 2> input_ = {1056, 792};
    double part_ = 1; ///< of the input's sides, from its first corner
    Point last_ = {};
};

/// What happens to one lens and one stream, in a row.
constexpr struct {
    const char* name;
    void (*happen)(Recording&);
    double jump = 1; ///< in pixels, of a device at rest; more where the lens counts from elsewhere
} changes[] = {
    {"the host puts the lens aside", [](auto& it) { it.stabilise(LC_OIS_MODE_REST, it.aside); }},
    {"a still begins", [](auto& it) { it.stabilise(LC_OIS_MODE_STILL, it.aside); }},
    {"and is over", [](auto& it) { it.stabilise(LC_OIS_MODE_REST, it.aside); }},
    {"the memory's crop zooms", [](auto& it) { it.zoom(2, it.memory); }},
    {"the front end zooms", [](auto& it) { it.zoom(3, it.front_end); }},
    {"the scaler's input grows", [](auto& it) { it.grow(); }},
    {"it isn't zoomed any more", [](auto& it) { it.zoom(1, it.front_end); }},
    {"a standby, in which the device turns", [](auto& it) { it.standby(3 * degree); }},
    {"the lens's history is emptied", [](auto& it) { it.lens.ResetLenXY(0); }},
    {"the lens is let go", [](auto& it) { it.stabilise(LC_OIS_MODE_OFF, it.resting); }, 8},
    {"it sinks", [](auto& it) { it.sink(it.sunk); }},
    {"a still begins there", [](auto& it) { it.stabilise(LC_OIS_MODE_STILL, it.sunk); }},
    {"and is steadied again", [](auto& it) { it.stabilise(LC_OIS_MODE_VIDEO, it.middle); }, 8},
    {"only a corner is shown", [](auto& it) { it.show_corner(); }},
};

using SteadyVideo = AlgoBench;

TEST_F(SteadyVideo, ThePictureOfADeviceAtRestStaysWhereItIs) {
    with_channel([](AlgoChannel& channel) {
        Recording it(channel, hand(0, 0), true);
        for (const auto& [name, happen, jump] : changes) {
            happen(it);
            EXPECT_LT(it.film(45).away, jump) << name;
        }
    });
}

TEST_F(SteadyVideo, AFilmThatBeginsInAStillsModeDoesntSlideAside) {
    with_channel([](AlgoChannel& channel) {
        Recording it(channel, hand(0, 0), false);
        it.d.hVisDrv->StreamReset();
        it.stabilise(LC_OIS_MODE_STILL, it.resting);
        it.film(1);
        EXPECT_LT(it.film(45).away, 0.5);
    });
}

TEST_F(SteadyVideo, TheLensAndTheWarpDontTakeOutTheSameShake) {
    with_channel([](AlgoChannel& channel) {
        Recording it(channel, hand(0.5, 0.3), false);
        for (const auto& [name, happen, jump] : changes) {
            happen(it);
            it.film(15);
            EXPECT_LT(it.film(60).between, 1) << name;
        }
    });
}

TEST_F(SteadyVideo, ALensThatLiesAsideLeavesAZoomRoomForTheShake) {
    with_channel([](AlgoChannel& channel) {
        Recording it(channel, hand(0.5, 0.3), true);
        it.zoom(3, it.front_end);
        it.stabilise(LC_OIS_MODE_OFF, {60, 0});
        it.film(60);
        EXPECT_LT(it.film(60).between, 0.5);
    });
}

TEST_F(SteadyVideo, AFastShakeIsTakenOutWhoeverCutsTheZoomedFrame) {
    with_channel([](AlgoChannel& channel) {
        const auto trembling = [](double time) {
            const double angle = 0.1 * degree * std::sin(2 * std::numbers::pi * 10 * time);
            return Point{angle, angle};
        };
        for (const auto by :
             {Recording::sensor_interface, Recording::memory, Recording::front_end}) {
            channel.Descriptor().hVisDrv->StreamReset();
            Recording it(channel, trembling, false);
            it.zoom(3, by);
            it.film(60);
            EXPECT_LT(it.film(60).between, 0.1) << by;
        }
    });
}

/// It overtakes the lens's driver when that waits for a new voltage.
TEST_F(SteadyVideo, AFrameWhoseLensIsntKnownYetIsLikeTheOthers) {
    with_channel([](AlgoChannel& channel) {
        Recording it(channel, hand(0, 0), true);
        it.stabilise(LC_OIS_MODE_REST, it.aside);
        it.film(45);
        auto& mode = it.host().section<sCIspMetaDataSharedInput>()->oisMode;
        const auto real = std::exchange(mode, LC_OIS_MODE_OFF);
        EXPECT_LT(it.film(1).away, 1);
        mode = real;
        EXPECT_LT(it.film(1).away, 1);
    });
}

/// About its x, at a steady speed.
Point turning(double time) { return {0.02 * time, 0}; }

TEST_F(SteadyVideo, TheHostSeesHowAFrameIsSteadied) {
    with_channel([](AlgoChannel& channel) {
        MovingCamera it(channel, turning);
        constexpr std::array<std::uint16_t, 6> full_hd = {2880, 2160, 1920, 1080, 2880, 1620};
        for (int i = 0; i < 5; ++i)
            EXPECT_EQ(it.frame(full_hd), 0u) << "without bit 1 nothing is warped";

        const auto words = [&](std::size_t section, std::initializer_list<std::size_t> offsets) {
            std::vector<std::uint32_t> all;
            for (const std::size_t offset : offsets)
                all.push_back(it.seen<std::uint32_t>(section, offset));
            return all;
        };
        EXPECT_THAT(words(transform, {0, 4}), ElementsAre(4, 34));
        // Version, flags; poses, step, output; the stretched input and the samples; slices again.
        EXPECT_THAT(words(debug, {0, 4, 8 + 24, 8 + 28, 8 + 56, 0x4C, 0x4C + 108, 0x8018 + 14784}),
                    ElementsAre(4, 1, 6, 32, 1920, 2880, 7, 34));
        EXPECT_NEAR(it.seen<double>(debug, 0x4C + 96), it.now, 1e-6);
        EXPECT_FLOAT_EQ(it.seen<float>(debug, 0x5FF8 + 12), 1.1f * 1920 / 2880);
        EXPECT_NEAR(it.seen<float>(debug, 0x4C + 92), -0.8, 1e-5);
        EXPECT_EQ(it.seen<float>(debug, 0x1F6C + 36), it.seen<float>(transform, 8 + 36));
        // The steady camera lags behind: it is turned back about x, which moves the picture across.
        const double lag = it.seen<double>(debug, 0xC018 + 5872 + 8);
        EXPECT_LT(lag, -1e-4);
        EXPECT_EQ(it.seen<double>(debug, 0x8018 + 15488 + 8), lag);

        // A narrower crop is stretched to the output's shape, and counts by its height.
        it.frame({2880, 2160, 1920, 1080, 2400, 1620});
        EXPECT_EQ(words(debug, {0x4C}), std::vector{3456u});
        EXPECT_FLOAT_EQ(it.seen<float>(debug, 0x5FF8 + 12), 1.1f * 1080 / 1620);

        it.d.hVisDrv->algOn = false;
        it.frame(full_hd);
        EXPECT_THAT(words(transform, {0, 4}), ElementsAre(4, 0));
        EXPECT_THAT(words(debug, {0, 4}), ElementsAre(4, 0));

        // A photograph, say, in a buffer that comes back.
        for (const std::size_t section : {debug, transform})
            std::ranges::fill(it.host().bytes(section), std::byte{0xFF});
        host_block_preset(it.host());
        EXPECT_THAT(words(transform, {0, 4}), ElementsAre(4, 0));
        EXPECT_THAT(words(debug, {0, 4}), ElementsAre(4, ~3u));
    });
}

TEST_F(SteadyVideo, NoFrameWaitsForAHubThatSendsNothing) {
    with_channel([](AlgoChannel& channel) {
        MovingCamera it(channel, turning);
        it.meta.frameRate = 120 << 8;
        const auto seconds_of_frame = [&] {
            const std::uint64_t before = IspTimeCodeGet();
            it.frame({2112, 1188, 704, 396, 2112, 1188});
            return static_cast<double>(IspTimeCodeGet() - before) / IspTimestampFrequency();
        };
        seconds_of_frame();
        it.sampled = 1e9;
        EXPECT_GT(seconds_of_frame(), 0.004) << "a sample may be late";
        EXPECT_LT(seconds_of_frame(), 0.001);
    });
}

/// A frame of whole lines can be a little shorter than 1/120 s.
TEST_F(SteadyVideo, AFilmAtAHundredAndTwentyHasTwoPosesAFrame) {
    with_channel([](AlgoChannel& channel) {
        MovingCamera it(channel, turning);
        for (const auto& [rate, poses] : {std::pair{0x7800, 2u}, {0x7804, 2u}, {0xF000, 1u}}) {
            it.d.hVisDrv->StreamReset();
            it.meta.frameRate = static_cast<std::uint16_t>(rate);
            it.frame({2112, 1188, 704, 396, 2112, 1188});
            EXPECT_EQ(it.seen<std::uint32_t>(debug, 8 + 24), poses) << rate;
        }
    });
}

TEST_F(SteadyVideo, AnySizeAndRateCanBeSteadiedOrIsLeftAlone) {
    with_channel([](AlgoChannel& channel) {
        MovingCamera it(channel, turning);
        const auto step = [&] { return it.seen<std::uint32_t>(debug, 8 + 28); };
        it.frame({4032, 3024, 1440, 1080, 4032, 3024});
        EXPECT_EQ(step(), 32u);
        it.frame({4032, 3024, 2400, 1800, 4032, 3024});
        EXPECT_EQ(step(), 64u) << "a running stream has grown";
        EXPECT_EQ(it.seen<std::uint32_t>(transform, 4), 29u);

        std::mt19937 random(1);
        for (int i = 0; i < algo_rounds(300); ++i) {
            if (i % 10 == 0) it.d.hVisDrv->StreamReset();
            it.meta.frameRate = static_cast<std::uint16_t>(random());
            it.meta.binH = it.meta.binW = random() % 2;
            it.meta.zoom.windows.fes.rect.height = random() % 3024;
            const auto size = [&] { return static_cast<std::uint16_t>(random() >> random() % 32); };
            it.frame({size(), size(), size(), size(), size(), size()});
            EXPECT_LE(it.seen<std::uint32_t>(transform, 4), 48u);
        }
    });
}

} // namespace
} // namespace camera::test
