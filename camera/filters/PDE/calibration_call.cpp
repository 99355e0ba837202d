// What the host gets when he is to mend a calibration. The memory is his until he has answered.

#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/records/host/section_of_depth.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "rtxc/arm.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <tuple>

#define GMC_MESSAGE(...) PELLUM_MESSAGE(filter_.DbgLevelGet(), __VA_ARGS__)

namespace {

constexpr std::uint32_t points_most = 8000;
/// With no more than these the host gets the maps, too.
constexpr std::uint32_t points_few = 700;
constexpr std::size_t point_size = 8;

/// What files can bring, answers can: nobody builds registers from less.
bool is_sound(const sCIspCmdChTarsaCalibration& module) {
    const auto finite = [](const auto& numbers) {
        return std::ranges::all_of(numbers, [](double it) { return std::isfinite(it); });
    };
    const auto is_lens = [](const sDepthCameraModel& lens) {
        return lens.efl > 0 && lens.pixelSize > 0 && std::isfinite(lens.efl + lens.pixelSize);
    };
    return calibration_fits(module) && is_lens(module.ir) && is_lens(module.projector) &&
           is_lens(module.color) && finite(module.projectorR) && finite(module.projectorT) &&
           finite(module.colorR) && finite(module.colorT);
}

void clean(std::span<std::byte> memory) { WriteBackDataCacheRange(memory.data(), memory.size()); }

} // namespace

CalibrationLoop::~CalibrationLoop() {
    const pellum::port::Section guard;
    if (caller_ == this) caller_ = nullptr;
}

bool CalibrationLoop::WaitForHost() const {
    constexpr int patience = 5000; ///< milliseconds
    for (int i = 0; gmcRunning_ && i < patience; ++i)
        pellum::port::sleep(1);
    return !gmcRunning_;
}

bool CalibrationLoop::TarsaGMCRunPossible() const {
    if (gmcRunning_) {
        GMC_MESSAGE("Wanted to run GMC, but GMC is already running!");
        return false;
    }
    constexpr std::uint32_t types[] = {PDE_REGS_SPARSE, PDE_REGS_SPARSE_GMC, PDE_REGS_SPARSE_COLOR,
                                       PDE_REGS_FRONT_GMC};
    return std::ranges::find(types, filter_.currRegsType) != std::end(types);
}

void CalibrationLoop::TarsaGMCRun(const DepthFrame& in, const DepthOutputs& out, bool prepared) {
    channel_ = in.channel;
    CRPCClient* const client = CRPCClient::instance;
    if (client == nullptr || client->Enabled() == 0) { // nobody would answer
        End(GMC_FAILED);
        return TellExposure();
    }
    client->TracePost2Host(3, 4, 7, 0, 0, 0);
    const sMetaData& meta = *in.meta();
    if (!TarsaGMCRunPossible() || !prepared) {
        GMC_MESSAGE("Need to run GMC, but reg type isn't correct (%d)... retrying!",
                    filter_.currRegsType);
        if (gmcState != GMC_SCANMODE) gmcState = GMC_NEED_TO_RUN;
        return TellExposure();
    }

    gmcStartTime_ = IspTimeCodeGet();
    std::uint32_t debug = filter_.properties.gmcDebug;
    kind_ = sGMCParams::IR_PROJECTOR;
    if (gmcState == GMC_RGB_IR_NEED_TO_RUN) {
        kind_ = sGMCParams::RGB_IR;
        debug = filter_.properties.rgbIrGmcDebug;
        if (auto* const report = in.host().section<sCIspMetaDataSharedDepth>())
            report->registers = static_cast<std::int16_t>(filter_.currRegsType +
                                                          1000 * filter_.properties.regsTweak);
    } else {
        PELLUM_CHECK_TEXT(ASSERT, "0", IsDue());
        gmcTemperature = meta.projector.temperature;
    }
    if (gmcState != GMC_SCANMODE && !gmcScanActive_)
        lastFace = GetLastFace(meta, meta.projector.colorFocusPosition != 0,
                               filter_.properties.faceTimeout, filter_.DbgLevelGet());

    const std::uint32_t points =
        std::min(filter_.driver.GetWMADataCounter(PDE_WRITE_GMS), points_most);
    const std::uint32_t size = PreparePoints(out, points);
    PrepareRecords(meta);
    _sRPCUserRequestCmd request = {};
    request.useCallback = 1;
    request.pCb = TarsaGMCRPCDone;
    request.id = sGMCParams::procedure;
    const auto add = [&](const Workspace::Plane& plane, std::uint32_t bytes, std::uint32_t flag) {
        request.buf[request.nbrOfBuf++] = {
            pellum::board.address_of(filter_.workspace[plane].data()), bytes, flag};
    };
    constexpr std::uint32_t keep = 2;
    add(Workspace::gmsBuffer, size, 1);
    add(Workspace::gmcCalibCopy, Workspace::gmcCalibCopy.size, debug & keep);
    add(Workspace::gmcParams, Workspace::gmcParams.size, 1);
    if (points <= points_few) {
        GMC_MESSAGE("Not enough GMC points, building GMS buffer manually from DX/DY/RGSCR! (%d %d)",
                    points, points_few);
        PrepareMaps(out);
        for (const Workspace::Plane& map :
             {Workspace::dxBuffer, Workspace::dyBuffer, Workspace::rgscrBuffer})
            add(map, static_cast<std::uint32_t>(map.size), 1);
    } else {
        GMC_MESSAGE("enough GMC points, (%d %d)", points, points_few);
    }

    gmcRunning_ = true;
    {
        const pellum::port::Section guard;
        caller_ = this;
        request.context[0] = ++calls_;
    }
    client->SendUserRequest(&request);
    if (gmcState != GMC_SCANMODE) gmcState = GMC_RUNNING;
    CLogger::Print("GMC RPC v%d Sent! Face=%d(V:%d,C:%d, x:%d, y:%d, w:%d, h:%d) Temp=%f (%d "
                   "uSec), T:%d\n",
                   sGMCParams::current_version, lastFace.valid, lastFace.valid && !lastFace.isColor,
                   lastFace.isColor, lastFace.x, lastFace.y, lastFace.width, lastFace.height,
                   gmcTemperature, MicrosecondsSince(gmcStartTime_), kind_);
}

