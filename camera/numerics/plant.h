#pragma once
// An actuator as a resonance, w^2 / (s^2 + 2 zeta w s + w^2), sampled every `period` seconds.
// Frequencies are in Hz; the quality factor is 1 / (2 zeta).

#include "camera/numerics/CComplex.h"

/// gain (z - zero1)... / ((z - pole1)...); the gain is such that this is 1 at z = 1.
struct sBiquadPoles {
    double gain;
    CComplex zero1, zero2, pole1, pole2;
};
struct sBicubePoles {
    double gain;
    CComplex zero1, zero2, zero3, pole1, pole2, pole3;
};

/// x[n + 1] = A x[n] + B u[n], of position and speed.
struct sStateSpace2nd {
    float a11, a12, a21, a22, b1, b2;
};

/// With matched poles.
void GetPlantRoots(float frequency, float quality, float period, sBiquadPoles* roots);
/// For an input that is held between samples.
void GetPlantRootsZOH(float frequency, float quality, float period, sBiquadPoles* roots);
/// With the actuator's own position loop closed: a lead filter of pole -`loopPole` and `loopGain`.
void GetPlantRootsWithInnerLoop(float frequency, float quality, float loopPole, float loopGain,
                                float period, sBicubePoles* roots);

/// For an input that is held between samples. Takes zeta, not the quality factor.
void C2dReso2ndOrderModel(float frequency, float damping, float period, sStateSpace2nd* model);

/// The s of a z. A z with a negative real part comes out with its angle shifted by pi.
void GetAnalogFromDiscreteComplex(CComplex z, float period, CComplex* s);
void GetFandQFromContinuousPole(CComplex s, float* frequency, float* quality);
