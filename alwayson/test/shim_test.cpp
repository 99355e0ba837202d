// The DMA shim's driver, with channels of the test's own beside the microphones'.

#include "alwayson/kernel/platform.h"
#include "alwayson/test/rig.h"

namespace {

using zeph::board::ShimChannel;
constexpr ShimChannel sending{0x24aa05000, 3, true, 8, 2, 1},
    receiving{0x24aa06000, 3, false, 64, 4, 1};

// The shim that owns the channel travels as an integer in the control argument. Zero means
// success.
kor_status start(dev_shim_channel& channel) {
    return KOR_dev_control(&channel, KOR_DEV_INIT, reinterpret_cast<std::uintptr_t>(&KOR_dev_shim),
                           0);
}

TEST(HubShim, ChannelsShareThePoolMoveWhatFitsAndCallBack) {
    HubRig rig;
    auto &out = rig.board.shim.add(sending), &in = rig.board.shim.add(receiving);
    ASSERT_TRUE(rig.start());
    // Static, like the counter, so that lambdas without captures can reach them; only such a
    // lambda converts to the plain function pointer the callback needs.
    static dev_shim_channel tx(sending), rx(receiving);
    static int calls = 0;
    const auto count = reinterpret_cast<std::uintptr_t>(+[](void*) { ++calls; });
    std::byte buffer[32] = {std::byte{7}};
    std::size_t moved;
    ASSERT_TRUE(rig.inside([&] {
        static constexpr ShimChannel greedy{0, 4, false, 0x3000, 4, 1},
            coarse{0, 4, false, 2048, 1024, 1};
        ASSERT_TRUE(!start(tx) && !start(rx));
        dev_shim_channel too_large(greedy), too_late(coarse);
        // 0x3000 is 12,288 bytes, more than the shared pool can give.
        EXPECT_EQ(start(too_large), KOR_ST_NO_MEMORY);
        EXPECT_EQ(start(too_late), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(rx.operate(KOR_SHIM_SET_THRESHOLD, 65), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(rx.operate(KOR_DEV_RESET), KOR_ST_NOT_SUPPORTED);
        // The channel has room for 8 of the 32 bytes; a partial transfer still returns OK and
        // reports what it moved.
        EXPECT_EQ(KOR_dev_transfer(&tx, KOR_XFER_MEM_TO_DEV, buffer, &moved), KOR_ST_OK);
        rx.operate(KOR_SHIM_ENABLE, count);
    }));
    EXPECT_EQ(moved, 8u);
    EXPECT_EQ(out.take(), 7);

    const std::uint8_t three[] = {1, 2, 3};
    // Three bytes are below the threshold of 4 and six reach it. Nine call nobody again, because
    // nothing has been read since the last call.
    for (const int expected : {0, 1, 1}) {
        ASSERT_TRUE(in.push(three) && rig.hub.pass(100));
        EXPECT_EQ(calls, expected);
    }
    ASSERT_TRUE(rig.inside([&] {
        KOR_dev_transfer(&rx, KOR_XFER_DEV_TO_MEM, {buffer, 4}, &moved);
    }));
    EXPECT_EQ(calls, 2); // five bytes are left
    EXPECT_EQ(buffer[3], std::byte{1});

    // A 64-bit read wants eight bytes where five are left, and the hub panics naming the channel.
    // Nothing can run inside it afterwards, so this comes last.
    rig.inside([] { arch::read64(rx.registers + 2048 + shim_registers::data); });
    EXPECT_THAT(rig.last_words(), testing::HasSubstr("ShimUnavl:0,rx,3"));
}

} // namespace
