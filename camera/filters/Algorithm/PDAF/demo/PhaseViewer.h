#pragma once
// A host that evaluates what the ISP has collected of the wide camera's focus pixels, in a test's
// process or under the monitor.

#include "camera/filters/Algorithm/PDAF/pixelengine/Update.h"
#include "camera/records/host/sections_for_depth.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"

#include <memory>

namespace camera::demo {

class PhaseViewer {
  public:
    static constexpr std::uint16_t wide = 0;
    /// Tiles of 160 pixels, in the middle of the region that is collected.
    static constexpr int columns = 8, rows = 6;

    explicit PhaseViewer(chip::CameraSystem& system);

    /// Whole frames: binned ones have no focus pixels.
    bool start();
    bool stop() { return stream_.stop(); }
    bool move_lens(std::uint8_t position);
    /// A textured card before a far wall.
    void show_card(float metres);
    /// By the thin-lens equation: where it is sharp.
    double position_for(float metres) const;

    /// Measures one more frame. False: none has come, or it has no phase data.
    bool measure();
    /// By how many positions the lens is off there, if that can be told.
    std::optional<float> defocus(int column, int row) const;
    /// The median of the tiles that can tell.
    std::optional<float> median() const;

  private:
    bool evaluate(const sCIspMetaDataSharedFocusPixelDump& collected);

    chip::CameraSystem& system_;
    chip::PreviewStream stream_;
    std::uint8_t position_ = 0;
    std::unique_ptr<PDAF::Update> update_ = std::make_unique<PDAF::Update>();
};

} // namespace camera::demo
