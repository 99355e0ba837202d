/*
 * Turns the floating-point numbers of a motion record into 32-bit fixed point and back, and judges
 * whether a record's numbers are plausible. Both directions share the same two scales, one for
 * quaternions and one for the rest, so a scale has to change for both at once. The check is
 * separate: neither conversion calls it.
 */
#include "camera/drivers/LensCtrlDrv/motion_sample.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// With 30 fractional bits an int32 reaches just short of 2, enough for the parts of a unit
// quaternion: 0.5 becomes 536870912. With 16 bits it reaches just short of 32768: 1.5 becomes
// 98304.
constexpr double turn = 1 << 30, unit = 1 << 16;

// Saturates where a plain cast would overflow: 40000 with 16 fractional bits is 2621440000 and
// becomes 2147483647.
std::int32_t fixed(double value, double one) { return arch::saturate<std::int32_t>(value * one); }

// The array begins with w, and quaternion() reads it back in that order.
void store(std::int32_t (&to)[4], const _sQuaternion& q) {
    const double parts[] = {q.w, q.x, q.y, q.z};
    std::ranges::transform(parts, to, [](double part) { return fixed(part, turn); });
}
void store(std::int32_t (&to)[3], const _sVector3d& v) {
    const float parts[] = {v.x, v.y, v.z};
    std::ranges::transform(parts, to, [](float part) { return fixed(part, unit); });
}

_sQuaternion quaternion(const std::int32_t (&it)[4]) {
    return {it[0] / turn, it[1] / turn, it[2] / turn, it[3] / turn};
}
// The division is done in double; rounding to float comes last and costs the low bits of large
// values.
_sVector3d vector(const std::int32_t (&it)[3]) {
    const auto value = [](std::int32_t fixed) { return static_cast<float>(fixed / unit); };
    return {value(it[0]), value(it[1]), value(it[2])};
}

} // namespace

// Looks at the numbers of processed records alone; a record of another kind passes.
bool lens::is_sound(const sMotionDataMeta& it) {
    constexpr double longest = 1.5; // g, with the sensor's errors
    if (it.kind != MOTION_DATA_PROCESSED) return true;
    const auto& [aw, ax, ay, az] = it.attitude;
    const auto& [pw, px, py, pz] = it.predictedAttitude;
    const double others[] = {aw,
                             ax,
                             ay,
                             az,
                             pw,
                             px,
                             py,
                             pz,
                             it.bias,
                             it.acceleration.x,
                             it.acceleration.y,
                             it.acceleration.z,
                             it.rotation.x,
                             it.rotation.y,
                             it.rotation.z};
    // Gravity needs no test of its own for finite numbers: an infinite length is over the limit,
    // and a NaN compares as false.
    return std::hypot(it.gravity.x, it.gravity.y, it.gravity.z) <= longest &&
           std::ranges::all_of(others, [](double number) { return std::isfinite(number); });
}

// The sample starts as zeros, so for a kind that is neither raw nor processed the host gets the
// times and the kind and nothing else.
sMotionSample lens::host_sample(const sMotionDataMeta& record) {
    sMotionSample sample = {};
    sample.ispTimeStamp = sWordPair::of(record.ispTimeStamp);
    sample.zephTime = sWordPair::of(record.zephTime);
    sample.kind = record.kind;
    if (record.kind == MOTION_DATA_RAW) {
        // Copies bytes from sampleTag onwards across the fields behind it, so the order of the
        // record's fields matters here.
        std::memcpy(sample.raw, &record.sampleTag, sizeof(sample.raw));
    } else if (record.kind == MOTION_DATA_PROCESSED) {
        sMotionSample::Moved& it = sample.moved;
        it.tag = it.state = record.sampleTag;
        store(it.attitude, record.attitude);
        store(it.gravity, record.gravity);
        store(it.predictedAttitude, record.predictedAttitude);
        store(it.acceleration, record.acceleration);
        // Keeps the lowest bit: 3 becomes 1, and 2 becomes 0.
        it.accelerationFlag = record.accelerationFlag & 1;
        it.bias = fixed(record.bias, unit);
        store(it.rotation, record.rotation);
    }
    return sample;
}

// Doesn't look at the sample's kind: it reads `moved` and calls the result processed, so the
// caller has to pass a processed sample.
sMotionDataMeta lens::motion_record(const sMotionSample& sample) {
    const sMotionSample::Moved& it = sample.moved;
    sMotionDataMeta record = {};
    record.ispTimeStamp = sample.ispTimeStamp.value();
    record.zephTime = sample.zephTime.value();
    record.kind = MOTION_DATA_PROCESSED;
    record.sampleTag = it.tag;
    record.attitude = quaternion(it.attitude);
    record.gravity = vector(it.gravity);
    record.predictedAttitude = quaternion(it.predictedAttitude);
    record.acceleration = vector(it.acceleration);
    record.accelerationFlag = static_cast<std::uint8_t>(it.accelerationFlag);
    record.bias = static_cast<float>(it.bias / unit);
    record.rotation = vector(it.rotation);
    return record;
}
