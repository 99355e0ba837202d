// camera-raw-bench-host IMAGE: counts the firmware's instructions from the end of a frame of board
// 194's wide camera to the arming of the next, and tells the worst of each run of frames.

#include "camera/drivers/FE/config_registers.h"
#include "camera/filters/IC/demo/script.h"
#include "chip/devices/camera/cameras.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/counted_core.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace {

/// Two cameras share the task, so each has half of the shortest blanking, at one a nanosecond.
constexpr std::uint64_t half_a_blanking = 419'000;

class Stopwatch {
  public:
    Stopwatch(chip::monitor::CountedCore& core, chip::CameraWrapper& wrapper,
              chip::CameraBoard& board) {
        board.front_end().interface(0).listen([this](const auto&) { ended_ = true; });
        core.listener = [&, this](const chip::Device& device, std::uint64_t offset, bool writes) {
            if (std::exchange(ended_, false)) start_ = core.instructions();
            const bool arms = writes && &device == &wrapper.isp_config() &&
                              offset == isp_config::source_control(isp_config::first_source);
            if (arms && start_ != 0) worst = std::max(worst, core.instructions() - start_);
        };
    }

    std::uint64_t worst = 0;

  private:
    bool ended_ = false;
    std::uint64_t start_ = 0;
};

} // namespace

int main(int argc, char** argv) {
    constexpr std::uint32_t board_id = 194;
    chip::monitor::Core core({.name = "camera-raw", .lent_memory = 0x10000000});
    chip::monitor::CountedCore counted(core);
    chip::CameraWrapper wrapper(counted);
    chip::CameraBoard board(counted, wrapper);
    chip::Cameras cameras(board, board_id);
    board.front_end().set_detail(chip::Detail::none);
    Stopwatch stopwatch(counted, wrapper, board);
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));

    std::string log;
    bool ended = false, good = true;
    host.log().listen([&](LogKind, std::string_view text) {
        const std::string line(text);
        log += line;
        if (line.starts_with(raw_text_mark))
            std::printf("%s", line.c_str() + std::size(raw_text_mark) - 1);
        if (line == raw_count_begins) stopwatch.worst = 0;
        if (line.starts_with(raw_count_mark)) {
            std::printf("instructions %-49s %9lu %9lu\n",
                        line.c_str() + std::size(raw_count_mark) - 1, stopwatch.worst,
                        half_a_blanking);
            good = good && stopwatch.worst != 0 && stopwatch.worst <= half_a_blanking;
        }
        ended = ended || line == raw_good || line == raw_bad;
        good = good && line != raw_bad;
    });
    good = host.start({.platform = board_id}) && host.wait([&] { return ended; }) && good;
    if (!good) std::printf("%s", log.c_str());
    std::exit(good ? 0 : 1); // the models must outlive the firmware, which still runs
}
