#pragma once
// The sections of the host's block that the lens's driver fills: each sample of its loops, and what
// they were like during a frame. Rows are read as in rows.inc. Places, heights and drives have 8
// fraction bits of a µm where they are integers.

#include "camera/records/host/sections.h"

inline constexpr std::size_t CISP_LENS_MAX_SAMPLES = 510;

struct sOisLogEntry {
    sWordPair timeCode;
    std::int32_t target[2];
    std::uint16_t hall[2], drive[2]; ///< codes
    std::int32_t position[2];
    std::uint16_t status, reserved34;
    std::int32_t
        device[10]; ///< of the chip's driver; during a script the last four are disturbances
    std::uint16_t powerRegister, reserved78;
};
static_assert(sizeof(sOisLogEntry) == 80 && offsetof(sOisLogEntry, device) == 36);

struct sApsLogEntry {
    sWordPair timeCode;
    std::int32_t target, position;
    std::int16_t west, east; ///< the sensors' codes
    std::int16_t temperature, lensTemperature;
    std::int32_t device0[2]; ///< words 0 and 1 of the chip's driver's own sample
    std::int32_t out, drive;
    std::int16_t current;
    std::uint16_t reserved;
    std::int32_t device2[9]; ///< from word 2 on
    std::int32_t device12[2];
    std::int32_t limitedTarget;
    std::int32_t unfiltered;
    std::int32_t device11;
};
static_assert(sizeof(sApsLogEntry) == 100);
static_assert(offsetof(sApsLogEntry, device2) == 44 && offsetof(sApsLogEntry, device11) == 96);

struct sApsReducedLogEntry {
    sWordPair timeCode;
    std::int32_t focusPosition; ///< 16 fraction bits
};

/// How the bandwidth of the stabiliser was with a motion sample.
struct sMotionSampleExtension {
    std::int32_t bandwidth[3];
    std::uint32_t reserved[4];
};

/// The place for a section's next sample, or null when it is full.
template <typename Log>
auto* NextEntry(Log& log) {
    return log.count < std::size(log.entries) ? &log.entries[log.count++] : nullptr;
}

// clang-format off
#include "camera/records/rows.inc"

struct sCIspMetaDataSharedOis {
    SECTION(sCIspMetaDataSharedOis, CISP_META_DATA_OIS);
    static constexpr u16 currentVersion = 4;
    FIXED(     0, lens, u16,                         version);
    FIXED(     2, lens, u16,                         count);
    FIXED(     4, lens, u16,                         motionCount);
    FREE(      6, 8);
    FIXED(     8, lens, sOisLogEntry[CISP_LENS_MAX_SAMPLES],    entries);
    FIXED( 40808, lens, sMotionSample[CISP_MOTION_MAX_SAMPLES], motion);
    FIXED( 51808, lens, sMotionSampleExtension[CISP_MOTION_MAX_SAMPLES], extensions);
};

struct sCIspMetaDataSharedAps {
    SECTION(sCIspMetaDataSharedAps, CISP_META_DATA_APS);
    static constexpr u16 currentVersion = 5;
    FIXED(     0, lens, u16,                         version);
    FIXED(     2, lens, u16,                         count);
    FIXED(     4, lens, sApsLogEntry[CISP_LENS_MAX_SAMPLES],    entries);
    FIXED( 51004, lens, u32,                         startupStatus); ///< what the start's calibration has found
};

struct sCIspMetaDataSharedApsReduced {
    SECTION(sCIspMetaDataSharedApsReduced, CISP_META_DATA_APS_REDUCED);
    static constexpr u16 currentVersion = 1;
    FIXED(     0, lens, u16,                         version);
    FIXED(     2, lens, u16,                         count);
    FIXED(     4, lens, sApsReducedLogEntry[CISP_LENS_MAX_SAMPLES], entries);
};

/// How the device moved during a frame.
struct sCIspMetaDataSharedMotionStats {
    SECTION(sCIspMetaDataSharedMotionStats, CISP_META_DATA_MOTION_STATS);
    static constexpr u16 currentVersion = 4;
    FIXED(     0, lens, u16,   version);
    FIXED(     2, lens, u16,   valid);
    FIXED(     4, lens, float, accelerationDeviation); ///< g
    FIXED(     8, lens, float, accelerationMax);
    FIXED(    12, lens, float, accelerationMin);
    FIXED(    16, lens, float, rotationDeviation);
    FIXED(    20, lens, float, rotationMax);
    FIXED(    24, lens, float, rotationMin);
    FIXED(    28, lens, u32,   orientation);           ///< 4, 2: x points down or up; 3, 1: y; 5, 6: z; 0: none
};

struct sCIspMetaDataSharedApsStats {
    SECTION(sCIspMetaDataSharedApsStats, CISP_META_DATA_APS_STATS);
    static constexpr u16 currentVersion = 7;
    FIXED(     0, lens, u16,   version);
    FIXED(     2, lens, u16,   isClosedLoop);
    FIXED(     4, lens, float, positionDeviation);     ///< µm, as are these heights
    FIXED(     8, lens, float, positionMax);
    FIXED(    12, lens, float, positionMin);
    FIXED(    16, lens, float, errorDeviation);
    FIXED(    20, lens, float, errorMax);
    FIXED(    24, lens, float, positionMean);
    FIXED(    28, lens, float, westMean);              ///< codes
    FIXED(    32, lens, float, eastMean);
    FIXED(    36, lens, float, currentMean);           ///< mA
};

/// `radius` is the lens's way from the middle, in µm.
struct sCIspMetaDataSharedOisStats {
    SECTION(sCIspMetaDataSharedOisStats, CISP_META_DATA_OIS_STATS);
    static constexpr u16 currentVersion = 6;
    FIXED(     0, lens, u16,    version);
    FIXED(     2, lens, u16,    valid);
    FIXED(     4, lens, float,  radiusDeviation);
    FIXED(     8, lens, float,  errorDeviation);
    FIXED(    12, lens, float,  errorMax);
    FIXED(    16, lens, float,  radiusMax);
    FIXED(    20, lens, float,  radiusMin);
    FIXED(    24, lens, float,  stopDistanceMin);
    FIXED(    28, lens, u32[6], radiusCounts);         ///< below 90, 110, 130, 150, 175 µm, and others
    FIXED(    52, lens, float,  currentMean);
    FIXED(    56, lens, u32[2], oscillations);         ///< that electrostatic charge has caused
    // How the lens has followed changes of its target: samples, step and final error. The larger of
    // both axes counts.
    FIXED(    64, lens, u32[3], settling);             ///< the last
    FIXED(    76, lens, float[3], settlingMean);
    FIXED(    88, lens, u32[3], settlingMax);
};

#include "camera/records/rows_end.inc"
// clang-format on
