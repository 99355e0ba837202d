// What the filters of shading and tone cost, with their messages.

#include "camera/bench/figures.h"
#include "camera/filters/Algorithm/test/tone_filters.h"
#include "pellum/memory/heap.h"
#include "pellum/profile.h"
#include "rtxc/event_log.h"

using namespace tone_test;

// For the fixtures; the firmware itself has only the form that may fail.
void* operator new(std::size_t size) { return operator new(size, std::nothrow); }

namespace {

constexpr std::size_t quarter_frame = 4'100'000, steady_shading_to_beat = 217'000;

std::size_t mean_of(unsigned times, auto work) {
    return bench::tenths_of(times, work) / 10 / times;
}

void report_stack(const char* what, const CIOObject& filter, std::size_t size) {
    struct Peek : CIOObject {
        static TASK task_of(const CIOObject& it) { return it.*&Peek::task_; }
    };
    report(what, rtxc_task_stack_watermark(Peek::task_of(filter)),
           pellum::profile.stack.size(size) * 3 / 4);
}

template <typename Filter>
std::size_t heap_of() {
    const std::size_t before = heap_space_allocated();
    const auto filter = std::make_unique<Filter>("Filter", nullptr, filter_priority);
    return heap_space_allocated() - before;
}

/// A step of a smooth zoom: the new crop, and the frame that has it.
std::size_t zoom_step(ShadingStation& it) {
    sLSParamsCropped crop = shading_test::zoomed();
    return mean_of(8, [&] {
        crop.fesCrop = {crop.fesCrop.x + 4, crop.fesCrop.y + 3, crop.fesCrop.width - 8,
                        crop.fesCrop.height - 6};
        it.crop(crop);
        it.thumbnail();
        it.frame();
    });
}

/// With the thumbnail of every frame.
std::size_t steady(ShadingStation& it, eCIspALSMethod method) {
    constexpr std::size_t two_searches = 42;
    const auto frame = [&] { it.thumbnail(), it.frame(); };
    it.filter.ALSEnableSet(true, method, true);
    it.crop();
    it.filter.ALSManualCCTSet(1, 5000, true);
    it.gather(1);
    mean_of(two_searches, frame);
    return mean_of(two_searches, frame);
}

void measure_filters() {
    const auto ltm = std::make_unique<LtmStation>();
    ltm->filter.EnableRGBToneCurve(true);
    ltm->filter.StartRGBToneCurve();
    ltm->meta.awb.rgbColorspace = ltm->meta.awb.useSkinOnlyGains = 1;
    const std::size_t local = mean_of(4, [&] {
        ltm->filter.ParamsReset(1920, 1080);
        ltm->frame();
        good = good && ltm->answer() != nullptr;
    });

    const auto curve = std::make_unique<CurveStation>();
    curve->meta.slin.isHDR = curve->request.reinitialise = 1;
    curve->filter.UpdateResume(true);
    curve->gather(20, 250);
    const std::size_t global = instructions_of([&] { good = good && curve->frame() != nullptr; });
    report("instructions: local tone mapping, with all its options", local, quarter_frame);
    report("  a new tone curve, and the HDR ratio", global, quarter_frame);

    for (const auto& [columns, rows] : {std::pair{33, 25}, {65, 49}}) {
        const auto shading = std::make_unique<ShadingStation>(columns, rows);
        steady(*shading, CISP_ALS_METHOD_PROFILES);
        CLogger::Print("%s  with a grid of %d by %d:\n", figure_mark, columns, rows);
        report("    all three filters in a frame with a new crop",
               zoom_step(*shading) + local + global, quarter_frame);
    }
    const auto shading = std::make_unique<ShadingStation>(33, 33);
    report("  shading a steady scene, 32 by 32 zones: by temperature",
           steady(*shading, CISP_ALS_METHOD_POLYNOMIALS), steady_shading_to_beat);
    report("    searching 63 profiles", steady(*shading, CISP_ALS_METHOD_PROFILES),
           steady_shading_to_beat);

    report_stack("bytes of stack: shading", shading->filter, 1792);
    report_stack("  local tone mapping", ltm->filter, 4608);
    report_stack("  tone curve", curve->filter, 1280);
}

void measure() {
    measure_filters();
    report("bytes of heap: shading", heap_of<CLSC2>(), 600'000);
    report("  local tone mapping", heap_of<CLTMFiske>(), 80'000);
    report("  tone curve", heap_of<CToneCurve>(), 30'000);
}

} // namespace

extern "C" void firmware_main() { run_benchmark(measure); }
