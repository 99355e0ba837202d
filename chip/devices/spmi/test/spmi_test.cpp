/*
 * Checks the SPMI controller and the I2C bridge through the registers that firmware would use.
 * SpmiBus writes requests to the controller's FIFO, lets time pass and drains the responses.
 * Bridge builds on it but calls the bridge's read() and write() directly, so its commands cost no
 * bus time, while its interrupts still arrive in the controller's vector registers. The bridge
 * tests run once for each revision, with header() and count() hiding the differences in encoding.
 */
#include "chip/devices/camera/test/bare_board.h"
#include "chip/devices/spmi/i2c_bridge.h"

namespace {

using Words = std::vector<std::uint32_t>;
using Bytes = std::vector<std::uint8_t>;

struct SpmiBus : testing::Test {
    static constexpr std::uint64_t base = chip::Spmi::usual_base, vectors = base + 0x460;

    // Suits one request at a time: 250 ticks cover the longest, 32 + 9 * 16 = 176. The flag for an
    // empty FIFO lies above the seven bits of the count, so a request without a response gives an
    // empty result.
    Words ask(const Words& request) {
        for (const std::uint32_t word : request)
            core.write(base + 0x404, word);
        core.advance(250);
        Words response(core.read(base + 0x400) >> 16 & 0x7f);
        for (std::uint32_t& word : response)
            word = core.read(base + 0x408);
        return response;
    }
    BareCoprocessor core;
    Level line;
    chip::Spmi spmi{core, line};
};

TEST_F(SpmiBus, EveryKindOfCommandReachesItsSlave) {
    chip::SpmiSlave slave;
    spmi.connect(3, &slave);
    // The order matters, since later reads return what earlier writes have left. The read of six
    // bytes from address 0 finds 0x45 in register 0 and 0x99 in register 5, with zeros between
    // them.
    const std::pair<Words, Words> exchanges[] = {
        {{0x0010'0304, 0x44332211, 0x55}, {0x304}}, // five bytes to 0x10
        {{0x0011'0323}, {0x323, 0x55443322}},       // four of them back
        {{0x0012'0360}, {0x372, 0x33}},             // one
        {{0x9905'0340}, {0x345}},                   // one to register 5
        {{0x4500'0380}, {0x3c5}},                   // one to register 0
        {{0x0000'033d}, {0x33d, 0x45, 0x9900}},     // six from a long address
        {{0x1234'0331, 0xbbaa}, {0x331}},           // two to one
        {{0x7702'1016}, {0x1016}},                  // to master 1
        {{0x0002'1015}, {0x1015, 0x77}},
        {{0x0000'0311}, {0x311}}, // sleep
    };
    for (const auto& [request, response] : exchanges)
        EXPECT_EQ(ask(request), response) << std::hex << request[0];
    EXPECT_EQ(slave[0x1235], 0xbb);
}

// The response vector, 192, is bit 0 of word 6, hence 4 * 6 in both offsets. The two requests
// differ only in bit 15, which asks for the interrupt.
TEST_F(SpmiBus, AResponseInterruptsWhenAskedEnabledAndRouted) {
    chip::SpmiSlave slave;
    spmi.connect(3, &slave);
    core.write(chip::Spmi::usual_configuration + 0x34, 1);
    core.write(base + 0x420 + 4 * 6, 1);
    ask({0x0360});
    EXPECT_FALSE(line.raised);
    ask({0x8360});
    EXPECT_TRUE(line.raised);
    core.write(vectors + 4 * 6, 1);
    EXPECT_FALSE(line.raised);
}

// The fault vector, 196, is bit 4 of word 6. The first fault counts as one entry and the one with
// an extension as three, which makes 4, though only three words are read.
TEST_F(SpmiBus, NoSlaveIsAFault) {
    EXPECT_EQ(ask({0x0012'8560}), Words{});
    EXPECT_EQ(core.read(vectors + 4 * 6), 0x10u);
    spmi.report_fault(0x16, 0x8001);
    EXPECT_EQ(core.read(base + 0xd00), 4u << 16);
    for (const std::uint32_t word : {0x4112'0560, 0x16, 0x8001})
        EXPECT_EQ(core.read(base + 0xd04), word);
    EXPECT_EQ(core.read(base + 0xd00), 1u << 24);
}

struct Bridge : SpmiBus, testing::WithParamInterface<chip::BridgeRevision> {
    static constexpr std::uint16_t page = 0x3100;
    static constexpr std::uint32_t low_done = 1u << 31, high_done = 1 << 23, refused = 1 << 21;

    Bridge() {
        bridge.bus(1).connect(0x1a, &device);
        put(page, {1});
    }
    void put(std::uint16_t address, const Bytes& bytes) { bridge.write(address, bytes); }
    Bytes get(std::uint16_t address, std::size_t count = 1) {
        Bytes bytes(count);
        bridge.read(address, bytes);
        return bytes;
    }
    // The ID sits at the top, so its shift depends on the revision: ID 14 without notification
    // gives 0xe2 with four ID bits and 0x3a with six.
    std::uint8_t header(unsigned id, bool notify) {
        return std::uint8_t(id << (8 - GetParam().id_bits) | 2 | notify);
    }
    // Four bytes are written as 4 in the first revision and as 3 in B0.
    std::uint8_t count(unsigned bytes) { return std::uint8_t(bytes - GetParam().count_offset); }
    // Clears what it returns, so each call reports only the vectors from 0 to 31 raised since the
    // last one.
    std::uint32_t interrupts() {
        core.advance(24'000);
        const std::uint32_t raised = core.read(vectors);
        core.write(vectors, raised);
        return raised;
    }
    chip::I2cBridge bridge{core, spmi, GetParam()};
    chip::SmbusRegisters device;
};
INSTANTIATE_TEST_SUITE_P(Revisions, Bridge,
                         testing::Values(chip::I2cBridge::first, chip::I2cBridge::b0),
                         [](const auto& it) { return it.index == 0 ? "First" : "B0"; });

// The first part ends two bytes short of its count, so nothing may happen until 0xaa and 0xbb
// arrive. The write and read under ID 15 then count as one transfer, which makes two in all. 0x34
// and 0x35 are address 0x1a shifted left, with the read bit last.
TEST_P(Bridge, AWriteInTwoPartsAndAReadAreOneTransferEach) {
    put(page + 0xe0, {header(14, false), count(4), 0x34, 1, 0});
    EXPECT_EQ(interrupts(), 0u);
    EXPECT_EQ(get(page + 0x11), Bytes{5});
    put(page + 0xe0, {0xaa, 0xbb});
    put(page + 0xe0, {header(15, false), count(2), 0x34, 1, 0, header(15, true), count(2), 0x35});
    EXPECT_EQ(get(page + 0x19), Bytes{1});
    EXPECT_EQ(interrupts(), low_done);
    EXPECT_EQ(bridge.bus(1).transfers(), 2u);
    EXPECT_EQ(get(page + 0x19, 5), (Bytes{0, 15, 0, 15, 1}));
    EXPECT_EQ(get(page + 0xe2, 2), (Bytes{0xaa, 0xbb}));
}

// Both commands write register 5 and wait until the block is released. The low one was queued
// first, yet its value 1 remains, which shows that it ran last. Only the high one asks for an
// interrupt.
TEST_P(Bridge, HighPriorityGoesFirst) {
    put(page, {3});
    put(page + 0xe0, {header(1, false), count(3), 0x34, 0, 5, 1});
    put(page + 0xe1, {header(1, true), count(3), 0x34, 0, 5, 2});
    EXPECT_EQ(interrupts(), 0u);
    put(page, {1});
    EXPECT_EQ(interrupts(), high_done);
    EXPECT_EQ(device[5], 1);
}

TEST_P(Bridge, ARefusalHoldsTheFifoUntilItIsSkippedOrFlushed) {
    // The flushed round has to come first: it expects register 5 to be still 0, and the other
    // round leaves 2 there.
    for (const bool flushed : {true, false}) {
        // 0x50 is address 0x28, where no device is connected, so the valid command behind it has
        // to wait.
        put(page + 0xe0, {header(3, false), count(3), 0x50, 0, 5, 1});
        put(page + 0xe0, {header(4, true), count(3), 0x34, 0, 5, 2});
        EXPECT_EQ(interrupts(), refused);
        EXPECT_EQ(get(0x3400), Bytes{2});
        EXPECT_EQ(get(page + 0x15, 2), (Bytes{0x80, 3}));
        if (flushed) put(page, {3});
        put(page + 0x17, {0x1d});
        put(page, {1});
        put(0x3400, {2});
        EXPECT_EQ(interrupts(), flushed ? 0 : low_done);
        EXPECT_EQ(device[5], flushed ? 0 : 2);
        EXPECT_EQ(get(0x3400), Bytes{0});
    }
}

TEST_P(Bridge, AFullFifoWarnsAndThenOverflows) {
    put(page, {3, 0xbd, 0x3d, 0x7d, 0x7d});
    // The bytes go in while the block is held by the 3 above, so no command is taken out to make
    // room.
    put(page + 0xe1, Bytes(65));
    EXPECT_EQ(interrupts(), 1u << 27);
    EXPECT_EQ(get(page + 0x20, 5), (Bytes{2, 1, 0, 0, 0}));
}

} // namespace
