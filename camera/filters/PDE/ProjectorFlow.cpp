// The way of an infrared frame, from the choice of its reference to its outputs.

#include "camera/filters/PDE/ProjectorFlow.h"

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/PDE/reference_container.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/filters/PDE/substitutes.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections.h"
#include "rtxc/arm.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#define PDE_MESSAGE(...) PELLUM_MESSAGE(filter_.DbgLevelGet(), __VA_ARGS__)
#define PDE_ERROR(...) PELLUM_ERROR(filter_.DbgLevelGet(), __VA_ARGS__)

namespace {

// Start binds the host's buffers by walking through this table. The offset of the last entry
// leaves room for the header, whose count HandlePassDone fills in after the pass.
constexpr struct {
    ePDEWMACh channel;
    DepthOutputs::Slot slot;
    std::size_t offset = 0;
} outputs[] = {
    {PDE_WRITE_DEPTH, DepthOutputs::DEPTH},
    {PDE_WRITE_NORMALISED, DepthOutputs::NORMALISED},
    {PDE_WRITE_DX, DepthOutputs::DX},
    {PDE_WRITE_DY, DepthOutputs::DY},
    {PDE_WRITE_GMS, DepthOutputs::GMS, gms_header_size},
};

} // namespace

// `reference_` points at something that `references` has handed out, so it is cleared along with
// them and can't outlast them.
void ProjectorFlow::Reset() {
    reference_ = nullptr;
    currSubMode_ = CISP_PROJECTOR_SUBMODE_NONE;
    currCodeWord_ = 0;
    references.Forget();
    safety_.Reset();
}

// Needs `ppdDebug` at 0, which isn't its default, and code word 1 or 2. Probing changes the
// registers, rules out the short way to renew them and makes Start add maps for DX and DY.
bool ProjectorFlow::IsProbing() const {
    return filter_.properties.ppdDebug == 0 && (currCodeWord_ == 1 || currCodeWord_ == 2);
}

/// A frame that recognises a face by itself. It counts as safe; the host's own dots beside it are
/// measured, or they would shine on whatever is too close.
bool ProjectorFlow::IsForRecognition(const sMetaData& meta) const {
    // With `forceDepth` set, no frame counts as one for recognition, so all go the ordinary way.
    if (filter_.properties.forceDepth != 0 || !meta.ae.bracketingCapture) return false;
    return (face_flow_of(meta) == KVZ_FLOW_AUTHENTICATION &&
            meta.ae.bracketMode != REQUEST_CALIBRATION) ||
           (face_flow_of(meta) == KVZ_FLOW_AUTHENTICATION_COACHING_3DOD &&
            meta.ae.bracketMode == REQUEST_COACHING);
}

// A host block without an input section means a live frame.
std::uint32_t ProjectorFlow::OriginOf(const DepthFrame& frame) {
    const auto* const input = frame.host().section<sCIspMetaDataSharedInput>();
    return input != nullptr ? input->origin : live;
}

/// Dots that nobody can measure may shine on something close. But who has loaded no references may
/// be recording them, and needs whole dots.
bool ProjectorFlow::HandleFrame(eCPDEUseCase useCase) {
    // Measure comes first because it also sets `reprocessMode_`, which the condition below reads.
    // Dots in a reprocessed frame were shown earlier, so they tell nothing about what is close
    // now.
    if (Measure(useCase)) return true;
    const sMetaData& meta = *filter_.useCaseIn[useCase].meta();
    if (reprocessMode_ != reprocessed && has_dots(pattern_of(meta)) && !IsForRecognition(meta) &&
        !references.IsEmpty())
        safety_.Notify(meta, false);
    return false;
}

