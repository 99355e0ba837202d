#pragma once
// The touch controller, with the hub's serial port to it. It answers every request, and sends what
// it is told to.

#include "alwayson/touch/wire.h"
#include "chip/devices/core/uart.h"

#include <vector>

namespace chip::hub {

class TouchController final : public Device, private Alarm {
  public:
    using Bytes = std::vector<std::uint8_t>;
    using Kind = zeph::touch::Kind;
    struct Request {
        double time; ///< seconds
        Kind kind;
        Bytes data, frame;
    };
    /// How it answers.
    struct Manner {
        bool is_silent = false;
        std::uint64_t delay = 200;       ///< microseconds
        std::uint8_t sequence_error = 0; ///< is added to the request's number
        std::uint8_t status = 0;
        Bytes data{};
    };

    TouchController(Clock& clock, Line& interrupt)
        : clock_(clock), port_({.receive = &interrupt}) {}

    static Bytes frame(Kind kind, const Bytes& data, std::uint8_t control = 0,
                       std::uint8_t status = 0);
    /// Puts them on the line, behind what is on its way and not before so many microseconds.
    void send_bytes(const Bytes& bytes, std::uint64_t delay = 0);
    void send(Kind kind, const Bytes& data) { send_bytes(frame(kind, data)); }
    /// In its own coordinates.
    void tap(std::uint16_t x, std::uint16_t y, zeph::touch::Gesture gesture = zeph::touch::tap,
             Kind kind = Kind::gesture);

    Manner manner;
    std::vector<Request> requests; ///< those with the right sums

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
        return port_.read(offset, bytes);
    }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    struct Sent {
        std::uint64_t arrival;
        std::uint8_t byte;
    };

    void hear(std::uint8_t byte);
    void ring() override;

    Clock& clock_;
    Uart port_;
    std::size_t heard_count_ = 0;
    Bytes heard_;
    std::deque<Sent> line_;
};

} // namespace chip::hub
