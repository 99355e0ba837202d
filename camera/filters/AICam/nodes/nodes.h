/*
 * Declares the plain structures and functions through which a caller drives face detection,
 * tracking and attributes. Detection writes an AcV1Result, the type that the pre-processing of the
 * other two nodes reads. Those two work in halves: pre-processing fills in crop controls and
 * buffer descriptions, and post-processing takes the same control and pointers and writes a
 * result. What lasts between calls is in the opaque handle and the caller's state, so both halves
 * need the same pair. Asserted sizes and offsets pin many of the layouts.
 */
#pragma once
// The three nodes: one finds faces, one follows them between its runs, one describes them. Each
// answers kAcV1Return_NoError, or what was wrong. States belong to the caller, so that they can be
// recorded and put back.

#include "camera/filters/AICam/nodes/results.h"

// --- detection -----------------------------------------------------------------------------------

inline constexpr std::uint32_t kAICamV1NumSym = 26; ///< the network's outputs

struct AcDetV1Handle;

// Three 32-bit values, so 12 bytes without padding.
struct AcDetV1NodeState {
    std::uint32_t version, magic, frameCounter;
};

struct AcDetV1Params {
    std::uint32_t inputWidth, inputHeight;
    // Entries of these arrays with the same index belong to the same output.
    std::uint32_t widths[kAICamV1NumSym], heights[kAICamV1NumSym], channels[kAICamV1NumSym];
    std::uint32_t formats[kAICamV1NumSym];
    float scales[kAICamV1NumSym];
    // The longest names in the detection network's table have 30 characters, which leaves room for
    // the terminating zero. A name of 32 would not.
    char names[kAICamV1NumSym][32];
};
// 8 bytes of input size, 5 arrays of 26 * 4 = 104 bytes and 26 * 32 = 832 bytes of names. Another
// output changes this, and the network's table has to grow with it.
static_assert(sizeof(AcDetV1Params) == 1360);

struct AcDetV1Control {
    std::uint32_t width, height, orientation;
};

int AcDetV1Create(AcDetV1Handle** handle, const void* configuration, AcDetV1NodeState* state);
// Takes the handle by value and so can't clear the caller's pointer, which must not be used
// afterwards.
int AcDetV1Destroy(AcDetV1Handle* handle);
int AcDetV1Start(AcDetV1Handle* handle, AcDetV1NodeState* state);
int AcDetV1Stop(AcDetV1Handle* handle, AcDetV1NodeState* state);
int AcDetV1GetParams(AcDetV1Handle* handle, AcDetV1NodeState* state, AcDetV1Params* params);
// Here the outputs share one block, and an offset for each tells where it begins.
int AcDetV1PostProcess(AcDetV1Handle* handle, const AcDetV1Control* control, const void* netOutput,
                       std::uint32_t netOutputBytes, const std::uint32_t* netOutputOffsets,
                       std::uint32_t numNetOutputs, AcDetV1NodeState* state, AcV1Result* result);
/// The same for outputs that lie anywhere.
int AcDetV1PostProcessMultiNetOutputs(AcDetV1Handle* handle, const AcDetV1Control* control,
                                      const BmBuffer* netOutputs, AcDetV1NodeState* state,
                                      AcV1Result* result);

// --- tracking ------------------------------------------------------------------------------------

struct AcTrkV1Handle;

struct AcTrkV1Object {
    AcV1Object object;
    std::uint32_t missCount, age;
    AcV1Rect exemplarRoi;
    float exemplarContext;
    AcV1Rect instanceRoi;
    float instanceOffsetX, instanceOffsetY;
    std::uint32_t killFlag, trackInd;
    float killThreshold;
};
static_assert(sizeof(AcTrkV1Object) == 152);

struct AcTrkV1NodeState {
    std::uint32_t version, magic;
    // Fixed room for as many tracks as a result has objects, within the state itself, so that
    // copying the state copies the tracks.
    AcTrkV1Object trkObjects[CISP_AC_V1_MAX_RESULT_OBJECTS];
    std::uint32_t numTrkObjects, nextObjectId, frameCounter;
    std::uint8_t instanceCropValid[CISP_AC_V1_MAX_RESULT_OBJECTS];
    std::uint32_t preProcessFlags;
    // A single byte at the end, so padding follows it. Comparing or hashing states bytewise would
    // include that padding.
    std::uint8_t trackingSkipped;
};
static_assert(sizeof(AcTrkV1NodeState) == 1560);

