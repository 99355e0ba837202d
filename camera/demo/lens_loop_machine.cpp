// camera-lens-loop IMAGE: the focus goes where the host tells it, in closed loop, before a textured
// card. The host sees each sample of the loop, and the board knows where the lens really is.

#include "camera/demo/run.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_lens.h"
#include "chip/host/camera/preview_stream.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

constexpr std::uint16_t wide = 0;
constexpr double q8 = 256;                    ///< heights have so many steps in a µm
constexpr std::uint32_t direct_focus = 0x710; // positions go past the focus filter
// This makes 6 codes a microsecond, the factor that `take` uses for exposure times.
constexpr std::uint64_t time_codes_a_ms = 6000;

/// How much a picture's middle changes from pixel to pixel, whatever its exposure.
double sharpness(const chip::PreviewStream::Picture& it) {
    double changes = 0, light = 0;
    for (std::uint32_t y = it.height / 4; y < it.height * 3 / 4; y += 4)
        for (std::uint32_t x = it.width / 4; x < it.width * 3 / 4; ++x) {
            const auto* const at = &it.luma[std::size_t{y} * it.stride + x];
            const double level = std::to_integer<int>(at[0]);
            const double change = std::to_integer<int>(at[1]) - level;
            changes += change * change;
            light += level * level;
        }
    return 1000 * std::sqrt(changes / light);
}

// Each picture that arrives runs `take`, which keeps the latest readings in the fields; `move` and
// `rest` wait for pictures and then read them. The callback holds `this`, so a Watch must stay
// where it was built. The stream is declared last and so destroyed first, while the fields its
// callback writes still exist.
class Watch {
  public:
    explicit Watch(chip::CameraSystem& system) : system_(system), stream(system.camera, wide) {
        stream.on_picture = [this](const chip::PreviewStream::Picture& it) { take(it); };
    }

    /// The samples count from here on.
    void begin() {
        fewest = 1000, most = 0;
        // A zero in first_ makes the next sample the start of the count. last_ and in_order_ keep
        // their values, so the order is also checked across this point.
        first_ = 0, samples_ = 0;
    }
    /// One line of the table. Pictures take long, so only some moves are `seen`.
    bool move(int height, bool seen, double tolerance = 2) {
        const chip::Detail detail = seen ? chip::Detail::fine : chip::Detail::none;
        system_.board.front_end().set_detail(detail);
        // In steps of 1/256 µm, 150 µm become 38400.
        target_ = static_cast<std::int32_t>(height * q8);
        // Target and mark are set before the command goes out, so that the first sample with the
        // new target can set the mark.
        moved_ = 0;
        if (!system_.camera.ask<CISP_CMD_CH_APS_POSITION_SET>(wide, {.value = target_}))
            return false;
        // Waits for a picture whose exposure began at least 40 ms, or 240000 time codes, after the
        // first sample with the new target. Until such a sample comes, moved_ is 0 and the wait
        // goes on.
        while (moved_ == 0 || exposed_ < moved_ + 40 * time_codes_a_ms)
            if (!stream.wait_for_pictures(1)) return false;
        const double told = told_, truth = place();
        std::printf("%8d um %7.1f um %9.1f um", height, told, truth);
        bool good = std::abs(told - truth) < tolerance && std::abs(truth - height) < tolerance + 1;
        if (seen) {
            // Later pictures overwrite sharpness_, so the early value is copied. The second one
            // follows 30 pictures on, of which only the last three are fine, and may differ by
            // less than 5 percent.
            const double soon = sharpness_;
            system_.board.front_end().set_detail(chip::Detail::none);
            if (!stream.wait_for_pictures(27)) return false;
            system_.board.front_end().set_detail(chip::Detail::fine);
            if (!stream.wait_for_pictures(3)) return false;
            std::printf(" %13.1f %12.1f", soon, sharpness_);
            good &= std::abs(soon / sharpness_ - 1) < 0.05;
        }
        std::printf("\n");
        return good;
    }
    /// A standby lets the lens go, and the frames after it can't wait until somebody notices.
    bool rest() {
        system_.board.front_end().set_detail(chip::Detail::fine);
        if (!stream.wait_for_pictures(3)) return false;
        const double before = sharpness_, held = place();
        const auto standby = [&](std::uint8_t enter) {
            return bool(system_.camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = enter}));
        };
        // The end is fixed before standby begins, so the time that the command takes is part of
        // the half second.
        const std::uint64_t end = system_.board.clock().now() + 12'000'000;
        if (!standby(1)) return false;
        system_.host.wait([&] { return system_.board.clock().now() >= end; });
        if (!standby(0) || !stream.wait_for_pictures(2)) return false;
        std::printf("Half a second in standby: the card was %.1f sharp, and is %.1f in the next "
                    "frame but one.\nThe lens was at %.1f um, and is at %.1f um.\n",
                    before, sharpness_, held, place());
        return std::abs(sharpness_ / before - 1) < 0.05;
    }
    // This is where the board's model has the lens, against which the firmware's own reading is
    // checked.
    double place() const { return system_.cameras.floating_lens(wide).lens().place().z; }

    /// One a millisecond, each once and in order. Some come late: the sensor shares their bus.
    bool has_all_samples() const {
        // At one sample a millisecond, the count should equal the time between the first and last.
        // It is one higher, as 1000 samples span 999 ms, which the 1 percent allows for.
        const double milliseconds = static_cast<double>(last_ - first_) / time_codes_a_ms;
        return in_order_ && std::abs(samples_ / milliseconds - 1) < 0.01;
    }
    unsigned fewest = 1000, most = 0; ///< samples of a frame

  private:
    void take(const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const log = block.section<sCIspMetaDataSharedAps>();
        const auto* const ae = block.section<sCIspMetaDataSharedAE>();
        // A picture without both sections changes nothing, not even the sharpness.
        if (log == nullptr || ae == nullptr) return;
        for (const sApsLogEntry& it : std::span(log->entries, log->count)) {
            const std::uint64_t time = it.timeCode.value();
            if (first_ == 0) first_ = time;
            // A repeated time code fails this as well as an earlier one, and once false the flag
            // stays so.
            in_order_ &= time > last_;
            last_ = time;
            ++samples_;
            told_ = it.position / q8;
            // Only the first sample with the target marks the move; later ones leave the mark
            // alone.
            if (moved_ == 0 && it.target == target_) moved_ = time;
        }
        fewest = std::min<unsigned>(fewest, log->count);
        most = std::max<unsigned>(most, log->count);
        // Subtracting the exposure from the frame's timestamp gives its start: 10000 µs take off
        // 60000 codes.
        exposed_ = block.header()->timestamp.value() - 6 * std::uint64_t{ae->exposureTime};
        sharpness_ = sharpness(picture);
    }

    chip::CameraSystem& system_;
    std::int32_t target_ = 0;
    bool in_order_ = true;
    double samples_ = 0;
    std::uint64_t first_ = 0, last_ = 0, moved_ = 0, exposed_ = 0; ///< time codes
    double told_ = 0, sharpness_ = 0;

  public:
    chip::PreviewStream stream;
};

