#pragma once
// Requests to the touch controller, one at a time, and the frames that it sends by itself.
// Not thread-safe: all of it keeps to the run loop of its start.

#include "alwayson/OSPRY/serial/OSPRYTransaction.h"
#include "alwayson/touch/frames.h"

class TouchLink {
  public:
    using Kind = zeph::touch::Kind;

    class Client {
      public:
        /// The value is the request's.
        virtual void requestCompleted(Kind kind, std::uint8_t status, std::uint8_t value,
                                      OSPRYBytes response) = 0;
        virtual void frameReceived(Kind kind, OSPRYBytes data) = 0;

      protected:
        ~Client() = default;
    };
    struct Counts {
        std::uint32_t completed = 0, oversized_responses = 0, foreign_responses = 0;
        std::uint32_t overruns = 0, resynchronisations = 0;
    };

    explicit TouchLink(OSPRYPinDevice& port) : port_(port) {}

    OSPRYResult start(RunLoop* loop, Client& client);
    /// Switching it off fails an outstanding request.
    void setEnabled(bool on);
    bool isReady() const { return enabled_ && !request_; }

    /// A request for a report sends the value, that report's number, in place of data. The buffer
    /// for the response lasts until the completion.
    OSPRYResult send(zeph::touch::Operation operation, Kind kind, std::uint8_t value,
                     OSPRYBytes data, std::span<std::byte> response = {});

    Counts counts;

  private:
    struct Request {
        Kind kind;
        std::uint8_t value;
        OSPRYBytes frame;
        std::span<std::byte> response;
        unsigned retries;
    };

    void transmit();
    void timedOut();
    void complete(std::uint8_t status, OSPRYBytes response = {});
    void receive();
    void parse();
    void handle(const TouchFrame& frame);
    void dropFragment();
    void lineFailed();

    OSPRYPinDevice& port_;
    OSPRYTransaction transaction_{port_, 1'000'000};
    Client* client_ = nullptr;
    bool enabled_ = false;

    std::optional<Request> request_;
    std::uint8_t sequence_ = 0;
    std::array<std::byte, 64> frame_{};
    TimerRunLoopEventSource response_timer_;

    TouchFrameParser parser_;
    RunLoopEventSource received_, line_state_;
    TimerRunLoopEventSource resynchronisation_timer_;
};
