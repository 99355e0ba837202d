// What a sensor's driver costs.

#include "camera/bench/figures.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camera/drivers/SENSOR/VD56/CImageSensorVD56G0.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/port/port.h"

namespace {

// Brings up three sensors, each on a bus of its own, and reports what calls to their drivers cost,
// with a limit beside each figure. firmware_main hands measure to run_benchmark; measure attaches
// a sensor, brings it into the state that the next figure needs, and counts the instructions of
// the measured calls alone. one_frames_settings serves the first two sensors, so that their
// figures can be compared.
constexpr unsigned long fastest_mode = 3, fastest_mode_405 = 6;

/// Each call on an idle bus, so that no time on the wire is counted; the bus's task is more urgent,
/// and so its share is.
std::size_t one_frames_settings(CImageSensor& sensor, CSMBusController& bus) {
    std::size_t instructions = 0;
    const auto count = [&](auto update) {
        pellum::port::sleep(1);
        // An update that doesn't return SMB_OK fails the check, so a refused burst can't pass for
        // a cheap one.
        instructions += instructions_of([&] { PELLUM_CHECK(ASSERT, update() == SMB_OK); });
    };
    // Whether Trigger sends or drops a queue depends on the time left in the frame; a constant
    // answer keeps that the same for every update.
    bus.RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 839u; }, nullptr);
    count([&] { return sensor.ExposureWithTotalVUpdate(1500, 2'000'000); });
    count([&] { return sensor.AnalogGainUpdate(700); });
    count([&] { return sensor.DigitalGainUpdate(300); });
    return instructions;
}

void measure() {
    auto& system = *new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false);
    CSMBusController &bus = *system.SMBInstanceGet(0), &second = *system.SMBInstanceGet(1);
    CPowerSupply::Instance()->WaitHWReady();
    second.SetSMBRegisters(1, false);
    bus.SetSMBRegisters(0, false);
    CImageSensor& sensor = *CImageSensorIMX343::IsAttached(&bus, "Sensor", nullptr, nullptr, 0, 0);
    // A thousand counted instructions are taken for one microsecond.
    report("microseconds: reading and decoding a module's 4,096 bytes",
           instructions_of([&] { sensor.ModuleInfoGet(); }) / 1000, 80'000);
    sensor.ConfigSet(fastest_mode);
    report("instructions: a frame's exposure, length and gains", one_frames_settings(sensor, bus),
           83'000);

    CImageSensor& wide = *CImageSensorIMX405::IsAttached(&second, "Wide", nullptr, nullptr, 0, 1);
    // Reading the module and setting the mode stay outside the count that follows.
    wide.ModuleInfoGet();
    wide.ConfigSet(fastest_mode_405);
    report("instructions: the same of an IMX405", one_frames_settings(wide, second), 30'000);

    CSMBusController& third = *system.SMBInstanceGet(2);
    third.SetSMBRegisters(2, false);
    // The same 1 MHz that the VD56's chip record gives as its bus clock.
    third.SetOutputClockFrequency(1'000'000);
    CImageSensor& infrared =
        *CImageSensorVD56G0::IsAttached(&third, "Infrared", nullptr, nullptr, 0, 3);
    report("microseconds: an infrared sensor boots",
           instructions_of([&] { infrared.NVMDataLoadFromSensor(0, 4); }) / 1000, 90'000);
}

} // namespace

extern "C" void firmware_main() { run_benchmark(measure); }
