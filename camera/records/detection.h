#pragma once
// What algorithm control exchanges with the filters that find faces and key points.

#include "camera/records/geometry.h"
#include "camera/records/host_metadata.h"

/// Y, U and V of level 0, three that the detector derives from them, and Y of level 1.
inline constexpr std::size_t FD_MAP_TOT = 7;

/// The settings of the face detector's pre-processing, for maps of one size.
struct sFDPreConfig {
    std::uint32_t unused[28];
    std::uint32_t control; ///< 19 bits
    std::uint32_t unused2[9];
    std::uint8_t coefK, unused3[375];
    std::uint16_t id;
    std::uint32_t mapWidth, mapHeight, unused4;
};
static_assert(sizeof(sFDPreConfig) == 544 && offsetof(sFDPreConfig, coefK) == 152 &&
              offsetof(sFDPreConfig, id) == 528);

/// At the start of a buffer of maps.
struct sFDMapHeader {
    static constexpr std::size_t room = 192;

    const std::byte *map[FD_MAP_TOT], *end;
    std::uint64_t timestamp;
    std::uint32_t channel, frameCount;
    sBTRect region; ///< of the source
    sSize16 srcSize, mapSize, map2Size;
    std::uint16_t preConfigId;
    std::uint32_t variance;
};
static_assert(sizeof(sFDMapHeader) <= sFDMapHeader::room);

/// What the key-point filter wants for the frames to come, and what it has worked that out from.
struct sKeypointSetting {
    std::uint32_t configId;
    std::uint16_t threshold[25], frameThreshold[25]; ///< by tile
    std::uint8_t responseShift, keyOutShift, frameResponseShift, frameKeyOutShift;
};
static_assert(sizeof(sKeypointSetting) == 108);

/// The beginning of the host's section: how a frame's key points are looked for.
struct sCIspMetaDataSharedKeypoints {
    static constexpr std::size_t section = CISP_META_DATA_KEYPOINTS;

    std::uint32_t version;
    std::uint8_t enable;
    sBTRect region; ///< in the sensor's crop
    std::uint8_t globalLUT[65], unused[15];
    std::uint8_t responseShift, keyOutShift;
    std::uint16_t threshold[25], unused2;
    sSize16 tileStart, tileSize, size;
    sSize16 gridStart, gridCell, gridCells;
};
static_assert(offsetof(sCIspMetaDataSharedKeypoints, responseShift) == 104 &&
              offsetof(sCIspMetaDataSharedKeypoints, tileStart) == 158 &&
              offsetof(sCIspMetaDataSharedKeypoints, gridCells) == 178);
