#pragma once
// The section of the host's block that tells how a frame's depth was measured: with which reference
// and registers, and by which calibration. Whoever turns disparities into points needs it.

#include "camera/records/host/metadata.h"

#pragma pack(push, 4)

/// What two cameras have measured.
struct sCIspMetaDataSharedDepthPair {
    std::uint32_t measured; ///< 1: the front cameras have
    std::uint32_t matches;
    // How the colour camera's calibration was last mended.
    std::uint16_t gmcState;
    std::int16_t gmcResult;
    std::byte gmcReport[24];
    double scoreBefore, scoreAfter; ///< pixels
    std::int16_t gmcStatus;
    std::int16_t shiftX, shiftY; ///< of one picture against the other
    std::uint16_t reserved;
    std::uint32_t shift[6]; ///< the rest of sShiftParams
};

struct sCIspMetaDataSharedDepth {
    static constexpr eCIspMetaDataSection section{44};
    static constexpr std::uint32_t current_format = 0x11007;

    /// A lens: its focal length in millimetres, its centre in pixels.
    struct Lens {
        double focalLength, centre[2];
    };

    std::uint32_t format;
    std::int16_t reference; ///< its number, and 1000 times the property that chooses one
    std::uint16_t reserved0;
    std::uint32_t referenceType; ///< of its data file
    std::int16_t registers;      ///< eCPDERegsType, and 1000 times the property that changes them
    std::uint16_t gridWidth, gridHeight; ///< of the matching
    std::uint16_t reserved1;
    float processingScale;
    std::uint32_t matches; ///< cells

    // How the projector's calibration was last mended.
    std::int16_t gmcState, gmcResult;
    std::byte gmcReport[24];
    double scoreBefore, scoreAfter; ///< pixels
    std::int16_t gmcStatus;
    std::int16_t rgbIrMiState;

    std::int16_t safe;     ///< 1: nothing covers the camera
    std::uint16_t checked; ///< the pattern of a probing frame was looked for,
    std::uint16_t found;   ///< and was there
    std::int16_t answer;

    std::uint16_t hasFace;
    std::uint16_t reserved2;
    std::uint32_t face[4]; ///< x, y, width, height
    std::uint32_t faceDepth;

    Lens ir, color;
    double colorR[9], colorT[3], projectorR[9], projectorT[3]; ///< as in the calibration
    /// One over the distance in metres is the first, plus the second times a normalised disparity.
    double disparityOffset, disparityScale;

    sCIspMetaDataSharedDepthPair pair;
    std::uint8_t complete;
    std::uint8_t reserved3[3];
};

#pragma pack(pop)

static_assert(sizeof(sCIspMetaDataSharedDepth) == host_sections[44].size);
static_assert(offsetof(sCIspMetaDataSharedDepth, scoreBefore) == 56);
static_assert(offsetof(sCIspMetaDataSharedDepth, face) == 88);
static_assert(offsetof(sCIspMetaDataSharedDepth, colorR) == 156);
static_assert(offsetof(sCIspMetaDataSharedDepth, pair) == 364);
static_assert(offsetof(sCIspMetaDataSharedDepth, pair.shiftX) == 418);
static_assert(offsetof(sCIspMetaDataSharedDepth, complete) == 448);
