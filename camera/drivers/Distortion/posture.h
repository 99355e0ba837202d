#pragma once
// How far a lens sags sideways under its own weight.

#include "camera/records/motion.h"

enum class LensPlace { src, dst };

struct Offset {
    float x = 0, y = 0;
};

/// In µm from where the module was calibrated, which was with gravity along the optical axis or
/// not.
Offset posture_sag(LensPlace lens, const _sVector3d& gravity, bool calibratedAlongAxis);
/// The same for the modules that sensors decode themselves, in pixels.
Offset posture_sag_c4(LensPlace lens, const _sVector3d& gravity);
