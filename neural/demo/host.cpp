// neural-demo IMAGE: boots the neural accelerator's firmware, has it find the edges in a picture,
// lets it sleep, and at last crash. Leaves neural.png: the picture beside its edges.

#include "chip/files.h"
#include "chip/host/neural/neural_task.h"
#include "chip/host/png.h"
#include "chip/monitor/core.h"
#include "neural/demo/edge_filter.h"

#include <algorithm>
#include <cstdio>
#include <utility>

namespace {

namespace demo = neural::demo;

// The steps share the host, the log and the shape of the edge picture, and they run in order: boot
// starts the firmware, find_edges and sleep call one loaded task, and crash comes last.
struct Show {
    explicit Show(chip::Coprocessor& core) : host(core) {
        // Listening starts in the body, when log is already constructed. The lambda keeps this, so
        // a Show has to stay at its address while the link may call it.
        host.link().log().listen([this](LogKind, std::string_view line) { log += line; });
    }
    /// What the firmware has said since the last time.
    std::string print_log();
    bool boot();
    bool find_edges(chip::NeuralTask& task);
    bool is_right(const chip::NeuralTask& task);
    bool sleep(chip::NeuralTask& task);
    bool crash();

    chip::NeuralHost host;
    std::string log;
    const chip::TensorShape edges = demo::edge_filter().output();
};

std::string Show::print_log() {
    for (std::string_view rest = log; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        if (!line.empty()) std::printf("  | %.*s\n", static_cast<int>(line.size()), line.data());
        // The extra 1 takes the newline along; min covers a last line without one: for "ab" it
        // removes 2 characters, not 3.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    return std::exchange(log, {});
}

bool Show::boot() {
    std::printf("\nThe firmware starts\n");
    const bool started = host.start();
    // Printed before the result is looked at, so that a failed start still shows what the firmware
    // said.
    print_log();
    const auto config = host.ask<sCQelCmdConfigGet>(CQEL_CMD_CONFIG_GET);
    if (!started || !config) return false;
    const chip::PellumHost::Wishes& wishes = host.link().wishes();
    std::printf("  %u channels in %u bytes; a time code of %u Hz; %u streams\n", wishes.channels,
                wishes.table_size, config->timeStampFrequency, config->streams);
    std::printf("  %u of the engine's power domains are on\n", host.hardware().domains_on());
    return wishes.channels == 7 && wishes.table_size == 44'864 &&
           config->timeStampFrequency == 6'000'000 && config->streams == 3;
}

bool Show::is_right(const chip::NeuralTask& task) {
    const chip::HeldTime held(host.coprocessor());
    unsigned wrong = 0;
    // n counts pixels row by row: in a picture 4 wide, n = 6 is column 2 of row 1.
    for (std::uint32_t n = 0; n < edges.size(); ++n)
        wrong += static_cast<int>(task.output()[n]) !=
                 demo::edge_at(task.input(), static_cast<int>(n % edges.width),
                               static_cast<int>(n / edges.width));
    std::printf("  %u of %u pixels differ from the host's own arithmetic\n", wrong, edges.size());
    return wrong == 0;
}

void print_picture(std::span<const std::byte> pixels, const chip::TensorShape& shape) {
    constexpr std::uint32_t across = 2, down = 4; // pixels of a character
    constexpr std::string_view shades = " .:+#";
    // Rows that don't fill a character are left out: with a height of 10, y takes 0 and 4, and
    // rows 8 and 9 go undrawn. Adding to y, not subtracting from the height, keeps a height below
    // 4 from wrapping.
    for (std::uint32_t y = 0; y + down <= shape.height; y += down) {
        std::string line = "  ";
        for (std::uint32_t x = 0; x + across <= shape.width; x += across) {
            std::size_t sum = 0;
            for (std::uint32_t n = 0; n < across * down; ++n)
                sum += static_cast<std::size_t>(
                    pixels[(y + n / across) * shape.width + x + n % across]);
            // The mean of the 8 pixels picks the shade in steps of 16: a sum of 400 gives 50, then
            // index 3, a plus sign. Means from 64 up share the last shade.
            line += shades[std::min(sum / (across * down) / 16, shades.size() - 1)];
        }
        std::puts(line.c_str());
    }
}

void print_statistics(const chip::NeuralTask& task) {
    constexpr double ticks_a_microsecond = 6;
    const std::span events = task.debug_events();
    std::printf("  %u debug events of %u that may come, in %u bytes\n",
                task.statistics().dbgEvent.stored, task.statistics().dbgEvent.capacity,
                static_cast<unsigned>(sCNexoStats::sizeFor(task.statistics().dbgEvent.capacity)));
    // Times count from the first event, at 6 ticks a microsecond: 15 ticks later prints as 2.5 us.
    // events[0] is read only inside the loop, so an empty span prints nothing.
    for (const auto& event : events)
        std::printf("  %8.1f us  layer %u, event %u%s\n",
                    static_cast<double>(event.tick - events[0].tick) / ticks_a_microsecond,
                    event.tid, event.type,
                    event.type == NEXO_TM_EVENT_START    ? ": start"
                    : event.type == NEXO_TM_EVENT_FINISH ? ": finish"
                                                         : "");
}

bool Show::find_edges(chip::NeuralTask& task) {
    constexpr const char* kinds[] = {"started", "completed", "aborted", "reset"};
    const bool ran = task && task.run(true);
    // Ends the printing that main switched on, after a failed run as well.
    host.tell(CQEL_CMD_PRINT_ENABLE, 0);
    print_log();
    if (!ran) return false;
    for (const sCQelCmdProgramEvent& event : host.back_channel().events)
        std::printf("  call %llu of program %u, process %u: %s\n",
                    static_cast<unsigned long long>(event.uuid), event.programId, event.processId,
                    kinds[event.kind % std::size(kinds)]);

    std::printf("\nThe edges of a disc, a frame and a triangle\n");
    print_picture(task.output(), edges);
    const bool right = is_right(task);
    // The left half shows the input, the right half the output at double size: 5 pixels into the
    // right half is column 2. In the left half the subtraction wraps, but column then goes unused.
    const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
        const std::uint32_t column = std::min((x - demo::width) / 2, edges.width - 1);
        const std::uint32_t row = std::min(y / 2, edges.height - 1);
        const auto level =
            static_cast<std::uint8_t>(x < demo::width ? task.input()[y * demo::width + x]
                                                      : task.output()[row * edges.width + column]);
        return chip::Rgb8{level, level, level};
    };
    const bool saved =
        chip::write_file("neural.png", chip::png_of(2 * demo::width, demo::height, pixel));

    std::printf("\nThe call's statistics\n");
    print_statistics(task);
    return right && saved && task.statistics().dbgEvent.capacity == 15 &&
           !task.debug_events().empty();
}

bool Show::sleep(chip::NeuralTask& task) {
    std::printf("\nAfter a sleep without power the program gives the same numbers\n");
    // Cleared so that the numbers of the earlier run can't pass for new ones.
    std::ranges::fill(task.output(), std::byte{});
    const bool ran = host.suspend() && host.resume() && task.run();
    print_log();
    return ran && is_right(task);
}

bool Show::crash() {
    std::printf("\nThe host asks for a fault, reads where it was, and starts the firmware again\n");
    // The step wants this request to fail: a firmware that crashes on it gives no good answer.
    const bool silent = !host.set(neural::property::inject_fault, 1);
    host.link().poll();
    // Taken before the restart, so that the lines of the new start don't mix with the report.
    const std::string report = print_log();
    const auto has = [&](const char* text) { return report.find(text) != report.npos; };
    const bool is_back = host.start();
    std::printf("  it %s\n", is_back ? "answers again" : "stays silent");
    return silent && has("(NEXO)") && has("Call stack:\n  0x") && has("  x28   0x") && is_back;
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "neural"});
    if (argc < 2 || !core.load(argv[1])) return 2;
    Show show(core);
    bool good = show.boot();
    if (good) {
        std::printf("\nAn edge filter of three layers is loaded and called\n");
        show.host.tell(CQEL_CMD_PRINT_ENABLE, 1);
        // Lives in this block only, so the task is destroyed before crash brings the firmware
        // down.
        chip::NeuralTask task(show.host, demo::edge_filter());
        demo::paint(task.input());
        good = show.find_edges(task) && show.sleep(task);
    }
    good = good && show.crash() && show.host.power_down();
    // Reached after a failed step too; only a missing or unloadable image leaves earlier, with
    // status 2.
    core.switch_off();
    return good ? 0 : 1;
}
