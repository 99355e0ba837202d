#pragma once
// The world around a coprocessor, as models see it. The same classes run natively and in the
// monitor.

#include "arch/mmio.h"

#include <cstdint>

namespace chip {

using arch::Word128;

/// A block of registers. Offsets count from the start of the window that the block was attached at.
class Device {
  public:
    virtual ~Device() = default;
    virtual std::uint64_t read(std::uint64_t offset, unsigned bytes) = 0;
    virtual void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) = 0;
    /// Paired accesses, for the blocks that move whole entries.
    virtual Word128 read128(std::uint64_t offset) { return {read(offset, 8), read(offset + 8, 8)}; }
    virtual void write128(std::uint64_t offset, Word128 value) {
        write(offset, 8, value.low);
        write(offset + 8, 8, value.high);
    }
};

/// Where a device reports an interrupt or any other level: an input of an interrupt controller,
/// say.
class Line {
  public:
    virtual ~Line() = default;
    virtual void set(bool level) = 0;
};

/// A model that has something to do at a certain time.
class Alarm {
  public:
    virtual ~Alarm() = default;
    virtual void ring() = 0;
};

class Clock {
  public:
    virtual ~Clock() = default;
    static constexpr std::uint64_t never = ~std::uint64_t{0};

    /// The counter that the firmware reads (24 MHz).
    virtual std::uint64_t now() = 0;
    /// Rings once, as soon as possible from `time` on. An alarm has one time: the latest that was
    /// set, or `never`.
    virtual void set_alarm(Alarm& alarm, std::uint64_t time) = 0;

    /// For HeldTime. Natively no time passes while a model runs, and these have nothing to do.
    virtual void hold() {}
    virtual void release() {}
};

/// While this lives, no coprocessor runs and no time passes on any clock: for a model's long
/// calculations, such as a frame's pixels, which real hardware does beside the firmware. May nest.
class HeldTime {
  public:
    explicit HeldTime(Clock& clock) : clock_(clock) { clock_.hold(); }
    ~HeldTime() { clock_.release(); }
    HeldTime(const HeldTime&) = delete;
    HeldTime& operator=(const HeldTime&) = delete;

  private:
    Clock& clock_;
};

} // namespace chip
