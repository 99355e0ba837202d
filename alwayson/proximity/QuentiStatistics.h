/*
 * Offers typed keys and calls for the service's distributions and counters, all sent through one
 * extension attached to that service.
 */
#pragma once
// The proximity service's analytics. Thread-safe.

#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"
#include "alwayson/proximity/detector/QuentiDetector.h"

class QuentiStatistics {
  public:
    enum Key : std::uint32_t {
        // The keys count up from here to 31, so one inserted in the middle would renumber those
        // after it.
        filter_reset = 20,
        quiet_latch,
        other_latch,
        noisy_scan,
        packet_baseline,
        time_to_trigger, ///< milliseconds
        baseline_at_reset,
        reference_drift, ///< percent
        plain_samples,
        corrected_samples,
        plain_samples_before_outlier,
        corrected_samples_before_outlier,
    };

    explicit QuentiStatistics(OSPRYService& service) { extension_.attach(&service); }

    void push(Key key, float value);
    void increment(Key key);
    void push(const QuentiDetector::Events& events);
    OSPRYResult flush();

  private:
    OSPRYResult send(std::uint32_t command, Key key, std::uint32_t number);

    // Must stay ahead of extension_, which is built on it: members are initialized in the order of
    // their declaration.
    OSPRYCobdExtension::Table table_{};
    OSPRYCobdExtension extension_{table_};
};
