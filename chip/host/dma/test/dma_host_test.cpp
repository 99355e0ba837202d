#include "chip/host/dma/dma_stream.h"

#include "chip/devices/core/wrapper.h"
#include "chip/host/korvo/test/firmware_side.h"
#include "chip/native/machine.h"

#include <cstring>
#include <gmock/gmock.h>

namespace {

using dmaio::dma_ep_msg;
using dmaio::dma_error;
using testing::HasSubstr;
namespace dma_item = dmaio::dma_item;
namespace dma_reply = dmaio::dma_reply;
namespace dma_request = dmaio::dma_request;

constexpr std::uint8_t uart = 60;

// --- the firmware's side: a list of what it hears and says ---

dma_ep_msg hear() {
    const auto message = firmware_side::hear();
    EXPECT_EQ(message.high, dmaio::mailbox_endpoint);
    return dmaio::from_word(message.low);
}
void say(const dma_ep_msg& message) { firmware_side::say(dmaio::to_word(message), 6); }
void answer(const dma_ep_msg& request, std::uint8_t code, std::uint8_t parameter = 0,
            std::uint32_t data = 0) {
    say({request.endpoint, request.tag, code, parameter, data});
}
/// Agrees to a request of this kind.
dma_ep_msg accept(std::uint8_t opcode) {
    const auto request = hear();
    EXPECT_EQ(request.opcode, opcode);
    answer(request, dma_reply::ack, 0, opcode);
    return request;
}
std::byte *segment_list, *responses;
void open() {
    EXPECT_EQ(dmaio::to_word(hear()), 0x0000000000010100u);
    firmware_side::say(0x0000000100650100, 6);
    EXPECT_EQ(dmaio::to_word(hear()), 0x0000000000020200u);
    firmware_side::say(0x0000000800670200, 6);
    const auto page = [] {
        return reinterpret_cast<std::byte*>(std::uintptr_t{accept(dma_request::set_item).data}
                                            << 12);
    };
    segment_list = page();
    EXPECT_EQ(accept(dma_request::set_item).data, dmaio::most_segment_units);
    responses = page();
    EXPECT_EQ(accept(dma_request::set_item).data, 220u * 32);
}
template <typename T>
T load(const std::byte* from, std::size_t index = 0) {
    T value;
    std::memcpy(&value, from + index * sizeof value, sizeof value);
    return value;
}

// --- the host's side ---

struct DmaHost : testing::Test {
    void start(chip::Machine::Firmware firmware) {
        machine.emplace(std::move(firmware));
        wrapper.emplace(*machine);
        host.emplace(*machine, wrapper->mailbox());
        dma.emplace(*machine, *host);
        machine->start();
        ASSERT_TRUE(dma->open());
    }
    void TearDown() override {
        while (!machine->stopped())
            machine->pause();
    }
    std::optional<chip::Machine> machine;
    std::optional<chip::Wrapper> wrapper;
    std::optional<chip::KorvoHost> host;
    std::optional<chip::DmaHost> dma;
};

TEST_F(DmaHost, DescribesABufferAndTellsItsFate) {
    static constexpr std::array segments{dmaio::dma_segment{0x80001234, 100},
                                         dmaio::dma_segment{0x80005678, 200}};
    start([](std::uint64_t) {
        open();
        const auto configure = accept(dma_request::configure);
        EXPECT_EQ(load<dmaio::dma_configuration>(segment_list + configure.data * 12).trigger, 16u);

        const auto buffer = accept(dma_request::queue_buffer);
        EXPECT_EQ(buffer.tag, 1);
        const auto* const record = segment_list + buffer.data * 12;
        EXPECT_EQ(load<dmaio::dma_buffer_header>(record).segment_count, 2u);
        EXPECT_EQ(load<dmaio::dma_segment>(record + 72, 1).address, segments[1].address);
        EXPECT_EQ(load<dmaio::dma_segment>(record + 72, 1).length, 200u);

        const dmaio::dma_response times{1234, 5678};
        std::memcpy(responses + uart * 32 * sizeof times, &times, sizeof times);
        say({uart, 1, dma_reply::done, dmaio::buffer_done, 300});
    });
    chip::DmaStream stream(*dma, uart);
    EXPECT_TRUE(stream.configure({0, 64, 16, 8, 0}));
    EXPECT_TRUE(stream.queue(segments));
    const auto done = stream.wait();
    ASSERT_TRUE(done);
    EXPECT_EQ(done->tag, 1u);
    EXPECT_EQ(done->bytes, 300u);
    EXPECT_EQ(done->queue_time, 1234u);
    EXPECT_EQ(done->completion_time, 5678u);
    EXPECT_EQ(stream.outstanding(), 0u);
}

TEST_F(DmaHost, OffersBuffersAgainAfterARefusal) {
    start([](std::uint64_t) {
        open();
        accept(dma_request::queue_buffer);
        const auto second = hear();
        EXPECT_EQ(second.tag, 2);
        answer(second, dma_reply::error, static_cast<std::uint8_t>(dma_error::no_buffer_slot));
        const auto again = accept(dma_request::queue_buffer);
        EXPECT_EQ(again.tag, 2);
        EXPECT_EQ(again.parameter, dmaio::accept_again);
        EXPECT_EQ(accept(dma_request::queue_buffer).parameter, dmaio::loop);
    });
    chip::DmaStream stream(*dma, uart);
    const auto memory = machine->lend(100);
    EXPECT_TRUE(stream.queue(memory));
    EXPECT_TRUE(stream.queue(memory).is(dma_error::no_buffer_slot));
    EXPECT_TRUE(stream.queue(memory));
    EXPECT_TRUE(stream.queue(std::span<const dmaio::dma_segment>{}, dmaio::loop));
    EXPECT_EQ(stream.outstanding(), 3u);
}

TEST_F(DmaHost, WaitsForWhatAStopGivesBack) {
    start([](std::uint64_t) {
        open();
        // Nothing is outstanding: the firmware says when it has stopped.
        accept(dma_request::stop);
        arch::relax();
        say({uart, 0, dma_reply::done, 0, 0});

        // Otherwise it gives the buffers back, the first of them before it hears of the stop.
        accept(dma_request::queue_buffer);
        accept(dma_request::queue_buffer);
        const auto stop = hear();
        say({uart, 1, dma_reply::done, dmaio::buffer_done, 10});
        answer(stop, dma_reply::ack, 0, dma_request::stop);
        arch::relax();
        say({uart, 2, dma_reply::done, dmaio::buffer_done, 5});

        // The last one may cross the request: again the firmware says it by itself.
        accept(dma_request::queue_buffer);
        const auto late = hear();
        say({uart, 1, dma_reply::done, dmaio::buffer_done, 10});
        answer(late, dma_reply::ack, 0, dma_request::stop);
        arch::relax();
        say({uart, 0, dma_reply::done, 0, 0});
        EXPECT_EQ(hear().opcode, dma_request::query) << "the host hasn't waited";
    });
    chip::DmaStream stream(*dma, uart);
    EXPECT_TRUE(stream.stop());
    const auto memory = machine->lend(10);
    EXPECT_TRUE(stream.queue(memory) && stream.queue(memory));
    EXPECT_TRUE(stream.stop());
    EXPECT_EQ(stream.wait()->bytes, 10u);
    EXPECT_EQ(stream.wait()->bytes, 5u);
    EXPECT_TRUE(stream.queue(memory));
    EXPECT_TRUE(stream.stop());
    EXPECT_FALSE(stream.query()) << "the firmware is silent";
}

TEST(DmaNames, FollowTheEndpoints) {
    for (const auto& [endpoint, name] :
         std::initializer_list<std::pair<std::uint32_t, const char*>>{{0, "Control"},
                                                                      {3, "Perf"},
                                                                      {60, "UART0_TX"},
                                                                      {59, "MCA9_RX"},
                                                                      {120, "MCA10_TX"},
                                                                      {102, "DPA1_TX"},
                                                                      {211, "ZEPH_PDM0_RX"},
                                                                      {219, "endpoint 219"}})
        EXPECT_EQ(chip::dma_endpoint_name(endpoint), name);
}

} // namespace
