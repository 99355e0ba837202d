#pragma once
// The records in which a channel tells about its camera and the sensor's configurations. Rates and
// gains have 8 fraction bits; pools are named as cisp_pool_id() does.

#include "camera/wire/command_header.h"

/// What a pool's buffers have to be like.
struct sCIspPoolNeeds {
    std::uint32_t id = 0, size = 0, alignment = 0, strideDivider = 0;
};

struct sCIspCmdChInfoGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t sensorPresent = 0, configCount = 0;
    std::uint32_t sensorId = 0, mipiFreqCount = 0, pixFreqCount = 0;
    std::uint32_t focusPresent = 0, focusId = 0;
    std::uint32_t firstPixel = 0, testPatternCount = 0, nvmSize = 0;
    std::uint32_t capabilities = 0; ///< bits 0 to 2: autofocus, and two kinds of position sensor
    std::uint32_t moduleId = 0, nvmRevision = 0;
    std::uint32_t strobePresent = 0, strobeId = 0, strobeDuration = 0;
    std::uint32_t oisPresent = 0;
    std::uint16_t integratorId = 0, lensId = 0, actuatorId = 0, driverId = 0;
    std::uint32_t nvStoragePresent = 0;
    std::uint32_t minBufferCount = 0, maxBufferCount = 0; ///< that a pool should get
    std::uint32_t oisId = 0;
    sCIspPoolNeeds metaData = {}, faces = {};
    std::uint8_t moduleSerial[8] = {};
    std::uint32_t calValid = 0, absCalValid = 0, dualCalMode = 0, colorType = 0;
    std::uint16_t sensorRevision = 0;
    char moduleSerialString[18] = {};
    std::uint32_t ledPresent = 0;
    std::uint32_t stillMetaDataPool = 0;
    std::uint16_t cameraBuild = 0;
    std::uint16_t hasProjector = 0;
    std::uint32_t reserved = 0;
    std::uint16_t maxAnalogGain = 0;
    std::uint32_t secondaryRawSize = 0;
    std::uint16_t ircfId = 0;
    char strobeSerialString[18] = {};
    std::uint8_t moduleFlags[3] = {};
    std::uint32_t ispCapability = 0;
    std::uint8_t cameraProject = 0;
    std::uint32_t depthMetaDataPool = 0, depthMetaDataSize = 0;
    std::uint32_t versions[2] = {};
};
#define AT(field) (offsetof(sCIspCmdChInfoGet, field) - 12)
static_assert(AT(capabilities) == 0x24 && AT(integratorId) == 0x40 && AT(minBufferCount) == 0x4C);
static_assert(AT(metaData) == 0x58 && AT(moduleSerial) == 0x78 && AT(moduleSerialString) == 0x92);
static_assert(AT(stillMetaDataPool) == 0xA8 && AT(maxAnalogGain) == 0xB4 && AT(ircfId) == 0xBC);
static_assert(AT(ispCapability) == 0xD4 && AT(depthMetaDataPool) == 0xDC && AT(versions) == 0xE4);
#undef AT

struct sCIspCmdChCameraConfigGet {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t configuration = 0; ///< which one
    std::uint32_t width = 0, height = 0;
    std::uint16_t binningH = 0, binningV = 0;
    std::uint16_t maxFrameRate = 0, minFrameRate = 0;
    std::uint32_t renderedPool = 0;
    std::uint32_t outputAlignment[3] = {}, outputStrideDivider[3] = {};
    std::uint32_t rawPool = 0, rawAlignment = 0, rawStrideDivider = 0;
    std::uint32_t rawAuxPool = 0;
    std::uint32_t lineLength = 0;  ///< pixel clocks
    std::uint32_t frameLength = 0; ///< lines at the highest rate
    std::uint32_t rawFormat = 0;   ///< an eFEPixelFormat
    std::uint32_t binningModes = 0;
    std::uint32_t pixelClock = 0; ///< Hz
    std::uint32_t yccPool = 0, stillPool = 0;
    std::uint8_t isHDR = 0, isNonQuadra = 0;
    std::uint16_t flags = 0; ///< bit 0: a second, short exposure comes with each frame
    std::uint32_t secondRenderedPool = 0;
    std::uint32_t maxExposure = 0, minExposure = 0; ///< µs
    std::uint32_t isoBase = 0;
    std::uint16_t maxGain = 0;
    std::uint32_t renderedRawPool = 0, visionRawPool = 0;
    std::uint8_t fullHorizontalScaling = 0;
    sCIspRect imageRegion = {};
    std::uint16_t sifrBinning = 0, sifrInSensorSkip = 0;
    std::uint16_t dualStream = 0;
    std::uint16_t thumbnailWidth = 0, thumbnailHeight = 0, frameSizeStep = 0;
    std::uint32_t pixelMaxValue = 0;
};
#define AT(field) (offsetof(sCIspCmdChCameraConfigGet, field) - 12)
static_assert(AT(renderedPool) == 0x14 && AT(rawPool) == 0x30 && AT(binningModes) == 0x4C);
static_assert(AT(isHDR) == 0x5C && AT(minExposure) == 0x68 && AT(renderedRawPool) == 0x74);
static_assert(AT(imageRegion) == 0x80 && AT(dualStream) == 0x94 && AT(pixelMaxValue) == 0x9C);
#undef AT

/// About the configuration that is selected. Binning modes, the scaling flag and what follows
/// `sifrInSensorSkip` stay as they were sent.
struct sCIspCmdChCameraConfigCurrentGet : sCIspCmdChCameraConfigGet {
    static constexpr std::size_t least = 12;
};