// True means that a pass has been started and HandlePassDone will follow. Where only the maps
// can't be had, the frame falls back to Watch, which measures it for the safety alone; where input
// or calibration is missing, it ends with false.
bool ProjectorFlow::Measure(eCPDEUseCase useCase) {
    const DepthFrame& in = filter_.useCaseIn[useCase];
    const DepthRequest& request = filter_.requests[useCase];
    const DepthOutputs& out = filter_.useCaseOut[useCase];
    const sMetaData& meta = *in.meta();
    const bool everything = filter_.properties.enableAllTypes != 0;
    const float temperature = meta.projector.temperature;

    // These members are set ahead of every early return, because IsProbing, HandleFrame and the
    // end of the pass go by them.
    reprocessMode_ = OriginOf(in);
    currCodeWord_ = code_word_of(meta);
    frameStartTime_ = IspTimeCodeGet();
    PDE_MESSAGE(">>> PDE Tarsa CH:%d FC:0x%x SMPM:%d,%d R:%d O:%d,%d,%d FM:%d,%d,%zu G:%d,%d "
                "FL:%d,%d B:%d,%d UC:%u",
                static_cast<int>(in.channel), meta.frameCount, pattern_of(meta), currCodeWord_,
                filter_.currRegsType, request.width, request.height, request.options,
                meta.format.pixelFormat, meta.format.packType,
                in.image() != nullptr ? in.image()->Size() : 0, filter_.calibration.gmcState,
                filter_.calibration.rgbIrMiState, filter_.inFaceFlow, reprocessMode_,
                meta.ae.bracketMode, meta.ae.irMarker, useCase);
    const eCIspProjectorSubMode shown = pattern_of(meta);
    // The reference is chosen even for frames that are skipped below, so `reference_` and
    // `currSubMode_` belong to the current frame on each path from here, the reprocessing one
    // included.
    GetRFCIdx(measured_pattern_of(meta), temperature);
    if (reprocessMode_ == reprocessed) return HandleReprocessFrame(useCase);

    if (is_without_dots(shown)) {
        ReportPartly(useCase);
        PDE_MESSAGE("Flood/None frame, %s! (%d %f -> %d %d)",
                    everything ? "processing due to EnableAllIRTypes" : "skipping processing",
                    shown, temperature, currSubMode_, IndexGet());
        if (!everything) return false;
    }
    if (!filter_.tarsaCalib || in.image() == nullptr ||
        !filter_.driver.SetInputFormat(eFEPixelFormat{meta.format.pixelFormat},
                                       eFEPixelPackType{meta.format.packType},
                                       static_cast<std::uint32_t>(in.image()->Stride()))) {
        PDE_MESSAGE("No input bufs, wrong input fmt (%d,%d) or no calib (%d).. Skipping!",
                    meta.format.pixelFormat, meta.format.packType, filter_.tarsaCalib.has_value());
        return false;
    }
    // Cleared for an ordinary pass; Watch sets it again. HandlePassDone decides by it whether
    // there are results to report and send.
    watches_ = false;
    // Without a configuration, a host block or at least one of the output buffers there is no map
    // to make, but the dots still have to be judged.
    if (!request.configured || !in.host() ||
        std::ranges::none_of(out.outBuf, &HeldBuffer::operator bool))
        return Watch(useCase);
    // A frame meant for calibration asks for a new run, except during a scan, which keeps its
    // state.
    if (is_for_calibration(meta) && filter_.calibration.gmcState != GMC_SCANMODE)
        filter_.calibration.gmcState = GMC_NEED_TO_RUN;

    // Normally no pass follows for such a frame, so it goes out over the depth output right here
    // and not from HandlePassDone. Only `enableAllTypes` takes it further.
    if (IsForRecognition(meta)) {
        safety_.Trust(meta);
        ReportPartly(useCase);
        pellum::port::sleep(1); // the capture filter first
        SendToFD(useCase);
        PDE_MESSAGE("BioCap Auth frame, %s! (%d %f -> %d)",
                    everything ? "processing due to EnableAllIRTypes" : "skipping processing",
                    currSubMode_, temperature, IndexGet());
        if (!everything) return false;
    }

    // The calibration is called first, so it runs whether or not the host wants the colour view.
    // The emptied request has `configured` false and can't equal the present one, so
    // ReconfigurePDE can't return early and renews the scale and crop.
    if (filter_.calibration.TarsaGMCColorRun(meta) && (request.options & DepthRequest::AS_COLOR))
        setupOutput_ = {}; // the depth map has to follow
    // Watch would need a reference as well, so there is no use in trying it.
    if (reference_ == nullptr) return false;
    if (!ReconfigurePDE(useCase, request)) return Watch(useCase);
    PDE_MESSAGE("--- PDE Tarsa RFC TempActNTC:%.3f -> Idx:%d %.3f Diff:%.3f", temperature,
                IndexGet(), reference_->temperature,
                std::fabs(temperature - reference_->temperature));
    if (filter_.properties.stillDump != 0 && in.info.kind == FRAME_KIND_STILL) Dump(in);
    filter_.calibration.WaitForFace(meta);
    // If the full pass can't be started, the frame is still measured for safety. False is left for
    // when that fails, too.
    return Start(useCase) || Watch(useCase);
}

