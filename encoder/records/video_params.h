#pragma once

#include <cstddef>
#include <cstdint>

/// Words for the sub-processors' programs. The firmware only passes them on.
struct MIREL_TUNING_BLOCK {
    std::uint32_t shared[52];
    std::uint32_t intra[313];
};
static_assert(sizeof(MIREL_TUNING_BLOCK) == 1460);

/// What a session asks of rate control and of the QPs within a frame.
struct MIREL_FW_RC_PARAMS {
    std::uint32_t ui32Bitrate;
    std::uint32_t ui32IdrPeriod; ///< frames; 1: intra frames only
    std::uint32_t keyInterval;   ///< 1/10000 s, 0: key frames are counted in frames
    std::uint8_t bAllowFrameReordering;
    std::uint32_t TotalNumberOfFrames;
    std::uint32_t ui32AverageNonDroppableFrameRate;
    std::uint32_t ui32ExpectedFrameRate;
    std::uint32_t
        ui32RCFlag; ///< RateControlMode; with 0 the host also manages references and headers
    std::uint8_t bEnableQPMod;
    std::uint8_t bEnableQPModChroma;
    std::uint8_t bEnableLamdaMod;
    std::uint8_t vQPMod;
    std::uint8_t lvQPMod;
    std::uint8_t deRQPMod;
    std::uint8_t
        bMacroblockHistory; ///< H.264: a frame reads what the one before left in historyBuffers
    std::uint8_t bQPModOption;
    std::uint8_t bEnableQPModRefresh;
    std::uint8_t bUseCAVLCBits;
    std::uint8_t bUseFrameDrop;
    std::uint8_t bFlatAreaLowQpEn;
    std::uint8_t faQPModOption;
    std::uint8_t bPerceptualQualityOptimization;
    std::uint8_t bLowerQP4MbEn;
    std::uint32_t eStaticAreasLowQpSel;
    std::uint32_t RealTimeClient;
    std::uint32_t SoftMinQP;
    std::uint32_t SoftMaxQP;
    std::uint32_t softMinQpEnable;
    std::uint32_t softMaxQpEnable;
    std::uint32_t ME_FullPelLambda;
    std::uint32_t ME_SubPelLambda;
    std::uint32_t ME_LowResLambda;
    std::uint32_t MD_InterLambda;
    std::uint32_t MD_IntraLambda;
    std::uint32_t MD_IntraOffset;
    std::uint32_t usageMode; ///< 1: a whole header for every slice
    std::uint32_t ui32InitialQpI;
    std::uint32_t ui32InitialQpP;
    std::uint32_t ui32InitialQpB;
    MIREL_TUNING_BLOCK TuningBlock;
    std::uint32_t refPatternCounts[3];
    std::uint32_t reserved1584;

    std::uint32_t FrameRate() const { return ui32ExpectedFrameRate ? ui32ExpectedFrameRate : 30; }
};

/// The part of the host's session set-up that both codecs read alike. Addresses are the device's;
/// the first index of the picture buffers is the pass (1 when look-ahead has coded the frame
/// before).
struct MIREL_VIDEO_PARAMS {
    std::uint32_t ui32Width;
    std::uint32_t ui32Height;
    std::uint32_t EnableSelStatsFlags;
    std::uint8_t bEnableFwOverride;
    std::uint8_t bEnableMBInputCtrl;
    std::uint8_t bEnableContextSwitchInTheMiddleOfAFrame;
    std::uint8_t bDisableBinCountsInNALunitCheck;
    std::uint32_t MaxMvsPer2Mb;
    std::uint32_t MaxSubMbRectSize;
    std::uint32_t BFrames;
    std::uint8_t bFrameTypeOption;
    std::uint32_t LowDelay;
    std::uint32_t p_apsReconPictures[2][17][2]; ///< luma, chroma
    std::uint32_t coLocatedBuffers[2][17];      ///< motion data that each of them leaves
    std::uint32_t auxiliaryBuffers[2][8];       ///< two sets, used in turn with bEnableLowResME
    std::uint32_t p_apsCoded[5];
    std::uint32_t p_apsCodedSize[5];
    std::uint32_t
        CodedBufferAux[3]; ///< H.265: the two transcode units' buffers, and the size of each
    std::uint32_t p_apscoded_dataHeader[5];
    std::uint32_t lowResolutionPictures[2]
                                       [17]; ///< quarter-size copies for the low-resolution search
    std::uint8_t reserved2CC[0x27D0];
    std::uint32_t historyBuffers[2]; ///< 16 bytes for each macroblock
    std::uint32_t p_apsSrcNbrInfo;
    std::uint32_t p_apsSrcNbrPixels;
    std::uint32_t p_apsSrcNbrData;
    std::uint32_t p_apsCavlc[4][2]; ///< symbols between pipe and transcode, by channel and context
    std::uint32_t p_apsCavlcSize[4][2];
    std::uint32_t HeaderBufferAddr; ///< takes the parameter sets
    std::uint32_t HeaderBufferSize;
    std::uint32_t verbose;
    std::uint8_t bDisableIntra4x4;
    std::uint8_t bDisableIntra8x8;
    std::uint8_t bDisableIntra16x16;
    std::uint8_t bRestrictInter4x4;
    std::uint16_t search_range;
    std::uint8_t disable_skip_mode;
    std::uint8_t disable_intra_mode;
    std::uint8_t enable_IPCM_in_IntraSlice;
    std::uint8_t bFeatureOption;
    std::uint8_t bSkipThrdEn;
    std::uint8_t no_bipred;
    std::uint8_t pix_pck;
    std::uint8_t bEnableLowResME;
    std::uint8_t bGlobalMotionEn;  ///< also: the second motion unit works
    std::uint8_t bPipeStartOption; ///< the sub-processors' programs are loaded at every start
    std::uint32_t mode_8x8_transform;
    std::uint16_t skip_mode;
    std::uint16_t skip_coeff_cancel;
    std::uint16_t qcoeff_cancel;
    std::uint32_t MdOption;
    std::uint32_t numFPCPUCand;
    std::uint32_t visible_offx, visible_offy, visible_width, visible_height;
    std::uint32_t sao_enb_config;
    std::uint32_t sao_rdd_off_offset_luma;
    std::uint32_t sao_rdd_off_offset_chroma;
    std::uint32_t sao_eo_bo_offset_config;
    std::uint32_t input_bitdepth;
    std::uint32_t ltr_refidx;
    std::uint32_t long_term_ref;
    std::uint32_t max_num_ref_frames; ///< H.264 takes its sequence parameter set's
    std::uint32_t MdSearchOption;     ///< H.264: the mode of the rounding offsets
    std::uint32_t McpuOption;
    std::uint32_t LowResOption; ///< H.265: prediction weights follow from the search
    std::uint32_t RpsOption;
    std::uint32_t SaoRddOverrides[15];
    struct {
        std::uint8_t compressedSource;
        std::uint8_t compressedReferences;
        std::uint8_t compressionLevel;
        std::uint8_t
            concurrentStitching; ///< H.265: a task joins the rows while the units still run
    } PipeFlags;
    std::uint32_t pps_ids[9];
    std::uint32_t num_pps;
    std::uint8_t bContextRows; ///< H.265: a run for each slice, and each is reported
    std::uint32_t lookaheadDepth;
    std::uint32_t FormatWord;
    std::uint16_t HierParam1;
    std::uint16_t HierParam2;
    std::uint8_t bHierRef;
    std::uint8_t LrmeFlags[3];
    std::uint8_t reserved2BDC;
    std::uint8_t bDataRateLimit;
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
