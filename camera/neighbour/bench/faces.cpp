// camera-faces-bench CAMERA NEURAL: what a frame in which the detector runs and finds a face costs
// the filter's own task, and its memory. The camera's image is that of counting_firmware.cpp.

#include "camera/bench/cost_words.h"
#include "camera/neighbour/demo/FaceWatch.h"

#include <cstdio>
#include <cstdlib>
#include <memory>

int main(int argc, char** argv) {
    // 2 % of a frame at 30 a second, one instruction a nanosecond.
    constexpr unsigned long limit = 666'000;
    chip::monitor::Core camera({.name = "camera-fw", .lent_memory = neighbour::shared_base}),
        neural({.name = "neural-fw", .lent_memory = neighbour::shared_base});
    if (argc < 3 || !camera.load(argv[1]) || !neural.load(argv[2])) return 2;
    const auto it = std::make_unique<neighbour::FaceWatch>(camera, neural);

    std::map<std::string, unsigned long, std::less<>> costs; // the last of each
    unsigned long heap = 0;
    unsigned reports = 0;
    it->camera.host.log().listen([&](LogKind, std::string_view line) {
        reports += line == cost_report_ends;
        if (!line.starts_with(cost_mark) || line == cost_report_ends) return;
        const std::string text(line.substr(std::size(cost_mark) - 1));
        char* name = nullptr;
        const unsigned long count = std::strtoul(text.c_str(), &name, 10);
        const std::string whose(name + 1, text.c_str() + text.size() - 1 - name - 1);
        costs[whose] = count;
        if (whose == heap_of_faces) heap += count;
    });
    it->hold({});
    if (!it->boot(1 << it->wide) || !it->start() || !it->bind()) return 1;
    // Loading the networks doesn't count.
    while (reports < 4)
        if (!it->pass(5)) return 1;
    const unsigned long each = costs[cost_of_faces];
    std::printf("%-44s %9s %9s\n", "", "", "at most");
    std::printf("%-44s %9lu %9lu\n", "instructions for a frame with a detector run", each, limit);
    std::printf("%-44s %9lu\n", "bytes of heap, once the networks are loaded", heap);
    for (const auto& [whose, bytes] : costs)
        if (whose.starts_with(cost_of_stack) && whose.find("AICam") != whose.npos)
            std::printf("%-44s %9lu\n", "bytes of stack, of 4096", bytes);
    const bool good = it->last().faces == 1 && each != 0 && each <= limit;
    camera.switch_off();
    neural.switch_off();
    return good ? 0 : 1;
}
