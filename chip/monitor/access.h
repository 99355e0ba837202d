#pragma once
// One access of the firmware to a device, from the exception that it caused.

#include "chip/device.h"
#include "chip/monitor/guest.h"

namespace chip::monitor {

class Access {
  public:
    /// The access that has brought the calling processor into its exception.
    Access();

    std::uint64_t address() const { return address_; }
    bool writes() const { return writes_; }
    /// The address isn't mapped; any other fault is none of a device's.
    bool reaches_a_device() const { return unmapped_; }

    /// Moves the value between the device and the firmware's registers. False when the instruction
    /// is none of those that arch/mmio.h uses.
    bool perform(Frame& frame, Device& device, std::uint64_t offset) const;

  private:
    bool perform_pair(Frame& frame, Device& device, std::uint64_t offset) const;

    std::uint64_t address_;
    bool decoded_; ///< by the processor: one register, no write-back
    bool writes_;
    bool unmapped_;
    unsigned bytes_;
    unsigned register_;
    bool signed_;
    bool wide_;
};

} // namespace chip::monitor