/// A frame that the host has sent back, with a buffer for its depth.
bool ProjectorFlow::HandleReprocessFrame(eCPDEUseCase useCase) {
    constexpr std::uint16_t depth_buffer = 9;
    DepthFrame& in = filter_.useCaseIn[useCase];
    const sMetaData& meta = *in.meta();
    const auto* const wanted = in.host().section<sCIspMetaDataSharedOutput>();
    // The host has to name the kind of buffer that it has sent along; any other kind is turned
    // down before the outputs are touched.
    if (wanted == nullptr || wanted->filled != depth_buffer) return false;
    DepthOutputs& out = filter_.useCaseOut[useCase];
    // Emptied first, so that the stream's buffers are let go and the depth is the only one of the
    // host's maps that Start finds.
    out = {};
    out.outBuf[DepthOutputs::DEPTH] = in.inputRefs[DepthFrame::HOST_DEPTH];
    if (!out.outBuf[DepthOutputs::DEPTH] || in.image() == nullptr || !filter_.tarsaCalib ||
        !filter_.driver.SetInputFormat(eFEPixelFormat{meta.format.pixelFormat},
                                       eFEPixelPackType{meta.format.packType},
                                       static_cast<std::uint32_t>(in.image()->Stride()))) {
        PDE_ERROR("nothing can be made of this frame again");
        return false;
    }
    const sSize16 size = wanted->size;
    CLogger::Print("%s %d w %d h %d, size %zu\n", __func__, depth_buffer, size.width, size.height,
                   out.outBuf[DepthOutputs::DEPTH]->Size());
    CLogger::Print("submode %d probe mode %d\n", pattern_of(meta), currCodeWord_);

    // The calibration is ended before Start asks whether one is due.
    filter_.calibration.End(GMC_PASSED);
    // Forces a full setup, since the registers in place were made for the stream and its size.
    filter_.currRegsType = PDE_REGS_NONE;
    // Like the stream's depth, but for its size.
    const DepthRequest request = {true, size.width, size.height, filter_.requests[useCase].options};
    // There is no fallback to Watch here. On success ReconfigurePDE keeps this local request in
    // `setupOutput_`, where SendToFD finds the size after the pass.
    return reference_ != nullptr && ReconfigurePDE(useCase, request) && Start(useCase);
}

