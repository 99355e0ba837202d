#pragma once
// A low pass of the camera's attitude for each axis. Its cut-off frequency rises while the camera
// turns on, and falls while it only shakes.

#include "camera/records/motion.h"

struct ABWC_Worker {
    float threshold = 0.02617994f; ///< radians
    float gain = 1.5f;
    float minBandwidth = 0.6f, maxBandwidth = 15; ///< Hz
    float bandwidth = minBandwidth;
};
/// By axis: attitude, bank, heading.
struct ABWC_WorkerStruct {
    ABWC_Worker axes[3];
};

/// Threshold, gain, least and largest bandwidth of each axis.
using ABWC_Worker_Parameters = float[12];
/// Starts anew. Null: all axes get the defaults.
void initAdaptiveBandwidthControllerWorkers(ABWC_WorkerStruct* workers,
                                            const ABWC_Worker_Parameters* params);

/// Moves `filtered` towards `measured`, `dt` seconds after the last step. `residual` gets the
/// rotation that is left between them.
void perAxisAdaptiveBandwidthController(const _sQuaternion* measured, _sQuaternion* filtered,
                                        double dt, ABWC_WorkerStruct* workers,
                                        _sQuaternion* residual);
