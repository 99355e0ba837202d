#include "kernel/test/firmware.h"

#include "arch/native/control.h"
#include "chip/native/machine.h"
#include "kernel/image.h"
#include "kernel/interrupts.h"

#include <deque>
#include <gtest/gtest.h>

namespace {

constexpr kor_image image{};
constexpr char at_its_end[] = "main has returned";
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

std::string abort_of(std::function<void()> main) {
    chip::Machine machine([&](std::uint64_t) {
        _kor_native_install_vectors();
        main();
        arch::native::last_words(at_its_end);
    });
    machine.run();
    return machine.stop_text();
}

void run(std::function<void()> main) { EXPECT_EQ(abort_of(std::move(main)), at_its_end); }

void become_thread(unsigned priority) {
    KOR_enable_all_interrupts();
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, priority);
}

kor_thread* spawn(unsigned priority, std::function<void()> body) {
    static std::deque<std::function<void()>> bodies; // they stay where they are
    const auto run_body = [](void* argument) {
        (*static_cast<std::function<void()>*>(argument))();
        KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
    };
    return KOR_thread_create("test", run_body, &bodies.emplace_back(std::move(body)), nullptr, 1024,
                             priority);
}

void interrupt(std::function<void()> new_handler) {
    handler = std::move(new_handler);
    arch::native::set_irq(true);
    (void)arch::counter(); // here it is taken
}

} // namespace kernel_test
