#pragma once
// The modem at the far end of its serial port: it wakes and sleeps by the link's handshakes, and
// answers echoes. It frames its bytes with code of its own.

#include "alwayson/modem_wire.h"
#include "chip/devices/core/uart.h"

#include <span>
#include <vector>

namespace chip::hub {

class Modem final : private Alarm {
  public:
    using Bytes = std::vector<std::uint8_t>;
    struct Frame {
        std::uint8_t type = 0;
        Bytes payload{};
        bool is_urgent = false;
        std::uint8_t sequence = 0;
        std::uint64_t began_at = 0, ended_at = 0; ///< of one that was heard, in ticks
    };

    Modem(Clock& clock, Uart& port, Line& wake_line);

    static Bytes encode(const Frame& frame);
    /// Wakes the hub first, if the line is asleep.
    void send(const Frame& frame) { send_bytes(encode(frame)); }
    void send_bytes(const Bytes& bytes);
    /// Asks the hub to put the line to sleep.
    void sleep();
    bool is_awake() const { return state_ == State::awake; }

    /// Every good frame, those of the handshakes too.
    std::function<void(const Frame&)> listener = [](const Frame&) {};
    // What can go wrong.
    bool is_silent = false;
    /// Answers the bits to flip in each byte that is sent.
    std::function<std::uint8_t()> garble = [] { return 0; };

  private:
    enum class State { asleep, calling, awake, leaving };

    void hear(std::uint8_t byte);
    void take(const Frame& frame);
    void take_control(std::uint8_t value);
    void put(std::span<const std::uint8_t> bytes);
    void put_control(zeph::modem::Control value);
    void enter(State state, std::uint64_t microseconds);
    void rest_or_call();
    void ring() override { rest_or_call(); }

    Clock& clock_;
    Uart& port_;
    Line& wake_line_;
    State state_ = State::asleep;
    Bytes heard_, outbox_;
    std::uint64_t began_at_ = 0, heard_at_ = 0;
};

} // namespace chip::hub