// Needs the image and the host block, both of which Measure has checked by then. The picture and
// its text get the same frame number, so the two files can be matched.
void ProjectorFlow::Dump(const DepthFrame& in) const {
    const sMetaData& meta = *in.meta();
    const std::uint32_t frame = in.host().header()->frameCount;
    char text[64];
    const int length = std::snprintf(text, sizeof(text), "TS=%llu, Submodule=%d\n",
                                     static_cast<unsigned long long>(meta.timestamp),
                                     static_cast<int>(pattern_of(meta)));
    CDebugUtility::saveDebugFile(in.image()->DataPointer(), in.image()->Size(), "PDE-IR-%08x.raw",
                                 frame);
    CDebugUtility::saveDebugFile(text, static_cast<unsigned long>(length), "PDE-IR-%08x-Meta.txt",
                                 frame);
}

// --- the reference -------------------------------------------------------------------------------

void ProjectorFlow::GetRFCIdx(eCIspProjectorSubMode mode, float temperature) {
    // The lock holds the index, not the reference itself, because the pattern may have changed. If
    // the last one had index 7, the new pattern's own reference 7 is taken. If it has none, the
    // choice goes by temperature as usual.
    const Reference* locked = nullptr;
    if (filter_.properties.rfcDebug == 1) {
        if (reference_ != nullptr) locked = references.At(mode, reference_->index);
        PDE_MESSAGE("%s", locked != nullptr ? "RFC Lock is enabled! Using last index..."
                                            : "Ignoring RFC Lock, last index is not valid!");
    }
    // May be null when no reference suits the pattern. Whoever goes on to use it has to check that
    // first.
    reference_ = locked != nullptr ? locked : references.Select(mode, temperature);
    currSubMode_ = mode;
    if (reference_ == nullptr) PDE_MESSAGE("no reference for pattern %d", mode);
}

bool ProjectorFlow::SetSmartRef(const Reference& reference) {
    const std::uint64_t start = IspTimeCodeGet();
    // A positive result means freshly unpacked, zero that the unpacked data was still there. A
    // negative one is an error only if no data came with it; otherwise the reference wasn't packed
    // and is used as it is.
    const auto [data, result] = references.Unpack(reference);
    if (result > 0) {
        // Only fresh unpacking has put new bytes into the CPU's cache. Without the write-back the
        // engine could read older contents of the workspace.
        WriteBackDataCacheRange(filter_.workspace[Workspace::refFrameCache].data(), data.size());
        PDE_MESSAGE("LZ4 Status=%d DT=%d Time=%duS ", result, reference.dataType,
                    MicrosecondsSince(start));
    } else if (result == 0) {
        PDE_MESSAGE("Using LZ4 Cache DT=%d!", reference.dataType);
    } else if (data.empty()) {
        PDE_ERROR("TarsaSetSmartRef LZ4 Error=%d! (DT=%d IDX=%d %f Size=%d)", result,
                  reference.dataType, reference.index, reference.temperature,
                  static_cast<int>(reference.data.size()));
        return false;
    } else {
        PDE_MESSAGE("Using uncompressed ref!");
    }
    return filter_.driver.SetRMAChannel(PDE_READ_REFERENCE, data.data(), data.size());
}

// --- the engine ----------------------------------------------------------------------------------

