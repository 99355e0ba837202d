// What follows the faces that are known already, and what describes them.

#include "camera/filters/AICam/Resource.h"
#include "camera/filters/AICam/diagnostics.h"

bool CAICamProcKesto1::Track(ControlBlock& cb, std::size_t ch, bool runDet) {
    Resource& it = *pRes;
    AcV1AlgorithmContainer& nodes = *it.pCtn[ch];
    AcTrkV1NetBufferPointers& batches = nodes.TrkBufferPointers();
    const AcTrkV1NetInputCropControls& crops = it.trkCrops;
    const std::uint64_t intermediate = it.buffers.intermediate;
    const std::uint32_t frame = it.meta.FrameNumber();
    {
        const NeuralLink::Use use(it.link);
        if (!use) return false;
        Trace(AICAM_TRACE_TRK_PRE, frame);
        it.profile.startNode(PROFILE_TRK_PRE, "TrkPre");
        if (auto* const to =
                it.meta.DebugSection<sCIspKestoDebugTrkExtState>(KESTO_DEBUG_TRK_EXT_STATE))
            nodes.TrkSaveExtState(*to);
        const int ret = nodes.TrkPreProcess(it.trkControl, it.result, it.trkCrops);
        PELLUM_CHECK_TEXT(ASSERT, "ret == kAcV1Return_NoError", ret == kAcV1Return_NoError);
        it.profile.stopNode(PROFILE_TRK_PRE);
        it.meta.SaveResult(it.result, KESTO_AC_RESULT_TRK_PRE);

        if (cb.enableDaOnly != 1) {
            it.profile.startNode(PROFILE_TRK_CROP, "TrkCrop");
            const auto cut = [&](const AcV1CropResizeCfg* pieces, std::uint32_t count,
                                 const BmBuffer* to) {
                for (std::uint32_t k = 0; k < count; ++k) {
                    const auto address = reinterpret_cast<std::uintptr_t>(to[k].data);
                    it.Cut(pieces[k], address, "CVPipe Raw");
                    if (pieces[k].isValid)
                        DumpCrop(cb, pieces[k].dstWidth, pieces[k].dstHeight, address);
                }
            };
            cut(crops.exemplarCrops, crops.numExemplarCrops, nodes.TrkNetBuffers().exemplarCrops);
            cut(crops.instanceCrops, crops.numInstanceCrops, nodes.TrkNetBuffers().instanceCrops);
            it.profile.stopNode(PROFILE_TRK_CROP);
            Trace(AICAM_TRACE_TRK_CROPS, frame);
        }
    }

    if (cb.enableDaOnly != 1) {
        Trace(AICAM_TRACE_TRK_NET, frame);
        it.profile.startNode(PROFILE_TRK_NET, "TrkNet");
        const auto run = [&](eAcV1Net net, std::uint32_t count, const char* text,
                             std::initializer_list<std::uint64_t> buffers) {
            if (count == 0) return true;
            const std::uint32_t procedure =
                procedure_for(count, kAICamV1TrkNumProcedure, cb.trkMpEn);
            if (debugLevel_ >= 30) CLogger::Debug("MSG: ", nullptr, 0, text, count, procedure);
            return it.link.Run(net, buffers, procedure, frame, cb.errorNotify != 0);
        };
        if (!run(AC_V1_NET_UID_TRK_EXEMPLAR, crops.numExemplarCrops, "trk_E_MP [%d vs. %d]",
                 {intermediate, batches.exemplarCrops.address, batches.templates.address}) ||
            !run(AC_V1_NET_UID_TRK_XCORR, crops.numInstanceCrops, "trk_X_MP [%d vs. %d]",
                 {intermediate, batches.instanceCrops.address, batches.templates.address,
                  batches.netOutputs.address}))
            return false;
        Trace(AICAM_TRACE_TRK_NET_DONE, frame);
        it.profile.stopNode(PROFILE_TRK_NET);
    }

    const NeuralLink::Use use(it.link);
    if (!use) return false;
    if (!runDet) it.result.modelInfo.numModels = 0;
    nodes.TrkKeepFrom(largest_batch(kAICamV1TrkNumProcedure, cb.trkMpEn));
    Trace(AICAM_TRACE_TRK_POST, frame);
    it.profile.startNode(PROFILE_TRK_POST, "TrkPost");
    {
        const CachedView output(batches.netOutputs.address, batches.netOutputs.bytes);
        const std::uint64_t shared = batches.netOutputs.address;
        batches.netOutputs.address = output.address;
        nodes.TrkPostProcess(it.trkControl, it.result);
        batches.netOutputs.address = shared;
    }
    it.profile.stopNode(PROFILE_TRK_POST);
    it.meta.SaveResult(it.result, KESTO_AC_RESULT_TRK_POST);
    Trace(AICAM_TRACE_TRK_POST_DONE, frame);
    return true;
}

