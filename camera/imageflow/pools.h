/*
 * Lays out the graph's buffer pools as constant tables, so that a pool is added or resized by
 * editing a row. A row joins a pool's shape, or the identifier of a lent one, with the slots
 * through which filters reach it. Rows for the same slot exclude each other by their conditions,
 * as with the small and the large flash data. A size of 0 puts off the memory until a channel is
 * configured, when sizes.h supplies the arithmetic. Slots are pins, so their indices have to stay
 * below the pool counts in pins.h.
 */
#pragma once
// The pools of the graph: a channel's own, those that all channels share, and those that the host
// lends its buffers to.

#include "arch/tag.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"
#include "camera/records/metadata.h"

namespace imageflow {

using enum PoolRow::Number;
using enum PoolShape::Kind;

// The filter has a single pool pin in pin_counts, so 0 is the one valid index.
inline constexpr std::size_t CDHP_POOL_0 = 0;
// Sixteen bits, as that is what a shape keeps of an alignment. The VisSDetKey pool below uses it
// as well, so a change reaches more than raw frames.
inline constexpr std::uint16_t raw_alignment = CImageFlow::rawAlignment;
// A shape stores its count in one byte, so a number used in the tables must not exceed 255; a
// larger one would be cut without notice.
inline constexpr int raw_buffers = CImageFlow::rawBuffers, still_raw_buffers = 6;
// Room for each of the channels that may share a common raw pool to have as many buffers as it
// could have alone.
inline constexpr int common_raw_buffers = raw_buffers * MAX_CH_PER_COMMON_RAW_POOL;
// The first two size rows of fiske_pools. The count for hith serves the video flow's pool and the
// still flow's alike, so both change together.
inline constexpr int statistics_buffers = 10, hith_buffers = 10, focus_pixel_buffers = 7;
// Reference frames are discrete buffers of two planes each, whereas the 16 depth buffers belong to
// one static pool that all channels share.
inline constexpr int reference_frames = 2, face_maps = 5, depth_buffers = 16;
// Thumbnails and hue maps use the same count, as the two rows go in step: 12 of each for a channel
// alone, 36 of each in the shared pools.
inline constexpr int own_thumbnails = 12, common_thumbnails = 36;
// Both belong to discrete pools, whose memory comes buffer by buffer: three buffers in each
// side-by-side pool and five in each pyramid pool.
inline constexpr int side_by_side_buffers = 3, pyramid_buffers = 5;
/// As many as their pipe takes: an order for eight frames with both exposures sends them at once.
inline constexpr int stills_under_way = 16;

// clang-format off
// Shapes are {kind, buffers, size, alignment, stride, planes}.

/// A channel's own, in every generation.
inline constexpr PoolRow common_pools[] = {
    {FILTER_IC, PLAIN, "LocalRaw", {DISCRETE, raw_buffers, 0, raw_alignment},
     IMAGEFLOW_POOL(FILTER_IC, CIC_POOL_RAW_1)},
    {FILTER_IC, PLAIN, "ICMeta", {STATIC, 30, sizeof(sMetaData), 64},
     IMAGEFLOW_POOL(FILTER_IC, CIC_POOL_METADATA)},
    {FILTER_AE, ZERO, "AEFLASHDATA", {STATIC, channel_depth, 8008, 8},
     IMAGEFLOW_POOL(FILTER_AE, CAE_POOL_0), with_small_flash_data},
    {FILTER_AE, ZERO, "AEFLASHDATA", {STATIC, channel_depth, 8944, 8},
     IMAGEFLOW_POOL(FILTER_AE, CAE_POOL_0), with_large_flash_data},
    {FILTER_AWB, ZERO, "AWBMETADATA1", {STATIC, channel_depth + 4, 912, 8},
     IMAGEFLOW_POOL(FILTER_AWB, CAWB_POOL_0), with_awb},
    {FILTER_AF, ZERO, "AFMETADATA", {STATIC, channel_depth, 1144, 8},
     IMAGEFLOW_POOL(FILTER_AF, CAF_POOL_0)},
    {FILTER_LSC, ZERO, "LSCPool", {STATIC, 7, 157120, 8},
     IMAGEFLOW_POOL(FILTER_LSC, CLSC_POOL_0)},
    {FILTER_NONE, PLAIN, "DHPPool", {STATIC, 1, 256, 8},
     IMAGEFLOW_POOL(FILTER_DHP, CDHP_POOL_0)},
    {FILTER_TONECURVE, CHANNEL, "ToneCurvePool", {STATIC, channel_depth, 4644, 8},
     IMAGEFLOW_POOL(FILTER_TONECURVE, CTONECURVE_POOL_0), with_plain_tone_buffers},
    {FILTER_TONECURVE, CHANNEL, "ToneCurvePool", {STATIC, channel_depth + 1, 4644, 8},
     IMAGEFLOW_POOL(FILTER_TONECURVE, CTONECURVE_POOL_0), with_extra_tone_buffers},
    {FILTER_LTM, CHANNEL, "ltmPool", {STATIC, 12, 63376, 64},
     IMAGEFLOW_POOL(FILTER_LTM, CLTM_POOL_0), with_plain_tone_buffers},
    {FILTER_LTM, CHANNEL, "ltmPool", {STATIC, 13, 63376, 64},
     IMAGEFLOW_POOL(FILTER_LTM, CLTM_POOL_0), with_extra_tone_buffers},
    {FILTER_DPC, CHANNEL, "DpcPool", {STATIC, channel_depth, 4136, 64},
     IMAGEFLOW_POOL(FILTER_DPC, CDPCVEMRA_BUFFPOOL_PARAMS)},
    {FILTER_PDAF, ZERO, "PDAFMetadata", {STATIC, channel_depth, 30320, 8},
     IMAGEFLOW_POOL(FILTER_PDAF, CPDAF_BUFFERPOOL_PDAFMETADATA)},
};

/// A channel's own.
inline constexpr PoolRow fiske_pools[] = {
    {FILTER_IC, PLAIN, "StillLocalRaw", {DISCRETE, still_raw_buffers, 0, raw_alignment},
     IMAGEFLOW_POOL(FILTER_IC, CIC_POOL_RAW_SIFR)},
    {FILTER_IC, PLAIN, "FEPThumb", {STATIC, own_thumbnails, 0, 64},
     IMAGEFLOW_POOL(FILTER_IC, CIC_POOL_NON_IMAGE)},
    {FILTER_TIMEMACHINE, PLAIN, "HueMap", {STATIC, own_thumbnails, 0, 64},
     IMAGEFLOW_POOL(FILTER_TIMEMACHINE, CTIMEMACHINE_POOL_HUEMAP)},
    {FILTER_KEY, CHANNEL, "keyPool", {STATIC, channel_depth, 108, 64},
     IMAGEFLOW_POOL(FILTER_KEY, CKEYPOINT_POOL_0)},
    {FILTER_VIDEOFLOW, CHANNEL, "VFlowhithStat", {STATIC, hith_buffers, 0, 64},
     IMAGEFLOW_POOL(FILTER_VIDEOFLOW, VFLOWFISKE_BUFFER_POOL_HITH)},
    {FILTER_VIDEOFLOW, CHANNEL, "CTFRef", {DISCRETE, reference_frames, 0, 64, 0, 2},
     IMAGEFLOW_POOL(FILTER_VIDEOFLOW, VFLOWFISKE_BUFFER_POOL_CTF)},
    {FILTER_VIDEOFLOW, CHANNEL, "SFlowhithStat", {STATIC, hith_buffers, 0, 64},
     IMAGEFLOW_POOL(FILTER_STILLFLOW, VFLOWFISKE_BUFFER_POOL_HITH), with_still_flow},
    {FILTER_FESTAT, CHANNEL, "FEStatsAll", {STATIC, statistics_buffers, 0, statistics_alignment},
     IMAGEFLOW_POOL(FILTER_FESTAT, CFESTAT_POOL_STATS)},
    {FILTER_PDEPROC, CHANNEL, "KVZ", {STATIC, channel_depth, 32768, 64, 256},
     IMAGEFLOW_POOL(FILTER_PDEPROC, CPDEPROC_POOL_KVZ)},
};

/// A pool of the whole flow, and the slots in which every channel refers to it.
struct FlowPoolRow {
    // The pool's place among those of the whole flow. Enumerators with either prefix belong to
    // this one type.
    eImageFlowBuffPool index;
    // Names the entry in the message when the pool can't be made. IMAGEFLOW_INDEX derives it from
    // the index, so the two can't disagree.
    const char* check;
    // Follows the flow's name with no channel number, as the pool belongs to none: "SBSHigh" in a
    // flow named "Flow" makes "FlowSBSHigh".
    const char* suffix;
    // The counts here are plain numbers and never channel_depth, since no single channel's depth
    // applies to a shared pool.
    PoolShape shape;
    // At most two; an empty pin marks an unused place. The rows for FEPThumb and HueMap leave both
    // empty, so they name no slot that refers to the shared pool.
    std::array<Pin, 2> slots = {};
    // Independent of a size of 0: the PDE row has neither a tag nor a size, and gets its memory
    // later.
    MemorySource memory = {}; ///< the heap, unless a tag is given
    // Goes with a tag: the four rows that name shared memory have a text here, and the others
    // leave it null.
    const char* memory_check = nullptr;
};

// One index serves both because the two flows have equally many pool pins, 27 each in pin_counts.
// Index 3, for example, gives pool pin 3 of the video flow and pool pin 3 of the still flow.
constexpr std::array<Pin, 2> in_both_flows(std::size_t index) {
    return {pool(FILTER_VIDEOFLOW, index), pool(FILTER_STILLFLOW, index)};
}

// Supplies the first two members of a row, so index and check have to stay next to each other in
// this order. BUFFPOOL_HUEMAP becomes the enumerator and the text "buffPools[BUFFPOOL_HUEMAP]".
#define IMAGEFLOW_INDEX(index) index, "buffPools[" #index "]"
// Where a row gives a stride, the size is a whole number of lines and both have to change
// together: 114688 / 448 = 256 lines for DownScaleRaw, 9600 / 1600 = 6 for HPPGainGrid. The
// pyramids have four planes, one for each of the MAX_AUXSCL_PYR_LEVELS.
inline constexpr FlowPoolRow flow_pools[] = {
    {IMAGEFLOW_INDEX(BUFFPOOL_THUMBNAIL), "FEPThumb", {STATIC, common_thumbnails, 0, 64}},
    {IMAGEFLOW_INDEX(BUFFPOOL_TM_META), "TMMeta", {STATIC, stills_under_way, sizeof(sMetaData), 8},
     {pool(FILTER_TIMEMACHINE, CTIMEMACHINE_POOL_META)}},
    {IMAGEFLOW_INDEX(BUFFPOOL_HUEMAP), "HueMap", {STATIC, common_thumbnails, 0, 64}},
    {IMAGEFLOW_INDEX(BUFFPOOL_DPC_STAT), "VFlowDPCStat", {STATIC, 14, 16444, 64},
     in_both_flows(VFLOWFISKE_BUFFER_POOL_DPC_STAT)},
    {IMAGEFLOW_INDEX(BUFFPOOL_RGBHIST), "rgbHist2Tone", {STATIC, 6, 4096, 8},
     {pool(FILTER_ALGOCONTROL, CALGOCONTROL_POOL_RGBHIST)}},
    {IMAGEFLOW_INDEX(BUFFPOOL_STATIC_DPC), "staticDPC", {STATIC, 12, 2400, 64},
     {pool(FILTER_ALGOCONTROL, CALGOCONTROL_POOL_STATIC_DPC)}},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_VISSDET_KEY), "VFlowVisSDetKey",
     {STATIC, 12, 16580, raw_alignment}, in_both_flows(VFLOWFISKE_BUFFER_POOL_VISSDET_KEY),
     shared(arch::tag("VKEY")), "descrCommon->visSDetKeyBuffer"},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_PDE), "VFlowPDE", {STATIC, depth_buffers, 0, 64},
     in_both_flows(VFLOWFISKE_BUFFER_POOL_PDE)},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_PDE_INTERNAL), "PCEGMS", {STATIC, 1, 64064, 64},
     {pool(FILTER_PDEPROC, CPDEPROC_POOL_GMS_INTERNAL)},
     shared(arch::tag("GMSB")), "descrCommon->pdeGmsInternalBuffer"},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_DOWNSCALE_RAW), "DownScaleRaw", {STATIC, 12, 114688, 64, 448},
     {pool(FILTER_VISRESIZE, CVISIONRESIZE_POOL_OUTPUT_INTERNAL_0),
      pool(FILTER_VIDEOFLOW, VFLOWFISKE_BUFFER_POOL_RAW_RES)},
     shared(arch::tag("VRAW"), CACHE_MODE_PACKED), "descrCommon->downScaleRawBuffer"},
    // Only on boards with an infrared camera.
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_IR_PDE), "IRPDE", {STATIC, 3, 2945600, 64, 2240},
     in_both_flows(VFLOWFISKE_BUFFER_POOL_IR_PDE), shared(arch::tag("IR")), "descrCommon->irBuffer"},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_HPP), "HPPGainGrid", {STATIC, 10, 9600, 64, 1600},
     {pool(FILTER_ALGOCONTROL, CALGOCONTROL_POOL_HPP)}},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_ALGO_BUF), "algoBuf", {PoolShape::BUNDLES, 12, 120, 64},
     in_both_flows(FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF)},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_SBS_LOW), "SBSLow",
     {DISCRETE, side_by_side_buffers, 0, 64, 0, 2}, in_both_flows(VFLOWFISKE_BUFFER_POOL_SBS_LOW)},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_SBS_HIGH), "SBSHigh",
     {DISCRETE, side_by_side_buffers, 0, 64, 0, 4}, in_both_flows(VFLOWFISKE_BUFFER_POOL_SBS_HIGH)},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_AUXSCL_PYR_Y), "AuxsclPyrY",
     {DISCRETE, pyramid_buffers, 0, 64, 0, 4}, in_both_flows(VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y)},
    {IMAGEFLOW_INDEX(FISKEBUFFPOOL_AUXSCL_PYR_UV), "AuxsclPyrUV",
     {DISCRETE, pyramid_buffers, 0, 64, 0, 4}, in_both_flows(VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_UV)},
};
#undef IMAGEFLOW_INDEX

