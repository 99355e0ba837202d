// What one frame asks of the services.

#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CServices.h"
#include "camera/common/services/bench/results.h"
#include "chip/monitor/bench/firmware.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/pools.h"

extern "C" std::byte __heap_start[], __heap_end[];

/// This image runs without translation, and without the platform that has it.
std::uintptr_t CMMU::MapDevice(std::uint64_t address, std::size_t) { return address; }

namespace {

constexpr std::uint32_t frames = 1000;

template <typename Work>
void measure(Result result, Work work) {
    bench::measure(result, frames, [&, frame = 0u]() mutable { work(++frame); });
}

void measure_decimation(CPipelineDecimationService& service) {
    constexpr std::uint16_t slots = 22;
    for (std::uint16_t slot = 0; slot < slots; ++slot)
        service.AddOrModifyOneConfig(slot, 0b10001, 8);
    measure(decimation, [&](std::uint32_t frame) {
        for (std::uint16_t slot = 0; slot < slots; ++slot)
            service.IsSlotReadyToRun(slot, frame, 1);
    });
}

void measure_noise(CNoiseModel& service) {
    constexpr sSensorNoiseModel model = {{0, 1 << 16, 2 << 16, 3 << 16}};
    service.SensorNoiseModelSet(0, 0x343, &model, 0, false);
    measure(noise_table, [&](std::uint32_t frame) {
        noise::Request request = {};
        request.analogGain = static_cast<std::uint16_t>(256 + frame);
        request.digitalGain = request.levelScale = 512;
        noise::Result table;
        service.GetStdTableByID(0x343, request, noise::standard_levels, table.data());
    });
}

void measure_geometry(CProcWindowService& service) {
    sProcWindowRect crops[PROC_WINDOW_CROP_TOT];
    sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT];
    std::ranges::fill(crops, sProcWindowRect{16, 8, 2016, 1512});
    std::ranges::fill(sizes, sProcWindowSize{1920, 1080});
    service.FsclEnableSet(0, true, false);
    measure(geometry, [&](std::uint32_t frame) {
        service.ProcWindowSet(0, frame, crops, sizes, true, ~0u, ~0u, {}, {}, false, false, true,
                              true);
    });
    measure(mappings, [&](std::uint32_t) {
        for (sBTRect window : {crops[0], crops[1], crops[2], crops[3]})
            for (const eProcWindowDomain to : {DOMAIN_SENSOR, DOMAIN_FES, DOMAIN_YCC, DOMAIN_DEPTH})
                service.MapAbsoluteRect(0, DOMAIN_BES0, to, &crops[0], &window, frames - 2, false);
    });
}

void measure_gravity(CMotionService& service) {
    constexpr std::uint64_t interval = 6000;
    sMotionDataMeta record = {};
    record.kind = MOTION_DATA_PROCESSED;
    for (int i = 0; i < 1003; ++i, record.ispTimeStamp += interval)
        service.AddMotionData(&record);
    measure(gravity, [&](std::uint32_t frame) {
        service.GetGravityByTs(frame * interval + 1, &record.gravity, true);
    });
}

} // namespace

void firmware_main(std::uint64_t) {
    BSP_heap_init(__heap_start, static_cast<std::size_t>(__heap_end - __heap_start));
    pellum::start_pools(nullptr);
    CObject* const root = CRoot::Instance();
    const std::size_t before = heap_space_allocated();
    const CServices services("Services", root);
    const std::size_t taken = heap_space_allocated() - before;

    measure_decimation(*CPipelineDecimationService::instance);
    measure_noise(*CNoiseModel::instance);
    measure_geometry(*CProcWindowService::instance);
    measure_gravity(*CMotionService::instance);
    bench::report(heap_bytes, taken);
}
