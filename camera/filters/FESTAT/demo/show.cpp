// ./run camera-statistics

#include "camera/filters/FESTAT/demo/Meter.h"
#include "camera/filters/IC/demo/picture.h"
#include "camera/filters/IC/demo/script.h"

#include <cstdio>
#include <numeric>

namespace {

constexpr std::uint32_t video_mode = 6, focus_by_hand = 2;
// At this light 10 ms gives about 64 of 255. Four times the light reaches the same in 2.5 ms,
// which show_exposure() builds on.
constexpr unsigned quarter_lux = 3867; // grey of 18 % gets a quarter of full scale in 10 ms

// The request leaves as a line of the log and nothing here waits for its effect, so callers let
// frames pass with After() before they judge the picture.
void stage(RawSubject subject, unsigned lux, unsigned kelvin = 5000, unsigned hertz = 0) {
    CLogger::Print(raw_scene_format, subject, lux, kelvin, hertz);
}

// Only the time varies and the gains stay the same, so brightness is proportional to the time
// until it clips.
void expose(Meter& meter, std::uint32_t microseconds) {
    meter.camera.filter.ManualExposureGainSet(0, microseconds, 0x100, 0x100, 0x100, 0, 0, true);
}

/// A character for each of `count` shares from 0 to 1.
template <std::size_t count>
std::array<char, count + 1> shades(auto share) {
    // The zeroed extra character ends the string for printing.
    std::array<char, count + 1> line = {};
    // A share of 0.55 gives index 5, a plus sign. A share of 1 would give 10 and is held at 9;
    // true and false become the darkest character and a blank.
    for (std::size_t i = 0; i < count; ++i)
        line[i] = " .:-=+*#%@"[std::clamp(static_cast<int>(10 * share(i)), 0, 9)];
    return line;
}

bool show_chart(Meter& meter) {
    stage(RAW_CHART, quarter_lux);
    const Meter::Reading it = meter.After(3);
    if (!it) return false;
    SAY("");
    SAY("A colour chart on a wall: green in 16 x 16 tiles, from a record of %u bytes",
        it->statBufferSizeTotal);
    for (unsigned y = 0; y < Meter::tiles; ++y) {
        char line[4 * Meter::tiles + 1];
        // Each call writes four characters and a null, which the next tile overwrites; the last
        // null falls in the extra place of `line`. The cast leaves at most three digits, so
        // columns stay apart.
        for (unsigned x = 0; x < Meter::tiles; ++x)
            std::snprintf(line + 4 * x, 5, "%4d",
                          static_cast<std::uint8_t>(it.tile(x, y).green + 0.5));
        SAY("  %s", line);
    }
    SAY("");
    SAY("Its histogram");
    const std::span bins = it.histogram(0);
    const double all = std::reduce(bins.begin(), bins.end());
    for (std::size_t first = 0; first < bins.size(); first += 16) {
        const double share = std::reduce(&bins[first], &bins[first] + 16) / all;
        // One character for each percent, up to 50: a share of 12.5 % draws 13 of them, for 0 to
        // 12.
        SAY("    %3zu %5.1f %% %s", first, 100 * share,
            shades<50>([&](std::size_t i) { return double(i) < 100 * share; }).data());
    }
    return all > 0;
}

bool show_exposure(Meter& meter) {
    stage(RAW_GREY_CARD, 4 * quarter_lux);
    SAY("");
    SAY("A grey card. Each frame's middle follows that frame's own exposure");
    expose(meter, 2500);
    meter.After(3);
    bool good = true;
    // A reading is judged by the time in its own metadata, so it doesn't matter how many frames a
    // new exposure takes to arrive. The repeats at the end leave frames in which the earlier times
    // can still turn up.
    for (const std::uint32_t next : {5000, 20'000, 2500, 2500, 2500}) {
        expose(meter, next);
        const Meter::Reading it = meter.Next();
        if (!it) return false;
        const std::uint32_t time = it.frame->ae.integrationTimeUs;
        SAY("    frame %u: %5u us, %5.1f", it.frame->frameCount, time, it.tile(8, 8).green);
        // 2500 us should give 64 and 5000 us 128; 20,000 us would give 512 and is cut to 255. The
        // mean may be off by less than 3 %.
        good = good && std::abs(it.tile(8, 8).green / std::min(time * 64 / 2500., 255.) - 1) < 0.03;
    }
    // Back to the time that quarter_lux is meant for, since show_light() sets none before its
    // first part.
    expose(meter, 10'000);
    return good;
}

bool show_light(Meter& meter) {
    SAY("");
    SAY("The peak of the colour histogram moves with the light");
    // Starts beyond the columns, so that the first light has nothing to be compared with and
    // passes.
    std::ptrdiff_t column = FE_COLOR_HISTOGRAM_SIDE;
    bool good = true;
    for (const unsigned kelvin : {2850, 4000, 6500}) {
        stage(RAW_GREY_CARD, quarter_lux, kelvin);
        const Meter::Reading it = meter.After(3);
        const std::span bins = it.colour_histogram();
        const std::ptrdiff_t peak = std::ranges::max_element(bins) - bins.begin();
        SAY("    %u K: column %d, row %d", kelvin, int(peak % 64), int(peak / 64));
        // Higher colour temperatures must move the peak to lower columns. The exchange stands left
        // of `good`, so the column is updated even after a failure.
        good = peak % 64 < std::exchange(column, peak % 64) && good;
    }

    SAY("");
    SAY("Row sums under mains of 50 Hz, from top to bottom, through the lens's shading");
    stage(RAW_GREY_CARD, quarter_lux, 5000, 50);
    // Lamps on 50 Hz flicker 100 times a second. An exposure of 10,000 us spans one whole period,
    // so every row gets the same light; 8333 us doesn't, and bands remain. The bars are for the
    // eye and don't enter the result.
    for (const std::uint32_t time : {8333, 10'000}) {
        expose(meter, time);
        const Meter::Reading it = meter.After(3);
        const std::span sums = it.row_sums();
        const double most = std::ranges::max(sums);
        // Stretches the upper half of the range: a row at 75 % of the brightest has a share of
        // 0.5, and one at half or less is blank. The 64 characters sample rows at even distances.
        SAY("    %5u us |%s|", time, shades<64>([&](std::size_t i) {
                                         return 2 * sums[i * sums.size() / 64] / most - 1;
                                     }).data());
    }
    return good;
}

bool show_focus(Meter& meter) {
    stage(RAW_TWO_CARDS, quarter_lux);
    SAY("");
    SAY("The lens sweeps. The left card is 20 cm away, the right one 1 m");
    SAY("    position     left    right");
    std::pair<double, int> best[2];
    for (std::uint16_t position = 0; position <= 160; position += 20) {
        meter.camera.filter.FocusPositionSet(0, focus_by_hand, position, true);
        const Meter::Reading it = meter.After(3);
        SAY("    %8u %8.0f %8.0f", position, it.sharpness(1), it.sharpness(2));
        // Pairs compare by sharpness first, so of two equally sharp positions the higher one is
        // kept.
        for (const int side : {0, 1})
            best[side] = std::max(best[side], {it.sharpness(1 + side), position});
    }
    SAY("    they are sharpest at %d and at %d", best[0].second, best[1].second);
    // An exact comparison works because 120 and 20 are both steps of the sweep; another step width
    // has to keep them.
    return best[0].second == 120 && best[1].second == 20;
}

/// A small frame and its record, for compare.py.
bool save_small_frame(Meter& meter) {
    stage(RAW_CHART, quarter_lux);
    // 1024 / 16 and 768 / 16 are 64 and 48, multiples of four, so the tiles cover the crop to its
    // last pixel.
    constexpr sBTRect small = {1504, 1120, 1024, 768};
    sZoomParam zoom = {};
    zoom.valid.sensorReadOutCrop = true;
    zoom.sensorReadOutCropRect = small;
    meter.camera.filter.ZoomUpdate(0, &zoom);
    // Crop and area are set while the meter is stopped, because Start() sizes the buffers by them.
    meter.Cover(small);
    if (meter.Start() != 0 || meter.camera.Start() != 0) return false;
    meter.After(2);
    // From here Next() leaves the camera's own frames alone, so that one is still there for
    // camera.Next() below. After() has let the earlier ones go.
    meter.keepsFrames = true;
    const Meter::Reading it = meter.Next();
    const RawCamera::Frame frame = meter.camera.Next();
    if (!it || !frame) return false;
    // The log carries just an address and a length. `it` and `frame` keep the memory until the
    // function returns, which is after the wait below.
    CLogger::Print(raw_save_format, "camera-statistics.raw",
                   reinterpret_cast<std::size_t>(frame.raw->DataPointer()),
                   frame.raw->Stride() * small.height);
    CLogger::Print(raw_save_format, "camera-statistics.record",
                   reinterpret_cast<std::size_t>(it.record), std::size_t{it->misc.end()});
    pellum::port::sleep(2); // for the host to copy them
    SAY("");
    SAY("A small frame and its record are saved as build/camera-statistics.*;");
    SAY("camera/filters/FESTAT/demo/compare.py sums the pixels itself");
    return true;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    RawCamera& camera = wide_camera(cameras, video_mode, {4032, 3024});
    Meter& meter = *new (std::nothrow) Meter(camera, 0);
    // The camera stops first, so that no new frames reach the meter while it stops. The readings
    // are locals of the show functions and gone by now, as Meter::Stop() requires.
    const auto stop = [&] {
        return camera.Stop() == 0 && meter.Stop() == 0 && camera.PoolsAreFull();
    };
    // Windows 1 and 2 are those show_focus() reads. Their centres, 1456 and 2576, lie 560 to
    // either side of the middle of a frame 4032 wide.
    meter.FocusOn(1, {1200, 1256, 512, 512});
    meter.FocusOn(2, {2320, 1256, 512, 512});
    expose(meter, 10'000);
    // The order matters: show_light() ends at 10 ms, which show_focus() takes over, and the small
    // frame needs everything stopped before its own start. The first step that fails ends the
    // chain with false.
    return meter.Start() == 0 && camera.Start(STREAMING_MODE_OTF) == 0 && show_chart(meter) &&
           show_exposure(meter) && show_light(meter) && show_focus(meter) && stop() &&
           save_small_frame(meter) && stop();
}
