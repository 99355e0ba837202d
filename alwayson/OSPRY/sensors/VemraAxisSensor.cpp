#include "alwayson/OSPRY/sensors/VemraAxisSensor.h"

#include "arch/saturate.h"

#include <cstdlib>
#include <utility>

namespace {

constexpr char axis_sensor[] = "VemraAxisSensor";
constexpr float fixed_one = 65536;

template <typename Extremes, typename Value>
void widen(Extremes& extremes, Value value, bool isFirst) {
    extremes.least = isFirst ? value : std::min(extremes.least, value);
    extremes.most = isFirst ? value : std::max(extremes.most, value);
}

} // namespace

// --- samples ----------------------------------------------------------------------------------

OSPRY_SAMPLE_PATH VemraAxisSensor::Axes VemraAxisSensor::transform(const Axes& counts) const {
    if (!isCalibrated()) return counts;
    // Unsigned, so that what doesn't fit wraps.
    const auto term = [&](const Axes& row, std::size_t i) {
        return static_cast<std::uint32_t>(row[i]) *
               (static_cast<std::uint32_t>(counts[i]) - static_cast<std::uint32_t>(offsets[i]));
    };
    const auto product = [&](const Axes& row) {
        return static_cast<std::int32_t>(term(row, 0) + term(row, 1) + term(row, 2));
    };
    return {product(matrix_[0]), product(matrix_[1]), product(matrix_[2])};
}

OSPRY_SAMPLE_PATH void VemraAxisSensor::publishSample(std::uint16_t type, std::uint64_t time,
                                                      std::int32_t temperature, Axes axes,
                                                      std::uint32_t index, OSPRYBytes extra) {
    if (check) check->sampleArrived(time);
    if (controller.mode == SensorTestMode::overrides) applyOverrides(time, axes);
    const bool is_event = index == zeph::AxisSample::event;
    const auto number = static_cast<std::uint16_t>(is_event ? ++sequence[1] : sequence[0]);
    const zeph::AxisSample sample{number, index, axes[0], axes[1], axes[2], temperature};
    const OSPRYBytes payload[] = {OSPRY_bytes_of(sample), extra};
    controller.publish({.type = type, .value = number, .timestamp = time},
                       {payload, extra.empty() ? 1u : 2u}, is_event, OSPRY_report::keep);
    last_sample_time = time;
    if (keeps_statistics_) count(time, axes, index);
}

void VemraAxisSensor::count(std::uint64_t time, const Axes& axes, std::uint32_t index) {
    const bool is_first = statistics_.samples == 0;
    for (std::size_t i = 0; i < axes.size(); ++i)
        widen(statistics_.axes[i], axes[i], is_first);
    widen(statistics_.latency, static_cast<std::uint32_t>(OSPRY_get_current_timestamp() - time),
          is_first);
    const auto interval = static_cast<std::uint32_t>(time - std::exchange(counted_at_, time));
    if (is_first)
        statistics_.interval = {UINT32_MAX, 0};
    else
        widen(statistics_.interval, interval, false);
    ++(index == zeph::AxisSample::event ? statistics_.events : statistics_.samples);
}

// --- the test mode that overrides values ------------------------------------------------------

void VemraAxisSensor::Override::set(const Wire& wanted) {
    if (wanted.type == Wire::off) enabled = false;
    if (wanted.type == Wire::on)
        *this = {true, wanted.operation, static_cast<float>(wanted.value) / fixed_one,
                 wanted.noise};
}

float VemraAxisSensor::Override::apply(float original) const {
    float given = value;
    if (noise != 0) {
        const std::int64_t random = std::llabs(static_cast<std::int32_t>(OSPRY_random_next()));
        given += static_cast<float>(random % noise - noise / 2) / fixed_one;
    }
    if (operation == replace) return given;
    if (operation == add) return original + given;
    return operation == multiply ? original * given : original;
}

void VemraAxisSensor::applyOverrides(std::uint64_t& time, Axes& axes) const {
    for (std::size_t i = 0; i < axes.size(); ++i)
        if (const Override& rule = axis_overrides_[i]; rule.enabled)
            axes[i] = arch::saturate<std::int32_t>(
                rule.apply(static_cast<float>(axes[i]) / fixed_one) * fixed_one);
    if (time_override_.enabled) time += arch::saturate<std::uint32_t>(time_override_.apply(0));
}

