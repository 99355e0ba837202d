#pragma once
// Every sensor that a board can start, and a round with one of them as its host plays it: the boot
// sequence, the keys, who it is, a preview, a still, and the end.

#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::demo {

struct FittedSensor {
    const char* name;
    std::uint16_t camera;
    const chip::SensorChip* chip;
    std::uint32_t configuration;
    double rate; ///< frames a second
    std::vector<std::uint8_t> nvm = {};
    chip::BootFuses boot = {};
    std::uint32_t board = 194;
};
/// With modules that are calibrated for the scene's optics.
std::vector<FittedSensor> fitted_sensors(const chip::Scene& scene);
/// One by one they go into a board: each group is for one board, with one sensor for each camera.
std::vector<std::vector<FittedSensor>> power_ups(std::vector<FittedSensor> left);

class SensorRound {
  public:
    /// In place of all cameras, before the firmware starts.
    static void fit(chip::CameraSystem& system, std::span<const FittedSensor> sensors);

    SensorRound(chip::CameraSystem& system, const FittedSensor& it) : system_(system), it_(it) {}

    enum End { pictures, refused, silent };
    /// Raw frames need the host's own buffers. For a preview the firmware uses its own.
    End play(bool withRawFrames);

    // What the host has seen.
    sCIspCmdChInfoGet info = {};
    std::vector<std::uint8_t> key, shading; ///< no shading: the module has none, or it isn't valid
    chip::SensorFrame frame = {};
    bool isSecure = false;
    double level = 0;           ///< of the raw frames' green, above black, in 10 bits
    int preview = 0, still = 0; ///< luma in the middle

    /// What the scene says that the exposure gives.
    double expected_level() const;
    /// Whether another round with the same sensor has given the same.
    bool is_like(const SensorRound& other) const;

  private:
    End sequence_send();
    End keys_exchange();
    End identify();
    End measure(); ///< from raw frames
    End show();
    bool exposure_set();
    template <typename Answer>
    static End end_of(const Answer& answer) {
        return answer ? pictures : answer.status ? refused : silent;
    }

    chip::CameraSystem& system_;
    const FittedSensor& it_;
};

} // namespace camera::demo
