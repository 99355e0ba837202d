// camera-stabiliser HUB CAMERA: a hand holds the device. The hub feels that, and the camera's lens
// moves against it.
//
// Two takes leave their frames as stabiliser-NAME.raw, a word for each cell of the picture.

#include "chip/demo/run.h"
#include "chip/files.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/surroundings/activities.h"

#include <cmath>
#include <cstdio>

namespace chip::demo {
namespace {

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t binned = 8; ///< the sensor's configuration: 2112 pixels across
constexpr std::uint32_t cell = 4;   ///< pixels
// 2112 / 4 = 528 cells across, so the model draws the scene as finely as take() samples it.
constexpr Detail in_cells{2112 / cell};
constexpr double q8 = 256; ///< heights have so many steps in a µm

// Records the same scene twice under the same kind of sway, first with the lens centred and then
// with the stabiliser at work. The stream's callback gathers cells in frames_ and the lens's
// farthest way in farthest_ all the time; record() decides which stretch of that counts.
class Show {
  public:
    explicit Show(WholeChip& chip) : chip_(chip) {}

    bool run() {
        Scene& scene = chip_.camera.board.scene();
        scene.surfaces = subjects::posters(2);
        chip_.look_ahead();
        // The hand already moves while the hub learns the bias, and goes on through both takes.
        hold_in_hand();
        if (!chip_.link_motion()) return false;
        // The hub has to learn its gyroscope's bias.
        for (const double end = chip_.seconds() + 1.2; chip_.seconds() < end;)
            chip_.wait([&] { return chip_.seconds() >= end; });

        stream_.on_frame = [this](const RawFrame& it) { take(it); };
        // Focus comes last, once frames flow. A failure anywhere in the chain skips the rest.
        if (!check(camera_.start(1 << wide) && stream_.configure(binned) &&
                       camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = 30 << 8}) &&
                       stream_.start() && focus(),
                   "the camera doesn't stream"))
            return false;
        return record("still", LC_OIS_MODE_CENTRED) && record("steadied", LC_OIS_MODE_STILL) &&
               check(stream_.stop() && camera_.stop(), "the camera doesn't stop");
    }

  private:
    /// It sways as fast in either take, and trembles.
    void hold_in_hand() {
        // With tau as a full turn, 0.8 and 1.1 are swings a second: up to 0.35 degrees about x and
        // 0.25 about y. The sines run on the world's time and needn't be zero at the start, so the
        // easing keeps the pose from jumping there.
        constexpr double tau = 360 * degree, swell = 0.3;
        const double start = chip_.seconds();
        chip_.hub.world.add([start](double time) {
            const double part = degree * ease(time, start, swell);
            return Pose{Rotation::about(x_axis, part * 0.35 * std::sin(tau * 0.8 * time)) *
                        Rotation::about(y_axis, part * 0.25 * std::sin(tau * 1.1 * time))};
        });
        tremble(chip_.hub.world, start, 60, 1);
    }
    /// On the posters.
    bool focus() {
        const double focal_length = lens().module().focal_millimetres;
        // The thin lens equation for posters 2000 mm away; the distance must match the 2 metres
        // given to posters(). A focal length of 5 mm puts the image at 5.0125 mm, so the lens goes
        // about 12.5 µm beyond its place for infinity, which is 3208 steps of 1/256.
        const double height =
            lens().module().infinity + 1000 * (1 / (1 / focal_length - 1.0 / 2000) - focal_length);
        return camera_.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(wide,
                                                         {.value = LC_APS_MODE_CLOSED_LOOP}) &&
               camera_.ask<CISP_CMD_CH_APS_POSITION_SET>(
                   wide, {.value = static_cast<std::int32_t>(height * q8)});
    }
    const FloatingLens& lens() { return chip_.camera.cameras.floating_lens(wide).lens(); }

    // Lets the lens settle for 15 frames without drawing detail, then switches the detail on and
    // lets one more frame pass, as that one may have been begun without it.
    bool record(const char* name, eLCOpticalImageStabilizationMode mode) {
        constexpr unsigned settling = 15, kept = 31;
        set_detail(Detail::none);
        if (!check(bool{camera_.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(wide, {.value = mode})},
                   "the stabiliser refuses its mode") ||
            !await(settling))
            return false;
        set_detail(in_cells);
        if (!await(1)) return false;
        // take() has also been filing the frames of the settling. They and the lens's way to its
        // new mode must not count in this take.
        frames_.clear();
        farthest_ = 0;
        if (!await(kept)) return false;
        std::printf("camera:   %u frames, %s; the lens goes up to %.0f um aside\n", kept, name,
                    farthest_);
        const std::string file = "stabiliser-" + std::string(name) + ".raw";
        // The file has no header: a reader must know that a row is 528 cells of 16 bits, 1056
        // bytes, and that the frames follow one another.
        return write_file(file.c_str(), std::as_bytes(std::span(frames_)));
    }
    void set_detail(Detail detail) { chip_.camera.board.front_end().set_detail(detail); }
    bool await(unsigned frames) { return check(stream_.wait_for_frames(frames), "no frame comes"); }

    /// Files each cell as the sum of its four colours.
    void take(const RawFrame& frame) {
        const HeldTime held(chip_.cores.camera);
        const Vector3 place = lens().place();
        // The distance from the centre in the plane of the picture: 30 µm along x and 40 along y
        // make 50.
        farthest_ = std::max(farthest_, std::hypot(place.x, place.y));
        // Takes the top left 2 by 2 pixels of each 4 by 4 cell and files their mean: 400, 600, 600
        // and 800 give 600. Cells that would reach over the right or lower edge are left out.
        for (std::uint32_t y = 0; y + cell <= frame.height; y += cell)
            for (std::uint32_t x = 0; x + cell <= frame.width; x += cell)
                frames_.push_back(
                    static_cast<std::uint16_t>((frame.at(x, y) + frame.at(x + 1, y) +
                                                frame.at(x, y + 1) + frame.at(x + 1, y + 1)) /
                                               4));
    }

    WholeChip& chip_;
    CameraHost& camera_ = chip_.camera.camera;
    // Built from camera_, so it has to be declared after it.
    CameraStream stream_{camera_, wide};
    std::vector<std::uint16_t> frames_;
    double farthest_ = 0; ///< µm
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    // Two images are booted, hub and camera. The last argument runs before they boot, so the
    // firmware finds the lens's actuator already fitted.
    return run(
        argc, argv, [](WholeChip& chip, std::span<char* const>) { return Show(chip).run(); }, 2,
        [](WholeChip& chip) {
            chip::Cameras& cameras = chip.camera.cameras;
            chip::PositionActuator& lens = cameras.fit(wide, chip::actuators::ad5844);
            // The actuator gets the temperature of the camera it sits in, so that the two agree
            // from the start.
            lens.set_temperature(cameras[wide].celsius);
            lens.set_gravity({0, 0, -1}); // the device lies face up
        });
}
