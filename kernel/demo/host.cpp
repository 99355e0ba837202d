// korvo-demo-host IMAGE [brief]: boots the demonstration and shows what firmware and host tell each
// other. The brief form leaves out what differs from build to build.

#include "arch/tag.h"
#include "chip/devices/core/wrapper.h"
#include "chip/host/korvo/korvo_image.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/monitor/core.h"

#include <algorithm>
#include <cstdio>

namespace {

using Power = chip::KorvoHost::Power;

// Has to agree with the firmware's own endpoint number, because this program doesn't include the
// firmware's header.
constexpr std::uint32_t endpoint = 6;

/// Where the host's memory lies differs from build to build.
void print_without_address(chip::Sender sender, const chip::Message& message) {
    // An address at or above this bound is printed as the bound itself: 0x80014000 becomes
    // 0x80000000. The payload changes by that difference alone, so what else the message carries
    // stays visible.
    constexpr std::uint64_t lent_memory = 0x80000000;
    const kor_buffer_message buffer{message.payload};
    // The demonstration's own endpoint carries plain numbers, which must not be taken for buffers
    // however large they are.
    const bool is_lent = message.endpoint != endpoint && buffer.address() >= lent_memory;
    chip::print_message(
        sender, {is_lent ? message.payload - buffer.address() + lent_memory : message.payload,
                 message.endpoint});
}

bool show(chip::KorvoHost& host) {
    std::printf("\nThe two meet.\n");
    if (!host.greet() || !host.ping(0x12345678)) return false;

    std::printf("\nMessages go through the firmware's own endpoint.\n");
    // The firmware answers with the message plus one, so 0x1000 has to come back as 0x1001.
    for (const std::uint64_t message : {0x1000u, 0x2000u, 0x3000u})
        if (!host.send(endpoint, message) || host.receive(endpoint) != message + 1) return false;

    std::printf("\nWhile the endpoint is stopped, the answer waits.\n");
    if (!host.stop_endpoint(endpoint) || !host.send(endpoint, 0x4000) || !host.ping(1))
        return false;
    // Only now is the answer to 0x4000 asked for, after the endpoint has been started again.
    if (!host.start_endpoint(endpoint) || host.receive(endpoint) != 0x4001) return false;

    std::printf("\nPower goes down and up again.\n");
    return host.set_firmware_power(Power::reduced) && host.set_firmware_power(Power::on) &&
           host.set_host_power(Power::off) && host.set_host_power(Power::on);
}

/// Until the firmware needs no power any more; then it gets power again.
bool sleep(chip::monitor::Core& core, chip::Wrapper& wrapper, chip::KorvoHost& host, Power power) {
    if (!host.set_firmware_power(power)) return false;
    // The firmware stops the core by itself once it is done. The wrapper is reset only after that,
    // so that no running code loses its devices.
    while (!core.stopped())
        core.pause();
    wrapper.reset();
    core.start();
    // The host greets again after either kind of stop, whether the firmware goes on or starts
    // anew.
    return host.greet();
}

bool show_sleep(chip::monitor::Core& core, chip::Wrapper& wrapper, chip::KorvoHost& host) {
    std::printf("\nThe firmware sleeps without power, and goes on where it was.\n");
    if (!sleep(core, wrapper, host, Power::sleep_8) || !host.send(endpoint, 0x5000) ||
        host.receive(endpoint) != 0x5001)
        return false;
    std::printf("\nSwitched off, it starts anew.\n");
    return sleep(core, wrapper, host, Power::off);
}

// Looks the report up by its key in a fresh list and gives its first value. Firmware without such
// a report counts as 0 sleeps, so show_naps then finds no difference.
std::uint64_t sleeps(chip::KorvoServices& services) {
    const auto reports = services.io_reports.refresh();
    const auto count = std::ranges::find(reports, arch::tag("KOSlpCnt"), &chip::IoReport::key);
    return count == reports.end() ? 0 : count->values[0].value;
}

bool show_naps(chip::monitor::Core& core, chip::KorvoHost& host, chip::KorvoServices& services) {
    std::printf("\nAs soon as nobody holds it awake, it also sleeps between messages.\n");
    // Read before the hold is let go, and again before it is taken back, so that the difference
    // covers the time in which the firmware may sleep.
    const std::uint64_t before = sleeps(services);
    if (!host.hold_awake(false)) return false;
    for (const std::uint64_t message : {0x6000u, 0x7000u}) {
        // The core's clock is taken to count 24 million ticks a second, so 24,000 of them make a
        // millisecond.
        constexpr std::uint64_t millisecond = 24'000;
        const std::uint64_t end = core.now() + millisecond;
        // A stretch without messages gives the firmware its chance to sleep before the next one
        // has to wake it.
        host.wait([&] { return core.now() > end; });
        if (!host.send(endpoint, message) || host.receive(endpoint) != message + 1) return false;
    }
    const std::uint64_t after = sleeps(services);
    if (!host.hold_awake(true)) return false;
    // Firmware that hasn't slept is only reported: the function fails for missing answers, not for
    // missing naps.
    std::printf(after > before ? "It has.\n" : "It hasn't.\n");
    return true;
}

void print(const chip::CrashLog& log, bool brief) {
    if (!brief) return log.print();
    const std::string_view message = log.message();
    // The length goes along as the precision, because a string_view needn't end in a null
    // character.
    std::printf("%s, %zu sections: %.*s\n", chip::crash_type_name(log.type()),
                log.sections().size(), static_cast<int>(message.size()), message.data());
}

bool show_diagnostics(chip::KorvoHost& host, chip::KorvoServices& services, bool brief) {
    std::printf("\nAn unknown command provokes a log line.\n");
    constexpr std::uint32_t syslog = 2;
    constexpr std::uint64_t unknown = 0x00c0000000000000;
    bool has_line = false;
    services.syslog.listen([&](const chip::Syslog::Line& line) {
        chip::print_line(line);
        has_line = true;
    });
    if (!host.send(syslog, unknown) || !host.wait([&] { return has_line; })) return false;
    host.poll(); // the firmware gets to know that it has been read

    std::printf("\nWhat the firmware reports of itself\n");
    for (const chip::IoReport& report : services.io_reports.refresh())
        if (brief)
            std::printf("%s, %s: %zu\n", report.group.c_str(), report.name.c_str(),
                        report.values.size());
        else
            chip::print_report(report);

    std::printf("\nA crash log, without a crash\n");
    const auto log = services.crash_logs.snapshot();
    if (!log) return false;
    print(*log, brief);
    return services.crash_logs.clear();
}

/// However a firmware stops, it leaves a log.
bool show_crashes(chip::monitor::Core& core, chip::Wrapper& wrapper, bool brief) {
    std::printf("\nThree staged faults stop the firmware, which leaves a crash log each time.\n");
    // The 9 stands in the bits from 52 up, which makes the message 0x0090000000000000.
    constexpr std::uint64_t not_allowed = std::uint64_t{9} << 52;
    // The first and the last way post a message, to endpoints 1 and 0. The second raises the
    // core's FIQ line and needs no host.
    const std::function<void(chip::KorvoHost&)> ways[] = {
        [](chip::KorvoHost& host) { host.post(1, 34); },
        [&](chip::KorvoHost&) { core.fiq().set(true); },
        [](chip::KorvoHost& host) { host.post(0, not_allowed); },
    };
    for (const auto& stop : ways) {
        // The second way leaves the line raised, so it has to go down before the next start, or
        // the third round would begin with the fault of the second.
        core.fiq().set(false);
        wrapper.reset();
        core.start();
        // Host and services live for one round only, so none of their state carries over and the
        // log that is awaited belongs to this fault.
        chip::KorvoHost host(core, wrapper.mailbox());
        const chip::KorvoServices services(core, host);
        if (!host.greet()) return false;
        stop(host);
        if (!host.wait([&] { return services.crash_logs.count() != 0; })) return false;
        const auto log = services.crash_logs.latest();
        if (!log) return false;
        print(*log, brief);
    }
    return true;
}

/// Many messages each way, with as many under way as the endpoint has room for.
bool hurry(chip::KorvoHost& host) {
    // The room is the 64 that the firmware's table gives endpoint 6.
    constexpr std::uint64_t count = 100'000, room = 64;
    std::printf("\n%lu messages each way, in order: ", count);
    std::uint64_t answered = 0;
    bool in_order = true;
    // Message 0 is answered with 1, message 1 with 2, so the count of answers after each step is
    // also the answer that is due. A lost, doubled or swapped answer breaks the equality.
    host.handle(endpoint, [&](std::uint64_t answer) { in_order &= answer == ++answered; });
    // The difference of sent and answered is what is under way. With 64 sent and none answered the
    // loop waits; after the first answer it is 63, and one more may go.
    for (std::uint64_t sent = 0; sent < count && in_order; ++sent)
        if (!host.wait([&] { return sent - answered < room; }) || !host.send(endpoint, sent))
            return false;
    // Up to 64 answers may still be under way when the last message has gone out.
    in_order &= host.wait([&] { return answered == count; });
    std::printf(in_order ? "yes\n" : "no, not after %lu\n", answered);
    return in_order;
}

} // namespace

