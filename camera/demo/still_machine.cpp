// camera-still IMAGE: a raw frame that is processed again, a replay, a still from the history, a
// bracket, and a flash in the dark.

#include "camera/demo/Cinema.h"
#include "camera/demo/Darkroom.h"
#include "camera/demo/Photographer.h"
#include "camera/demo/run.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/camera_system.h"

#include <cstdio>

namespace {

using camera::demo::Photographer;

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t video = 6, binned = 8;

void print(const Photographer& it) {
    for (const Photographer::Shot& shot : it.shots) {
        // A level of 0 stays blank, and the fixed width keeps the columns in line.
        char level[16] = "";
        if (shot.level != 0) std::snprintf(level, sizeof(level), "raw %.0f", shot.level);
        // The bar has one mark for 8 steps of luma: 128 gives 16 marks, and anything below 8 gives
        // none.
        std::printf("host:   %s %3u: %5u us x %5.2f %-7s %s %s\n",
                    shot.still ? "STILL  " : "preview", shot.frame, shot.microseconds, shot.gain,
                    level, shot.flashPhase ? "flash" : "     ",
                    std::string(shot.luma / 8, '#').c_str());
    }
}

bool show_stills(chip::CameraSystem& system) {
    Photographer it(system.camera, wide);
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::wall(0.7f);
    scene.light.lux = 3000; // in less, the brightest of the bracket takes digital gain
    it.stream.raw_buffers = 6;
    if (!it.start(binned, 528, 378) || !it.stream.wait_for_pictures(14)) return false;

    std::printf("\nA still of a frame that the history has kept.\n");
    // Drops the previews gathered so far, so the print starts with those around the still.
    it.shots.clear();
    if (!it.stream.take_still()) return false;
    print(it);

    std::printf("\nA bracket of -2, 0 and +2 EV.\n");
    if (!it.bracket() || !it.stream.wait_for_pictures(2)) return false;
    print(it);
    const auto bracket = it.stills();
    // Exposures 2 EV apart differ by a factor of 4, and 2 percent of error is allowed, so 3.92 to
    // 4.08 passes. Entries 2 and 3 are each compared with the one before, so there must be at
    // least four; entry 0 takes no part.
    for (unsigned i = 2; i < 4; ++i)
        if (const double steps = bracket[i].level / bracket[i - 1].level;
            std::abs(steps / 4 - 1) > 0.02) {
            std::printf("host:   a raw level is %.2f times the one before\n", steps);
            return false;
        }

    std::printf("\nThe light goes out. A pre-flash, a pause, and the flash.\n");
    scene.light.lux = 0.2f;
    if (!it.stream.wait_for_pictures(20)) return false;
    // The last preview in the dark is the measure for the flash, so it is read before flash() adds
    // shots of its own.
    const unsigned dark = it.shots.back().luma;
    if (!it.flash() || !it.stream.wait_for_pictures(3)) return false;
    print(it);
    // With a dark luma of 10, the first still must be above 40.
    return it.stills()[0].luma > dark + 30 && it.stream.stop();
}

bool show_reprocessing(chip::CameraSystem& system) {
    camera::demo::Darkroom room(system.camera, wide);
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
    std::printf("The host keeps a raw frame with its metadata, and sends it back.\n");
    // The frame is exposed first, since develop() needs one to send back. The new picture may
    // differ from the first by less than 1 of 255.
    if (!room.expose(video, 14) || !room.open() || !room.develop()) return false;
    std::printf("host:   the picture differs from the first by %.2f of 255\n", room.difference());
    return room.difference() < 1 && room.close();
}

bool show_replay(chip::CameraSystem& system) {
    // The scene still has the wall and the chart that show_reprocessing() put there, so this part
    // depends on running after it.
    camera::demo::Cinema cinema(system.camera, wide, video);
    std::printf(
        "\nThe host films three frames under a dimming lamp, and replays them from files.\n");
    // The lamp is halved by the callback while the film is recorded, which gives the frames
    // different levels; a replay in the wrong order would show.
    if (!cinema.record("film", 3, [&] { system.board.scene().light.lux /= 2; }) ||
        !cinema.play("film", 3, true) || !cinema.wait_for(4))
        return false;
    bool same = true;
    for (std::size_t i = 0; i < 4; ++i) {
        // Four frames are shown of a film of three. The fourth is held against the first, as 3 % 3
        // = 0, so the replay has to start over.
        const auto &shown = cinema.shown[i], &filmed = cinema.filmed[i % 3];
        std::printf("host:   at %7lu: raw level %5u, filmed %5u; luma %3u, filmed %3u\n",
                    shown.time, shown.level, filmed.level, shown.luma, filmed.luma);
        // Only the raw levels must agree exactly. The luma is printed for the reader and not
        // judged.
        same = same && shown.level == filmed.level;
    }
    // Undoes three halvings, one for each frame filmed: 2 x 2 x 2 = 8.
    system.board.scene().light.lux *= 8;
    return cinema.stop() && same;
}

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run(argc, argv, [](chip::CameraSystem& system) {
        // Each part begins with a freshly started camera. The stop and start come between parts,
        // after the objects of the one before are gone.
        const auto anew = [&] { return system.camera.stop() && system.camera.start(1 << wide); };
        return system.camera.start(1 << wide) && show_reprocessing(system) && anew() &&
               show_replay(system) && anew() && show_stills(system);
    });
}
