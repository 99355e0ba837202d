#pragma once
// The three coordinate models in which factories have measured one camera against another.

#include "pellum/objects/CObject.h"

namespace nvm {

struct Coordinate3D {
    double x, y, z;
};

/// Rz Ry Rx, of angles in radians.
void Euler2Rot(const Coordinate3D& angles, double (&matrix)[3][3]);

/// Converts to model 3 and returns that number; the rotation is in degrees. An unknown model is
/// logged in the name of `owner`, and left as it is.
std::uint8_t CoordinateConvertByModel(const CObject& owner, std::uint8_t model,
                                      Coordinate3D& translation, Coordinate3D& rotation);

} // namespace nvm
