#pragma once
// What algorithm control exchanges with the filters that find faces and key points.

#include "camera/records/geometry.h"
#include "camera/records/host/metadata.h"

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

inline constexpr std::size_t KEYPOINT_TILES = 25, KEYPOINTS_MAX = 4096; ///< 5 rows of 5 tiles

/// At the start of a buffer with a frame's key points, each of which is a word (sKeyPointWord).
struct sVisionKeypointOutput {
    static constexpr std::size_t listRoom = 16'448; ///< behind this record

    std::uint32_t unused;
    std::uint32_t clipCount; ///< responses that were too large
    std::uint32_t keyCount;
    std::uint16_t tileCount[KEYPOINT_TILES], thresh[KEYPOINT_TILES];
    std::uint16_t startX, startY, blkX, blkY; ///< of the tiles
    std::uint8_t responseShift, keyOutShift;
    std::uint8_t boxShift;  ///< points are shown in boxes whose side is 16 pixels, so often halved
    std::uint32_t configId; ///< of the setting that they were found with
    std::uint32_t keyOutOffset; ///< of the list, from the end of this record
};
static_assert(sizeof(sVisionKeypointOutput) == 132 &&
              offsetof(sVisionKeypointOutput, thresh) == 62 &&
              offsetof(sVisionKeypointOutput, responseShift) == 120 &&
              offsetof(sVisionKeypointOutput, configId) == 124);

/// What the key-point filter wants for the frames to come, and what it has worked that out from.
struct sKeypointSetting {
    std::uint32_t configId;
    std::uint16_t threshold[KEYPOINT_TILES], frameThreshold[KEYPOINT_TILES];
    std::uint8_t responseShift = 9, keyOutShift = 5; ///< the detector begins with these
    std::uint8_t frameResponseShift, frameKeyOutShift;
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

struct sCIspKeypoint {
    std::uint16_t x, y;
    std::int32_t magnitude; ///< below 0: darker than what is around it
};

/// The whole section, with what has been found.
struct sCIspMetaDataSharedFoundKeypoints {
    static constexpr std::size_t section = CISP_META_DATA_KEYPOINTS;

    std::uint16_t settings[91]; ///< sCIspMetaDataSharedKeypoints
    std::uint16_t tileCount[KEYPOINT_TILES], unused[2];
    std::uint32_t clipCount, keyCount;
    sCIspKeypoint points[KEYPOINTS_MAX];
};
static_assert(offsetof(sCIspMetaDataSharedFoundKeypoints, tileCount) == 182 &&
              offsetof(sCIspMetaDataSharedFoundKeypoints, clipCount) == 236 &&
              offsetof(sCIspMetaDataSharedFoundKeypoints, points) == 244);
