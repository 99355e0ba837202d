#pragma once
// From the height of a lens to the distance that is sharp, and back. Optical lengths are mm with 16
// fraction bits, heights µm with 8, distances cm with 8.

#include "camera/drivers/FOCUS/position/chip.h"
#include "camera/records/lens/focus_calibration.h"

#include <cstddef>
#include <cstdint>

namespace focus {

inline constexpr double q16 = 65536; ///< a millimetre

/// Where the image of an object is; 0 for an object that has none.
double image_of(double focal, double distance);
/// From the heights at which the first charts were sharp.
int offset_by_charts(const sApsCalData& data, double focal, std::size_t count);

class Optics {
  public:
    explicit Optics(const PositionChip& chip) : chip_(chip), module_(&chip.modules.back()) {}

    /// May write the focal length that it finds.
    void Calibrate(sApsCalData& data);
    /// For modules that were focused in another way.
    void Calibrate(const sApsCalData& data, int focalLength, float calibratedAt, int offset);
    /// Shifts the place of infinity, or sets it anew if the shift is more than a millimetre.
    void Recalibrate(int offset);

    int NominalFocalLength() const;
    /// A lens's focal length grows with its temperature.
    int FocalLength(float temperature) const;
    int ImageDistance(int height) const;
    int HeightOfImage(int imageDistance) const;
    int ObjectDistance(int imageDistance, float temperature) const;
    /// Takes the reciprocal of a distance, with 24 fraction bits.
    int HeightForObject(int reciprocal, float temperature) const;
    int Hyperfocal(int focalLength) const;
    float Blur() const { return module_->blur; }
    int Distortion(int height, int imageDistance) const;

    /// How far the lens's zero is from the plane of the sensor.
    int offset() const { return offset_; }
    int correction() const { return correction_; }

    float perDegree = 1.07f; ///< µm

  private:
    void Begin(const sApsCalData& data);

    const PositionChip& chip_;
    const Module* module_;
    int focalLength_ = 0, offset_ = 0, correction_ = 0;
    float calibratedAt_ = 0; ///< °C
    float distortionSlope_ = 0, distortionAtZero_ = 0;
    bool distortsByImage_ = false;
};

} // namespace focus
