/*
 * Wraps three nodes with a C interface, for detection, tracking and attributes, and keeps the
 * handle, state, parameters and buffer descriptions that their calls share. The constructor
 * creates the nodes, and the Start methods fetch the parameters, from which the tracker's and the
 * attributes' batch sizes are taken. For a frame, the detector's output becomes a result; the
 * pre-processing of the other two derives crops from a result, and their post-processing updates
 * one. The tracker's state can also be copied into a record and, once that has been checked, back
 * again.
 */
#include "camera/filters/AICam/AcV1AlgorithmContainer.h"

#include "arch/round_up.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

/// A node's failure is in the log; who calls decides what follows.
int AcV1AlgorithmContainer::Report(int status, const char* operation) const {
    if (status != kAcV1Return_NoError)
        PELLUM_ERROR(dbgLevel, "%s failed (%d)!\n", operation, status);
    // Handing the status back lets a caller log it and test or return it in one expression.
    return status;
}

AcV1AlgorithmContainer::AcV1AlgorithmContainer(bool detectsAlways) : daOnly(detectsAlways) {
    // The nodes have their configuration built in; they only want to be given a place for one.
    const std::uintptr_t configuration = 0;
    const std::uint8_t createParams = detectsAlways;
    // The creation itself is the condition here and in the next two checks, so they must be
    // evaluated in every build: without them there would be no nodes.
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      Report(AcDetV1Create(&detHandle_, &configuration, &detState_),
                             "AcDetV1Create") == kAcV1Return_NoError);
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      Report(AcTrkV1Create(&trkHandle_, &createParams, &trkState_),
                             "AcTrkV1Create") == kAcV1Return_NoError);
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      Report(AcAttrV1Create(&attrHandle_, &configuration, &attrState_),
                             "AcAttrV1Create") == kAcV1Return_NoError);
}

AcV1AlgorithmContainer::~AcV1AlgorithmContainer() {
    PELLUM_CHECK_TEXT(ASSERT, "0", Report(AcDetV1Destroy(detHandle_), "AcDetV1Destroy") == 0);
    PELLUM_CHECK_TEXT(ASSERT, "0", Report(AcTrkV1Destroy(trkHandle_), "AcTrkV1Destroy") == 0);
}

int AcV1AlgorithmContainer::StartDet() {
    const int status = AcDetV1GetParams(detHandle_, &detState_, &detParams_);
    if (dbgLevel >= 30) {
        const AcDetV1Params& it = detParams_;
        CLogger::Debug("MSG: ", nullptr, 0, "net (%d %d)", it.inputWidth, it.inputHeight);
        for (std::uint32_t i = 0; i < kAICamV1NumSym; ++i)
            CLogger::Debug("MSG: ", nullptr, 0, " output[%d] (c %d w %d h %d f %d)", i,
                           it.channels[i], it.widths[i], it.heights[i], it.formats[i]);
    }
    // Judged only after the dump, so at level 30 the log shows the parameters' contents even when
    // fetching them has failed.
    if (Report(status, "AcDetV1GetParams") != 0) return status;
    return Report(AcDetV1Start(detHandle_, &detState_), "AcDetV1Start");
}

int AcV1AlgorithmContainer::StartTrk() {
    AcTrkV1Params& it = trkParams_;
    const int status = AcTrkV1GetParams(trkHandle_, &trkState_, &it);
    if (Report(status, "AcTrkV1GetParams") != 0) return status;
    if (dbgLevel >= 50) {
        CLogger::Print("trkParams\n");
        CLogger::Print("\txcorrNetInputNames[kAcTrkV1XcorrNetInput_InstanceCrop]: %s\n",
                       it.xcorrNetInputNames[0]);
        CLogger::Print("\txcorrNetInputNames[kAcTrkV1XcorrNetInput_Template]: %s\n",
                       it.xcorrNetInputNames[1]);
    }
    // AcTrkBufferSize() adds up these sizes, and IsSound() takes its limits from trkParams_, so
    // both depend on this method having run.
    trkBuffers.instanceCrops.bytes = it.instanceCropBatchBytes;
    trkBuffers.exemplarCrops.bytes = it.exemplarCropBatchBytes;
    trkBuffers.templates.bytes = it.templateBatchBytes;
    trkBuffers.netOutputs.bytes = it.netOutputBatchBytes;
    return RestartTrk();
}

