// dmaio-demo-host IMAGE [log]: boots the DMA-I/O firmware and shows what it does for its host. With
// `log` it ends with the whole crash log.

#include "chip/devices/dma/dma_io.h"
#include "chip/host/dma/dma_stream.h"
#include "chip/host/korvo/korvo_image.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/monitor/core.h"

#include <algorithm>
#include <cstdio>

namespace {

using Direction = chip::DmaDirection;
using Segments = std::vector<dmaio::dma_segment>;

// These follow the channel table: a group's first_endpoint leads to its first device and the next
// number leads back, so UART 0 has 60 and 61. The shims below are the first_shim values of the
// same groups.
constexpr std::uint8_t spi_tx = 20, spi_rx = 21, audio_tx = 40, uart_tx = 60, uart_rx = 61;
constexpr std::uint32_t spi = 0, uart = 5, audio = 14; // shims
constexpr std::uint32_t microsecond = 24;              // ticks

constexpr dmaio::dma_configuration fifo(std::uint32_t size, std::uint32_t trigger,
                                        std::uint32_t limit) {
    return {.target = 0, .fifo_size = size, .trigger = trigger, .limit = limit, .reserved = 0};
}

// Only payloads of the mailbox endpoint have the layout that from_word unpacks. Those of other
// endpoints go to the general printer.
void print(chip::Sender sender, const chip::Message& message) {
    if (message.endpoint == dmaio::mailbox_endpoint)
        chip::print_dma_message(sender, dmaio::from_word(message.payload));
    else
        chip::print_message(sender, message);
}
void print_nothing(chip::Sender, const chip::Message&) {}

// The bytes needn't end with a zero, so the precision in the format tells printf where to stop.
void print_text(const char* what, std::span<const std::byte> text) {
    std::printf("%s: %.*s\n", what, static_cast<int>(text.size()),
                reinterpret_cast<const char*>(text.data()));
}
// Rounds down to whole microseconds: 100 ticks print as 4.
void print_time(const char* what, std::uint64_t ticks) {
    std::printf("%-24s%7llu us\n", what, static_cast<unsigned long long>(ticks / microsecond));
}
void print_summary(const chip::CrashLog& log) {
    std::printf("%s; sections", chip::crash_type_name(log.type()));
    // A tag holds four characters, the first in the highest byte: 0x41424344 prints as ABCD. Only
    // the first of them gets a space before it.
    for (const auto& section : log.sections())
        for (int shift = 24; shift >= 0; shift -= 8)
            std::printf(shift == 24 ? " %c" : "%c", static_cast<char>(section.tag >> shift));
    std::printf("\n%.*s\n", static_cast<int>(log.message().size()), log.message().data());
}

// The result points into the text without copying it, so the text must outlive it. The string
// literals passed here do.
std::span<const std::byte> bytes_of(std::string_view text) {
    return std::as_bytes(std::span(text));
}

std::vector<std::byte> random_bytes(std::size_t size) {
    std::vector<std::byte> bytes(size);
    // The fixed start makes every run move the same bytes. The top eight bits of the state are
    // used because the low bits of such a generator repeat after short periods.
    std::uint32_t random = 1;
    for (std::byte& byte : bytes)
        byte = static_cast<std::byte>((random = random * 1664525 + 1013904223) >> 24);
    return bytes;
}

/// Pieces of all sizes with gaps between them, up to the end of the memory.
Segments scatter(const chip::SharedMemory& memory) {
    Segments pieces;
    std::uint32_t size = 1;
    // The position advances by the old size before the new size is worked out, so the order of the
    // two updates matters. Pieces start at 3, 9, 21 and 75 with lengths 1, 7, 49 and 343, five
    // bytes apart. As 8191 is prime, the remainder never becomes 0, and no piece is empty or
    // longer than 8190 bytes. The first piece that doesn't fit ends the loop.
    for (std::uint64_t at = 3; at + size <= memory.size; at += size + 5, size = size * 7 % 8191)
        pieces.push_back({memory.address + at, size});
    return pieces;
}

/// A board with the firmware, and the host's drivers. Each part of the show is a function that
/// answers whether all went well.
struct Show {
    // Members are constructed in this order and destroyed in reverse. Each takes references to
    // earlier ones, so they can't be reordered freely.
    chip::monitor::Core core{{.name = "dmaio-fw"}};
    chip::Wrapper wrapper{core};
    chip::DmaIo hardware{core, wrapper};
    chip::KorvoHost host{core, wrapper.mailbox()};
    chip::KorvoServices services{core, host};
    chip::DmaHost dma{core, host};

    // Replaces the listener for every part, so the silence that one part asks for doesn't last
    // into the next.
    void begin(const char* title, chip::KorvoHost::Listener listener = print) {
        std::printf("\n%s\n", title);
        host.listen(std::move(listener));
    }

