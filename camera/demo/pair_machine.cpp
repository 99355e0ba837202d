// camera-pair IMAGE: the wide and the tele camera in step, a change of master, and a pair of
// stills.

#include "camera/demo/TwoCameras.h"
#include "camera/demo/run.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/camera_system.h"

#include <cstdio>

namespace {

using camera::demo::TwoCameras;
constexpr std::uint16_t wide = TwoCameras::wide, tele = TwoCameras::tele;

void print(const char* name, const TwoCameras::Shot& shot) {
    std::printf("  %s %3u: %5u us x %5.2f, colour %3u %3u %3u", name, shot.frame, shot.microseconds,
                shot.gain, shot.colour[0], shot.colour[1], shot.colour[2]);
}

/// The next frames, side by side. False: the master has lost one, or its preview lags.
bool watch(TwoCameras& it, unsigned frames) {
    for (TwoCameras::Camera& camera : it.cameras)
        camera.previews.clear();
    constexpr unsigned lag = 4; // the history holds a slave's frame until its next
    if (!it.pass(frames + lag)) return false;
    // The master is 0 or 1 and serves as an index, so its negation picks the other camera.
    const auto &leading = it.cameras[it.master].previews, &others = it.cameras[!it.master].previews;
    for (const TwoCameras::Shot& shot : std::span(leading).first(frames)) {
        std::printf("host:   tag %3u", shot.tag.tag);
        print(it.master == wide ? "WIDE" : "TELE", shot);
        // The two cameras are matched by tag and not by position, as the slave delivers fewer
        // frames. With a period of 3, two of six lines show both.
        for (const TwoCameras::Shot& other : others)
            if (other.tag.tag == shot.tag.tag) print(it.master == wide ? "tele" : "wide", other);
        std::printf("\n");
    }
    constexpr double longest = 60; // milliseconds
    // The longest delay is taken over all the master's previews, including those that came during
    // the extra frames.
    const double delay = std::ranges::max(leading, {}, &TwoCameras::Shot::delay).delay;
    std::printf("host:   a picture takes %.0f ms at most, from its frame's start\n", delay);
    // The numbers of the first and last frame must span exactly as many frames as arrived: 40 to
    // 49 with ten previews passes, 40 to 50 with ten means one is lost.
    return delay < longest && leading.back().frame + 1 - leading.front().frame == leading.size();
}

bool show(chip::CameraSystem& system) {
    constexpr std::uint32_t binned = 8, period = 3;
    TwoCameras it(system.camera);
    // The history's length is set before the start.
    it.history = 4;
    system.board.scene().surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
    // The first 20 frames pass unprinted, as do 4 after the change of master, so that the tables
    // begin when the cameras have had time to adjust.
    if (!it.start(binned, period) || !it.pass(20)) return false;
    std::printf("The wide camera leads. The tele camera delivers every third frame, and takes 2.83 "
                "times the light.\n");
    if (!watch(it, 6)) return false;

    std::printf("\nThe tele camera takes over.\n");
    if (!it.lead_with(tele) || !it.pass(4) || !watch(it, 6)) return false;

    std::printf("\nOne moment, seen by both: build/pair-wide.png and build/pair-tele.png.\n");
    bool saved = true;
    it.on_still = [&](std::uint16_t channel, const chip::PreviewStream::Picture& picture) {
        const chip::HeldTime held(system.host.coprocessor());
        // The save stands before the old value, so the second picture is written even if the first
        // failed, and one failure is enough to make the result false.
        saved = picture.save(channel == wide ? "pair-wide.png" : "pair-tele.png") && saved;
    };
    if (!it.snapshot()) return false;
    const auto &first = it.cameras[wide].stills[0], &second = it.cameras[tele].stills[0];
    std::printf("host:   tag %3u", first.tag.tag);
    print("wide", first), print("tele", second);
    std::printf("\n");
    // The stills count as one moment only if they carry the same tag.
    return saved && first.tag.tag == second.tag.tag && it.stop();
}

} // namespace

int main(int argc, char** argv) { return camera::demo::run(argc, argv, show); }
