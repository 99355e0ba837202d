/*
 * Simulates the far end of a serial link. Bytes from the port go to hear(), which gathers and
 * checks frames, and on to take(), which tells the listener and answers. What is to be sent goes
 * out at once while the link is awake; otherwise it waits in outbox_ until the hub's wake frame
 * releases it. One alarm serves the time limits of the states, and rest_or_call() decides what
 * follows when it runs out.
 */
#include "chip/devices/hub/modem.h"

#include <bit>
#include <utility>

namespace chip::hub {

namespace modem = zeph::modem;

namespace {

// In microseconds. The hub keeps the line up for 50 ms at most; one that says nothing for longer
// has been switched off.
constexpr std::uint64_t call_interval = 10'000, longest_awake = 60'000, sleep_patience = 10'000;

/// The polynomial's eight steps for a byte come to two shifts and a parity.
std::uint16_t check_value(std::span<const std::uint8_t> bytes) {
    // A CRC-16 with the reflected polynomial 0xA001. Run over a frame together with its check
    // value, low byte first, it comes to 0, which hear() relies on.
    unsigned crc = 0xffff;
    for (const std::uint8_t byte : bytes) {
        const unsigned low = (crc ^ byte) & 0xff;
        crc = crc >> 8 ^ low << 6 ^ low << 7 ^ (std::popcount(low) & 1 ? 0xc001 : 0);
    }
    return static_cast<std::uint16_t>(crc);
}

void add_word(Modem::Bytes& bytes, std::size_t word) {
    bytes.push_back(static_cast<std::uint8_t>(word));
    bytes.push_back(static_cast<std::uint8_t>(word >> 8));
}

} // namespace

Modem::Modem(Clock& clock, Uart& port, Line& wake_line)
    : clock_(clock), port_(port), wake_line_(wake_line) {
    port.connect(clock, [this](std::uint8_t byte) { hear(byte); });
}

// --- sending ----------------------------------------------------------------------------------

Modem::Bytes Modem::encode(const Frame& frame) {
    Bytes bytes{'O', 'C', 'P', frame.type};
    add_word(bytes, frame.payload.size() + modem::frame_overhead);
    bytes.push_back(frame.is_urgent);
    bytes.push_back(frame.sequence);
    bytes.insert(bytes.end(), frame.payload.begin(), frame.payload.end());
    add_word(bytes, check_value(bytes));
    return bytes;
}

void Modem::put(std::span<const std::uint8_t> bytes) {
    if (is_silent) return;
    for (const std::uint8_t byte : bytes) {
        const std::uint8_t flipped = garble();
        port_.send(byte ^ flipped, flipped ? Uart::framing : Uart::none);
    }
}

void Modem::put_control(modem::Control value) { put(encode({modem::link_control, {value}})); }

void Modem::send_bytes(const Bytes& bytes) {
    if (is_awake()) return put(bytes);
    outbox_.insert(outbox_.end(), bytes.begin(), bytes.end());
    // While calling, the alarm already repeats the call; while leaving, the hub's answer or the
    // time limit leads to rest_or_call(), which finds these bytes.
    if (state_ == State::asleep) rest_or_call();
}

// --- waking and sleeping ----------------------------------------------------------------------

void Modem::enter(State state, std::uint64_t microseconds) {
    state_ = state;
    wake_line_.set(false);
    clock_.set_alarm(*this, microseconds ? clock_.now() + 24 * microseconds : Clock::never);
}

/// A call is a rising edge, and is repeated until the hub answers.
void Modem::rest_or_call() {
    if (outbox_.empty()) return enter(State::asleep, 0);
    // This lowers the line, so that raising it afterwards makes a new edge each time.
    enter(State::calling, call_interval);
    wake_line_.set(!is_silent);
}

void Modem::sleep() {
    if (!is_awake()) return;
    put_control(modem::sleep);
    enter(State::leaving, sleep_patience);
}

void Modem::take_control(std::uint8_t value) {
    if (value == modem::wake) {
        // Also after a call of its own: the hub may have begun to wake it at the same time.
        put_control(modem::wake);
        enter(State::awake, longest_awake);
        // The queued bytes go out after the wake answer, so that the hub hears the handshake
        // first.
        put(std::exchange(outbox_, {}));
    } else if (value == modem::sleep) {
        // When leaving, the hub's sleep is itself the answer to ours and needs no other.
        if (state_ != State::leaving) put_control(modem::sleep);
        rest_or_call();
    }
}

// --- hearing ----------------------------------------------------------------------------------

void Modem::hear(std::uint8_t byte) {
    constexpr std::uint64_t longest_pause = 50; // characters, inside a frame
    const std::uint64_t now = clock_.now();
    if (now - std::exchange(heard_at_, now) > longest_pause * port_.character_time())
        heard_.clear();
    // A wrong byte may itself begin a frame: in O, O, C, P the second O drops the first and starts
    // over below.
    if (heard_.size() < 3 && byte != "OCP"[heard_.size()]) heard_.clear();
    if (heard_.empty() && byte != 'O') return;
    // A byte is heard once it is complete, so the frame began one character earlier.
    if (heard_.empty()) began_at_ = now - port_.character_time();
    heard_.push_back(byte);
    if (heard_.size() < modem::frame_overhead) return;
    const std::size_t frame_length = heard_[4] | heard_[5] << 8;
    if (heard_.size() < frame_length) return;

    const Bytes bytes = std::exchange(heard_, {});
    const Frame frame{
        bytes[3], {bytes.begin() + 8, bytes.end() - 2}, bytes[6] != 0, bytes[7], began_at_, now};
    // A stated length below the overhead gets this far, and the comparison drops it.
    if (bytes.size() == frame_length && check_value(bytes) == 0) take(frame);
}

void Modem::take(const Frame& frame) {
    listener(frame);
    if (is_silent) return;
    if (frame.type == modem::link_control && !frame.payload.empty())
        return take_control(frame.payload[0]);
    if (frame.type != modem::echo_request) return;
    // The answer is four zero bytes, then the payload inverted: 0x0f returns as 0xf0.
    Frame answer{modem::echo_answer, Bytes(4), false, frame.sequence};
    for (const std::uint8_t byte : frame.payload)
        answer.payload.push_back(~byte);
    send(answer);
}

} // namespace chip::hub