struct AcTrkV1Params {
    std::uint32_t maxResultCount, maxTrackCount;
    std::uint32_t instanceCropWidth, instanceCropHeight, instanceCropChannels;
    std::uint32_t instanceCropBatchBytes;
    std::uint32_t exemplarCropWidth, exemplarCropHeight, exemplarCropChannels;
    std::uint32_t exemplarCropBatchBytes;
    std::uint32_t scoreMapWidth, scoreMapHeight, scaleNum;
    std::uint32_t netOutputBatchBytes, netOutputFormat;
    std::uint32_t templateWidth, templateHeight, templateChannels;
    std::uint32_t templateBatchBytes, templateFormat;
    float freshDetectionIou, oldOverlapThreshold;
    char xcorrNetInputNames[2][32]; ///< the instance crop's, the template's
    char netBatchProcedureNames[2][11][32];
};
// 20 integers and 2 floats make 88 bytes, the input names 64, and the procedure names 2 * 11 * 32
// = 704.
static_assert(sizeof(AcTrkV1Params) == 856);

/// A batch of a network's buffers, one for each object.
#pragma pack(push, 4)
struct AcV1Batch {
    // An integer rather than a pointer, so its size doesn't depend on the platform. Packed to 4, a
    // batch takes 12 bytes instead of 16, and in an array every second address is not aligned to
    // 8: copy the value rather than point to it.
    std::uint64_t address;
    std::uint32_t bytes;
};
#pragma pack(pop)

struct AcTrkV1NetBufferPointers {
    AcV1Batch instanceCrops, exemplarCrops, templates, netOutputs;
};

/// By object, in each batch.
struct AcTrkV1NetBuffers {
    BmBuffer instanceCrops[CISP_AC_V1_MAX_RESULT_OBJECTS];
    BmBuffer exemplarCrops[CISP_AC_V1_MAX_RESULT_OBJECTS];
    BmBuffer templates[CISP_AC_V1_MAX_RESULT_OBJECTS];
    BmBuffer netOutputs[CISP_AC_V1_MAX_RESULT_OBJECTS];
};
// 240 bytes for each of the four batches. It changes with BmBuffer or with the number of objects.
static_assert(sizeof(AcTrkV1NetBuffers) == 960);

struct AcTrkV1Control {
    std::uint32_t width, height;
    AcV1InputPyramidInfo pyramid;
    std::uint32_t orientation;
    // Bytes rather than bool, at offsets 84 to 86.
    std::uint8_t restart, initWithDetResults, trackAll;
};
static_assert(offsetof(AcTrkV1Control, restart) == 84);

struct AcTrkV1NetInputCropControls {
    AcV1CropResizeCfg instanceCrops[CISP_AC_V1_MAX_RESULT_OBJECTS];
    // The count follows its array here, while the attributes' crop controls begin with theirs;
    // this matters when filling them by position.
    std::uint32_t numInstanceCrops;
    AcV1CropResizeCfg exemplarCrops[CISP_AC_V1_MAX_RESULT_OBJECTS];
    std::uint32_t numExemplarCrops;
};
static_assert(sizeof(AcTrkV1NetInputCropControls) == 808);

struct AcTrkV1DetScheduleInfo {
    std::uint8_t isDetRunningThisFrame;
};

/// What a recording has to keep of the tracker.
struct AcTrkV1ExtState {
    std::uint32_t numMemBlocks;
    // These hold addresses and lengths, not contents: the memory itself has to be copied while it
    // is still valid.
    AcV1Batch memBlocks[3];
};

/// `createParams`: a byte; not 0: the detector runs on every frame.
int AcTrkV1Create(AcTrkV1Handle** handle, const void* createParams, AcTrkV1NodeState* state);
int AcTrkV1Destroy(AcTrkV1Handle* handle);
int AcTrkV1Start(AcTrkV1Handle* handle, AcTrkV1NodeState* state);
int AcTrkV1Stop(AcTrkV1Handle* handle, AcTrkV1NodeState* state);
int AcTrkV1GetParams(AcTrkV1Handle* handle, AcTrkV1NodeState* state, AcTrkV1Params* params);
int AcTrkV1GetDetScheduleInfo(AcTrkV1Handle* handle, AcTrkV1NodeState* state,
                              AcTrkV1DetScheduleInfo* info);
int AcTrkV1GetExtState(AcTrkV1Handle* handle, AcTrkV1NodeState* state,
                       const AcTrkV1NetBufferPointers* pointers, AcTrkV1ExtState* extState);
// detected is only read; state, crops and buffers can be written.
int AcTrkV1PreProcess(AcTrkV1Handle* handle, const AcTrkV1Control* control,
                      const AcV1Result* detected, AcTrkV1NodeState* state,
                      const AcTrkV1NetBufferPointers* pointers, AcTrkV1NetInputCropControls* crops,
                      AcTrkV1NetBuffers* buffers);
