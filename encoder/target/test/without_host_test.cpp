/*
 * Boots encoder_main on a simulated board with no host attached. It must still be running at the
 * time limit, having printed its mode and left no doorbell pending.
 */
#include "encoder/board.h"
#include "encoder/target/test/firmware.h"

TEST(EncoderWithoutHost, PlaysBothSidesAndSaysSoOnTheSerialPort) {
    chip::Machine machine([](std::uint64_t) { encoder_main(); });
    chip::EncoderBoard board(machine);
    machine.lend(encoder_board::memory_without_host);
    machine.start();
    machine.run_until(24'000'000, [] { return false; });
    EXPECT_FALSE(machine.stopped()) << machine.stop_text();
    EXPECT_THAT(board.wrapper().console().output(), testing::HasSubstr("mode = HOST"));
    EXPECT_EQ(board.wrapper().doorbells().take(), 0u);
}
