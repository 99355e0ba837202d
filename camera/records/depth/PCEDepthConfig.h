#pragma once
// What one set of the depth engine's registers is to do: how large its pictures are, how near and
// far it looks, and how it matches. Presets are data; a driver changes a copy for each request.
// Hosts get it as it lies here.

#include <array>
#include <cstddef>
#include <cstdint>

#pragma pack(push, 4)

struct PCEDepthConfig {
    /// For the middle of three by three neighbours, its edges and its corners.
    using Neighbours = std::array<std::int16_t, 3>;

    std::uint32_t formatVersion = 4;
    std::uint32_t reserved0 = 0;

    // --- prediction ---
    double predLimitLow = 0, predLimitHigh = 0;
    Neighbours predNbrGainA = {-5, -5, -5}, predNbrGainB = {5, 5, 5};
    std::int16_t reserved1[2] = {};
    Neighbours predNbrRange0Low = {-5, -5, -5}, predNbrRange0High = {5, 5, 5};
    Neighbours predNbrRange1Low = {-6, -6, -6}, predNbrRange1High = {6, 6, 6};
    Neighbours predNbrRange2Low = {-5, -5, -5}, predNbrRange2High = {5, 5, 5};
    std::array<Neighbours, 2> predExtra = {};
    std::array<std::int16_t, 4> predRegion = {1, 1, 1,
                                              1}; ///< times the picture: left, right, top, bottom

    // --- statistics of the matches ---
    std::array<std::uint16_t, 8> gmsWindow = {10, 542, 10, 646, 10, 542, 10, 646};
    std::uint16_t gmsEnable = 1;
    std::uint8_t gmsParamA = 11, gmsParamB = 10;
    std::uint32_t reserved2 = 0;

    // --- matching ---
    std::uint32_t rgFillValue = 0xFFFFFFFF;
    std::uint8_t rgThresholdBase0 = 111; ///< for a window of 16 x 16, as rgThresholdBase1
    std::uint8_t rgByte0 = 120, rgByte1 = 111, rgByte2 = 255;
    std::uint8_t rgThresholdBase1 = 101;
    std::uint8_t reserved3[7] = {};

    // --- where a match may lie, in pixels from the primary picture's ---
    double searchMinX = -200, searchMaxX = 200, searchMinY = -30, searchMaxY = 30;

    /// The ends belong to the crop, in sensor pixels.
    std::int16_t cropStartX = 0, cropEndX = 0, cropStartY = 0, cropEndY = 0;

    double processingScale = 1;
    double irScaleOverride = 0; ///< of the infrared picture beside a colour one; 0: by the lenses
    double minDistance = 200, maxDistance = 5000; ///< millimetres
    double rgsFieldWeight0 = 0.25, rgsFieldWeight1 = 0.25;
    double dscOffsetX = 0.5, dscOffsetY = 0.5;

    // --- pictures ---
    std::uint16_t outputWidth = 552, outputHeight = 656;
    std::uint16_t colorWidth = 1920, colorHeight = 1080;
    double depthWidth = 360, depthHeight = 640;

    std::int16_t searchMarginX = 2, searchMarginY = 5; ///< with searchFromGeometry
    std::uint16_t reserved4[2] = {0, 32};
    std::int16_t defaultShiftX = -212, defaultShiftY = 0; ///< of the secondary picture

    std::uint16_t outputMask = 0;    ///< a bit for each write channel
    bool searchFromGeometry = false; ///< from the distances, not the limits above
    bool predictionEnable = true, predictionOption = true;
    std::uint8_t reserved5[5] = {1, 1, 0, 0, 32};
    bool stereoMode = false; ///< two cameras; otherwise a camera and a projector
    std::uint8_t reserved6 = 0;
    bool swapCameras = false;
    bool skipRgsBank1 = false, skipRgsBank0 = false;
    bool dxcIdentity = false;
    std::uint8_t reserved7 = 0;
    bool cropEnable = false;
    bool colorAlignedOutput = false; ///< as the colour camera sees it
    bool rgFullWidth = true;
    std::uint8_t windowSize = 16;   ///< in pixels, even
    bool outputScaleEnable = false; ///< to the output's size
    bool psbEnable = true;
    std::uint8_t reserved8 = 0;
    double scalerPhaseShift = 0; ///< pixels

    std::uint8_t depthPreset = 0;
    bool rgNonUniformBins = false;
    std::uint8_t reserved9[2] = {};
    std::array<std::uint32_t, 8> rgNibble = {};
    std::uint32_t rgCtrlA = 0, rgCtrlB = 0, rgCtrlC = 1;
    std::uint32_t rgLimitA = 0, rgFlagB = 1, rgLimitC = 0, rgLimitD = 0;
    std::uint32_t reserved10[2] = {};
};

/// What a build has found.
struct sShiftParams {
    std::int16_t shiftX = 0, shiftY = 0; ///< of the secondary picture, in pixels
    double irScale = 0;                  ///< at which the infrared picture is processed
    /// One over a distance is this offset minus the scale times the normalised disparity.
    double s2dOffset = 0, s2dScale = 0;
};

#pragma pack(pop)

static_assert(sizeof(sShiftParams) == 28);

static_assert(sizeof(PCEDepthConfig) == 380);
static_assert(offsetof(PCEDepthConfig, searchMinX) == 136);
static_assert(offsetof(PCEDepthConfig, scalerPhaseShift) == 300);
