#pragma once
// The elevation and the step count at any time of the last half minute.

#include "alwayson/motion/core/VQRing.h"
#include "alwayson/motion/core/records.h"

#include <algorithm>
#include <optional>

class VQHistory : public VQRing<VQTimedValue, 16> {
  public:
    /// Nothing for a time more than half a second after the newest entry.
    std::optional<float> valueAt(std::uint64_t time) const {
        if (empty() || vq::age(time, newest().time) > vq::one_second / 2) return std::nullopt;
        if (time <= oldest().time) return oldest().value;
        for (std::size_t i = 1; i < size(); ++i) {
            const VQTimedValue &from = (*this)[i - 1], &to = (*this)[i];
            if (time < to.time)
                return std::lerp(from.value, to.value,
                                 vq::seconds_in(time - from.time) /
                                     vq::seconds_in(to.time - from.time));
        }
        return newest().value;
    }
};

class VQStepHistory : public VQRing<VQStepRecord, 16> {
  public:
    /// A pass's steps are taken to be evenly spaced.
    std::optional<std::uint32_t> stepsAt(std::uint64_t time) const {
        if (empty() || vq::age(time, newest().time) > vq::one_second / 2) return std::nullopt;
        for (const VQStepRecord& pass : *this) {
            if (pass.time <= time) continue;
            if (time < pass.start) return pass.count - pass.steps;
            const std::uint64_t to_come =
                (pass.time - time) * (std::max(pass.steps, 1u) - 1) / (pass.time - pass.start);
            return pass.count - static_cast<std::uint32_t>(to_come);
        }
        return newest().count;
    }
};
