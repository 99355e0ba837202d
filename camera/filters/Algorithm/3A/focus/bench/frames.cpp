// What the focus filter costs in its worst frame, with its messages. It runs where one instruction
// takes a nanosecond, and so counts instructions by the clock.

#include "arch/processor.h"
#include "camera/common/imageflow/bench/words.h"
#include "camera/filters/Algorithm/3A/focus/test/AFStation.h"
#include "pellum/memory/heap.h"
#include "pellum/profile.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"
#include "rtxc/event_log.h"

using af::test::AFCamera, af::test::AFStation;

// For the fixtures, which have vectors; the firmware itself has only the `new` that may fail.
void std::__throw_length_error(const char*) { __builtin_trap(); }
void* operator new(std::size_t size) { return operator new(size, std::nothrow); }

namespace {

constexpr std::size_t tenth_of_a_frame = 1'660'000, stack_size = 3328;

bool good = true;

void report(const char* what, std::size_t value, std::size_t limit) {
    CLogger::Print("%s%-62s %9zu %9zu\n", figure_mark, what, value, limit);
    good = good && value <= limit;
}

/// While the lens goes to a subject and rests there.
std::size_t worst_frame(AFStation& it, float subject) {
    constexpr int frames = 70;
    AFCamera& camera = it.wide;
    camera.scene.Place({subject});
    std::uint64_t worst = 0;
    for (int frame = 0; frame < frames; ++frame) {
        it.now += it.frame_time;
        camera.scene.LookAt(camera.lens());
        const auto [stats, meta] = camera.prepare();
        const std::uint64_t start = arch::counter();
        camera.send(CAF_INPUT_0, {stats.get(), meta.get(), camera.hostBuffer.get()});
        worst = std::max(worst, arch::counter() - start);
        good = camera.take_result() && good;
    }
    good = good && std::abs(camera.lens() - subject) < 8;
    return worst * 1'000'000'000 / arch::counter_frequency();
}

void measure_frames() {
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
    report("  continuous focus, with the hint and all debug sections",
           std::max(first, worst_frame(it, 200)), tenth_of_a_frame);

    struct Peek : CIOObject {
        static TASK task_of(const CIOObject& filter) { return filter.*&Peek::task_; }
    };
    report("bytes of stack", rtxc_task_stack_watermark(Peek::task_of(*it.filter)),
           pellum::profile.stack.size(stack_size) * 3 / 4);

    const std::size_t before = heap_space_allocated();
    CAFVemra other("Other", nullptr, it.filter_priority, 0, 1, &it);
    report("bytes of heap for a camera", heap_space_allocated() - before, 300'000);
    other.AllocateAFHistoryBuffers(0, 1, true);
    report("  with the histories of its searches", heap_space_allocated() - before, 2'800'000);
}

void measure() {
    measure_frames();
    CLogger::Print("%s", good ? all_within_limits : some_above_limits);
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

extern "C" void firmware_main() {
    constexpr std::size_t boot_arguments = 19;
    constexpr int below_the_filter = 56;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    CTaskPool::Instance()->Spawn("BENCH", below_the_filter, 8192, measure, nullptr, true);
    environment->Idle();
}
