// camera-projector IMAGE: the infrared camera looks at a wall in the dark, where it sees only what
// its projector lights. Then the device gets too hot for that. A meter watches the light, and ends
// the run when some comes that mustn't.

#include "camera/demo/run.h"
#include "camera/records/host/section_of_pulse.h"
#include "chip/devices/projector/light_meter.h"
#include "chip/files.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/depth_camera.h"
#include "chip/host/png.h"

namespace {

using enum chip::DepthCamera::Pattern;

// The stream's two callbacks fill frame_, one with the metadata and the other with the pixels. The
// show methods wait for a frame and then read frame_, so each wait replaces what they saw before.
class Session {
  public:
    explicit Session(chip::CameraSystem& system) : system_(system) {
        system.board.scene().light.lux = 0;
        system.board.scene().surfaces =
            chip::subjects::wall(1) + chip::subjects::face_card(0, 0, 0.5f, 0.8f);
        meter_.on_their_way = 5;
        // The two handlers look alike, but the argument's type picks the overload of take().
        stream_.on_delivery = [this](const auto& delivery) { take(delivery); };
        stream_.on_frame = [this](const auto& raw) { take(raw); };
    }

    bool run() {
        // The scene is dark and the meter is set up before the boot, which is why main() leaves
        // booting to this method.
        return system_.boot() && system_.camera.start(1 << depth_.channel) && start() &&
               show_flood() && show_heat() && stream_.stop();
    }

  private:
    // Owns a copy of the pixels, so a lit and an unlit frame can be kept while the stream goes on.
    struct Frame {
        sCIspMetaDataSharedProjector projector;
        std::vector<std::byte> memory;
        std::uint32_t width, height, stride;

        unsigned at(std::uint32_t x, std::uint32_t y) const {
            return chip::RawFrame{memory, width, height, stride}.at(x, y);
        }
    };

    bool start() {
        chip::CameraHost& camera = system_.camera;
        // The metadata section is switched on first, as the currents that the demonstration judges
        // are read from it. The flood is calibrated before the projector may come on, and frames
        // start last.
        return stream_.configure(depth_.whole_sensor) &&
               camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                   depth_.channel,
                   {.section = sCIspMetaDataSharedProjector::section, .enable = 1}) &&
               depth_.calibrate_flood() &&
               camera.ask<CISP_CMD_CH_PROJECTOR_ALLOW_ON>(depth_.channel) && stream_.start();
    }

    void take(const chip::CameraHost::Delivery& delivery) {
        const std::span<std::byte> memory = delivery.of(CISP_POOL_META);
        const HostBlock block(memory.data(), memory.size());
        // A delivery without this section leaves the values of the frame before in place.
        if (const auto* const it = block.section<sCIspMetaDataSharedProjector>())
            frame_.projector = *it;
    }
    void take(const chip::RawFrame& raw) {
        const chip::HeldTime held(system_.host.coprocessor());
        frame_.memory.assign(raw.memory.begin(), raw.memory.end());
        frame_.width = raw.width, frame_.height = raw.height, frame_.stride = raw.stride;
    }

    /// The middle's mean, in the sensor's 10 bits.
    static unsigned level(const Frame& frame) {
        // Pixels have 14 bits, and dividing by 16 leaves 10: 16,383 becomes 1,023. The sum of 64 x
        // 64 such pixels is at most 67,104,768, which fits in 32 bits.
        constexpr std::uint32_t side = 64, unit = 16;
        std::uint32_t sum = 0;
        // One counter walks the square: i % 64 is the column and i / 64 the row, so i = 130 is
        // column 2 of row 2. The frame must be at least 64 pixels each way, or the unsigned margin
        // wraps round.
        for (std::uint32_t i = 0; i < side * side; ++i)
            sum +=
                frame.at((frame.width - side) / 2 + i % side, (frame.height - side) / 2 + i / side);
        return sum / (side * side * unit);
    }