/// Where a pool of the host's goes. A pool may have several rows, or none.
struct LentPoolRow {
    // Repeated where one lent pool serves several filters: the full-resolution metadata goes to
    // both the time machine and the capture filter.
    CImageFlowDynamicPooID id;
    // Has to differ from the slots in the other tables, since a slot refers to one pool.
    Pin slot;
    // CAPTURE_FULL_RES goes to pool 2 of the still flow, or else to pool 2 of the video flow.
    // RAW_AUX doesn't need this, as it has a row for each flow.
    bool video_if_no_still = false; ///< without a still flow, the same slot of the video flow
};

// The host's raw frames and metadata have slots apart from those of the channel's own pools in
// common_pools, so neither kind displaces the other.
inline constexpr LentPoolRow common_lent_pools[] = {
    {CIMAGEFLOW_POOL_ID_META, pool(FILTER_IC, CIC_POOL_HOST_METADATA)},
    {CIMAGEFLOW_POOL_ID_RAW, pool(FILTER_IC, CIC_POOL_RAW)},
    {CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES, pool(FILTER_TIMEMACHINE, CTIMEMACHINE_POOL_HOST_META)},
    {CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES, pool(FILTER_IC, CIC_POOL_HOST_METADATA_FULL_RES)},
};

// The numbers don't run in parallel: PDE_4 goes to pool 6 and PDE_5 to pool 4. Putting them in
// sequence would hand the depth filter's outputs the wrong buffers.
inline constexpr LentPoolRow fiske_lent_pools[] = {
    {CIMAGEFLOW_POOL_ID_RENDERED, pool(FILTER_VIDEOFLOW, 0)},
    {CIMAGEFLOW_POOL_ID_FD, pool(FILTER_BEFDPROC, 0)},
    {CIMAGEFLOW_POOL_ID_STAT_PIXELOUTPUT, pool(FILTER_IC, CIC_POOL_STAT0)},
    {CIMAGEFLOW_POOL_ID_RAW_AUX, pool(FILTER_VIDEOFLOW, 19)},
    {CIMAGEFLOW_POOL_ID_RAW_AUX, pool(FILTER_STILLFLOW, 19)},
    {CIMAGEFLOW_POOL_ID_YCC, pool(FILTER_VIDEOFLOW, 3)},
    {CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES, pool(FILTER_STILLFLOW, 2), true},
    {CIMAGEFLOW_POOL_ID_RENDERED_SCL1, pool(FILTER_VIDEOFLOW, 1)},
    {CIMAGEFLOW_POOL_ID_PDE_0, pool(FILTER_PDEPROC, 0)},
    {CIMAGEFLOW_POOL_ID_PDE_1, pool(FILTER_PDEPROC, 1)},
    {CIMAGEFLOW_POOL_ID_PDE_2, pool(FILTER_PDEPROC, 2)},
    {CIMAGEFLOW_POOL_ID_PDE_3, pool(FILTER_PDEPROC, 3)},
    {CIMAGEFLOW_POOL_ID_PDE_4, pool(FILTER_PDEPROC, 6)},
    {CIMAGEFLOW_POOL_ID_PDE_5, pool(FILTER_PDEPROC, 4)},
    {CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES_YCC, pool(FILTER_STILLFLOW, 5), true},
    {CIMAGEFLOW_POOL_ID_RENDERED_RAW, pool(FILTER_STILLFLOW, 4), true},
    {CIMAGEFLOW_POOL_ID_VISION_RESIZE_RAW, pool(FILTER_VISRESIZE, 2)},
    {CIMAGEFLOW_POOL_ID_CAPTURE_PDC_RAW, pool(FILTER_STILLFLOW, 25)},
    {CIMAGEFLOW_POOL_ID_CAPTURE_FPC_DATA, pool(FILTER_STILLFLOW, 26)},
    {CIMAGEFLOW_POOL_ID_VIO, pool(FILTER_VIO, 0)},
    {CIMAGEFLOW_POOL_ID_META_DEPTH, pool(FILTER_PDEPROC, 9)},
};
// clang-format on

} // namespace imageflow
