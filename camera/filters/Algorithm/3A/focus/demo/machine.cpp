// camera-focus IMAGE [once]: a blurred card becomes sharp by a search and, unless once is enough,
// stays so when it moves: by searches, and then without any, led by the focus pixels.

#include "camera/filters/Algorithm/PDAF/demo/PhaseFinder.h"
#include "chip/monitor/core.h"

#include <cmath>
#include <cstdio>

namespace {

using camera::demo::PhaseFinder, camera::demo::Viewfinder;

/// The root mean square of the steps between neighbours, in the middle of the picture.
double contrast_of(const Viewfinder::Picture& picture) {
    // Only the first component of each pixel counts. The loops end at two thirds of the picture,
    // so the neighbour at x + 1 is still inside it.
    double sum = 0, count = 0;
    for (std::uint32_t y = picture.height / 3; y < picture.height * 2 / 3; ++y)
        for (std::uint32_t x = picture.width / 3; x < picture.width * 2 / 3; ++x, ++count)
            sum += std::pow(picture.ycc(x + 1, y)[0] - picture.ycc(x, y)[0], 2);
    return std::sqrt(sum / count);
}

// The stages run in order on one stream: focus_once() starts it, and the later ones build on the
// state it leaves. Each gives up at the first command that is refused or wait that runs out.
class Session {
  public:
    explicit Session(chip::CameraSystem& system) : system_(system) {}

    bool focus_once() {
        constexpr float near = 0.3f;
        camera_.show_card(near);
        if (!system_.camera.start(1 << Viewfinder::wide) || !camera_.start() || !camera_.pass(8))
            return false;
        std::printf("A card is 30 cm away: it is sharp at position %.0f.\n",
                    camera_.position_for(near));
        const double blurred = photograph("focus-blurred.png");

        if (!camera_.tell<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>({.value = 1}) ||
            !camera_.tell<CISP_CMD_CH_AF_ONE_SHOT>() || !watch_search())
            return false;
        const double found = photograph("focus-sharp.png");

        std::printf("The host sets the position that the thin-lens equation gives.\n");
        // position_for() scales the lens's range to 0 to 255, so a subject within that range fits
        // the byte.
        const auto ideal = static_cast<std::uint8_t>(std::lround(camera_.position_for(near)));
        if (!camera_.tell<CISP_CMD_CH_FOCUS_POSITION_SET>({.position = ideal}) || !camera_.pass(4))
            return false;
        const double best = photograph("focus-ideal.png");
        std::printf("The search has raised the contrast from %.0f%% of that to %.0f%%.\n",
                    100 * blurred / best, 100 * found / best);
        // The second condition shows that the card was blurred at first, without which a sharp
        // result would prove nothing. With a best of 20, the search must exceed 18 and the start
        // must be below 14.
        return found > 0.9 * best && blurred < 0.7 * best;
    }

    bool follow() {
        constexpr float far = 0.7f; // two steps of a search before the end of the lens's range
        std::printf("\nWith continuous focus, the card goes to 70 cm: position %.0f.\n",
                    camera_.position_for(far));
        // The 20 frames let the picture rest on the near card before it moves, as the firmware
        // judges a change against what it measured after its last search.
        if (!camera_.focus_continuously(AF_CONTINUOUS_ONE_SHOT, true) || !camera_.pass(20))
            return false;
        camera_.show_card(far);
        // No command asks for this search: the firmware must begin it because the card has moved.
        return watch_search() &&
               std::abs(camera_.section.lensPosition - camera_.position_for(far)) < 10;
    }

    bool go_straight() {
        std::printf("\nNow the focus pixels lead the lens, wherever the card goes:\n");
        camera_.show_card(2);
        if (!camera_.lead_by_phase(true) || !camera_.comes_to(2, 60)) return false;
        for (const float metres : {0.3f, 2.0f, 0.3f}) {
            camera_.show_card(metres);
            // Arriving isn't enough: a search on the way fails the stage, as the focus pixels
            // alone must bring the lens there.
            if (!camera_.comes_to(metres, 10) || camera_.searched) return false;
        }
        const double found = photograph("focus-phase.png");
        // The last stop of the loop was 0.3 m, so the ideal is taken for that distance.
        const auto ideal = static_cast<std::uint8_t>(std::lround(camera_.position_for(0.3f)));
        if (!camera_.tell<CISP_CMD_CH_FOCUS_POSITION_SET>({.position = ideal}) || !camera_.pass(4))
            return false;
        const double best = photograph("focus-ideal.png");
        std::printf("The contrast is %.0f%% of its best.\n", 100 * found / best);
        return found > 0.9 * best;
    }

    bool stop() { return camera_.stop(); }

  private:
    bool watch_search() {
        std::printf("  frame  position       score\n");
        camera_.on_picture = [this](const Viewfinder::Picture&) {
            const Viewfinder::Section& it = camera_.section;
            std::printf("  %5u  %8u  %10lu%s\n", camera_.frames, it.lensPosition,
                        std::uint64_t{it.weightedScore}, camera_.busy() ? "  searching" : "");
        };
        // The result is kept so that the callback is removed on a timeout as well, and later
        // pictures print no rows.
        const bool ended = camera_.await_search();
        camera_.on_picture = nullptr;
        return ended;
    }

    /// Its contrast; 0 if there is no picture.
    double photograph(const char* path) {
        double contrast = 0;
        set_detail(chip::Detail::fine);
        camera_.pass(1); // the frame that is on its way is still coarse
        // The callback goes back to coarse at once, so just the picture to be saved needs fine
        // detail. It refers to locals of this call and must be removed before the return.
        camera_.on_picture = [&](const Viewfinder::Picture& picture) {
            set_detail(chip::Detail::coarse);
            contrast = picture.save(path) ? contrast_of(picture) : 0;
        };
        camera_.pass(1);
        camera_.on_picture = nullptr;
        std::printf("At position %u the contrast is %.2f: build/%s\n", camera_.section.lensPosition,
                    contrast, path);
        return contrast;
    }

    // The front end and the ISP are switched together, so both work at the same detail.
    void set_detail(chip::Detail detail) {
        system_.board.front_end().set_detail(detail);
        system_.board.isp().set_detail(detail);
    }

    chip::CameraSystem& system_;
    // Built from system_, so it has to be declared after it.
    PhaseFinder camera_{system_};
};

} // namespace

// Exits with 2 if no image is named or it can't be loaded, with 1 if the boot or a stage fails,
// and with 0 otherwise.
int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0));
    if (!system.boot()) return 1;
    Session session(system);
    // Any second argument, whatever its text, ends the run after the first search.
    const bool good =
        session.focus_once() && (argc > 2 || (session.follow() && session.go_straight()));
    // The stream is stopped only after success, and a stop that fails makes the whole run fail.
    return good && session.stop() ? 0 : 1;
}
