#pragma once
// Near its stops the stabiliser's lens can begin to swing by electrostatic forces. This follows one
// axis: how much energy target and error have, and how often the lens comes near a stop.

#include "camera/numerics/filters.h"

#include <cstdint>

/// The detector's settings and state. Places have 8 fraction bits of a µm, energies are µm² a
/// sample, lengths samples.
struct sLCOisEsDetection {
    enum State : std::uint32_t { restart, idle, checking, hold, detected, checkingGrown, reset };

    std::uint32_t esState = reset;
    std::uint32_t esCountdown = 0; ///< of the section
    std::int32_t esTargetGate = 25600;
    std::uint32_t esSectionLength = 600, esHoldLength = 2000;
    std::uint32_t esErrorEnergyMin = 240, esErrorEnergyMax = 3200, esTargetEnergyMax = 2000;
    std::uint32_t esCountThreshold = 7; ///< visits near a stop that make an oscillation
    std::int32_t esStopMargin = 3840, esBandWidth = 6400;
    std::int32_t esBufferStep = 2560, esBufferMax = 7680;
    std::uint32_t esLevelRatio = 3, esBandRatio = 2; ///< of the error's energy to the target's
    sBiquadCoeff esHighPass = {0.98238546f, -1.96477091f, 0.98238546f, 1.96446061f, -0.96508116f};
    sBiquadCoeff esLowPass = {0.01043241f, 0.02086483f, 0.01043241f, 1.69099641f, -0.73272604f};
    std::uint32_t esOccurrences = 0, esSections = 0;
};
static_assert(sizeof(sLCOisEsDetection) == 27 * 4);

/// By how much the detector has pulled in the stops.
struct sLCDynamicEsBuffer {
    std::int32_t xPositive, xNegative, yPositive, yNegative;
};

class OscillationFilter {
  public:
    /// What an axis has seen, in the order in which it counts.
    enum Code : int {
        quiet = 0,
        tooMuchMotion = 1,
        nearUpper = 2,
        nearLower = 3,
        swingsAtUpper = 4,
        swingsAtLower = 5
    };

    /// `withBuffer`: the stops can be pulled in, so visits near them count, too.
    Code UpdateAndCheck(int target, int error, int position, const sLCOisEsDetection& params,
                        int upper, int lower, bool withBuffer);
    void Restart() { counts_ = {}; }
    void Reset() { *this = {}; }

  private:
    struct Counts {
        std::uint32_t aboveUpper, belowLower, nearUpper, nearLower;
    };
    bool ClearIfTooLarge(std::uint32_t samples, const sLCOisEsDetection& params);
    void Count(float level, int upper, int lower, int width, bool withBuffer);
    Code Judge(const sLCOisEsDetection& params, bool withBuffer);

    sBiquadFilter target_ = {}, error_ = {}, position_ = {};
    float targetEnergy_ = 0, errorEnergy_ = 0, lastLevel_ = 0;
    Counts counts_ = {};
};
