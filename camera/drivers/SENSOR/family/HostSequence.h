#pragma once
// A signed boot sequence that the host has loaded for a sensor.

#include "camera/drivers/SENSOR/family/RegisterList.h"

namespace imx {

/// Certificate, patch and final list. They stay for good: a signed sequence belongs to its sensor.
class HostSequence {
  public:
    enum Section : std::uint8_t { certificate, patch, last, sections };

    /// A header of eight words, of which the second to the fourth are the sections' sizes; then
    /// these, three bytes for a write. Each gets room for `spare` more. With `aligned` a section
    /// begins where its size says, not behind the last whole write. False: they don't fit into the
    /// blob, or there is no memory.
    bool Take(std::span<const std::uint8_t> blob, std::size_t spare, bool aligned);
    explicit operator bool() const { return static_cast<bool>(pairs_); }
    const void* memory() const { return pairs_.get(); }
    PairList Get(Section section) const {
        return {pairs_.get() + 2 * lists_[section].first, lists_[section].count};
    }

    // --- before the first boot, the driver completes it ---
    bool EndsWith(Section section, std::uint16_t reg) const;
    /// Drops the last write if it is to that register.
    void Drop(Section section, std::uint16_t reg) {
        lists_[section].count -= EndsWith(section, reg);
    }
    void Add(Section section, Script writes);

  private:
    struct List {
        std::size_t first = 0, count = 0;
    };
    HeapArray<unsigned short> pairs_;
    std::array<List, sections> lists_ = {};
};

} // namespace imx
