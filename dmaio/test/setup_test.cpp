// What the host tells of the board, what happens to its hardware, and what reports say about that.

#include "arch/tag.h"
#include "dmaio/channels.h"
#include "dmaio/test/host.h"
#include "kernel/power/power_context.h"

namespace dmaio_test {
namespace {

using namespace dmaio;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Drives the firmware from the host's side to check its setup: the table of devices, the tunables,
// blocks whose windows the host must give first, sleep with and without power, and the crash log.
// The fixtures build on Dmaio, which lends memory, sends messages and holds the modelled hardware.
// Bad input must stop the firmware, so those tests send a message and then read its last words
// instead of an answer. The report tests need that stop, or a snapshot, before they look into the
// log.
constexpr std::uint8_t dunvo_tx = 140, dunvo_rx = 141;
constexpr std::uint32_t dunvo_shim = 28;

struct Setup : Dmaio {
    // Counts a refusal as an answer as well, since only silence means that there is no such
    // endpoint. The queue is emptied so that a reply to one endpoint isn't taken for a reply to
    // the next.
    bool answers(std::uint8_t endpoint) {
        send({endpoint, 1, dma_request::hello, 0, 0});
        const bool answered = !is_quiet();
        received.clear();
        return answered;
    }
};

TEST_F(Setup, TheTableMakesTheEndpointsOfItsDevices) {
    // Counts by device type. Type 1 has 9 devices with two endpoints each, which are the 18 from
    // 60 on. The 12 of type 2 are split: ten take 40 to 59, the other two 120 to 123.
    hand_over(dma_item::device_table, dma_device_table{5, 9, 12, 2, 0, 13, 0, 1});
    std::vector<int> found;
    for (unsigned endpoint = 1; endpoint < endpoint_count; ++endpoint)
        if (answers(static_cast<std::uint8_t>(endpoint)))
            found.push_back(static_cast<int>(endpoint));
    std::vector<int> expected;
    const auto add = [&](int first, int count, int step = 1) {
        for (int i = 0; i < count; ++i)
            expected.push_back(first + i * step);
    };
    add(3, 1); // Perf refuses a hello, which is an answer, too
    add(20, 10);
    add(40, 20);
    add(60, 18);
    // These devices only send, so their two endpoints are 100 and 102, and the odd numbers stay
    // silent.
    add(100, 2, 2);
    add(120, 4);
    add(140, 26);
    add(211, 1);
    EXPECT_EQ(found, expected);
    // Names don't depend on the table: 91 has one although no such device was handed over. The gap
    // at 101 and a number past the end get words of their own instead of a failure.
    for (const auto& [endpoint, name] : std::map<int, std::string>{{0, "Control"},
                                                                   {19, "AES"},
                                                                   {21, "SPI0_RX"},
                                                                   {58, "MCA9_TX"},
                                                                   {91, "PDM0_RX"},
                                                                   {101, "Unknown"},
                                                                   {102, "DPA1_TX"},
                                                                   {123, "MCA11_RX"},
                                                                   {165, "ZEPH_DUNVO12_RX"},
                                                                   {211, "ZEPH_PDM0_RX"},
                                                                   {220, "Out Of Range"}})
        EXPECT_EQ(endpoint_name(static_cast<std::uint32_t>(endpoint)), name);
}

struct BadTable {
    dma_device_table table;
    const char* last_words;
};
// googletest finds this by the argument's type and prints a failing case by its message, not as
// raw bytes.
void PrintTo(const BadTable& table, std::ostream* out) { *out << table.last_words; }
struct BadTables : Setup, testing::WithParamInterface<BadTable> {};
TEST_P(BadTables, StopTheFirmware) {
    // Only the page number of the table is told, so the table must begin on a page.
    const chip::SharedMemory memory = machine.lend(sizeof(dma_device_table));
    std::memcpy(memory.data, &GetParam().table, sizeof(dma_device_table));
    set(dma_item::device_table, static_cast<std::uint32_t>(memory.address / 4096));
    send({0, 1, dma_request::set_item, dma_item::device_table_size, 32});
    EXPECT_EQ(last_words(), GetParam().last_words);
}
// Nine devices of type 1 are accepted above, so 10 is the first count too many. Type 6 passes
// there with a count of zero; a single device of it is refused.
INSTANTIATE_TEST_SUITE_P(
    , BadTables,
    testing::Values(BadTable{{31}, "Device count for type 0 is too large: 31\n"},
                    BadTable{{0, 10}, "Device count for type 1 is too large: 10\n"},
                    BadTable{{0, 0, 0, 0, 0, 0, 1}, "Unknown device type: 6\n"}));

// --- tunables ---------------------------------------------------------------------------------

TEST_F(Setup, TunablesChangeTheirBitsOnly) {
    chip::RegisterMemory& control = hardware.shim_control();
    control.write(0x10, 4, 0xffff0000);
    control.write(0x20, 4, 0x12345678);
    // Taken after the test's own two writes, so that the difference holds the firmware's alone.
    const std::size_t before = control.writes();
    // A record is offset, size, mask and value. In the first, the bits outside the mask keep
    // 0xff000000 of the old value, and the value gives 0x00ff0034, together 0xffff0034. Bits of
    // the value outside the mask, here 0x1200, are dropped.
    hand_over(dma_item::shim_tunables,
              std::array<dma_tunable, 4>{{{0x10, 4, 0x00ff00ff, 0xffff1234},
                                          {0x20, 4, 0xff, 0x78}, // is so
                                          {0x30, 0, ~0u, 1},
                                          {0x40, 8, ~0ull, 0x1122334455667788}}});
    EXPECT_EQ(control.read(0x10, 4), 0xffff0034);
    EXPECT_EQ(control.read(0x40, 8), 0x1122334455667788);
    // The second record finds its bits as they should be and the third has size 0, so neither
    // causes a write.
    EXPECT_EQ(control.writes() - before, 2u);
}

struct BadTunable {
    dma_tunable record;
    std::uint32_t size;
    const char* last_words;
};
void PrintTo(const BadTunable& tunable, std::ostream* out) { *out << tunable.last_words; }
struct BadTunables : Setup, testing::WithParamInterface<BadTunable> {};
TEST_P(BadTunables, StopTheFirmware) {
    const chip::SharedMemory memory = machine.lend(4096);
    std::memcpy(memory.data, &GetParam().record, sizeof(dma_tunable));
    set(dma_item::shim_tunables, static_cast<std::uint32_t>(memory.address / 4096));
    // The size is the one under test, not that of the memory lent, which is a whole page.
    send({0, 1, dma_request::set_item, dma_item::shim_tunables_size, GetParam().size});
    EXPECT_EQ(last_words(), GetParam().last_words);
}
// A record has 24 bytes, so 25 can't be a whole number of them. 0xfffffffc plus 8 wraps round to 4
// in 32 bits, and a plain comparison of that sum with the end would let it pass. Offset 2 is
// inside but not aligned to its 4 bytes.
INSTANTIATE_TEST_SUITE_P(
    , BadTunables,
    testing::Values(BadTunable{{}, 25, "Invalid tunable buffer size: 25\n"},
                    BadTunable{{0, 2, 0, 0}, 24, "Invalid tunable size: 2\n"},
                    BadTunable{{0x1000, 4, 0, 0}, 24, "Invalid tunable offset: 0x1000\n"},
                    BadTunable{{0xfffffffc, 8, 0, 0}, 24, "Invalid tunable offset: 0xfffffffc\n"},
                    BadTunable{{2, 4, 0, 0}, 24, "Invalid tunable offset: 0x2\n"}));

// --- blocks that only the host knows ----------------------------------------------------------

TEST_F(Setup, ABlockOfTheHostsWorksOnceItIsGiven) {
    set_up();
    // A stop must be answered even though the firmware can't reach the block's registers yet.
    const Message stop{dunvo_tx, 1, dma_request::stop, 0, 0};
    EXPECT_EQ(ask(stop), ack(stop));
    EXPECT_EQ(receive()->opcode, dma_reply::done);

    // Written into the list by hand, because the message that goes with it is meant to be refused.
    const dma_configuration settings{0, 64, 16, 64, 0};
    std::memcpy(list.data, &settings, sizeof settings);
    const Message too_early{dunvo_tx, 1, dma_request::configure, 0, 0};
    EXPECT_EQ(ask(too_early), error(too_early, dma_error::invalid_configuration));

    give_windows();
    configure(dunvo_tx, 64, 16, 64);
    const chip::DmaChannel& channel = hardware.channel(dunvo_shim, chip::DmaDirection::to_device);
    EXPECT_EQ(channel.fifo_size(), 0u) << "it may be without power until there is work";
    write_at(data.address, "0123456789");
    queue(dunvo_tx, 1, {{data.address, 10}});
    // The start of another shim of the block leaves what is in this FIFO.
    configure(dunvo_rx, 64, 16, 64);
    queue(dunvo_rx, 1, {{data.address, 10}});
    EXPECT_EQ(take(dunvo_shim), "0123456789");
    // The report comes only now, after the device has taken all ten bytes.
    EXPECT_EQ(receive(), done(dunvo_tx, 1, 10));
}

TEST_F(Setup, ABlockOfTheHostsMayGoOffWhileItsChannelsRest) {
    set_up();
    give_windows();
    configure(dunvo_tx, 64, 16, 64);
    write_at(data.address, "0123456789");
    // The second round shows that the block is set up anew after it has lost its power.
    for (const std::uint8_t tag : {1, 2}) {
        queue(dunvo_tx, tag, {{data.address, 10}});
        EXPECT_EQ(take(dunvo_shim), "0123456789");
        hardware.block(dunvo_shim).fail(dunvo_shim, chip::DmaDirection::to_device); // masked
        EXPECT_EQ(receive(), done(dunvo_tx, tag, 10));
        hardware.block(dunvo_shim).set_power(false);
        // The block is off at this point, so the stop must be answered without its registers.
        const Message stop{dunvo_tx, 3, dma_request::stop, 0, 0};
        EXPECT_EQ(ask(stop), ack(stop));
        EXPECT_EQ(receive()->opcode, dma_reply::done);
        hardware.block(dunvo_shim).set_power(true);
        // Nobody knows what its masks are now.
        constexpr std::uint32_t masks = shim_blocks[3].interrupts + shim_interrupt::error_masks;
        for (const std::uint32_t way : {0u, from_device_pair})
            hardware.block(dunvo_shim).write(masks + way, 4, 0);
    }
}

// --- sleep ------------------------------------------------------------------------------------

TEST_F(Setup, WorksOnAfterASleepWithoutPower) {
    set_up();
    hand_over(dma_item::shim_tunables,
              std::array<dma_tunable, 2>{{{0x10, 4, ~0u, 0x1234}, {0, 4, 0xff, 0x55}}});
    configure(uart_rx, 64, 16, 64);
    // Queued before the sleep, so the waking firmware must restore a channel that is in the middle
    // of its work.
    queue(uart_rx, 1, {{data.address, 10}});

    sleep_and_wake();
    EXPECT_EQ(hardware.shim_control().read(0x10, 4), 0x1234u);
    // The lowest byte is the tunable's 0x55, under its mask 0xff. The bits above it come from
    // elsewhere, and both must be back after the sleep.
    EXPECT_EQ(hardware.shim_control().read(0, 4), 0x1000f55u);
    give(uart_shim, "0123456789");
    EXPECT_EQ(receive(), done(uart_rx, 1, 10));
    EXPECT_EQ(text_at(data.address, 10), "0123456789");
}

// With all its shims at rest, a block of the host's isn't touched when the power comes back.
TEST_F(Setup, APausedBufferGoesOnAfterASleepWithoutPower) {
    set_up();
    give_windows();
    configure(dunvo_rx, 64, 16, 64);
    queue(dunvo_rx, 1, {{data.address, 10}});
    give(dunvo_shim, "012345");
    is_quiet();
    // Six bytes have arrived, fewer than the threshold of 16. They must be in memory by the end of
    // the pause, as a FIFO doesn't keep them without power.
    ask({dunvo_rx, 1, dma_request::pause, 0, 0});
    sleep_and_wake();
    ask({dunvo_rx, 1, dma_request::resume, 0, 0});
    give(dunvo_shim, "6789"); // less than the threshold
    EXPECT_EQ(receive(), done(dunvo_rx, 1, 10));
    EXPECT_EQ(text_at(data.address, 10), "0123456789");
}

TEST_F(Setup, TheWrapperIsTunedAgainAfterIdleSleep) {
    constexpr std::uint32_t option = 0x400;
    hand_over(dma_item::wrapper_tunables, dma_tunable{option, 4, 0xf, 5});
    ASSERT_TRUE(host.hold_awake(false));
    // Lets the firmware fall asleep before the register is cleared. Cleared earlier, it wouldn't
    // stand for a loss during the sleep.
    is_quiet();
    wrapper.configuration()[option] = 0;
    ASSERT_TRUE(host.hold_awake(true));
    is_quiet();
    EXPECT_EQ(wrapper.configuration()[option], 5u);
}

// The shims' interrupts end the sleep, and nothing may reset a FIFO with data in it.
TEST_F(Setup, SleepsBetweenInterruptsOfATransfer) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    const std::string text(1000, 'x');
    write_at(data.address, text);
    ASSERT_TRUE(host.hold_awake(false));
    const std::uint32_t sleeps = arm_hb_sleep_count;
    queue(uart_tx, 1, {{data.address, 1000}});
    std::string sent;
    // Each turn takes at most 10 bytes, so 1000 bytes pass a FIFO of 64 in many small steps, with
    // time to sleep between them.
    host.wait([&] {
        sent += take(uart_shim, 10);
        return sent.size() == 1000;
    });
    EXPECT_EQ(sent, text);
    EXPECT_EQ(receive(), done(uart_tx, 1, 1000));
    // How often it sleeps depends on timing, so only the growth is checked.
    EXPECT_GT(arm_hb_sleep_count, sleeps);
}

// --- reports ----------------------------------------------------------------------------------

/// The firmware's section of the crash log that its stop leaves.
struct Reports : Setup {
    // Needs a crash log, so the firmware must have stopped or a snapshot been taken before. The
    // text follows four bytes at the head of its section and ends at its zero. Without a whole log
    // the words returned match none of the expectations.
    std::string report() {
        const auto crash = services.crash_logs.latest();
        if (!crash || crash->is_cut()) return "none, or cut";
        std::string text;
        for (const auto& section : crash->sections())
            if (section.tag == arch::tag("Cstr"))
                text = reinterpret_cast<const char*>(section.data.data()) + 4;
        return text;
    }
};

TEST_F(Reports, OfATimeout) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    queue(uart_tx, 7, {{data.address, 1000}});
    hardware.block(uart_shim).time_out(uart_shim, chip::DmaDirection::to_device);
    EXPECT_EQ(last_words(), "Shim UART0_TX(5) Timeout!\n");
    // The endpoint is 60 but its shim is 5, and the report names both. Masks belong to the report
    // of a shim's error and must be absent after a timeout.
    EXPECT_THAT(report(), AllOf(HasSubstr("---Active Endpoints---\nEndpoint(60) : UART0_TX\n"),
                                HasSubstr("T:7 O: 6 P: 0 D: 0x00000002\n"),
                                HasSubstr("Endpoint State kStateActive\nPending Buffers: 0\n"),
                                HasSubstr("Index 5: M2D\nUART0_TX : "), Not(HasSubstr("MASK"))));
}

