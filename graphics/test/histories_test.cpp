// Whatever the GPU has done before, a job sees the same registers. GRAPHICS_STORIES and
// GRAPHICS_SEED choose the stories, GRAPHICS_STORY tells one again, as a failure has printed it:
// "draw 40, control 6, off 0".

#include "chip/native/histories.h"
#include "graphics/test/jobs.h"

#include <sstream>

namespace graphics_test {
namespace {

struct Device : Jobs {
    // Test is abstract without a body. This one is empty, since live() makes a Device by itself
    // and drives it.
    void TestBody() override {}

    /// For another program.
    void work_elsewhere(GpuDataMaster kind, std::uint32_t priority_class) {
        // A new address space and channel each time, so the work brings page tables and a ring
        // that the GPU hasn't seen.
        chip::GpuAddressSpace& other = driver.open_address_space();
        const std::uint64_t sum = other.make<std::uint64_t>().address;
        keep(driver.submit(driver.open_channel(other, {kind, priority_class}),
                           {.name = 'd', .steps = 20, .value = 1, .sum = sum}));
    }
    /// The control processor's, after what the GPU still has to do.
    void sleep(std::uint64_t microseconds) {
        // If the power can't be switched, the act does nothing and the story goes on.
        if (!link.set_firmware_power(chip::KorvoHost::Power::sleep_8)) return;
        while (!machine.stopped())
            machine.pause();
        link.poll();
        run_for(microseconds);
        // The machine has stopped, so nothing runs during the reset. On the new start
        // _kor_native_start() goes on from the sleep instead of returning, and the link has to be
        // greeted again.
        wrapper.reset();
        machine.start();
        link.greet();
    }
    void keep(const GpuTicket& ticket) { tickets.push_back(ticket); }
    void rest() {
        // Takes the whole list out first, so that no ticket is waited for twice and the next
        // rest() begins with an empty one.
        for (const GpuTicket& ticket : std::exchange(tickets, {}))
            driver.wait(ticket);
        wait_for_gpu_to_go_off();
    }