/// False: the engine has no registers for this.
bool ProjectorFlow::ReconfigurePDE(eCPDEUseCase useCase, const DepthRequest& request) {
    const DepthFrame& in = filter_.useCaseIn[useCase];
    const sMetaData& meta = *in.meta();
    // Frames without dots end here even when `enableAllTypes` has let them through, unless the
    // pattern chosen for measuring them has dots.
    if (!has_dots(currSubMode_)) return false;

    const bool dense = is_dense(currSubMode_);
    const bool asColor = (request.options & DepthRequest::AS_COLOR) != 0;
    // Probing comes before the calibration's preset, and that before the colour view. A sparse
    // frame with AS_COLOR therefore gets PDE_REGS_SPARSE_GMC as long as the preset is needed, and
    // its disparities don't count as like the pair's then. Dense frames skip the preset.
    eCPDERegsType type = dense ? PDE_REGS_DENSE : PDE_REGS_SPARSE;
    if (IsProbing())
        type = dense ? PDE_REGS_DENSE_PROBING : PDE_REGS_SPARSE_PROBING;
    else if (!dense && filter_.calibration.NeedsPreset())
        type = PDE_REGS_SPARSE_GMC;
    else if (asColor)
        type = dense ? PDE_REGS_DENSE_COLOR : PDE_REGS_SPARSE_COLOR;

    const Setup setup = {type, meta.format.pixelFormat, meta.format.packType, in.image()->Stride(),
                         (request.options & DepthRequest::HALF_FLOAT) != 0};
    // A host that only wants disparities names no size.
    CPDEDrv::Size size = {request.width, request.height};
    // One missing side is enough to replace both, so 640x0 becomes 552x656.
    if (size.width == 0 || size.height == 0) size = {552, 656};
    const bool current = filter_.currRegsType == type && setup == setup_;
    // The usual case in a steady stream: same type, same input, same request, and the registers
    // are left alone.
    if (current && request == setupOutput_) return true;

    PDE_MESSAGE("*** PDE Tarsa Switched Regs Config: OldRegType=%d NewRegType=%d",
                filter_.currRegsType, type);
    if (!filter_.PDEPowerUp(in.channel)) return false;
    // Stays so if anything below fails, which makes the next frame set up everything anew and not
    // trust what was left behind.
    filter_.currRegsType = PDE_REGS_NONE;
    filter_.driver.SetOutputFormatFP16(setup.halfFloat);
    // In the colour camera's view both carriers go by the map's size, and an update renews one.
    const PCEDepthConfig& made = filter_.driver.DepthConfigGet();
    const bool resized =
        asColor && (made.outputWidth != size.width || made.outputHeight != size.height);
    // With the type and input unchanged, it is enough to renew scale and crop. Going from 552x656
    // to 276x328 takes this short way in the infrared view, but the full one in the colour view.
    // Probing always takes the full one.
    const int status = current && !resized && !IsProbing()
                           ? filter_.driver.SetDepthScaleCrop(*filter_.tarsaCalib, type, size)
                           : filter_.driver.PrepareCfg(*filter_.tarsaCalib, type,
                                                       filter_.properties.regsTweak, size);
    if (status != 0) {
        PDE_ERROR("no registers of type %d for %dx%d: %d", type, size.width, size.height, status);
        return false;
    }
    // The three records change together and only after success, as the early return above relies
    // on them to describe what the engine really has.
    filter_.currRegsType = type;
    setup_ = setup;
    setupOutput_ = request;
    return true;
}

bool ProjectorFlow::Start(eCPDEUseCase useCase) {
    const DepthFrame& in = filter_.useCaseIn[useCase];
    DepthOutputs& out = filter_.useCaseOut[useCase];
    // Kept with the outputs, because FrontPairFlow posts this block from there once the colour
    // frame has come.
    out.sinkHostMeta = in.inputRefs[DepthFrame::HOST_METADATA];
    // Tells FrontPairFlow whether it may fuse these disparities with its own.
    out.isLikePair = filter_.currRegsType == PDE_REGS_SPARSE_COLOR;
    // Begins with no output channel, so that only those bound below for this frame take part.
    filter_.driver.ResetWMAChannels();
    bool writes = false;
    for (const auto& [channel, slot, offset] : outputs) {
        HeldBuffer& buffer = out.outBuf[slot];
        if (!buffer) continue;
        if (filter_.driver.SetWMAChannel(channel, buffer.get(), offset))
            writes = true;
        else
            buffer.Release(); // it would come back with what was in it
    }
    const CalibrationLoop& calibration = filter_.calibration;
    // Remembered for the end of the pass, which has to know whether this one has written what a
    // calibration needs.
    calibrates_ = calibration.IsDue() && calibration.TarsaGMCRunPossible();
    if (calibrates_) {
        BindForCalibration(out);
        // The pass is worth running for the calibration alone, even if the host's buffers were all
        // refused.
        writes = true;
    } else if (IsProbing() && !calibration.IsOut()) {
        // Looking for patterns takes both DX and DY, whether or not the host has given buffers.
        // The `|=` evaluates its right side each time, so the second map is still bound when the
        // first has succeeded.
        for (const ePDEWMACh map : {PDE_WRITE_DX, PDE_WRITE_DY})
            writes |= substitute_output(filter_, out, map, "PPD");
    }
    // The frame is bound before the reference, and neither is tried without an output. On false
    // the live caller falls back to Watch, which resets the channels again.
    if (!writes || !BindFrame(in) || !SetSmartRef(*reference_)) return false;

    // Type and tweak share one number: type 5 with tweak 3 is reported as 3005.
    if (sCIspMetaDataSharedDepth* const report = ReportOf(useCase))
        report->registers =
            static_cast<std::int16_t>(filter_.currRegsType + 1000 * filter_.properties.regsTweak);
    filter_.PassStart(*this, useCase, CPDEDrv::Start::both);
    return true;
}

