/*
 * Checks how a patch value is cut to its length, and how kernel and host take turns on a shared
 * page. For the second, the machine runs the kernel's side, which stops and starts again once,
 * while the test plays the host: it writes to the page and pauses the machine between its looks at
 * it.
 */
#include "chip/native/machine.h"
#include "kernel/boot/patchbay.h"
#include "kernel/native/start.h"
#include "kernel/power/handoff.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

TEST(Patches, AShorterEntryFillsTheLowBytes) {
    _kor_patch_KOR_soc.value = 0x12345678;
    _kor_patch_KOR_soc.length = 2;
    EXPECT_EQ(_kor_patch_KOR_soc.get(), 0x5678u);
}

TEST(Handoff, TheKernelWaitsWhileTheHostHoldsThePage) {
    chip::Machine machine([](std::uint64_t) {
        _kor_native_start();
        for (const bool stopped : {true, false}) {
            arch::relax();
            _kor_handoff_set_stopped(stopped);
        }
    });
    const chip::SharedMemory memory = machine.lend(0x4000);
    // The kernel takes the page's address from this patch, so it must be set before the machine
    // starts.
    _kor_patch_uat_ppl_shared_base.value = memory.address;
    auto& page = *reinterpret_cast<volatile kor_handoff_page*>(memory.data);
    const auto pause = [&](int times) {
        while (times-- > 0)
            machine.pause();
    };

    machine.start();
    while (page.marker == 0)
        machine.pause();
    EXPECT_EQ(page.marker, 0x4b1d000000000002u);
    EXPECT_EQ(page.unknown_18, 0xffffffffu);

    page.host_claims = 1;
    page.turn = 1;
    pause(10);
    EXPECT_EQ(page.stopped, 0);
    EXPECT_EQ(page.kernel_claims, 1) << "it is the kernel's turn: it insists";
    page.host_claims = 0;
    while (!page.stopped)
        machine.pause();

    page.host_claims = 1;
    page.turn = 0;
    pause(10);
    EXPECT_EQ(page.stopped, 1);
    EXPECT_EQ(page.kernel_claims, 0) << "it is the host's turn: the kernel gives way";
    page.turn = 1;
    page.host_claims = 0;
    while (!machine.stopped())
        machine.pause();
    EXPECT_EQ(page.stopped, 0);
    EXPECT_EQ(page.kernel_claims, 0);
    // The kernel gave the turn to the host on its way out.
    EXPECT_EQ(page.turn, 0u);
}

} // namespace
