// mailbox-bench-host IMAGE: counts the firmware's instructions from the doorbell to the reply for
// one message of an endpoint.
//
// The firmware's own processor counts, and only while the firmware runs: not the monitor's work for
// register accesses. So the messages are sent from there, too: by a timer that the firmware leaves
// alone, while it sleeps.

#include "arch/wrapper/mailbox_registers.h"
#include "chip/devices/core/wrapper.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/monitor/core.h"
#include "chip/monitor/instructions.h"
#include "kernel/bench/mailbox_place.h"

#include <algorithm>
#include <cstdio>

namespace {

using chip::monitor::instructions;

constexpr std::uint32_t endpoint = 6;
constexpr unsigned rounds = 100;

/// Stands between the firmware and its mailbox. Sends the next message when the timer rings.
class Stopwatch final : public chip::Device, public chip::Line {
  public:
    explicit Stopwatch(chip::Mailbox& mailbox) : mailbox_(mailbox) {}

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
        return mailbox_.read(offset, bytes);
    }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
        mailbox_.write(offset, bytes, value);
    }
    chip::Word128 read128(std::uint64_t offset) override { return mailbox_.read128(offset); }

    /// The reply.
    void write128(std::uint64_t offset, chip::Word128 value) override {
        const std::uint64_t now = instructions();
        mailbox_.write128(offset, value);
        if (!running) return;
        if (sent_ == 0) chip::monitor::count_instructions();
        // The host's processor may get a turn in between, which counts as well: the shortest is the
        // firmware's alone.
        if (sent_ != 0) shortest = std::min(shortest, now - sent_at_);
        running = sent_ != rounds;
        if (running) set_timer();
    }

    void set(bool level) override {
        if (!level) return;
        ARCH_WRITE(cntp_ctl_el0, 0);
        ++sent_;
        sent_at_ = instructions();
        mailbox_.write128(mailbox_registers::inbox_enqueue, {sent_, endpoint});
    }

    bool running = false;
    std::uint64_t shortest = ~0ull;

  private:
    static void set_timer() {
        constexpr std::uint64_t microsecond = 24;
        ARCH_WRITE(cntp_tval_el0, 50 * microsecond); // the firmware sleeps by then
        ARCH_WRITE(cntp_ctl_el0, 1);
    }

    chip::Mailbox& mailbox_;
    std::uint64_t sent_ = 0;
    std::uint64_t sent_at_ = 0;
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "mailbox-bench"});
    chip::Wrapper wrapper(core);
    Stopwatch stopwatch(wrapper.mailbox());
    core.attach(0x236404000 - 0x4000 + mailbox_place, 0x4000, stopwatch);
    constexpr unsigned physical_timer = 0;
    core.connect_timer(physical_timer, stopwatch);
    if (argc != 2 || !core.load(argv[1])) return 2;

    chip::KorvoHost host(core, wrapper.mailbox());
    const chip::KorvoServices services(core, host);
    core.start();
    if (!host.greet()) return 1;
    stopwatch.running = true;
    host.send(endpoint, 0);
    if (!host.wait([&] { return !stopwatch.running; })) return 1;
    std::printf("instructions from the doorbell to the reply to one message  %llu\n",
                static_cast<unsigned long long>(stopwatch.shortest));
    return 0;
}
