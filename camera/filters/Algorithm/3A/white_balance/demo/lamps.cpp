/*
 * Plays a host that films a grey card while the lamp changes between 4997 K and 3192 K, and checks
 * that white balance follows, holds and resumes. Each picture calls look(), which keeps the newest
 * record, the colour in the middle of the picture and the frame number; the checks wait for
 * pictures through watch() or settle() and then read those members. The three stages build on each
 * other: each begins with the lamp and the hold that the one before has left.
 */
#include "camera/filters/Algorithm/3A/white_balance/demo/lamps.h"

#include "camera/records/host/sections_3a.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

#include <cmath>
#include <cstdio>
#include <utility>

namespace camera::demo {

namespace {

class Lamps {
  public:
    // The system must outlive this object, which keeps references into it. The picture callback
    // captures this, so the object has to stay where it was built.
    explicit Lamps(chip::CameraSystem& system)
        : camera_(system.camera), scene_(system.board.scene()) {
        scene_.surfaces = chip::subjects::grey_card();
        scene_.light = {.lux = 3000, .kelvin = cool};
        stream_.on_picture = [this](const Picture& picture) { look(picture); };
    }

    const char* run(bool briefly) {
        constexpr std::uint32_t whole_sensor = 0;
        // The shading grids are read and sent back before the stream starts. A refusal at any step
        // ends the chain, so the stream is started last or not at all.
        const auto grids = chip::read_shading(camera_, wide);
        if (!grids || chip::send_shading(camera_, wide, *grids) != CISP_STATUS_DONE ||
            !camera_.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_START>(wide) ||
            !stream_.configure(whole_sensor, 1056, 756) || !stream_.start())
            return "no stream";
        const char* fault = grey_world();
        if (fault == nullptr) fault = held();
        // Only now is the hold in force that histogram() releases, so it can't run before held().
        if (fault == nullptr && !briefly) fault = histogram();
        // The stream is stopped after a failed stage too. If the stop itself fails, that message
        // replaces the earlier one.
        return stream_.stop() ? fault : "the stream doesn't stop";
    }

  private:
    using Picture = chip::PreviewStream::Picture;
    static constexpr std::uint16_t wide = 0;
    static constexpr unsigned frame_rate = 60;
    static constexpr double cool = 4997, warm = 3192;

    const char* grey_world() {
        std::printf("The host has chosen no scheme, so grey is the mean of the frame.\n");
        if (!watch(10) || !is_balanced(0.02)) return "grey world misses the first lamp";
        switch_lamp(warm);
        return watch(4) && is_balanced(0.02) ? nullptr : "grey world doesn't follow";
    }

    const char* held() {
        std::printf("\nIt holds white balance, and sets it by hand.\n");
        if (!camera_.ask<CISP_CMD_CH_AWB_UPDATE_SUSPEND>(wide)) return "the hold is refused";
        if (!watch(4)) return "no picture comes"; // it holds the latest result, which has its way
        // Read after the wait, since the result that the hold keeps may be newer than the last one
        // seen before it.
        const std::uint16_t red = awb_.wbGain[0];
        switch_lamp(cool);
        if (!watch(4) || awb_.wbGain[0] != red) return "the gains don't hold";
        if (!awb_.locked) return "the metadata don't say so";
        // Gains held for the warm lamp leave too much blue under the cool one. A lead of 20 out of
        // 255 over red proves that the light really changed while the gains stayed.
        if (colour_[2] < colour_[0] + 20) return "the card hasn't turned blue";
        // The integer repeats the constant `cool`, under which the lamp now burns; both must
        // change together. The balance is asked for within 1 percent here, tighter than for the
        // automatic schemes.
        if (!camera_.ask<CISP_CMD_CH_AWB_CCT_MANUAL>(wide, {.value = {std::uint32_t{4997}, 1}}) ||
            !watch(4) || !is_balanced(0.01))
            return "the lamp's own temperature doesn't make the card grey";
        return nullptr;
    }

