#pragma once
// What the proximity service and its host tell each other. Everything is little-endian. Distances
// are millimetres and rates thousands of counts a second; a normalised rate is that of one channel
// of weight 1.

#include <array>
#include <cstddef>
#include <cstdint>

namespace zeph::proximity {

enum class Mode : std::uint8_t {
    off,
    standby,
    monitor,
    active,
    triggered, ///< the service's own choice, like the next
    high_frequency,
    low_power,
    packet,
    special = 15,
};

inline constexpr std::uint32_t serial_number_property = 62;
inline constexpr float farthest = 300; ///< also stands for "nothing there"

/// Feature reports. Requests and answers begin with this byte.
namespace feature {
enum : std::uint8_t {
    alternate_timing_enable = 0x40,
    gain_control,
    normal_timing,
    alternate_timing,
    oscillator_channel,
    recalibration_enable,
    integration,
    channel_map,
    spread_override_enable,
    oscillator_channel_count,
    module_identification,
    test_identification,
    trim_enable,
    gain_mode_count,
    part_identification,
    window,
    mode,
    input_mask,
    force_state_report,
    status_form,
    temperature_compensation,
    diagnostic_throttle,
    simulated_windows = 0x60,
    coexistence,
    cross_talk = 0xa0,
    filter_reset,
    curve_x,
    curve_y,
    baseline_filter_enable,
    register_window = 0xb1,
    register_data,
    analytics_flush = 0xb4,
    verbose,
    state_override,
    calibration = 0xc0,
    derived_calibration,
    retired_calibration,
    front_end_calibration = 0xe0,
    serial_number,
    version = 0xf0,
    error_flags,
    error_counters,
    front_end_status,
};
} // namespace feature

/// How many cycles a scan takes, less one.
struct Timing {
    static constexpr std::uint32_t longest = 604;

    std::uint8_t exponent = 0, mantissa = 0;

    constexpr std::uint32_t value() const {
        return std::uint32_t{mantissa} << (exponent < 16 ? exponent : 16);
    }
    bool operator==(const Timing&) const = default;
};

struct GainControl {
    enum Kind : std::uint8_t { budget, adaptive, mask, budget_of_full_sets, host_map, kinds };

    Kind kind = adaptive;
    std::uint8_t parameter = 0;
};

struct SimulatedWindows {
    std::uint8_t enable, session_type, hertz, open_percent;
};

namespace cross_talk {
inline constexpr std::uint8_t single_point = 1 << 0, two_points = 1 << 1;
inline constexpr std::uint8_t report_filtered = 1 << 4; ///< in the scan's diagnostics
} // namespace cross_talk

namespace filter_reset {
inline constexpr std::uint8_t baseline = 1 << 0, minimum = 1 << 1;
} // namespace filter_reset

namespace error_flag {
inline constexpr std::uint16_t not_found = 1 << 0, validation = 1 << 1, calibration_header = 1 << 2,
                               uncalibrated = 1 << 3, calibration_sum = 1 << 5, trim = 1 << 6,
                               power = 1 << 7;
} // namespace error_flag

/// A byte each, which stops at 255. The last three aren't used.
enum ErrorCounter { write_errors, read_errors, bad_conditions, recalibration_errors, trim_errors };
using ErrorCounters = std::array<std::uint8_t, 8>;

// --- calibration ------------------------------------------------------------------------------

/// What the factory has measured. Its bytes sum to 0.
struct CalibrationBlock {
    static constexpr std::uint16_t mark = 0x7a7f;
    /// The first version of each level. There is none behind the last.
    static constexpr std::uint16_t levels[] = {512, 768, 1280};

    struct Target {
        float signal, measured_distance, distance;
    };
    struct Exposure {
        float total, signal;
    };

    std::uint16_t magic = mark, version = 0;
    std::uint8_t unused[4] = {};
    Target near_target{}, far_target{}, single_target{}; ///< behind the cover glass
    float dark_signal = 0;                               ///< of a dark target where "near" begins
    float unused_2 = 0;
    std::array<float, 4> gain_references{}, distance_references{}; ///< by oscillator channel
    float reference_distance = 0;
    float scale_signal = 0; ///< of the target whose excess is to count as 130
    float unused_3[2] = {};
    Exposure dim{}, bright{}; ///< one target in two lights; not normalised at level 1
    float unused_4 = 0;
    std::uint8_t station = 0, reference_step = 0, gain_mask = 0, unused_5 = 0;
    Exposure medium{}; ///< from level 2 on
    float unused_6 = 0;
    std::uint8_t window = 0; ///< at level 3
    std::uint8_t unused_7[6] = {}, balance = 0;
};
static_assert(sizeof(CalibrationBlock) == 144 && offsetof(CalibrationBlock, dim) == 100 &&
              offsetof(CalibrationBlock, window) == 136);

/// What the service makes of that. The defaults hold until the first valid block.
struct Calibration {
    std::uint16_t version = 0;
    std::uint8_t reference_step = 0, station = 2;
    std::array<float, 4> distance_offsets{}, gain_factors{1, 1, 1, 1};
    float single_point_rate = 14.7f, cross_talk_rate = 12.95f, cross_talk_distance = 9.054f;
    float dark_signal = 128.5f, scale_signal = 127;
    float dim_total = 283.4f, dim_signal = 282.1f, bright_total = 7155.3f, medium_total = 4008.1f;
    float bright_signal = 184.8f, medium_signal = 229;
    float weight = 0;
    std::uint8_t gain_mask = 0, level = 3, window = 2, unused = 0;
};
static_assert(sizeof(Calibration) == 88 && offsetof(Calibration, weight) == 80);

// --- the projector ----------------------------------------------------------------------------

/// From the camera.
struct CoexistencePacket {
    enum Event : std::uint8_t { session_off, session_on, window_close, window_open };

