#pragma once
// A lens's distortion as its module has been measured, and the table that undoes it. Without the
// framework, so that anybody can judge it.

#include "camera/records/lens/optics_calibration.h"

#include <array>
#include <optional>
#include <span>

inline constexpr std::size_t gdc_entries = 256;

struct LensModel {
    double focalLength, radius;                  ///< mm; there is nothing beyond the radius
    float opticalCentre[2], distortionCentre[2]; ///< mm from the sensor's
    std::array<float, 8> base, slope;            ///< by the radius's even powers, from 0 on
    double pixelMicrons;                         ///< 0: the module doesn't say

    bool has_one_centre() const {
        return opticalCentre[0] == distortionCentre[0] && opticalCentre[1] == distortionCentre[1];
    }
    /// Where the image of an object at one metre lies, in µm with 8 fraction bits.
    std::int32_t image_distance() const;
    /// By what per cent what belongs at this radius lies nearer to the centre.
    float distortion(float millimetres, std::int32_t imageDistance) const;
};

/// Nothing for a version that isn't known.
std::optional<LensModel> lens_model_of(const sDistortionCalData& calibration);

/// The pixels of an image of this size.
struct GdcScale {
    float pixSizeMM;
    float scale;     ///< pixels of the sensor for one of the image
    float maxRadius; ///< of the sensor, in its pixels
    /// From one entry's radius to the next.
    float step;
};
/// How much further out an image pixel is to look for its content, in 1/256 pixel.
void gdc_table(const LensModel& lens, const GdcScale& image, std::int32_t imageDistance,
               std::span<std::int16_t, gdc_entries> table);
/// For an image with this half diagonal; 0: it is too large.
float gdc_step(float halfDiagonal);
