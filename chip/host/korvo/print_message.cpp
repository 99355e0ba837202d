#include "chip/host/korvo/korvo_host.h"
#include "chip/host/korvo/lent_buffer.h"
#include "kernel/link/endpoint.h"

#include <cstdio>

namespace chip {

using kor_management::Power;
using kor_management::Type;

namespace {

const char* name(Power power) {
    switch (power) {
    case Power::off:
        return "off";
    case Power::sleep_3:
        return "sleep 3";
    case Power::sleep_4:
        return "sleep 4";
    case Power::reduced:
        return "reduced";
    case Power::on:
        return "on";
    case Power::sleep_8:
        return "sleep 8";
    case Power::sleep_7:
        return "sleep 7";
    }
    return "unknown";
}

void print_endpoints(const char* what, std::uint64_t bits) {
    std::printf("%s", what);
    for (unsigned endpoint = 0; bits != 0; ++endpoint, bits >>= 1)
        if (bits & 1) std::printf(" %u", endpoint);
}

void print_management(Sender sender, std::uint64_t message) {
    const auto content = message & kor_management::content;
    const auto number = static_cast<std::uint32_t>(content);
    const char* const power = name(Power{number});
    switch (kor_management::type_of(message)) {
    case Type::hello:
        std::printf("hello, version %u", number >> 16);
        break;
    case Type::hello_reply:
        std::printf("hello back, version %u", number >> 16);
        break;
    case Type::ping:
        std::printf("ping %#x", number);
        break;
    case Type::pong:
        std::printf("pong %#x", number);
        break;
    case Type::endpoint:
        std::printf("%s endpoint %u", number == kor_management::start_endpoint ? "start" : "stop",
                    static_cast<unsigned>(content >> 32 & 0xff));
        break;
    case Type::firmware_power:
        std::printf("power, please: %s", power);
        break;
    case Type::firmware_power_reached:
        std::printf("my power is %s", power);
        break;
    case Type::endpoint_map:
        print_endpoints(sender == Sender::firmware ? "my endpoints are" : "start endpoints",
                        content);
        break;
    case Type::power_reference:
        std::printf(number == 0 ? "stay awake" : "you needn't stay awake");
        break;
    case Type::host_power:
        std::printf(sender == Sender::host ? "the host's power is %s" : "so the host's power is %s",
                    power);
        break;
    default:
        std::printf("?");
        break;
    }
}

/// A buffer of an endpoint that shares memory: asked for by the firmware, lent by the host, or in
/// use.
void print_buffer(Sender sender, kor_buffer_message message, const char* what) {
    const auto kilobytes = static_cast<unsigned>(message.size() >> 10);
    if (sender == Sender::host)
        std::printf("%u KB for %s", kilobytes, what);
    else if (message.address() == 0)
        std::printf("%u KB for %s, please", kilobytes, what);
    else
        std::printf("%s, up to %u KB", what, kilobytes);
}

void print_crash_log(Sender sender, std::uint64_t message) {
    switch (kor_crashlog_command{message}) {
    case kor_crashlog_command::crash:
        std::printf("crash, please");
        return;
    case kor_crashlog_command::snapshot:
        std::printf("a crash log, please, and go on");
        return;
    case kor_crashlog_command::clear:
        std::printf("the crash log has been read");
        return;
    }
    if (sender == Sender::firmware && kor_buffer_message{message}.address() != 0)
        std::printf("there is a crash log");
    else
        print_buffer(sender, {message}, "crash logs");
}

void print_syslog(Sender sender, std::uint64_t message) {
    const auto number = static_cast<std::uint32_t>(message);
    switch (message >> 52 & 0xf) {
    case 1:
    case 2:
        return print_buffer(sender, {message}, "log lines");
    case 5:
        std::printf(sender == Sender::firmware ? "log line %u" : "log line %u has been read",
                    number);
        break;
    case 8:
        std::printf("%u log lines of %u characters", number & 0xffffff,
                    static_cast<unsigned>(message >> 24 & 0xffffff));
        break;
    default:
        std::printf("an unknown command");
    }
}

void print_io_reporting(Sender sender, std::uint64_t message) {
    const bool is_firmware = sender == Sender::firmware;
    switch (message >> 52 & 0xf) {
    case 4:
        std::printf(is_firmware ? "the reports are up to date" : "fresh reports, please");
        break;
    case 8:
        std::printf(is_firmware ? "one more report" : "seen");
        break;
    case 12:
        std::printf("no reports yet");
        break;
    default:
        print_buffer(sender, {message}, "reports");
    }
}

} // namespace

void print_message(Sender sender, const Message& message) {
    std::printf("%s %016llx  ", sender == Sender::host ? "host     ->" : "firmware ->",
                static_cast<unsigned long long>(message.payload));
    switch (message.endpoint) {
    case kor_endpoints::management:
        print_management(sender, message.payload);
        break;
    case kor_endpoints::crashlog:
        print_crash_log(sender, message.payload);
        break;
    case kor_endpoints::syslog:
        print_syslog(sender, message.payload);
        break;
    case kor_endpoints::io_reporting:
        print_io_reporting(sender, message.payload);
        break;
    default:
        std::printf("endpoint %u", message.endpoint);
    }
    std::printf("\n");
}

} // namespace chip