int AcV1AlgorithmContainer::RestartTrk() {
    // Also runs on the first start. A failure to stop is logged but doesn't keep the node from
    // being started; only the start's status is returned.
    StopTrk();
    return Report(AcTrkV1Start(trkHandle_, &trkState_), "AcTrkV1Start");
}

int AcV1AlgorithmContainer::StartAttr() {
    AcAttrV1Params& it = attrParams_;
    const int status = AcAttrV1GetParams(attrHandle_, &attrState_, &it);
    if (Report(status, "AcAttrV1GetParams") != 0) return status;
    attrBuffers.inputCrops.bytes = it.inputCropBatchBytes;
    attrBuffers.netOutputs.bytes = it.netOutputBatchBytes;
    if (dbgLevel >= 50) {
        // The null entry leaves index 3 out of the log. The loop below runs to kAICamV1AttrNumSym,
        // so the table needs at least that many entries.
        constexpr const char* outputs[] = {"Smile", "BlinkLeft", "BlinkRight", nullptr,
                                           "Yaw",   "Roll",      "EyeRect"};
        CLogger::Print("attrParams\n");
        for (std::uint32_t i = 0; i < kAICamV1AttrNumSym; ++i)
            if (outputs[i] != nullptr)
                CLogger::Print("\tnetOutputNames[kAcAttrV1NetOutput_%s]: %s\n", outputs[i],
                               it.netOutputNames[i]);
        for (int i = 1; i <= 10; ++i)
            CLogger::Print("\tnetBatchProcedureNames[%d]: %s\n", i, it.netBatchProcedureNames[i]);
    }
    return status;
}

int AcV1AlgorithmContainer::StopDet() {
    return Report(AcDetV1Stop(detHandle_, &detState_), "AcDetV1Stop");
}
int AcV1AlgorithmContainer::StopTrk() {
    return Report(AcTrkV1Stop(trkHandle_, &trkState_), "AcTrkV1Stop");
}
int AcV1AlgorithmContainer::StopAttr() {
    // This destroys the node rather than pausing it, and StartAttr() doesn't create it again. The
    // handle is cleared in the same step, so that no later call gets the destroyed one.
    return Report(AcAttrV1Destroy(std::exchange(attrHandle_, nullptr)), "AcStopAttr");
}

void AcV1AlgorithmContainer::SetOffset(const sCIspSymbolBuffer& outputs) {
    // The transform writes one offset per symbol and doesn't know where the array ends, so the
    // count has to be right beforehand.
    PELLUM_CHECK_TEXT(ASSERT, "outputBuffer.numSyms == kAICamV1NumSym",
                      outputs.symbols.size() == kAICamV1NumSym);
    std::ranges::transform(outputs.symbols, detOutputOffsets, &sCIspSymbolBuffer::Symbol::offset);
}

void AcV1AlgorithmContainer::AttrSetOffset(const sCIspSymbolBuffer& outputs) {
    PELLUM_CHECK_TEXT(ASSERT, "outputBuffer.numSyms == kAICamV1AttrNumSym",
                      outputs.symbols.size() == kAICamV1AttrNumSym);
    // These offsets travel inside attrBuffers to both attribute stages, whereas PostProcess()
    // passes the detector's separately.
    std::ranges::transform(outputs.symbols, attrBuffers.netOutputOffsets,
                           &sCIspSymbolBuffer::Symbol::offset);
}

std::uint32_t AcV1AlgorithmContainer::AcTrkBufferSize() const {
    std::uint32_t sum = 0;
    // Each batch is padded to a multiple of 64 by itself, not just the sum: 100, 64, 1 and 0 bytes
    // give 128 + 64 + 64 + 0 = 256.
    for (const AcV1Batch& it : {trkBuffers.instanceCrops, trkBuffers.exemplarCrops,
                                trkBuffers.templates, trkBuffers.netOutputs})
        sum += arch::round_up(it.bytes, 64u);
    return sum;
}

