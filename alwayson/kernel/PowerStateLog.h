#pragma once
// How long something has been in each of its states, and how often it came there.

#include "alwayson/kernel/reports.h"

/// Entering and reading are safe everywhere. A log that hasn't been set up ignores its states.
class PowerStateLog {
  public:
    struct Item {
        std::uint64_t microseconds = 0;
        std::uint32_t entries = 0;
    };
    static constexpr const char* off_on[] = {"OFF", "ON"};

    /// One state for each legend, beginning in the first. Without memory the log stays unused.
    void setUp(std::span<const char* const> legends);
    /// One state for each value of a falling list, and a last one for "off", in which it begins.
    void setUpValues(std::span<const std::uint32_t> values);
    /// Shows the log to the host. False for one that is unused.
    bool publish(const kor_report_name& name);

    /// Forgets the past, and counts one entry into the current state.
    void reset();
    void enter(std::uint32_t state);
    /// The state of the first value that isn't above this one, else of the last; 0 means "off".
    void enterValue(std::uint32_t value);
    /// Up to now.
    Item read(std::uint32_t state);

  private:
    std::uint64_t changed_at_ = 0;
    std::uint32_t current_ = 0;
    std::span<Item> items_;
    std::span<const char* const> legends_;
    std::span<const std::uint32_t> values_;
    kor_lasting_report report_;
};
