/*
 * Gives tests a calibration of three alike lenses that distort nothing and are not turned against
 * each other.
 */
#pragma once
// The calibration of a module without faults, for tests.

#include "camera/records/depth/calibration.h"

inline sCIspCmdChTarsaCalibration module(std::uint16_t width, std::uint16_t height) {
    sCIspCmdChTarsaCalibration module;
    for (sDepthCameraModel* lens : {&module.ir, &module.projector, &module.color}) {
        lens->pixelSize = 0.003;
        // The focal length is 736 pixels, whatever the size of the sensor.
        lens->efl = 0.003 * 736;
        lens->ppx = 0.003 * width / 2;
        lens->ppy = 0.003 * height / 2;
        // Equal radii on both sides leave no distortion to take out.
        for (int i = 0; i < 256; ++i)
            lens->idealRadius[i] = lens->observedRadius[i] = 0.01 * i;
    }
    module.irSensorWidth = width;
    module.irSensorHeight = height;
    module.colorSensorWidth = 1920;
    module.colorSensorHeight = 1080;
    // Places 0, 4 and 8 are the diagonal of a 3 by 3 matrix.
    for (double* turn : {module.colorR, module.projectorR})
        turn[0] = turn[4] = turn[8] = 1;
    module.colorT[0] = 10;
    module.projectorT[0] = module.referenceCameraT[0] = -25;
    module.referenceDistance = 500;
    module.referenceNormal[2] = 1;
    return module;
}