TEST_F(Reports, StayInsideASmallLog) {
    // The firmware is told of 200 bytes, while the memory behind them is filled with 0x55 to show
    // any write past the end.
    constexpr std::uint32_t size = 200;
    log = machine.lend(4096);
    std::memset(log.data, 0x55, log.size);
    set_region(dma_item::log, log, size);
    // A snapshot asks for the report without stopping the firmware.
    ASSERT_TRUE(services.crash_logs.snapshot());
    EXPECT_THAT(report(), StartsWith("---Active Endpoints---\n"));
    EXPECT_EQ(text_at(log.address + size, 100), std::string(100, 0x55));
}

TEST_F(Reports, OfAShimWithoutPower) {
    set_up();
    // Nothing has been configured, so the error comes from a shim that isn't in use. Its bit is
    // 0x20, which is 1 << 5 for shim 5, and with a mask of 0 it appears in the masked value, too.
    hardware.block(uart_shim).fail(uart_shim, chip::DmaDirection::from_device);
    const std::string errors = "MASK tx: 0x00000000 MASK rx: 0x00000000 "
                               "RAW tx: 0x00000000 RAW rx: 0x00000020 "
                               "MASKED tx: 0x00000000 MASKED rx: 0x00000020\n";
    EXPECT_EQ(last_words(), "Shim DMA unavailable error: " + errors);
    EXPECT_THAT(report(), StartsWith(errors + "Shim UART0_RX(5) Unavailable\n"));
}

TEST_F(Reports, OfMemoryThatIsntThere) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    send({uart_tx, 1, dma_request::queue_buffer, 0, describe({{0x3d000000, 4}})});
    // Called for its effect: it sees the firmware to its stop, which leaves the log that is read
    // next.
    last_words();
    EXPECT_THAT(report(),
                AllOf(StartsWith("MASK tx: "), HasSubstr("device 5 is not mapped, pbase="),
                      HasSubstr("PMGR_AON not mapped")));
}

} // namespace
} // namespace dmaio_test
