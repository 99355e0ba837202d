#pragma once
// What one set of the depth engine's registers is to do: how large its pictures are, how near and
// far it looks, and how it matches. Presets are data; a driver changes a copy for each request.

#include <array>
#include <cstdint>

struct PCEDepthConfig {
    /// For the middle of three by three neighbours, its edges and its corners.
    using Neighbours = std::array<std::int16_t, 3>;

    // --- prediction ---
    double predLimitLow = 0, predLimitHigh = 0;
    Neighbours predNbrGainA = {-5, -5, -5}, predNbrGainB = {5, 5, 5};
    Neighbours predNbrRange0Low = {-5, -5, -5}, predNbrRange0High = {5, 5, 5};
    Neighbours predNbrRange1Low = {-6, -6, -6}, predNbrRange1High = {6, 6, 6};
    Neighbours predNbrRange2Low = {-5, -5, -5}, predNbrRange2High = {5, 5, 5};
    std::array<Neighbours, 2> predExtra = {};
    std::array<std::int16_t, 4> predRegion = {1, 1, 1,
                                              1}; ///< times the picture: left, right, top, bottom
    bool predictionEnable = true, predictionOption = true;

    // --- where a match may lie, in pixels from the primary picture's ---
    double searchMinX = -200, searchMaxX = 200, searchMinY = -30, searchMaxY = 30;
    bool searchFromGeometry = false; ///< instead: from the distances, with these margins
    std::int16_t searchMarginX = 2, searchMarginY = 5;
    std::int16_t defaultShiftX = -212, defaultShiftY = 0; ///< of the secondary picture

    // --- statistics of the matches ---
    std::array<std::uint16_t, 8> gmsWindow = {10, 542, 10, 646, 10, 542, 10, 646};
    std::uint16_t gmsEnable = 1;
    std::uint8_t gmsParamA = 11, gmsParamB = 10;

    // --- matching ---
    std::uint32_t rgFillValue = 0xFFFFFFFF;
    std::uint8_t rgThresholdBase0 = 111, rgThresholdBase1 = 101; ///< for a window of 16 x 16
    std::uint8_t rgByte0 = 120, rgByte1 = 111, rgByte2 = 255;
    std::array<std::uint32_t, 8> rgNibble = {};
    std::uint32_t rgCtrlA = 0, rgCtrlB = 0, rgCtrlC = 1;
    std::uint32_t rgLimitA = 0, rgFlagB = 1, rgLimitC = 0, rgLimitD = 0;
    bool rgFullWidth = true, rgNonUniformBins = false;
    std::uint8_t windowSize = 16; ///< in pixels, even

    // --- distances in millimetres ---
    double minDistance = 200, maxDistance = 5000;

    // --- pictures ---
    bool stereoMode = false; ///< two cameras; otherwise a camera and a projector
    bool swapCameras = false;
    double processingScale = 1;
    double irScaleOverride = 0;  ///< of the infrared picture beside a colour one; 0: by the lenses
    double scalerPhaseShift = 0; ///< pixels
    double dscOffsetX = 0.5, dscOffsetY = 0.5;
    std::uint16_t colorWidth = 1920, colorHeight = 1080;
    double depthWidth = 360, depthHeight = 640;

    // --- outputs ---
    std::uint16_t outputMask = 0; ///< a bit for each write channel
    std::uint16_t outputWidth = 552, outputHeight = 656;
    bool outputScaleEnable = false;  ///< to that size
    bool colorAlignedOutput = false; ///< as the colour camera sees it
    bool cropEnable = false;         ///< the ends belong to the crop, in sensor pixels
    std::int16_t cropStartX = 0, cropEndX = 0, cropStartY = 0, cropEndY = 0;
    bool skipRgsBank0 = false, skipRgsBank1 = false;
    double rgsFieldWeight0 = 0.25, rgsFieldWeight1 = 0.25;
    bool dxcIdentity = false;
    bool psbEnable = true;

    std::uint8_t depthPreset = 0;
};

/// The presets by their numbers.
inline constexpr unsigned depth_preset_count = 18;
extern const std::array<PCEDepthConfig, depth_preset_count> depthPresets;