// --- a frame's stages ----------------------------------------------------------------------------

int AcV1AlgorithmContainer::PostProcess(const AcDetV1Control& control, AcV1Result& result,
                                        const sCIspSymbolBuffer& outputs) {
    // The offsets come from the last SetOffset(), which therefore has to precede this and match
    // the layout of outputs.
    return Report(AcDetV1PostProcess(detHandle_, &control, reinterpret_cast<void*>(outputs.base),
                                     outputs.totBytes, detOutputOffsets, kAICamV1NumSym, &detState_,
                                     &result),
                  "AcDetV1PostProcess");
}

int AcV1AlgorithmContainer::TrkGetDetScheduleInfo(AcTrkV1DetScheduleInfo& info) {
    // Not reported, unlike most calls here: a failure shows only in the returned status.
    // TrkPostProcess() does the same.
    return AcTrkV1GetDetScheduleInfo(trkHandle_, &trkState_, &info);
}

int AcV1AlgorithmContainer::TrkPreProcess(const AcTrkV1Control& control, const AcV1Result& result,
                                          AcTrkV1NetInputCropControls& crops) {
    return Report(AcTrkV1PreProcess(trkHandle_, &control, &result, &trkState_, &trkBuffers, &crops,
                                    &trkNetBuffers_),
                  "AcTrkV1PreProcess");
}

void AcV1AlgorithmContainer::TrkKeepFrom(std::uint32_t slot) {
    // Slots below the given one stay as they are and the rest become invalid: 3 keeps 0, 1 and 2.
    // The slot may equal the array's size, which clears nothing, but must not exceed it.
    std::ranges::fill(std::span(trkState_.instanceCropValid).subspan(slot), 0);
}

int AcV1AlgorithmContainer::TrkPostProcess(const AcTrkV1Control& control, AcV1Result& result) {
    return AcTrkV1PostProcess(trkHandle_, &control, &trkBuffers, &trkState_, &result);
}

int AcV1AlgorithmContainer::AttrPreProcess(const AcAttrV1Control& control, const AcV1Result& result,
                                           AcAttrV1NetInputCropControls& crops) {
    // Has to be set before the call, which gets it as part of attrBuffers. AttrPostProcess() uses
    // the same value, so it belongs to the latest pre-processing.
    attrBuffers.layout = result.numObjects;
    return Report(AcAttrV1PreProcess(attrHandle_, &control, &result, &attrState_, &attrBuffers,
                                     &crops, &attrNetBuffers_),
                  "AcAttrV1PreProcess");
}

int AcV1AlgorithmContainer::AttrPostProcess(const AcAttrV1Control& control, AcV1Result& result) {
    Report(AcAttrV1PostProcess(attrHandle_, &control, &attrBuffers, &attrState_, &result),
           "AcAttrV1PostProcess");
    // A failure is in the log only; the caller gets 0 either way and goes on with the result.
    return 0;
}

// --- the tracker's state, recorded and replayed --------------------------------------------------

int AcV1AlgorithmContainer::TrkSaveExtState(sCIspKestoDebugTrkExtState& to) {
    AcTrkV1ExtState trkExtState = {};
    const int status = Report(AcTrkV1GetExtState(trkHandle_, &trkState_, &trkBuffers, &trkExtState),
                              "AcTrkV1GetExtState");
    PELLUM_CHECK_TEXT(ASSERT, "0", status == 0);
    // Clears the entries past numMemBlocks too, so the record holds nothing left over from an
    // earlier one.
    to.header = {};
    to.header.numMemBlocks = trkExtState.numMemBlocks;
    std::uint32_t offset = 0;
    for (std::uint32_t i = 0; i < trkExtState.numMemBlocks; ++i) {
        const AcV1Batch& block = trkExtState.memBlocks[i];
        PELLUM_CHECK_TEXT(ASSERT,
                          "(offset+trkExtState.memBlocks[i].numBytes) <= "
                          "CISP_AICAM_TRK_EXT_STATE_MAX_BYTES",
                          offset + block.bytes <= CISP_AICAM_TRK_EXT_STATE_MAX_BYTES);
        // Blocks are packed without gaps, and the header says where each one went: sizes 100 and
        // 40 give {0, 100} and {100, 40}.
        to.header.memBlocks[i] = {offset, block.bytes};
        std::memcpy(to.data + offset, reinterpret_cast<const void*>(block.address), block.bytes);
        offset += block.bytes;
    }
    return status;
}

