// camera-raw-bench-host IMAGE: counts the firmware's instructions from the end of a frame of board
// 194's wide camera to the arming of the next, its partner's too, or from a mark to the next
// transfer on its bus, and tells the worst of each run. With a projector it counts from a frame's
// start to each transfer with the lasers' chip.

#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/bench/marks.h"
#include "camera/filters/IC/demo/script.h"
#include "chip/devices/camera/cameras.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/counted_core.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace {

// Events of the board only set flags here; the listener for register accesses turns them into a
// start or a stop, so a span runs from the first access after its event. Without a projector a
// frame's end starts it and an arming stops it, or a mark starts it and the next transfer stops
// it. The listeners keep a pointer to this object, so it must stay in place while the core runs.
class Stopwatch final : chip::Device {
  public:
    Stopwatch(chip::monitor::CountedCore& core, chip::CameraWrapper& wrapper,
              chip::CameraBoard& board) {
        board.front_end().interface(0).listen([this](const auto&) {
            ended_ = !hasProjector_;
            if (hasProjector_) start_ = 0; // what follows is the next frame's preparation
        });
        board.bus(0).listen([this](const chip::SmbusWire::Transfer& transfer) {
            // Assigned anew by every transfer on the bus. A mark accepts whichever comes first,
            // while the projector's frames count just those with the lasers' chip.
            carried_ = marked_ || (hasProjector_ && transfer.address == chip::Fenwa::bus_address);
        });
        core.attach(marks_address, 4, *this);
        core.listener = [&, this](const chip::Device& device, std::uint64_t offset, bool writes) {
            if (std::exchange(ended_, false) || &device == this) start_ = core.instructions();
            // One of four neighbouring control registers, so that the arming of either camera is
            // noticed.
            const bool arms = writes && &device == &wrapper.isp_config() &&
                              offset >= isp_config::source_control(isp_config::first_source) &&
                              offset <= isp_config::source_control(isp_config::first_source + 3);
            // The start isn't cleared by a measurement: if one camera is armed 300 instructions
            // after the frame's end and its partner after 500, both are measured from the same
            // start and 500 stays as the worst. A start of zero means that nothing has begun yet,
            // as with the arming before the first frame.
            if (((arms && !hasProjector_) || carried_) && start_ != 0)
                worst = std::max(worst, core.instructions() - start_);
            if (std::exchange(carried_, false)) marked_ = false;
        };
    }

    // Borrows the flag of a frame's end to restart the count at the next access. The projector is
    // never forgotten again, so from here on armings aren't measured.
    void begin_frame() { ended_ = hasProjector_ = true; }

    std::uint64_t worst = 0;

  private:
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    // The value doesn't matter, as the write itself is the mark.
    void write(std::uint64_t, unsigned, std::uint64_t) override { marked_ = true; }

    bool ended_ = false, marked_ = false, carried_ = false, hasProjector_ = false;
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
    board.statistics().detail = chip::Detail::none;
    Stopwatch stopwatch(counted, wrapper, board);
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));

    std::optional<chip::DotProjector> projector;
    const auto fit_projector = [&] {
        projector.emplace(board, board.bus(0));
        cameras[0].listen([&](const auto&) {
            stopwatch.begin_frame();
            projector->follow(cameras[0]);
        });
    };

    std::string log;
    bool ended = false, good = true;
    host.log().listen([&](LogKind, std::string_view text) {
        const std::string line(text);
        log += line;
        if (line.starts_with(raw_text_mark))
            std::printf("%s", line.c_str() + std::size(raw_text_mark) - 1);
        if (line == raw_projector) fit_projector();
        if (line == raw_count_begins) stopwatch.worst = 0;
        if (line.starts_with(raw_count_mark)) {
            char* what;
            // From "419000 from a frame's end" behind the mark this gets 419000, and leaves the
            // rest, with its leading space, for the table.
            const auto limit =
                std::strtoul(line.c_str() + std::size(raw_count_mark) - 1, &what, 10);
            std::printf("instructions%-50s %9lu %9lu\n", what, stopwatch.worst, limit);
            // A worst of zero means that nothing was measured, which must not pass for a fast run.
            good = good && stopwatch.worst != 0 && stopwatch.worst <= limit;
        }
        ended = ended || line == raw_good || line == raw_bad;
        good = good && line != raw_bad;
    });
    // The last operand is read after the wait, so it includes what the listener found meanwhile.
    good = host.start({.platform = board_id}) && host.wait([&] { return ended; }) && good;
    if (!good) std::printf("%s", log.c_str());
    std::exit(good ? 0 : 1); // the models must outlive the firmware, which still runs
}
