#pragma once
// Coefficients for the filters of filters.h. Times are in seconds, frequencies in Hz.

#include "camera/numerics/filters.h"
#include "camera/numerics/plant.h"

// Filters that cancel a plant.
void GetInvQuadFilterCoeffs(sBiquadPoles plant, sBiquadCoeff* inverse);
void GetInvCubicFilterCoeffs(sBicubePoles plant, sBicubeCoeff* inverse);

/// The lead filter {k0, a0} of period `givenPeriod`, for another period: the same gain at 1 Hz.
void GetInvILLeadFilterCoeffs(float k0, float a0, float givenPeriod, float period,
                              sLeadCoeff* lead);
/// gain tau s / (tau s + 1), by the bilinear transform.
void GetAntidampingLeadFilterCoeffs(float gain, float tau, float period, sLeadCoeff* lead);
/// gain / (tau s + 1) with the tau of the corner frequency, by the bilinear transform.
void GetFirstOrderLPFTustinFilterCoeffs(float corner, float gain, float period,
                                        sLpf1TustinCoeff* lowPass);

/// From three coefficients each, highest power first. Both may begin with 0 for a first-order
/// function; a denominator that is only a constant leaves the result alone.
void CopyBiquadCoeffsFromTFNumDen(const float* numerator, const float* denominator,
                                  sBiquadCoeff* biquad);
