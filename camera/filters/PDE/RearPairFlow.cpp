#include "camera/filters/PDE/RearPairFlow.h"

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/filters/PDE/debug_picture.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections.h"
#include "camera/system/traits/board_traits.h"
#include "rtxc/arm.h"

#include <cstdio>

#define PDE_MESSAGE(...) PELLUM_MESSAGE(filter_.DbgLevelGet(), __VA_ARGS__)
#define PDE_ERROR(...) PELLUM_ERROR(filter_.DbgLevelGet(), __VA_ARGS__)

namespace {

constexpr eCPDEUseCase rear = CPDEPROC_UC_SDOF;
/// Empty: the pair's registers are a list.
constexpr sCIspCmdChTarsaCalibration rearCalib;

/// Bits of the property that says what of a pair goes into files.
enum Dump : std::uint32_t {
    DUMP_WIDE = 1 << 0,
    DUMP_TELE = 1 << 1,
    DUMP_TEXT = 1 << 2,
    DUMP_NORMALISED = 1 << 3,
    DUMP_POINTS = 1 << 4,
    DUMP_DX = 1 << 5,
    DUMP_DY = 1 << 6,
    DUMP_CALIBRATION = 1 << 11,
    DUMP_SHIFT = 1 << 14,
};

/// A block with only what concerns depth.
constexpr HostLayout depth_block = [] {
    HostLayout layout;
    for (std::size_t i = 0; i < CISP_META_DATA_TOT; ++i)
        layout.enable(i, i == CISP_META_DATA_INPUT || i == sCIspMetaDataSharedDepth::section);
    return layout;
}();

/// What the first of two passes writes for the second.
constexpr struct Matches {
    ePDEWMACh write;
    ePDERMACh read;
    const Workspace::Plane& plane;
} matches[] = {{PDE_WRITE_REFINED_DX, PDE_READ_DX, Workspace::dxBuffer},
               {PDE_WRITE_REFINED_TILES, PDE_READ_TILES, Workspace::dr0Buffer},
               {PDE_WRITE_REFINED_DY, PDE_READ_DY, Workspace::dyBuffer}};

bool leads_preview(const DepthFrame& frame) { return frame.meta()->masterCamPreview != 0; }

} // namespace

// --- two frames meet -----------------------------------------------------------------------------

bool RearPairFlow::HandleFrame(eCPDEUseCase useCase) {
    DepthFrame& in = filter_.useCaseIn[useCase];
    const bool tele = in.channel == TELE_CAM_CH;
    const auto& out = filter_.useCaseOut[useCase].outBuf;
    PDE_MESSAGE("SDoF %s frame. MP:%d, ST:%d", tele ? "Tele" : "wide", in.meta()->masterCamPreview,
                in.syncTag());
    PDE_MESSAGE(" %s : Dx %p Dy %p NormDx %p", tele ? "Tele" : "Wide",
                static_cast<void*>(out[DepthOutputs::DX].get()),
                static_cast<void*>(out[DepthOutputs::DY].get()),
                static_cast<void*>(out[DepthOutputs::NORMALISED].get()));
    if (in.image() == nullptr) {
        PDE_ERROR("a frame of the rear pair has no picture");
        return false;
    }
    const DepthProperties& wanted = filter_.properties;
    if (wanted.Dumps(filter_.sdofFrameCounter, wanted.inputDumpRatio) &&
        (wanted.frameDump & (tele ? DUMP_TELE : DUMP_WIDE)) != 0)
        CDebugUtility::saveDebugFile(in.image()->DataPointer(), in.image()->Size(),
                                     tele ? "PDE-SDOF-%08x-Tele.raw" : "PDE-SDOF-%08x-Wide.raw",
                                     in.syncTag());
    copy_picture_to_host(in);
    return tele ? SDoFHandleFrameTele(in) : SDoFHandleFrameWide(in);
}

/// While the wide camera leads the preview, its frames only replace others that wait.
bool RearPairFlow::SDoFHandleFrameWide(DepthFrame& in) {
    const auto& first = filter_.adjacent;
    const bool replaces = first.busy && first.channel == WIDE_CAM_CH;
    const bool completes = first.busy && !replaces && *first.syncTag == in.syncTag();
    if (!replaces && (leads_preview(in) || (first.busy && !completes))) return Refuse(in);
    SDoFCheckAndUseOutOfBoundMetaData(in, false);
    if (completes) return SDoFProduceTeleWideDepth({in, first.frame});
    if (!filter_.StoreAdjacentInputBuffers(rear)) return false;
    filter_.useCaseOut[rear] = {}; // the tele frame brings the pair's
    return true;
}

