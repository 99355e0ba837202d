// camera-projector IMAGE: the infrared camera looks at a wall in the dark, where it sees only what
// its projector lights. Then the device gets too hot for that. A meter watches the light, and ends
// the run when some comes that mustn't.

#include "camera/demo/flood_key.h"
#include "camera/demo/run.h"
#include "camera/records/host_section_projector.h"
#include "chip/devices/calibration/images.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/devices/projector/light_meter.h"
#include "chip/files.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/png.h"

namespace {

constexpr std::uint16_t infrared = 3;
constexpr std::uint32_t whole_sensor = 0;

/// As hosts number the projector's patterns.
enum Pattern : std::uint16_t { dark = 0, dots = 1, flood = CISP_STROBE_PATTERN_FLOOD };

class Session {
  public:
    explicit Session(chip::CameraSystem& system)
        : system_(system), stream_(system.camera, infrared) {
        using namespace chip::calibration;
        Module module;
        module.shading = {9, 9, std::vector<std::uint8_t>(9 * 9, 255)};
        chip::ImageSensor& sensor = system.cameras.fit(
            infrared, chip::vd56g0, {.nvm = infrared_image(module), .has_global_shutter = true});
        sensor.listen([this, &sensor](const auto&) { projector_.follow(sensor); });
        projector_.light(system.board.scene());
        system.board.scene().light.lux = 0;
        system.board.scene().surfaces =
            chip::subjects::wall(1) + chip::subjects::face_card(0, 0, 0.5f, 0.8f);
        meter_.on_their_way = 5;
        stream_.on_delivery = [this](const auto& delivery) { take(delivery); };
        stream_.on_frame = [this](const auto& raw) { take(raw); };
    }

    bool run() {
        return system_.boot() && system_.camera.start(1 << infrared) && start() && show_flood() &&
               show_heat() && stream_.stop();
    }

  private:
    struct Frame {
        sCIspMetaDataSharedProjector projector;
        std::vector<std::byte> memory;
        std::uint32_t width, height, stride;

        unsigned at(std::uint32_t x, std::uint32_t y) const {
            return chip::RawFrame{memory, width, height, stride}.at(x, y);
        }
    };

    bool start() {
        constexpr unsigned microamperes = 222'000;
        chip::CameraHost& camera = system_.camera;
        return stream_.configure(whole_sensor) &&
               camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                   infrared, {.section = sCIspMetaDataSharedProjector::section, .enable = 1}) &&
               camera::demo::calibrate_flood(camera, infrared, microamperes) &&
               camera.ask<CISP_CMD_CH_PROJECTOR_ALLOW_ON>(infrared) && stream_.start();
    }

    /// One a frame, over and over.
    bool light(std::initializer_list<Pattern> patterns) {
        sCIspCmdChAEProjectorRepeatSequenceSet sequence;
        for (const Pattern pattern : patterns)
            sequence.patterns[sequence.count++] = pattern;
        return bool{
            system_.camera.ask<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_SET>(infrared, sequence)};
    }

    void take(const chip::CameraHost::Delivery& delivery) {
        const std::span<std::byte> memory = delivery.of(CISP_POOL_META);
        const HostBlock block(memory.data(), memory.size());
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
        constexpr std::uint32_t side = 64, unit = 16;
        std::uint32_t sum = 0;
        for (std::uint32_t i = 0; i < side * side; ++i)
            sum +=
                frame.at((frame.width - side) / 2 + i % side, (frame.height - side) / 2 + i / side);
        return sum / (side * side * unit);
    }

    bool show_flood() {
        constexpr unsigned shown = 6, on_their_way = 8;
        std::printf("A wall with a face, in the dark. Every other frame gets a flood:\n");
        if (!light({flood, dark}) || !stream_.wait_for_frames(on_their_way)) return false;
        Frame lit, unlit;
        for (unsigned i = 0; i < shown; ++i) {
            if (!stream_.wait_for_frames(1)) return false;
            const sCIspMetaDataSharedProjector& it = frame_.projector;
            std::printf("    %3u mA for %4u us: level %3u\n", it.currents[2], it.pulseWidth,
                        level(frame_));
            (it.currents[2] != 0 ? lit : unlit) = frame_;
        }
        return !lit.memory.empty() && !unlit.memory.empty() && level(lit) > 2 * level(unlit) &&
               save(unlit, lit);
    }

    /// The one's left half beside the other's right one.
    static bool save(const Frame& left, const Frame& right) {
        constexpr unsigned reduction = 2, divisor = 16; // white is at 4,080 of 16,383
        const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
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
        unsigned frames = 0, current = 0;
    };
    std::optional<Dots> watch(unsigned frames) {
        Dots seen;
        for (unsigned i = 0; i < frames; ++i) {
            if (!stream_.wait_for_frames(1)) return std::nullopt;
            const std::uint32_t current = frame_.projector.currents[0];
            if (current != 0) ++seen.frames, seen.current = current;
        }
        std::printf("    %4.1f C: dots of %4u mA in %2u of %u frames\n",
                    projector_.lasers.celsius(), seen.current, seen.frames, frames);
        return seen;
    }

    bool show_heat() {
        constexpr unsigned frames = 33, on_their_way = 8, strong = 1529, weak = 394;
        std::printf("\nNow each frame has dots, and the device lies in the sun:\n");
        if (!light({dots}) || !stream_.wait_for_frames(on_their_way)) return false;
        projector_.lasers.surroundings = 64;
        std::optional<Dots> seen = watch(frames);
        bool was_strong = false;
        for (; seen && seen->current == strong; seen = watch(frames))
            was_strong |= seen->frames == frames;
        seen = watch(frames);
        return was_strong && seen && seen->current == weak && seen->frames == frames / 11;
    }

    chip::CameraSystem& system_;
    chip::DotProjector projector_{system_.board.clock(), system_.board.bus(3),
                                  system_.board.bus(3)};
    chip::LightMeter meter_{projector_.lasers};
    chip::CameraStream stream_;
    Frame frame_;
};

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(
        argc, argv, [](chip::CameraSystem& system) { return Session(system).run(); });
}
