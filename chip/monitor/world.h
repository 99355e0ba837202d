#pragma once
// The world around the coprocessors does one thing at a time: whoever runs code of a device model
// or of a host driver holds the world. The host's core gives it up in pause() only. So models and
// drivers need no locks, and run here as they do in one Linux process.

#include <atomic>
#include <cstdint>

namespace chip::monitor::world {

void enter();
void leave();

class Turn {
  public:
    Turn() { enter(); }
    ~Turn() { leave(); }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
};

// Held time (chip::HeldTime). The machine's counter runs on during a hold, so every processor sets
// its virtual counter back by the sum of all holds, and moves its physical timers forward.

/// For whoever has the world. True for the outermost hold, and for its release.
bool hold_time();
bool release_time();
bool time_is_held();
/// Brings the calling processor's counter and timers up to date. enter() does it, too.
void catch_up();
/// The virtual counter, which stands still during a hold.
std::uint64_t now();

/// On the host's core: lets everybody else go on, until a coprocessor has reached a device or a
/// short time has passed.
void pause();
/// The same for a loop that rings no alarms. One that is overdue would end every pause at once, and
/// the others would never get their turn.
void pause_without_alarms();
/// For measurements, in place of pause(): only the time or call_host() ends it. A processor whose
/// turn the host cuts short counts the instructions of the others as its own.
void keep_still(std::uint64_t until);
void call_host();
/// Tells the host's core that there may be something new.
void changed();
/// The host's pause() ends at this time at the latest.
void wake_host_at(std::uint64_t time);

} // namespace chip::monitor::world