bool RearPairFlow::SDoFHandleFrameTele(DepthFrame& in) {
    const auto& first = filter_.adjacent;
    filter_.useCaseOut[rear].sinkHostMeta = in.inputRefs[DepthFrame::HOST_METADATA];
    SDoFCheckAndUseOutOfBoundMetaData(in, leads_preview(in));
    if (!first.busy || first.channel == TELE_CAM_CH) {
        return filter_.keepOutputBuffers = filter_.StoreAdjacentInputBuffers(rear);
    }
    return *first.syncTag == in.syncTag() ? SDoFProduceTeleWideDepth({first.frame, in})
                                          : Refuse(in);
}

bool RearPairFlow::Refuse(const DepthFrame& in) const {
    const auto& first = filter_.adjacent;
    PELLUM_WARNING(
        filter_.DbgLevelGet(), "SDoF %s frame. MP:%d, ST:%d Adjacent ST:%d CH:%d STORED:%d",
        in.channel == TELE_CAM_CH ? "Tele" : "Wide", in.meta()->masterCamPreview, in.syncTag(),
        first.syncTag.value_or(0), static_cast<int>(first.channel), first.busy);
    return false;
}

/// The host may want what concerns depth in a buffer of its own. Then the frame's block goes back
/// at once.
void RearPairFlow::SDoFCheckAndUseOutOfBoundMetaData(DepthFrame& in, bool ownMeta) {
    if (!filter_.outOfBoundDepth[TELE_CAM_CH]) return;
    PDE_MESSAGE("Running in OutOfBound mode");
    if (ownMeta) {
        DepthOutputs& out = filter_.useCaseOut[rear];
        if (!out.outBuf9 || out.outBuf9->Size() < depth_block.size()) {
            PDE_ERROR("No output Depth Meta Buffer");
            return;
        }
        std::memset(out.outBuf9->DataPointer(), 0, depth_block.size());
        auto& header = *out.outBuf9.as<sCIspMetaDataShared>();
        std::memcpy(&header, in.host().header(), offsetof(sCIspMetaDataShared, offsets));
        depth_block.write_directory(header);
        std::ranges::copy(in.host().bytes(CISP_META_DATA_INPUT),
                          out.outBuf9.as<std::byte>() + depth_block[CISP_META_DATA_INPUT].offset);
        out.sinkHostMeta = out.outBuf9;
    }
    in.inputRefs[DepthFrame::HOST_METADATA].Release();
    in.inputRefs[DepthFrame::HOST_DEPTH].Release();
}

// --- and are compared ----------------------------------------------------------------------------

bool RearPairFlow::SDoFProduceTeleWideDepth(const Pair& pair) {
    const bool last = &pair.tele == &filter_.useCaseIn[rear];
    PDE_MESSAGE("RefSource:%s[%d]", last ? "Tele" : "Wide", last);
    filter_.adjacent.busy = filter_.keepOutputBuffers = false;
    DumpText(pair);

    DepthOutputs& out = filter_.useCaseOut[rear];
    const DepthRequest& request = filter_.requests[rear];
    const bool forTones = (request.options & DepthRequest::CTM) != 0;
    const auto& maps = out.outBuf;
    const bool wanted = maps[DepthOutputs::DX] ||
                        (!forTones && (maps[DepthOutputs::DY] || maps[DepthOutputs::NORMALISED]));
    if (!request.configured || !wanted) {
        PDE_MESSAGE("No output buffers");
        return false;
    }
    frameStartTime_ = IspTimeCodeGet();
    if (auto* const report = HostBlock(out.sinkHostMeta.get()).section<sCIspMetaDataSharedDepth>())
        report->disparityOffset = report->disparityScale = 0;
    PDE_MESSAGE("Wide/Tele %s use-case", forTones ? "CTM" : "Portrait");
    pass_ = forTones ? PDE_REGS_REAR_MATCH : PDE_REGS_REAR;
    if (forTones) {
        // The first pass writes where the host may still work on a projector's matches.
        if (filter_.calibration.IsOut() || !filter_.PDEPowerUp(TELE_CAM_CH)) return false;
        filter_.driver.LoadToneRegisters(PDE_REGS_REAR_MATCH);
        filter_.currRegsType = PDE_REGS_REAR_MATCH;
    } else if (!SDoFReconfigurePDE()) {
        return false;
    }
    if (!Bind(pair)) return false;
    filter_.PassStart(*this, rear, CPDEDrv::Start::both);
    return true;
}

