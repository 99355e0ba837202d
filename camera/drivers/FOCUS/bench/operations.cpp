// What the lens control asks of an AD5844 a thousand times a second, once it is calibrated, and of
// a ROHM64305.

#include "arch/mmio.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camera/drivers/FOCUS/CAutoFocusROHM64305.h"
#include "camera/drivers/FOCUS/bench/marks.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "platform/lindu/test/task_firmware.h"

namespace {

constexpr int bus_priority = 20;

sApsCalData focus_calibration() {
    sApsCalData it = {};
    it.CameraProject = 36;
    it.vcmSensitivity = it.vcmSensitivityHighPrecision = 2.7f;
    it.vcmSensitivityInverse = 1 / 2.7f;
    it.aps_vcm_c_mAum[1] = 1 / 2.7f;
    it.aps_vcm_c_ummA[1] = 2.7f;
    it.APS_Delta_C[1] = it.APS_Lin_C[1] = 0.38f;
    it.APS_Delta_C[2] = 2e-5f;
    it.beta_Delta = it.rho_Delta = 0.1f;
    it.APS_Delta_A[0] = 8e-4f;
    it.aps_bottomEndStop_zPos = -60;
    it.aps_topEndStop_zPos = 450;
    it.Bz_emCoupling_n_Delta = it.Bz_emCoupling_p_Delta = 0.05f;
    it.ois_inter_tele_c[1] = it.ois_inter_tele_c_M[1] = 0.06f;
    return it;
}

sOisCalData stabiliser_calibration() {
    sOisCalData it = {};
    it.flags = OIS_CAL_EXTENDED; // the matrices follow the place
    it.hToMicrons[0] = it.hToMicrons[1] = 9000;
    it.micronsToB[0] = it.micronsToB[1] = 2600;
    it.radiansFromXtoH[1] = it.radiansFromXtoB[1] = 1.57f;
    it.gld_H0_quad_x[0] = it.gld_H1_quad_y[0] = 1e-3f;
    return it;
}

void measure_stabilised(CSMBusController& bus, SEMA arrived) {
    CAutoFocusAD5844 lens("Lens", nullptr, &bus, lens_address);
    const sApsCalData focus = focus_calibration();
    const sOisCalData stabiliser = stabiliser_calibration();
    lens.ControllerHandleSet(arrived);
    lens.APSCalibrationDataSet(&focus);
    lens.OisCalibrationDataSet(&stabiliser);

    arch::write32(mark_address, begin_row);
    for (int i = 0; i < static_cast<int>(bench_rounds); ++i) {
        int x, y, z, applied;
        lens.OisTriggerPositionRead();
        PELLUM_CHECK(ASSERT, pellum::port::wait(arrived, 10) == 0);
        lens.OisGetPosition(&x, &y, false);
        lens.APSDeltaGetPosition(&z, x, y, 0, false, false);
        lens.APSMoveToPosition(i % 50 * 256, &applied);
        lens.OisMoveToPosition(i % 30 * 256, i % 40 * 256, &x, &y);
    }
    bus.Wait(100, 0);
    arch::write32(mark_address, position_row);
}

void measure_single(CSMBusController& bus, SEMA arrived) {
    constexpr unsigned late_variant = 9;
    CAutoFocusROHM64305 lens("Lens", nullptr, &bus, late_variant);
    const sApsCalData focus = focus_calibration();
    lens.ControllerHandleSet(arrived);
    lens.APSCalibrationDataSet(&focus);
    lens.Reset();

    arch::write32(mark_address, begin_row);
    for (int i = 0; i < static_cast<int>(bench_rounds); ++i) {
        int z, applied;
        lens.APSTriggerPositionRead();
        PELLUM_CHECK(ASSERT, pellum::port::wait(arrived, 10) == 0);
        lens.APSDeltaGetPosition(&z, i % 30 * 256, i % 40 * 256, 0, false, false);
        lens.APSMoveToPosition(i % 50 * 256, &applied);
    }
    bus.Wait(100, 0);
    arch::write32(mark_address, single_row);
}

void measure() {
    CSMBusController bus("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1, bus_priority);
    bus.SetSMBRegisters(1, false);
    const PooledSemaphore arrived;
    measure_stabilised(bus, arrived);
    measure_single(bus, arrived);
    arch::write32(mark_address, end_of_bench);
}

} // namespace

extern "C" void firmware_main() { lindu::run_on_task("BENCH", measure); }