    std::vector<GpuTicket> tickets;
    chip::GpuParameterBuffer& others = driver.open_buffer(space);
    // Kept to one block for the act "overflow", which draws 20 pages and more into it.
    chip::GpuParameterBuffer& small = driver.open_buffer(space, {.most_blocks = 1});
    // For the last draw in live() alone. An act that used it would leave its state to depend on
    // the story.
    chip::GpuParameterBuffer& own = driver.open_buffer(space);
};

struct Act {
    const char* name;
    void (*run)(Device& it, std::uint32_t value);
};
// A name must be a single word, since live() splits a step at the space. The acts that submit work
// only keep its ticket, so that later acts fall into work that still runs; "off" is the one that
// waits for all of it.
const Act acts[] = {
    {"compute",
     [](Device& it, std::uint32_t value) {
         it.keep(it.driver.submit(it.compute, it.job('a', 1 + value)));
     }},
    {"pixel",
     [](Device& it, std::uint32_t value) {
         it.keep(it.driver.submit(it.pixel, it.job('b', 1 + value)));
     }},
    {"draw",
     [](Device& it, std::uint32_t value) {
         // "draw 40" makes 41 pages and, as 40 divides by 4, skips the render. The render's ticket
         // is kept all the same.
         it.keep(it.draw(it.others, 1 + value, 'c', {.skips_render = value % 4 == 0}).render);
     }},
    {"overflow",
     [](Device& it, std::uint32_t value) { it.keep(it.draw(it.small, 20 + value, 'e').render); }},
    {"program",
     [](Device& it, std::uint32_t value) {
         // The value picks both: 7 is odd and leaves 3 when divided by 4, so it gives pixel work
         // of class 3.
         it.work_elsewhere(value % 2 ? GpuDataMaster::pixel : GpuDataMaster::compute, value % 4);
     }},
    {"control",
     [](Device& it, std::uint32_t value) {
         using enum wire::Control;
         // The order gives the numbers their meaning in a printed story: "control 6" is
         // load_block_selections, and "control 14" wraps round the 11 entries to start_sampling.
         // New requests change what old stories do.
         constexpr wire::Control requests[] = {load_context,
                                               set_sample_buffers,
                                               configure_sampling,
                                               start_sampling,
                                               load_counters,
                                               load_timeline_blocks,
                                               load_block_selections,
                                               answer_out_of_memory,
                                               finish_request,
                                               nothing,
                                               clean_cache};
         it.host.control(requests[value % std::size(requests)]);
     }},
    {"limit",
     [](Device& it, std::uint32_t value) {
         // The usual limit comes back after 5 ms, so that the closing jobs run under the same
         // limit in every story.
         const auto usual = std::exchange(it.area->host_limits[0], value);
         it.run_for(5000);
         it.area->host_limits[0] = usual;
     }},
    {"busy", [](Device& it, std::uint32_t value) { it.ignore_for(100 * value); }},
    {"pass", [](Device& it, std::uint32_t value) { it.run_for(100 * value); }},
    {"off", [](Device& it, std::uint32_t) { it.rest(); }},
    {"sleep", [](Device& it, std::uint32_t value) { it.sleep(100 * value); }},
};

chip::Story invent(std::mt19937& random) {
    chip::Story story;
    // 4 to 12 steps, each with a value from 0 to 63.
    for (std::size_t length = 4 + random() % 9; story.size() < length;)
        story.push_back(acts[random() % std::size(acts)].name +
                        (" " + std::to_string(random() % 64)));
    return story;
}

// Tells the story to a new firmware and GPU, then gives both the same two pieces of work, whatever
// the story was. Only what the GPU saw of these goes into the notes, so a difference between two
// stories is something that the firmware or the GPU has remembered.
void live(const chip::Story& story, chip::Sight& sight) {
    Device it;
    it.config->follow_local_power = it.area->options.power_down = 1; // so that it can sleep
    it.boot();
    for (const std::string& step : story) {
        std::istringstream words(step);
        std::string name;
        std::uint32_t value = 0;
        words >> name >> value;
        const auto act = std::ranges::find(acts, name, &Act::name);
        // A mistyped step throws; skipping it would tell another story.
        if (act == std::end(acts)) throw std::invalid_argument("no act " + name);
        act->run(it, value);
    }
    // A story may have started sampling. It ends here, and the GPU goes off, before the lists are
    // cleared, so that no late write of the story is taken for one of the closing jobs.
    it.host.control(wire::Control::stop_sampling);
    it.rest();
    it.writes.clear();
    it.story.clear();
    it.keep(it.driver.submit(it.compute, it.job('y', 5)));
    // The GPU goes off between the two jobs, so the notes cover two ways up and down.
    it.rest();
    it.keep(it.draw(it.own, 20, 'z').render);
    it.rest();

    std::map<std::uint64_t, std::string> by_register;
    // Joins the values of each register in the order of their writing: 1 to A, 5 to B and 2 to A
    // become " 1 2" for A and " 5" for B. The order between different registers is lost.
    for (const auto& [offset, value] : it.writes)
        (by_register[offset] += " ") += std::to_string(value);
    for (const auto& [offset, values] : by_register) {
        constexpr std::uint64_t may_be_remembered[] = {
            0x10148, 0x14000, 0x15020, // the work's place in its ring
            0x17020, 0x17030, 0x17038, // the page tables of all programs
        };
        if (std::ranges::count(may_be_remembered, offset) != 0) continue;
        std::ostringstream name;
        name << "register " << std::hex << offset;
        sight.note(name.str(), values);
    }
    for (std::size_t i = 0; i < it.story.size(); ++i)
        sight.note("step " + std::to_string(i), it.story[i]);
    // "5 20" when all is right: five steps of 1, and 20 pages that the render adds up. No act uses
    // the names y and z, so their sums start at zero.
    sight.note("sums", std::to_string(it.sum('y')) + " " + std::to_string(it.sum('z')));
}

TEST(GraphicsHistories, LeavesNoTrace) {
    EXPECT_EQ((chip::Histories{"GRAPHICS", invent, live}.judge(4)), 0u);
}

} // namespace
} // namespace graphics_test
