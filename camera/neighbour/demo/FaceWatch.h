#pragma once
// The products themselves, and a host who holds a printed card before the wide camera. He compares
// what he is told of faces with the pictures that he gets. For machines under the monitor.

#include "camera/filters/AICam/AcV1FrameInput.h"
#include "camera/filters/AICam/wire.h"
#include "camera/neighbour/host/Products.h"
#include "camera/records/host/sections_3a.h"
#include "chip/host/camera/preview_stream.h"

#include <map>

namespace neighbour {

class FaceWatch final : public Products {
  public:
    static constexpr std::uint16_t wide = 0;
    static constexpr std::uint32_t width = 1056, height = 756;
    /// A preview's pixels in one of the detector's.
    static constexpr float scale = float{width} / kAICamV1DetInputWidth;

    FaceWatch(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core);

    /// Streams. Each list comes in a buffer of this size.
    bool start(std::size_t list_size = sizeof(sCIspKestoResults));

    // --- what there is to see ---
    struct Card {
        float x = 0, y = 0, size = 0.2f; ///< of the scene
        enum { whole, no_eyes, away } is = whole;
    };
    void hold(const Card& card);
    Card card; ///< that he holds
    /// Called at the end of each of the sensor's frames.
    std::function<void()> on_frame_end;

    // --- what the host knows of a frame ---
    struct Box {
        float left = 0, top = 0, right = 0, bottom = 0; ///< of the preview

        /// All sides are within so many pixels.
        bool is_near(const Box& other, float most) const;
    };
    struct Frame {
        Box card = {}; ///< where the picture has it
        bool is_shown = false, has_eyes = false;
        bool is_told = false;
        bool was_searched = false; ///< the detector has run; else the face was only followed
        std::uint32_t faces = 0;
        Box face = {};
        std::uint32_t id = 0;
    };
    std::map<std::uint32_t, Frame> frames; ///< by number
    /// Before the wall.
    static Box find_card(const chip::PreviewStream::Picture& picture);
    /// The last list's frame.
    std::uint32_t last_told = 0;
    const Frame& last() { return frames[last_told]; }
    std::vector<std::byte> list; ///< whole
    /// Until so many more lists have come.
    bool pass(unsigned lists);

    sCIspMetaDataSharedAE exposure = {}; ///< of the last picture
    sCIspMetaDataSharedAF focus = {};    ///< likewise
    unsigned lists = 0, missing = 0;     ///< and frames of the preview that never came
    const char* save_next_as = nullptr;  ///< with the rectangle that the host was told last
    bool is_saved = false;
    chip::PreviewStream stream{camera.camera, wide};

  private:
    void hear(const chip::CameraHost::Delivery& delivery);
    void see(const chip::PreviewStream::Picture& picture);
    void save(const chip::PreviewStream::Picture& picture, const char* path);

    std::uint32_t last_picture_ = 0;
};

} // namespace neighbour
