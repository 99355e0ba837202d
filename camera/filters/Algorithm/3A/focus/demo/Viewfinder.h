#pragma once
// A host that streams one camera's preview and watches its focus, in a test's process or under the
// monitor.

#include "camera/records/focus/states.h"
#include "camera/records/host/sections_3a.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::demo {

class Viewfinder {
  public:
    static constexpr std::uint16_t wide = 0, tele = 1;
    using Picture = chip::PreviewStream::Picture;
    using Section = sCIspMetaDataSharedAF;

    Viewfinder(chip::CameraSystem& system, std::uint16_t channel);

    std::uint32_t configuration; ///< of the sensor
    bool start();
    bool stop() { return stream_.stop(); }
    template <eCIspCmdID id>
    bool tell(chip::CameraHost::Record<id> record = {}) {
        return bool{system_.camera.ask<id>(channel_, record)};
    }
    /// The firmware keeps the picture sharp from now on. Comes back when it has focused once.
    bool focus_continuously(eAFContinuousMode mode, bool new_statistics);

    /// A textured card that fills most of the view, before a far wall.
    void show_card(float metres);
    /// By the thin-lens equation: the position at which a subject is sharp.
    double position_for(float metres) const;

    bool pass(unsigned frames) { return stream_.wait_for_pictures(frames); }
    /// Until a search has started and ended. False: that takes more frames.
    bool await_search(unsigned frames = 90);
    bool busy() const { return section.focusStatus != AF_STATUS_IDLE; }

    Section section = {}; ///< of the newest frame
    unsigned frames = 0, searches = 0;
    std::vector<int> path; ///< where the lens has been, since the last await_search() began
    std::function<void(const Picture&)> on_picture;

  private:
    void take(const Picture& picture);

    chip::CameraSystem& system_;
    const std::uint16_t channel_;
    chip::PreviewStream stream_;
};

} // namespace camera::demo
