// Without a host the firmware plays both sides of its channels.

#include "arch/tag.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/devices/core/uart.h"
#include "chip/native/machine.h"
#include "pellum/link/CFakeChannel.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/memory/heap.h"
#include "pellum/objects/CLogger.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/registers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

TEST(CameraAlone, LendsItselfMemoryAndPrintsOnTheConsole) {
    chip::SharedMemory memory;
    chip::Uart uart;
    // The lambda takes `memory` by reference. It is still empty here and gets its address and size
    // from `lend` further down, so `lend` and `attach` must come before `run`, which executes this
    // body.
    chip::Machine machine([&](std::uint64_t) {
        BSP_heap_init(nullptr, 0);
        CPlatformEnvironment::Create(0, false, false, false,
                                     {reinterpret_cast<std::byte*>(memory.address), memory.size});
        void* const block = CSharedMemory::Malloc(100, arch::tag("TEST"));
        EXPECT_NE(block, nullptr);
        CSharedMemory::Free(block);
        // A request for 16 MiB is answered with null instead of stopping the firmware; the empty
        // stop text checked after the run confirms that.
        EXPECT_EQ(CSharedMemory::Malloc(1 << 24, arch::tag("TEST")), nullptr);
        EXPECT_EQ(FakeChannelIndexTargetGet("IO_T2H"), 2u);
        // A name without a channel gives all ones, where a known name gives a small index, 2 here.
        EXPECT_EQ(FakeChannelIndexTargetGet("NOBODY"), 0xffffffffu);
        CLogger::Print("that is all\n");
    });
    const chip::CameraWrapper wrapper(machine);
    machine.attach(lindu::console_uart, chip::Uart::size, uart);
    memory = machine.lend(64 << 20);
    machine.run();
    EXPECT_EQ(machine.stop_text(), "");
    EXPECT_EQ(uart.read(0x28, 4), 0xc0033u); // 115,200 baud at 24 MHz
    EXPECT_THAT(uart.output(), testing::HasSubstr("Platform : mode = HOST"));
    EXPECT_THAT(uart.output(), testing::EndsWith("that is all\n"));
}