/// Their size, with their number before them.
std::uint32_t CalibrationLoop::PreparePoints(const DepthOutputs& out, std::uint32_t points) const {
    const std::span<std::byte> list = filter_.workspace[Workspace::gmsBuffer];
    const std::size_t size = points * point_size + gms_header_size;
    if (CBuffer* const buffer = out.outBuf[DepthOutputs::GMS].get())
        std::memcpy(list.data(), buffer->DataPointer(), std::min(size, buffer->Size()));
    const auto count = static_cast<std::uint16_t>(points);
    std::memcpy(list.data(), &count, sizeof(count));
    clean(list.first(size));
    return static_cast<std::uint32_t>(size);
}

/// Their rows lie as far apart as in the workspace, whatever the outputs' buffers are like.
void CalibrationLoop::PrepareMaps(const DepthOutputs& out) const {
    const CPDEDrv::Size grid = filter_.driver.GetRGSize();
    const std::tuple<DepthOutputs::Slot, const Workspace::Plane&> maps[] = {
        {DepthOutputs::DX, Workspace::dxBuffer}, {DepthOutputs::DY, Workspace::dyBuffer}};
    for (const auto& [slot, plane] : maps) {
        const std::span<std::byte> map = filter_.workspace[plane];
        if (CBuffer* const buffer = out.outBuf[slot].get()) {
            buffer->Invalidate();
            const std::size_t stride = buffer->Stride();
            const std::size_t row = std::min({std::size_t{2} * grid.width, stride, plane.stride});
            const std::size_t rows = std::min({std::size_t{grid.height}, plane.size / plane.stride,
                                               buffer->Size() / std::max<std::size_t>(stride, 1)});
            for (std::size_t y = 0; y < rows; ++y)
                std::memcpy(map.data() + y * plane.stride,
                            static_cast<const std::byte*>(buffer->DataPointer()) + y * stride, row);
        }
        clean(map);
    }
    clean(filter_.workspace[Workspace::rgscrBuffer]);
}

void CalibrationLoop::PrepareRecords(const sMetaData& meta) const {
    sGMCParams params;
    params.subMode = measured_pattern_of(meta);
    params.config = filter_.driver.DepthConfigGet();
    if (lastFace.valid && !lastFace.isColor) {
        params.hasFace = 1;
        const std::uint32_t face[] = {lastFace.x, lastFace.y, lastFace.width, lastFace.height};
        std::ranges::copy(face, params.face);
    }
    params.kind = kind_;
    params.scanStep = kind_ == sGMCParams::IR_PROJECTOR ? gmcScanModeIdx_ : 0;
    params.shift = filter_.driver.GetShiftParams();
    params.results.status = sGMCParams::no_call; // an answer without one is none

    const std::span<std::byte> copy = filter_.workspace[Workspace::gmcCalibCopy],
                               record = filter_.workspace[Workspace::gmcParams];
    std::memcpy(copy.data(), &*filter_.tarsaCalib, copy.size());
    std::memcpy(record.data(), &params, record.size());
    clean({copy.data(), copy.size() + record.size()});
}

/// On the client's task.
void CalibrationLoop::TarsaGMCRPCDone(_sRPCUserRequestCmd* request, rpc::Status status) {
    const pellum::port::Section guard;
    if (caller_ == nullptr || request->context[0] != calls_) return;
    caller_->gmcRpcStatus_ = status;
    pellum::port::signal(caller_->semaGMCDone_);
}

/// False: it is no better than none.
bool CalibrationLoop::TakeAnswer(sGMCResults& results) {
    const std::span<std::byte> copy = filter_.workspace[Workspace::gmcCalibCopy],
                               record = filter_.workspace[Workspace::gmcParams];
    InvalidateDataCacheRange(copy.data(), copy.size() + record.size());
    std::memcpy(&results, record.data() + offsetof(sGMCParams, results), sizeof(results));
    std::memcpy(&answer_, copy.data(), sizeof(answer_));
    if (results.status != 0 || is_sound(answer_)) return true;
    PELLUM_ERROR(filter_.DbgLevelGet(), "the host's calibration can't be used");
    return false;
}

/// The infrared camera's exposure may go on.
void CalibrationLoop::TellExposure() const { filter_.PostCalibrationDone(channel_); }
