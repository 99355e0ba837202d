// dmaio-bench-host IMAGE: counts the firmware's instructions for a buffer of 4 KB on its way to a
// device, with few and many buffers outstanding, in one piece and in many.

#include "chip/devices/dma/dma_io.h"
#include "chip/host/dma/dma_stream.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/monitor/counted_core.h"

#include <algorithm>
#include <cstdio>

namespace {

using chip::monitor::CountedCore;

constexpr std::uint32_t spi_shim = 0;
constexpr std::uint8_t spi_tx = 20, spi_rx = 21;
constexpr std::uint32_t buffer_size = 4096;
constexpr std::uint32_t microsecond = 24; // ticks

/// One direction of a channel.
class Bench {
  public:
    // The memory is borrowed once and serves every measurement, so all outstanding buffers name
    // the same 4 KB. The endpoint's number alone decides whether the bench receives.
    Bench(CountedCore& core, chip::DmaHost& dma, std::uint8_t endpoint, chip::DmaChannel& device)
        : core_(core), stream_(dma, endpoint), receives_(endpoint == spi_rx), device_(device),
          memory_(core.lend(buffer_size)) {
        device.set_pace(microsecond);
    }

    bool prepare() {
        constexpr std::uint32_t fifo = 2048;
        return static_cast<bool>(stream_.configure({0, fifo, fifo / 2, fifo, 0}));
    }

    /// Instructions for each buffer, queueing and reporting included; 0 when something goes wrong.
    unsigned measure(unsigned outstanding, unsigned segments) {
        // The host's processor may get a turn in between, which counts as well.
        constexpr int tries = 5;
        // Whatever else runs can only add instructions, so the least of the tries comes closest. A
        // failed try gives 0, which is the least of all, so one failure makes the whole result 0.
        unsigned least = ~0u;
        for (int i = 0; i < tries; ++i)
            least = std::min(least, measure_once(outstanding, segments));
        return least;
    }

  private:
    // Queues all the buffers before it waits for the first, so that they really are outstanding
    // together, and shares the instructions out evenly among them.
    unsigned measure_once(unsigned outstanding, unsigned segments) {
        std::vector<dmaio::dma_segment> pieces;
        for (std::uint32_t i = 0; i < segments; ++i) {
            // The number of segments has to divide 4096. Three would make pieces of 1365 bytes,
            // 4095 in all, and the check of the size below would fail.
            const std::uint32_t size = buffer_size / segments;
            pieces.push_back({memory_.address + i * size, size});
        }
        // Counting from rest keeps leftovers of the run before out of this one.
        const auto before = count();
        for (unsigned i = 0; i < outstanding; ++i) {
            if (!stream_.queue(pieces)) return 0;
            // The device has to supply something to receive: 4 KB of zeros for each buffer.
            if (receives_) device_.give(std::vector<std::byte>(buffer_size));
        }
        for (unsigned i = 0; i < outstanding; ++i) {
            const auto done = stream_.wait();
            if (!done || done->bytes != buffer_size) return 0;
        }
        // The second count also waits for rest, so what the firmware still does after the last
        // completion is included.
        return static_cast<unsigned>((count() - before) / outstanding);
    }

    /// When the firmware has come to rest.
    std::uint64_t count() {
        // Rest isn't tested for but given time: 4800 ticks pass before the running total is read.
        constexpr std::uint64_t moment = 200 * microsecond;
        for (const auto end = core_.now() + moment; core_.now() < end;)
            core_.pause();
        return core_.instructions();
    }

    CountedCore& core_;
    chip::DmaStream stream_;
    const bool receives_;
    chip::DmaChannel& device_;
    chip::SharedMemory memory_;
};

struct Row {
    unsigned outstanding, segments;
};
// The first four vary the number of buffers in one piece each, the last three the pieces of a
// single buffer.
constexpr Row rows[] = {{1, 1}, {2, 1}, {8, 1}, {31, 1}, {1, 4}, {1, 16}, {1, 64}};

} // namespace

// Returns 2 for a wrong call or an image that doesn't load, and 1 when the setup or a measurement
// fails.
int main(int argc, char** argv) {
    chip::monitor::Core bare({.name = "dmaio-bench"});
    CountedCore core(bare);
    chip::Wrapper wrapper(core);
    chip::DmaIo hardware(core, wrapper);
    if (argc != 2 || !bare.load(argv[1])) return 2;
    chip::KorvoHost host(core, wrapper.mailbox());
    chip::KorvoServices services(core, host);
    chip::DmaHost dma(core, host);
    // The firmware has to be running before the host greets it, and the board is described before
    // the streams are configured.
    core.start(0);
    if (!host.greet() || !dma.open() || !dma.describe_board({.counts = {1}}, {})) return 1;

    using Direction = chip::DmaDirection;
    Bench send(core, dma, spi_tx, hardware.channel(spi_shim, Direction::to_device));
    Bench receive(core, dma, spi_rx, hardware.channel(spi_shim, Direction::from_device));
    if (!send.prepare() || !receive.prepare()) return 1;
    std::printf("instructions for a buffer of 4 KB            send  receive\n");
    for (const Row& row : rows) {
        const unsigned sent = send.measure(row.outstanding, row.segments),
                       received = receive.measure(row.outstanding, row.segments);
        std::printf("  %2u outstanding, in %2u segments            %6u %8u\n", row.outstanding,
                    row.segments, sent, received);
        // Tested after printing, so that the row that failed still shows which direction gave 0.
        if (sent == 0 || received == 0) return 1;
    }
    return 0;
}
