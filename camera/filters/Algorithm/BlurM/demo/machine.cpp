// camera-sharpness IMAGE [once]: the blur filter's scores while the lens sweeps before a chart, a
// focus search that goes by them, and a finger on the tele camera's lens. Unless once is enough,
// the chart moves away, and key points are looked for.

#include "camera/demo/TwoCameras.h"
#include "camera/demo/run.h"
#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"
#include "camera/filters/Algorithm/BlurM/wire.h"
#include "camera/filters/Algorithm/Keypoint/demo/DotWatch.h"

#include <cmath>

namespace {

using camera::demo::TwoCameras, camera::demo::Viewfinder;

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
        for (const double share : {0.0, 0.25, 0.5, 1.0}) {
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
        set_detail(fine);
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
    /// A cell is two pixels wide in the picture that the filter measures.
    static constexpr chip::Detail fine{528};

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
        set_detail(fine);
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

/// What the host hears of a covered lens, in the master's newest frame.
class Finger {
  public:
    explicit Finger(chip::CameraSystem& system) : system_(system), cameras_(system.camera) {
        auto& stream = cameras_.cameras[TwoCameras::wide].stream;
        stream.on_picture = [this, old = stream.on_picture](const auto& picture) {
            old(picture);
            const HostBlock block(picture.metadata.data(), picture.metadata.size());
            const auto* const input = block.section<sCIspMetaDataSharedInput>();
            if (input == nullptr || input->fodFlag == 0) return;
            occlusion_ = input->fodValue;
            ++results_;
        };
    }
    bool show() {
        constexpr std::uint32_t binned = 8, every_frame = 1;
        system_.board.scene().surfaces = chip::subjects::room();
        if (!cameras_.start(binned, every_frame) ||
            !system_.camera.ask<CISP_CMD_CH_FOD_ENABLE>(0, {.value = 1}) || !cameras_.pass(20))
            return false;
        std::printf("\nBoth rear cameras look at a room, and a finger covers the tele camera.\n");
        if (!watch(3) || occlusion_ >= 60) return false;
        system_.board.scene().optics[TwoCameras::tele].covered = true;
        const bool noticed = watch(6) && occlusion_ > 200;
        return noticed && cameras_.stop();
    }

  private:
    bool watch(unsigned frames) {
        for (unsigned i = 0; i < frames; ++i) {
            const unsigned before = results_;
            if (!cameras_.pass(1)) return false;
            if (results_ != before) std::printf("  covered: %3u of 255\n", occlusion_);
        }
        return results_ != 0;
    }

    chip::CameraSystem& system_;
    TwoCameras cameras_;
    unsigned occlusion_ = 0, results_ = 0;
};

bool find_key_point(chip::CameraSystem& system) {
    camera::demo::DotWatch dot(system.camera);
    constexpr unsigned pictures = 12;
    if (!dot.watch(system.board.scene(), pictures)) return false;
    std::printf("\n%u pictures show a white dot; in %u of them it is a key point.\n", dot.shown,
                dot.found);
    // A frame that is on its way while the detector gets its next setting comes without a list.
    return dot.shown >= pictures / 2 && dot.found >= dot.shown / 2;
}

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(argc, argv, [=](chip::CameraSystem& system) {
        constexpr std::size_t options = 16;
        constexpr std::uint32_t with_blur_filter = 1 << 4;
        system.offer.words.resize(options + 1);
        system.offer.words[options] |= with_blur_filter;
        if (!system.boot()) return false;
        const bool once = argc > 2;
        {
            Sweep sweep(system);
            if (!sweep.start() || !sweep.watch(0.3f) || !sweep.search(0.3f) ||
                (!once && !sweep.watch(2)) || !sweep.stop())
                return false;
        }
        return (once || find_key_point(system)) && system.camera.stop() && Finger(system).show();
    });
}
