// camera-attention CAMERA NEURAL: the face card before the infrared camera, and what the host reads
// of it. The camera's firmware has the detectors alone; the host paints their frames.

#include "camera/filters/DCN/demo/painting.h"
#include "camera/filters/DCN/demo/stage.h"
#include "camera/filters/DCN/detector_logs.h"
#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/host/network_pair.h"
#include "camera/records/host/sections_faces.h"
#include "chip/devices/camera/camera_board.h"

#include <cmath>
#include <cstdio>
#include <memory>

namespace {

using namespace neighbour;
using attention_demo::Stage;
using FD = sCIspMetaDataSharedFD;
using Attention = sCIspMetaDataSharedAttention;

// As a scene's status, it has read() accept whatever the firmware tells.
constexpr std::uint32_t any = ~0u;

/// So many frames of a card, in pixels of the small picture, and what the last should tell.
struct Scene {
    // Null when the scene before goes on under another expectation; then nothing is printed.
    const char* text;
    unsigned frames;
    float size; ///< 0: nobody is there
    bool eyes_open;
    float covered; ///< a share of the lens
    std::uint32_t status;
};
// Played in order, and only the last frame of each is judged. Hence the two entries for opening
// the eyes: the first frame must still tell CISP_FW_DETECTOR_NO_ATTENTION, the next one 0.
constexpr Scene scenes[] = {
    {"Somebody holds up the card.", 3, 80, true, 0, 0},
    {"It closes its eyes.", 1, 80, false, 0, CISP_FW_DETECTOR_NO_ATTENTION},
    {nullptr, 9, 80, false, 0, CISP_FW_DETECTOR_NO_ATTENTION},
    {"It opens them.", 1, 80, true, 0, CISP_FW_DETECTOR_NO_ATTENTION},
    {nullptr, 1, 80, true, 0, 0},
    {"It goes away,", 4, 50, true, 0, CISP_FW_DETECTOR_TOO_FAR},
    {"until nobody is there.", 2, 0, true, 0, CISP_FW_DETECTOR_NO_FACE},
    {"A finger covers a fifth of the lens,", 1, 0, true, 0.2f, any},
    {"and then most of it.", 3, 0, true, 0.9f, any},
};

// Plays the scenes to the camera's firmware, which sets the pace with its log. At each cue there,
// hear() fills or reads the shared Stage and then sets turn to hand it back. hold_card() paints a
// frame; read() checks what the firmware made of it and moves on to the next frame or scene.
class Show {
  public:
    Show(chip::Coprocessor& camera_core, chip::Coprocessor& neural_core)
        : wrapper_(camera_core), board_(camera_core, wrapper_),
          camera_(camera_core, {wrapper_.scratch(), wrapper_.doorbells()}, shared_window),
          neural_(neural_core),
          wiring_(camera_core, wrapper_.core(), neural_core, neural_.wrapper().core()) {
        board_.isp().set_detail(chip::Detail::exact);
        camera_.log().listen([this](LogKind, std::string_view line) { hear(line); });
        neural_.link().log().listen([this](LogKind, std::string_view line) { log += line; });
    }

    // The neural side is started and bound before the camera starts. isGood_ comes last, because
    // the frames are judged while serve_both() runs.
    bool run() {
        chip::PellumHost::Offer offer;
        offer.platform = 194;
        return neural_.start() && bind_neural(neural_, wiring_) && camera_.start(offer) &&
               serve_both(camera_, neural_.link(), [this] { return hasEnded_; }) && isGood_;
    }

    // Declared before the hosts, so that it outlives them: their listeners append to it.
    std::string log;

  private:
    /// From the firmware's list of tasks.
    static void show_memory(const std::string& line) {
        unsigned heap, stack;
        char name[32];
        if (std::sscanf(line.c_str(), attention_demo::heap_line, &heap) == 1)
            std::printf("camera:   both detectors have %u KB of the heap\n", heap);
        // Starred fields aren't counted, hence 2. The stack is in hexadecimal: 1f4 prints as 500
        // bytes. The name is looked at only after the scan has filled it.
        if (std::sscanf(line.c_str(), " [%*u] | %*x | %*u | %*x | %*x %*x %x | %31s", &stack,
                        name) == 2 &&
            std::string_view(name).ends_with("DDcn"))
            std::printf("camera:   %s has used %u bytes of its stack\n", name, stack);
    }

    // Finds the block by its tag at each call. There must be one, so call this only in answer to
    // one of the firmware's cues.
    Stage& stage() {
        const auto& blocks = camera_.memory().blocks();
        const auto block =
            std::ranges::find_if(blocks, [](const auto& it) { return it.tag == Stage::tag; });
        return *reinterpret_cast<Stage*>(
            camera_.coprocessor().memory(block->memory.address, sizeof(Stage)).data());
    }

