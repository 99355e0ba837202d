#pragma once
// What the firmware's rings of records have in common: one lock for all, and the rule when the host
// is told that it should read.

#include "graphics/core/reports.h"
#include "graphics/core/threads.h"

namespace graphics {

/// Claims the rings. Threads wait for that; who can't wait may find them taken.
class RingClaim {
  public:
    RingClaim();
    ~RingClaim() {
        if (taken_) KOR_lock_unlock(&kqoTraceLock);
    }
    RingClaim(const RingClaim&) = delete;
    RingClaim& operator=(const RingClaim&) = delete;

    explicit operator bool() const { return taken_; }
    bool may_wait() const { return may_wait_; }

  private:
    bool may_wait_;
    bool taken_;
};

constexpr std::uint32_t free_records(std::uint32_t read, std::uint32_t write) {
    return (read - write - 1) % wire::ring_size;
}

/// Publishes the record at the write index.
void advance(wire::RingControl& control);

/// Tells the host of a ring that runs full, once for each value of the host's read index.
class RingNotifier {
  public:
    void after_write(const wire::RingControl& control, bool in_any_case = false);

  private:
    static constexpr std::uint32_t low_water = 64, none = wire::ring_size;
    std::uint32_t told_at_ = none;
};

} // namespace graphics
