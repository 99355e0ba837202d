#pragma once
// Shares the time between the kernel's events out among the tasks and the interrupts.

#include "rtxc/event_log.h"

#include <span>

class TaskAccount {
  public:
    struct sTaskTime {
        std::uint64_t time;  ///< in counts of the kernel's timestamps
        std::uint32_t slots; ///< events that were charged
    };

    /// A bucket for each task number, and the interrupts' behind them. Empties them.
    explicit TaskAccount(std::span<sTaskTime> buckets);

    /// Events in the order of their time. False for one that is skipped: it was never written, or
    /// its task has no bucket.
    bool Add(const rtxc::Event& event);
    std::uint64_t Total() const { return total_; }

  private:
    std::span<sTaskTime> tasks_;
    sTaskTime& interrupts_;
    sTaskTime* running_ = nullptr; ///< null before the first event
    std::uint32_t previous_ = 0;
    std::uint32_t nesting_ = 0;
    std::uint64_t total_ = 0;
};