OSPRYResult VemraAxisSensor::prepareTestMode(SensorTestMode from, SensorTestMode to,
                                             const OSPRYRequest& request) {
    if (to != SensorTestMode::overrides) return UmbelSensor::prepareTestMode(from, to, request);
    struct [[gnu::packed]] Rules {
        std::uint32_t mode;
        std::uint8_t has_seed;
        std::uint32_t seed;
    };
    using Wires = std::array<Override::Wire, 4>; // time, x, y, z
    if (request.data.size() != sizeof(Rules) + sizeof(Wires))
        return OSPRY_fail(axis_sensor, 247, OSPRY_ERR_BAD_ARGUMENT);
    if (const auto rules = request.read<Rules>(); rules.has_seed) OSPRY_random_seed(rules.seed);
    const auto wires = request.read<Wires>(sizeof(Rules));
    time_override_.set(wires[0]);
    for (std::size_t i = 0; i < 3; ++i)
        axis_overrides_[i].set(wires[1 + i]);
    return OSPRY_OK;
}

// --- properties -------------------------------------------------------------------------------

/// Kind 0 is a matrix alone. Kind 1 has the range before it at which it was measured.
OSPRYResult VemraAxisSensor::setOrientation(std::int32_t kind, OSPRYRequest& request,
                                            std::size_t matrixOffset) {
    if (kind <= orientation_kind_) return OSPRY_fail(axis_sensor, 100, OSPRY_OK);
    if (kind > 1) return OSPRY_fail(axis_sensor, 115, OSPRY_ERR_BAD_ARGUMENT);
    if (request.data.size() < matrixOffset + sizeof matrix_)
        return OSPRY_fail(axis_sensor, kind == 1 ? 109 : 104, OSPRY_ERR_BAD_ARGUMENT);
    const std::uint32_t range = kind == 1 ? request.word(1) : 0;
    if (range != 0)
        if (const OSPRYResult result = setReferenceRange(range))
            return OSPRY_fail(axis_sensor, 120, result);
    matrix_ = request.read<decltype(matrix_)>(matrixOffset);
    orientation_kind_ = kind;
    host_matrix_ = range != 0 ? HostMatrix::with_range : HostMatrix::alone;
    return OSPRY_OK;
}

OSPRYResult VemraAxisSensor::getOrientation(OSPRYRequest& request) {
    std::uint32_t range = 0;
    if (const OSPRYResult result = getRange(&range)) return OSPRY_fail(axis_sensor, 36, result);
    request.answer(orientation_kind_);
    request.answer(range);
    return request.answer(matrix_);
}

OSPRYResult VemraAxisSensor::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using namespace zeph::property;
    using S = VemraAxisSensor;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<S> properties[] = {
        {matrix, 36, [](S& s, R& r) { return r.answer(s.matrix_); }},
        {vector, 12, [](S& s, R& r) { return r.answer(s.vector_); }},
        {orientation, 0, OSPRY_method<&S::getOrientation>},
        {statistics_enabled, 4, [](S& s, R& r) { return r.answerWord(s.keeps_statistics_); }},
        {statistics, 0, [](S& s, R& r) { return r.answer(s.statistics_); }},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return UmbelSensor::getProperty(id, request);
}

OSPRYResult VemraAxisSensor::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using namespace zeph::property;
    using S = VemraAxisSensor;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<S> properties[] = {
        {matrix, 0, [](S& s, R& r) { return s.setOrientation(0, r, 0); }},
        {orientation, 4,
         [](S& s, R& r) {
             const auto kind = r.read<std::int32_t>();
             return s.setOrientation(kind, r, kind == 1 ? 8 : 4);
         }},
        {vector, 12,
         [](S& s, R& r) {
             s.vector_ = r.read<Axes>();
             return OSPRY_OK;
         }},
        {statistics_enabled, 4,
         [](S& s, R& r) {
             s.keeps_statistics_ = r.word() != 0;
             return OSPRY_OK;
         }},
        {statistics, 0,
         [](S& s, R&) {
             s.statistics_ = {};
             return OSPRY_OK;
         }},
    };
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return UmbelSensor::setProperty(id, request);
}
