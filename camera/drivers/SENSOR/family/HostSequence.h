#pragma once
// The lists with which a sensor is booted: the host's signed ones, or those that the driver has.

#include "camera/common/HeapArray.h"

#include <array>
#include <cstdint>
#include <span>

namespace imx {

/// The command that ends each section of a host's sequence, unless it has one.
struct SequenceEndings {
    std::uint16_t reg;
    std::array<std::uint8_t, 3> commands;
};

/// Pairs of register and value, as CImageSensor::sendSensorConfig takes them.
struct PairList {
    const unsigned short* pairs = nullptr;
    std::size_t count = 0;
};

/// Certificate, patch and final list. They stay for good: a signed sequence belongs to its sensor.
class HostSequence {
  public:
    enum Section : std::uint8_t { certificate, patch, last, sections };

    /// A header of eight words, of which the second to the fourth are the sections' sizes; then
    /// these, three bytes for a write. False: they don't fit into it, or there is no memory.
    bool Take(std::span<const std::uint8_t> blob, const SequenceEndings& endings);
    explicit operator bool() const { return static_cast<bool>(pairs_); }
    PairList Get(Section section) const { return lists_[section]; }

  private:
    HeapArray<unsigned short> pairs_;
    std::array<PairList, sections> lists_;
};

} // namespace imx
