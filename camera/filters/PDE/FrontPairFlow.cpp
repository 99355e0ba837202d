/*
 * Two engine passes compare a colour frame with the infrared frame that waits in `adjacent`.
 * HandleFrame starts the first, which turns the colour picture into tiles in the workspace's
 * workBuffer. HandlePassDone then goes by `compares_`: after the first pass it binds those tiles
 * as the reference and starts the second, after the second it reports, may fuse both disparity
 * maps and posts them. The tiles have to stay untouched between the passes. If a step before the
 * second pass fails, the pair ends there and this flow posts no maps for it. What is posted goes
 * out under the infrared channel and with the infrared frame's info.
 */
#include "camera/filters/PDE/FrontPairFlow.h"

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/PDE/GMS/fusion.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/filters/PDE/debug_picture.h"
#include "camera/filters/PDE/substitutes.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections_3a.h"
#include "camera/system/CSystemConfigurator.h"
#include "rtxc/arm.h"

#define PDE_MESSAGE(...) PELLUM_MESSAGE(filter_.DbgLevelGet(), __VA_ARGS__)
#define PDE_ERROR(...) PELLUM_ERROR(filter_.DbgLevelGet(), __VA_ARGS__)

namespace {

constexpr eCPDEUseCase front = CPDEPROC_UC_FRONT_STEREO;
/// Twice the pixels that have room in the workspace: each takes half a byte.
constexpr std::uint32_t most_pixels = 2 * Workspace::workBuffer.size;

/// Exposure changes would spoil what a calibration is mended by.
bool IsSteady(const DepthFrame& color) {
    // A host block without this section counts as unsteady, so the second pass then takes the
    // plain PDE_REGS_FRONT.
    const auto* const exposure = color.host().section<sCIspMetaDataSharedAE>();
    return exposure != nullptr && exposure->aeStable != 0;
}

} // namespace

bool FrontPairFlow::HandleFrame(eCPDEUseCase useCase) {
    // Both are references into the filter, not copies. The second step reads the infrared frame
    // there again, so it has to stay until the second pass has ended.
    const DepthFrame &color = filter_.useCaseIn[useCase], &infrared = filter_.adjacent.frame;
    const DepthOutputs& out = filter_.useCaseOut[useCase];
    const DepthRequest& request = filter_.requests[useCase];
    PDE_MESSAGE("Stereo RGB Frame. G:%d", filter_.calibration.gmcState);
    // The partner must have been measured under the same use case, as its outputs are looked up by
    // that use case as well. The image is tested here because the next condition asks it for its
    // stride.
    if (color.image() == nullptr || !infrared || filter_.adjacent.useCase != useCase) {
        PDE_MESSAGE("the colour frame has no partner");
        return false;
    }
    // The width is widened because two 16-bit numbers would multiply as int and could overflow; as
    // unsigned 32-bit values even 65535 x 65535 fits. A map of 552x656 has 362112 pixels and needs
    // 181056 bytes of tiles. The driver is asked last, so its input format stays as it was when
    // something else is missing.
    if (!request.configured || !out.outBuf6 ||
        std::uint32_t{request.width} * request.height > most_pixels || !filter_.tarsaCalib ||
        !filter_.driver.SetInputFormat(FE_PIXEL_FORMAT_RAW10, FE_PIXEL_PACKED,
                                       static_cast<std::uint32_t>(color.image()->Stride()))) {
        PDE_MESSAGE("No outdx2 %p, no outen (%d) no calib (%d) or bad size (%d,%d).. Skipping!",
                    static_cast<void*>(out.outBuf6.get()), request.configured,
                    filter_.tarsaCalib.has_value(), request.width, request.height);
        return false;
    }
    frameStartTime_ = IspTimeCodeGet();
    const std::span<std::byte> tiles = filter_.workspace[Workspace::workBuffer];
    // The colour picture comes in through the reference channel here. In the second pass the same
    // channel reads the tiles that were made of it. If one of these steps fails, no pass starts
    // and the caller learns that this was all.
    if (!FronStereoReconfigurePDE(PDE_REGS_FRONT_COLOR) ||
        !filter_.driver.setMemForOutputTileWma(PDE_WRITE_TILES_2,
                                               {tiles.data(), tiles.size(), 0}) ||
        !BindPicture(PDE_READ_REFERENCE, *color.image()))
        return false;
    copy_picture_to_host(color);
    // This has to be settled before the pass starts, since HandlePassDone has only this flag to
    // tell the two passes apart.
    compares_ = false;
    filter_.PassStart(*this, useCase, CPDEDrv::Start::reference);
    return true;
}

