#pragma once
// A byte stream over a serial device, on one run loop. Each direction counts its opens, and the
// device has power while either is open. Only `transmit` is safe on other threads.

#include "alwayson/OSPRY/serial/OSPRYPinDevice.h"
#include "alwayson/OSPRY/serial/serial_trace.h"

class OSPRYSerialTransport {
  public:
    class Client {
      public:
        virtual void receive(OSPRYBytes bytes) = 0;
        virtual void transmitDone(OSPRYResult status) = 0;

      protected:
        ~Client() = default;
    };
    enum Property : std::uint32_t { line_rate = 0x2000000, no_power_vote };

    OSPRYSerialTransport(std::uint32_t index, Client& client, OSPRYPinDevice& device,
                         std::uint32_t baud)
        : traceIndex(index), client_(client), device_(device), baud_(baud) {}

    void start(RunLoop* loop);
    OSPRYResult setProperty(std::uint32_t id, std::uint32_t value);
    OSPRYResult getProperty(std::uint32_t id, std::uint32_t* value) const;

    /// The data must last until the client hears of the end; until then OSPRY_ERR_BUSY.
    OSPRYResult transmit(OSPRYBytes data, bool nonBlocking = false);

    void openReceive() { open(receiving_); }
    void closeReceive() { close(receiving_); }
    void openTransmit() { open(transmitting_); }
    /// A transmit in progress ends with OSPRY_ERR_ABORTED.
    void closeTransmit();

    /// For the events of a device: signals the RunLoopEventSource that is the context.
    static void relay(void* source) { static_cast<RunLoopEventSource*>(source)->signal(); }

    const std::uint32_t traceIndex;

  private:
    struct Direction {
        enum Number : std::uint32_t { transmit = 1, receive = 2 } number;
        void (OSPRYPinDevice::*on)(), (OSPRYPinDevice::*off)();
        std::uint32_t trace_event;
        std::uint8_t opens = 0;
        bool has_voted = false;
    };

    void open(Direction& direction);
    void close(Direction& direction);
    void referencePower(const Direction& direction, bool take);
    void traceStatistics(const Direction& direction) const;
    void reconfigure(std::uint32_t baud);
    void writeSome();
    void completeTransmit(OSPRYResult status);
    void readAll();

    static constexpr std::uint32_t stop_bits = 1;

    Client& client_;
    OSPRYPinDevice& device_;
    Direction transmitting_{Direction::transmit, &OSPRYPinDevice::transmitOn,
                            &OSPRYPinDevice::transmitOff, serial_trace::transmit_switched};
    Direction receiving_{Direction::receive, &OSPRYPinDevice::receiveOn,
                         &OSPRYPinDevice::receiveOff, serial_trace::receive_switched};
    std::uint32_t power_count_ = 0;
    std::uint32_t baud_;
    bool votes_ = true;
    RunLoopEventSource transmit_source_, receive_source_;
    bool busy_ = false, non_blocking_ = false;
    OSPRYBytes unsent_;
};