/// The host wants no map, or one that can't be made, but the lasers have to spare what is close.
bool ProjectorFlow::Watch(eCPDEUseCase useCase) {
    // Set before the first way out, and the outputs are dropped as well, so the end of such a pass
    // finds no map to report or send.
    watches_ = true;
    const DepthFrame& in = filter_.useCaseIn[useCase];
    filter_.useCaseOut[useCase] = {};
    // The host's own request is tried first. If there are no registers for it, an empty one
    // follows, for which ReconfigurePDE takes 552x656 in the infrared view.
    if (IsForRecognition(*in.meta()) || reference_ == nullptr ||
        !(ReconfigurePDE(useCase, filter_.requests[useCase]) || ReconfigurePDE(useCase, {})))
        return false;
    filter_.driver.ResetWMAChannels();
    // The plane that the host never has: a call for a calibration may take him long.
    const CPDEDrv::Plane points = {filter_.workspace[Workspace::workBuffer].data(),
                                   Workspace::gmsBuffer.size, 0};
    // The points are bound so that the pass has an output. The verdict on safety comes from the
    // driver's match counter, not from this list.
    if (!filter_.driver.SetWMAChannelBuffer(PDE_WRITE_GMS, points) ||
        !filter_.driver.SetRMAChannel(PDE_READ_FRAME, in.image()->DataPointer(),
                                      in.image()->Size()) ||
        !SetSmartRef(*reference_))
        return false;
    filter_.PassStart(*this, useCase, CPDEDrv::Start::both);
    return true;
}

// Judges a frame's dots ahead of its turn, and the frame stays with the caller. It takes the
// projector's place in `useCaseIn`, so that has to be free. The frame must have metadata, which is
// read here without a check.
bool ProjectorFlow::WatchEarly(const DepthFrame& frame) {
    if (frame.channel != IR_CAM_CH || !has_dots(pattern_of(*frame.meta())) ||
        OriginOf(frame) == reprocessed)
        return false;
    DepthFrame& in = filter_.useCaseIn[CPDEPROC_UC_TARSA] = frame;
    // Only this copy loses the block. Without it Measure can't go beyond Watch, so no map is made
    // and the frame can still be measured in full later.
    in.inputRefs[DepthFrame::HOST_METADATA].Release(); // the report is for its own turn
    // On success the copy has to stay in place, because HandlePassDone reads it. On failure it is
    // emptied, which gives the references back.
    if (HandleFrame(CPDEPROC_UC_TARSA)) return true;
    in = {};
    return false;
}