// Gets neither the crops nor the detections, so whatever it needs of them has to come through the
// state, the handle or the buffers.
int AcTrkV1PostProcess(AcTrkV1Handle* handle, const AcTrkV1Control* control,
                       const AcTrkV1NetBufferPointers* pointers, AcTrkV1NodeState* state,
                       AcV1Result* result);

// --- attributes ----------------------------------------------------------------------------------

inline constexpr std::uint32_t kAICamV1AttrNumSym = 7; ///< the network's outputs

struct AcAttrV1Handle;

struct AcAttrV1NodeState {
    std::uint32_t version;
    std::uint8_t canCrop[CISP_AC_V1_MAX_RESULT_OBJECTS];
};

struct AcAttrV1Params {
    std::uint32_t smileThreshold, blinkThreshold;
    std::uint32_t inputWidth, inputHeight, inputChannels;
    std::uint32_t inputCropBatchBytes;
    std::uint32_t outputWidths[kAICamV1AttrNumSym], outputHeights[kAICamV1AttrNumSym];
    std::uint32_t outputChannels[kAICamV1AttrNumSym], outputFormats[kAICamV1AttrNumSym];
    std::uint32_t netOutputBatchBytes;
    float outputScales[kAICamV1AttrNumSym];
    char netOutputNames[kAICamV1AttrNumSym][32];
    char netBatchProcedureNames[11][32];
};
// 24 bytes of thresholds and input, 4 arrays of 28, 4 for the batch and 28 of scales make 168. The
// names add 7 * 32 and 11 * 32.
static_assert(offsetof(AcAttrV1Params, netOutputNames) == 168 && sizeof(AcAttrV1Params) == 744);

#pragma pack(push, 4)
struct AcAttrV1NetBufferPointers {
    std::uint32_t layout; ///< 1: a block for each face; otherwise a region for each output
    // Begins at offset 4, directly after layout, so its address isn't aligned to 8 within the
    // structure. The whole takes 4 + 2 * 12 + 7 * 4 = 56 bytes.
    AcV1Batch inputCrops, netOutputs;
    std::uint32_t netOutputOffsets[kAICamV1AttrNumSym];
};
#pragma pack(pop)

struct AcAttrV1NetBuffers {
    BmBuffer inputCrops[CISP_AC_V1_MAX_RESULT_OBJECTS];
    // The face comes first, then the output, so the seven buffers of a face lie side by side.
    BmBuffer netOutputs[CISP_AC_V1_MAX_RESULT_OBJECTS][kAICamV1AttrNumSym];
};
// Eight buffers a face, one crop and seven outputs: twice the tracker's four, and so twice its 960
// bytes.
static_assert(sizeof(AcAttrV1NetBuffers) == 1920);

struct AcAttrV1Control {
    std::uint32_t width, height;
    AcV1InputPyramidInfo pyramid;
    std::uint32_t orientation;
};

struct AcAttrV1NetInputCropControls {
    std::uint32_t numCrops;
    AcV1CropResizeCfg crops[CISP_AC_V1_MAX_RESULT_OBJECTS];
    AcV1Rect rects[CISP_AC_V1_MAX_RESULT_OBJECTS];
};
// 4 bytes of count, 400 of crops, as in each of the tracker's arrays, and 160 of rectangles.
static_assert(sizeof(AcAttrV1NetInputCropControls) == 564);

// This node has no start or stop: its state is handed over here and then with each call but the
// destroying one.
int AcAttrV1Create(AcAttrV1Handle** handle, const void* configuration, AcAttrV1NodeState* state);
int AcAttrV1Destroy(AcAttrV1Handle* handle);
int AcAttrV1GetParams(AcAttrV1Handle* handle, AcAttrV1NodeState* state, AcAttrV1Params* params);
int AcAttrV1PreProcess(AcAttrV1Handle* handle, const AcAttrV1Control* control,
                       const AcV1Result* detected, AcAttrV1NodeState* state,
                       const AcAttrV1NetBufferPointers* pointers,
                       AcAttrV1NetInputCropControls* crops, AcAttrV1NetBuffers* buffers);
// Needs the pointers with the same layout value as pre-processing, since it decides how the
// outputs are arranged.
int AcAttrV1PostProcess(AcAttrV1Handle* handle, const AcAttrV1Control* control,
                        const AcAttrV1NetBufferPointers* pointers, AcAttrV1NodeState* state,
                        AcV1Result* result);
