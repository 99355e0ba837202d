#pragma once
// What the distortion driver knows of a lens. Positions and lengths are pixels of the sensor unless
// it is said otherwise. Where the sensor bins, they are the pixels that it sends.

#include "camera/records/geometry.h"
#include "camera/records/lens/optics_calibration.h"

/// What doesn't change while the sensor keeps its mode.
struct sDistStatic {
    float pixSizeMM;
    std::uint32_t reserved;
    double extrinsicMatrix[3][4];
    float focalLength;
    sDistortionCalData calibration;
};
static_assert(sizeof(sDistStatic) == 1864);

/// For the current frame.
struct sDistortion {
    static constexpr std::uint32_t currentTag = 261;

    std::uint32_t tag;
    char name[12];
    std::uint32_t sensorWidth, sensorHeight;
    float scale; ///< pixels of the sensor for one of the image
    float imageDistance;
    float pixSizeMM;
    float opticalCentre[2], distortionCentre[2]; ///< as calibrated
    float optical_cxy[2];                        ///< with posture and stabiliser
    float postureCentre[2];                      ///< with posture alone
    float cxyW[2];                               ///< of the distortion, with both
    float posture[2], gravity[3];
    sBTRect crop;
    std::uint32_t reserved;
    float principalOffset[2], pflScale;
    float maxRadius;     ///< mm
    std::int32_t apsPFL; ///< µm, 8 fraction bits
    std::uint16_t cfgID, reserved138;
    float focalLength;
};
static_assert(sizeof(sDistortion) == 144 && offsetof(sDistortion, crop) == 96);