void ProjectorFlow::BindForCalibration(const DepthOutputs& out) {
    substitute_for_calibration(filter_, out);
    // Outside a scan the engine also stores its picture of the frame as tiles, and `hasPicture`
    // keeps whether that could be bound. During a scan the flag and the tiles are left alone, as
    // BindFrame reads them again.
    if (filter_.calibration.gmcState != GMC_SCANMODE)
        filter_.calibration.hasPicture = filter_.driver.SetWMAChannelBufferTiled(
            {filter_.workspace[Workspace::dr0Buffer].data(), Workspace::dr0Buffer.size,
             Workspace::dr0Buffer.stride});
    CLogger::Print("GMC Frame Processing Start! SM: %d G: %d\n", currSubMode_,
                   filter_.calibration.gmcState);
}

bool ProjectorFlow::BindFrame(const DepthFrame& in) {
    // A scan measures the stored picture in place of the new frame, so its passes share the same
    // input. In a face flow, or before there is such a picture, the frame itself is read.
    repeats_ = calibrates_ && !filter_.inFaceFlow && filter_.calibration.gmcState == GMC_SCANMODE &&
               filter_.calibration.hasPicture;
    if (repeats_) {
        constexpr std::size_t stride = 448;
        PDE_MESSAGE("GMC Scan Mode - Reusing original DR GMC output!");
        const std::span<std::byte> tiles = filter_.workspace[Workspace::dr0Buffer];
        setup_ = {}; // frames need registers of their own again
        return filter_.driver.SetRMAChannelDR({tiles.data(), tiles.size(), stride});
    }
    return filter_.driver.SetRMAChannel(PDE_READ_FRAME, in.image()->DataPointer(),
                                        in.image()->Size());
}

// --- what has come of it -------------------------------------------------------------------------

DepthFlow::After ProjectorFlow::HandlePassDone(eCPDEUseCase useCase) {
    const CPDEDrv& driver = filter_.driver;
    const DepthFrame& in = filter_.useCaseIn[useCase];
    const sMetaData& meta = *in.meta();
    DepthOutputs& out = filter_.useCaseOut[useCase];
    const auto written = [&driver](ePDEWMACh channel) { return driver.GetWMADataCounter(channel); };
    PDE_MESSAGE("<<< PDE Tarsa Done %duS DEP=%x SFT=%x DX=%x DY=%x SC=%x GC=%x DR=%x UC=%u",
                MicrosecondsSince(frameStartTime_), written(PDE_WRITE_DEPTH),
                written(PDE_WRITE_NORMALISED), written(PDE_WRITE_DX), written(PDE_WRITE_DY),
                written(PDE_WRITE_RGSCR), written(PDE_WRITE_GMS), written(PDE_WRITE_TILES),
                useCase);
    // The engine has written these in memory. This comes before the count is set below, as
    // invalidating afterwards could discard it.
    for (const HeldBuffer& buffer : out.outBuf)
        if (buffer) buffer->Invalidate();
    // The count has 16 bits, so more than 65535 points are given as 65535. The header is then
    // written back for readers outside the CPU's cache.
    if (const HeldBuffer& points = out.outBuf[DepthOutputs::GMS]) {
        *static_cast<std::uint16_t*>(points->DataPointer()) =
            static_cast<std::uint16_t>(std::min(written(PDE_WRITE_GMS), 0xFFFFu));
        WriteBackDataCacheRange(points->DataPointer(), gms_header_size);
    }

    // A frame measured again only returns its depth. It has no say in the safety or the
    // calibration, and the sink doesn't get it.
    if (reprocessMode_ == reprocessed) {
        CLogger::Print("TarsaHandleReprocessFrameDone\n");
        SendToFD(useCase);
        return After::finished;
    }

    const std::uint32_t matches = driver.GetPSBDepthBin0();
    const bool safe = safety_.Run(pattern_of(meta), matches);
    // A frame that was watched early has been judged already, and a pass over the stored picture
    // says nothing about the present frame. `watches_` is asked first because Watch doesn't go
    // through BindFrame, so `repeats_` may still be that of an earlier pass.
    if (!in.isWatched && (watches_ || !repeats_)) safety_.Notify(meta, safe);
    if (watches_) return After::finished;

    CalibrationLoop& calibration = filter_.calibration;
    // Whether a calibration is due is asked anew, while `calibrates_` says if this pass has
    // produced its data. The colour state is left out of the second branch because FrontPairFlow
    // deals with it.
    if (calibration.IsDue())
        calibration.TarsaGMCRun(filter_.useCaseIn[useCase], out, calibrates_);
    else if (calibration.gmcState != GMC_RGB_IR_NEED_TO_RUN)
        calibration.TarsaGMCCheckReRun(meta);
    // Written before the frame is sent, because its host block travels with it.
    ReportWhole(useCase, matches, safe);
    // Results are held back only if the calibration wants that and a face flow is on; at other
    // times they go out even during a calibration.
    if (!calibration.HoldsFrame() || !filter_.inFaceFlow) {
        SendToSink(useCase);
        SendToFD(useCase);
    }
    // For the front pair the infrared frame and its outputs have to stay, as FrontPairFlow still
    // compares, fuses and posts them.
    return useCase == CPDEPROC_UC_FRONT_STEREO ? After::awaits_partner : After::finished;
}