/// In automatic mode the firmware doesn't trust its sensors until it has found the lower stop.
bool find_stop(chip::CameraSystem& system, Watch& watch) {
    constexpr double shift = 15, micrometres_a_count = 0.38;
    chip::PositionActuator& lens = system.cameras.floating_lens(wide);
    // The module is copied, changed and fitted again, so its other properties stay as they were.
    // The shift of 15 µm becomes about 39.5 counts of the sensor.
    chip::LensModule worn = lens.module();
    worn.focus_sensor.shift = shift / micrometres_a_count;
    lens.set_module(worn);
    if (!system.camera.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(wide, {.value = LC_APS_MODE_AUTO}) ||
        !watch.stream.wait_for_pictures(8))
        return false;
    const auto found = system.camera.ask<CISP_CMD_CH_APS_STARTUP_CAL_STATS_GET>(wide);
    // The calibration must have finished and also report status 0, or the moves below would prove
    // nothing.
    if (!found || found->value.done == 0 || found->value.status != 0) return false;
    std::printf(
        "Its sensors shift by %.0f um. The firmware finds the lens's stop, and knows again.\n",
        shift);
    bool agree = true;
    for (const int height : {60, 150, 280})
        agree &= watch.move(height, false, 5);
    return agree;
}

bool show(chip::CameraSystem& system) {
    using namespace chip::subjects;
    system.board.scene().surfaces =
        wall(10) + textured_card(chip::Area::around(0, 0, 1.3f, 1), 0.5f);
    chip::CameraHost& camera = system.camera;
    Watch watch(system);
    // The section with the loop's samples is switched on before the stream starts, because `take`
    // skips pictures that lack it.
    if (!camera.start(1 << wide) || !watch.stream.configure(6, 1008, 756) ||
        !camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
            wide, {.section = sCIspMetaDataSharedAps::section, .enable = 1}) ||
        !watch.stream.start() || !watch.stream.wait_for_pictures(10))
        return false;
    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {.property = direct_focus, .value = 1});
    if (!camera.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(wide, {.value = LC_APS_MODE_CLOSED_LOOP}) ||
        !watch.stream.wait_for_pictures(4))
        return false;
    // Samples from the start and the change of mode are left out of the count.
    watch.begin();

    std::printf("An AD5844 holds the wide camera's lens, and the host sees how sharp a card is.\n"
                "      asked      told     it is at  after 40 ms  a second on\n");
    bool agree = true;
    for (const int height : {150, 60, 300, 40, 220, 100, 110, 112, 260, 85})
        agree &= watch.move(height, height == 150 || height == 110 || height == 85);
    std::printf("The host got %u to %u samples of the loop with each frame, %s.\n", watch.fewest,
                watch.most, watch.has_all_samples() ? "each once and in order" : "with gaps");
    // A frame of a thirtieth of a second holds about 33 samples, hence the bounds. They are judged
    // before the standby, which interrupts the frames.
    agree &= watch.has_all_samples() && watch.fewest >= 32 && watch.most <= 35;
    agree &= watch.move(130, false) && watch.rest();
    return agree && find_stop(system, watch) && watch.stream.stop();
}

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(argc, argv, [](chip::CameraSystem& system) {
        // The actuator is fitted and given its temperature and gravity before the boot, so the
        // firmware finds it in place when it starts.
        chip::PositionActuator& lens = system.cameras.fit(wide, chip::actuators::ad5844);
        lens.set_temperature(system.cameras[wide].celsius);
        // Nobody tells the firmware how the device is held, so it takes the lens to look down.
        lens.set_gravity({0, 0, -1});
        return system.boot() && show(system);
    });
}
