#pragma once
// What the factory gives a depth camera: how its module is built, and references of the projector's
// dots on a wall. Both are data files that the host loads.

#include "camera/records/depth/calibration.h"
#include "chip/devices/scene/scene.h"

#include <cstddef>
#include <span>

namespace chip::calibration {

struct DepthModule {
    std::uint16_t width = 1104, height = 1312;             ///< of the infrared picture
    std::uint16_t color_width = 2016, color_height = 1512; ///< of the colour picture beside it
    /// Columns that a reference has to the left and to the right. Near things need the right ones.
    std::uint16_t pad_left = 32, pad_right = 80;
    double wall_metres = 0.5;
};

/// From the scene's infrared and front camera and its projector, as they are now.
sCIspCmdChTarsaCalibration measured_depth_module(const Scene& scene,
                                                 const DepthModule& module = {});

/// How the projector shines, by the numbers that frames and files have.
enum class DotMode : std::uint32_t { sparse = 1, dense, sparse_low_power, dense_low_power };
constexpr bool is_dense(DotMode mode) { return static_cast<unsigned>(mode) % 2 == 0; }

struct Recording {
    DotMode mode = DotMode::sparse;
    std::uint32_t index = 0; ///< of its mode's references, which are evenly warmer
    double celsius = Dots::room_celsius;
};
/// As the engine compares it, and then a trailer; sparse dots are recorded at the smaller scale at
/// which they are processed.
std::vector<std::byte> recorded_reference(const Scene& scene, const Recording& recording,
                                          const DepthModule& module = {});

/// The same file with its picture packed.
std::vector<std::byte> packed_reference(std::span<const std::byte> reference);

/// The file that a host loads under this number (depth_files.h), for the scene as it is now.
std::vector<std::byte> factory_file(const Scene& scene, std::uint32_t type);

/// Where the dots are that spell the code words of a projector that probes itself. Its first
/// emitter's group is for one kind of probing, the second one's for the other. All modes have
/// references for these temperatures.
std::vector<std::byte> spot_database(const Scene& scene, std::span<const double> celsius,
                                     const DepthModule& module = {});

} // namespace chip::calibration
