// The pipeline's clock and the sensor interfaces' queues, for the streams that run.

#include "camera/controller/Fiske/resources.h"

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/traits/board_traits.h"
#include "camera/wire/properties.h"
#include "pellum/link/CEnvironment.h"

namespace {

/// By eISPClock.
constexpr struct {
    const char* name;
    std::uint32_t highest;
} clock_levels[] = {{"Vmin", 300'000'000}, {"Vmid", 427'000'000}, {"Vnom", 533'000'000}};
constexpr std::uint32_t ISP_PIPELINE_CLOCK = clock_levels[ISP_CLOCK_VNOM].highest;
constexpr std::uint32_t megahertz = 1'000'000;

const sConnectivities& wiring_of(std::size_t ch) {
    return *CSystemConfigurator::ConnectivitiesGet(static_cast<int>(ch));
}

} // namespace

camera::ClockRequest camera::clock_for(std::uint64_t load) {
    if (load <= clock_levels[ISP_CLOCK_VMIN].highest)
        return {ISP_CLOCK_VMIN, clock_levels[ISP_CLOCK_VMIN].highest, false};
    for (const eISPClock level : {ISP_CLOCK_VMID, ISP_CLOCK_VNOM})
        for (const std::uint64_t wanted : {load * 6 / 5, load})
            if (wanted <= clock_levels[level].highest)
                return {level, static_cast<std::uint32_t>(wanted), true};
    return {ISP_CLOCK_VNOM, ISP_PIPELINE_CLOCK, false};
}

camera::QueueChain camera::queue_chain_of(const sConnectivities& camera) {
    constexpr QueueChain by_lanes[] = {{0x3, 2}, {0xF, 4}, {0xFF, 8}, {0x3FF, 11}, {0x3FFF, 15}};
    if (camera.link < 0) return by_lanes[0];
    const auto lanes =
        static_cast<int>(std::ranges::count_if(camera.phys, [](auto phy) { return phy >= 0; }));
    if (lanes == 0 || lanes >= std::ssize(by_lanes))
        CLogger::Print("Not valid config, num of queues size %d\n", lanes);
    return by_lanes[std::min<std::size_t>(lanes, std::size(by_lanes) - 1)];
}

// --- the clock -----------------------------------------------------------------------------------

/// Pixels a second, at the stage that has the most to do.
std::uint64_t CDSControllerFiske::PipelineLoad(const Channel& chDescr) const {
    std::uint32_t skip = 1;
    if (CSystemConfigurator::MasterChannelGet(chDescr.id) != chDescr.id)
        chDescr.hIC->PropertyRead(chDescr.id, camera::property::frame_skipping, &skip);
    const std::uint64_t fps = (chDescr.frameRateMax + 255u) >> 8;
    // A zoom shrinks what the front end gives out, and nobody asks again when it ends.
    const sRectSize frontEnd = chDescr.fes.bFESCropFirst
                                   ? sRectSize{chDescr.fesOutputWidth, chDescr.fesOutputHeight}
                                   : camera::size_of(chDescr.FrontEndFrame());
    const std::uint64_t scaled =
        camera::quotient(fps * frontEnd.width * frontEnd.height, skip) >> chDescr.bSBSEnabled;
    const std::uint64_t raw =
        camera::quotient(fps * chDescr.rawWidth * chDescr.rawHeight, skip) >> chDescr.sbsShift;
    PELLUM_MESSAGE(
        debugLevel_,
        "ch=(%zu): SkipRatio %d, FES:%dx%d, raw:%dx%d, FHS %d, SBS %d, freq=%d, %d MHz\n",
        chDescr.id, skip, frontEnd.width, frontEnd.height, chDescr.rawWidth, chDescr.rawHeight,
        chDescr.sbsShift, chDescr.bSBSEnabled, static_cast<int>(raw / 2 / megahertz),
        static_cast<int>(scaled / megahertz));
    return std::max(scaled, raw / 2); // raw pixels pass two at a time
}

