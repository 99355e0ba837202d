#pragma once
// What the factory has measured of a depth module: its infrared camera, the projector, the colour
// camera, and how they stand to each other. Lengths are in millimetres. All poses are those of
// a camera in the infrared camera's axes.

#include <cstddef>
#include <cstdint>

/// A lens and its sensor. Entry i of the two tables is one ring of the picture: how far from the
/// principal point an ideal lens would show it, and how far this one does.
struct sDepthCameraModel {
    double pixelSize = 0;
    double efl = 0; ///< focal length
    double ppx = 0, ppy = 0;
    double idealRadius[256] = {};
    double observedRadius[256] = {};
};
static_assert(sizeof(sDepthCameraModel) == 4128);

struct sCIspCmdChTarsaCalibration {
    std::uint32_t version = 0;
    std::uint32_t unused0 = 0;
    std::uint8_t uuid[16] = {};
    sDepthCameraModel projector;
    std::byte unused1[136] = {};
    sDepthCameraModel color;
    std::byte unused2[128] = {};
    std::uint16_t colorSensorWidth = 0, colorSensorHeight = 0;
    std::uint32_t unused3 = 0;
    double colorR[9] = {}; ///< row after row
    double colorT[3] = {};
    double referenceCameraT[3] = {}; ///< where the projector stood when the reference was recorded
    double referenceDistance = 0;    ///< of the wall that the reference shows
    double referenceNormal[3] = {};
    /// Columns that the reference has beside the infrared picture.
    std::uint16_t projectorPadLeft = 0, projectorPadRight = 0;
    std::uint32_t unused4[3] = {};
    /// A lens position, the colour camera's focal length there, and its change with each step.
    double colorCameraEFLCoeffs[3] = {};
    sDepthCameraModel ir;
    std::byte unused5[128] = {};
    std::uint16_t irSensorWidth = 0, irSensorHeight = 0;
    std::uint32_t unused6 = 0;
    double projectorR[9] = {};
    double projectorT[3] = {};
    std::byte unused7[24] = {};
};
static_assert(sizeof(sCIspCmdChTarsaCalibration) == 13128);
static_assert(offsetof(sCIspCmdChTarsaCalibration, color) == 0x10C0);
static_assert(offsetof(sCIspCmdChTarsaCalibration, colorR) == 0x2168);
static_assert(offsetof(sCIspCmdChTarsaCalibration, projectorPadLeft) == 0x2200);
static_assert(offsetof(sCIspCmdChTarsaCalibration, ir) == 0x2228);
static_assert(offsetof(sCIspCmdChTarsaCalibration, projectorT) == 0x3318);
