#pragma once
// What has gone wrong with the front end, for the host to read. Safe everywhere.

#include "alwayson/proximity/wire.h"
#include "arch/processor.h"

class QuentiErrors {
  public:
    struct State {
        std::uint16_t flags = 0;
        zeph::proximity::ErrorCounters counters{};
    };

    void set(std::uint16_t flags) {
        const arch::IrqMask masked;
        state_.flags |= flags;
    }
    void clear(std::uint16_t flags) {
        const arch::IrqMask masked;
        state_.flags &= ~flags;
    }
    void count(zeph::proximity::ErrorCounter counter) {
        const arch::IrqMask masked;
        if (state_.counters[counter] != UINT8_MAX) ++state_.counters[counter];
    }
    State read() const {
        const arch::IrqMask masked;
        return state_;
    }

  private:
    State state_;
};
