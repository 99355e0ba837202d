#pragma once
// The firmware's half of the link as a list of what it says and hears, without a kernel.

#include "arch/mmio.h"
#include "arch/processor.h"
#include "arch/wrapper/mailbox_registers.h"

#include <gtest/gtest.h>

namespace firmware_side {

using namespace mailbox_registers;

inline constexpr std::uintptr_t mailbox = 0x236404000;

inline void say(std::uint64_t payload, std::uint64_t endpoint = 0) {
    while (arch::read32(mailbox + outbox_control) & full)
        arch::relax();
    arch::write128(mailbox + outbox_enqueue, {payload, endpoint});
}

inline arch::Word128 hear() {
    while (arch::read32(mailbox + inbox_control) & empty)
        arch::relax();
    auto entry = arch::read128(mailbox + inbox_dequeue);
    entry.high &= 0xffffffff;
    return entry;
}

inline void greet() {
    say(0x00100000000a0003);
    EXPECT_EQ(hear().low, 0x00200000000a0000u);
    say(0x008000000000005f);
    EXPECT_EQ(hear().low, 0x008000000000005eu);
    say(0x0070000000000020);
    EXPECT_EQ(hear().low, 0x00b0000000000020u);
    say(0x00b0000000000020);
}

} // namespace firmware_side
