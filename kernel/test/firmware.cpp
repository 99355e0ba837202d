/*
 * Boots a simulated machine for each firmware main and hands back the text it stopped with. A main
 * that returns stops the machine with a text of its own, which is how run tells a normal end from
 * an abort. Code that needs threads calls become_thread first and may then spawn others.
 */
#include "kernel/test/firmware.h"

#include "arch/native/control.h"
#include "chip/native/machine.h"
#include "kernel/devices/decrementer.h"
#include "kernel/devices/timebase.h"
#include "kernel/image.h"
#include "kernel/interrupts/masking.h"

#include <deque>
#include <gtest/gtest.h>

namespace {

constexpr kor_image image{};
constexpr char at_its_end[] = "main has returned";

} // namespace

KOR_IMAGE(image)

namespace kernel_test {

std::string abort_of(std::function<void()> main) {
    chip::Machine machine([&](std::uint64_t) {
        _kor_native_install_vectors();
        for (kor_device* const device : {KOR_DEV_TIMEBASE, KOR_DEV_DECREMENTER})
            KOR_DEV_CALL("test", kor_dispatch, device, KOR_DEV_START, 0, nullptr);
        main();
        arch::native::last_words(at_its_end);
    });
    machine.connect_timer(1, machine.irq());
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
    // Each thread holds a pointer to its body. A deque does not move its elements when it grows at
    // the end, as a vector would, and being static it outlives the caller.
    static std::deque<std::function<void()>> bodies; // they stay where they are
    const auto run_body = [](void* argument) {
        (*static_cast<std::function<void()>*>(argument))();
        KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
    };
    return KOR_thread_create("test", run_body, &bodies.emplace_back(std::move(body)), nullptr, 1024,
                             priority);
}

} // namespace kernel_test