/// False: the engine has no registers for this. The host can take the calibration away while the
/// first pass runs.
bool FrontPairFlow::FronStereoReconfigurePDE(eCPDERegsType type) {
    if (!filter_.tarsaCalib) return false;
    const DepthRequest& request = filter_.requests[front];
    PDE_MESSAGE("*** PDE Front Stereo Switched Regs Config: Old=%d New=%d, w %d h %d storeCache=%d",
                filter_.currRegsType, type, request.width, request.height, 0);
    if (!filter_.PDEPowerUp(filter_.useCaseIn[front].channel)) return false;
    // From here until PrepareCfg has succeeded, the registers belong to no type. After a failure
    // it stays so, and ProjectorFlow, which compares this type with the one that it needs, can't
    // take half-made registers for its own.
    filter_.currRegsType = PDE_REGS_NONE;
    filter_.driver.SetOutputFormatFP16((request.options & DepthRequest::HALF_FLOAT) != 0);
    const int status = filter_.driver.PrepareCfg(
        *filter_.tarsaCalib, type, filter_.properties.regsTweak, {request.width, request.height});
    if (status != 0) {
        PDE_ERROR("no registers of type %d for %dx%d: %d", type, request.width, request.height,
                  status);
        return false;
    }
    filter_.currRegsType = type;
    return true;
}

// The stride goes to the driver first and has no result to look at; what comes back speaks for
// address and size alone.
bool FrontPairFlow::BindPicture(ePDERMACh channel, const CBuffer& image) {
    filter_.driver.SetRMAStride(channel, static_cast<std::uint32_t>(image.Stride()));
    return filter_.driver.SetRMAChannel(channel, image.DataPointer(), image.Size());
}

DepthFlow::After FrontPairFlow::HandlePassDone(eCPDEUseCase) {
    return compares_ ? FrontStereoHandleFrameSecondPassDone()
                     : FrontStereoHandleFrameFistPassDone();
}

