/*
 * Prints the messages between host and DMA firmware as one readable line each, and gives endpoints
 * their names. The sender decides how an opcode is read, since requests and replies are decoded by
 * separate functions. Unknown opcodes and errors come out as a question mark, and unknown
 * endpoints by their number, so any message can be printed.
 */
#include "chip/host/dma/dma_host.h"

#include <cstdio>

namespace chip {

using dmaio::dma_ep_msg;
namespace dma_reply = dmaio::dma_reply;
namespace dma_request = dmaio::dma_request;

namespace {

/// A pair of endpoints for each device of a kind, to it and from it.
struct Kind {
    const char* name;
    // Even, as the parity of an endpoint tells its direction: even is TX, odd is RX.
    std::uint8_t first_endpoint;
    // Each device takes two endpoints, so 9 devices from 60 on fill 60 to 77.
    std::uint8_t devices;
    // Added to the device's number in its name, for a kind whose endpoints lie in two separate
    // ranges.
    std::uint8_t first_device = 0;
};
// MCA has two rows: endpoints 40 to 59 are devices 0 to 9, and 120 to 123 are devices 10 and 11.
// The ranges don't overlap, so the order of the rows doesn't matter.
constexpr Kind kinds[] = {
    {"SPI", 20, 5},      {"MCA", 40, 10},         {"UART", 60, 9},      {"DPA", 100, 2},
    {"MCA", 120, 2, 10}, {"ZEPH_DUNVO", 140, 13}, {"ZEPH_PDM", 210, 1},
};

const char* request_name(std::uint8_t opcode) {
    switch (opcode) {
    case dma_request::hello:
        return "hello";
    case dma_request::version:
        return "which version?";
    case dma_request::set_item:
        return "set item";
    case dma_request::configure:
        return "configure";
    case dma_request::queue_buffer:
        return "queue buffer";
    case dma_request::query:
        return "how far?";
    case dma_request::stop:
        return "stop";
    case dma_request::pause:
        return "pause";
    case dma_request::resume:
        return "resume";
    case dma_request::reset_statistics:
        return "reset statistics";
    case dma_request::publish_statistics:
        return "publish statistics";
    default:
        return "?";
    }
}

const char* error_name(std::uint8_t error) {
    switch (dmaio::dma_error{error}) {
    case dmaio::dma_error::invalid_endpoint:
        return "there is no such endpoint";
    case dmaio::dma_error::unsupported_opcode:
        return "no such request";
    case dmaio::dma_error::invalid_configuration:
        return "invalid configuration";
    case dmaio::dma_error::missing_tag:
        return "the buffer has no tag";
    case dmaio::dma_error::wrong_state:
        return "not in state";
    case dmaio::dma_error::no_buffer_slot:
        return "no more buffers, please";
    case dmaio::dma_error::no_segment_list:
        return "there is no segment list";
    }
    // Reached by values outside the enumeration. With no default in the switch, compilers can warn
    // when a new error isn't named above.
    return "?";
}

void print_request(const dma_ep_msg& message) {
    std::printf("%s", request_name(message.opcode));
    if (message.opcode == dma_request::set_item)
        std::printf(" %u to %#x", message.parameter, message.data);
    if (message.opcode == dma_request::configure) std::printf(" as unit %u says", message.data);
    // Only the loop bit of the parameter is shown, not the others.
    if (message.opcode == dma_request::queue_buffer)
        std::printf(" %u%s, unit %u", message.tag,
                    message.parameter & dmaio::loop ? " in a loop" : "", message.data);
}

void print_reply(const dma_ep_msg& message) {
    switch (message.opcode) {
    case dma_reply::ack:
        // An acknowledgement carries the opcode of its request in the data, so the same names
        // serve here.
        std::printf("%s: yes", request_name(static_cast<std::uint8_t>(message.data)));
        break;
    case dma_reply::error:
        std::printf("error: %s", error_name(message.parameter));
        // For this error the data is printed as well, as the number that completes the phrase "not
        // in state".
        if (dmaio::dma_error{message.parameter} == dmaio::dma_error::wrong_state)
            std::printf(" %u", message.data);
        break;
    case dma_reply::info:
        std::printf("it is %u", message.data);
        break;
    case dma_reply::done:
        // Any other parameter means that the endpoint has stopped, and no buffer is named.
        if (message.parameter == dmaio::buffer_done)
            std::printf("buffer %u is done, %u bytes", message.tag, message.data);
        else
            std::printf("stopped");
        break;
    case dma_reply::query_answer:
        std::printf("buffer %u, %u bytes so far", message.parameter, message.data);
        break;
    default:
        std::printf("?");
        break;
    }
}

} // namespace

std::string dma_endpoint_name(std::uint32_t endpoint) {
    if (endpoint == dmaio::control_endpoint) return "Control";
    if (endpoint == dmaio::perf_endpoint) return "Perf";
    for (const Kind& kind : kinds) {
        // Unsigned on purpose: an endpoint below the first wraps around to a huge number and fails
        // the test below, so one comparison checks both ends. For 123 in the row from 120 on, 3 /
        // 2 = 1, and 10 + 1 with an odd endpoint gives "MCA11_RX".
        const auto device = (endpoint - kind.first_endpoint) / 2;
        if (device < kind.devices)
            return kind.name + std::to_string(kind.first_device + device) +
                   (endpoint % 2 == 0 ? "_TX" : "_RX");
    }
    return "endpoint " + std::to_string(endpoint);
}

void print_dma_message(Sender sender, const dma_ep_msg& message) {
    // The cast makes the word fit %llx whatever type the platform has for 64 bits. The line is
    // left open here for the functions below to finish.
    std::printf("%s %016llx  %s: ", sender == Sender::host ? "host     ->" : "firmware ->",
                static_cast<unsigned long long>(dmaio::to_word(message)),
                dma_endpoint_name(message.endpoint).c_str());
    sender == Sender::host ? print_request(message) : print_reply(message);
    std::printf("\n");
}

} // namespace chip
