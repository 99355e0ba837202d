// camera-tone IMAGE [measure]: lens shading, the tone curve and local tone mapping, held against
// the scene. With the second word it saves no pictures.

#include "camera/demo/run.h"
#include "camera/demo/tone/Viewer.h"
#include "camera/records/host/sections_pipeline.h"
#include "chip/host/camera/shading.h"

#include <cstdio>
#include <cstring>
#include <utility>

using camera::demo::Viewer;

namespace {

constexpr std::uint16_t wide = Viewer::wide;

// Plays three scenes on one camera and viewer. A command or a picture that fails ends the run at
// once; a measurement that is off is printed and noted in good_, and the run goes on. The scenes
// depend on their order, for each leaves the stream stopped and the camera's settings as the next
// one needs them.
class Session {
  public:
    Session(chip::CameraSystem& system, bool saves)
        : system_(system), scene_(system.board.scene()), viewer_(system, saves) {}

    // good_ comes last, because the scenes before it are what may clear it.
    bool run() { return wall() && haze() && room() && good_; }

  private:
    // For commands that carry nothing but the channel.
    template <eCIspCmdID id>
    bool tell() {
        return bool{system_.camera.ask<id>(wide)};
    }

    bool zoom(unsigned times) {
        // The factor has ten fraction bits: 1 is sent as 1024, 2 as 2048.
        const auto factor = std::uint16_t(times << 10);
        return bool{system_.camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = factor})};
    }

    /// Lets pictures pass until the exposure has found its level.
    bool settle() {
        // Four stable answers in a row are needed; one that is unstable or fails starts the count
        // again. After 100 pictures it gives up.
        for (int stable = 0, pictures = 0; stable < 4; ++pictures) {
            if (pictures == 100 || !viewer_.look(1)) return false;
            const auto answer = system_.camera.ask<CISP_CMD_CH_AE_STABLE_GET>(wide);
            stable = answer && answer->value.stable ? stable + 1 : 0;
        }
        return true;
    }

    void expect(bool holds, const char* what) {
        if (!holds) std::printf("          NOT SO: %s\n", what);
        good_ = good_ && holds;
    }

    // Answers true even when the light is wrong, so that it can stand in a chain of steps; the
    // verdict goes to good_ through expect(). The tolerance is absolute: 0.52 accepts 0.50 to
    // 0.54.
    bool corners(const char* what, float expected) {
        const Viewer::Corners found = viewer_.corners();
        std::printf("host:     %-32s the corners have %5.1f %% of the centre's light\n", what,
                    100.0 * found.green);
        expect(std::abs(found.green - expected) <= 0.02f, "within 2 %");
        return true;
    }

    bool wall() {
        constexpr std::uint32_t binned = 6, strength_property = 0x300;
        scene_.surfaces = {{.colour = chip::grey(0.8f)}};
        scene_.light = {.lux = 2200, .kelvin = 4000};
        std::printf("\nA white wall, through a lens that leaves the corners half the light.\n");
        if (!viewer_.start() || !viewer_.look(4, "wall_plain.png") ||
            !corners("build/wall_plain.png:", 0.52f) || !viewer_.stream.stop())
            return false;

        std::printf("\nThe host reads the module's calibration, and sends grids of gains.\n");
        // The grids are read and sent between two runs of the stream. Local tone mapping is
        // stopped here as well and stays off until room() starts it, which gives that scene its
        // picture without it.
        const auto grids = chip::read_shading(system_.camera, wide);
        if (!grids || chip::send_shading(system_.camera, wide, *grids) != CISP_STATUS_DONE ||
            !tell<CISP_CMD_CH_LTM_STOP>())
            return false;
        // At half the strength the corners should lie midway between the plain 0.52 and the
        // corrected 1, which is 0.76. The zoom goes back to one before the binned mode is
        // measured, so that the corners are the sensor's again. After a change in a running stream
        // six pictures pass, for the first ones may still have the old setting.
        return viewer_.start() && viewer_.look(4, "wall_shaded.png") &&
               corners("build/wall_shaded.png:", 1) && viewer_.take_still() &&
               corners("a still:", 1) && viewer_.property(strength_property, 128) &&
               viewer_.look(6) && corners("at half the strength:", 0.76f) &&
               viewer_.property(strength_property, 257) && zoom(2) && viewer_.look(6) &&
               corners("at twice the size:", 1) && zoom(1) && viewer_.stream.stop() &&
               viewer_.start(binned) && viewer_.look(6) && corners("a binned mode:", 1) &&
               viewer_.stream.stop();
    }

    // Returns a copy, because the next picture that is kept overwrites the metadata. Without the
    // section the curve is all zeros.
    sCIspMetaDataSharedToneCurve tone_curve() {
        const auto* const it = HostBlock(viewer_.metadata().data(), viewer_.metadata().size())
                                   .section<sCIspMetaDataSharedToneCurve>();
        return it != nullptr ? *it : sCIspMetaDataSharedToneCurve{};
    }

    bool haze() {
        const chip::Area dark = {-0.5f, -0.3f, -0.1f, 0.3f}, light = {0.1f, -0.3f, 0.5f, 0.3f};
        const auto contrast = [&] { return viewer_.level(light) - viewer_.level(dark); };
        const auto show = [&](float darkest, float lightest) {
            // The background gets the mean of both greys: 0.15 and 0.45 lie on 0.3.
            scene_.surfaces = {{.colour = chip::grey((darkest + lightest) / 2)},
                               {dark, chip::grey(darkest)},
                               {light, chip::grey(lightest)}};
        };
        std::printf("\nThe tone curve runs, and haze comes up.\n");
        scene_.light = {.lux = 6000};
        show(0.002f, 0.95f);
        // The exposure settles on the strong contrast and is then held. Otherwise it would answer
        // the haze too, and the change in contrast could not be put down to the tone curve.
        if (!tell<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_START>() || !viewer_.start() ||
            !settle() || !tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>())
            return false;
        show(0.15f, 0.45f);
        if (!viewer_.look(2)) return false;
        const float before = contrast();
        int step = 0, rested = 0, frames = 0;
        // Ends when six pictures in a row bring the same curve, byte for byte, or after 79
        // pictures. If the last change comes with picture 20, the loop stops at 26, and frames -
        // rested gives 20 again.
        for (auto last = tone_curve(); rested < 6 && ++frames < 80;) {
            if (!viewer_.look(1)) return false;
            const auto now = tone_curve();
            step = std::max(step, std::abs(now.offset - last.offset));
            rested = std::memcmp(&now, &last, sizeof(now)) == 0 ? rested + 1 : 0;
            last = now;
        }
        std::printf("host:     its contrast goes from %.0f to %.0f levels; the black point has "
                    "moved to %d, by at most %d\n"
                    "          a picture, and the curve rests after %d pictures\n",
                    double{before}, double{contrast()}, tone_curve().offset, step, frames - rested);
        // A step of zero would mean that the curve never moved, one above 2 that it jumped; rested
        // below 6 means that the pictures ran out first.
        expect(contrast() > 1.1f * before && step > 0 && step <= 2 && rested == 6,
               "more contrast, in small steps");
        // Exposure runs again and the adaptation ends, for room() waits for the exposure to
        // settle.
        return tell<CISP_CMD_CH_AE_UPDATE_RESUME>() && viewer_.stream.stop() &&
               tell<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_STOP>();
    }

    /// Answers the level of the shadows.
    float report_room(const char* path) {
        const float shadow = viewer_.level(chip::Area{-0.4f, 0.1f, -0.3f, 0.2f});
        std::printf("host:     build/%s: shadows at %.0f, the wedge in the window at", path,
                    double{shadow});
        // Counts the wedge's steps that are at least 2 levels above the one before. Levels of 100,
        // 101 and 104 count two: the first against zero, and the third. The comparison moves on
        // even when a step isn't counted, so a rise of one level a step counts nothing after the
        // first.
        steps_ = 0;
        for (float before = 0; const unsigned step : {0, 1, 2, 3, 4, 5, 6, 7}) {
            const float level = viewer_.level(chip::subjects::wedge_step(step));
            std::printf(" %.0f", double{level});
            steps_ += level >= std::exchange(before, level) + 2;
        }
        std::printf("\n");
        return shadow;
    }

    bool room() {
        scene_.surfaces = chip::subjects::room();
        scene_.light = {.lux = 1000};
        std::printf("\nA dark room with a bright window, without and with local tone mapping.\n");
        // A third of the room's exposure keeps the window from burning out.
        if (!system_.camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 80}) ||
            !viewer_.start() || !settle() || !viewer_.look(3, "room_plain.png"))
            return false;
        const float plain = report_room("room_plain.png");
        // The next report overwrites steps_, so the plain count is put aside.
        const unsigned plain_steps = steps_;
        if (!tell<CISP_CMD_CH_LTM_START>() || !viewer_.look(16, "room_mapped.png")) return false;
        const float mapped = report_room("room_mapped.png");
        expect(mapped > 1.2f * plain && steps_ >= plain_steps, "brighter shadows, and all steps");

        float least = 255, most = 0;
        for (int picture = 0; picture < 10; ++picture) {
            // Six pictures pass before the first sample and one before each of the others. The
            // exposure is not held here, so a restless exposure would show as flicker too.
            if (!viewer_.look(picture == 0 ? 6 : 1)) return false;
            least = std::min(least, viewer_.level(0.5f, 0.6f).g);
            most = std::max(most, viewer_.level(0.5f, 0.6f).g);
        }
        std::printf("host:     at rest the wall's level moves by %.1f\n", double{most - least});
        expect(most - least <= 1, "no flicker");
        return viewer_.stream.stop();
    }

    chip::CameraSystem& system_;
    chip::Scene& scene_;
    Viewer viewer_;
    unsigned steps_ = 0;
    bool good_ = true;
};

} // namespace

int main(int argc, char** argv) {
    // With the image alone argc is 2 and pictures are saved; a further word, whatever it says,
    // turns that off. The mask has one bit for each camera to start.
    return camera::demo::run(argc, argv, [&](chip::CameraSystem& system) {
        return system.camera.start(1 << wide) && Session(system, argc == 2).run();
    });
}