void ProjectorFlow::SendToFD(eCPDEUseCase useCase) {
    const DepthFrame& in = filter_.useCaseIn[useCase];
    const DepthOutputs& out = filter_.useCaseOut[useCase];
    const sMetaData& meta = *in.meta();
    CBuffer* const depth = out.outBuf[DepthOutputs::DEPTH].get();
    // None of these is an error: there is no depth, the frame shows flood light, or the channel
    // has no pipe for it. The return is therefore silent, unlike that for a full pipe below.
    if (depth == nullptr || pattern_of(meta) == CISP_PROJECTOR_SUBMODE_IRFLOOD ||
        filter_.PipeOf(in.channel, CPDEPROC_OUTPUT_DEPTH) == nullptr)
        return;
    sFrameExtraInfo info = {};
    // A reprocessed frame was made with a request of its own, which lives on only in
    // `setupOutput_`; the stream's request could have another size.
    const DepthRequest& made =
        reprocessMode_ == reprocessed ? setupOutput_ : filter_.requests[useCase];
    info.width = made.width;
    info.height = made.height;
    if (filter_.Post(in.channel, CPDEPROC_OUTPUT_DEPTH,
                     {in.image(), in.inputRefs[DepthFrame::METADATA].get(),
                      in.inputRefs[DepthFrame::HOST_METADATA].get(), depth},
                     info))
        return;
    const std::uint64_t now = IspTimeCodeGet();
    // The time is the frame's age since its timestamp, turned from ticks into milliseconds, and
    // shows how far the receiver has fallen behind.
    PDE_ERROR("PDE2FDDcn full, ic %llx now %llx %.3fms!",
              static_cast<unsigned long long>(meta.timestamp), static_cast<unsigned long long>(now),
              static_cast<double>(now - meta.timestamp) / ISP_TIME_CODES_PER_MS);
}

void ProjectorFlow::SendToSink(eCPDEUseCase useCase) {
    const DepthFrame& in = filter_.useCaseIn[useCase];
    const DepthOutputs& out = filter_.useCaseOut[useCase];
    const auto& [dx, dy, gms, normalised, depth] = out.outBuf;
    // The buffers have fixed places, the same six with which FrontPairFlow begins its message. A
    // missing map is passed as null and doesn't move the others up. A failed post costs this
    // frame's maps; it isn't tried again.
    if (!filter_.Post(
            in.channel, CPDEPROC_OUTPUT_FRAME,
            {out.sinkHostMeta.get(), dx.get(), dy.get(), gms.get(), normalised.get(), depth.get()},
            in.info))
        PDE_ERROR("the sink can't keep up, a depth map is dropped: frame=%d",
                  in.meta()->frameCount);
}
