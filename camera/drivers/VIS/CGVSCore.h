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

/// By how many pixels the picture has moved with each of the last turns. Its owner zeroes it, and
/// advances the index after each call.
struct _sPanningRingBuffer {
    static constexpr std::int32_t length = 10;

    struct {
        float shiftX, shiftY;
    } entries[length];
    std::int32_t index, count;
};
/// Whether all of the last ten turns have gone one way, by `threshold` pixels on average.
bool GVSDetectPanningSimple(_sPanningRingBuffer* ring, const _sQuaternion* previous,
                            const _sQuaternion* current, float focalPixels, float threshold);
