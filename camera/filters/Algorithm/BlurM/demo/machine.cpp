// camera-sharpness IMAGE: the blur filter's scores while the lens sweeps before a chart, and a
// focus search that goes by them.

#include "camera/demo/run.h"
#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"
#include "camera/filters/Algorithm/BlurM/wire.h"
#include "chip/devices/scene/scene.h"

#include <cmath>

namespace {

using camera::demo::Viewfinder;

/// The mean over the middle's tiles.
struct Scores {
    double sharpness = 0, confidence = 0;
};

class Sweep {
  public:
    explicit Sweep(chip::CameraSystem& system) : system_(system) {}

    bool start() {
        constexpr std::uint32_t pyramid = 0x1419, focus_by_blur = 0x748;
        return system_.camera.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) &&
               system_.camera.start(1 << Viewfinder::wide) && set(pyramid, 1) && camera_.start() &&
               camera_.tell<CISP_CMD_CH_AF_NEWCBAFSTATS_SET>({.value = {1}}) &&
               set(focus_by_blur, 1) && camera_.pass(8);
    }

    /// Whether the place that the lens's equation gives is much sharper than the far end.
    bool watch(float metres) {
        const double sharp = camera_.position_for(metres);
        show_chart(metres);
        std::printf("The colour chart is %.1f m away: it is sharp at position %.0f.\n"
                    "  position  sharpness  confidence\n",
                    double{metres}, sharp);
        Scores best, last;
        const int end = sharp > 128 ? 0 : 255;
        for (const double share : {0.0, 0.1, 0.25, 0.5, 0.75, 1.0}) {
            const int position = static_cast<int>(std::lround(sharp + share * (end - sharp)));
            if (!measure_at(position, last)) return false;
            if (share == 0) best = last;
            std::printf("  %8d  %9.1f  %10.2f\n", position, last.sharpness, last.confidence);
        }
        return best.sharpness >= 2 * last.sharpness;
    }

    /// The blur is smaller than a pixel up to a dioptre to either side.
    bool search(float metres) {
        show_chart(metres);
        set_detail(chip::Detail::fine);
        const bool found = camera_.tell<CISP_CMD_CH_AF_ONE_SHOT>() && camera_.await_search();
        set_detail(chip::Detail::coarse);
        const double from = camera_.position_for(1 / (1 / metres - 1)),
                     to = camera_.position_for(1 / (1 / metres + 1));
        const int position = camera_.section.lensPosition;
        std::printf("A search that goes by them ends at %d, between %.0f and %.0f.\n", position,
                    from, to);
        return found && position >= from && position <= to;
    }

    bool stop() { return camera_.stop(); }

  private:
    bool set(std::uint32_t property, std::uint32_t value) {
        return camera_.tell<CISP_CMD_CH_PROPERTY_WRITE>({.property = property, .value = value});
    }
    void show_chart(float metres) {
        system_.board.scene().surfaces =
            chip::subjects::grey_card(10) + chip::subjects::colour_chart(metres);
    }
    void set_detail(chip::Detail detail) {
        system_.board.front_end().set_detail(detail);
        system_.board.isp().set_detail(detail);
    }

    /// The filter writes a frame's record into a file on the host.
    bool measure_at(int position, Scores& scores) {
        constexpr std::uint32_t frames_to_write = 0x6701;
        auto& files = system_.camera.rpc().files;
        if (!camera_.tell<CISP_CMD_CH_FOCUS_POSITION_SET>(
                {.position = static_cast<std::uint8_t>(position)}) ||
            !camera_.pass(3))
            return false;
        set_detail(chip::Detail::fine);
        camera_.pass(2); // the frames that are on their way are still coarse
        files.clear();
        bool written = set(frames_to_write, 1);
        for (int frames = 0; written && frames < 10 && !read(scores); ++frames)
            written = camera_.pass(1);
        set_detail(chip::Detail::coarse);
        return written && !files.empty();
    }
    bool read(Scores& scores) const {
        for (const auto& [name, file] : system_.camera.rpc().files) {
            if (!name.ends_with(".ctx") || file.size() < BlurM::Context::size) continue;
            const auto& it = *reinterpret_cast<const BlurM::Context*>(file.data());
            scores = {};
            const sBlurMLevel& level = it.frame.levels[it.frame.useLvl];
            const int tiles = level.tileNumX[0] * level.tileNumY[0];
            for (int t = 0; t < tiles; ++t) {
                scores.sharpness += double(it.tiles[t].sharpnessL1[0]) / tiles;
                scores.confidence += double(it.tiles[t].blurConf[0]) / tiles;
            }
            return true;
        }
        return false;
    }

    chip::CameraSystem& system_;
    Viewfinder camera_{system_, Viewfinder::wide};
};

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(argc, argv, [=](chip::CameraSystem& system) {
        constexpr std::size_t options = 16;
        constexpr std::uint32_t with_blur_filter = 1 << 4;
        system.offer.words.resize(options + 1);
        system.offer.words[options] |= with_blur_filter;
        if (!system.boot()) return false;
        Sweep sweep(system);
        return sweep.start() && sweep.watch(0.3f) && sweep.search(0.3f) && sweep.stop();
    });
}
