#include "kernel/test/firmware.h"

#include "arch/native/control.h"
#include "chip/native/machine.h"
#include "kernel/image.h"
#include "kernel/interrupts.h"

namespace {

constexpr kor_image image{};
std::function<void()> handler;

} // namespace

KOR_IMAGE(image)

std::uint32_t _kor_arch_interrupt() {
    arch::native::set_irq(false);
    handler();
    return _kor_scheduler.switch_requested;
}
void _kor_arch_fast_interrupt() {}
void _kor_arch_wait_for_interrupt() { arch::wait_for_interrupt(); }

namespace kernel_test {

std::string run(std::function<void()> main) {
    chip::Machine machine([&](std::uint64_t) {
        _kor_native_install_vectors();
        main();
    });
    machine.run();
    return machine.stop_text();
}

void become_thread(unsigned priority) {
    KOR_enable_all_interrupts();
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, priority);
}

void interrupt(std::function<void()> new_handler) {
    handler = std::move(new_handler);
    arch::native::set_irq(true);
    (void)arch::counter(); // here it is taken
}

} // namespace kernel_test
