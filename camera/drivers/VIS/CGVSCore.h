#pragma once
// The arithmetic of attitudes, for the stabilisers and the motion service, and the fit of a warp
// into its input. Pure functions; every quaternion that comes back is normalised.
//
// Rotation matrices have their rows one after another.

#include "camera/records/host/sections_stabiliser.h"

#include <optional>

_sQuaternion GVSMultiplyQuaternions(const _sQuaternion* p, const _sQuaternion* q);
/// The rotation that takes b to a.
_sQuaternion GVSMultiplyByInverseOfQuaternion(const _sQuaternion* a, const _sQuaternion* b);
/// The attitude `t` of the way from q0 to q1, not necessarily by the shorter way. Where the cosine
/// of half their angle is below `cosineLimit`, it turns by at most that cosine's angle; 0: no
/// limit.
_sQuaternion GVSInterpolateQuaternionsByAngle(const _sQuaternion* q0, const _sQuaternion* q1,
                                              float t, double cosineLimit);

/// Takes vectors of the world into the rotated frame.
void GVSRotationMatrixFromQuaternion(double out[9], const _sQuaternion& q);
/// Twice the products of a rotation's components, in single precision.
struct sDoubledProducts {
    explicit sDoubledProducts(const _sQuaternion& q);
    double xx, yy, zz, xy, xz, yz, wx, wy, wz;
};
/// The same angle about the axis that `matrix` makes of q's.
_sQuaternion GVSAlignQuaternion(const _sQuaternion* q, const double matrix[9]);

struct sEulerAngles {
    double attitude, bank, heading; ///< radians
};
sEulerAngles QuaternionToEulerAngle(const _sQuaternion& q);
/// About x by `a`, then about y by `b`, then about z by `c` degrees.
void RotationMatrixFromAngles(double out[9], float a, float b, float c);

/// Mixes the warp with the plain zoom about the centre until the output's corners, which lie
/// `margin` inside, show points of `valid`. False, and the warp as it was: the zoom doesn't either.
/// `blend` gets what is left of the warp.
bool GVSFindBestPerspectiveTransform(sHomography& warp, int width, int height, int marginX,
                                     int marginY, const _sGvsRect& valid, bool dropPerspective,
                                     float zoom, float* blend);
/// `blend` of the warp, and the rest of the zoom `scale` with these offsets.
void GVSBlendWithZoom(sHomography& warp, float blend, float scale, float cx, float cy);

/// The share that a steady pan has in pixels: the mean of the ten turns, or nothing if they haven't
/// all gone one way by `threshold`. The larger one of both axes.
std::optional<float> GVSPanLevel(const _sPanningRingBuffer& ring, float threshold);
/// Whether all of the last ten turns have gone one way, by `threshold` pixels on average.
bool GVSDetectPanningSimple(_sPanningRingBuffer* ring, const _sQuaternion* previous,
                            const _sQuaternion* current, float focalPixels, float threshold);
