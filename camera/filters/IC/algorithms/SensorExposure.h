#pragma once
// The exposure that a sensor really has, as far as that is known. A laser under it shines for as
// long. Times are time codes, exposures are in pixel clocks.

#include <array>
#include <cstdint>
#include <optional>

class SensorExposure {
  public:
    using u32 = std::uint32_t;
    using u64 = std::uint64_t;

    /// The sensor has been programmed anew, and has an exposure of its own. `errors` are those that
    /// its bus has counted.
    void Restart(u32 errors);
    void Write(u64 begun, u64 ended, u32 exposure, bool isTaken);
    /// A write may get lost after it has been queued. Until the next look at the bus's errors each
    /// counts as taken.
    void Check(u32 errors);

    /// The latest, if the sensor may not have it.
    std::optional<u32> Lost() const;
    /// The longest that the frame may have whose predecessor started then. Nothing: it isn't known.
    std::optional<u32> After(u64 start) const;

  private:
    struct Entry {
        u64 begun, ended;
        u32 exposure;
        bool isTaken, isChecked;
    };
    const Entry& Back(std::size_t age) const {
        return writes_[(count_ - 1 - age) % writes_.size()];
    }

    std::array<Entry, 8> writes_ = {};
    std::size_t count_ = 0;
    u32 errors_ = 0;
};
