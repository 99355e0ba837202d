// What a lens costs the lens controller a thousand times a second: from the tick that asks for a
// measurement to the last drive. First the focus alone, then with the stabiliser.

#include "arch/mmio.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/common/services/CLensService.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camera/drivers/FOCUS/bench/marks.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyBase.h"
#include "platform/lindu/test/task_firmware.h"

namespace {

// The bus controller gets this as its last argument. The benchmark itself runs on the task that
// run_on_task() starts.
constexpr int bus_priority = 20;

/// With every part of a loop that a module can ask for.
struct Module final : CImageSensorDummyBase {
    Module() : CImageSensorDummyBase("Sensor", nullptr, false, 672, 512) {}
    using CImageSensor::StreamingStart;
    int StreamingStart() override { return 0; }
    int StreamingStop() override { return 0; }

    // The whole record is cleared before anything is set, so a field that isn't named here reaches
    // the driver as 0. The sensitivity and its inverse are separate fields, 2.7 and 1 / 2.7, and
    // have to change together.
    int ApsCalDataGet(sApsCalData* data) override {
        sApsCalData& it = *data = {};
        it.CameraProject = 36;
        it.ProjectVersion = 1;
        it.vcmSensitivity = it.vcmSensitivityHighPrecision = 2.7f;
        it.vcmSensitivityInverse = 1 / 2.7f;
        it.aps_vcm_c_mAum[1] = 1 / 2.7f;
        it.aps_vcm_c_ummA[1] = 2.7f;
        it.APS_Delta_C[1] = it.APS_Lin_C[1] = 0.38f;
        // These ends enclose the target that measure() sets: 150 lies between -60 and 450.
        it.aps_bottomEndStop_zPos = -60;
        it.aps_topEndStop_zPos = 450;
        it.AFResFrequency = 75;
        it.ApsControllerVersion = 8;
        it.ApsControllerVersionIL = it.ApsControllerVersionParvo = CApsModelDrv::none;
        return 0;
    }
    int OisCalDataGet(sOisCalData* data) override {
        sOisCalData& it = *data = {};
        it.flags = OIS_CAL_EXTENDED | OIS_CAL_STOP_DETECTION | OIS_CAL_DYNAMIC_STOP_BUFFER;
        it.hToMicrons[0] = it.hToMicrons[1] = 9000;
        it.micronsToB[0] = it.micronsToB[1] = 2600;
        it.radiansFromXtoH[1] = it.radiansFromXtoB[1] = 1.57f;
        // The stops are in 1/256, so 120 << 8 is 30720. The target of 1 << 8 in measure() is far
        // from both.
        it.hardStop[OIS_STOP_PX] = it.hardStop[OIS_STOP_PY] = 120 << 8;
        it.hardStop[OIS_STOP_NX] = it.hardStop[OIS_STOP_NY] = -120 << 8;
        it.oisResFreq[0] = it.oisResFreq[1] = 62;
        it.oisResQ[0] = it.oisResQ[1] = 3;
        it.viscoElasticOrder = 1;
        it.viscoElastic[0] = it.viscoElastic[1] = {0.04f, 0, 0.03f, 0, 0, 0, 25};
        it.controllerVersion = 22;
        it.controllerVersionIL = CApsModelDrv::none;
        return 0;
    }
};

// The row's mark follows the last round, so the time between the two marks covers bench_rounds
// whole loops, waits included. A round has to keep its order: the tick asks for a measurement, the
// semaphore tells that it has arrived, and I2CEvent() works with it.
void count(CLensCtrlDrv& driver, SEMA arrived, BenchMark row) {
    arch::write32(mark_address, begin_row);
    for (unsigned i = 0; i < bench_rounds; ++i) {
        driver.TimerEvent();
        // Going on without the signal would let I2CEvent() run before the measurement is there, so
        // a wait that runs out fails the check.
        PELLUM_CHECK(ASSERT, pellum::port::wait(arrived, 10) == 0);
        driver.I2CEvent();
    }
    arch::write32(mark_address, row);
}

// Locals are destroyed in reverse, so the driver goes before the module, lens, semaphores and bus
// that it was given.
void measure() {
    CSMBusController bus("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1, bus_priority);
    bus.SetSMBRegisters(1, false);
    CLensService service("Lenses", nullptr, 0, 0);
    const PooledSemaphore arrived, switched;
    CAutoFocusAD5844 lens("Lens", nullptr, &bus, lens_address);
    Module module;
    CLensCtrlDrv driver("LensDrv0", nullptr, &lens, &lens, &module, nullptr, {arrived, switched}, 0,
                        1000, nullptr);
    driver.EnableApsMetaData(true);
    driver.EnableOisMetaData(true);
    driver.Start(false);
    driver.ApsModeSet(LC_APS_MODE_CLOSED_LOOP);
    driver.ApsPositionSet(150 << 8);
    count(driver, arrived, focus_row);
    // The focus stays on while the stabiliser joins it, so the second row holds the cost of both.
    driver.OisModeSet(LC_OIS_MODE_REST);
    driver.OisPositionSet(1 << 8, 1 << 8);
    count(driver, arrived, both_loops_row);
    bus.Wait(100, 0);
    arch::write32(mark_address, end_of_bench);
}

} // namespace

extern "C" void firmware_main() { lindu::run_on_task("BENCH", measure); }
