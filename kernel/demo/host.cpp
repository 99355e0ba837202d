// korvo-demo-host IMAGE: boots the demonstration and shows what firmware and host tell each other.

#include "chip/devices/wrapper.h"
#include "chip/host/korvo_host.h"
#include "chip/host/korvo_image.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace {

using Power = chip::KorvoHost::Power;

constexpr std::uint32_t endpoint = 6;

bool show(chip::KorvoHost& host) {
    std::printf("\nThe two meet.\n");
    if (!host.greet() || !host.ping(0x12345678)) return false;

    std::printf("\nMessages go through the firmware's own endpoint.\n");
    for (const std::uint64_t message : {0x1000u, 0x2000u, 0x3000u})
        if (!host.send(endpoint, message) || host.receive(endpoint) != message + 1) return false;

    std::printf("\nWhile the endpoint is stopped, the answer waits.\n");
    if (!host.stop_endpoint(endpoint) || !host.send(endpoint, 0x4000) || !host.ping(1))
        return false;
    if (!host.start_endpoint(endpoint) || host.receive(endpoint) != 0x4001) return false;

    std::printf("\nPower goes down and up again.\n");
    return host.set_firmware_power(Power::reduced) && host.set_firmware_power(Power::on) &&
           host.set_host_power(Power::off) && host.set_host_power(Power::on);
}

/// Many messages each way, with as many under way as the endpoint has room for.
bool hurry(chip::KorvoHost& host) {
    constexpr std::uint64_t count = 100'000, room = 64;
    std::printf("\n%lu messages each way, in order: ", count);
    std::uint64_t answered = 0;
    bool in_order = true;
    host.handle(endpoint, [&](std::uint64_t answer) { in_order &= answer == ++answered; });
    for (std::uint64_t sent = 0; sent < count && in_order; ++sent)
        if (!host.wait([&] { return sent - answered < room; }) || !host.send(endpoint, sent))
            return false;
    in_order &= host.wait([&] { return answered == count; });
    std::printf(in_order ? "yes\n" : "no, not after %lu\n", answered);
    return in_order;
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "korvo-demo"});
    chip::Wrapper wrapper(core);
    if (argc != 2 || !core.load(argv[1])) return 2;
    const auto image = chip::KorvoImage::find(core, 0);
    if (!image) return 2;
    std::printf("%s, %s\n", image->kernel_version().data(), image->client_version().data());

    chip::KorvoHost host(core, wrapper.mailbox());
    host.listen(chip::print_message);
    core.start();
    const bool answers = show(host);
    host.listen([](chip::Sender, const chip::Message&) {});
    if (answers && hurry(host)) return 0;
    std::printf("The firmware hasn't answered.\n");
    return 1;
}
