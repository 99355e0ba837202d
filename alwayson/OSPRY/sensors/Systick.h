#pragma once
// Ticks for code that has to run periodically: in step with the accelerometer's batches while those
// come often enough, which saves a wake-up, and otherwise by a timer. A watchdog can stop the
// firmware when a client isn't served any more. Times are microseconds.

#include "alwayson/OSPRY/core/OSPRYService.h"

#include <array>

class Systick;
class SystickUser;

/// One user's place in the service. On the service's run loop.
class SystickClient {
  public:
    enum class Mode : std::uint32_t { off, aligned, own_timer };
    struct Settings {
        std::uint64_t period = 0;
        bool periodic = true;
        Mode fallback =
            Mode::own_timer;    ///< while the batches are too rare; `aligned` waits for them
        bool lateTicks = false; ///< the first batch after a change ticks, due or not
        bool watchdog = false;
    };
    static constexpr std::uint64_t watchdog_time = 2'000'000;

    /// The first tick is due a period from now.
    void start(const Settings& settings);
    void stop();
    /// How often the source's batches come; 0: not at all.
    void setInterval(std::uint32_t interval);
    /// The next tick is due a period after this time.
    void setReference(std::uint64_t time);

    Mode mode() const { return mode_; }

  private:
    friend class Systick;

    void attach(std::uint8_t index, RunLoop* loop);
    void updateDeadline();
    void tick(std::uint64_t time);
    void timerExpired();
    void batchArrived(std::uint64_t time);
    void petWatchdog();
    void watchdogExpired();

    SystickUser* user_ = nullptr; ///< null: free
    const OSPRYServiceRecord* source_ = nullptr;
    Settings settings_{};
    Mode mode_ = Mode::off;
    bool running_ = false, late_tick_pending_ = false, watchdog_enabled_ = true;
    std::uint8_t index_ = 0;
    std::uint32_t source_interval_ = UINT32_MAX;
    std::uint64_t base_ = 0, deadline_ = 0, last_batch_ = 0;
    TimerRunLoopEventSource timer_, watchdog_;
};

class SystickUser {
  public:
    virtual void tick(std::uint64_t time) = 0;
    virtual void modeChanged(SystickClient::Mode) {}

    SystickClient* client = nullptr; ///< once it has been added

  protected:
    ~SystickUser() = default;
};

class Systick final : public OSPRYService {
  public:
    /// Stops the firmware when the service isn't listed.
    static Systick& get();
    /// Gives the user one of eight places, for good, unless it has one. False when there is no
    /// accelerometer to keep step with.
    static bool addClient(SystickUser* user);

    /// No watchdog runs while any reason, a bit's number, is set.
    void pause(std::uint32_t reason, bool on);

    void start(RunLoop* loop) override;
    void notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                const void* sender) override;
    void handleNotification(std::uint64_t code, OSPRYBytes data, const void* sender) override;

  private:
    std::array<SystickClient, 8> clients_;
    std::uint32_t pauses_ = 0;
};
