/*
 * Tests two of the projector's chips, Tuskin and Brell, through the bytes they answer. For Tuskin
 * the fixture writes and reads registers of 32 bits, the highest byte first, and `result()` waits
 * for a scan. Brell gets its bytes directly, without a bus.
 */
#include "chip/devices/camera/test/bare_board.h"
#include "chip/devices/projector/brell.h"
#include "chip/devices/projector/tuskin.h"

namespace {

struct Projector : testing::Test {
    using Bytes = std::vector<std::uint8_t>;

    Projector() {
        tuskin.set(true);
        bus.connect(0x66, &tuskin);
    }
    void put(std::uint16_t address, std::uint32_t value) {
        write_number(bus, 0x66, address, value, 4);
    }
    Bytes get(std::uint16_t address) { return read_bytes(bus, 0x66, address, 4); }
    Bytes result() {
        // Must read zeros whether or not a scan has just begun. After a finished scan it wouldn't,
        // so the tests try the wrong code first. The 3 ms that follow are longer than a scan's 2.
        EXPECT_EQ(get(0x88e0), Bytes(4));
        clock.advance(3 * 24'000);
        return get(0x1800);
    }
    ManualClock clock;
    chip::SmbusWire bus;
    chip::Tuskin tuskin{clock};
};

TEST_F(Projector, TuskinObeysOnlyAfterTheArmCode) {
    tuskin.otp.resize(194, 7);
    for (const bool right : {false, true}) {
        // `!right` adds 1 to the code, which makes it wrong by the least possible.
        put(0x8880, tuskin.arm_code + !right);
        for (const std::uint32_t order : {2, 3}) {
            put(0x88a0, order);
            put(0x88c0, order);
            // The OTP has 194 bytes, and this word straddles its end: two sevens, then zeros.
            EXPECT_EQ(get(0x4600), right ? (Bytes{7, 7, 0, 0}) : Bytes(4));
        }
        EXPECT_EQ(result(), right ? (Bytes{0, 0, 0x03, 0xe8}) : Bytes(4));
    }
}

TEST_F(Projector, AnArmedTuskinScansForItsTriggerCodes) {
    tuskin.mode = 6;
    // Mode 6 shifted left by one is 0x0c, and with 0x11 that makes 0x1d.
    EXPECT_EQ(get(0x8860), (Bytes{0, 0, 0, 0x1d})) << "its mode, and that it is well";
    for (const bool right : {false, true}) {
        put(0x8820, tuskin.trigger_codes[0] + !right);
        put(0x8840, tuskin.trigger_codes[1]);
        EXPECT_EQ(result() != Bytes(4), right);
    }
}

TEST_F(Projector, TuskinsThresholdsLieBackToBack) {
    tuskin.thresholds = {0x12345, 0x6789a, 0xbcdef, 0x13579};
    EXPECT_EQ(get(0x80), (Bytes{0x89, 0xa1, 0x23, 0x45}));
    EXPECT_EQ(get(0xa0), (Bytes{0x9b, 0xcd, 0xef, 0x67}));
    EXPECT_EQ(get(0xc0), (Bytes{0, 0, 0x13, 0x57}));
}

TEST_F(Projector, BrellShowsItsLastResultWhileItConverts) {
    chip::Brell brell{clock};
    brell.set(true);
    const auto result = [&] {
        brell.receive(Bytes{50});
        return brell.send();
    };
    brell.celsius = 55.8;
    brell.receive(Bytes{50, 0x80});
    clock.advance(brell.conversion_ticks);
    EXPECT_EQ(result(), 20);
    brell.celsius = 17.1;
    brell.receive(Bytes{50, 0x80});
    // 0x54 is the former 20, or 0x14, with the bit 0x40 that is set during a conversion.
    EXPECT_EQ(result(), 0x54);
    clock.advance(brell.conversion_ticks);
    EXPECT_EQ(result(), 5);
}

} // namespace
