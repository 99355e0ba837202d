/*
 * Runs the host's end of the mailbox link. Calls queue messages with post(), and poll() moves them
 * to the inbox and passes arrivals to take(), which sorts them by endpoint. Management messages
 * update the remembered power states, endpoints and pong, and the waiting calls watch these.
 * Nothing moves unless poll() runs, which wait() does repeatedly.
 */
#include "chip/host/korvo/korvo_host.h"

#include "arch/wrapper/mailbox_registers.h"
#include "kernel/link/endpoint.h"

namespace chip {

using kor_management::Type;

namespace {

constexpr std::uint64_t all_but_management = ~std::uint64_t{1};
constexpr std::uint64_t endpoint_bits = 0xffffffff; ///< of an entry's second word

} // namespace

KorvoHost::KorvoHost(Coprocessor& coprocessor, Mailbox& mailbox, const Settings& settings)
    : coprocessor_(coprocessor), mailbox_(mailbox), settings_(settings) {}

// Sends before it receives, so what a handler posts here stays queued until the next poll.
void KorvoHost::poll() {
    for (; !outgoing_.empty() && !full(); outgoing_.pop_front()) {
        const Message& message = outgoing_.front();
        mailbox_.write128(mailbox_registers::inbox_enqueue, {message.payload, message.endpoint});
        listener_(Sender::host, message);
    }
    while (!empty()) {
        const Word128 entry = mailbox_.read128(mailbox_registers::outbox_dequeue);
        take({entry.low, static_cast<std::uint32_t>(entry.high & endpoint_bits)});
    }
}

// The listener hears a message before it has an effect. Without a handler the payload is kept for
// receive(); a handler set later doesn't get those.
void KorvoHost::take(const Message& message) {
    listener_(Sender::firmware, message);
    if (message.endpoint == kor_endpoints::management)
        manage(message.payload);
    else if (message.endpoint >= endpoint_count)
        return; // the firmware has no such endpoint, so nobody can wait for it
    else if (handlers_[message.endpoint])
        handlers_[message.endpoint](message.payload);
    else
        received_[message.endpoint].push_back(message.payload);
}

void KorvoHost::manage(std::uint64_t message) {
    const auto content = message & kor_management::content;
    const auto number = static_cast<std::uint32_t>(content);
    switch (kor_management::type_of(message)) {
    case Type::hello:
        post(Type::hello_reply, std::uint64_t{settings_.protocol_version} << 16);
        break;
    case Type::endpoint_map:
        endpoints_ = content;
        // Starts only what both sides have, and leaves out bit 0: with the default settings 0x13
        // is answered with 0x12.
        post(Type::endpoint_map, content & settings_.endpoints & all_but_management);
        break;
    case Type::pong:
        pong_ = number;
        break;
    case Type::firmware_power_reached:
        firmware_power_ = Power{number};
        // Otherwise set_host_power() would take the old state for current and send nothing.
        if (firmware_power_ == Power::off) host_power_.reset(); // it forgets everything
        break;
    case Type::host_power:
        host_power_ = Power{number};
        break;
    default:
        break;
    }
}

void KorvoHost::post(Type type, std::uint64_t content) {
    post(kor_endpoints::management, kor_management::make(type, content));
}

bool KorvoHost::greet() {
    // The host's state is announced only once the firmware is on; if that wait fails, nothing is
    // sent.
    return wait([this] { return firmware_power_ == Power::on; }) && set_host_power(Power::on);
}

bool KorvoHost::ping(std::uint32_t value) {
    // Forgets the last answer, or a second ping with the same value would succeed at once.
    pong_.reset();
    post(Type::ping, value);
    return wait([this, value] { return pong_ == value; });
}

bool KorvoHost::start_endpoint(std::uint32_t endpoint) {
    post(Type::endpoint, std::uint64_t{endpoint} << 32 | kor_management::start_endpoint);
    // No answer is awaited: true means that the message has left the queue for the inbox.
    return wait([this] { return outgoing_.empty(); });
}

bool KorvoHost::stop_endpoint(std::uint32_t endpoint) {
    post(Type::endpoint, std::uint64_t{endpoint} << 32 | kor_management::stop_endpoint);
    return wait([this] { return outgoing_.empty(); });
}

bool KorvoHost::set_firmware_power(Power power) {
    if (firmware_power_ == power) return true;
    post(Type::firmware_power, static_cast<std::uint32_t>(power));
    return wait([this, power] { return firmware_power_ == power; });
}

bool KorvoHost::set_host_power(Power power) {
    if (host_power_ == power) return true; // the firmware takes a repetition for a fault
    post(Type::host_power, static_cast<std::uint32_t>(power));
    return wait([this, power] { return host_power_ == power; });
}

bool KorvoHost::hold_awake(bool hold) {
    // 0 takes the reference and 1 gives it back.
    post(Type::power_reference, hold ? 0 : 1);
    return wait([this] { return outgoing_.empty(); });
}

bool KorvoHost::send(std::uint32_t endpoint, std::uint64_t payload) {
    post(endpoint, payload);
    // Waits for the whole queue, including messages posted earlier.
    return wait([this] { return outgoing_.empty(); });
}

std::optional<std::uint64_t> KorvoHost::receive(std::uint32_t endpoint) {
    // at() throws for an endpoint of 256 or more. The reference stays valid while poll() adds to
    // the queue, as the array itself never moves.
    auto& queue = received_.at(endpoint);
    if (!wait([&queue] { return !queue.empty(); })) return std::nullopt;
    const auto payload = queue.front();
    queue.pop_front();
    return payload;
}

} // namespace chip
