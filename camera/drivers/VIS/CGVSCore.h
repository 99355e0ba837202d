#pragma once
// The arithmetic of attitudes, for the stabilisers and the motion service. Pure functions; every
// result is normalised.

#include "camera/records/motion.h"

_sQuaternion GVSMultiplyQuaternions(const _sQuaternion* p, const _sQuaternion* q);
/// The rotation that takes b to a.
_sQuaternion GVSMultiplyByInverseOfQuaternion(const _sQuaternion* a, const _sQuaternion* b);
/// The attitude `t` of the way from q0 to q1, not necessarily by the shorter way. Where the cosine
/// of half their angle is below `cosineLimit`, it turns by at most that cosine's angle; 0: no
/// limit.
_sQuaternion GVSInterpolateQuaternionsByAngle(const _sQuaternion* q0, const _sQuaternion* q1,
                                              float t, double cosineLimit);
