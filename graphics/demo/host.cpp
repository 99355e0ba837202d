// graphics-demo-host IMAGE: boots the GPU's firmware and shows, line by line, what host, firmware
// and GPU do with some work.

#include "chip/host/gpu/board.h"
#include "chip/host/gpu/print.h"
#include "chip/host/korvo/korvo_image.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace {

namespace wire = graphics::wire;
using chip::GpuDataMaster;
using chip::GpuJob;

// The clock makes 24 ticks in a microsecond, so 2400 ticks are shown as 100 us.
constexpr std::uint32_t microsecond = 24; // ticks

/// A board with the firmware, and the host's drivers. Each part of the show is a function that
/// answers whether all went well.
struct Show : chip::GpuBoard {
    // The base class is built first, so host and driver exist by now. Members are initialised in
    // the order of their declaration, so space has to stay above the channels, the buffer and the
    // sum, which all use it.
    chip::Coprocessor& core = host.coprocessor;
    chip::GpuAddressSpace& space = driver.open_address_space();
    chip::GpuChannel& compute = driver.open_channel(space, {GpuDataMaster::compute});
    chip::GpuChannel& vertex = driver.open_channel(space, {GpuDataMaster::vertex});
    chip::GpuChannel& pixel = driver.open_channel(space, {GpuDataMaster::pixel});
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.most_blocks = 2});
    chip::GpuObject<std::uint64_t> sum = space.make<std::uint64_t>();

    std::uint64_t began_at = 0;
    std::uint32_t jobs = 0;

    // The listeners set here keep a pointer to this object, so it has to stay at its address for
    // as long as they can be called.
    explicit Show(chip::Coprocessor& coprocessor) : GpuBoard(coprocessor) {
        host.shared.config->follow_local_power = 1;
        host.listeners.log = [this](const chip::GpuLogLine& line) {
            say("firmware", "log: %s\n", line.text.c_str());
        };
        // The empty text prints only the time and the name, so that the event itself follows on
        // the same line.
        driver.listener = [this](const wire::EventRecord& event) {
            say("firmware", "%s", "");
            chip::print_gpu_event(event);
            std::printf("\n");
        };
        gpu.listeners.performance = [this](std::uint32_t state) {
            state ? say("GPU", "performance state %u\n", state) : say("GPU", "%s\n", "off");
        };
        gpu.listeners.activity = [this](const chip::GpuActivity& activity) { tell(activity); };
    }

    // --- telling ---

    void begin(const char* title) {
        std::printf("\n%s\n", title);
        // Times are shown relative to the start of a part, and the sum is cleared with them, so
        // the totals that a part expects count its own jobs only.
        began_at = core.now();
        *sum = 0;
    }
    // The format goes to printf as it is, so the values have to match it. It also brings the line
    // break, which lets a caller leave the line open.
    template <typename... Values>
    void say(const char* who, const char* format, Values... values) {
        std::printf("%7u us  %-9s ", static_cast<unsigned>((core.now() - began_at) / microsecond),
                    who);
        std::printf(format, values...);
    }
    void tell(const chip::GpuActivity& activity) {
        // The value of activity.what is the index, so the words have to keep the order of its
        // enumeration.
        constexpr const char* words[] = {"starts",  "is withdrawn", "stops", "is out of memory",
                                         "goes on", "is done",      "faults"};
        say("GPU", "%s slot %u: job %u %s\n", chip::gpu_data_master_name(activity.data_master),
            activity.slot, activity.job, words[static_cast<std::size_t>(activity.what)]);
    }

    // --- work ---

    GpuJob job(std::uint32_t steps, std::uint32_t value) {
        // Names count up from 1 through all parts. A job adds its value to the sum once in each
        // step, so 10 steps of 7 make 70.
        return {.name = ++jobs, .steps = steps, .value = value, .sum = sum.address};
    }
    chip::GpuTicket submit(chip::GpuChannel& channel, const GpuJob& work) {
        say("host", "kicks channel %u with job %u\n", channel.row(), work.name);
        return driver.submit(channel, work);
    }
    chip::GpuTicket draw(std::uint32_t pages) {
        // The render has the value 0 and adds nothing, so the sum afterwards is the number of
        // pages.
        const GpuJob geometry = job(pages, 1), render = job(5, 0);
        say("host", "kicks channel %u with job %u: %u pages of geometry\n", vertex.row(),
            geometry.name, pages);
        say("host", "kicks channel %u with job %u, which renders them\n", pixel.row(), render.name);
        // The ticket of the render is enough to wait for both, because the render itself waits for
        // the vertex work.
        return driver.draw({vertex, pixel, buffer, geometry, render}).render;
    }
    /// Waits for the work and then for the GPU to go off.
    bool expect(const chip::GpuTicket& work, unsigned wanted) {
        if (!driver.wait(work)) return false;
        say("host", "channel %u has stamp %u; the sum is %u, and should be %u\n",
            work.channel->row(), work.stamp, static_cast<unsigned>(*sum), wanted);
        return *sum == wanted && wait_for_gpu_to_go_off();
    }

    // --- the parts ---

    bool start() {
        begin("The firmware starts and takes over what its host has prepared.");
        core.start();
        if (!host.boot()) return false;
        say("host", "%s\n", "the firmware is ready");
        return true;
    }

    bool compute_job() {
        begin("Compute work: the GPU is switched on for it, and off afterwards.");
        return expect(submit(compute, job(10, 7)), 70);
    }

    bool picture() {
        begin("A picture: the render waits for the stamp of its vertex work.");
        return expect(draw(20), 20);
    }

    bool large_picture() {
        begin("More geometry than fits: the host adds pages once, then it is rendered in parts.");
        // The buffer may have two blocks at most. A sum of exactly 100 shows that no page was lost
        // or counted twice between the partial renders.
        return expect(draw(100), 100);
    }

    bool hurry() {
        begin("More urgent work stops what runs, and goes first.");
        chip::GpuChannel& urgent =
            driver.open_channel(space, {GpuDataMaster::compute, /*priority_class=*/0});
        const chip::GpuTicket long_work = submit(compute, job(50, 1));
        // The long job must be under way before the urgent one comes, or there would be nothing to
        // stop. At 10 it has done 10 of its 50 steps.
        link.wait([this] { return *sum >= 10; });
        // The urgent job is waited for first and brings 5 * 1000, the long one 50 * 1, together
        // 5050. A step lost or repeated by the interruption would change that.
        return driver.wait(submit(urgent, job(5, 1000))) && expect(long_work, 5050);
    }

    bool sleep() {
        begin("The control processor is to sleep: it waits for the GPU, and works on afterwards.");
        const chip::GpuTicket work = submit(compute, job(20, 1));
        // A sum other than 0 proves that the job is running when the request to sleep arrives.
        link.wait([this] { return *sum != 0; });
        say("host", "%s\n", "asks the firmware to sleep without power");
        // The GPU has to be off once the request has been answered, and the job must still have
        // been finished with all of its 20 steps.
        if (!link.set_firmware_power(chip::KorvoHost::Power::sleep_8) ||
            gpu.power_manager().state() != 0 || !expect(work, 20))
            return false;
        while (!core.stopped())
            core.pause();
        say("host", "%s\n", "the firmware sleeps; wakes it");
        // The wrapper is reset before the core starts again. As begin isn't called in between, the
        // sum goes on from 20, and 2 steps of 11 make it 42.
        wrapper.reset();
        core.start();
        return link.greet() && expect(submit(compute, job(2, 11)), 42);
    }

    bool page_fault() {
        begin("A staged page fault: the firmware names the work, and starts anew with the GPU.");
        GpuJob stray = job(10, 1);
        // Only the address of the sum is changed, so the job's 10 never arrive in the real one,
        // and the picture afterwards has to give 8, not 18.
        stray.sum = 0xbad0000;
        return fails(submit(compute, stray), GpuDataMaster::compute) && expect(draw(8), 8);
    }

    bool hang() {
        begin("A staged hang: nothing moves in the GPU, with the same end.");
        GpuJob stuck = job(10, 1);
        stuck.step_time = GpuJob::hangs;
        // The stuck job uses the pixel channel, so that another data master than in the page fault
        // is named. It adds nothing, which leaves 3 * 3 = 9 for the job after the recovery.
        return fails(submit(pixel, stuck), GpuDataMaster::pixel) &&
               expect(submit(compute, job(3, 3)), 9);
    }

    bool fails(const chip::GpuTicket& work, GpuDataMaster data_master) {
        // Here success of the wait is the error: the work has to fail, and the driver has to know
        // why.
        if (driver.wait(work) || !driver.failure()) return false;
        const chip::GpuFailure failure = *driver.failure();
        if (failure.data_master != data_master || failure.channel != work.channel) return false;
        say("host", "reads: a %s in %s slot %u\n", failure.is_hang ? "hang" : "fault",
            chip::gpu_data_master_name(data_master), failure.slot.value_or(0));
        const auto restart = [this] {
            say("host", "%s\n", "resets GPU and coprocessor; that work is lost");
            gpu.reset();
            wrapper.reset();
            core.start();
        };
        // The driver gets the restart as a function to call. Afterwards the stamp must count as
        // lost, so that nobody takes the failed work for done.
        return driver.recover(restart) && work.channel->was_lost(work.stamp);
    }
};

} // namespace

// Answers 0 if all went well, 1 if a part failed, and 2 if the argument or the image is of no use.
int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "graphics-fw", .memory = Show::image_address});
    Show show(core);
    if (argc != 2 || !core.load(argv[1])) return 2;
    const auto image = chip::KorvoImage::find(core, Show::image_address);
    if (!image) return 2;
    std::printf("%s, %s\n", image->kernel_version().data(), image->client_version().data());
    // The first failure ends the chain. start has to be its first link, since the other parts need
    // firmware that is running.
    if (show.start() && show.compute_job() && show.picture() && show.large_picture() &&
        show.hurry() && show.sleep() && show.page_fault() && show.hang() &&
        show.gpu.accesses_while_off() == 0)
        return 0;
    std::printf("That should not have happened.\n");
    if (const auto log = show.services.crash_logs.latest()) log->print();
    return 1;
}
