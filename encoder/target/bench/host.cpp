// encoder-bench IMAGE [quick]: the firmware's instructions for a 1080p frame, from its command to
// its answer, with interrupts and task switches. Fails above the limit. H.265 is stitched by PIO
// DMA, whose own time is left out.

#include "chip/host/encoder/encoder_system.h"
#include "chip/monitor/counted_core.h"
#include "chip/monitor/world.h"
#include "encoder/board.h"

#include <cstdio>

namespace {

/// A tenth of 457 MHz, for twelve clients at 30 frames a second.
constexpr unsigned kLimit = 127'000;

class Bench {
  public:
    explicit Bench(chip::monitor::Core& core) : counted(core) {
        system.board.hardware().pio_dma().take_no_time();
    }
    bool boot() { return system.boot(); }

    /// The mean over so many frames, after as many that set the session going.
    bool row(const char* name, chip::SessionSettings settings, unsigned frames = 1) {
        settings.width = 1920;
        settings.height = 1080;
        chip::EncoderSession session(system.host, settings);
        if (!session.open()) return false;
        std::uint64_t begin = 0;
        for (unsigned number = 0; number < 2 * frames; ++number) {
            if (number == frames) begin = counted.instructions();
            if (!code(session)) return false;
        }
        const auto mean = static_cast<unsigned>((counted.instructions() - begin) / frames);
        std::printf("%-56s %9u %9u\n", name, mean, kLimit);
        return session.stop() == MIREL_STATUS_SUCCESS && mean <= kLimit;
    }

  private:
    /// The host stays out of the way while the firmware works: else its instructions count too.
    void letItWork() {
        constexpr std::uint64_t halfAMillisecond = 12'000;
        for (const std::uint64_t end = counted.now() + halfAMillisecond; counted.now() < end;)
            chip::monitor::world::keep_still(end);
    }

    bool code(chip::EncoderSession& session) {
        if (!session.encode(picture)) return false;
        for (int turn = 0; session.frames_on_their_way() > 0; ++turn) {
            if (turn == 10'000) return false;
            letItWork();
            system.host.pellum().poll();
            letItWork();
            if (session.frames_on_their_way() > 0) counted.pause(); // the hardware's turn
        }
        return session.frames().back().status == MIREL_STATUS_SUCCESS;
    }

    chip::monitor::CountedCore counted;
    chip::EncoderSystem system{counted};
    const chip::VideoPicture picture{1920, 1080}; ///< what it shows costs the firmware nothing
};

void withStaticAreas(uCMirelCmd& init) {
    chip::video_of(init).rc.bEnableQPMod = 1;
    chip::video_of(init).rc.eStaticAreasLowQpSel = 1;
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core(
        {.name = "encoder-fw", .memory_size = encoder_board::ram_size, .lent_memory = 0x10000000});
    if (argc < 2 || !core.load(argv[1])) return 2;
    const bool isQuick = argc > 2;
    Bench bench(core);
    if (!bench.boot()) return 1;

    std::printf("%-56s %9s %9s\n", "instructions of a 1080p frame", "", "at most");
    bool good =
        bench.row("H.264, rate control, search", {.rate_control = MIREL_RC_ON, .search = true});
    good &= bench.row("H.265, rate control, search",
                      {.codec = MIREL_CODEC_HEVC, .rate_control = MIREL_RC_ON, .search = true});
    if (!isQuick) {
        good &= bench.row("H.264, fixed QP", {});
        good &= bench.row("H.264, rate control, search, 4 slices, static areas",
                          {.rate_control = MIREL_RC_ON,
                           .search = true,
                           .slices = 4,
                           .adjust_init = withStaticAreas},
                          3);
        good &= bench.row("H.265, fixed QP", {.codec = MIREL_CODEC_HEVC});
        good &= bench.row("H.265, rate control, search, weights", {.codec = MIREL_CODEC_HEVC,
                                                                   .rate_control = MIREL_RC_ON,
                                                                   .search = true,
                                                                   .weighted_prediction = true});
        good &= bench.row("H.265, rate control, search, 4 slices, static areas",
                          {.codec = MIREL_CODEC_HEVC,
                           .rate_control = MIREL_RC_ON,
                           .search = true,
                           .slices = 4,
                           .adjust_init = withStaticAreas},
                          3);
    }
    core.switch_off();
    return good ? 0 : 1;
}
