#pragma once
// How the two cameras of a pair stand to each other, and what of the one's picture is in the
// other's. Lens 0, "src", is the reference.

#include "camera/records/geometry.h"
#include "camera/records/lens/optics_calibration.h"

#include <array>
#include <optional>

/// Translation, then rotation in degrees, both of dst relative to src.
using PairPose = std::array<double, 6>;
/// A module may have been measured in two pairs. Nothing: in that one it hasn't.
std::optional<PairPose> pair_pose_of(const sExtBaseCalData& calibration, unsigned pair);
bool calibrated_along_axis(const sExtBaseCalData& calibration);
/// By rows; the last column is the translation.
void extrinsic_matrix_make(const PairPose& pose, double (&matrix)[3][4]);

struct PixelPoint {
    float x, y;
};
struct CameraView {
    int focalLength; ///< pixels
    PixelPoint centre;
};
/// Where dst sees what src has at `at`, for a plane so far away that faces src.
PixelPoint seen_by_dst(const CameraView& src, const CameraView& dst, const double (&matrix)[3][4],
                       float distance, PixelPoint at);

/// The sensor's part with the shape of `output`.
sRectSize cut_to_shape(sRectSize sensor, sRectSize output);
/// To the closest integer, halves away from zero.
int nearest(float value);
