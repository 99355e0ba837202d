#pragma once
// What the arithmetic of a lens's position needs to know of a chip, and of the modules that carry
// it. Positions are µm, currents mA, optical lengths mm.

#include "camera/drivers/FOCUS/position/influence.h"

#include <cstdint>
#include <span>

namespace focus {

enum class Camera : std::uint8_t { other, wide, tele };

struct Module {
    std::uint8_t project; ///< as the module says; 0 in the row for all others, which is the last
    Camera camera;
    float focalLength;      ///< of a module that doesn't say
    float macroFocalLength; ///< and the one that its macro limit is computed with
    float blur;             ///< the f-number times the circle of confusion
    float infinityChart, macroChart;
    /// So little room above the macro peak that a fixed share of the travel is given up.
    bool shortTravel;
};

/// How far a stabiliser goes, and what its modules' records mean.
struct StabiliserChip {
    enum class Records : std::uint8_t {
        usual,
        flagged, ///< old ones without a flag
        oldest   ///< old ones, with 8 fraction bits where the others have 16
    } records = Records::usual;
    bool hallsFeelOtherCoil = false;
    float oldCodes = 1; ///< the share of an old record's codes that is right

    int usualLimit = 784; ///< codes, without boost
    /// µm that it keeps from its stops, and at most goes from the centre.
    float margin = 35, farthest = 175;
    bool hasContactStops = false; ///< in its records
};

struct PositionChip {
    float codesPerMilliampere = 6.8233333f;
    float earlyCodesPerMilliampere = 0; ///< of the first builds; 0: the same
    std::int16_t zeroCode = 0;          ///< no current, as records and the drivers' interface count
    std::uint8_t codesAStep = 1;        ///< of the limits
    std::span<const Module> modules;

    // The sensor, and what its calibration says.
    bool subtractsHalves = false; ///< whatever the module says
    bool bendsMore = false;       ///< by a cubic, and by the temperature's square
    /// The codes at which the focus coil's coupling was measured.
    CouplingRange coupling = {-448, 960}, wideCoupling = {-448, 896};
    /// Bits of the calibration's options: the stabiliser's field was measured at two heights (0: it
    /// always was), and no coil pressed the lens onto its stop.
    std::uint8_t twoHeights = 0, undrivenStop = 1 << 0;
    std::uint8_t undrivenReference = 1 << 0; ///< the same, where a sensor's shift is looked for
    bool couplingFollowsStops = true;        ///< and gravity, if the control wants it
    /// The stabiliser belongs to the lens beside it, which also says how high that one is.
    bool besideStabiliser = false;
    bool measuresNeutral = false; ///< apart from those heights
    bool straightCoil = false;    ///< nobody has measured the coil's curves
    bool straightMoves = false;   ///< they are there, but moves do without
    bool sagLifts = false;        ///< gravity shifts the curve's heights, not its currents
    float usualHalfSag = 43;      ///< of a module that doesn't say
    /// Modules of this project and version were focused on one chart instead of four.
    std::uint8_t singleChartProject = 0, singleChartVersion = 0;
    /// A few early modules of project 25 subtract their sensor's halves, whatever they say.
    bool earlyModulesSubtract = false;
    /// The modules' later fields count: a gain of the moves, a reference at the stops, hybrid
    /// feedback, the focal length's own temperature.
    bool laterFields = false;
    bool neighbourDisturbs = false;  ///< the focus coil of the lens beside it
    bool restsWhereCoilSays = false; ///< the neutral position is the coil's curve at no current

    /// The range of the search in open loop: how far it goes beyond the peaks, and stays away from
    /// the top stop.
    float beyondInfinity = 25, beyondMacro = 30, belowTopStop = 5;
    bool searchByLimits = false; ///< from the codes' limits, not from the peaks
    bool searchAsMeasured = false;

    bool cutsBothEnds = false; ///< infinity gives up as many codes as macro can spare
    /// Positions end below the top stop, or below the last code that the factory has tried.
    bool endsBelowStop = false;

    /// Moves in open loop take a slope of at most so much beside the nominal one; 0: any.
    float openLoopSlopeBand = 0;
    /// Moves in closed loop may leave gravity's window by this share of its limits.
    float closedLoopWidening = 0;
    bool tangentSlope = false;  ///< in closed loop, where others take the secant from neutral
    bool repeatsCodes = true;   ///< in closed loop, even if they stay the same
    bool reportsRequest = true; ///< a move that isn't limited reports what it was asked for
    bool movesFreely = false;   ///< whatever gravity's window is

    float nearestObject = 0;            ///< mm; nothing is reported as closer
    bool distortsByImage = false;       ///< later modules have no line for it
    std::uint16_t patience = 10;        ///< calls at rest that the stops' clamp waits at least
    std::uint16_t longestTravel = 1000; ///< µm that it believes
    bool clampsToCalibration = false;   ///< the stops' clamp begins with the calibrated ones

    /// `build` is the module's.
    constexpr float CodesFor(std::uint8_t build) const {
        constexpr std::uint8_t usual = 0x30;
        return earlyCodesPerMilliampere != 0 && build < usual ? earlyCodesPerMilliampere
                                                              : codesPerMilliampere;
    }
};

} // namespace focus
