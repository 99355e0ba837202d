// What a sensor's driver costs. It runs where one instruction takes a nanosecond, and so counts
// instructions by the clock.

#include "arch/processor.h"
#include "camera/common/imageflow/bench/words.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"

namespace {

constexpr int capture_priority = 56;
constexpr unsigned long fastest_mode = 3;

template <typename Work>
std::size_t nanoseconds_of(Work work) {
    const std::uint64_t start = arch::counter();
    work();
    return (arch::counter() - start) * 1'000'000 / (arch::counter_frequency() / 1000);
}

bool within(const char* what, std::size_t value, std::size_t limit) {
    CLogger::Print("%s%-62s %9zu %9zu\n", figure_mark, what, value, limit);
    return value <= limit;
}

/// Each call on an idle bus, so that no time on the wire is counted; the bus's task is more urgent,
/// and so its share is.
std::size_t one_frames_settings(CImageSensor& sensor, CSMBusController& bus) {
    std::size_t instructions = 0;
    const auto count = [&](auto update) {
        pellum::port::sleep(1);
        instructions += nanoseconds_of([&] { PELLUM_CHECK(ASSERT, update() == SMB_OK); });
    };
    bus.RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 839u; }, nullptr);
    count([&] { return sensor.ExposureWithTotalVUpdate(1500, 2'000'000); });
    count([&] { return sensor.AnalogGainUpdate(700); });
    count([&] { return sensor.DigitalGainUpdate(300); });
    return instructions;
}

void measure() {
    CSMBusController& bus =
        *(new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false))->SMBInstanceGet(0);
    CPowerSupply::Instance()->WaitHWReady();
    bus.SetSMBRegisters(0, false);
    CImageSensor& sensor = *CImageSensorIMX343::IsAttached(&bus, "Sensor", nullptr, nullptr, 0, 0);
    bool good = within("microseconds: reading and decoding a module's 4,096 bytes",
                       nanoseconds_of([&] { sensor.ModuleInfoGet(); }) / 1000, 75'000);
    sensor.ConfigSet(fastest_mode);
    good &= within("instructions: a frame's exposure, length and gains",
                   one_frames_settings(sensor, bus), 83'000);
    CLogger::Print("%s", good ? all_within_limits : some_above_limits);
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

extern "C" void firmware_main() {
    constexpr std::size_t boot_arguments = 19;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    CTaskPool::Instance()->Spawn("BENCH", capture_priority, 4096, measure, nullptr, true);
    environment->Idle();
}
