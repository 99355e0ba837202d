// camera-gaze CAMERA NEURAL: the two firmwares watch a printed card by the infrared camera, and
// tell the host whether it looks at the device. The exposure control lights a few frames at a time,
// and faces are looked for in those.

#include "camera/filters/DCN/detector_logs.h"
#include "camera/neighbour/host/Products.h"
#include "camera/neighbour/host/cores.h"
#include "camera/records/faces/flow.h"
#include "camera/records/host/sections_faces.h"
#include "chip/host/camera/depth_camera.h"

#include <cstdio>
#include <memory>

namespace {

using namespace neighbour;
using FD = sCIspMetaDataSharedFD;
using Attention = sCIspMetaDataSharedAttention;

/// A card's size is in pixels of the detector's picture; 0: nobody is there.
struct Scene {
    const char* text;
    float size;
    bool eyes_open;
    std::uint32_t status; ///< what the last lit frame should tell
};
constexpr Scene scenes[] = {
    {"Somebody holds up the card.", 80, true, 0},
    {"It closes its eyes.", 80, false, CISP_FW_DETECTOR_NO_ATTENTION},
    {"Nobody is there.", 0, false, CISP_FW_DETECTOR_NO_FACE},
};

// Boots and binds the two firmwares, then shows them one scene after the other. take is called
// with each delivery while watch waits, and leaves its findings in frames_, judged_ and status_.
// watch changes the scene and waits on those counters.
class Gaze {
  public:
    Gaze(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core)
        : products_(camera_core, neural_core) {
        // Without any light in the room, what the camera sees is lit by its own flood.
        system_.board.scene().light.lux = 0;
        system_.board.front_end().set_detail(chip::Detail::exact);
    }

    bool show() {
        // The stream stops before the accelerator is unbound. The first step that fails, or the
        // first scene told wrongly, leaves out the rest.
        return products_.boot(1 << depth_.channel) && products_.bind() && stream() &&
               std::ranges::all_of(scenes, [this](const Scene& it) { return watch(it); }) &&
               depth_.stop() && products_.unbind();
    }
    const std::string& log() const { return products_.log; }

  private:
    bool stream() {
        constexpr std::uint8_t for_attention = 2;
        chip::CameraHost& camera = system_.camera;
        // The two sections named here are those that take looks for; without both, no frame would
        // be judged. The flood is calibrated before the stream starts, and the attention flow
        // starts on the running stream.
        return depth_.configure({FD::section, Attention::section}) &&
               camera.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(depth_.channel,
                                                             {.value = for_attention}) &&
               depth_.calibrate_flood() &&
               depth_.start([this](const auto& delivery) { take(delivery); }) &&
               camera.ask<CISP_CMD_CH_KVZ_START>(depth_.channel, {.mode = KVZ_FLOW_ATTENTION});
    }

    bool watch(const Scene& it) {
        constexpr unsigned judged = 3;    // the first may still show the scene before
        constexpr unsigned patience = 60; // frames
        // In the units of the scene. A pixel is about 0.0069, so a card of 80 pixels is about 0.56
        // wide, and its place is 3 and 16 pixels from the middle.
        constexpr float pixel = 1.5f / 216, x = -3 * pixel, y = -16 * pixel;
        const chip::Surfaces wall = chip::subjects::grey_card(0.6f); // near enough for the flood
        system_.board.scene().surfaces = wall;
        if (it.size > 0)
            system_.board.scene().surfaces =
                wall + chip::subjects::face_card(x, y, it.size * pixel, 0.5f, it.eyes_open);
        std::printf("\n%s\n", it.text);
        // The counters run on over all scenes, so the goals are set from where they stand: with 3
        // frames judged, the next scene waits for 6.
        const unsigned goal = judged_ + judged, end = frames_ + patience;
        while (judged_ < goal)
            if (frames_ >= end ||
                !system_.host.wait([this, before = frames_] { return frames_ != before; }))
                return false;
        // Only the last status counts; those before it may belong to the old scene.
        return status_ == it.status || (std::printf("FAULT:    that isn't what is there\n"), false);
    }

    void take(const chip::CameraHost::Delivery& delivery) {
        const std::span<std::byte> memory = delivery.of(CISP_POOL_META);
        const HostBlock block(memory.data(), memory.size());
        if (!block) return;
        // Counted before the sections are looked at, so that watch's patience also runs through
        // frames without a valid status.
        ++frames_;
        const auto* const fd = block.section<FD>();
        const auto* const it = block.section<Attention>();
        if (fd == nullptr || it == nullptr || !(it->header & Attention::valid)) return;
        ++judged_;
        // Taken whether or not there is a face, since the scene without anybody is judged by its
        // status too.
        status_ = it->engagementStatus;
        std::printf("  frame %3u: ", block.header()->frameCount);
        if (fd->numResults != 0) {
            // Only the first face is printed. Its x and y are a corner, so half the size is added:
            // x 60 and width 80 give 100.
            const FD::Face face = fd->fdInfo[0];
            std::printf("a face of %3.0f pixels around (%3.0f, %3.0f), %3.0f mm away; ",
                        double{face.width}, double{face.x + face.width / 2},
                        double{face.y + face.height / 2}, double{face.distance});
        }
        std::printf("%s\n", kvzEngagementStatusStrRepFirstMatch(status_));
    }

    // The order matters: system_ refers into products_, and depth_ is built on system_. They are
    // destroyed the other way round.
    Products products_;
    chip::CameraSystem& system_ = products_.camera;
    chip::DepthCamera depth_{system_};
    unsigned frames_ = 0, judged_ = 0;
    std::uint32_t status_ = 0;
};

} // namespace

int main(int argc, char** argv) {
    const auto cores = std::make_unique<Cores<Gaze>>();
    if (!cores->load(argc, argv)) return 2;
    const bool good = cores->pair.show();
    if (!good) std::printf("%sThe firmwares haven't done that.\n", cores->pair.log().c_str());
    return good ? 0 : 1;
}
