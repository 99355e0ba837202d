/*
 * Holds compile-time starting values as inline constants, so all files that include them share one
 * object. The tables belong together by position: the six light levels of luxNodesDefault number
 * the rows of the polygons, and each row has five corners. Corner coordinates are 256ths of a bin,
 * so 5828 lies at about 22.8 on the chroma plane.
 */
#pragma once
// The measured tables that white balance starts with. The others are in placeholders.h.

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"
#include "camera/records/tuning.h"
#include "camera/records/white_balance/tables.h"

namespace awb {

inline constexpr FixedGains defaultGains = {7611, 4096, 9183};
inline constexpr u32 defaultCCT = 4000;

// Ascending, as LuxNodes::blend needs for its search. A level of 950 lies half way between nodes 2
// and 3: (950 - 400) / (1500 - 400) = 0.5.
inline constexpr std::array<u16, MAX_WEIGHT_MASK_LUXNODES> luxNodesDefault = {1,    60,   400,
                                                                              1500, 6400, 20000};

// clang-format off
/// The more light there is, the surer it is the sun's.
inline constexpr AWBProjectionPoints projPosDefault = {{
    {1977, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {1977, 2535},
    {2616, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {2616, 3185},
    {2616, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {2616, 3185},
    {2616, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {2616, 3185},
    {2758, 5828}, {5050, 5828}, {5155, 3360}, {3711, 2364}, {2758, 3079},
    {3080, 4802}, {3260, 4802}, {3260, 4476}, {3170, 4476}, {3080, 4476},
}};

inline constexpr AWBLocusTable x2CCTLutDefault = {{
    {5809, 4795, 2500}, {5386, 4795, 2762}, {4808, 4803, 3192}, {4255, 4808, 3721},
    {3768, 4808, 4327}, {3364, 4803, 4997}, {3028, 4800, 5724}, {2757, 4797, 6500},
}};

// The initialisers have to keep the order in which the struct declares its members. Each row of
// .ccm adds up to 4096, the middle one as 930 + 2759 + 407, so equal inputs stay equal. The
// polygons are laid out like projPosDefault.
inline constexpr sSlaveCameraColorConfig slaveCameraColorConfigDefault = {
    .ccm = {4096, 0, 0, 930, 2759, 407, 0, 0, 4096},
    .csc = {0, 4096, 0, 2402, 915, -3318, 3318, -5720, 2402},
    .histOffsetX = 117, .histOffsetY = 66,
    .histScaleX = 16384, .histScaleY = 65536,
    .ccmLuxClip = 100,
    .ccm2DCoefficient = {{
        { 1094,  640,  222,   90,  336,  -94, -698, -491,  358},
        {-2048, -827, -151,  510, -501,  500, 1538, 1328, -350},
        {  209, -111,  -54, -146,  340,  189,  -64, -229, -135},
        {  952,  315,   53, -316,  223, -417, -635, -539,  364},
        {  -64,   14,    7,   16,  -98,  -58,   48,   84,   51},
        {  352,  -84,  -36, -247,  236, -232, -104, -152,  267},
    }},
    .histXToCCTLut = {{
        {5724, 4833, 2500}, {5322, 4833, 2762}, {4772, 4841, 3192}, {4247, 4846, 3721},
        {3786, 4846, 4327}, {3405, 4841, 4997}, {3090, 4838, 5724}, {2834, 4833, 6500},
    }},
    .projectionPoints = {{
        {2104, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2104, 3320},
        {2489, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2489, 3127},
        {2588, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2588, 3376},
        {2588, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2588, 3376},
        {2752, 5811}, {5002, 5811}, {5123, 2849}, {3780, 2482}, {2752, 3253},
        {3137, 4840}, {3307, 4840}, {3307, 4533}, {3222, 4533}, {3137, 4533},
    }},
    .reserved = 0,
};
// clang-format on

inline constexpr sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry
    slaveCameraColorMatchingModelDefault = {
        .red = {7761, 56417, -317},
        .blue = {21081, -2348, 53785},
        .numSlaveCamera = 2,
        .cameras = {{0x12141, 65536, 65536}, {0x12341, 65536, 65536}, {}, {}},
};

// One per light level, each left of the leftmost corner in the same row of projPosDefault, as 1920
// is of 1977.
inline constexpr std::array<u16, MAX_WEIGHT_MASK_LUXNODES> snowSceneProjPosXDefault = {
    1920, 2230, 2230, 2230, 2477, 2930};
inline constexpr std::array<u16, 2> awbTileStatsYTHDefault = {256, 56576};
inline constexpr std::array<u16, 2> awbRatioSpace2ndGainTHDefault = {1, 2};
// The weights add up to 256, so filtering keeps the scale. The first seven are 0: only entries
// past the middle one contribute.
inline constexpr std::array<u16, 13> awbHistTrimFilterVDefault = {0,  0,  0,  0,  0,  0, 0,
                                                                  98, 49, 49, 24, 24, 12};
inline constexpr std::array<u16, 3> awbHistTrimFilterHDefault = {64, 128, 64};
// Columns 0 to 11 stay 0. Then the profile climbs by 64 a column, from 64 at column 12 to 256 at
// column 15, and stays there.
inline constexpr std::array<u16, 32> awbHistTrimScaleProfileDefault = [] {
    std::array<u16, 32> profile = {};
    for (int column = 12; column < 32; ++column)
        profile[std::size_t(column)] = u16(std::min(64 * (column - 11), 256));
    return profile;
}();
// Not ascending: the end of daylight, the start of warm light, the start of neutral. valley_column
// turns them into (3224 + 4381) >> 9 = 14.
inline constexpr std::array<u16, 3> awbMixLightingParam_xlocDefault = {3224, 4799, 4381};
// Each row adds up to 1024, the first as 1230 - 309 + 103, whereas the rows of the slave camera's
// matrix add up to 4096.
inline constexpr std::array<s16, 9> awbMixLightingParam_ccmDefault = {1230, -309, 103, -206, 1385,
                                                                      -155, -111, 335, 800};
inline constexpr sTuningCurvePoint defaultLowLightWPBlendingTable = {
    3, {10, 20, 30}, {256, 256, 256}};
inline constexpr sTuningCurvePoint defaultCCMStrengthTuningTable = {
    4, {5, 10, 30, 100}, {313, 341, 392, 455}};
inline constexpr u16 ccmLuxClipDefault = 100;

} // namespace awb
