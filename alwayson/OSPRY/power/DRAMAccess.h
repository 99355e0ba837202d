#pragma once
// The host's memory has power only on demand, and a part of this image lies there: code that only
// the start needs. It is mapped while anybody holds access, and the hub does while the host runs.

#include "alwayson/OSPRY/core/RunLoop.h"
#include "alwayson/kernel/force_wake.h"

/// Puts a function into that segment. Whoever calls it holds access.
#ifdef FW_IMAGE
#define OSPRY_IN_DRAM [[gnu::section("_kor_dram"), gnu::noinline]]
#else
#define OSPRY_IN_DRAM
#endif

/// Thread context.
class DRAMAccess {
  public:
    /// Unmaps the segment, and follows the host's power state from now on.
    static void start();

    static void acquire();
    static void release();
    /// Holds the domain's watchdog off, or with `giveBack` lets it watch again, unless somebody
    /// else holds it off too.
    enum Holder : std::uint32_t { host_runs = 1 << 0, host_tests = 1 << 1 };
    static void holdPowerDomain(Holder holder, bool giveBack);
    static void powerStateChanged(std::uint32_t hostState);

    /// Where the segment is while it is mapped. Natively code can't move, and a page of address
    /// space stands in for it.
    static std::uintptr_t segment();

  private:
    static void setMapped(bool on);
};

/// Wakes the host's memory, and runs its callback with access held.
class DRAMRunLoopEventSource : public RunLoopEventSource {
  public:
    /// Anything but 0 stops the firmware.
    using AccessCallback = std::uint32_t (*)(void* context);
    static constexpr std::uint64_t patience = 500'000; ///< microseconds; later wakes are counted

    void init(AccessCallback callback, void* context);
    /// Does nothing unless the source is idle. On any thread.
    void request();
    /// Gives access back, or gives up a request.
    void release();
    bool isIdle() const { return state_ == State::idle; }

    bool autoRelease = false; ///< as soon as the callback returns

    // Counted over all sources.
    static inline std::uint32_t running = 0, timeouts = 0;

  private:
    enum class State : std::uint32_t { idle, requested, running };

    static void granted(void* source);
    static void timedOut(void* source);
    void run();

    kor_wake_request wake_{};
    kor_timer timeout_{};
    AccessCallback callback_ = nullptr;
    void* context_ = nullptr;
    State state_ = State::idle;
};

// The same through one source on the main run loop. A request while one is going on is ignored.
void OSPRY_dram_access_init(RunLoop* loop);
void OSPRY_dram_access_request(void (*callback)(void*), void* context, bool releaseAfter = false);
inline void OSPRY_dram_access_request_release(void (*callback)(void*), void* context) {
    OSPRY_dram_access_request(callback, context, true);
}
void OSPRY_dram_access_release();
