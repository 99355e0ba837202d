#pragma once

#include <cstddef>
#include <cstdint>

// Words for the sub-processors' programs. The firmware only passes them on.
struct MIREL_TUNING_BLOCK {
    uint32_t shared[52];
    uint32_t intra[313];
};
static_assert(sizeof(MIREL_TUNING_BLOCK) == 1460);

// What a session asks of rate control and of the QPs within a frame.
struct MIREL_FW_RC_PARAMS {
    uint32_t ui32Bitrate;
    uint32_t ui32IdrPeriod; // frames; 1: intra frames only
    uint32_t keyInterval;   // 1/10000 s, 0: key frames are counted in frames
    uint8_t bAllowFrameReordering;
    uint32_t TotalNumberOfFrames;
    uint32_t ui32AverageNonDroppableFrameRate;
    uint32_t ui32ExpectedFrameRate;
    uint32_t ui32RCFlag; // RateControlMode; with 0 the host also manages references and headers
    uint8_t bEnableQPMod;
    uint8_t bEnableQPModChroma;
    uint8_t bEnableLamdaMod;
    uint8_t vQPMod;
    uint8_t lvQPMod;
    uint8_t deRQPMod;
    uint8_t bMacroblockHistory; // H.264: a frame reads what the one before left in historyBuffers
    uint8_t bQPModOption;
    uint8_t bEnableQPModRefresh;
    uint8_t bUseCAVLCBits;
    uint8_t bUseFrameDrop;
    uint8_t bFlatAreaLowQpEn;
    uint8_t faQPModOption;
    uint8_t bPerceptualQualityOptimization;
    uint8_t bLowerQP4MbEn;
    uint32_t eStaticAreasLowQpSel;
    uint32_t RealTimeClient;
    uint32_t SoftMinQP;
    uint32_t SoftMaxQP;
    uint32_t softMinQpEnable;
    uint32_t softMaxQpEnable;
    uint32_t ME_FullPelLambda;
    uint32_t ME_SubPelLambda;
    uint32_t ME_LowResLambda;
    uint32_t MD_InterLambda;
    uint32_t MD_IntraLambda;
    uint32_t MD_IntraOffset;
    uint32_t usageMode; // 1: a whole header for every slice
    uint32_t ui32InitialQpI;
    uint32_t ui32InitialQpP;
    uint32_t ui32InitialQpB;
    MIREL_TUNING_BLOCK TuningBlock;
    uint32_t refPatternCounts[3];
    uint32_t reserved1584;
};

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
    uint32_t CodedBufferAux[3]; // H.265: the two transcode units' buffers, and the size of each
    uint32_t p_apscoded_dataHeader[5];
    uint32_t lowResolutionPictures[2][17]; // quarter-size copies for the low-resolution search
    uint8_t reserved2CC[0x27D0];
    uint32_t historyBuffers[2]; // 16 bytes for each macroblock
    uint32_t p_apsSrcNbrInfo;
    uint32_t p_apsSrcNbrPixels;
    uint32_t p_apsSrcNbrData;
    uint32_t p_apsCavlc[4][2]; // symbols between pipe and transcode, by channel and context
    uint32_t p_apsCavlcSize[4][2];
    uint32_t HeaderBufferAddr; // takes the parameter sets
    uint32_t HeaderBufferSize;
    uint32_t verbose;
    uint8_t bDisableIntra4x4;
    uint8_t bDisableIntra8x8;
    uint8_t bDisableIntra16x16;
    uint8_t bRestrictInter4x4;
    uint16_t search_range;
    uint8_t disable_skip_mode;
    uint8_t disable_intra_mode;
    uint8_t enable_IPCM_in_IntraSlice;
    uint8_t bFeatureOption;
    uint8_t bSkipThrdEn;
    uint8_t no_bipred;
    uint8_t pix_pck;
    uint8_t bEnableLowResME;
    uint8_t bGlobalMotionEn;  // also: the second motion unit works
    uint8_t bPipeStartOption; // the sub-processors' programs are loaded at every start
    uint32_t mode_8x8_transform;
    uint16_t skip_mode;
    uint16_t skip_coeff_cancel;
    uint16_t qcoeff_cancel;
    uint32_t MdOption;
    uint32_t numFPCPUCand;
    uint32_t visible_offx, visible_offy, visible_width, visible_height;
    uint32_t sao_enb_config;
    uint32_t sao_rdd_off_offset_luma;
    uint32_t sao_rdd_off_offset_chroma;
    uint32_t sao_eo_bo_offset_config;
    uint32_t input_bitdepth;
    uint32_t ltr_refidx;
    uint32_t long_term_ref;
    uint32_t max_num_ref_frames; // H.264 takes its sequence parameter set's
    uint32_t MdSearchOption;     // H.264: roundingOffsetMode
    uint32_t McpuOption;
    uint32_t LowResOption; // H.265: prediction weights follow from the search
    uint32_t RpsOption;
    uint32_t SaoRddOverrides[15];
    struct {
        uint8_t compressedSource;
        uint8_t compressedReferences;
        uint8_t compressionLevel;
        uint8_t concurrentStitching; // H.265: a task joins the rows while the units still run
    } PipeFlags;
    uint32_t pps_ids[9];
    uint32_t num_pps;
    uint8_t bContextRows; // H.265: a run for each slice, and each is reported
    uint32_t lookaheadDepth;
    uint32_t FormatWord;
    uint16_t HierParam1;
    uint16_t HierParam2;
    uint8_t bHierRef;
    uint8_t LrmeFlags[3];
    uint8_t reserved2BDC;
    uint8_t bDataRateLimit;
    MIREL_FW_RC_PARAMS rc;
};
static_assert(offsetof(MIREL_VIDEO_PARAMS, p_apsReconPictures) == 0x24);
static_assert(offsetof(MIREL_VIDEO_PARAMS, p_apsCoded) == 0x1FC);
static_assert(offsetof(MIREL_VIDEO_PARAMS, p_apscoded_dataHeader) == 0x230);
static_assert(offsetof(MIREL_VIDEO_PARAMS, historyBuffers) == 10908);
static_assert(offsetof(MIREL_VIDEO_PARAMS, HeaderBufferAddr) == 10992);
static_assert(offsetof(MIREL_VIDEO_PARAMS, search_range) == 11008);
static_assert(offsetof(MIREL_VIDEO_PARAMS, bEnableLowResME) == 11017);
static_assert(offsetof(MIREL_VIDEO_PARAMS, qcoeff_cancel) == 11028);
static_assert(offsetof(MIREL_VIDEO_PARAMS, MdSearchOption) == 11088);
static_assert(offsetof(MIREL_VIDEO_PARAMS, PipeFlags) == 11164);
static_assert(offsetof(MIREL_VIDEO_PARAMS, bContextRows) == 11208);
static_assert(offsetof(MIREL_VIDEO_PARAMS, bDataRateLimit) == 11229);
static_assert(offsetof(MIREL_VIDEO_PARAMS, rc) == 11232);
static_assert(offsetof(MIREL_VIDEO_PARAMS, rc.ui32RCFlag) == 11260);
static_assert(offsetof(MIREL_VIDEO_PARAMS, rc.bLowerQP4MbEn) == 11278);
static_assert(offsetof(MIREL_VIDEO_PARAMS, rc.SoftMinQP) == 11288);
static_assert(offsetof(MIREL_VIDEO_PARAMS, rc.TuningBlock) == 11344);
static_assert(sizeof(MIREL_VIDEO_PARAMS) == 12820);
