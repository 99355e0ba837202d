// Transfers of six bytes on an I2C bus of 1 MHz, each with its completion.

#include "arch/mmio.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/bench/marks.h"
#include "platform/lindu/test/task_firmware.h"

namespace {

constexpr int bus_priority = 20;

// The loop and its check are counted along with the transfers. A failing round stops the firmware
// before the end mark, so the host gets no count for that operation.
template <typename Round>
void measure(BusOperation operation, Round round) {
    arch::write32(marks_address + 4 * operation, 0);
    for (unsigned i = 0; i < bench_rounds; ++i)
        PELLUM_CHECK(ASSERT, round() == SMB_OK);
    arch::write32(marks_address + 4 * operation, 1);
}

void measure_all() {
    CSMBusController bus("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1, bus_priority);
    bus.SetSMBRegisters(1, false);
    // The margin is a constant, so the blanking allows the same in each round.
    bus.RegisterVBlankMargin([](void*, eDeviceI2CUpdateType) { return 1000u; }, nullptr);
    const PooledSemaphore sent;
    const unsigned char reg[] = {0x01, 0x4D};
    unsigned char value[3] = {};
    bus.Write(bench_device, reg, 2, value, 3, bus.defaultTimeout); // waits for the bus's reset

    measure(waited_write, [&] { return bus.Write(bench_device, reg, 2, value, 3, 10); });
    measure(queued_write, [&] {
        // The same register and length as the waited write, packed into integers: 0x014D stands
        // for the bytes 01 4D.
        bus.EnqueueQuickWrite(bench_device, 0x014D, 2, 0x010203, 3, 0);
        const int result = bus.Trigger(true, I2C_UPDATE_EXPOSURE, sent);
        // The plain | runs the wait even after a failed Trigger and lets either error reach the
        // comparison in measure.
        return result | pellum::port::wait(sent, 10);
    });
    measure(waited_read, [&] { return bus.Read(bench_device, reg, 2, value, 2, 10); });
}

} // namespace

extern "C" void firmware_main() { lindu::run_on_task("BENCH", measure_all); }
