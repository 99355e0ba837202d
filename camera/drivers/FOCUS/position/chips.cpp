/*
 * Holds the constants by which the position arithmetic tells five chips apart, along with the lens
 * modules expected on each. A chip's record refers to its module table by a span, which owns
 * nothing; the tables last as long as the program. A field that a record leaves out keeps its
 * default from PositionChip, so changing a default changes each record that is silent on it. The
 * named initialisers have to stay in the order in which the struct declares its fields.
 */
#include "camera/drivers/FOCUS/position/chips.h"

namespace focus {

namespace {

using enum Camera;

// clang-format off
constexpr Module ad5842_modules[] = {
    {24, wide, 6.0f, 4.0f, 0.0048f,   3600, 100, false},
    {26, wide, 6.6f, 4.0f, 0.0056f,   3600, 100, false},
    {0,  wide, 4.0f, 4.0f, 0.004392f, 3600, 100, false}};

// Both tele rows have the farther charts, 7500 and 400, and two focal lengths: 6.0 for a module
// that doesn't say, 6.6 for the macro limit. Project 26 has 6.6 for both but counts as neither
// wide nor tele.
constexpr Module ad5843_modules[] = {
    {23, wide, 4.0f, 4.0f, 0.004392f, 3600, 100, true},
    {24, tele, 6.0f, 6.6f, 0.0048f,   7500, 400, false},
    {25, wide, 4.0f, 4.0f, 0.004392f, 3600, 100, false},
    {26, other, 6.6f, 6.6f, 0.0056f,  3600, 100, false},
    {35, wide, 4.0f, 4.0f, 0.004392f, 3600, 100, true},
    {36, tele, 6.0f, 6.6f, 0.0048f,   7500, 400, false},
    {0, other, 4.0f, 4.0f, 0.004392f, 3600, 100, false}};

// Each wide row has short travel, and no other row has. Projects 14, 24 and 26 share the wide
// rows' focal lengths and blur, so those can't tell the cameras apart; the charts do. A new
// project goes above the row with 0, which has to stay last.
constexpr Module ad5844_modules[] = {
    {13, wide, 4.25f, 4.25f, 0.00504f, 3600, 100, true},
    {23, wide, 4.25f, 4.25f, 0.00504f, 3600, 100, true},
    {25, wide, 4.25f, 4.25f, 0.00504f, 3600, 100, true},
    {35, wide, 4.25f, 4.25f, 0.00504f, 3600, 100, true},
    {44, wide, 4.25f, 4.25f, 0.00504f, 3600, 100, true},
    {14, tele, 4.25f, 4.25f, 0.00504f, 7500, 400, false},
    {24, tele, 4.25f, 4.25f, 0.00504f, 7500, 400, false},
    {26, tele, 4.25f, 4.25f, 0.00504f, 7500, 400, false},
    {36, tele, 6.6f,  6.6f,  0.0048f,  7500, 400, false},
    {54, tele, 6.25f, 6.25f, 0.004f,   7500, 400, false},
    {0, other, 4.25f, 4.25f, 0.00504f, 3600, 100, false}};

// The row for all others stands alone, so these figures hold whatever project a module reports.
constexpr Module rohm64293_modules[] = {{0, other, 3.0f, 3.0f, 0.00324f, 2700, 120, false}};

// One pair of charts, 7800 and 400, serves every row; apart from the project, the rows differ only
// in focal lengths and blur.
constexpr Module rohm64305_modules[] = {
    {23, wide, 4.0f, 4.0f, 0.004392f, 7800, 400, false},
    {24, wide, 6.0f, 6.6f, 0.0048f,   7800, 400, false},
    {25, wide, 4.0f, 4.0f, 0.004392f, 7800, 400, false},
    {26, wide, 6.6f, 6.6f, 0.0056f,   7800, 400, false},
    {0,  wide, 4.0f, 6.6f, 0.004392f, 7800, 400, false}};
// clang-format on

} // namespace

// The options are tested at bits 2 and 4, masks 4 and 16, where the default for an undriven stop
// is bit 0. Limits count in steps of two codes, so a limit of 100 stands for 200 codes. The stops'
// clamp waits for at least 60 calls at rest instead of 10, and believes 400 µm of travel instead
// of 1000.
constexpr PositionChip ad5842_position = {.codesPerMilliampere = 8.9f,
                                          .codesAStep = 2,
                                          .modules = ad5842_modules,
                                          .subtractsHalves = true,
                                          .bendsMore = true,
                                          .coupling = {-680, 1023, true},
                                          .wideCoupling = {-680, 1023, true},
                                          .twoHeights = 1 << 2,
                                          .undrivenStop = 1 << 4,
                                          .undrivenReference = 1 << 4,
                                          .measuresNeutral = true,
                                          .straightCoil = true,
                                          .searchAsMeasured = true,
                                          .cutsBothEnds = true,
                                          .reportsRequest = false,
                                          .movesFreely = true,
                                          .distortsByImage = true,
                                          .patience = 60,
                                          .longestTravel = 400};

// Scale, coupling ranges and option bits are the defaults; at 6.8233333 codes a mA, 100 mA make
// about 682 codes. The single chart is for project 25 at version 0x0E, which is 14.
constexpr PositionChip ad5843_position = {.modules = ad5843_modules,
                                          .singleChartProject = 25,
                                          .singleChartVersion = 0x0E,
                                          .earlyModulesSubtract = true,
                                          .neighbourDisturbs = true,
                                          .openLoopSlopeBand = 0.2f,
                                          .closedLoopWidening = 0.1f};

// Moves in closed loop may leave gravity's window by the whole of its limits, ten times the share
// that ad5843_position allows. The search starts from the codes' limits instead of the peaks. The
// version is decimal here, unlike the one above.
constexpr PositionChip ad5844_position = {.modules = ad5844_modules,
                                          .singleChartProject = 35,
                                          .singleChartVersion = 27,
                                          .laterFields = true,
                                          .restsWhereCoilSays = true,
                                          .beyondInfinity = 40,
                                          .beyondMacro = 45,
                                          .belowTopStop = 10,
                                          .searchByLimits = true,
                                          .closedLoopWidening = 1,
                                          .tangentSlope = true,
                                          .reportsRequest = false,
                                          .nearestObject = 39.0625f,
                                          .clampsToCalibration = true};

// The records count no current as 512, so a recorded 600 is 88 signed codes, about 10.3 mA at this
// scale.
constexpr PositionChip rohm64293_position = {.codesPerMilliampere = 8.525f,
                                             .zeroCode = 512,
                                             .modules = rohm64293_modules,
                                             .nearestObject = 39.0625f};

// The coupling ranges are written as differences because the models work with signed codes: 660
// becomes -364 and 1900 becomes 876. There are two scales, and CodesFor() picks by build: 0x2F
// still gets 8.3551016, 0x30 gets 7.3107142. Gravity shifts the curve's heights instead of its
// currents, and a module that doesn't say is given a half sag of 35 instead of 43.
constexpr PositionChip rohm64305_position = {.codesPerMilliampere = 7.3107142f,
                                             .earlyCodesPerMilliampere = 8.3551016f,
                                             .zeroCode = 1024,
                                             .modules = rohm64305_modules,
                                             .subtractsHalves = true,
                                             .bendsMore = true,
                                             .coupling = {660 - 1024, 1900 - 1024},
                                             .wideCoupling = {660 - 1024, 1900 - 1024},
                                             .twoHeights = 1 << 2,
                                             .undrivenStop = 1 << 4,
                                             .couplingFollowsStops = false,
                                             .besideStabiliser = true,
                                             .straightMoves = true,
                                             .sagLifts = true,
                                             .usualHalfSag = 35,
                                             .beyondMacro = 25,
                                             .belowTopStop = 10,
                                             .endsBelowStop = true,
                                             .closedLoopWidening = 0.1f,
                                             .repeatsCodes = false,
                                             .distortsByImage = true};

} // namespace focus
