/*
 * Prints a line for each message between host and firmware: its direction, the raw payload, and a
 * reading of it. Payloads of endpoint 0 are taken apart by type; for other endpoints only a name
 * or number follows.
 */
#include "chip/host/korvo_host.h"

#include <array>
#include <cstdio>

namespace chip {

using management::Power;
using management::Type;

namespace {

// The index is the endpoint's number. The first name isn't reached, since print_message handles
// endpoint 0 before it looks here.
constexpr std::array endpoint_names = {"management", "crashlog", "syslog", "kdebug", "ioreporting"};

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
    // The value comes straight from a message, so it may match no enumerator.
    return "unknown";
}

void print_endpoints(const char* what, std::uint64_t bits) {
    std::printf("%s", what);
    // Bit n stands for endpoint n: 0x23 prints 0 1 5, and zero prints only the heading.
    for (unsigned endpoint = 0; bits != 0; ++endpoint, bits >>= 1)
        if (bits & 1) std::printf(" %u", endpoint);
}

void print_management(Sender sender, std::uint64_t message) {
    const auto content = message & management::fields;
    const auto number = static_cast<std::uint32_t>(content);
    // Converted for every type, though only the power messages use it; for the others the text is
    // simply ignored.
    const char* const power = name(Power{number});
    switch (management::type_of(message)) {
    case Type::hello:
        // The version is taken from the upper half: 0x000c0000 prints 12.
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
        // Any number other than start_endpoint prints as a stop. The endpoint lies above the low
        // 32 bits, so it is taken from content.
        std::printf("%s endpoint %u", number == management::start_endpoint ? "start" : "stop",
                    static_cast<unsigned>(content >> 32 & 0xff));
        break;
    case Type::firmware_power:
        std::printf("power, please: %s", power);
        break;
    case Type::firmware_power_reached:
        std::printf("my power is %s", power);
        break;
    case Type::endpoint_map:
        // Both sides send this type, and the sender decides what the bits mean.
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

} // namespace

void print_message(Sender sender, const Message& message) {
    // Both labels have the same width, so the payloads line up in a column.
    std::printf("%s %016llx  ", sender == Sender::host ? "host     ->" : "firmware ->",
                static_cast<unsigned long long>(message.payload));
    if (message.endpoint == 0)
        print_management(sender, message.payload);
    else if (message.endpoint < endpoint_names.size())
        std::printf("%s", endpoint_names[message.endpoint]);
    else
        std::printf("endpoint %u", message.endpoint);
    std::printf("\n");
}

} // namespace chip
