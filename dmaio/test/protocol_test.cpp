// Messages that move no data: what the firmware answers, what it refuses, and what stops it.

#include "arch/wrapper/mailbox_registers.h"
#include "dmaio/statistics.h"
#include "dmaio/test/host.h"

namespace dmaio_test {
namespace {

using namespace dmaio;
using testing::HasSubstr;
using testing::StartsWith;

// Starts with the firmware greeted and nothing set up; some tests depend on that, the others call
// set_up() themselves.
struct Protocol : Dmaio {};

TEST_F(Protocol, GreetsInTheseWords) {
    // Spelled out as numbers, so that a changed layout of the message fails here; tests that build
    // both sides from fields wouldn't notice. The second lowest byte, the tag, comes back as it
    // was sent: 01, then 02.
    send(from_word(0x0000000000010100));
    EXPECT_EQ(receive(), from_word(0x0000000100650100));
    send(from_word(0x0000000000020200));
    EXPECT_EQ(receive(), from_word(0x0000000800670200));
}

// Takes one endpoint through its states, so the order matters. The value of a wrong_state error
// tells the state: 1 before it is configured, 3 with a buffer queued, 4 once paused.
TEST_F(Protocol, RefusesWhatCantBe) {
    set_up();
    using Error = dma_error;
    struct Case {
        Message request;
        Error type;
        // Stays 0 for the errors that carry no detail.
        std::uint32_t value = 0;
    };
    constexpr std::uint8_t set_item = dma_request::set_item, buffer = dma_request::queue_buffer;
    const Case cases[] = {
        {{0, 1, dma_request::version, 1, 0}, Error::invalid_configuration},
        {{0, 2, 99, 0, 0}, Error::unsupported_opcode},
        {{0, 3, set_item, dma_item::segment_list, 1}, Error::invalid_configuration}, // set already
        {{0, 4, set_item, 77, 1}, Error::invalid_configuration},
        {{0, 4, set_item, dma_item::statistics, 1}, Error::invalid_configuration}, // not here
        {{0, 5, set_item, dma_item::register_windows_size, 47}, Error::invalid_configuration},
        {{3, 1, dma_request::hello, 0, 0}, Error::unsupported_opcode},
        {{3, 2, set_item, dma_item::log, 1}, Error::invalid_configuration},
        {{uart_tx, 1, buffer, 0, 0}, Error::wrong_state, 1},
        {{uart_tx, 2, dma_request::query, 0, 0}, Error::wrong_state, 1},
        {{uart_tx, 3, dma_request::pause, 0, 0}, Error::wrong_state, 1},
        {{uart_tx, 4, 4, 0, 0}, Error::unsupported_opcode},
        {{uart_tx, 5, dma_request::configure, 0, 0}, Error::invalid_configuration}, // all zeros
        {{140, 6, dma_request::configure, 0, 0}, Error::invalid_configuration},
    };
    // Each answer is awaited before the next request, so it can't be taken for another's.
    for (const Case& each : cases)
        EXPECT_EQ(ask(each.request), error(each.request, each.type, each.value));
    configure(uart_tx, 64, 16, 64);
    // The endpoint is configured now, so only the tag is left to refuse.
    const Message without_tag{uart_tx, 0, buffer, 0, 0};
    EXPECT_EQ(ask(without_tag), error(without_tag, Error::missing_tag));
    // Nobody takes anything, so 1000 bytes can't get through a FIFO of 64 and the endpoint stays
    // busy for the next request.
    queue(uart_tx, 1, {{data.address, 1000}});
    const Message again{uart_tx, 1, dma_request::configure, 0, 0};
    EXPECT_EQ(ask(again), error(again, Error::wrong_state, 3));
    ask({uart_tx, 1, dma_request::pause, 0, 0});
    EXPECT_EQ(ask(again), error(again, Error::wrong_state, 4));
}

TEST_F(Protocol, NeedsTheSegmentList) {
    // A refused size must not count as set, or the valid table that follows would be refused as a
    // second one.
    EXPECT_EQ(set(dma_item::device_table_size, 31)->opcode, dma_reply::error);
    hand_over(dma_item::device_table, dma_device_table{0, 1});
    const Message configure{uart_tx, 1, dma_request::configure, 0, 0};
    EXPECT_EQ(ask(configure), error(configure, dma_error::no_segment_list));
    // One past the limit, then the limit itself.
    EXPECT_EQ(set(dma_item::segment_list_units, most_segment_units + 1)->opcode, dma_reply::error);
    EXPECT_EQ(set(dma_item::segment_list_units, most_segment_units)->opcode, dma_reply::ack);
    EXPECT_EQ(set(dma_item::response_slots, most_response_slots + 1)->opcode, dma_reply::error);
}

TEST_F(Protocol, NobodyAnswersForNobody) {
    // No device table was handed over, so even uart_tx, 60, has no device behind it. Such messages
    // get silence, not an error.
    for (const std::uint8_t endpoint : {1, 19, 60, 219, 220, 255})
        send({endpoint, 1, dma_request::hello, 0, 0});
    EXPECT_TRUE(is_quiet());
}

// The host takes no answers for a while, then all: no request gets lost, and none waits.
TEST_F(Protocol, RequestsWaitWhileAnswersFindNoRoom) {
    chip::Mailbox& mailbox = wrapper.mailbox();
    for (std::uint8_t tag = 1; tag <= 30; ++tag) {
        // Uses the mailbox itself and lets only the machine run, so that the host doesn't fetch
        // answers in between. A full inbox empties only as the firmware gets on with its work.
        while (mailbox.read(mailbox_registers::inbox_control, 4) & mailbox_registers::full)
            machine.pause();
        mailbox.write128(mailbox_registers::inbox_enqueue,
                         {to_word({0, tag, dma_request::hello, 0, 0}), mailbox_endpoint});
    }
    // Time enough for the firmware to run into the full outbox, one millisecond as in is_quiet().
    const auto later = machine.now() + 24'000;
    while (machine.now() < later)
        machine.pause();
    // Consecutive tags show that no answer was lost, doubled or overtaken.
    for (std::uint8_t tag = 1; tag <= 30; ++tag)
        EXPECT_EQ(receive()->tag, tag);
}

TEST_F(Protocol, PublishesWhereTheTimeGoes) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    const chip::SharedMemory memory = machine.lend(4096);
    // Returns a copy, so that two publications can be compared although they share the memory.
    const auto publish = [&] {
        const Message request{perf_endpoint, 1, dma_request::publish_statistics, 0, 0};
        EXPECT_EQ(ask(request), ack(request));
        dma_perf_stats statistics;
        std::memcpy(&statistics, memory.data, sizeof statistics);
        return statistics;
    };
    // Without a region the request is still acknowledged.
    publish(); // nowhere yet
    set_region(dma_item::statistics, memory, 840, perf_endpoint);
    // Marks the memory after the region is set and before anything is published there, so bytes
    // that the firmware leaves alone can be told apart. The region of 840 bytes is shorter than
    // the record, whose last entry must keep the pattern.
    std::memset(memory.data, 0x55, memory.size);
    queue(uart_tx, 1, {{data.address, 1000}});
    const dma_perf_stats busy = publish();
    EXPECT_GT(busy.passes, busy.waits);
    EXPECT_GT(busy.working, 0u);
    EXPECT_GT(busy.waiting, 0u);
    // Each shim has two entries, and 2 * 5 + 1 = 11 is the sending side of the UART's. The whole
    // handler takes at least as long as its part for one shim.
    EXPECT_GE(busy.in_service_interrupts, busy.in_shim[2 * uart_shim + 1]);
    EXPECT_GT(busy.in_shim[2 * uart_shim + 1], 0u);
    EXPECT_EQ(busy.in_shim.back(), 0x5555555555555555) << "the region ends before";

