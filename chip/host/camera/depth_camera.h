#pragma once
// The infrared camera of board 194 with its projector:
//
//     DepthCamera depth(system); // before the firmware looks for its cameras
//     system.boot() && system.camera.start(1 << DepthCamera::channel) &&
//     depth.load_references({calibration::sparse_references}) && depth.configure({}, maps) &&
//     depth.start(listener) && depth.light({DepthCamera::sparse}) && ... && depth.stop();

#include "chip/devices/calibration/depth_files.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/host/camera/camera_system.h"

namespace chip {

class DepthCamera {
  public:
    static constexpr std::uint16_t channel = 3;
    static constexpr std::uint32_t whole_sensor = 0; ///< its configuration

    /// As hosts and frames number what the projector does.
    enum Pattern : std::uint16_t {
        dark = 0,
        sparse = 1,
        dense = 2,
        flood = CISP_STROBE_PATTERN_FLOOD
    };

    /// Fits both, and puts the projector's light into the scene.
    explicit DepthCamera(CameraSystem& system);
    DepthCamera(const DepthCamera&) = delete;

    // --- what the host has from the factory, for a channel that has been set up ---
    /// The module's calibration, and all references of these modes.
    bool load_references(std::initializer_list<std::uint32_t> modes);
    /// The projector's flood stays dark without.
    bool calibrate_flood();

    // --- the stream ---
    struct Maps {
        std::uint16_t width, height, stride; ///< the last one in bytes
    };
    static constexpr std::uint32_t map_pool = 17; ///< where deliveries have them
    /// Frames come with these sections in their metadata, and with maps of depth if wanted.
    /// Detectors are switched on afterwards, for this switches them off.
    bool configure(std::initializer_list<std::size_t> sections, std::optional<Maps> maps = {});
    bool start(CameraHost::Listener listener);
    bool stop() { return system_.camera.stop_channel(channel); }
    /// One pattern a frame, over and over.
    bool light(std::initializer_list<Pattern> patterns);

    ImageSensor& sensor;
    DotProjector projector;

  private:
    bool load(std::uint32_t type);

    CameraSystem& system_;
    std::map<std::uint32_t, SharedMemory> files_; ///< the firmware reads them where they are
    std::optional<Maps> maps_;
};

} // namespace chip
