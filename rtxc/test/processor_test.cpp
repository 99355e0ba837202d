/*
 * Checks the processor helpers on the host's side of the interface: backtraces, names for reports,
 * and the return values of the interrupt and cache calls.
 */
#include "rtxc/arm.h"
#include "rtxc/exception.h"

#include <gtest/gtest.h>

namespace {

std::uint64_t calls[2];

/// Calls itself so often before it looks back.
[[gnu::noinline]] std::size_t look_back(int calls_more) {
    const std::size_t count = calls_more > 0 ? look_back(calls_more - 1) : backtrace(calls, 2);
    asm volatile(""); // no call is the last thing here
    return count;
}

TEST(Processor, ABacktraceNamesTheCallersFromTheThirdOn) {
    const auto here = reinterpret_cast<std::uintptr_t>(&look_back);
    // The first address must still lie in look_back and the next one already in its caller, so
    // calls[0] belongs to the outermost of the four calls.
    ASSERT_EQ(look_back(3), 2u);
    EXPECT_TRUE(calls[0] > here && calls[0] < here + 200);
    EXPECT_FALSE(calls[1] > here && calls[1] < here + 200);

    rtxc::heap_stacks = {1, 2}; // no stack there
    EXPECT_EQ(look_back(3), 0u);
    rtxc::heap_stacks = {};
}

TEST(Processor, ReportsHaveNames) {
    EXPECT_STREQ(ARM_GetExceptionString(2), "FIQ");
    EXPECT_STREQ(ARM_GetExceptionString(7), "--INVALID--");
    EXPECT_STREQ(ARM_GetExceptionString(-1), "--INVALID--");
    EXPECT_STREQ(ARM_GetContextString(2), "LR");
    EXPECT_STREQ(ARM_GetContextString(37), "X29");
    // Past the last name the answer is null, unlike the exception names, which have a text for it.
    EXPECT_EQ(ARM_GetContextString(38), nullptr);
    EXPECT_EQ(ARM_GetContextString(45), nullptr);
    EXPECT_STREQ(BSP_cacheArchitectureType(), "SEPARATE");
}

TEST(Processor, AMaskedInterruptStaysMasked) {
    // The answer is the state before the call: 1 when interrupts were on, 0 when they were already
    // masked.
    ASSERT_EQ(ArmDisableInterrupts(), 1);
    EXPECT_EQ(ArmDisableInterrupts(), 0);
    EXPECT_EQ(ArmGetInterruptState(), 0);
    ArmEnableInterrupts();
    char buffer[200];
    EXPECT_EQ(WriteBackDataCacheRange(buffer + 5, 70), buffer + 5);
}

} // namespace
