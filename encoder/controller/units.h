#pragma once

#include <cstdint>
#include <span>

#include "encoder/lowres/global_motion.h"

// Registers that both codecs' controllers write in the same way.
class EncoderUnits {
  public:
    // `registers` is where the encoder's register window begins.
    explicit EncoderUnits(uintptr_t registers_) : registers(registers_) {}

    void ResetChip() const;
    void Stop(uint32_t unit) const; // 0 to 2

    // Where the search starts in each of the frame's references. Bit 31 of a reference's control
    // word tells that the frame uses it.
    void program_async_gmv_params(std::span<const _globalMotionDetector_t, 2> detectors,
                                  std::span<const uint32_t> refCtrl, bool hasSixthUnit) const;

  private:
    uintptr_t registers;
};