// Returns 2 if there is no usable image, 1 if the firmware fails a step, and 0 otherwise. The
// image is read and the listener set before the core starts, so the first messages are shown too.
int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "korvo-demo"});
    chip::Wrapper wrapper(core);
    if (argc < 2 || !core.load(argv[1])) return 2;
    const auto image = chip::KorvoImage::find(core, 0);
    if (!image) return 2;
    std::printf("%s, %s\n", image->kernel_version().data(), image->client_version().data());

    chip::KorvoHost host(core, wrapper.mailbox());
    chip::KorvoServices services(core, host);
    // Any second argument selects the brief form, whatever it says.
    const bool brief = argc > 2;
    host.listen(brief ? print_without_address : chip::print_message);
    core.start();
    const bool answers = show(host) && show_sleep(core, wrapper, host) &&
                         show_naps(core, host, services) && show_diagnostics(host, services, brief);
    // From here on messages pass unprinted: hurry alone would fill 200,000 lines.
    host.listen([](chip::Sender, const chip::Message&) {});
    if (answers && hurry(host) && show_crashes(core, wrapper, brief)) return 0;
    std::printf("The firmware hasn't answered.\n");
    // Firmware that fell silent may have left a log that tells why.
    if (const auto log = services.crash_logs.latest()) log->print();
    return 1;
}
