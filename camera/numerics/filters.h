#pragma once
// Small digital filters, one sample at a time. x1... are the previous inputs and y1... the previous
// outputs. Feedback is added: the denominator is 1 - a1/z - a2/z^2 - ...

struct sBiquadCoeff {
    float b0, b1, b2, a1, a2;
};
struct sBiquadFilter : sBiquadCoeff {
    float x1, x2, y1, y2;
};

struct sBicubeCoeff {
    float b0, b1, b2, b3, a1, a2, a3;
};
struct sBicubeFilter : sBicubeCoeff {
    float x1, x2, x3, y1, y2, y3;
};

/// k (z - 1) / (z - a)
struct sLeadCoeff {
    float k, a;
};
struct sLeadFilter : sLeadCoeff {
    float x1, y1;
};

/// k (z + 1) / (z - a)
struct sLpf1TustinCoeff {
    float k, a;
};
struct sLpf1Tustin : sLpf1TustinCoeff {
    float x1, y1;
};

// Each takes the new input and returns the new output.
float CalculateBiquadFilter(float x, sBiquadFilter* filter);
float CalculateBicubeFilter(float x, sBicubeFilter* filter);
float CalculateLeadFilter(float x, sLeadFilter* filter);
float CalculateLpf1Tustin(float x, sLpf1Tustin* filter);

/// As if the input had always been that.
void SettleBiquadFilter(float x, sBiquadFilter* filter);

// Each forgets the history and keeps the coefficients.
void ResetBiquadFilter(sBiquadFilter* filter);
void ResetBicubeFilter(sBicubeFilter* filter);
void ResetLeadFilter(sLeadFilter* filter);
void ResetDOBLPFFilter(sLpf1Tustin* filter);