    ask({perf_endpoint, 1, dma_request::reset_statistics, 0, 0});
    const dma_perf_stats fresh = publish();
    EXPECT_LT(fresh.since_reset, busy.since_reset);
    // The FIFO has been full since before the reset and nobody takes from it, so no service
    // interrupt adds time again.
    EXPECT_EQ(fresh.in_shim[2 * uart_shim + 1], 0u);
}

// --- stops ------------------------------------------------------------------------------------

constexpr std::uint32_t last_unit = 4095;

TEST_F(Protocol, RecordsOutsideOfTheSegmentListStopTheFirmware) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    // Unit 4091 is in the list, but a header takes six units, 4091 to 4096, and the last is 4095.
    // Sent without waiting for an answer, since the firmware stops instead.
    send({uart_tx, 1, dma_request::queue_buffer, 0, last_unit - 4});
    EXPECT_EQ(last_words(), "Attempt to retrieve DMA buffer outside of segment list.");
}
TEST_F(Protocol, ConfigurationsOutsideOfTheSegmentListStopTheFirmware) {
    set_up();
    // A configuration takes two units, so the second would be 4096.
    send({uart_tx, 1, dma_request::configure, 0, last_unit});
    EXPECT_EQ(last_words(), "Attempt to retrieve DMA buffer outside of segment list.");
}
TEST_F(Protocol, MoreSegmentsThanTheListHoldsStopTheFirmware) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    const std::uint32_t unit = describe({});
    // Times an even unit size this is 0 in 32 bits, so a check that overflows would find that the
    // buffer fits. The header is otherwise a valid one without segments.
    const std::uint32_t count = 0x80000000;
    std::memcpy(list.data + unit * segment_unit + offsetof(dma_buffer_header, segment_count),
                &count, sizeof count);
    send({uart_tx, 1, dma_request::queue_buffer, 0, unit});
    EXPECT_EQ(last_words(), "Attempt to retrieve DMA buffer outside of segment list.");
}
TEST_F(Protocol, TagsWithoutASlotStopTheFirmware) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    // Tags count from 1 and need a response slot each; 33 is beyond those of one endpoint.
    send({uart_tx, 33, dma_request::queue_buffer, 0, 2});
    EXPECT_EQ(last_words(), "Endpoint Tag 33 Overflows Response Buffer.");
}
TEST_F(Protocol, FifosThatDontFitStopTheFirmware) {
    set_up();
    constexpr std::uint8_t audio_tx = 40, neighbour = 100; // in one block
    configure(audio_tx, 0x3000, 16, 64);
    // In 32 bits 0x3000 + 0xfffffffc wraps to 0x2ffc, which would look as if both fit. configure()
    // expects an acknowledgement here too: the stop comes after the answer.
    configure(neighbour, 0xfffffffc, 16, 64);
    EXPECT_THAT(last_words(), StartsWith("Fifo allocation overflow"));
}
TEST_F(Protocol, AFifoKeepsItsSize) {
    set_up();
    configure(uart_tx, 64, 16, 64);
    // Trigger and limit may change as long as the size stays 64; the next line changes the size
    // and stops the firmware.
    configure(uart_tx, 64, 8, 32);
    configure(uart_tx, 128, 16, 64);
    EXPECT_EQ(last_words(), "Attempt to reconfigure Shim UART0_TX(5) fifo size");
}

} // namespace
} // namespace dmaio_test