    bool meet() {
        // The listener has to be in place before the core starts, or the first messages would go
        // unprinted.
        begin("The firmware starts, and its host opens all endpoints.");
        core.start();
        return host.greet();
    }

    bool log_line() {
        begin("The firmware logs a line about a command that it doesn't know.");
        services.syslog.listen(chip::print_line);
        constexpr std::uint32_t syslog = 2;
        constexpr std::uint64_t unknown = 0x00c0000000000000;
        return host.send(syslog, unknown) && host.ping(1);
    }

    bool describe_board() {
        begin("The host lends memory and tells which devices the board has.", print_nothing);
        constexpr std::size_t log_size = 0x8000;
        // The calls depend on their order: the connection is opened first, then the log gets its
        // memory, then the board is described. The first failure skips the rest.
        if (!dma.open() || !dma.open_log(log_size) || !dma.describe_board({{1, 1, 1}}, {}))
            return false;
        for (const std::uint8_t endpoint : {spi_tx, spi_rx, audio_tx, uart_tx, uart_rx})
            std::printf("%s ", chip::dma_endpoint_name(endpoint).c_str());
        std::printf("\n");
        return true;
    }

    bool talk() {
        begin("A few words to a serial port, and back.");
        const auto question = bytes_of("How do you do?"), answer = bytes_of("Fine, thanks.");
        // Each buffer is exactly as long as its text, so the stream is complete when the last
        // letter has gone through.
        const chip::SharedMemory out = core.lend(question.size()), in = core.lend(answer.size());
        std::ranges::copy(question, out.data);
        chip::DmaStream to(dma, uart_tx), from(dma, uart_rx);
        if (!to.configure(fifo(64, 16, 64)) || !from.configure(fifo(64, 16, 64))) return false;
        if (!to.queue(out) || !to.wait()) return false;
        // Only after the wait has succeeded is the whole text sure to have reached the device, so
        // take() comes after it.
        print_text("the device has heard", hardware.channel(uart, Direction::to_device).take());

        // The answer is with the device before the receiving buffer is queued; the wait below then
        // covers its way into memory.
        hardware.channel(uart, Direction::from_device).give(answer);
        if (!from.queue(in) || !from.wait()) return false;
        print_text("it answers", {in.data, in.size});
        return true;
    }

    bool hurry() {
        begin("Both ways at once through SPI, in scattered pieces.", print_nothing);
        constexpr std::size_t size = 1 << 20;
        const chip::SharedMemory out = core.lend(size), in = core.lend(size);
        // Fills the gaps between the pieces as well. A transfer that strays outside its segments
        // then picks up bytes that spoil the comparison.
        std::ranges::copy(random_bytes(size), out.data);
        // The expected stream is the pieces strung together without their gaps. It serves both as
        // what the device should receive and as what it sends back.
        const std::vector<std::byte> sent = gather(scatter(out));

        // A quarter of a microsecond is 6 ticks. Both directions get the same pace.
        for (const Direction way : {Direction::to_device, Direction::from_device})
            hardware.channel(spi, way).set_pace(microsecond / 4);
        hardware.channel(spi, Direction::from_device).give(sent);
        chip::DmaStream to(dma, spi_tx), from(dma, spi_rx);
        if (!to.configure(fifo(2048, 1024, 2048)) || !from.configure(fifo(2048, 1024, 2048)))
            return false;
        // Taken after the setup, so the time printed below covers queueing and both transfers but
        // no configuration.
        const auto start = core.now();
        // The receiving side is queued first, so its buffers are waiting before the sending side
        // begins. Both are queued before either wait, which lets them overlap.
        if (!from.queue(scatter(in)) || !to.queue(scatter(out)) || !to.wait() || !from.wait())
            return false;

        // scatter depends only on the size of the memory, so calling it again for the same memory
        // gives the same pieces that were queued.
        const bool is_right = hardware.channel(spi, Direction::to_device).take() == sent &&
                              gather(scatter(in)) == sent;
        std::printf("%zu bytes each way, in %zu pieces; every byte right: %s\n", sent.size(),
                    scatter(in).size(), is_right ? "yes" : "no");
        print_time("that took", core.now() - start);
        return is_right;
    }
    // Copies the pieces one after another in list order, which is the order in which the stream
    // carries them.
    std::vector<std::byte> gather(const Segments& pieces) {
        std::vector<std::byte> bytes;
        for (const dmaio::dma_segment& piece : pieces) {
            const auto part = core.memory(piece.address, piece.length);
            bytes.insert(bytes.end(), part.begin(), part.end());
        }
        return bytes;
    }

