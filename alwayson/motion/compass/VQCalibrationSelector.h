#pragma once
// Chooses among the recent fits of the compass. Fits that agree support each other.

#include "alwayson/motion/core/VQRing.h"
#include "alwayson/motion/core/records.h"

class VQCalibrationSelector {
  public:
    struct Estimate {
        VQCalibration fit;
        std::uint64_t time = 0;
    };

    /// True when the current estimate has changed.
    bool offer(const Estimate& estimate);
    /// Forgets the history, and keeps the current estimate only until any other comes.
    void doubt();

    bool hasEstimate() const { return fCurrent.fit.level != vq::CalibrationLevel::none; }
    const Estimate& current() const { return fCurrent; }

  private:
    static constexpr std::size_t history = 15;
    /// The best of the fits that agree with one, and how many those are.
    struct Group {
        const Estimate* best;
        int count;
    };

    bool remember(const Estimate& estimate);
    Group groupOf(std::size_t index) const;
    bool isBetterSupported(const Group& group) const;
    bool outweighsCurrent(const Group& group) const;
    bool adopt(const Group& group);

    VQRing<Estimate, history> fHistory;
    std::uint64_t fNextGroupTime = 0;
    Estimate fCurrent;
    int fSupport = 0; ///< the count of its group
};
