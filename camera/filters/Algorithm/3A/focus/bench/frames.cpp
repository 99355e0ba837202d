// What the focus filter costs in its worst frame, with its messages.

#include "camera/bench/figures.h"
#include "camera/filters/Algorithm/3A/focus/test/AFStation.h"
#include "pellum/memory/heap.h"
#include "pellum/profile.h"
#include "rtxc/event_log.h"

using af::test::AFCamera, af::test::AFStation;

// For the fixtures, which have vectors; the firmware itself has only the `new` that may fail.
void std::__throw_length_error(const char*) { __builtin_trap(); }
// Forwards to the form that doesn't throw, so a failed allocation gives null here, not an
// exception.
void* operator new(std::size_t size) { return operator new(size, std::nothrow); }

namespace {

constexpr std::size_t tenth_of_a_frame = 1'660'000, stack_size = 3328;

/// While the lens goes to a subject and rests there.
std::size_t worst_frame(AFStation& it, float subject) {
    constexpr int frames = 70;
    AFCamera& camera = it.wide;
    camera.scene.Place({subject});
    std::uint64_t worst = 0;
    for (int frame = 0; frame < frames; ++frame) {
        it.now += it.frame_time;
        camera.scene.LookAt(camera.lens());
        // Made outside the counted call, so the cost of preparing the statistics isn't in the
        // figure.
        const auto [stats, meta] = camera.prepare();
        worst = std::max(
            worst, instructions_of([&] {
                camera.send(CAF_INPUT_0, {stats.get(), meta.get(), camera.hostBuffer.get()});
            }));
        // take_result() comes first so that it still runs in each frame once good is false.
        good = camera.take_result() && good;
    }
    // A cheap frame means little if focus failed: for a subject at 100, a lens at 107 passes and
    // one at 108 doesn't.
    good = good && std::abs(camera.lens() - subject) < 8;
    return worst;
}

void measure() {
    const auto station = std::make_unique<AFStation>();
    AFStation& it = *station;
    it.wide.scene.UseWindows(16);
    it.filter->OneShot(0, true);
    report("instructions in the worst frame, 16 windows: one search", worst_frame(it, 100),
           tenth_of_a_frame);

    const sAFNewCBAFStatsParams on = {1};
    it.filter->NewCBAFStatsParamsSet(0, &on, true);
    it.write(AF_PROPERTY_FIRMWARE_HINT, 1);
    it.filter->ContinuousFocusEnable(0, true, AF_CONTINUOUS_ONE_SHOT);
    it.filter->FocusNow(0, {.id = 1});
    const std::size_t first = worst_frame(it, 100);
    // The second run moves the subject from 100 to 200 without a new command, so the filter has to
    // notice the change itself.
    report("  continuous focus, with the hint and all debug sections",
           std::max(first, worst_frame(it, 200)), tenth_of_a_frame);

    // A derived class may name a protected member, and the pointer it forms belongs to the base,
    // so it also fits a filter that is no Peek.
    struct Peek : CIOObject {
        static TASK task_of(const CIOObject& filter) { return filter.*&Peek::task_; }
    };
    report("bytes of stack", rtxc_task_stack_watermark(Peek::task_of(*it.filter)),
           pellum::profile.stack.size(stack_size) * 3 / 4);

    const std::size_t before = heap_space_allocated();
    // A local object: its own size isn't in the difference, only what it takes from the heap.
    CAFVemra other("Other", nullptr, it.filter_priority, 0, 1, &it);
    report("bytes of heap for a camera", heap_space_allocated() - before, 320'000);
    other.AllocateAFHistoryBuffers(0, 1, true);
    // Counted from the same start, so it includes the figure above.
    report("  with the histories of its searches", heap_space_allocated() - before, 2'800'000);
}

} // namespace

extern "C" void firmware_main() { run_benchmark(measure); }