bool AcV1AlgorithmContainer::IsSound(const AcTrkV1NodeState& state, const AcTrkV1Params& params) {
    // The count must be checked before the span below is built from it, or the loop could run past
    // the array.
    if (state.version != 1 || state.numTrkObjects > params.maxResultCount) return false;
    // Where there are too many faces to follow, each has a slot of its own nevertheless.
    const std::uint32_t slots =
        state.trackingSkipped != 0 ? params.maxResultCount : params.maxTrackCount;
    return std::ranges::all_of(
        std::span(state.trkObjects, state.numTrkObjects), [&](const auto& it) {
            const AcV1Object& face = it.object;
            constexpr float largest = 1 << 16;
            // Positions may be negative, but sizes must be above zero. A NaN fails these
            // comparisons, so it needs no test of its own.
            const bool hasPlace = std::abs(face.x) < largest && std::abs(face.y) < largest &&
                                  face.width > 0 && face.width < largest && face.height > 0 &&
                                  face.height < largest;
            // Its search window has the exemplar's shape. What isn't a number is no square, either.
            const bool isSquare = it.exemplarRoi.width == it.exemplarRoi.height;
            return hasPlace && isSquare && face.type == kAcV1Type_Face && it.trackInd < slots;
        });
}

int AcV1AlgorithmContainer::TrkRestoreExtState(const sCIspKestoDebugTrkExtState& from) {
    AcTrkV1ExtState trkExtState = {};
    const int status = Report(AcTrkV1GetExtState(trkHandle_, &trkState_, &trkBuffers, &trkExtState),
                              "AcTrkV1GetExtState");
    PELLUM_CHECK_TEXT(ASSERT, "0", status == 0);
    // The host may change it at any time, so everything that counts is read once.
    const sCIspKestoDebugTrkExtState::Header header = from.header;
    // The node's own block list is the yardstick: the record must have as many blocks, of the same
    // sizes, though its offsets may differ.
    if (header.numMemBlocks != trkExtState.numMemBlocks) return -1;
    for (std::uint32_t i = 0; i < trkExtState.numMemBlocks; ++i) {
        const auto [offset, numBytes] = header.memBlocks[i];
        // Added in 64 bits because a 32-bit sum could wrap: 0xFFFFFFF0 + 0x20 would come out as
        // 0x10 and pass.
        if (numBytes != trkExtState.memBlocks[i].bytes ||
            std::uint64_t{offset} + numBytes > CISP_AICAM_TRK_EXT_STATE_MAX_BYTES)
            return -1;
    }
    // The first block starts with the node's state.
    AcTrkV1NodeState state;
    // Copied out first, so that the checks work on a private copy that can't change under them.
    std::memcpy(&state, from.data + header.memBlocks[0].offset, sizeof(state));
    if (state.magic != trkState_.magic || !IsSound(state, trkParams_)) return -1;
    // The first write to the node's memory. All the refusals lie above, so a record that's turned
    // down with -1 leaves the tracker as it was.
    for (std::uint32_t i = 0; i < trkExtState.numMemBlocks; ++i)
        std::memcpy(reinterpret_cast<void*>(trkExtState.memBlocks[i].address),
                    from.data + header.memBlocks[i].offset, trkExtState.memBlocks[i].bytes);
    // The loop has read the first block from the record a second time, and it may have changed
    // since the check. Assigning the copy last makes trkState_ hold exactly what IsSound() has
    // seen.
    trkState_ = state;
    return status;
}