/// False: the engine has no registers for this.
bool RearPairFlow::SDoFReconfigurePDE() {
    const DepthRequest& request = filter_.requests[rear];
    const bool current = filter_.currRegsType == PDE_REGS_REAR && size_.width == request.width &&
                         size_.height == request.height;
    if (current) return true;
    PDE_MESSAGE("*** PDE SDoF Switched Regs Config: OldRegType=%d NewRegType=%d, w %d h %d "
                "storeCache=%d",
                filter_.currRegsType, PDE_REGS_REAR, request.width, request.height, 0);
    if (!filter_.PDEPowerUp(TELE_CAM_CH)) return false;
    filter_.currRegsType = PDE_REGS_NONE;
    size_ = {request.width, request.height};
    filter_.driver.SetOutputFormatFP16(false); // the projector's maps may be
    const int status =
        filter_.driver.PrepareCfg(rearCalib, PDE_REGS_REAR, filter_.properties.regsTweak, size_);
    if (status != 0) {
        PDE_ERROR("no registers for %dx%d of the rear pair: %d", request.width, request.height,
                  status);
        return false;
    }
    filter_.currRegsType = PDE_REGS_REAR;
    return true;
}

/// False: none of them has room.
bool RearPairFlow::BindMaps(std::initializer_list<MapOutput> maps) {
    bool writes = false;
    for (const auto& [channel, slot] : maps) {
        HeldBuffer& buffer = filter_.useCaseOut[rear].outBuf[slot];
        if (filter_.driver.SetWMAChannel(channel, buffer.get()))
            writes = true;
        else
            buffer.Release(); // it would come back with what was in it
    }
    return writes;
}

/// For the second pass.
bool RearPairFlow::BindMatches() {
    filter_.calibration.hasPicture = false; // the tiles take its place
    return std::ranges::all_of(matches, [this](const Matches& it) {
        const std::span<std::byte> plane = filter_.workspace[it.plane];
        return filter_.driver.SetWMAChannelBuffer(it.write,
                                                  {plane.data(), plane.size(), it.plane.stride});
    });
}

bool RearPairFlow::Bind(const Pair& pair) {
    CPDEDrv& driver = filter_.driver;
    DepthOutputs& out = filter_.useCaseOut[rear];
    driver.ResetWMAChannels();
    const bool writes = pass_ == PDE_REGS_REAR
                            ? BindMaps({{PDE_WRITE_DX, DepthOutputs::DX},
                                        {PDE_WRITE_DY, DepthOutputs::DY},
                                        {PDE_WRITE_NORMALISED, DepthOutputs::NORMALISED}})
                            : BindMatches();
    // One of the two channels has them.
    for (const std::size_t channel : {TELE_CAM_CH, WIDE_CAM_CH})
        if (!out.gmsPointsBuf)
            out.gmsPointsBuf = filter_.BufferFrom(channel, CPDEPROC_POOL_GMS_INTERNAL);
    if (!driver.SetWMAChannel(PDE_WRITE_GMS, out.gmsPointsBuf.get(), gms_header_size)) {
        PDE_ERROR("buffer unavailable for SDoF GMS Loop");
        out.gmsPointsBuf.Release();
    }

    const auto reads = [&driver](ePDERMACh channel, const CBuffer& image) {
        driver.SetRMAStride(channel, static_cast<std::uint32_t>(image.Stride()));
        return driver.SetRMAChannel(channel, image.DataPointer(), image.Size());
    };
    return writes && reads(PDE_READ_FRAME, *pair.tele.image()) &&
           reads(PDE_READ_REFERENCE, *pair.wide.image());
}

/// False: there is nothing to refine, or nowhere to write it.
bool RearPairFlow::SDoFHandleFramesSIP0Done() {
    CPDEDrv& driver = filter_.driver;
    PDE_MESSAGE("<<< PDE SIP0 Done GC=0x%08zx", gmsPointCount_);
    driver.LoadToneRegisters(PDE_REGS_REAR_REFINE);
    pass_ = PDE_REGS_REAR_REFINE;
    filter_.currRegsType = PDE_REGS_REAR_REFINE;
    driver.ResetWMAChannels();
    if (!BindMaps(
            {{PDE_WRITE_REFINED_DX, DepthOutputs::DX}, {PDE_WRITE_REFINED_DY, DepthOutputs::DY}}))
        return false;
    for (const Matches& it : matches) {
        const std::span<std::byte> plane = filter_.workspace[it.plane];
        driver.SetRMAStride(it.read, static_cast<std::uint32_t>(it.plane.stride));
        if (!driver.SetRMAChannel(it.read, plane.data(), plane.size())) return false;
    }
    filter_.PassStart(*this, rear, CPDEDrv::Start::planes);
    return true;
}

