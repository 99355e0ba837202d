#include "camera/filters/AICam/test/fake_nodes.h"

#include <algorithm>
#include <cstring>

struct AcDetV1Handle {};
struct AcTrkV1Handle {};
struct AcAttrV1Handle {};

namespace {

constexpr std::uint32_t ready = 0x721C1, prepared = 0x721C9, batch = 64;

template <typename Handle>
int create(Handle** handle) {
    *handle = new Handle;
    return 0;
}

} // namespace

int AcDetV1Create(AcDetV1Handle** it, const void*, AcDetV1NodeState*) { return create(it); }
int AcDetV1Destroy(AcDetV1Handle* it) { return delete it, 0; }
int AcDetV1Start(AcDetV1Handle*, AcDetV1NodeState*) { return 0; }
int AcDetV1Stop(AcDetV1Handle*, AcDetV1NodeState*) { return 0; }
int AcDetV1GetParams(AcDetV1Handle*, AcDetV1NodeState*, AcDetV1Params* params) {
    return *params = {}, 0;
}
int AcDetV1PostProcess(AcDetV1Handle*, const AcDetV1Control*, const void* output,
                       std::uint32_t bytes, const std::uint32_t* offsets, std::uint32_t,
                       AcDetV1NodeState*, AcV1Result* result) {
    // Every output is there to be read.
    for (std::uint32_t i = 0; i < kAICamV1NumSym; ++i)
        if (offsets[i] >= bytes || static_cast<const volatile char*>(output)[offsets[i]] == 99)
            return kAcV1Return_InvalidArgument;
    ++FakeNodes::now->detections;
    if (FakeNodes::now->onDetection) FakeNodes::now->onDetection();
    *result = {};
    result->modelInfo.numModels = 1;
    for (const AcV1Object& face : FakeNodes::now->faces)
        result->objects[result->numObjects++] = face;
    return 0;
}

int AcTrkV1Create(AcTrkV1Handle** it, const void* createParams, AcTrkV1NodeState* state) {
    if (FakeNodes::now != nullptr)
        FakeNodes::now->detectsAlways = *static_cast<const std::uint8_t*>(createParams) != 0;
    *state = {};
    state->version = 1;
    state->magic = ready;
    return create(it);
}
int AcTrkV1Destroy(AcTrkV1Handle* it) { return delete it, 0; }
int AcTrkV1Start(AcTrkV1Handle*, AcTrkV1NodeState* state) {
    state->numTrkObjects = state->frameCounter = 0;
    state->magic = ready;
    return 0;
}
int AcTrkV1Stop(AcTrkV1Handle*, AcTrkV1NodeState*) { return 0; }
int AcTrkV1GetParams(AcTrkV1Handle*, AcTrkV1NodeState*, AcTrkV1Params* it) {
    *it = {};
    it->maxResultCount = 10;
    it->maxTrackCount = 5;
    it->instanceCropBatchBytes = it->exemplarCropBatchBytes = it->templateBatchBytes =
        it->netOutputBatchBytes = batch;
    return 0;
}
int AcTrkV1GetDetScheduleInfo(AcTrkV1Handle*, AcTrkV1NodeState* state, AcTrkV1DetScheduleInfo* it) {
    it->isDetRunningThisFrame = state->frameCounter == 0;
    return 0;
}
int AcTrkV1GetExtState(AcTrkV1Handle*, AcTrkV1NodeState* state, const AcTrkV1NetBufferPointers*,
                       AcTrkV1ExtState* it) {
    it->numMemBlocks = 1;
    it->memBlocks[0] = {reinterpret_cast<std::uintptr_t>(state), sizeof(*state)};
    return 0;
}
int AcTrkV1PreProcess(AcTrkV1Handle*, const AcTrkV1Control*, const AcV1Result* found,
                      AcTrkV1NodeState* state, const AcTrkV1NetBufferPointers* pointers,
                      AcTrkV1NetInputCropControls* crops, AcTrkV1NetBuffers* buffers) {
    if (state->magic != ready || (state->frameCounter != 0 && found->numObjects != 0))
        return kAcV1Return_InvalidState;
    if (pointers->templates.address == 0 || pointers->netOutputs.address == 0)
        return kAcV1Return_InvalidArgument;
    state->magic = prepared;
    if (state->frameCounter == 0) {
        state->numTrkObjects = found->numObjects;
        for (std::uint32_t i = 0; i < found->numObjects; ++i)
            state->trkObjects[i].object = found->objects[i];
    }
    *crops = {};
    *buffers = {};
    crops->numExemplarCrops = crops->numInstanceCrops = state->numTrkObjects;
    std::ranges::fill(state->instanceCropValid, 1);
    return 0;
}
int AcTrkV1PostProcess(AcTrkV1Handle*, const AcTrkV1Control*, const AcTrkV1NetBufferPointers*,
                       AcTrkV1NodeState* state, AcV1Result* result) {
    ++FakeNodes::now->tracked;
    state->magic = ready;
    state->frameCounter = (state->frameCounter + 1) % 5;
    result->numObjects = state->numTrkObjects;
    for (std::uint32_t i = 0; i < result->numObjects; ++i) {
        AcV1Object& face = state->trkObjects[i].object;
        face.x += state->instanceCropValid[i];
        result->objects[i] = face;
    }
    return 0;
}

int AcAttrV1Create(AcAttrV1Handle** it, const void*, AcAttrV1NodeState*) { return create(it); }
int AcAttrV1Destroy(AcAttrV1Handle* it) { return delete it, 0; }
int AcAttrV1GetParams(AcAttrV1Handle*, AcAttrV1NodeState*, AcAttrV1Params* it) {
    *it = {};
    it->inputCropBatchBytes = it->netOutputBatchBytes = batch;
    return 0;
}
int AcAttrV1PreProcess(AcAttrV1Handle*, const AcAttrV1Control*, const AcV1Result*,
                       AcAttrV1NodeState*, const AcAttrV1NetBufferPointers*,
                       AcAttrV1NetInputCropControls* crops, AcAttrV1NetBuffers*) {
    return *crops = {}, 0;
}
int AcAttrV1PostProcess(AcAttrV1Handle*, const AcAttrV1Control*, const AcAttrV1NetBufferPointers*,
                        AcAttrV1NodeState*, AcV1Result* result) {
    for (AcV1Object& it : std::span(result->objects, result->numObjects))
        it.smile = 55;
    return 0;
}
