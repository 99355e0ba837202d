#pragma once
// The colour-correction matrix, and the colours of lamps in the CIE's terms.

#include "camera/drivers/Algorithm/3A/white_balance/colour/chroma_plane.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/matrix.h"

#include <optional>

namespace awb {

inline constexpr FixedMatrix identityCCM = {4096, 0, 0, 0, 4096, 0, 0, 0, 4096};
inline constexpr s32 largestCCMEntry = 16383;

/// From the balanced sensor to linear sRGB under this white. Each row sums to 1, so that grey stays
/// grey; there is no matrix if one of them sums to 0 before that.
std::optional<FixedMatrix> InterpCCMfromBases(Point white, float strength,
                                              const AWBMatrixCoefficients& coefficients);

/// The same matrix for another output space.
FixedMatrix RGBColorSpaceConversion(eAWBColorspace colorspace, const FixedMatrix& ccm);

/// A factor of 1 leaves the matrix as it is, 0 gives the identity.
FixedMatrix desaturated(const FixedMatrix& ccm, float factor);

/// Bradford's chromatic adaptation between two whites in XYZ.
Matrix GetAdaptationMatrix(Rgb source, Rgb destination);

/// From the sensor's raw colours to XYZ under a black body, for which these are gains and matrix.
FixedMatrix raw_to_xyz(u32 cct, Gains gains, const FixedMatrix& ccm);

/// What daylight of this temperature looks like on an sRGB display, of 65,535.
std::array<u16, 3> calculateRGBFromCCT(float cct);

} // namespace awb
