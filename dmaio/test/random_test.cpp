// Whatever the host sends, the firmware answers as it should or stops with a reason, and it touches
// no memory but what it was given: the sanitizers and the model of the processor watch.

#include "dmaio/test/host.h"

#include <random>

namespace dmaio_test {
namespace {

using namespace dmaio;
using testing::AnyOf;
using testing::StartsWith;

// The parameter seeds the generator, and all choices come from it, so a failing run can be
// repeated by its number.
struct Random : Dmaio, testing::WithParamInterface<unsigned> {
    // One size for all, because a shim whose FIFO size changes stops the firmware.
    static constexpr std::uint32_t fifo = 64;
    static constexpr std::uint8_t channels[] = {spi_tx,  21,  40,  41,  uart_tx,
                                                uart_rx, 100, 140, 141, 211};
    // Each buffer has a fixed place with room for its header, six units, and eight segments.
    static constexpr std::uint32_t configurations = 16, buffers = 100, units_per_buffer = 6 + 8;

    // From 0 to limit - 1; the limit must not be 0.
    std::uint32_t below(std::uint32_t limit) {
        return static_cast<std::uint32_t>(random() % limit);
    }
    bool once_in(std::uint32_t times) { return below(times) == 0; }

    void SetUp() override {
        // Lends the segment list, so it has to come before the records are written. Those must all
        // be there before the first message names one.
        set_up();
        give_windows();
        hand_over(dma_item::wrapper_tunables, dma_tunable{});
        hand_over(dma_item::shim_tunables, dma_tunable{});
        set_region(dma_item::statistics, machine.lend(4096), 4096, perf_endpoint);
        for (std::uint32_t i = 0; i < configurations; ++i)
            write_configuration(i);
        for (std::uint32_t i = 0; i < buffers; ++i)
            write_buffer(i);
    }

    /// Valid ones, which all want the same FIFO, and some that the firmware refuses.
    void write_configuration(std::uint32_t index) {
        // Trigger and limit go from 0 to 65, one past the FIFO, and a fifth of the sizes are 0, so
        // valid and invalid settings both occur.
        const dma_configuration settings{random(), once_in(5) ? 0 : fifo, below(fifo + 2),
                                         below(fifo + 2), 0};
        std::memcpy(list.data + index * sizeof settings, &settings, sizeof settings);
    }
    /// Anywhere in the memory that there is.
    void write_buffer(std::uint32_t index) {
        std::byte* out = list.data + unit_of(index) * segment_unit;
        dma_buffer_header header{};
        header.flags = static_cast<std::uint8_t>(once_in(5));
        header.segment_count = below(9);
        std::memcpy(out, &header, sizeof header);
        out += sizeof header;
        // Writes all eight segments whatever the count says, so no old ones remain behind.
        for (int i = 0; i < 8; ++i, out += sizeof(dma_segment)) {
            // The furthest end is 0x1ffff + 19999 = 151070, well within the 0x40000 bytes of data.
            const std::uint32_t start = below(0x20000),
                                length = once_in(4) ? below(20000) : below(100);
            const dma_segment segment{data.address + start, length};
            std::memcpy(out, &segment, sizeof segment);
        }
    }
    static std::uint32_t unit_of(std::uint32_t buffer) {
        // Buffers follow the configurations, two units each: buffer 0 is at 32, and buffer 99 at
        // 32 + 99 * 14 = 1418, far from the list's end.
        return configurations * 2 + buffer * units_per_buffer;
    }

    Message next_message() {
        // Mostly real channels and low opcodes, so that many requests get past the first checks.
        // Tags include 0, which is refused, but none without a response slot, as that would stop
        // the firmware.
        Message message{once_in(20) ? static_cast<std::uint8_t>(random())
                                    : channels[below(std::size(channels))],
                        static_cast<std::uint8_t>(below(buffers_per_endpoint + 1)),
                        static_cast<std::uint8_t>(once_in(20) ? random() : below(18)),
                        static_cast<std::uint8_t>(random()), static_cast<std::uint32_t>(random())};
        // Records outside of the list stop the firmware, so these two requests always name a unit
        // where one was written. Data for other opcodes stays random.
        if (message.opcode == dma_request::configure) message.data = 2 * below(configurations);
        if (message.opcode == dma_request::queue_buffer) message.data = unit_of(below(buffers));
        return message;
    }

