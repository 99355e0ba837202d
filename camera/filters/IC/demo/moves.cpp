// ./bench actuators: moves the wide camera's lens through its controller. The host does the
// counting.

#include "arch/mmio.h"
#include "camera/drivers/bench/marks.h"
#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/IC/demo/script.h"
#include "camera/filters/LensController/CLensControllerFiske.h"
#include "pellum/port/port.h"

// Makes 256 moves, each behind a mark, and has no verdict of its own: the host compares the worst
// with the limit.
bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr unsigned tenth_of_a_ramp_step = 80'000; // at an instruction a nanosecond
    constexpr int lens_priority = 42;
    auto& lenses =
        *new (std::nothrow) CLensControllerFiske("Lenses", nullptr, lens_priority, 16, 1);
    auto& camera = *new (std::nothrow) RawCamera(cameras, 0, 0, 0);
    lenses.SetupLensDeviceByChannel(0, camera.filter.DevicesGet().focus, nullptr, nullptr,
                                    &camera.filter);
    // A mark is closed by whichever transfer comes next, so any from the setup should be over by
    // now.
    pellum::port::sleep(10);

    SAY("%82s", "at most");
    CLogger::Print("%s", raw_count_begins);
    for (std::uint16_t position = 0; position < 256; ++position) {
        // Must come right before the move, as the count starts here.
        arch::write32(marks_address, 0);
        lenses.MoveToPosition(0, position);
        // Leaves time for the transfer; another mark before it would restart the count.
        pellum::port::sleep(1);
    }
    CLogger::Print("%s%u %s", raw_count_mark, tenth_of_a_ramp_step,
                   "from the lens controller's proxy to the bus");
    return true;
}
