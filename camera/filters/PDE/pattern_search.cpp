// Whether a probing frame shows what the projector was told to show.

#include "camera/common/SysUtil.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "rtxc/arm.h"

// Needs filter_ in scope, so it works in the flow's methods but not in the free functions below.
#define PPD_MESSAGE(...) PELLUM_MESSAGE(filter_.DbgLevelGet(), __VA_ARGS__)

namespace {

// An empty view, with null data, stands for a buffer that can't hold the picture; PPDRun() refuses
// it. The stride is in bytes at two per pixel: 640 x 480 needs a stride of at least 1280 and
// 614400 bytes.
PPDImage view(const void* data, std::size_t bytes, std::size_t stride, CPDEDrv::Size size) {
    if (data == nullptr || stride < 2 * std::size_t{size.width} || bytes < stride * size.height)
        return {};
    return {static_cast<const std::uint16_t*>(data), size.width, size.height, stride};
}

FaceRoi region_of(const sCPDEFace& face) {
    // Without a valid face the detector gets an empty region.
    if (!face.valid) return {};
    return {static_cast<float>(face.x),
            static_cast<float>(face.y),
            static_cast<float>(face.width),
            static_cast<float>(face.height),
            {},
            FaceRoi::FACE};
}

} // namespace

/// One of the maps that the pass has written, to a buffer of the host's or to the workspace.
PPDImage ProjectorFlow::MapOf(const DepthOutputs& out, DepthOutputs::Slot slot,
                              const Workspace::Plane& plane) const {
    const CPDEDrv::Size grid = filter_.driver.GetRGSize();
    // A buffer of the host's goes first, as the pass has then written there and not to the
    // workspace.
    if (CBuffer* const buffer = out.outBuf[slot].get())
        return view(buffer->DataPointer(), buffer->Size(), buffer->Stride(), grid);
    if (filter_.calibration.IsOut()) return {}; // the host has it
    const std::span<std::byte> map = filter_.workspace[plane];
    // The hardware wrote this map past the processor's cache, which might still hold older lines.
    InvalidateDataCacheRange(map.data(), map.size());
    return view(map.data(), map.size(), plane.stride, grid);
}

/// The detector's answer, or what is missing.
int ProjectorFlow::PPDRun(eCPDEUseCase useCase) {
    // These stand for a search that didn't take place. ReportWhole() passes them on to the host
    // like the detector's own answers.
    constexpr int bad_input = -1, bad_pattern = -2, bad_probing = -3;
    const std::uint64_t start = IspTimeCodeGet();
    const DepthFrame& in = filter_.useCaseIn[useCase];
    const DepthOutputs& out = filter_.useCaseOut[useCase];
    const sMetaData& meta = *in.meta();
    CBuffer* const image = in.image();
    PPDImage ir = view(image->DataPointer(), image->Size(), image->Stride(),
                       filter_.driver.GetRMASize(PDE_READ_FRAME));
    // Each pixel fills 16 bits, of which the sensor's format uses fewer; the detector is told how
    // many.
    ir.significantBits = RawPixelCountGet(eFEPixelFormat{meta.format.pixelFormat});
    const PPDImage dx = MapOf(out, DepthOutputs::DX, Workspace::dxBuffer);
    const PPDImage dy = MapOf(out, DepthOutputs::DY, Workspace::dyBuffer);
    // The host may have taken the calibration away while the pass ran.
    if (meta.format.packType != FE_PIXEL_UNPACKED || ir.data == nullptr || dx.data == nullptr ||
        dy.data == nullptr || !hasSpots_ || !filter_.tarsaCalib) {
        PPD_MESSAGE("PPD: Bad Input %p %p %p %d!", static_cast<const void*>(ir.data),
                    static_cast<const void*>(dx.data), static_cast<const void*>(dy.data),
                    hasSpots_);
        return bad_input;
    }
    // A reference, so the face is stored for the report too, even if a check below ends the
    // search. After bad input the older face stays.
    sCPDEFace& face = filter_.calibration.lastFace;
    face = GetLastFace(meta, false, filter_.properties.faceTimeout, filter_.DbgLevelGet());

    // Also keeps the index into pattern_types between 0 and 3.
    if (!has_dots(currSubMode_)) {
        PPD_MESSAGE("PPD: Bad subMode %d!", currSubMode_);
        return bad_pattern;
    }
    // 0 means that no code word was asked for. The detector counts the two from 0, hence the - 1
    // in its call.
    if (currCodeWord_ != 1 && currCodeWord_ != 2) {
        PPD_MESSAGE("PPD: Bad probeMode %d!", currCodeWord_);
        return bad_probing;
    }
    // Indexed by the pattern less SPARSE: DENSE is 2, takes place 1 and gives 2, while
    // SPARSE_LOWPOWER is 3, takes place 2 and gives 1. A change to the enum's order has to be
    // repeated here.
    constexpr std::uint32_t pattern_types[] = {0, 2, 1, 3}; // from SPARSE to DENSE_LOWPOWER
    // The processor reads the pixels from here on, and must not find stale cache lines.
    image->Invalidate();
    // Handed over before each search, since the host may have replaced the calibration since the
    // last one.
    ppdAlgo_.setPceCalib(&*filter_.tarsaCalib, sizeof(*filter_.tarsaCalib));
    const int answer = ppdAlgo_.detect(ir, &filter_.driver.DepthConfigGet(),
                                       pattern_types[currSubMode_ - CISP_PROJECTOR_SUBMODE_SPARSE],
                                       static_cast<std::uint32_t>(IndexGet()), currCodeWord_ - 1,
                                       dx, dy, region_of(face));
    PPD_MESSAGE("PPD: IR=%zux%zu, dXY=%zux%zu, SM=%d(Idx:%d), PM=%d Errors=%d(Max:%d) Result=%d "
                "(%d uSec)",
                ir.width, ir.height, dx.width, dx.height, currSubMode_, IndexGet(), currCodeWord_,
                answer, 1, ppdAlgo_.is_found(answer), MicrosecondsSince(start));
    return answer;
}

bool ProjectorFlow::SpotsSet(std::span<const std::byte> file) {
    // A refused file also ends the use of an earlier one: PPDRun() then answers bad_input until a
    // good file comes.
    hasSpots_ = ppdAlgo_.setSpotDB(file.data(), file.size());
    return hasSpots_;
}
