#pragma once

#include "encoder/lowres/global_motion.h"

#include <cstdint>
#include <span>

/// Registers that both codecs' controllers write in the same way.
class EncoderUnits {
  public:
    /// `registers` is where the encoder's register window begins.
    explicit EncoderUnits(std::uintptr_t registers_) : registers(registers_) {}

    void ResetChip() const;
    void Stop(std::uint32_t unit) const; ///< 0 to 2

    /// Where the search starts in the first two of the frame's references. Their control words say
    /// which those are; bit 31 tells that the frame uses it.
    void program_async_gmv_params(std::span<const _globalMotionDetector_t, 2> detectors,
                                  std::span<const std::uint32_t> refCtrl, bool hasSixthUnit) const;

  private:
    std::uintptr_t registers;
};
