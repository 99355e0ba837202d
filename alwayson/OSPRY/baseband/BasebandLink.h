#pragma once
// The link to the modem. Either side wakes the line, packets flow one at a time, and a handshake
// puts the line back to sleep. Only `enqueue` is safe off the link's run loop.

#include "alwayson/OSPRY/baseband/BasebandPacket.h"
#include "alwayson/OSPRY/serial/OSPRYSerialTransport.h"

#include <array>

class BasebandLink final : private OSPRYSerialTransport::Client {
  public:
    static constexpr std::uint32_t starts_disabled = 1 << 0, takes_no_power_votes = 1 << 1;

    /// Times are in microseconds. The transport's properties are the link's too.
    enum Property : std::uint32_t {
        handshake_timeout = 0x1020000,
        answer_delay,        ///< from the modem's wake line to our answer
        packet_gap,          ///< at least, between two packets
        woken_time,          ///< for which the line stays up when the modem has woken it
        longest_active_time, ///< when we have
        urgent_linger,       ///< after the last packet
        normal_linger,
        wake_retries, ///< before a packet is given up
        // Counters.
        wakes_started = 0x1020100,
        wakes_completed,
        wake_timeouts,
        packets_given_up,
        disables_while_waking,
        wakes_by_modem,
    };

    BasebandLink(std::uint32_t traceIndex, OSPRYPinDevice& device, std::uint32_t flags,
                 std::uint32_t baud)
        : device_(device), transport_(traceIndex, *this, device, baud), flags_(flags) {}

    void start(RunLoop* loop);
    /// Without these the link stays asleep. `received` completes for each frame, good or bad.
    void setPackets(BasebandPacket& received, BasebandPacket& control);
    OSPRYResult setProperty(std::uint32_t id, std::uint32_t value);
    OSPRYResult getProperty(std::uint32_t id, std::uint32_t* value);

    void enqueue(BasebandPacket& packet);
    /// Disabling aborts the packet that is on its way; the others wait.
    void setDisabled(bool on) { dispatch(on ? disable : enable); }
    bool isDisabled() const { return state_ == disabled; }
    std::uint32_t traceIndex() const { return transport_.traceIndex; }

  private:
    /// `active` follows our own wake, `kept_awake` the modem's.
    enum State : std::uint32_t {
        idle,
        waking,
        woken,
        active,
        kept_awake,
        sleeping,
        modem_sleeps,
        disabled,
    };
    enum Event : std::uint32_t {
        entry,
        packet_queued,
        modem_wakes, ///< by its line or by a control packet
        timer_expired,
        modem_leaves,
        packet_finished,
        enable,
        disable,
        wake_sent,
        sleep_sent,
    };
    using Action = void (*)(BasebandLink& link);
    struct Transition {
        State state;
        Event event;
        Action action;
    };
    static const Transition transitions[];

    void dispatch(Event event);
    template <Event event>
    void raise() {
        dispatch(event);
    }
    void enter(State state);
    std::uint32_t* valueOf(std::uint32_t id);
    std::uint32_t& operator[](Property id) { return *valueOf(id); }
    void trace(std::uint32_t event, std::uint32_t a = 0, std::uint32_t b = 0, std::uint32_t c = 0,
               std::uint32_t d = 0) const;
    void traceFrame(std::uint16_t event, const BasebandPacket& packet) const;

    // What the transitions are made of.
    void startTimer(Property time);
    void leaveFor(State state);
    void wakeIfNeeded();
    void wakeProgressed(Event event);
    void wakeTimedOut();
    void sendOrLinger();
    void sleepProgressed(Event event);
    void setPin(std::size_t index, OSPRYPinDevice::PinMode mode, std::uint32_t pull);
    void openLine();
    void closeLine();

    // Packets.
    void sendControl(zeph::modem::Control value, Action sent);
    void startNextPacket();
    void continuePacket() { transmitStep(OSPRY_OK); }
    void transmitStep(OSPRYResult status);
    void finishPacket(OSPRYResult status);
    void transmitDone(OSPRYResult status) override { transmitStep(status); }
    void receive(OSPRYBytes bytes) override;
    void deliver(bool isGood);

    OSPRYPinDevice& device_;
    OSPRYSerialTransport transport_;
    const std::uint32_t flags_;
    RunLoopEventSource queue_source_, pin_source_;
    DelayedRunLoopEventSource state_timer_, packet_timer_;

    State state_ = idle;
    std::uint32_t pending_ = 0; ///< a bit for each event that a handshake waits for
    std::uint32_t retries_left_ = 0;
    std::uint64_t active_until_ = 0;
    std::array<std::uint32_t, 8> settings_{50'000, 2000, 500, 50'000, 40'000, 0, 5000, 0};
    std::array<std::uint32_t, 6> counters_{};

    BasebandPacket *received_ = nullptr, *control_ = nullptr, *current_ = nullptr;
    BasebandPacketQueue queue_;
    Action control_sent_ = nullptr;
    OSPRYBytes unsent_; ///< of the current packet
    bool last_was_urgent_ = true;
    bool was_closed_ = false; ///< since bytes were last received
    std::uint64_t gap_end_ = 0;
};
