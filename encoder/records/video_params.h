#pragma once

#include <cstddef>
#include <cstdint>

// The part of the host's session set-up that both codecs read alike. Addresses are the device's;
// the first index of the picture buffers is the pass (1 when look-ahead has coded the frame
// before).
struct MIREL_VIDEO_PARAMS {
    uint32_t ui32Width;
    uint32_t ui32Height;
    uint32_t EnableSelStatsFlags;
    uint8_t bEnableFwOverride;
    uint8_t bEnableMBInputCtrl;
    uint8_t bEnableContextSwitchInTheMiddleOfAFrame;
    uint8_t bDisableBinCountsInNALunitCheck;
    uint32_t MaxMvsPer2Mb;
    uint32_t MaxSubMbRectSize;
    uint32_t BFrames;
    uint8_t bFrameTypeOption;
    uint32_t LowDelay;
    uint32_t p_apsReconPictures[2][17][2]; // luma, chroma
    uint32_t coLocatedBuffers[2][17];      // motion data that each of them leaves
    uint32_t auxiliaryBuffers[2][8];       // two sets, used in turn with bEnableLowResME
    uint32_t p_apsCoded[5];
    uint32_t p_apsCodedSize[5];
    uint32_t CodedBufferAux[3];
    uint32_t p_apscoded_dataHeader[5];
    uint32_t lowResolutionPictures[2][17]; // quarter-size copies for the low-resolution search
};
static_assert(offsetof(MIREL_VIDEO_PARAMS, p_apsReconPictures) == 0x24);
static_assert(offsetof(MIREL_VIDEO_PARAMS, p_apsCoded) == 0x1FC);
static_assert(offsetof(MIREL_VIDEO_PARAMS, p_apscoded_dataHeader) == 0x230);