    bool show_flood() {
        constexpr unsigned shown = 6, on_their_way = 8;
        std::printf("A wall with a face, in the dark. Every other frame gets a flood:\n");
        // Eight frames pass unjudged, as those under way may have been taken before the new
        // pattern.
        if (!depth_.light({flood, dark}) || !stream_.wait_for_frames(on_their_way)) return false;
        Frame lit, unlit;
        for (unsigned i = 0; i < shown; ++i) {
            if (!stream_.wait_for_frames(1)) return false;
            // A flood current other than 0 marks the frame as lit. Of the six frames, the last of
            // each kind is kept for the comparison.
            const sCIspMetaDataSharedProjector& it = frame_.projector;
            std::printf("    %3u mA for %4u us: level %3u\n", it.currents[2], it.pulseWidth,
                        level(frame_));
            (it.currents[2] != 0 ? lit : unlit) = frame_;
        }
        // Empty memory means that no frame of that kind came. This is tested first, because
        // level() would read pixels that aren't there.
        return !lit.memory.empty() && !unlit.memory.empty() && level(lit) > 2 * level(unlit) &&
               save(unlit, lit);
    }

    /// The one's left half beside the other's right one.
    static bool save(const Frame& left, const Frame& right) {
        // 4,080 / 16 = 255, so white just reaches full grey and anything brighter is clipped. Each
        // second pixel is taken in both directions.
        constexpr unsigned reduction = 2, divisor = 16; // white is at 4,080 of 16,383
        const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
            // x counts in the reduced picture. For a frame 640 wide the result is 320 wide, and x
            // below 160 shows the left frame. Both frames are taken to be of one size.
            const Frame& frame = 2 * reduction * x < left.width ? left : right;
            const auto grey = static_cast<std::uint8_t>(
                std::min(frame.at(reduction * x, reduction * y) / divisor, 255u));
            return chip::Rgb8{grey, grey, grey};
        };
        std::printf("    see build/camera-projector.png\n");
        return chip::write_file(
            "camera-projector.png",
            chip::png_of(left.width / reduction, left.height / reduction, pixel));
    }

    /// In how many frames there were dots, and how strong the last were.
    struct Dots {
        // The current stays 0 when no frame had dots.
        unsigned frames = 0, current = 0;
    };
    // An empty answer means that the stream failed, which differs from a round without dots.
    std::optional<Dots> watch(unsigned frames) {
        Dots seen;
        for (unsigned i = 0; i < frames; ++i) {
            if (!stream_.wait_for_frames(1)) return std::nullopt;
            const std::uint32_t current = frame_.projector.currents[0];
            if (current != 0) ++seen.frames, seen.current = current;
        }
        std::printf("    %4.1f C: dots of %4u mA in %2u of %u frames\n",
                    depth_.projector.lasers.celsius(), seen.current, seen.frames, frames);
        return seen;
    }

    bool show_heat() {
        // 33 is a multiple of 11, so one lit frame in eleven gives exactly 3 in a round.
        constexpr unsigned frames = 33, on_their_way = 8, strong = 1529, weak = 394;
        std::printf("\nNow each frame has dots, and the device lies in the sun:\n");
        if (!depth_.light({sparse}) || !stream_.wait_for_frames(on_their_way)) return false;
        depth_.projector.lasers.surroundings = 64;
        std::optional<Dots> seen = watch(frames);
        bool was_strong = false;
        // Rounds go on while the last dots seen have the strong current. At least one round must
        // have had them in each of its 33 frames, or the run fails.
        for (; seen && seen->current == strong; seen = watch(frames))
            was_strong |= seen->frames == frames;
        // The round that ended the loop may have begun strong and ended weak, so a whole new one
        // is judged: 3 lit frames of 33, at the weak current.
        seen = watch(frames);
        return was_strong && seen && seen->current == weak && seen->frames == frames / 11;
    }

    chip::CameraSystem& system_;
    chip::DepthCamera depth_{system_};
    // The meter and the stream are made from depth_, which therefore has to be declared before
    // them.
    chip::LightMeter meter_{depth_.projector.lasers};
    chip::CameraStream stream_{system_.camera, depth_.channel};
    Frame frame_;
};

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(
        argc, argv, [](chip::CameraSystem& system) { return Session(system).run(); });
}
