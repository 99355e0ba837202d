#pragma once

#include <cstddef>
#include <cstdint>

// Device addresses of one reference list, by reference index.
struct PICMGMT_REFERENCE_LIST {
    uint32_t lumaMsb[4];
    uint32_t lumaLsb[4];
    uint32_t chromaMsb[4];
    uint32_t chromaLsb[4];
    uint32_t lowResolution[4];
};

// What the pipe is programmed from: it comes with the host's encode command, the firmware completes
// it. Named here is what concerns reference pictures.
struct MIREL_PICMGMT_PARAMS {
    uint8_t reserved0[0x724];
    PICMGMT_REFERENCE_LIST l0;
    PICMGMT_REFERENCE_LIST l1;
    uint8_t reserved7C4[0x30];
    uint32_t reconstructedLumaMsb;
    uint32_t reconstructedLumaLsb;
    uint32_t reconstructedChromaMsb;
    uint32_t reconstructedChromaLsb;
    uint32_t coLocatedBuffer; // the reconstructed picture's motion data
    uint8_t reserved808[0x94];
    uint32_t reconstructedLowResolution;
    uint8_t reserved8A0[0x20];
    uint32_t frameNumber;
    uint32_t frameType; // FrameType
    uint8_t reserved8C8[0x2B0];
};
static_assert(offsetof(MIREL_PICMGMT_PARAMS, l0) == 0x724);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, l1) == 0x774);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, reconstructedLumaMsb) == 0x7F4);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, coLocatedBuffer) == 0x804);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, reconstructedLowResolution) == 0x89C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, frameNumber) == 0x8C0);
static_assert(sizeof(MIREL_PICMGMT_PARAMS) == 2936);