    bool play() {
        begin("Sound in a loop: paused, resumed, stopped.");
        chip::DmaStream stream(dma, audio_tx);
        if (!stream.configure(fifo(256, 64, 128))) return false;
        const chip::SharedMemory sound = core.lend(4800);
        // A looping buffer starts again instead of being reported, so this part never waits for
        // its completion and ends it with stop().
        if (!stream.queue(Segments{{sound.address, 4800}}, dmaio::loop)) return false;
        listen_for_a_while();
        // The state is queried right after pausing and again after a while, so the printed
        // messages show whether the position stays put.
        if (!stream.pause() || !stream.query()) return false;
        listen_for_a_while();
        if (!stream.query() || !stream.resume()) return false;
        listen_for_a_while();
        return stream.stop();
    }
    void listen_for_a_while() {
        // 10,000 microseconds are 240,000 ticks, or 10 ms. Waiting through the host rather than in
        // an idle loop lets it go on handling messages, which the listener prints.
        const auto end = core.now() + 10'000 * microsecond;
        host.wait([&] { return core.now() > end; });
    }

    bool statistics() {
        begin("What all this has cost the firmware", print_nothing);
        const auto found = dma.statistics();
        if (!found) return false;
        print_time("since the start", found->since_reset);
        print_time("serving endpoints", found->working);
        print_time("serving FIFOs", found->in_service_interrupts);
        return true;
    }

    bool snapshot() {
        begin("A crash log without a crash");
        const auto log = services.crash_logs.snapshot();
        if (!log) return false;
        print_summary(*log);
        // Clears the log that was asked for, so that it isn't left behind for the later parts.
        return services.crash_logs.clear();
    }

    /// After the deepest calls that there are, those that write a crash log.
    bool stacks() {
        begin("How much of its stacks the firmware has used so far", print_nothing);
        const auto reports = services.io_reports.refresh();
        const auto used = std::ranges::find(reports, "Used stack", &chip::IoReport::name),
                   total = std::ranges::find(reports, "Total stack", &chip::IoReport::name);
        if (used == reports.end() || total == reports.end()) return false;
        bool have_room = true;
        for (std::size_t i = 0; i < used->values.size(); ++i) {
            // The two reports are matched by index, so both must list the stacks in the same
            // order. Entries without a name are skipped.
            const auto& [name, bytes, detail] = used->values[i];
            if (name.empty()) continue;
            const std::uint64_t size = total->values[i].value;
            std::printf("%-24s%7lu of %lu bytes\n", name.c_str(), bytes, size);
            // Up to three quarters of a stack may be used: 3072 of 4096 bytes still pass, 3073
            // don't. The loop goes on after a failure, so all stacks get printed.
            have_room &= bytes <= size * 3 / 4;
        }
        return have_room;
    }

    bool sleep() {
        begin("A buffer waits while the firmware sleeps without power.");
        const auto words = bytes_of("Good morning.");
        const chip::SharedMemory in = core.lend(words.size());
        chip::DmaStream from(dma, uart_rx);
        // The buffer is queued before the power goes, so it has to survive the sleep. It isn't
        // queued again afterwards.
        if (!from.queue(in) || !host.set_firmware_power(chip::KorvoHost::Power::sleep_8))
            return false;
        // The resets below must wait until the firmware has really stopped; the request alone
        // doesn't mean that it has.
        while (!core.stopped())
            core.pause();
        wrapper.reset();
        hardware.reset();
        core.start();
        // The words come only after the restart, so the old buffer can be filled only by firmware
        // that has taken it up again.
        hardware.channel(uart, Direction::from_device).give(words);
        if (!host.greet() || !from.wait()) return false;
        print_text("the device says", {in.data, in.size});
        return true;
    }

    bool time_out(bool shows_log) {
        begin("Staged fault: a device doesn't answer any more. The firmware stops and says why.");
        // Counted before the fault is staged. Counted later, a log that arrived quickly would be
        // included, and the wait would never see a change.
        const unsigned before = services.crash_logs.count();
        hardware.block(audio).time_out(audio, Direction::to_device);
        if (!host.wait([&] { return services.crash_logs.count() != before; })) return false;
        const auto log = services.crash_logs.latest();
        if (!log) return false;
        shows_log ? log->print() : print_summary(*log);
        return true;
    }
};

} // namespace

// Returns 2 when there is no usable image, 1 when a part of the show fails and 0 otherwise. The
// first part that fails skips those after it. time_out comes last because it leaves the firmware
// stopped. Any second argument, whatever its text, asks for the whole log.
int main(int argc, char** argv) {
    Show show;
    if (argc < 2 || !show.core.load(argv[1])) return 2;
    const auto image = chip::KorvoImage::find(show.core, 0);
    if (!image) return 2;
    std::printf("%s, %s\n", image->kernel_version().data(), image->client_version().data());
    if (show.meet() && show.log_line() && show.describe_board() && show.talk() && show.hurry() &&
        show.play() && show.statistics() && show.snapshot() && show.sleep() && show.stacks() &&
        show.time_out(argc > 2))
        return 0;
    std::printf("That should not have happened.\n");
    if (const auto log = show.services.crash_logs.latest()) log->print();
    return 1;
}