void CDSControllerFiske::PipelineFrequencyRequest(const Channel& chDescr) {
    constexpr std::size_t fixed_clock_argument = 5;
    constexpr std::uint16_t dither_us = 8000, highest_dithered_rate = 60;
    const int fps = chDescr.frameRateMax >> 8;
    // Each stage would run for each frame of a stream that has outgrown its table. A slower one
    // keeps its own: under a lock its frames still come as fast as before.
    if (static_cast<float>(fps) > CPipelineDecimationService::instance->CurrentRateGet())
        DecimationTableSelect(chDescr);

    std::uint32_t fixed = 0;
    CEnvironment::instance->BootArg(fixed_clock_argument, &fixed);
    if (fixed != 0 || pipelineFrequencyFixed) return;

    std::uint64_t total = 0;
    for (const Channel& each : Channels())
        if (each.started) total += PipelineLoad(each);
    if (total == 0) return;
    if (total > ISP_PIPELINE_CLOCK)
        PELLUM_WARNING(debugLevel_, "Required freq = %d is more than ISP_PIPELINE_CLOCK = %d",
                       static_cast<int>(std::min<std::uint64_t>(total, INT32_MAX)),
                       ISP_PIPELINE_CLOCK);

    const camera::ClockRequest clock = camera::clock_for(total);
    const bool dithers =
        clock.dithers && fps <= highest_dithered_rate && camera::board_traits().dithers;
    const std::uint16_t dither = dithers ? dither_us : 0;
    CLogger::Log(
        "sensorID=%#x, configNum=%d, fps=%d, width=%d, height=%d, reported freq: %s, %d MHz, "
        "dither: 0x%x\n",
        chDescr.sensorID, chDescr.configNum, fps, chDescr.fesOutputWidth, chDescr.fesOutputHeight,
        clock_levels[clock.level].name, clock.frequency / megahertz, dither);
    pSysConfigurator->FreqDitherModeSet(dither);
    pSysConfigurator->DefaultISPClkControlSet(clock.level,
                                              dithers ? clock.frequency / megahertz : 0);
}

void CDSControllerFiske::PostCameraStopConfig(const Channel&) {
    if (!AnyStarted()) pSysConfigurator->CameraStopHook(0);
    const auto runs = std::ranges::find(Channels(), true, &Channel::started);
    if (runs != Channels().end()) DecimationTableSelect(*runs);
}

// --- the queues ----------------------------------------------------------------------------------

/// They can be dealt out only while nothing streams, and a camera without any receives nothing. So
/// all get some: those that are known to stream together first, then whoever may join them.
void CDSControllerFiske::SensorInterfacesConfig(const Channel& chDescr) {
    DecimationTableSelect(chDescr);
    CConfigDrv& hardware = *CConfigDrv::Instance(nullptr);
    const auto interface_of = [](std::size_t ch) {
        return static_cast<unsigned long>(wiring_of(ch).sif);
    };
    // Each start puts back the tunables' own figure, which most modes exceed.
    if (const sCICConfigurationGet& mode = chDescr.sensorConfig; mode.pixelClock != 0)
        pSysConfigurator->UpdateSIFBWR(chDescr.id, wiring_of(chDescr.id).sif, chDescr.cfgSize.width,
                                       RawStoredBitsGet(chDescr.rawFormat, chDescr.rawPackType),
                                       1e6f * static_cast<float>(mode.lineLength) /
                                           static_cast<float>(mode.pixelClock));
    std::uint32_t read = 0, write = 0;
    hardware.SIFLatencyToleranceFactorSet(interface_of(chDescr.id),
                                          pSysConfigurator->GetRTBWR(chDescr.id, read, write));
    if (std::ranges::any_of(Channels(), [](const Channel& it) { return it.started || it.standby; }))
        return;

    constexpr unsigned long interfaces = 4;
    for (unsigned long each = 0; each < interfaces; ++each)
        hardware.SensorInterfaceQChainSet(each, 0);
    unsigned position = 0;
    std::uint32_t dealt = 0;
    const auto deal = [&](std::size_t ch) {
        // The host may have put a camera on another's interface.
        const std::uint32_t bit = 1u << interface_of(ch);
        if ((std::exchange(dealt, dealt | bit) & bit) != 0) return;
        const camera::QueueChain chain = camera::queue_chain_of(wiring_of(ch));
        hardware.SensorInterfaceQChainSet(interface_of(ch), chain.mask << position);
        position += chain.width;
        PELLUM_MESSAGE(debugLevel_, "ch %d numOfQ %d", static_cast<int>(ch), chain.width);
    };
    std::uint32_t mask = groups.activeChMask;
    if (groups.bMultiCamSession && mask != 0) {
        PELLUM_MESSAGE(debugLevel_, "MultiCam session SIFQs allocation mask %x", mask);
    } else {
        mask = 1u << chDescr.id;
        for (const Channel& each : Channels())
            mask |= std::uint32_t{each.multiCamEnabled} << each.id;
    }
    for (const bool together : {true, false})
        for (const Channel& each : Channels())
            if (camera::has_channel(mask, each.id) == together) deal(each.id);
}
