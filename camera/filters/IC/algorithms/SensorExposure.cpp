#include "camera/filters/IC/algorithms/SensorExposure.h"

#include <algorithm>
#include <utility>

void SensorExposure::Restart(u32 errors) {
    count_ = 0;
    errors_ = errors;
}

void SensorExposure::Write(u64 begun, u64 ended, u32 exposure, bool isTaken) {
    writes_[count_++ % writes_.size()] = {begun, ended, exposure, isTaken, false};
}

void SensorExposure::Check(u32 errors) {
    const bool hasFailed = std::exchange(errors_, errors) != errors;
    for (Entry& it : writes_) {
        if (!it.isChecked && hasFailed) it.isTaken = false;
        it.isChecked = true;
    }
}

std::optional<std::uint32_t> SensorExposure::Lost() const {
    return count_ != 0 && !Back(0).isTaken ? std::optional(Back(0).exposure) : std::nullopt;
}

/// One that was on its way when the frame started may hold for the next, or not yet.
std::optional<std::uint32_t> SensorExposure::After(u64 start) const {
    constexpr u64 onTheBus = 6000; // a millisecond: who writes doesn't wait for the bus
    u32 longest = 0;
    for (std::size_t age = 0; age < std::min(count_, writes_.size()); ++age) {
        const Entry& it = Back(age);
        if (it.begun >= start) continue;
        if (!it.isTaken) return std::nullopt;
        longest = std::max(longest, it.exposure);
        if (it.ended + onTheBus < start) return longest;
    }
    return std::nullopt;
}