bool CAICamProcKesto1::Describe(ControlBlock& cb, std::size_t ch) {
    Resource& it = *pRes;
    AcV1AlgorithmContainer& nodes = *it.pCtn[ch];
    AcAttrV1NetBufferPointers& batches = nodes.AttrBufferPointers();
    const std::uint32_t frame = it.meta.FrameNumber();
    const std::uint32_t procedure =
        procedure_for(it.result.numObjects, kAICamV1AttrNumProcedure, cb.attrMpEn);
    if (debugLevel_ >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "attrMP [%d vs. %d]", it.result.numObjects, procedure);
    {
        const NeuralLink::Use use(it.link);
        if (!use) return false;
        Trace(AICAM_TRACE_ATTR_PRE, frame);
        it.profile.startNode(PROFILE_ATTR_PRE, "AttrPre");
        const AttributeOutputs outputs = attribute_outputs(procedure);
        nodes.AttrSetOffset({0, 0, outputs});
        const int ret = nodes.AttrPreProcess(it.attrControl, it.result, it.attrCrops);
        PELLUM_CHECK_TEXT(ASSERT, "ret == kAcV1Return_NoError", ret == kAcV1Return_NoError);
        it.profile.stopNode(PROFILE_ATTR_PRE);
        it.meta.SaveResult(it.result, KESTO_AC_RESULT_ATTR_PRE);
        it.profile.startNode(PROFILE_ATTR_CROP, "AttrCrop");
        for (std::uint32_t k = 0; k < it.attrCrops.numCrops; ++k) {
            const AcV1CropResizeCfg& piece = it.attrCrops.crops[k];
            const auto address =
                reinterpret_cast<std::uintptr_t>(nodes.AttrNetBuffers().inputCrops[k].data);
            it.Cut(piece, address, "CVPipe Raw");
            if (piece.isValid) DumpCrop(cb, piece.dstWidth, piece.dstHeight, address);
        }
        it.profile.stopNode(PROFILE_ATTR_CROP);
        Trace(AICAM_TRACE_ATTR_CROPS, frame);
    }

    NoteTestVectors(cb.testBitPerfect != 0);
    Trace(AICAM_TRACE_ATTR_NET, frame);
    it.profile.startNode(PROFILE_ATTR_NET, "AttrNet");
    if (!it.link.Run(AC_V1_NET_UID_ATTR,
                     {it.buffers.intermediate, it.buffers.attrInput, it.buffers.attrOutput},
                     procedure, frame, cb.errorNotify != 0))
        return false;
    it.profile.stopNode(PROFILE_ATTR_NET);
    Trace(AICAM_TRACE_ATTR_NET_DONE, frame);
    NoteTestVectors(cb.testBitPerfect != 0);

    const NeuralLink::Use use(it.link);
    if (!use) return false;
    Trace(AICAM_TRACE_ATTR_POST, frame);
    it.profile.startNode(PROFILE_ATTR_POST, "AttrPost");
    {
        constexpr std::uint32_t by_output = 5; // the offsets say where each lies
        const CachedView output(it.buffers.attrOutput, batches.netOutputs.bytes);
        batches.layout = by_output;
        batches.netOutputs.address = output.address;
        // Those beyond the batch stay without a description.
        const std::uint32_t faces = it.result.numObjects;
        it.result.numObjects = std::min(faces, procedure + 1);
        nodes.AttrPostProcess(it.attrControl, it.result);
        it.result.numObjects = faces;
        batches.netOutputs.address = it.buffers.attrOutput;
    }
    it.profile.stopNode(PROFILE_ATTR_POST);
    it.meta.SaveResult(it.result, KESTO_AC_RESULT_ATTR_POST);
    Trace(AICAM_TRACE_ATTR_POST_DONE, frame);
    return true;
}
