#pragma once
// Keeps the trace, and hands it to the host: when that asks, or through a ring that it has lent.

#include "alwayson/OSPRY/core/OSPRYService.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "alwayson/OSPRY/profile/ProfileQueue.h"
#include "alwayson/OSPRY/profile/Profiler.h"
#include "kernel/link/host_buffer.h"

#include <string_view>

class ProfileService final : public OSPRYService {
  public:
    OSPRYResult init(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;

    // Safe everywhere.
    void enqueue(const OSPRYProfileRecord& entry);
    void kick();
    std::uint64_t timestamp() const;
    /// Stops the firmware from the service's run loop, so that the trace ends here.
    void panic() { panic_.signal(); }

    std::array<Profiler*, zeph::profile::slots> profilers{};
    bool discardOnSync = false; ///< a sync marker is then the only record in the queue

  private:
    /// Which entries of a configuration string count: those with a '+', or the others.
    enum class Phase { early = 1, usual = 2 };

    template <typename... Arguments>
    void tellProfilers(void (Profiler::*operation)(Arguments...), Arguments... arguments) {
        for (Profiler* const profiler : profilers)
            if (profiler) (profiler->*operation)(arguments...);
    }
    void resetProfilers() { tellProfilers(&Profiler::init); }
    bool applyConfigString(std::string_view text, Phase phase);
    std::uint32_t applyEntry(std::string_view entry, Phase phase);
    OSPRYResult configure(OSPRYRequest& request);
    OSPRYResult configureByText(OSPRYRequest& request);
    OSPRYResult exportConfiguration(OSPRYRequest& request);
    OSPRYResult readProfiler(OSPRYRequest& request);
    OSPRYResult readRecords(OSPRYRequest& request);
    OSPRYResult keepNewest(OSPRYRequest& request);
    OSPRYResult getFlushTime(OSPRYRequest& request);
    OSPRYResult setFlushTime(OSPRYRequest& request);
    OSPRYResult setHostRing(OSPRYRequest& request);
    void detachHostRing();
    void sync();
    void flush();
    void timerFired();
    std::optional<std::size_t> copyToHost();
    void writeToHost();

    std::optional<std::uint64_t> clock_offset_;
    ProfileQueue queue_;
    std::size_t threshold_ = 0; ///< more records than this go to the host's ring
    bool flag_ = false;         ///< only kept for the host

    RunLoopEventSource panic_;
    RunLoopEventSource kicked_; ///< interrupt handlers can't ask for the host's memory themselves
    DRAMRunLoopEventSource writer_;
    TimerRunLoopEventSource flush_timer_;
    std::optional<std::uint64_t> flush_deadline_;
    kor_host_buffer host_ring_{};
    std::size_t host_slots_ = 0;
};
