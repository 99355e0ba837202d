/*
 * Tests the supplies and the power chip from outside, mostly by transfers on the board's buses.
 * The fixture's convert() selects a channel and fetches the two result bytes, low nibble first.
 */
#include "chip/devices/camera/test/bare_board.h"
#include "chip/devices/i2c/powered_chip.h"

namespace {

struct Power : BareBoard {
    Bytes convert(std::uint8_t channel) {
        write_number(board.bus(0), 0x40, 0x4000, channel);
        return read_bytes(board.bus(0), 0x40, 0x4001, 2);
    }
};

TEST_F(Power, AChipAnswersOnlyWithAllItNeedsAndForgetsWithout) {
    board.wire_as(194);
    const chip::Needs& needs = board.wiring().cameras[0].needs;
    chip::PoweredChip sensor;
    board.bus(0).connect(0x10, &sensor);
    board.supplies().connect(needs, sensor);

    // Each entry takes away a single need: an output, the clock, the reset pin's level or, at the
    // end, whatever the wrapper's reset clears.
    const std::function<void()> losses[] = {
        [&] { switch_output(0x302, false); },  [&] { switch_output(0x305, false); },
        [&] { switch_output(0x902, false); },  [&] { core.write(pins + 0x200, 1); },
        [&] { core.write(pins + 0x4000, 0); }, [&] { wrapper.reset(); },
    };
    for (const auto& lose : losses) {
        // Silence is due here at first because nothing is supplied yet, and in later passes
        // because of the loss before. Reading 0 after the new supply shows that the 1 written
        // earlier is forgotten.
        EXPECT_FALSE(write_number(board.bus(0), 0x10, 0x100, 1));
        supply(needs);
        EXPECT_EQ(read_bytes(board.bus(0), 0x10, 0x100), Bytes{0});
        EXPECT_TRUE(write_number(board.bus(0), 0x10, 0x100, 1));
        lose();
    }
    supply(needs);
    switch_output(0x30a, true);
    switch_output(0x902, false);
    EXPECT_TRUE(sensor.has_power()) << "either output gives the 3.3 V";
}

TEST_F(Power, SomeBoardsHaveNoPowerChip) {
    board.wire_as(180);
    // No bytes at all means that nobody answered at this address.
    EXPECT_EQ(read_bytes(board.bus(0), 0x40, 0x360), Bytes{});
    board.wire_as(196);
    EXPECT_EQ(read_bytes(board.bus(0), 0x40, 0x360), Bytes{0x42});
}

TEST_F(Power, TheConverterReadsWhatIsSwitched) {
    EXPECT_EQ(convert(22), (Bytes{0, 0}));
    switch_output(0x305, true);
    const Bytes result = convert(22);
    // The reading is 3003, which arrives as 11 and 187: 11 + 16 * 187 = 3003, and 3003 * 1.5 /
    // 4095 = 1.1 V.
    EXPECT_NEAR((result[0] + 16 * result[1]) * 1.5 / 4095, 1.1, 0.001);
    EXPECT_EQ(read_bytes(board.bus(0), 0x40, 0x415a), Bytes{1});

    board.power_chip().force(22, 0x123);
    board.power_chip().converter = chip::PowerChip::Converter::overflow;
    EXPECT_EQ(convert(22), (Bytes{0x43, 0x12}));
}

TEST_F(Power, OnlyTheUnlockCodeOpensTheTestMode) {
    board.power_chip().unlock_code = {1, 2, 3, 4};
    // The first code is wrong in its last byte only, so a comparison that stops early would show.
    for (const std::uint32_t code : {0x01020305, 0x01020304}) {
        write_number(board.bus(0), 0x40, 0x7001, code, 4);
        EXPECT_EQ(read_bytes(board.bus(0), 0x40, 0x7000), Bytes{code == 0x01020304});
    }
}

} // namespace
