// chip-steady HUB CAMERA: the device shakes while the camera records, without and with its
// stabiliser. Then it turns; and it rests, while its lens moves.
//
// Each take leaves its luma as steady-NAME.y, and in steady-NAME.txt by how many degrees the device
// had turned at each frame.

#include "chip/demo/previews.h"
#include "chip/demo/run.h"
#include "chip/files.h"

#include <cmath>
#include <cstdio>

namespace chip::demo {
namespace {

constexpr std::uint32_t width = 704, height = 504;
constexpr std::uint16_t wide = 0;

class Show {
  public:
    explicit Show(WholeChip& chip) : chip_(chip) {}

    bool run() {
        Scene& scene = chip_.camera.board.scene();
        scene.light.lux = 2000;
        scene.surfaces = subjects::posters();
        chip_.look_ahead();
        if (!chip_.link_motion()) return false;
        shake();
        if (!record("shaken", false, 20, 31) || !record("steadied", true, 60, 31)) return false;
        harder_ = chip_.seconds();
        if (!record("shaken-hard", false, 20, 16) || !record("steadied-hard", true, 60, 16))
            return false;
        calm_ = chip_.seconds();
        return record("turned", true, 30, 85,
                      [this] {
                          chip_.hub.world.turn(chip_.seconds() + 0.2, 2, x_axis, 20);
                          return true;
                      }) &&
               record("lens-moved", true, 10, 33, [this] { return move_lens(); });
    }

  private:
    /// A hand's: half a degree about one axis, and less and slower about the other.
    void shake() {
        chip_.hub.world.add([this, start = chip_.seconds()](double time) {
            constexpr double swell = 0.3, tau = 360 * degree;
            const double part = degree * (ease(time, start, swell) - ease(time, calm_, swell)),
                         more = ease(time, harder_, swell);
            return Pose{
                Rotation::about(x_axis, part * (0.5 + 0.5 * more) * std::sin(tau * 4 * time)) *
                Rotation::about(y_axis, part * (0.3 + 0.45 * more) * std::sin(tau * 3 * time))};
        });
    }

    /// The device rests, but its lens doesn't: the host puts it aside, takes three stills, for
    /// which it has a mode of its own, and lets it go.
    bool move_lens() {
        CameraHost& camera = chip_.camera.camera;
        const auto film = [this] { return await(previews_.count() + 8); };
        const auto stabilise = [&](eLCOpticalImageStabilizationMode mode) {
            return bool{camera.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(wide, {.value = mode})};
        };
        return check(stabilise(LC_OIS_MODE_REST) &&
                         camera.ask<CISP_CMD_CH_OIS_POSITION_SET>(
                             wide, {.first = 40 << 8, .second = -25 << 8}) &&
                         film() &&
                         camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, {.count = 3}) &&
                         film() && film() && stabilise(LC_OIS_MODE_OFF),
                     "the lens doesn't move");
    }

    /// Keeps so many frames behind the first ones. `act` is called between them.
    bool record(
        const char* name, bool steady, unsigned before, unsigned kept,
        const std::function<bool()>& act = [] { return true; }) {
        chip_.cores.hub.be_patient();
        previews_.steady(steady);
        const std::size_t first = previews_.count() + before;
        luma_.clear();
        previews_.on_picture = [this, first](const VideoPicture& it) {
            if (previews_.count() > first)
                luma_.insert(luma_.end(), it.samples.begin(), it.samples.begin() + width * height);
        };
        angles_.clear();
        if (!previews_.start() || !await(first)) return false;
        angles_.clear();
        // What the stabiliser shows lies anywhere between the sensor's pixels, so these are finer.
        chip_.camera.board.front_end().set_detail(Detail{width});
        chip_.camera.board.isp().set_detail(Detail{width / 4});
        return act() && await(first + kept) && previews_.stop() && save(name, kept);
    }
    bool await(std::size_t pictures) {
        while (previews_.count() < pictures) {
            const std::size_t before = previews_.count();
            if (!check(chip_.wait([&] { return previews_.count() != before; }), "no picture comes"))
                return false;
            angles_ +=
                std::to_string(turn_at(chip_, previews_.reading()).as_vector().x / degree) + '\n';
        }
        return check(previews_.missing() == 0, "the camera drops frames");
    }
    bool save(const std::string& name, std::size_t kept) {
        const HeldTime held(chip_.cores.hub);
        luma_.resize(kept * width * height); // one more may have come
        std::printf("camera:   records %zu frames, %s\n", kept, name.c_str());
        return write_file(("steady-" + name + ".y").c_str(), std::as_bytes(std::span(luma_))) &&
               write_file(("steady-" + name + ".txt").c_str(), std::as_bytes(std::span(angles_)));
    }

    WholeChip& chip_;
    Previews previews_{chip_.camera, width, height};
    double harder_ = 1e9;            ///< since when it shakes twice as much
    double calm_ = 1e9;              ///< since when the device doesn't shake
    std::vector<std::uint8_t> luma_; ///< of the frames that are kept
    std::string angles_;
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(
        argc, argv, [](WholeChip& chip, std::span<char* const>) { return Show(chip).run(); }, 2,
        [](WholeChip& chip) {
            chip::Cameras& cameras = chip.camera.cameras;
            chip::PositionActuator& lens = cameras.fit(wide, chip::actuators::ad5844);
            lens.set_temperature(cameras[wide].celsius);
            // The device is held upright, where a lens that nobody holds sags.
            chip.hub.world.turn(-1, 0.5, chip::x_axis, 90);
            lens.set_gravity({0, 1, 0});
        });
}