    void hear(std::string_view line) {
        log += line;
        show_memory(std::string(line));
        const chip::HeldTime held(camera_.coprocessor());
        if (line.ends_with(attention_demo::ended)) hasEnded_ = true;
        if (line.ends_with(attention_demo::host_binds)) {
            stage().rings = camera_rings(wiring_);
            stage().turn = Stage::firmware;
        }
        if (line.ends_with(attention_demo::host_paints)) {
            if (scene_ != std::end(scenes)) hold_card(stage(), *scene_);
            // Set after the painting, so that the frame is complete when the firmware gets its
            // turn. Once read() has passed the last scene, nothing is painted and the curtain
            // falls.
            stage().turn = scene_ == std::end(scenes) ? Stage::curtain : Stage::firmware;
        }
        if (line.ends_with(attention_demo::host_reads)) {
            read(stage());
            stage().turn = Stage::firmware;
        }
    }

    std::span<std::byte> memory(std::uint32_t address, std::size_t size) {
        return camera_.coprocessor().memory(address, size);
    }

    void hold_card(Stage& stage, const Scene& it) {
        constexpr float x = 105, y = 112, far = 10'000, large = 75;
        if (frame_ == 0 && it.text != nullptr) std::printf("\n%s\n", it.text);
        stage.looksForObstruction = it.covered > 0;
        const chip::Surfaces surfaces =
            it.size > 0 ? chip::builtin::card_on_wall(x, y, it.size, it.eyes_open)
                        : chip::Surfaces{{chip::Area{-far, -far, far, far}}};
        const std::span small = memory(stage.small, infrared::small_size);
        infrared::paint_small(surfaces, 1, small.data());
        // Cut to whole rows before multiplying: 0.2 * 256 = 51.2 clears 51 rows. This must follow
        // the painting, which would fill them again.
        const auto covered = static_cast<std::size_t>(it.covered * 256) * infrared::small_stride;
        std::ranges::fill(small.first(covered), std::byte{});
        // Size 50 has the raw picture painted too; size 80 leaves it as it was.
        if (it.size > 0 && it.size < large)
            infrared::paint_raw(surfaces, memory(stage.raw, infrared::raw_size).data());
    }

    void read(const Stage& stage) {
        const HostBlock block(memory(stage.block, stage.blockSize).data(), stage.blockSize);
        const FD& fd = *block.section<FD>();
        const Attention& it = *block.section<Attention>();
        const bool hasFace = fd.numResults != 0,
                   isCovered = it.header & Attention::isCameraObstructed;
        std::printf("  frame %2u: ", block.header()->frameCount);
        if (hasFace)
            std::printf("a face of %3.0f pixels around (%3.0f, %3.0f), %3.0f mm away; ",
                        double{fd.fdInfo[0].width}, double{fd.fdInfo[0].x + fd.fdInfo[0].width / 2},
                        double{fd.fdInfo[0].y + fd.fdInfo[0].height / 2},
                        double{fd.fdInfo[0].distance});
        std::printf("%s%s\n", kvzEngagementStatusStrRepFirstMatch(it.engagementStatus),
                    isCovered ? ", the camera is covered" : "");
        // frame_ counts from 0, so a scene of 3 frames is judged at its third; those before are
        // only printed.
        if (++frame_ < scene_->frames) return;
        frame_ = 0;
        // The lens should be told as covered only above a quarter: 0.2 expects no, 0.9 yes. A
        // fault fails the run at its end, but the scenes go on.
        const bool isRight = hasFace == (scene_->size > 0) &&
                             isCovered == (scene_->covered > 0.25f) &&
                             (scene_->status == any || scene_->status == it.engagementStatus);
        if (!isRight) std::printf("FAULT:    that isn't what is there\n");
        isGood_ &= isRight;
        ++scene_;
    }

    // These are built in this order: board_ and camera_ need wrapper_, and wiring_ needs the cores
    // of both sides.
    chip::CameraWrapper wrapper_;
    chip::CameraBoard board_;
    chip::PellumHost camera_;
    chip::NeuralHost neural_;
    Wiring wiring_;
    const Scene* scene_ = std::begin(scenes);
    unsigned frame_ = 0; ///< of the scene
    bool hasEnded_ = false, isGood_ = true;
};

} // namespace

// Gives 2 when the images don't load and 1 when the run or a scene fails. Only a failure prints
// the whole log.
int main(int argc, char** argv) {
    const auto cores = std::make_unique<Cores<Show>>();
    if (!cores->load(argc, argv)) return 2;
    const bool good = cores->pair.run();
    if (!good) std::printf("%sThe firmwares haven't done that.\n", cores->pair.log.c_str());
    return good ? 0 : 1;
}
