#pragma once
// A count that the host finds among the I/O reports.

#include "alwayson/kernel/reports.h"

#include <atomic>

class ReportedCounter {
  public:
    void publish(const char* group, const char* name) {
        const auto read = [](void* self, std::uint32_t, std::uint64_t*) -> std::uint64_t {
            return static_cast<ReportedCounter*>(self)->count_;
        };
        _kor_report_set_handler(&report_, {0, group, name}, read, this);
    }
    /// Safe everywhere.
    void add() { ++count_; }

  private:
    std::atomic<std::uint32_t> count_ = 0;
    kor_lasting_report report_;
};
