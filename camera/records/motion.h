#pragma once
// What the always-on processor tells the camera: how the device moves, and what is near it.

#include <cstddef>
#include <cstdint>
#include <span>

/// A rotation; products follow Hamilton's convention.
struct _sQuaternion {
    double w, x, y, z;
};

struct _sVector3d {
    float x, y, z;
};

enum eMotionDataKind : std::uint32_t { MOTION_DATA_RAW = 0, MOTION_DATA_PROCESSED = 2 };

/// One motion sample.
struct sMotionDataMeta {
    std::uint64_t ispTimeStamp;
    std::uint64_t zephTime; ///< µs by the always-on processor's clock
    eMotionDataKind kind;
    std::uint32_t reserved0;
    std::uint16_t sampleTag;
    std::uint8_t reserved1[14];
    _sQuaternion attitude;
    _sVector3d gravity;
    _sQuaternion predictedAttitude;
    _sVector3d acceleration;
    std::uint8_t accelerationFlag;
    float bias;
    _sVector3d rotation;
    std::uint8_t status;
    std::uint32_t packetErrors;
    std::uint8_t reserved2[8];

    /// A raw record keeps the sample as it came, in place of the fields from the tag to gravity.
    std::span<std::byte, 64> RawSample() {
        return std::span<std::byte, 64>(
            reinterpret_cast<std::byte*>(this) + offsetof(sMotionDataMeta, sampleTag), 64);
    }
};
static_assert(sizeof(sMotionDataMeta) == 168);
static_assert(offsetof(sMotionDataMeta, kind) == 16);
static_assert(offsetof(sMotionDataMeta, attitude) == 40);
static_assert(offsetof(sMotionDataMeta, gravity) == 72);
