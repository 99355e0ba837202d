// dmaio-bench-host IMAGE: counts the firmware's instructions for a buffer of 4 KB on its way to a
// device, with few and many buffers outstanding, in one piece and in many.

#include "chip/devices/dma_io.h"
#include "chip/host/dma_stream.h"
#include "chip/host/korvo_services.h"
#include "chip/monitor/core.h"
#include "chip/monitor/instructions.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <utility>

namespace {

/// The firmware's own processor counts, and only what the firmware executes. Every access to a
/// device is an opportunity to ask it.
class Counter {
  public:
    /// Up to the latest access.
    std::uint64_t instructions() const { return latest_; }
    void look() {
        if (!std::exchange(counts_, true)) chip::monitor::count_instructions();
        latest_ = chip::monitor::instructions();
    }

  private:
    bool counts_ = false;
    std::uint64_t latest_ = 0;
};

class CountedDevice final : public chip::Device {
  public:
    CountedDevice(chip::Device& device, Counter& counter) : device_(device), counter_(counter) {}
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
        counter_.look();
        return device_.read(offset, bytes);
    }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
        counter_.look();
        device_.write(offset, bytes, value);
    }
    chip::Word128 read128(std::uint64_t offset) override { return device_.read128(offset); }
    void write128(std::uint64_t offset, chip::Word128 value) override {
        device_.write128(offset, value);
    }

  private:
    chip::Device& device_;
    Counter& counter_;
};

/// A core whose devices are all counted.
class CountedCore final : public chip::Coprocessor {
  public:
    explicit CountedCore(chip::monitor::Core& core) : core_(core) {}
    std::uint64_t instructions() const { return counter_.instructions(); }

    void attach(std::uint64_t address, std::uint64_t size, chip::Device& device) override {
        core_.attach(address, size, devices_.emplace_back(device, counter_));
    }
    chip::Line& irq() override { return core_.irq(); }
    chip::Line& fiq() override { return core_.fiq(); }
    void connect_timer(unsigned timer, chip::Line& line) override {
        core_.connect_timer(timer, line);
    }
    chip::SharedMemory lend(std::size_t size) override { return core_.lend(size); }
    void take_back(const chip::SharedMemory& memory) override { core_.take_back(memory); }
    chip::SharedMemory share(const chip::SharedMemory& memory) override {
        return core_.share(memory);
    }
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override {
        return core_.memory(address, size);
    }
    void start(std::uint64_t argument) override { core_.start(argument); }
    bool stopped() override { return core_.stopped(); }
    std::uint64_t now() override { return core_.now(); }
    void set_alarm(chip::Alarm& alarm, std::uint64_t time) override {
        core_.set_alarm(alarm, time);
    }
    void pause() override { core_.pause(); }

  private:
    chip::monitor::Core& core_;
    Counter counter_;
    std::deque<CountedDevice> devices_;
};

constexpr std::uint32_t spi_shim = 0;
constexpr std::uint8_t spi_tx = 20, spi_rx = 21;
constexpr std::uint32_t buffer_size = 4096;
constexpr std::uint32_t microsecond = 24; // ticks

/// One direction of a channel.
class Bench {
  public:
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
        unsigned least = ~0u;
        for (int i = 0; i < tries; ++i)
            least = std::min(least, measure_once(outstanding, segments));
        return least;
    }

  private:
    unsigned measure_once(unsigned outstanding, unsigned segments) {
        std::vector<dmaio::dma_segment> pieces;
        for (std::uint32_t i = 0; i < segments; ++i) {
            const std::uint32_t size = buffer_size / segments;
            pieces.push_back({memory_.address + i * size, size});
        }
        const auto before = count();
        for (unsigned i = 0; i < outstanding; ++i) {
            if (!stream_.queue(pieces)) return 0;
            if (receives_) device_.give(std::vector<std::byte>(buffer_size));
        }
        for (unsigned i = 0; i < outstanding; ++i) {
            const auto done = stream_.wait();
            if (!done || done->bytes != buffer_size) return 0;
        }
        return static_cast<unsigned>((count() - before) / outstanding);
    }

    /// When the firmware has come to rest.
    std::uint64_t count() {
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
constexpr Row rows[] = {{1, 1}, {2, 1}, {8, 1}, {31, 1}, {1, 4}, {1, 16}, {1, 64}};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core bare({.name = "dmaio-bench"});
    CountedCore core(bare);
    chip::Wrapper wrapper(core);
    chip::DmaIo hardware(core, wrapper);
    if (argc != 2 || !bare.load(argv[1])) return 2;
    chip::KorvoHost host(core, wrapper.mailbox());
    chip::KorvoServices services(core, host);
    chip::DmaHost dma(core, host);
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
        if (sent == 0 || received == 0) return 1;
    }
    return 0;
}
