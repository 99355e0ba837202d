/*
 * Runs the difference equations one sample at a time: each output is computed from the stored
 * history, which then moves on by one sample. A filter's history must therefore be reset or
 * settled before its first sample, and each sample passed just once and in order.
 */
#include "camera/numerics/filters.h"

#include <utility>

float CalculateBiquadFilter(float x, sBiquadFilter* f) {
    const float y = f->b0 * x + f->b1 * f->x1 + f->b2 * f->x2 + f->a1 * f->y1 + f->a2 * f->y2;
    f->x2 = std::exchange(f->x1, x);
    f->y2 = std::exchange(f->y1, y);
    return y;
}

float CalculateBicubeFilter(float x, sBicubeFilter* f) {
    const float y = f->b0 * x + f->b1 * f->x1 + f->b2 * f->x2 + f->b3 * f->x3 + f->a1 * f->y1 +
                    f->a2 * f->y2 + f->a3 * f->y3;
    // The inner exchange hands the old x1 to x2, and the outer one hands the old x2 to x3.
    f->x3 = std::exchange(f->x2, std::exchange(f->x1, x));
    f->y3 = std::exchange(f->y2, std::exchange(f->y1, y));
    return y;
}

float CalculateLeadFilter(float x, sLeadFilter* f) {
    return f->y1 = f->k * (x - std::exchange(f->x1, x)) + f->a * f->y1;
}

float CalculateLpf1Tustin(float x, sLpf1Tustin* f) {
    return f->y1 = f->k * (x + std::exchange(f->x1, x)) + f->a * f->y1;
}

void SettleBiquadFilter(float x, sBiquadFilter* f) {
    f->x1 = f->x2 = x;
    // With constant input and output the difference equation gives this quotient, so a1 + a2 must
    // not be 1.
    f->y1 = f->y2 = x * (f->b0 + f->b1 + f->b2) / (1 - f->a1 - f->a2);
}

void ResetBiquadFilter(sBiquadFilter* f) { f->x1 = f->x2 = f->y1 = f->y2 = 0; }
void ResetBicubeFilter(sBicubeFilter* f) { f->x1 = f->x2 = f->x3 = f->y1 = f->y2 = f->y3 = 0; }
void ResetLeadFilter(sLeadFilter* f) { f->x1 = f->y1 = 0; }
void ResetDOBLPFFilter(sLpf1Tustin* f) { f->x1 = f->y1 = 0; }