DepthFlow::After FrontPairFlow::FrontStereoHandleFrameFistPassDone() {
    CPDEDrv& driver = filter_.driver;
    const DepthFrame& infrared = filter_.adjacent.frame;
    DepthOutputs& out = filter_.useCaseOut[front];
    const sMetaData& meta = *infrared.meta();
    const CalibrationLoop& calibration = filter_.calibration;
    // Taken once, so that the choice of registers and `calibrates_` below rest on the same state,
    // even if the calibration moves on in between.
    const bool mends = calibration.gmcState == GMC_RGB_IR_NEED_TO_RUN;
    PDE_MESSAGE("<<< PDE RGB first pass Done (%d uSec)! NormDX=0x%08x, G:%d",
                MicrosecondsSince(frameStartTime_), driver.GetWMADataCounter(PDE_WRITE_NORMALISED),
                filter_.calibration.gmcState);
    frameStartTime_ = IspTimeCodeGet();
    // The first pass has left the engine set to packed RAW10 with the colour picture's stride. The
    // infrared frame has a format and a stride of its own, so they are set again before the
    // registers are made.
    if (!driver.SetInputFormat(eFEPixelFormat{meta.format.pixelFormat},
                               eFEPixelPackType{meta.format.packType},
                               static_cast<std::uint32_t>(infrared.image()->Stride())) ||
        !FronStereoReconfigurePDE(mends && IsSteady(filter_.useCaseIn[front]) ? PDE_REGS_FRONT_GMC
                                                                              : PDE_REGS_FRONT))
        return After::finished;

    // The registers have channels on that have no buffer yet.
    driver.ResetWMAChannels();
    // A buffer that the driver refuses is emptied in `out` itself, so the later steps and the post
    // treat it as missing.
    const auto write = [&driver](ePDEWMACh channel, HeldBuffer& buffer, std::size_t offset = 0) {
        const bool writes = driver.SetWMAChannel(channel, buffer.get(), offset);
        if (!writes) buffer.Release(); // it would come back with what was in it
        return writes;
    };
    // The points start behind the header, whose count can only be filled in when the pass is over.
    // The results of these three calls are ignored, because a pair can do without these maps.
    write(PDE_WRITE_GMS, out.outBuf[DepthOutputs::GMS], gms_header_size);
    write(PDE_WRITE_DX, out.outBuf[DepthOutputs::DX]);
    write(PDE_WRITE_DY, out.outBuf[DepthOutputs::DY]);
    const std::span<std::byte> tiles = filter_.workspace[Workspace::workBuffer];
    // Only these are indispensable: the pair's own disparities, the infrared picture and the tiles
    // from the first pass.
    if (!write(PDE_WRITE_NORMALISED, out.outBuf6) ||
        !BindPicture(PDE_READ_FRAME, *infrared.image()) ||
        !driver.SetRMAChannel(PDE_READ_REFERENCE, tiles.data(), tiles.size()))
        return After::finished;
    // The substitutes come after the host's buffers, because `write` may just have emptied a slot
    // and `out` is handed over as it stands now.
    calibrates_ = mends && calibration.TarsaGMCRunPossible();
    if (calibrates_) substitute_for_calibration(filter_, out);
    // Set only when all is bound, and still before the start, so that the end of this pass leads
    // to the second step.
    compares_ = true;
    filter_.PassStart(*this, front, CPDEDrv::Start::both);
    return After::next_pass;
}

DepthFlow::After FrontPairFlow::FrontStereoHandleFrameSecondPassDone() {
    const CPDEDrv& driver = filter_.driver;
    const DepthFrame& infrared = filter_.adjacent.frame;
    DepthOutputs& out = filter_.useCaseOut[front];
    const std::uint32_t points = driver.GetWMADataCounter(PDE_WRITE_GMS);
    PDE_MESSAGE("<<< PDE RGB second pass Done (%d uSec)! NormDX=0x%08x GC=%x",
                MicrosecondsSince(frameStartTime_), driver.GetWMADataCounter(PDE_WRITE_NORMALISED),
                points);
    // The cache is invalidated first, as the other order could throw the new count away. The count
    // has 16 bits and is capped: 0x12345 points are given as 0xFFFF, where a plain cast would make
    // 0x2345 of them. Only the header is written back, since the CPU has changed no more than
    // that.
    if (const HeldBuffer& list = out.outBuf[DepthOutputs::GMS]) {
        list->Invalidate();
        *static_cast<std::uint16_t*>(list->DataPointer()) =
            static_cast<std::uint16_t>(std::min(points, 0xFFFFu));
        WriteBackDataCacheRange(list->DataPointer(), gms_header_size);
    }
    // Calibration and state are looked at again, because either may have changed while the pass
    // ran.
    if (calibrates_ && filter_.tarsaCalib && filter_.calibration.gmcState == GMC_RGB_IR_NEED_TO_RUN)
        filter_.calibration.TarsaGMCRun(infrared, out);
    // The report goes into the infrared frame's host block, so it has to be complete before the
    // post below.
    FrontStereoHandleFrameDoneMetaData(driver.GetPSBDepthBin0());

    constexpr std::uint32_t fused = 2;
    const CSystemConfigurator* const system = CSystemConfigurator::Instance();
    // The fusion comes last in this condition because it changes the projector's map in place; it
    // must not run unless the setting asks for it.
    const bool fuses =
        system != nullptr && system->IrRgbStereoDepthGet() == fused && FrontStereoFuseDXBuffers();
    const auto& [dx, dy, gms, normalised, depth] = out.outBuf;
    const auto post = [&](auto*... more) {
        return filter_.Post(IR_CAM_CH, CPDEPROC_OUTPUT_FRAME,
                            {out.sinkHostMeta.get(), dx.get(), dy.get(), gms.get(),
                             normalised.get(), depth.get(), more...},
                            infrared.info);
    };
    // After a fusion the pair's disparities are already part of the projector's map, and six
    // buffers go out. Otherwise the pair's own map follows as the seventh.
    const bool posted = fuses ? post() : post(out.outBuf6.get());
    if (!posted)
        PDE_ERROR("the sink can't keep up, a pair's disparities are dropped: frame=%d",
                  infrared.meta()->frameCount);

    const DepthProperties& wanted = filter_.properties;
    const auto dump = [&](std::uint32_t bit, const HeldBuffer& map, const char* name) {
        if ((wanted.frameDump & bit) != 0 && map)
            CDebugUtility::saveDebugFile(map->DataPointer(), map->Size(), "PDE-SDOF-%08x-%s.raw",
                                         infrared.syncTag(), name);
    };
    // With `frameDump` 0x2008 both maps are written, with 8 only the first. At a ratio of 4 that
    // happens for frames 0, 4, 8 and so on. After a fusion, "NormDx" holds the fused map and no
    // longer the projector's own.
    if (wanted.Dumps(filter_.sdofFrameCounter, wanted.frameDumpRatio)) {
        dump(1 << 3, normalised, "NormDx");
        dump(1 << 13, out.outBuf6, "NormDx2");
    }
    return After::finished;
}

