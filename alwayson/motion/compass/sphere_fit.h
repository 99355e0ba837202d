#pragma once
// As the device turns, the compass's samples lie on a sphere: its centre is the hard-iron offset,
// its radius the field's strength.

#include "alwayson/motion/core/VQRing.h"
#include "alwayson/motion/core/records.h"

#include <optional>

using VQFieldSamples = VQRing<VQVector, 256>;

/// With scale, shift and residual. Nothing when the samples define no sphere.
std::optional<VQCalibration> VQ_fit_sphere(const VQFieldSamples& samples);
/// Adds how much of the sphere the samples cover. The fit has its gravity by then.
void VQ_judge_coverage(VQCalibration& fit, const VQFieldSamples& samples);
/// Adds the confidence. The expected strength is 0 when it isn't known.
void VQ_judge_quality(VQCalibration& fit, float expectedStrength);
/// The same fit, judged only for the tilt at which it was made.
VQCalibration VQ_as_planar(VQCalibration fit);
