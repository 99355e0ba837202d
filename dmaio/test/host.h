#pragma once
// The firmware with a host that has set it up: a test talks to it as drivers do.

#include "chip/devices/dma/dma_io.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/native/machine.h"
#include "dmaio/protocol.h"

#include <cstring>
#include <gmock/gmock.h>
#include <optional>

namespace dmaio {

inline void PrintTo(const dma_ep_msg& message, std::ostream* out) {
    *out << "{endpoint " << int{message.endpoint} << ", tag " << int{message.tag} << ", opcode "
         << int{message.opcode} << ", parameter " << int{message.parameter} << ", data " << std::hex
         << message.data << std::dec << '}';
}

} // namespace dmaio

namespace dmaio_test {

using Message = dmaio::dma_ep_msg;

inline constexpr std::uint8_t uart_tx = 60, uart_rx = 61, spi_tx = 20;
inline constexpr std::uint32_t uart_shim = 5, spi_shim = 0;

/// A part of a buffer.
struct Segment {
    std::uint64_t address;
    std::uint32_t length;
};

struct Dmaio : testing::Test {
    Dmaio();

    // --- messages ---
    void send(const Message& message) { host.send(dmaio::mailbox_endpoint, to_word(message)); }
    /// The firmware's next message; nothing when it has stopped.
    std::optional<Message> receive();
    std::optional<Message> ask(const Message& message) {
        send(message);
        return receive();
    }
    /// Lets the firmware do all it has to do. Answers whether there is nothing to receive then.
    bool is_quiet();
    /// Waits until the firmware has stopped, and answers with its last words.
    std::string last_words();

    // --- what the host sets up ---
    std::optional<Message> set(std::uint8_t item, std::uint32_t value,
                               std::uint8_t endpoint = dmaio::control_endpoint);
    void set_region(std::uint8_t item, const chip::SharedMemory& memory, std::uint32_t size,
                    std::uint8_t endpoint = dmaio::control_endpoint);
    /// Lends memory that holds the record, and tells the firmware.
    template <typename Record>
    void hand_over(std::uint8_t item, const Record& record) {
        const chip::SharedMemory memory = machine.lend(sizeof record);
        std::memcpy(memory.data, &record, sizeof record);
        set_region(item, memory, sizeof record);
    }
    /// Segment list, responses, log, one device of each kind.
    void set_up();
    /// The power manager and the blocks that only the host knows.
    void give_windows();
    /// Has the firmware sleep until all registers have lost their values, and starts it again.
    void sleep_and_wake();
    void configure(std::uint8_t endpoint, std::uint32_t fifo, std::uint32_t trigger,
                   std::uint32_t limit);

    /// Describes a buffer in the segment list. Answers with its unit.
    std::uint32_t describe(const std::vector<Segment>& segments, std::uint8_t flags = 0);
    std::optional<Message> queue(std::uint8_t endpoint, std::uint8_t tag,
                                 const std::vector<Segment>& segments, std::uint8_t flags = 0);

    // --- the devices: nothing leaves a FIFO until the test takes it, and what is given is there
    std::string take(std::uint32_t shim, std::size_t size = ~std::size_t{0});
    void give(std::uint32_t shim, std::string_view text);

    std::string text_at(std::uint64_t address, std::size_t size);
    void write_at(std::uint64_t address, const std::string& text);

    chip::Machine machine;
    chip::Wrapper wrapper;
    chip::DmaIo hardware;
    chip::KorvoHost host;
    chip::KorvoServices services;
    std::deque<Message> received;
    chip::SharedMemory list, responses, log, data;
    std::uint32_t next_unit = 2; ///< the first ones are the configuration's
};

// What the firmware answers.
constexpr Message ack(const Message& request) {
    return {request.endpoint, request.tag, dmaio::dma_reply::ack, 0, request.opcode};
}
constexpr Message error(const Message& request, dmaio::dma_error type, std::uint32_t value = 0) {
    return {request.endpoint, request.tag, dmaio::dma_reply::error, static_cast<std::uint8_t>(type),
            value};
}
constexpr Message done(std::uint8_t endpoint, std::uint8_t tag, std::uint32_t bytes) {
    return {endpoint, tag, dmaio::dma_reply::done, dmaio::buffer_done, bytes};
}

} // namespace dmaio_test