    std::uint64_t time = 0;
    std::uint16_t unused = 0;
    std::uint8_t session_type = 0;
    Event event = session_off;
    std::uint32_t duration = 0; ///< of a session's period, or of a window
};
static_assert(sizeof(CoexistencePacket) == 16);

struct [[gnu::packed]] CoexistenceSnapshot {
    std::uint8_t session_on, session_type, window_open;
    std::uint64_t session_on_at, session_off_at, opened_at, closed_at;
};
static_assert(sizeof(CoexistenceSnapshot) == 35);

// --- input reports; bit n of the input mask enables id 0xa0 + n -------------------------------

struct [[gnu::packed]] ReportHead {
    std::uint8_t id, sequence;
    std::uint16_t unused;
    std::uint32_t status;
    std::uint64_t scan_start;
};

struct [[gnu::packed]] StateReport {
    static constexpr std::uint8_t id = 0xa0;

    ReportHead head;
    std::uint16_t state, distance;
};

struct [[gnu::packed]] ScanReport {
    static constexpr std::uint8_t id = 0xa1;

    ReportHead head;
    float distance, raw_distance, normalised_signal, normalised_ambient, signal, ambient, total;
    std::uint8_t whole_channels, attenuated_channels, gain_mask, delay_step;
    std::uint32_t timing;
    std::uint16_t duration, frequency; ///< microseconds; tens of kilohertz
    std::uint32_t counts[6];           ///< the front end's 0, 3, 1, 4, 2 and 5
    std::uint8_t integration, trim, reference_phase, unused;
    float corrected_signal, reference, saturation;
    CoexistenceSnapshot coexistence;
    std::uint8_t subscribers;
};

/// A mean of samples, each weighted by its certainty.
struct Accumulator {
    float mean = 0, spread = 1e9f, sum = 0, weights = 0;
    std::int32_t count = 0;
};

namespace status {
enum : std::uint32_t {
    latched = 1 << 0,
    approach_active = 1 << 1,
    strong = 1 << 2,
    close = 1 << 3,
    strong_baseline = 1 << 4,
    raised = 1 << 5,
    lowered = 1 << 6,
    was_accumulating = 1 << 7,
    restarted = 1 << 9,
    plain_restart = 1 << 10,
    corrected_restart = 1 << 11,
    below = 1 << 12,
    accumulating = 1 << 13,
    well_above = 1 << 14,
    low_ratio = 1 << 15,
    high_ambient = 1 << 16,
    noisy = 1 << 17,
    not_quiet = 1 << 18,
    slot_marked = 1 << 19,
    throttled = 1 << 20,
    hold = 1 << 21,
    near = 1 << 22,
};
} // namespace status

/// The detector's figures, as it begins.
struct DetectorRecord {
    float noise = 1e9f;
    float baseline = 0, uncertainty = 1e9f; ///< of the signal without an object
    float noise_threshold = 1e9f;
    float excess = 0, entry_level = 200; ///< scaled
    float distance = farthest, near_threshold = 50, far_threshold = 100;
    float weight = 0;
    std::int32_t countdown = 1; ///< scans until the baseline is known; 0: it is being tracked
    Accumulator plain{}, corrected{};
    float saturation = 0, approach = 0;
    float confidence = 0; ///< the object's reflectance in percent
    std::uint32_t status = 0;
    float scaled_total = 0, minimum = 1e9f, packet_state = 0, filter_threshold = 0;
    float fitted_delay = 0; ///< nanoseconds
    float scale = 1;
};

struct [[gnu::packed]] DetectorReport {
    static constexpr std::uint8_t id = 0xa2;

    ReportHead head;
    std::array<std::byte, sizeof(DetectorRecord)> record;
};

struct [[gnu::packed]] RateReport {
    static constexpr std::uint8_t id = 0xa3;

    ReportHead head;
    float signal, ambient, total; ///< normalised
    float corrected_signal, corrected_ambient, corrected_total, saturation, scaled_total;
    std::uint8_t whole_channels;
};

struct [[gnu::packed]] GainReport {
    static constexpr std::uint8_t id = 0xa4;

    ReportHead head;
    std::uint8_t restarts, mask, step, ratio_is_valid;
    float budget, target, brightness, ratio;
    std::uint8_t step_is_unchanged;
};
static_assert(sizeof(StateReport) == 20 && sizeof(ScanReport) == 132 &&
              sizeof(DetectorReport) == 140 && sizeof(RateReport) == 49 &&
              sizeof(GainReport) == 37);

} // namespace zeph::proximity