DepthFlow::After RearPairFlow::HandlePassDone(eCPDEUseCase useCase) {
    if (pass_ != PDE_REGS_REAR_REFINE) SdoFUpdateGMSData();
    if (pass_ == PDE_REGS_REAR_MATCH)
        return SDoFHandleFramesSIP0Done() ? After::next_pass : After::finished;
    const CPDEDrv& driver = filter_.driver;
    const DepthFrame &second = filter_.useCaseIn[useCase], &first = filter_.adjacent.frame;
    DepthOutputs& out = filter_.useCaseOut[useCase];
    PDE_MESSAGE("<<< PDE SDoF Done (%d uSec)! NormDX=0x%08x DX=0x%08x GC=0x%08x",
                MicrosecondsSince(frameStartTime_), driver.GetWMADataCounter(PDE_WRITE_NORMALISED),
                driver.GetWMADataCounter(PDE_WRITE_DX), driver.GetWMADataCounter(PDE_WRITE_GMS));
    if (auto* const report = HostBlock(out.sinkHostMeta.get()).section<sCIspMetaDataSharedDepth>())
        report->pair.shiftX = -56;
    DumpResults(second.syncTag());

    const auto& [dx, dy, gms, normalised, depth] = out.outBuf;
    if (!filter_.Post(TELE_CAM_CH, CPDEPROC_OUTPUT_FRAME,
                      {out.sinkHostMeta.get(), dx.get(), dy.get(), gms.get(), normalised.get(),
                       depth.get(), out.outBuf9.get()},
                      (second.channel == TELE_CAM_CH ? second : first).info))
        PDE_ERROR("the sink can't keep up, a pair's disparities are dropped: ST %d",
                  second.syncTag());
    SDoFGMSLoopFitLine();
    ++filter_.sdofFrameCounter;
    return After::finished;
}

// --- the cameras' alignment ----------------------------------------------------------------------

/// The host may want them, too.
void RearPairFlow::SdoFUpdateGMSData() {
    const DepthOutputs& out = filter_.useCaseOut[rear];
    const HeldBuffer& points = out.gmsPointsBuf;
    gmsPointCount_ = 0;
    if (!points) return;
    const std::size_t count = gmsPointCount_ =
        std::min<std::size_t>(filter_.driver.GetWMADataCounter(PDE_WRITE_GMS),
                              (points->Size() - gms_header_size) / sizeof(sCIspGMSPoint));
    points->Invalidate();
    *static_cast<std::uint16_t*>(points->DataPointer()) = static_cast<std::uint16_t>(count);
    WriteBackDataCacheRange(points->DataPointer(), gms_header_size);
    if (const HeldBuffer& copy = out.outBuf[DepthOutputs::GMS];
        copy && copy->Size() >= gms_header_size) {
        const std::size_t fitting =
            std::min(count, (copy->Size() - gms_header_size) / sizeof(sCIspGMSPoint));
        const std::size_t size = gms_header_size + fitting * sizeof(sCIspGMSPoint);
        std::memcpy(copy->DataPointer(), points->DataPointer(), size);
        *static_cast<std::uint16_t*>(copy->DataPointer()) = static_cast<std::uint16_t>(fitting);
        WriteBackDataCacheRange(copy->DataPointer(), size);
    }
}

/// Only pairs that were taken with the last correction, and by lenses that stand still, tell what
/// is left to correct.
void RearPairFlow::SDoFGMSLoopFitLine() {
    const sMetaData &second = *filter_.useCaseIn[rear].meta(),
                    &first = *filter_.adjacent.frame.meta();
    if (gmsPointCount_ == 0 || second.distortion.correction != correction_.corrId ||
        first.af.focusStatus != 0 || second.af.focusStatus != 0)
        return;
    const auto* const list = reinterpret_cast<const sCIspGMSPoint*>(
        static_cast<const std::byte*>(filter_.useCaseOut[rear].gmsPointsBuf->DataPointer()) +
        gms_header_size);
    const CPDEDrv::Size part = filter_.driver.GetRgROI0();
    const double gmsScale = first.distortion.crop.width / 640.0;
    if (!correction_.Update(fitting_.CalcScaleOffset({list, gmsPointCount_}, gmsScale,
                                                     part.width >> 16, part.height >> 16)))
        return;
    const sPDE_GMSCorrections message =
        correction_.Message(camera::board_traits().cameras_are_turned);
    PDE_MESSAGE("PDE GMS corrections %d PPX=%f EFL=%f PPY=%f", message.corrId, message.x,
                message.efl, message.y);
    if (!filter_.Post(WIDE_CAM_CH, CPDEPROC_OUTPUT_IC, {nullptr}, message))
        PDE_ERROR("the capture filter can't keep up, a correction is dropped");
}

