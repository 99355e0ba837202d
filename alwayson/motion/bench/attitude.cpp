// The attitude filter by itself, one update a row, without the field and without a bias.

#include "alwayson/motion/attitude/VQAttitudeFilter.h"
#include "alwayson/motion/bench/cost.h"
#include "arch/processor.h"
#include "chip/files.h"
#include "chip/surroundings/recording.h"

#include <cstdio>

namespace {

using chip::Recording;
struct Phase {
    double from, to;
};
// Seconds on the recording's own clock. Each phase runs from the first row at or after `from` up
// to, but not including, the first at or after `to`.
constexpr Phase at_rest[] = {{5, 12}, {61, 64}, {75, 80}, {103, 115}, {118, 134}};
constexpr Phase held[] = {{17, 19}, {22, 24}, {27, 29}, {32, 34},
                          {37, 39}, {42, 44}, {47, 49}, {52, 54}};
constexpr Phase before_spin{61, 64}, spin{65, 75};

VQVector narrowed(const chip::Vector3& v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
}

struct Run {
    // Sized before the clock starts, so that storing an attitude in the timed loop allocates
    // nothing.
    explicit Run(const Recording& recording) : rows(recording.rows), attitudes(rows.size()) {
        struct Input {
            VQVector rate, acceleration;
            std::uint64_t time;
        };
        std::vector<Input> inputs;
        // Times become microseconds plus one, because the source reads a gyroscope time of 0 as
        // "no sample yet": a row at 0 s gets 1, one at 0.01 s gets 10001.
        for (const Recording::Row& row : rows)
            inputs.push_back({narrowed(row.felt.rotation_rate * chip::degree),
                              narrowed(row.felt.acceleration),
                              static_cast<std::uint64_t>(1 + row.time * 1e6)});
        // 5000 / 10000 is 0, which the source raises to 1, so each gyroscope sample enters its
        // window of rates.
        VQMotionSource source(10'000);
        VQAttitudeFilter filter(source);
        VQQuaternion* attitude = attitudes.data();
        const std::uint64_t start = arch::counter();
        for (const Input& input : inputs) {
            // The step has to be taken before addGyro, which overwrites the rate and time that it
            // starts from. The first row yields no step and gets only the gravity update.
            if (const auto step = source.stepTo(input.rate, input.time)) filter.propagate(*step);
            source.addGyro(input.rate, input.time);
            source.addAccel(input.acceleration);
            filter.updateGravity();
            *attitude++ = filter.quaternion();
        }
        // An instruction takes a nanosecond.
        instructions =
            (arch::counter() - start) * 1'000'000'000 / arch::counter_frequency() / rows.size();
    }

    // The rows must be in order of time. A time after the last row gives rows.size().
    std::size_t row_at(double time) const {
        return static_cast<std::size_t>(
            std::ranges::lower_bound(rows, time, {}, &Recording::Row::time) - rows.begin());
    }
    // A sum is enough, since only its direction is used.
    chip::Vector3 gravity_in(std::size_t first, std::size_t end) const {
        chip::Vector3 sum;
        for (std::size_t i = first; i < end; ++i)
            sum = sum + rows[i].felt.acceleration;
        return sum;
    }
    // The length of `gravity` scales both arguments of atan2 alike and so cancels. Unlike an arc
    // cosine, this stays accurate for angles near zero.
    double degrees_off(std::size_t row, const chip::Vector3& gravity) const {
        const VQVector down = down_of(attitudes[row]);
        const chip::Vector3 estimate{down.x, down.y, down.z};
        return std::atan2(estimate.cross(gravity).length(), estimate.dot(gravity)) / chip::degree;
    }
    /// Against the mean of the 101 rows around each.
    double inclination_error(std::span<const Phase> phases) const {
        // A root mean square over the rows of all phases together, so longer phases weigh more.
        // Each phase needs 50 rows before it and after it. Without a row the result is 0 / 0,
        // which fails the caller's comparison.
        double squares = 0, count = 0;
        for (const Phase& phase : phases)
            for (std::size_t row = row_at(phase.from); row < row_at(phase.to); ++row, ++count)
                squares += std::pow(degrees_off(row, gravity_in(row - 50, row + 51)), 2);
        return std::sqrt(squares / count);
    }
    double tilt_in_spin() const {
        // Gravity comes from the rest before, as turning adds its own acceleration. It is a fair
        // reference only for a spin about the vertical.
        const chip::Vector3 gravity = gravity_in(row_at(before_spin.from), row_at(before_spin.to));
        double worst = 0;
        for (std::size_t row = row_at(spin.from); row < row_at(spin.to); ++row)
            worst = std::max(worst, degrees_off(row, gravity));
        return worst;
    }

    // Refers into the recording, which must outlive the run.
    const std::vector<Recording::Row>& rows;
    std::vector<VQQuaternion> attitudes;
    unsigned long instructions;
};

} // namespace

bool measure_attitude_filter() {
    const auto file = chip::read_file(MOTION_RECORDING);
    const Recording recording = file ? Recording::parse(*file) : Recording::modelled();
    const Run run(recording);
    const double rest = run.inclination_error(at_rest), tilt = run.tilt_in_spin();
    std::printf("%-46s %9s %9s\n",
                file ? "the attitude filter over a real recording"
                     : "the attitude filter over a modelled hand",
                "", file ? "open filter" : "(open filter, over a real recording)");
    std::printf("  %-44s %9.2f %9.2f\n", "inclination error at rest, degrees", rest, 0.12);
    std::printf("  %-44s %9.2f %9.2f\n", "while held", run.inclination_error(held), 0.27);
    std::printf("  %-44s %9.2f %9.2f\n", "largest tilt in the spin", tilt, 4.1);
    std::printf("  %-44s %9lu %9u   which keeps no covariance\n", "instructions an update",
                run.instructions, 253);
    // Only these two decide; the other rows are for reading. Anything below 0.125 prints as 0.12
    // or less.
    return rest < 0.125 && tilt < 4.1;
}
