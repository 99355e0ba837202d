#pragma once
// A thread that runs the handlers of its event sources, one at a time. Everything else only signals
// them, so a service whose sources sit on one loop needs no lock.

#include "kernel/threads/workloop.h"
#include "kernel/time/timer.h"

struct RunLoopEventSource : kor_event_source {
    /// Asks to be run again unless it answers 0.
    using Handler = std::uint32_t (*)(void* context);
    using Callback = void (*)(void* context, RunLoopEventSource* source);

    /// Enabled, not pending, of the usual priority and on no loop.
    void init(Handler function, void* context);
    void prepare(Handler function, void* context) { init(function, context); }
    void initWithCallback(Callback function, void* context);
    /// The same for a member function without a result: `init<&Driver::drain>(this)`.
    template <auto method, typename Owner>
    void init(Owner* context) {
        init(
            [](void* self) {
                (static_cast<Owner*>(self)->*method)();
                return 0u;
            },
            context);
    }

    // Safe everywhere.
    /// KOR_ST_NOT_ACTIVE, and nothing else, while it is disabled.
    kor_status signal() { return _kor_workloop_signal(this); }
    void enable() { _kor_event_source_set_enabled(this, true); }
    void disableAndClear() { enabled = pending = 0; }
    void clearPending() { pending = 0; }

  private:
    Callback callback_ = nullptr;
    void* callback_context_ = nullptr;
};

struct RunLoop : kor_workloop {
    static constexpr std::uint64_t heartbeat_period = 100'000; ///< microseconds
    /// Sources that are initialised while this is set count their handlers' time.
    static inline bool keeps_statistics = false;

    static RunLoop* create(const char* name, void* stack, std::size_t stackSize,
                           std::uint32_t priority);
    /// With stack size 0 the boot context becomes the loop's thread, and has to run it.
    void init(const char* name, void* stack, std::size_t stackSize, std::uint32_t priority);

    /// Null on a thread that runs none.
    static RunLoop* current();
    void setCurrent() { _kor_workloop_set_current(this); }

    /// Stops the firmware when the source is on a loop already.
    void addEventSource(kor_event_source* source);
    kor_status addEventSourceUnchecked(kor_event_source* source) {
        return _kor_workloop_add_source(this, source);
    }
    void removeEventSource(kor_event_source* source) { _kor_workloop_remove_source(source); }

    /// Runs the loop on the calling thread, also from one of its handlers: any handler may run
    /// meanwhile. Another thread that sets the flag calls wake() afterwards.
    void runUntil(const volatile bool& flag);
    void wake() { KOR_semaphore_signal(&work); }

    /// From now on the firmware stops when this loop doesn't turn for a period.
    void enableHeartbeat();
    /// Around work that blocks a loop for long. Pauses nest.
    static void pauseHeartbeat();
    static void resumeHeartbeat();
};

/// Signalled by its timer.
struct TimerRunLoopEventSource : RunLoopEventSource {
    TimerRunLoopEventSource() { initTimer(); }

    void initTimer();
    /// Enables the source and arms the timer with the interval.
    void start();
    /// Periodic unless the period is 0; then once, after the delay.
    void arm(std::uint64_t delay, std::uint64_t period);
    void stop();
    /// Stops, and forgets an expiry that hasn't been served.
    void cancel();
    /// For a handler that had to wait: whether nobody has stopped the timer, or started it anew,
    /// since it ran out.
    bool isOver() const { return enabled && timer_.link.previous == nullptr; }

    std::uint64_t interval = 0; ///< microseconds
    bool periodic = false;

  protected:
    kor_timer timer_{};
};

/// The same, but an interval of 0 needs no timer.
struct DelayedRunLoopEventSource : TimerRunLoopEventSource {
    void trigger();
};

/// Signalled by every message of the host on a kernel endpoint.
struct EndpointRunLoopEventSource : RunLoopEventSource {
    void init(std::uint32_t endpoint, Handler function, void* context);
    /// Waits until the host has started the endpoint, then listens to it.
    void attach();

    std::uint32_t handle = 0;

  private:
    static std::uint32_t messageArrived(void* source, std::uint64_t message);
};