    const char* histogram() {
        std::printf("\nIt lets go, and the histogram takes over, which follows gently.\n");
        if (!camera_.ask<CISP_CMD_CH_AWB_UPDATE_RESUME>(wide) || settle() == 0 || awb_.locked)
            return "it doesn't resume";
        if (!is_balanced(0.06)) return "the histogram misses the first lamp";
        switch_lamp(warm);
        const unsigned frames = settle();
        std::printf("host:     stable after %u frames\n", frames);
        // Settling within 60 frames, one second at this rate, would not be gentle; 0 means that
        // settle() gave up.
        if (frames <= frame_rate) return "the histogram is too fast, or never stable";
        if (turned_back_) return "the temperature has swung";
        const auto told = camera_.ask<CISP_CMD_CH_AWB_CCT_GET>(wide);
        return is_balanced(0.06) && told && told->value == awb_.cct
                   ? nullptr
                   : "the histogram misses the second";
    }

    void switch_lamp(double kelvin) {
        std::printf("lamp:     %.0f K\n", kelvin);
        scene_.light.kelvin = kelvin;
        // Cleared with each change of lamp. This also discards what the very first picture sets,
        // when its temperature is compared with 0.
        turned_back_ = false;
    }

    void look(const Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const section = block.section<sCIspMetaDataSharedAWB>();
        // A picture without the section leaves the earlier record, colour and frame number in
        // place.
        if (section == nullptr) return;
        // The other frames report the result in force, which is older.
        if (section->valid)
            turned_back_ |= section->cct > std::exchange(newest_cct_, section->cct) * 1.01;
        awb_ = *section;
        colour_ = picture.rgb(picture.width / 2, picture.height / 2);
        frame_ = block.header()->frameCount;
    }

    bool watch(unsigned frames) {
        if (!stream_.wait_for_pictures(frames)) return false;
        std::printf("host:     frame %3u: %4u K, gains %.3f %.3f, the card is %3d %3d %3d\n",
                    frame_, awb_.cct, awb_.wbGain[0] / 4096.0, awb_.wbGain[2] / 4096.0, colour_[0],
                    colour_[1], colour_[2]);
        return true;
    }

    /// How many frames it has taken; 0: too many.
    unsigned settle() {
        constexpr unsigned step = 8, most = 200;
        // Unsigned subtraction keeps the distance right even if the frame number wraps.
        for (const std::uint32_t first = frame_; frame_ - first < most;) {
            // Taken before the wait, so the answer is when the temperature reached its final value
            // and not when that was noticed. Starting at frame 100, a value that stands at 172 and
            // is still there eight pictures later gives 73.
            const std::uint32_t before = awb_.cct, frames = frame_ - first + 1;
            if (!watch(step)) return 0;
            if (awb_.stable && awb_.cct == before) return frames;
        }
        return 0;
    }

    /// Against the lamp and the sensor model's response to it, and in the picture.
    bool is_balanced(double share) const {
        const auto near = [=](double ratio) { return std::abs(ratio - 1) <= share; };
        const chip::Rgb white = chip::sensor_white(scene_.light.kelvin);
        const auto [least, most] = std::ranges::minmax(colour_);
        // A gain of 4096 is 1.0, so where the sensor sees red at 0.5 of white, a gain of 8192
        // gives exactly 1. The temperature may be off by 6 percent whatever the share. With a
        // share of 0.02 and a brightest channel of 200, the channels may lie 2 + 6 = 8 apart; the
        // bounds of 30 and 250 exclude a dark or clipped card, whose channels agree for other
        // reasons.
        return std::abs(awb_.cct / scene_.light.kelvin - 1) <= 0.06 &&
               near(awb_.wbGain[0] / 4096.0 * white.r) && near(awb_.wbGain[2] / 4096.0 * white.b) &&
               least > 30 && most < 250 && most - least <= 2 + 1.5 * share * most;
    }

    chip::CameraHost& camera_;
    chip::Scene& scene_;
    // Initialised from camera_, so it must stay declared after it.
    chip::PreviewStream stream_{camera_, wide};

    // What the last picture's record says.
    sCIspMetaDataSharedAWB awb_ = {};
    chip::Rgb8 colour_ = {};
    std::uint32_t frame_ = 0, newest_cct_ = 0;
    bool turned_back_ = false; ///< the temperature has risen since the lamp was changed
};

} // namespace

const char* change_lamps(chip::CameraSystem& system, bool briefly) {
    return Lamps(system).run(briefly);
}

} // namespace camera::demo