void FrontPairFlow::FrontStereoHandleFrameDoneMetaData(std::uint32_t matches) const {
    auto* const report = filter_.adjacent.frame.host().section<sCIspMetaDataSharedDepth>();
    if (report == nullptr) return;
    const sShiftParams shift = filter_.driver.GetShiftParams();
    filter_.calibration.Report(report->pair);
    report->pair.measured = 1;
    report->pair.matches = matches;
    report->pair.shiftX = shift.shiftX;
    report->pair.shiftY = shift.shiftY;
    // The scales are copied as one block, from `irScale` to the end of the structure. A member
    // added on one side only would change the sizes and stop the build here, before the copy could
    // run too far or fall short.
    static_assert(sizeof(shift) == offsetof(sShiftParams, irScale) + sizeof(report->pair.shift));
    std::memcpy(report->pair.shift, &shift.irScale, sizeof(report->pair.shift));
}

/// False: a map is missing, too small for this, or in another format, unit or view than the pair's.
bool FrontPairFlow::FrontStereoFuseDXBuffers() {
    const std::uint64_t start = IspTimeCodeGet();
    const DepthOutputs& out = filter_.useCaseOut[front];
    const DepthRequest& request = filter_.requests[front];
    // ProjectorFlow sets `isLikePair` only for PDE_REGS_SPARSE_COLOR. Disparities from other
    // registers are left unfused.
    if ((request.options & DepthRequest::HALF_FLOAT) != 0 || !out.isLikePair) return false;
    const HeldBuffer &projector = out.outBuf[DepthOutputs::NORMALISED], &pair = out.outBuf6;
    // The fusion gets a single stride for both maps, so they have to agree in it.
    if (!projector || !pair || projector->Stride() != pair->Stride()) return false;
    // The engine has written both maps in memory, so the CPU must drop what its cache still holds
    // of them before it reads.
    for (const HeldBuffer& map : {projector, pair})
        map->Invalidate();
    const auto bytes = [](const HeldBuffer& map) {
        return std::span(static_cast<std::byte*>(map->DataPointer()), map->Size());
    };
    // The lowest bit of the stride is cleared, so 1105 would count as 1104.
    if (!fuse_disparities({bytes(projector), bytes(pair), projector->Stride() & ~std::size_t{1}},
                          request.width, request.height))
        return false;
    // The result lies in the projector's buffer and has been written by the CPU. Without this, a
    // reader that doesn't share the cache would still find the old disparities.
    WriteBackDataCacheRange(projector->DataPointer(), projector->Size());
    PDE_MESSAGE("*** FuseDxBuffers End (%d uSec) ***", MicrosecondsSince(start));
    return true;
}
