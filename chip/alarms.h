#pragma once
// The alarms of models. There are few at a time, and most are set again before they ring.

#include "chip/device.h"

#include <algorithm>
#include <vector>

namespace chip {

class Alarms {
  public:
    void set(Alarm& alarm, std::uint64_t time) {
        std::erase_if(entries_, [&](const Entry& entry) { return entry.alarm == &alarm; });
        if (time != Clock::never) entries_.push_back({time, &alarm});
    }

    /// When the next one rings.
    std::uint64_t next() const {
        const auto first = std::ranges::min_element(entries_, {}, &Entry::time);
        return first == entries_.end() ? Clock::never : first->time;
    }

    /// An alarm may set itself and others anew meanwhile.
    void ring(std::uint64_t now) {
        const auto is_due = [now](const Entry& entry) { return entry.time <= now; };
        const auto due = std::ranges::count_if(entries_, is_due);
        for (std::ptrdiff_t rung = 0; rung < due; ++rung) {
            const auto next = std::ranges::min_element(entries_, {}, &Entry::time);
            if (next == entries_.end() || !is_due(*next)) return;
            Alarm& alarm = *next->alarm;
            entries_.erase(next);
            alarm.ring();
        }
    }

  private:
    struct Entry {
        std::uint64_t time;
        Alarm* alarm;
    };
    std::vector<Entry> entries_;
};

} // namespace chip
