/*
 * Boots the firmware on a simulated machine and plays the host and the devices around it. Requests
 * leave through send(), and the mailbox handler puts each answer into a queue from which receive()
 * takes the oldest. Memory lent by the machine carries the rest: describe() writes buffer records
 * into the segment list, and messages name them by unit. A test that moves data calls set_up()
 * first, then configure() for the endpoint, then queue().
 */
#include "dmaio/test/host.h"

#include "dmaio/main.h"
#include "kernel/native/start.h"

namespace dmaio_test {

using namespace dmaio;
using chip::DmaDirection;

Dmaio::Dmaio()
    : machine(
          [](std::uint64_t) {
              _kor_native_start(); // after a sleep it doesn't return
              dma_app_main();
          },
          chip::Starts::again),
      wrapper(machine), hardware(machine, wrapper), host(machine, wrapper.mailbox()),
      services(machine, host) {
    // Halted senders keep their bytes until take() asks for them, so a test decides when a FIFO
    // drains.
    for (std::uint32_t shim = 0; shim < shim_count; ++shim)
        hardware.channel(shim, DmaDirection::to_device).set_pace(chip::DmaChannel::halted);
    // Registered before the start, so that no early message is missed.
    host.handle(mailbox_endpoint, [this](auto word) { received.push_back(from_word(word)); });
    machine.start();
    if (!host.greet()) throw std::runtime_error("the firmware doesn't start");
}

std::optional<Message> Dmaio::receive() {
    // The wait runs the handler that fills the queue; it fails when no message can come any more.
    if (!host.wait([this] { return !received.empty(); })) return std::nullopt;
    const Message message = received.front();
    received.pop_front();
    return message;
}

bool Dmaio::is_quiet() {
    constexpr std::uint64_t millisecond = 24'000;
    const auto end = machine.now() + millisecond;
    // Waits on the clock, not for a message, so that late answers count too. The result doesn't
    // matter, as the queue decides.
    host.wait([&] { return machine.now() > end; });
    return received.empty();
}

std::string Dmaio::last_words() {
    // Returns only once the firmware has stopped, so use it where a stop is certain.
    while (!machine.stopped()) {
        host.poll();
        machine.pause();
    }
    // Fetches what was sent between the last poll and the stop.
    host.poll();
    return machine.stop_text();
}

std::optional<Message> Dmaio::set(std::uint8_t item, std::uint32_t value, std::uint8_t endpoint) {
    return ask({endpoint, 1, dma_request::set_item, item, value});
}

void Dmaio::set_region(std::uint8_t item, const chip::SharedMemory& memory, std::uint32_t size,
                       std::uint8_t endpoint) {
    // Regions are announced by page, so the memory has to start on a page boundary; a remainder
    // would be lost.
    const auto page = static_cast<std::uint32_t>(memory.address / item_page_size);
    // Item numbers come in pairs, the page and right after it the size, whose unit depends on the
    // item: units, slots or bytes. Braces evaluate left to right, so the page goes first.
    for (const auto& answer :
         {set(item, page, endpoint), set(static_cast<std::uint8_t>(item + 1), size, endpoint)})
        EXPECT_EQ(answer, (Message{endpoint, 1, dma_reply::ack, 0, dma_request::set_item}));
}

void Dmaio::set_up() {
    constexpr std::uint32_t units = 4096;
    list = machine.lend(units * segment_unit);
    set_region(dma_item::segment_list, list, units);
    responses = machine.lend(endpoint_count * buffers_per_endpoint * sizeof(dma_response));
    set_region(dma_item::responses, responses, endpoint_count * buffers_per_endpoint);
    log = machine.lend(0x20000);
    set_region(dma_item::log, log, 0x20000);
    hand_over(dma_item::device_table, dma_device_table{1, 1, 1, 1, 0, 1, 0, 1});
    // The firmware isn't told about this memory; it learns addresses in it from segments.
    data = machine.lend(0x40000);
}

void Dmaio::give_windows() {
    const auto window = [](const RegisterWindow& place) {
        return dma_register_window{place.address, place.size};
    };
    hand_over(dma_item::register_windows,
              dma_register_windows{window(power_manager), window(shim_blocks[3].window),
                                   window(shim_blocks[4].window)});
}

void Dmaio::sleep_and_wake() {
    ASSERT_TRUE(host.set_firmware_power(chip::KorvoHost::Power::sleep_7));
    // The registers may be reset only after the firmware has stopped, as it still uses them on its
    // way to sleep. set_up() isn't repeated afterwards.
    last_words();
    wrapper.reset();
    hardware.reset();
    machine.start();
    ASSERT_TRUE(host.greet());
}

void Dmaio::configure(std::uint8_t endpoint, std::uint32_t fifo, std::uint32_t trigger,
                      std::uint32_t limit) {
    const dma_configuration settings{0x1234567890, fifo, trigger, limit, 0};
    // Always written to unit 0, which is the 0 in the request's data. Buffers start at unit 2, so
    // a new configuration overwrites the previous one but no buffer.
    std::memcpy(list.data, &settings, sizeof settings);
    const Message request{endpoint, 1, dma_request::configure, 0, 0};
    EXPECT_EQ(ask(request), ack(request));
}

std::uint32_t Dmaio::describe(const std::vector<Segment>& segments, std::uint8_t flags) {
    const std::uint32_t unit = next_unit;
    dma_buffer_header header{};
    header.flags = flags;
    header.segment_count = static_cast<std::uint32_t>(segments.size());
    std::byte* out = list.data + std::size_t{unit} * segment_unit;
    std::memcpy(out, &header, sizeof header);
    out += sizeof header;
    for (const Segment& segment : segments) {
        const dma_segment record{segment.address, segment.length};
        std::memcpy(out, &record, sizeof record);
        out += sizeof record;
    }
    // Six units for the header and one for each segment: a first buffer of three segments gets
    // unit 2, and the next one 2 + 6 + 3 = 11. Units aren't reused, so earlier descriptions stay
    // intact.
    next_unit = unit + 6 + header.segment_count;
    return unit;
}

std::optional<Message> Dmaio::queue(std::uint8_t endpoint, std::uint8_t tag,
                                    const std::vector<Segment>& segments, std::uint8_t flags) {
    // Answers with the next message, whatever it is. An earlier buffer that finishes meanwhile may
    // come first.
    return ask({endpoint, tag, dma_request::queue_buffer, flags, describe(segments)});
}

std::string Dmaio::take(std::uint32_t shim, std::size_t size) {
    chip::DmaChannel& channel = hardware.channel(shim, DmaDirection::to_device);
    // The constructor halted this channel, so it has to be hurried before there is anything to
    // take.
    channel.hurry(size);
    const auto bytes = channel.take();
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

void Dmaio::give(std::uint32_t shim, std::string_view text) {
    chip::DmaChannel& channel = hardware.channel(shim, DmaDirection::from_device);
    channel.give(std::as_bytes(std::span(text)));
    channel.hurry(text.size());
}

std::string Dmaio::text_at(std::uint64_t address, std::size_t size) {
    // Copies, so the text doesn't change when the machine's memory does.
    const auto bytes = machine.memory(address, size);
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
void Dmaio::write_at(std::uint64_t address, const std::string& text) {
    std::memcpy(machine.memory(address, text.size()).data(), text.data(), text.size());
}

} // namespace dmaio_test
