// isp-bench-host IMAGE: counts the firmware's instructions between its presses of a stopwatch, and
// the memory that it borrows. Fails when a figure is above its limit.

#include "arch/tag.h"
#include "camera/IspEngine/demo/host.h"
#include "chip/monitor/counted_core.h"

namespace {

constexpr std::uint64_t tenth_of_a_frame = 1'600'000;   // at 60 frames a second
constexpr std::uint64_t model_limit = 10'000'000;       // a third of a frame at 30
constexpr std::uint64_t shared_memory_limit = 40 << 10; // KiB

struct Stopwatch final : chip::Device {
    explicit Stopwatch(const chip::monitor::CountedCore& it) : core(it) {}
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t) override {
        presses.push_back(core.instructions());
    }
    const chip::monitor::CountedCore& core;
    std::vector<std::uint64_t> presses;
};

/// The engine only moves settings: what the stages would make of them is no part of its cost.
struct NoStage final : chip::isp::Stage {
    void finish(const chip::isp::Job&, std::uint32_t) override {}
};

/// Stands before and behind the stages of a job, and counts the instructions between.
struct ModelStopwatch final : chip::isp::Stage {
    void finish(const chip::isp::Job&, std::uint32_t) override {
        chip::monitor::count_own_instructions();
        instructions = chip::monitor::own_instructions() - instructions;
    }
    std::uint64_t instructions = 0;
};

bool report(const char* what, std::uint64_t value, std::uint64_t limit) {
    std::printf("%-70s %9lu %9lu\n", what, value, limit);
    return value <= limit;
}

void fill_in_full_hd(isp_demo::HostPictures& it) {
    namespace gp = chip::general_process;
    gp::Warp warp;
    for (std::uint16_t x = 0; x < 1920; x += 480)
        warp.add({x, 0, 480, 1080}, {x, 0, 480, 1080}, gp::turn(1, 240, 540));
    std::ranges::copy(gp::parameter_block({.warp = warp}), it.parameters);

    std::vector<gp::Operation> operations;
    std::vector<gp::Action> actions;
    for (std::uint32_t i = 0; i < 8; ++i) {
        operations.push_back({gp::key_config(1920, 1080, 1000, 256)});
        actions.push_back({gp::local(i), gp::key_slots({0, 0, it.stride, 1080, 1920}, 1,
                                                       i * gp::key_bytes(256), 256)});
    }
    std::ranges::copy(gp::operation_list(operations), it.operations);
    std::ranges::copy(gp::action_list(actions), it.actions);
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core(isp_demo::machine);
    chip::monitor::CountedCore counted(core);
    Stopwatch stopwatch(counted);
    counted.attach(isp_demo::stopwatch, 4, stopwatch);
    if (argc != 2 || !core.load(argv[1])) return 2;
    isp_demo::Host host(core);
    NoStage nothing;
    ModelStopwatch model;
    chip::Isp& isp = host.board.isp();
    std::vector<chip::isp::Stage*> stages;
    for (std::uint32_t section = 0; section < ISPHWFISKESectionId_MaxNbr; ++section)
        stages.push_back(isp.plug(section, nothing));
    // The last job has the real stages.
    isp.on_start = [&](const chip::isp::Job& job) {
        if (job.source != DATA_SOURCE_VELMO_XFDJoint_DMA) return;
        for (std::uint32_t section = 0; section < stages.size(); ++section)
            if (stages[section] != nullptr) isp.plug(section, *stages[section]);
        for (const std::uint32_t section : {9, 27})
            isp.plug(section, model);
    };
    host.fill = fill_in_full_hd;
    if (!host.run() || stopwatch.presses.size() != 10 || isp.jobs_done() != 2 + 4 + 8 + 1) return 1;

    std::uint64_t pools = 0;
    for (const auto& block : host.driver.memory().blocks())
        if (block.tag == arch::tag("CONF") || block.tag == arch::tag("FDCO"))
            pools += block.memory.size;
    const std::vector<std::uint64_t>& at = stopwatch.presses;
    std::printf("%90s\n", "at most");
    bool good = report("instructions: a request over 8 sections, from SourceGo to its callback",
                       at[3] - at[2], tenth_of_a_frame);
    good &= report("instructions: the first one, which sends every table", at[1] - at[0],
                   tenth_of_a_frame);
    good &= report("instructions: a warp of 1920 x 1080 in four tiles", at[5] - at[4],
                   tenth_of_a_frame);
    good &= report("instructions: a request of eight actions, which creates their operations",
                   at[7] - at[6], tenth_of_a_frame);
    good &= report("instructions: all that the blocks' drivers calculate for a frame",
                   at[9] - at[8], tenth_of_a_frame);
    // Not reached, and no failure: time is held while the model works, so it only slows a run.
    report("instructions of the model: 12 megapixels to 1920 x 1080, coarse", model.instructions,
           model_limit);
    good &= report("KiB of shared memory for 42 images (21,504 are register spaces)", pools >> 10,
                   shared_memory_limit);
    return good ? 0 : 1;
}
