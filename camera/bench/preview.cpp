// camera-preview-bench IMAGE: what each task spends on one frame of the wide camera's preview, and
// how long the frame takes to the host; then what a zoom adds. The image is that of
// counting_firmware.cpp.

#include "camera/bench/cost_words.h"
#include "camera/records/host/metadata.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/monitor/core.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace {

// A 240th of a second is about 4'167'000 nanoseconds, rounded down here.
constexpr std::uint64_t frame_at_240_fps = 4'100'000; // at one instruction a nanosecond

// What arrives between two end lines of the firmware's report: its figures, and the pictures and
// zooms of the same time.
struct Second {
    std::map<std::string, std::uint64_t, std::less<>> counts, peaks;
    std::uint64_t frames = 0, lost = 0, longest_way = 0, zooms = 0;

    // Allocations are left out, since they count calls and not instructions. At least one frame
    // must have arrived, as the sum is divided by their number.
    std::uint64_t each_frame() const {
        std::uint64_t all = 0;
        for (const auto& [task, count] : counts)
            all += task != cost_of_allocations ? count : 0;
        return all / frames;
    }
};

// Finds the limit by a part of the task's name; 0 stands for no limit.
std::uint64_t limit_of(std::string_view task) {
    return task.find("AlgoCtrl") != task.npos      ? 550'000
           : task.find("TimeMachine") != task.npos ? 1'040'000
           : task.find("VFlow") != task.npos       ? 416'000
                                                   : 0;
}

// Takes its own copy of `second`, because it clears an entry and may add others by looking them
// up. True only if each limited row is within its limit and all five expected limits were met
// with.
bool print(Second second, const Second& zooming) {
    constexpr std::uint64_t ticks_a_microsecond = 24;
    bool within = true;
    unsigned limits = 0;
    const auto row = [&](const char* name, std::uint64_t value,
                         std::optional<std::uint64_t> limit) {
        std::printf("%-44s %9lu", name, value);
        if (limit) std::printf(" %9lu", *limit);
        std::printf("\n");
        // Without a limit the value is compared with itself and passes.
        within = within && value <= limit.value_or(value);
    };
    // Leaves 0 behind, so that the loop below neither adds the allocations to the sum nor prints
    // them as a task.
    const std::uint64_t allocations = std::exchange(second.counts[cost_of_allocations], 0);
    std::printf("%-44s %9s %9s\n", "instructions for one frame, on average", "", "at most");
    std::uint64_t all = 0;
    for (const auto& [task, count] : second.counts) {
        const std::uint64_t each = count / second.frames, limit = limit_of(task);
        all += each;
        limits += limit != 0;
        // Small tasks get no row but still count in `all`. A limit can't be missed this way, as
        // the lowest is 416'000.
        if (each >= 1000)
            row(("  " + task).c_str(), each, limit != 0 ? std::optional(limit) : std::nullopt);
    }
    row("  all", all, frame_at_240_fps);
    for (const auto& [what, peak] : second.peaks) {
        const bool exposure = what.find("AE0") != what.npos;
        if (!exposure && what.find("AWB0") == what.npos) continue;
        // A peak is a run or a depth of stack; only the run has a limit.
        const bool run = what.starts_with(cost_of_a_run);
        limits += run;
        row(what.c_str(), peak, run ? std::optional(exposure ? 839'000 : 1'660'000) : std::nullopt);
    }
    row("frames in that second", second.frames, {});
    row("frames lost in that second", second.lost, 0);
    row("allocations in that second", allocations, 0);
    row("microseconds from a frame's end to the host", second.longest_way / ticks_a_microsecond,
        {});
    // The minimum makes the difference 0, instead of wrapping, when a frame costs no more while
    // zooming.
    const std::uint64_t more = zooming.each_frame() - std::min(all, zooming.each_frame());
    // The extra cost of all frames, shared among the zooms: 50'000 more in each of 60 frames with
    // 30 zooms is 100'000 a zoom.
    row("instructions for a zoom, of all tasks", more * zooming.frames / zooming.zooms,
        frame_at_240_fps / 10);
    for (const auto& [task, count] : zooming.counts)
        if (task.find("AlgoCtrl") != task.npos)
            row("  algorithm control's, with its dense grid",
                (count - std::min(count, second.counts[task] / second.frames * zooming.frames)) /
                    zooming.zooms,
                880'000);
    row("frames lost in a second of zooming", zooming.lost, 0);
    // Three tasks and two runs have limits. The count fails the benchmark if one of them is gone
    // or renamed, which would otherwise pass unnoticed.
    return within && limits == 5;
}

} // namespace

int main(int argc, char** argv) {
    constexpr std::uint16_t wide = 0;
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0));

    // One entry from the start, so that back() is valid before the first report ends.
    std::vector<Second> seconds(1);
    system.host.log().listen([&](LogKind, std::string_view line) {
        // The end line begins with the mark as well, so it must be tested first.
        if (line == cost_report_ends) return void(seconds.emplace_back());
        if (!line.starts_with(cost_mark)) return;
        const std::string text(line.substr(std::size(cost_mark) - 1));
        char* name = nullptr;
        const std::uint64_t count = std::strtoul(text.c_str(), &name, 10);
        // From "cost: 1234 longest run of X\n" strtoul stops at the space after 1234; the name
        // starts behind it and ends before the newline.
        const std::string whose(name + 1, text.c_str() + text.size() - 1 - name - 1);
        const bool peak = whose.starts_with(cost_of_a_run) || whose.starts_with(cost_of_stack);
        (peak ? seconds.back().peaks : seconds.back().counts)[whose] += count;
    });
    // A picture arrives before the next frame has ended.
    std::uint64_t frame_end = 0;
    system.board.front_end().interface(0).listen([&](const auto& it) { frame_end = it.frame.end; });
    system.board.front_end().set_detail(chip::Detail::none);
    system.board.isp().set_detail(chip::Detail::none);
    std::uint32_t next_frame = 0;
    chip::PreviewStream stream(system.camera, wide);
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const std::uint32_t frame =
            HostBlock(picture.metadata.data(), picture.metadata.size()).header()->frameCount;
        Second& second = seconds.back();
        ++second.frames;
        // With 7 expected and 9 received, 2 are lost and 10 is expected next. The first picture is
        // measured against 0, in a second that isn't judged.
        second.lost += frame - std::exchange(next_frame, frame + 1);
        second.longest_way = std::max(second.longest_way, picture.arrival - frame_end);
    };

    if (!system.boot() || !system.camera.start(1 << wide) || !stream.configure(0, 1056, 756) ||
        !system.camera.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
            wide, {.depth = 2, .frameSelectionType = 2}) ||
        !stream.start(6))
        return 1;
    // The second in which the stream has started doesn't count.
    const std::size_t steady = seconds.size();
    // The current second is seconds[steady - 1]. The next one, seconds[steady], is complete once
    // another has opened behind it, at a size of steady + 2.
    while (seconds.size() <= steady + 1)
        if (!stream.wait_for_pictures(1)) return 1;
    // Zooming begins within seconds[steady + 1], which is therefore mixed and skipped; the loop
    // ends when seconds[steady + 2] is complete. Each picture is awaited before the next factor is
    // sent.
    for (std::uint16_t factor = 0x400; seconds.size() <= steady + 3; factor += 8) {
        ++seconds.back().zooms;
        if (!system.camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = factor}) ||
            !stream.wait_for_pictures(1))
            return 1;
    }
    return stream.stop() && print(seconds[steady], seconds[steady + 2]) ? 0 : 1;
}