void RearPairFlow::HandleResults(std::span<const std::byte> data) {
    sPDE_GMSOutputConfig result;
    if (data.size() < sizeof(result)) return;
    std::memcpy(&result, data.data(), sizeof(result));
    PDE_MESSAGE("Got GMS Loop Results, RcvST %u, curr corrId %u new corrId %u", result.syncTag,
                correction_.corrId, result.corrId);
    if (correction_.Adopt(result))
        PDE_MESSAGE("OffsetX %f OffsetY %f EFL %f", correction_.PPX, correction_.PPY,
                    correction_.EFL);
}

// --- files for engineers -------------------------------------------------------------------------

void RearPairFlow::DumpText(const Pair& pair) const {
    const DepthProperties& wanted = filter_.properties;
    const bool still = wanted.stillDump != 0 && pair.tele.info.kind == FRAME_KIND_STILL;
    if ((wanted.frameDump & DUMP_TEXT) == 0 ||
        !(still || wanted.Dumps(filter_.sdofFrameCounter, wanted.frameDumpRatio)))
        return;
    const sMetaData &tele = *pair.tele.meta(), &wide = *pair.wide.meta();
    const sRect16& crop = wide.distortion.crop;
    char text[256];
    const int length = std::snprintf(
        text, sizeof(text),
        "TS=%llu,%llu CID=%d PPX=%f PPY=%f EFL=%f CROP=%d,%d,%d,%d FOCUS=%d,%d, SyncTagWide=%d, "
        "SyncTagTele=%d\n",
        static_cast<unsigned long long>(tele.timestamp),
        static_cast<unsigned long long>(wide.timestamp), correction_.corrId, correction_.PPX,
        correction_.PPY, correction_.EFL, crop.x, crop.y, crop.width, crop.height,
        wide.af.focusStatus, tele.af.focusStatus, pair.wide.syncTag(), pair.tele.syncTag());
    CDebugUtility::saveDebugFile(text, std::min<unsigned long>(length, sizeof(text) - 1),
                                 "PDE-SDOF-%08x-Meta.txt", pair.tele.syncTag());
}

void RearPairFlow::DumpResults(std::uint32_t tag) const {
    const DepthProperties& wanted = filter_.properties;
    if (!wanted.Dumps(filter_.sdofFrameCounter, wanted.frameDumpRatio)) return;
    const DepthOutputs& out = filter_.useCaseOut[rear];
    const auto save = [&](Dump bit, const HeldBuffer& buffer, std::size_t size, const char* name) {
        if ((wanted.frameDump & bit) != 0 && buffer)
            CDebugUtility::saveDebugFile(buffer->DataPointer(), std::min(buffer->Size(), size),
                                         "PDE-SDOF-%08x-%s.raw", tag, name);
    };
    save(DUMP_NORMALISED, out.outBuf[DepthOutputs::NORMALISED], SIZE_MAX, "NormDX");
    save(DUMP_DX, out.outBuf[DepthOutputs::DX], SIZE_MAX, "DX");
    save(DUMP_DY, out.outBuf[DepthOutputs::DY], SIZE_MAX, "DY");
    save(DUMP_POINTS, out.gmsPointsBuf, gms_header_size + gmsPointCount_ * sizeof(sCIspGMSPoint),
         "GMC");
    const sShiftParams shift = filter_.driver.GetShiftParams();
    if ((wanted.frameDump & DUMP_CALIBRATION) != 0)
        CDebugUtility::saveDebugFile(&rearCalib, sizeof(rearCalib), "PDE-SDOF-%08x-PCECalib.raw",
                                     tag);
    if ((wanted.frameDump & DUMP_SHIFT) != 0)
        CDebugUtility::saveDebugFile(&shift, sizeof(shift), "PDE-SDOF-%08x-ShiftParams.raw", tag);
}
