#pragma once
// What a master's block tells of the frames that its slaves have taken at the same time.

#include "camera/records/geometry.h"
#include "camera/records/host/metadata.h"

inline constexpr std::size_t MAX_NUM_SLAVES = 3;

/// Copies from the slave's own sections, where they are explained. A word that has no name there
/// goes by its position in the input section.
struct sCIspMetaDataSlave {
    std::uint16_t valid;
    std::uint16_t blackLevelRangeGain;
    std::uint32_t input520, input592;
    std::uint32_t iso, noiseModel[3];
    std::uint32_t input420;
    sSize16 size;
    std::uint32_t baseIso;
    sSize16 outputSize;
    std::uint16_t gainAnalog, gainDigi, gainSensor;
    std::uint8_t fullyProcessed; ///< its frames are made into pictures
    std::uint8_t strobeRequest;
    std::uint32_t exposureTime;
    std::uint16_t oneShot, exposureBias;
    std::uint32_t sceneBrightness, gainCapped, luxLevel;
    std::uint32_t focusStatus;
    std::uint32_t aeStable; ///< the master's
    std::uint16_t lensPosition;
    std::uint32_t focusActivity;
    std::int32_t focusRegionType;
    std::uint16_t focusRegions[3][4];
    std::uint32_t input524, input528, input612, input616;
    std::uint32_t oisMode;
    std::uint8_t reserved136[44];
    std::uint32_t previousFocusActivity;
    std::uint8_t reserved184[214];
    std::uint16_t channel;
    std::uint32_t gainDigi32;
};
static_assert(offsetof(sCIspMetaDataSlave, exposureTime) == 52 &&
              offsetof(sCIspMetaDataSlave, input524) == 116 &&
              offsetof(sCIspMetaDataSlave, previousFocusActivity) == 180 &&
              sizeof(sCIspMetaDataSlave) == 404);

struct sCIspMetaDataSharedMultiSlave {
    static constexpr eCIspMetaDataSection section = CISP_META_DATA_SLAVE;

    sCIspMetaDataSlave slaves[MAX_NUM_SLAVES];
    std::uint32_t numSlaves;
};
static_assert(sizeof(sCIspMetaDataSharedMultiSlave) == host_sections[CISP_META_DATA_SLAVE].size);
