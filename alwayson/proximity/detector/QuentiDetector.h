#pragma once
// Decides from the rates of each scan whether something is near. It follows the baseline, the
// signal that the cover glass returns by itself, and judges what a scan has beyond that. Knows
// neither the kernel nor the front end, and has no lock.

#include "alwayson/proximity/detector/calibration.h"

#include <optional>

class QuentiDetector {
  public:
    using Mode = zeph::proximity::Mode;

    /// Rates are normalised.
    struct Scan {
        std::uint64_t time = 0; ///< microseconds
        Mode mode = Mode::active;
        float signal = 0, ambient = 0, total = 0;
        float wholeAmbient = 0; ///< of all channels together
        float distance = zeph::proximity::farthest;
        float weight = 0;
        std::uint16_t duration = 10000;
        std::uint8_t integration = 8; ///< the emitter's time, in units of the time without it
        bool alternateTiming = true, spreadOverride = false;
        bool throttled = false; ///< it only watches for light, and decides nothing
    };
    /// What the scan cycle goes by.
    struct Result {
        bool wantsNormalTiming = false, noisy = false, hold = false, near = false;
        float distance = zeph::proximity::farthest;
    };
    /// For the analytics, since they were last taken.
    struct Events {
        bool noisyScan = false, quietLatch = false, otherLatch = false, resetRequested = false;
        /// The samples of an accumulation that has ended: plain, plain after an outlier, corrected,
        /// corrected after an outlier.
        std::array<std::optional<float>, 4> samples{};
    };

    QuentiDetector() { reload({}); }

    void reload(const zeph::proximity::Calibration& calibration);
    /// False, and nothing changes, for a scan that has no weight, no duration or a figure that is
    /// no number.
    bool detect(const Scan& scan);
    /// A plain threshold on the latest scan's signal, without a baseline.
    bool detectPacket();

    const zeph::proximity::DetectorRecord& record() const { return record_; }
    const quenti::SaturationCurve& curve() const { return curve_; }
    /// The latest scan's point.
    const quenti::SaturationCurve::Point& corrected() const { return corrected_; }

    bool filterEnabled = false;
    bool restartRequested = false, minimumResetRequested = true;
    Result result;
    Events events;

  private:
    /// The latest three values, and how they have moved.
    struct History {
        void push(float value);

        float latest = 0, before = 0;
        bool hasValues = false;
        float median = 0, rise = 0, riseStart = 0;
    };
    /// The mean confidence of each of the last seconds.
    struct Ring {
        static constexpr int size = 7, none = -1;

        void add(std::uint64_t now, float confidence);
        bool isQuiet() const;

        std::array<float, size> slots{};
        int current = 0, count = 0, marked = 0;
        std::uint64_t openedAt = 0;
    };
    /// Something has come right up to the glass, and may have left a mark on it.
    struct Approach {
        bool active = false, strong = false, close = false;
    };

    void mark(std::uint32_t bit, bool isSet = true);
    bool inActiveMode() const {
        return scan_.mode >= Mode::active && scan_.mode <= Mode::high_frequency;
    }
    void take(const Scan& scan);
    void decide();
    void measureExcess();
    void decideNear();
    void updateConfidence();
    void followApproach(bool quiet);
    void trackMinimum();
    void holdOn();
    void setResult();

    // The baseline's filter.
    void latch();
    void filterStep();
    void track();
    bool accumulate();
    bool restartFrom(const zeph::proximity::Accumulator& accumulator, std::uint32_t bit);
    void finishAccumulation(bool afterOutlier);

    zeph::proximity::DetectorRecord record_;
    quenti::SaturationCurve curve_;
    quenti::SaturationCurve::Point corrected_;
    float cross_talk_distance_ = 0, base_level_ = 0, minimum_excess_ = 0;

    Scan scan_;
    std::uint64_t previous_time_ = 0, hold_start_ = 0, approach_time_ = 0;
    bool near_ = false, was_near_ = false, low_ratio_ = false, high_ambient_ = false;
    bool noisy_ = false, below_ = true, accumulating_ = true, well_above_ = false, hold_ = false;
    History signals_, distances_;
    Ring ring_;
    Approach approach_;
};
