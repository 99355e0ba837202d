/*
 * Builds the configuration of each depth preset at compile time, from one table row plus
 * exceptions keyed on the preset's number. A row holds what varies often; traits become switches,
 * and later assignments override earlier ones. Fields that neither sets keep the defaults of
 * PCEDepthConfig. The finished table is indexed by preset number.
 */
#include "camera/drivers/PDE/RegsUpdate.h"

namespace {

// One bit each, so that a row can combine them with |.
enum Traits : unsigned { stereo = 1, swapped = 2, no_bank0 = 4, aligned = 8, scaled = 16 };

struct Preset {
    double processingScale, minDistance;
    std::uint16_t width, height;
    unsigned traits;
    std::uint8_t rgThresholdBase0, rgByte0, rgByte1, rgByte2;
    double rgsFieldWeight0;
};

// A row's position is its preset number, and configuration() tests for 2, 12 and 13, so inserting
// a row would move the exceptions to other presets. A processing scale of 0.8 goes with a nearest
// distance of 0.8 · 200 = 160.
constexpr Preset presets[depth_preset_count] = {
    {1.0, 200, 552, 656, 0, 111, 120, 111, 255, 0.25},
    {0.8, 160, 552, 656, 0, 101, 110, 101, 255, 0.25},
    {0.8, 160, 552, 656, 0, 111, 120, 111, 255, 0.25},
    {1.0, 200, 216, 256, scaled, 111, 120, 111, 255, 0.25},
    {0.8, 160, 216, 256, scaled, 101, 110, 101, 255, 0.25},
    {1.0, 200, 128, 128, scaled, 111, 120, 111, 255, 0.25},
    {0.8, 160, 128, 128, scaled, 101, 110, 101, 255, 0.25},
    {1.0, 200, 552, 982, aligned, 101, 110, 101, 255, 0.5},
    {0.8, 160, 552, 982, aligned, 101, 110, 101, 255, 0.5},
    {1.0, 200, 552, 656, swapped, 111, 120, 111, 255, 0.25},
    {0.8, 160, 552, 656, swapped, 111, 120, 111, 255, 0.25},
    {1.0, 200, 360, 640, stereo, 111, 120, 111, 255, 0.25},
    {1.0, 300, 360, 640, stereo | no_bank0, 100, 125, 125, 125, 0},
    {1.0, 300, 360, 640, stereo | no_bank0, 100, 125, 125, 125, 0},
    {1.0, 200, 360, 640, stereo, 111, 120, 111, 255, 0.25},
    {1.0, 200, 360, 640, stereo, 111, 120, 111, 255, 0.25},
    {1.0, 200, 552, 656, 0, 111, 120, 111, 255, 0.25},
    {0.8, 160, 552, 656, 0, 111, 120, 123, 120, 0.25},
};

constexpr PCEDepthConfig configuration(std::uint8_t number) {
    const Preset& row = presets[number];
    PCEDepthConfig config;
    config.depthPreset = number;
    config.processingScale = row.processingScale;
    config.minDistance = row.minDistance;
    config.outputWidth = row.width;
    config.outputHeight = row.height;
    config.stereoMode = row.traits & stereo;
    // Swapped cameras also do without the second bank.
    config.swapCameras = config.skipRgsBank1 = row.traits & swapped;
    config.skipRgsBank0 = row.traits & no_bank0;
    config.colorAlignedOutput = row.traits & aligned;
    config.outputScaleEnable = row.traits & scaled;
    config.rgThresholdBase0 = row.rgThresholdBase0;
    config.rgByte0 = row.rgByte0;
    config.rgByte1 = row.rgByte1;
    config.rgByte2 = row.rgByte2;
    config.rgsFieldWeight0 = row.rgsFieldWeight0;

    if (row.traits & aligned) config.gmsParamA = 7, config.gmsParamB = 6;
    const bool portrait = number == 12 || number == 13;
    if (number == 2 || portrait) {
        // Opens the neighbour limits to 15 either way for middle, edge and corner alike; 15 is the
        // most that the 4-bit range fields can hold.
        for (auto* low : {&config.predNbrGainA, &config.predNbrRange0Low, &config.predNbrRange1Low,
                          &config.predNbrRange2Low})
            *low = {-15, -15, -15};
        for (auto* high : {&config.predNbrGainB, &config.predNbrRange0High,
                           &config.predNbrRange1High, &config.predNbrRange2High})
            *high = {15, 15, 15};
    }
    config.rgFullWidth = number != 2;
    if (portrait) {
        config.gmsEnable = 0;
        config.gmsParamA = 7, config.gmsParamB = 5;
        // The search window now comes from the cameras' geometry, which is what gives the margins
        // set below their effect.
        config.searchFromGeometry = true;
        config.predictionOption = false;
        config.rgCtrlA = 3, config.rgCtrlB = 1, config.rgCtrlC = 0;
        config.rgLimitA = 15, config.rgFlagB = 0, config.rgLimitC = 2, config.rgLimitD = 4;
    }
    if (number == 12) {
        config.searchMarginX = 2, config.searchMarginY = 8;
        config.rgNibble = {0, 7, 0, 7, 10, 7, 0, 7};
    }
    if (number == 13) {
        config.searchMarginX = config.searchMarginY = 35;
        // Without prediction, the matrices, neighbour limits and prediction lenses are not
        // produced at all.
        config.predictionEnable = false;
    }
    return config;
}

constexpr auto all_presets() {
    std::array<PCEDepthConfig, depth_preset_count> all;
    // Fills every element, as a constant expression may not copy one left unset.
    for (std::uint8_t i = 0; i < depth_preset_count; ++i)
        all[i] = configuration(i);
    return all;
}

} // namespace

// Guarantees that the table is ready before any code runs, including other static initialisers.
constinit const std::array<PCEDepthConfig, depth_preset_count> depthPresets = all_presets();
