/*
 * Brings this kernel up by hand. The vectors go in before anything can interrupt, then the two
 * time devices are started and the controller's source is enabled, and the processor accepts
 * interrupts last.
 */
#include "pellum/test/kernel.h"

#include "arch/processor.h"
#include "kernel/devices/decrementer.h"
#include "kernel/devices/timebase.h"
#include "kernel/image.h"
#include "kernel/interrupts/handlers.h"
#include "kernel/port.h"

namespace {
constexpr kor_image image{};
}
KOR_IMAGE(image)

namespace pellum::test {

std::shared_ptr<void> connect_clock(chip::Coprocessor& core) {
    core.connect_timer(1, core.irq());
    return nullptr;
}

void start_kernel() {
    _kor_native_install_vectors();
    for (kor_device* const device : {KOR_DEV_TIMEBASE, KOR_DEV_DECREMENTER})
        KOR_DEV_CALL("test", kor_dispatch, device, KOR_DEV_START, 0, nullptr);
    // Named here, the test's own controller is linked, not that of the hardware.
    KOR_DEV_CALL("test", kor_icu::enable, KOR_dev_wrapper_icu, 0u, 1u);
    arch::irq_enable();
}
void start_clock() {}

// High gives 40, normal 30 and low 20.
int priority(Urgency urgency) { return 40 - 10 * static_cast<int>(urgency); }

} // namespace pellum::test
