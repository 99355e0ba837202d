#pragma once
// For tests that give the whole firmware work, and see what the GPU does with it.

#include "graphics/test/host.h"

namespace graphics_test {

using chip::GpuChannel;
using chip::GpuDataMaster;
using chip::GpuJob;
using chip::GpuTicket;

struct Jobs : Graphics, testing::Test {
    Jobs() {
        gpu.listeners.activity = [this](const chip::GpuActivity& activity) {
            constexpr const char* words[] = {"starts",  "withdrawn", "stops", "out of memory",
                                             "goes on", "done",      "faults"};
            story.push_back(static_cast<char>(activity.job) + std::string(" ") +
                            words[static_cast<std::size_t>(activity.what)]);
        };
    }

    GpuChannel& open(GpuDataMaster data_master, std::uint32_t priority_class = 2) {
        return driver.open_channel(space, {data_master, priority_class});
    }
    /// Steps of 10 us, each worth 1. Every name has a sum of its own.
    GpuJob job(char name, std::uint32_t steps = 3) const {
        const auto number = static_cast<std::uint8_t>(name);
        return {.name = number,
                .steps = steps,
                .value = 1,
                .sum = sums.address + number * sizeof *sums};
    }
    std::uint64_t sum(char name) const { return sums.data[static_cast<std::uint8_t>(name)]; }

    /// So many pages by the job 'v', which the render adds to its sum.
    chip::GpuDrawTickets draw(chip::GpuParameterBuffer& buffer, std::uint32_t pages,
                              char render = 'p', const chip::GpuDrawOptions& options = {}) {
        GpuJob pixel_job = job(render);
        pixel_job.value = 0;
        return driver.draw({vertex, pixel, buffer, job('v', pages), pixel_job, options});
    }

    bool wait_for(const std::string& line) {
        return link.wait([&] { return std::ranges::count(story, line) != 0; });
    }
    /// The GPU goes off in good order, and the firmware had nothing to complain about.
    void expect_rest() {
        EXPECT_TRUE(wait_for_gpu_to_go_off()) << machine.stop_text();
        run_for(2000);
        EXPECT_EQ(gpu.accesses_while_off(), 0u);
        EXPECT_EQ(status->state, 0u);
        EXPECT_THAT(log(), testing::Each(testing::Not(testing::StartsWith("ERROR"))));
    }

    std::vector<std::string> story; ///< "a starts" and so on
    chip::GpuAddressSpace& space = driver.open_address_space();
    chip::GpuObject<std::uint64_t> sums = space.make<std::uint64_t>(256);
    GpuChannel& vertex = open(GpuDataMaster::vertex);
    GpuChannel& pixel = open(GpuDataMaster::pixel);
    GpuChannel& compute = open(GpuDataMaster::compute);
};

} // namespace graphics_test
