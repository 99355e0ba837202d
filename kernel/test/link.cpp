/*
 * Builds a simulated machine, its wrapper, a host and the host's services, and runs a firmware
 * function on them. start() creates them in the order in which they depend on each other, and
 * meet() can replace the host later. What both sides say is gathered in a form that doesn't depend
 * on addresses. Tests then follow the firmware to its stop with finish(), or through a loss of
 * power with sleep_and_wake().
 */
#include "kernel/test/link.h"

#include "arch/native/control.h"
#include "kernel/devices/wrapper.h"
#include "kernel/interrupts/masking.h"
#include "kernel/native/start.h"
#include "kernel/power/power.h"

namespace kernel_test {

std::vector<std::uint32_t> minimum_power_states;

void PrintTo(const Said& said, std::ostream* out) {
    *out << said.sender << ' ' << std::hex << said.payload << " on " << said.endpoint;
}

namespace {

Said as_said(chip::Sender sender, const chip::Message& message) {
    const kor_buffer_message buffer{message.payload};
    // Only words that lend memory lose their address. Management and the firmware's own endpoint
    // carry plain values, which must stay as they are.
    const bool is_buffer = message.endpoint != 0 && message.endpoint != endpoint &&
                           (message.payload >> 54 & 3) == 0 && buffer.size() != 0;
    return {sender == chip::Sender::host ? 'H' : 'F',
            is_buffer ? message.payload - buffer.address() : message.payload, message.endpoint};
}

} // namespace

void Link::start(std::function<void()> firmware, const chip::KorvoHost::Settings& settings) {
    machine.emplace(
        [firmware = std::move(firmware)](std::uint64_t) {
            _kor_native_start(); // after a sleep it doesn't return
            firmware();
        },
        chip::Starts::again);
    wrapper.emplace(*machine);
    meet(settings);
    // The machine starts last, so the listener is in place before the first message.
    machine->start();
}

void Link::start_thread(std::function<void()> body) {
    start([body = std::move(body)] {
        KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
        KOR_enable_all_interrupts();
        KOR_power_enable(0);
        KOR_thread_create(
            "main", [](void*) {}, nullptr, nullptr, 0, 15);
        body();
        // This is what finish() answers when the body has returned.
        arch::native::last_words("done");
    });
}

void Link::meet(const chip::KorvoHost::Settings& settings) {
    host.emplace(*machine, wrapper->mailbox(), settings);
    services.emplace(*machine, *host);
    host->listen([this](chip::Sender sender, const chip::Message& message) {
        heard.push_back(as_said(sender, message));
    });
}

void Link::sleep_and_wake(Power power, std::chrono::seconds asleep) {
    ASSERT_TRUE(host->set_firmware_power(power));
    while (!machine->stopped())
        machine->pause();
    host->poll();
    wrapper->reset();
    constexpr std::uint64_t ticks_per_second = 24'000'000;
    const auto ticks = static_cast<std::uint64_t>(asleep.count()) * ticks_per_second;
    // The clock moves while the machine is stopped: 2 seconds are 48,000,000 ticks.
    arch::native::advance_to(arch::native::now() + ticks);
    machine->start();
}

std::string Link::finish() {
    while (!machine->stopped()) {
        // The firmware may be waiting for an answer, so the host has to be served between the
        // pauses.
        host->poll();
        machine->pause();
    }
    return machine->stop_text();
}

void Link::TearDown() {
    // Without services the test failed before meet() was through, and there is nothing to ask.
    if (!HasFailure() || !services) return;
    std::printf("last words: %s\n", machine->stop_text().c_str());
    if (const auto log = services->crash_logs.latest()) log->print();
}

} // namespace kernel_test
