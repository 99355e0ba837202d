#pragma once
// Follows the dot projector's sessions and the windows in which it is dark, and finds the scans
// their places in those. Events may come from any thread. Times are microseconds.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/proximity/wire.h"

class QuentiTarsaCoexManager {
  public:
    /// The scan cycle runs whenever that timer is due.
    explicit QuentiTarsaCoexManager(TimerRunLoopEventSource& scanTimer) : timer_(scanTimer) {}

    /// The data callback for the camera's link.
    static void packetReceived(void* manager, const OSPRYReport& report);
    void sessionOn(std::uint8_t type, std::uint64_t time, std::uint64_t period);
    void sessionOff(std::uint8_t type, std::uint64_t time);
    void windowOpen(std::uint64_t time, std::uint64_t duration);
    void windowClose(std::uint64_t time);

    // --- for the scan cycle ---
    bool isOn() const { return read().session.on; }
    /// What the scans to come are like. Period 0: there are none.
    void setScans(std::uint64_t period, std::uint64_t duration);
    /// In a session: how long the next scan is to wait; nothing when that is until the next window.
    std::optional<std::uint64_t> plan() const;
    bool mayStart() const;
    /// Counts the scan, unless it has met the projector's light.
    bool accept(std::uint64_t start, std::uint64_t finish);
    zeph::proximity::CoexistenceSnapshot snapshot() const;

  private:
    struct State {
        struct {
            bool on = false;
            std::uint8_t type = 0;
            std::uint64_t on_at = 0, off_at = 0, period = 0;
        } session;
        struct {
            bool open = false;
            std::uint64_t opened_at = 0, closed_at = 0, closes_at = 0;
        } window;
        struct {
            std::uint64_t period = 0, start = 0, duration = 0;
            std::uint32_t done = 0;
        } scans;

        bool hasRoom(std::uint64_t now) const;
    };

    State read() const {
        const arch::IrqMask masked;
        return state_;
    }
    void runCycle() { timer_.enable(), timer_.signal(); }

    TimerRunLoopEventSource& timer_;
    State state_; ///< read and changed with interrupts masked
};
