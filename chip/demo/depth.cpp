// chip-depth HUB CAMERA NEURAL ENCODER GPU DMA: somebody calls the device in the dark, and looks at
// it. The projector lights the infrared camera's frames with dots and with its flood by turns: the
// dots tell how far away the face is, and in the other frames the accelerator's networks see
// whether its eyes are open. Then all but the hub sleep, and it happens again.
//
// Leaves chip-depth.png: a map of depth, and where the host is told that the face is. It is as
// large as a frame of the strip in chip.png.

#include "camera/filters/PDE/demo/depth_host.h"
#include "camera/records/faces/flow.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections_faces.h"
#include "chip/demo/chores.h"
#include "chip/demo/listener.h"
#include "chip/demo/previews.h"
#include "chip/demo/run.h"

#include <cmath>
#include <cstdio>
#include <memory>

namespace chip::demo {
namespace {

using FD = sCIspMetaDataSharedFD;
using Attention = sCIspMetaDataSharedAttention;

class Story {
  public:
    explicit Story(WholeChip& chip) : chip_(chip) { scene_.light.lux = 0; }
    ~Story() { camera_.listen(depth_.channel, nullptr); }

    bool tell() {
        std::printf("\nThe host sleeps and the hub listens\n");
        return listener_.prepare() && listener_.sleep_until_called(70) && look_from(500) &&
               save() && sleep() && look_from(450);
    }

  private:
    bool sleep() {
        std::printf("\nAll but the hub lose their power, until the phrase is spoken again\n");
        return chip_.sleep([this] { return listener_.sleep_until_called(10); });
    }

    /// A printed card, since the networks know no real face.
    bool look_from(unsigned millimetres) {
        std::printf("\nA face is %u mm away, in the dark\n", millimetres);
        constexpr float wall = 0.6f; // near enough for the flood
        const float metres = static_cast<float>(millimetres) / 1000;
        scene_.surfaces = subjects::grey_card(wall) +
                          subjects::face_card(-0.02f, -0.11f, 0.275f / metres, metres);
        return chip_.bind() && check(start(), "the infrared camera doesn't stream") &&
               measure(millimetres) && check(depth_.stop() && camera_.stop(), "it doesn't stop") &&
               chores_.finish() && chip_.unbind();
    }

    bool start() {
        constexpr std::uint8_t for_attention = 2;
        // In coarse frames there are no dots.
        chip_.camera.board.front_end().set_detail(Detail::exact);
        return camera_.start(1 << depth_.channel) &&
               depth_.load_references({calibration::sparse_references}) &&
               depth_.configure(
                   {sCIspMetaDataSharedDepth::section, FD::section, Attention::section},
                   DepthCamera::Maps{map_width, map_height, map_stride}) &&
               camera_.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(depth_.channel,
                                                              {.value = for_attention}) &&
               depth_.calibrate_flood() &&
               depth_.start([this](const auto& delivery) { take(delivery); }) &&
               camera_.ask<CISP_CMD_CH_KVZ_START>(depth_.channel, {.mode = KVZ_FLOW_ATTENTION}) &&
               depth_.light({DepthCamera::sparse, DepthCamera::flood});
    }

    void take(const CameraHost::Delivery& delivery) {
        const HeldTime held(chip_.cores.camera);
        ++frames_;
        if (has_seen()) return;
        const std::span<const std::byte> map = delivery.of(depth_.map_pool);
        if (delivery.pin && !map.empty()) map_.assign(map.begin(), map.end());
        const std::span<std::byte> memory = delivery.of(CISP_POOL_META);
        const HostBlock block(memory.data(), memory.size());
        const auto* const fd = block.section<FD>();
        const auto* const attention = block.section<Attention>();
        if (fd == nullptr || attention == nullptr || !(attention->header & Attention::valid))
            return;
        face_ = fd->fdInfo[0];
        is_looking_ = attention->header & Attention::isUserEngaged &&
                      !(attention->faceFlags & Attention::hasEyesClosed);
    }

    bool has_seen() const { return !map_.empty() && is_looking_; }

    bool measure(unsigned millimetres) {
        constexpr unsigned patience = 20; // frames
        map_.clear();
        is_looking_ = false;
        for (const unsigned last = frames_ + patience; !has_seen();)
            if (!check(frames_ < last &&
                           chip_.wait([this, before = frames_] { return frames_ != before; }),
                       "the camera sees nobody who looks at it") ||
                !chores_.tend())
                return false;
        chip_.camera.board.front_end().set_detail(Detail::coarse);

        const unsigned measured = distance_of_face();
        std::printf("camera:   its eyes are open, and by the dots it is %u mm away\n", measured);
        return check(std::abs(static_cast<int>(measured - millimetres)) <= 10,
                     "that is the wrong distance");
    }

    /// Where the networks have found it, in the map's pixels.
    Area face() const {
        constexpr float scale = float{map_width} / infrared_width;
        return {scale * face_.x, scale * face_.y, scale * (face_.x + face_.width),
                scale * (face_.y + face_.height)};
    }

    /// The middle of all readings. The eyes and the mouth are too dark for the dots, and read 0.
    unsigned distance_of_face() const {
        const Area it = face();
        std::vector<unsigned> readings;
        for (auto y = static_cast<unsigned>(it.top); y < static_cast<unsigned>(it.bottom); ++y)
            for (auto x = static_cast<unsigned>(it.left); x < static_cast<unsigned>(it.right); ++x)
                readings.push_back(map().at(x, y));
        const auto middle = readings.begin() + static_cast<std::ptrdiff_t>(readings.size() / 2);
        std::ranges::nth_element(readings, middle);
        return *middle;
    }

    DepthMap map() const { return {map_}; }

    /// As wide as the map, without its upper and lower edge. What is near is light.
    bool save() const {
        constexpr float scale = float{map_width} / Previews::width;
        constexpr float top = (map_height - scale * Previews::height) / 2;
        constexpr int white = 400, black = 700; // millimetres
        const Area frame = face();
        const auto pixel = [&](std::uint32_t column, std::uint32_t row) {
            const float x = scale * (static_cast<float>(column) + 0.5f),
                        y = top + scale * (static_cast<float>(row) + 0.5f);
            const float outside =
                std::max({frame.left - x, x - frame.right, frame.top - y, y - frame.bottom});
            if (std::abs(outside) < scale) return Rgb8{0, 255, 0};
            const auto distance =
                static_cast<int>(map().at(static_cast<unsigned>(x), static_cast<unsigned>(y)));
            const auto grey = static_cast<std::uint8_t>(
                distance == 0 ? 0 : std::clamp(255 * (black - distance) / (black - white), 0, 255));
            return Rgb8{grey, grey, grey};
        };
        const HeldTime held(chip_.cores.hub);
        std::printf("host:     saves build/chip-depth.png\n");
        return write_file("chip-depth.png", png_of(Previews::width, Previews::height, pixel));
    }

    WholeChip& chip_;
    CameraHost& camera_ = chip_.camera.camera;
    DepthCamera& depth_ = *chip_.depth_camera;
    Scene& scene_ = chip_.camera.board.scene();
    Listener listener_{chip_.hub};
    Chores chores_{chip_};

    unsigned frames_ = 0;
    std::vector<std::byte> map_;
    FD::Face face_ = {}; ///< in pixels of the infrared frame
    bool is_looking_ = false;
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(
        argc, argv,
        [](WholeChip& chip, std::span<char* const>) {
            return std::make_unique<Story>(chip)->tell();
        },
        6, [](WholeChip& chip) { chip.depth_camera.emplace(chip.camera); });
}
