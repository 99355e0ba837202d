#pragma once
// The machine's own interrupt controller (GICv3), as far as the monitor needs it: waking a core,
// and the generic timers. The firmware never sees it.

#include <cstdint>

namespace chip::monitor::interrupts {

enum class Source : std::uint32_t {
    wake = 0,            ///< another core has something for this one
    host_timer = 26,     ///< the monitor's own timer
    virtual_timer = 27,  ///< the guest's
    physical_timer = 30, ///< the guest's
    none = 1023,
};

/// Prepares the calling core to receive all sources.
void initialise(unsigned core);
void wake(unsigned core);
/// Takes the calling core's next pending interrupt. Its source stays quiet until finish().
Source take();
void finish(Source source);

} // namespace chip::monitor::interrupts