    /// For the kernel's endpoints, and nothing that it stops for.
    chip::Message next_kernel_message() {
        // The type goes to the given bit, above 32 random bits of content.
        const auto make = [&](std::uint32_t endpoint, std::uint64_t type, unsigned type_shift) {
            return chip::Message{type << type_shift | (random() & 0xffffffff), endpoint};
        };
        constexpr std::uint8_t management[] = {0, 3, 7, 15}; // a ping, and what means nothing
        switch (below(5)) {
        case 0:
            return make(0, management[below(std::size(management))], 52);
        case 1:
            // Types from 1 to 255, never 0.
            return once_in(20) ? chip::Message{0x40, 1} : make(1, 1 + below(0xff), 48);
        case 2:
            return make(2, 2 + below(2), 54);
        case 3:
            // Types 1 and 2 carry an address, which has to be that of lent memory; the random
            // content is left to types from 3 up.
            return once_in(4) ? chip::Message{(1 + random() % 2) << 48 | spare.address, 3}
                              : make(3, 3 + below(0xfd), 48);
        default:
            return make(4, below(12), 52);
        }
    }

    /// The devices take and send, and the host goes on writing to its list.
    void let_the_world_turn() {
        for (const std::uint32_t shim : {0, 5, 14, 26, 28}) {
            // Up to 127 bytes each way, nearly twice the FIFO, so FIFOs run empty, fill up and
            // overflow their thresholds at random.
            take(shim, below(2 * fifo));
            give(shim, std::string(below(2 * fifo), 'x'));
        }
        // The firmware may be working on this very record. Its place and its bounds stay valid,
        // only the content changes.
        write_buffer(below(buffers));
        write_configuration(below(configurations));
    }

    // The bases are complete before these members, so the parameter and the machine can be used
    // here.
    std::mt19937_64 random{GetParam()};
    chip::SharedMemory spare = machine.lend(0x100000);
};

constexpr unsigned messages = 100'000;

TEST_P(Random, RequestsAreAnswered) {
    constexpr unsigned batch = 30; // as many as the endpoint has room for, and less
    for (unsigned sent = 0; sent < messages; sent += batch) {
        // 29 random messages, and the hello below makes 30.
        for (unsigned i = 1; i < batch; ++i)
            if (once_in(20)) {
                const chip::Message message = next_kernel_message();
                host.send(message.endpoint, message.payload);
            } else {
                send(next_message());
            }
        let_the_world_turn();
        // Random tags don't reach 99, so this acknowledgement can't belong to another request. It
        // ends the batch.
        const Message last{control_endpoint, 99, dma_request::hello, 0, 0};
        send(last);
        std::optional<Message> answer;
        // Takes all answers up to the last one, so that they don't pile up from batch to batch.
        do {
            answer = receive();
            // No answer means that the firmware has stopped, which it must not do here; its reason
            // goes into the failure.
            ASSERT_TRUE(answer) << machine.stop_text();
            ASSERT_GE(answer->opcode, dma_reply::ack);
            ASSERT_LE(answer->opcode, dma_reply::query_answer);
        } while (answer != ack(last));
    }
}
// Ten runs, with seeds 0 to 9.
INSTANTIATE_TEST_SUITE_P(, Random, testing::Range(0u, 10u));

// Keeps the setup and the generators of Random, but its test lifts the limits that keep the
// firmware running.
struct Wild : Random {};
TEST_P(Wild, AnythingIsAnsweredOrStopsTheFirmwareWithAReason) {
    // Repetition sets the odds: 6 is drawn three times in eight. Endpoint 0 comes only once in 200
    // messages.
    constexpr std::uint32_t own_endpoints[] = {1, 2, 3, 4, 6, 6, 6, 50};
    for (int i = 0; i < 5000 && !machine.stopped(); ++i) {
        const std::uint32_t endpoint =
            once_in(200) ? 0 : own_endpoints[below(std::size(own_endpoints))];
        // Only the lowest 16 random bits survive the shift, so the type can be anything and the
        // content below stays as chosen.
        const std::uint64_t type = random() << 48;
        // Half of the messages point into lent memory, the others near 0. At least half get no
        // further offset, the rest up to 63, so addresses may be misaligned.
        const std::uint64_t content = (once_in(2) ? spare.address : 0) + below(2) * below(64);
        Message request = next_message();
        // Now units may lie outside of the list and tags may have no slot.
        if (once_in(10)) request.data = static_cast<std::uint32_t>(random());
        if (once_in(10)) request.tag = static_cast<std::uint8_t>(random());
        host.send(endpoint, endpoint == mailbox_endpoint ? to_word(request) : type | content);
        if (once_in(10)) let_the_world_turn();
    }
    // Empty while the firmware still runs. A stop is fine only with one of these beginnings, so a
    // memory fault that the machine reports in other words fails the test.
    EXPECT_THAT(machine.stop_text(),
                AnyOf("", StartsWith("ASSERTION FAILED: "), StartsWith("MGMT msg="),
                      StartsWith("Attempt to retrieve DMA"), StartsWith("Endpoint Tag ")));
}
INSTANTIATE_TEST_SUITE_P(, Wild, testing::Range(0u, 10u));

} // namespace
} // namespace dmaio_test
