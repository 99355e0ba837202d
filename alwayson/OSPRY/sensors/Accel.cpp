#include "alwayson/OSPRY/sensors/InertialSensor.h"

#include <cstdlib>

Accel::Accel() : InertialSensor(filtered_, accel_kind) {}

/// The device may have been turned since the last sample, which the next ones must not show.
OSPRYResult Accel::preparePower(bool) {
    filtered_.resetFilters();
    detector_.since = 0;
    return OSPRY_OK;
}

OSPRY_SAMPLE_PATH void Accel::takeSample(std::uint64_t time, std::int32_t temperature,
                                         const Axes& counts) {
    const bool is_accepted = acceptSample(time);
    // After a pause, filtered samples must not show how the device lay before it.
    if (!is_accepted || !isCalibrated()) filtered_.resetFilters();
    if (!is_accepted) {
        detector_.since = 0;
        return;
    }
    Axes axes = transform(counts);
    if (isCalibrated()) {
        for (std::int32_t& value : axes)
            value /= 1000;
        rescale(axes);
    }
    publishSample(zeph::report::acceleration, time, temperature, axes);

    for (OSPRYServiceClient* const client : std::span(external_.data(), external_count_)) {
        const zeph::FastPathSample fast{.sample = {static_cast<std::uint16_t>(sequence[0]), 0,
                                                   axes[0], axes[1], axes[2], temperature}};
        if (host_runs_ && client->kind == zeph::OpenClient::ping_pong)
            client->pingPong.write(time, OSPRY_bytes_of(fast));
    }
    if (detector_.on && detectsMotion(time, axes))
        publishSample(zeph::report::acceleration, time, temperature, axes, zeph::AxisSample::event);
}

// --- ping-pong clients ------------------------------------------------------------------------

OSPRYResult Accel::openClient(OSPRYServiceClient* client) {
    if (external_count_ == external_.size()) return OSPRY_ERR_BUSY;
    external_[external_count_++] = client;
    return OSPRY_OK;
}

OSPRYResult Accel::closeClient(OSPRYServiceClient* client) {
    const auto first = external_.begin();
    external_count_ =
        static_cast<std::size_t>(std::remove(first, first + external_count_, client) - first);
    return OSPRY_OK;
}

OSPRYResult Accel::setPropertyByName(const char*, OSPRYRequest& request) {
    const auto first = external_.begin(), last = first + external_count_;
    return std::find(first, last, request.sender) != last ? OSPRY_OK : OSPRY_ERR_NOT_FOUND;
}

// --- the motion detector ----------------------------------------------------------------------

bool Accel::detectsMotion(std::uint64_t time, const Axes& axes) {
    const bool is_still = std::ranges::all_of(
        axes, [this](std::int64_t value) { return std::llabs(value) < detector_.threshold; });
    if (is_still || detector_.since == 0) detector_.since = is_still ? 0 : time;
    return !is_still && time - detector_.since > detector_.duration;
}

OSPRYResult Accel::setMotionDetector(std::uint32_t mode, std::uint32_t threshold,
                                     std::uint32_t duration, const void* client) {
    if (mode > 1) return OSPRY_fail("Accel", 240, OSPRY_ERR_UNSUPPORTED);
    using Value = SensorClient::Value;
    SensorClientTable& clients = controller.clients;
    clients.set(Value::motion_threshold, mode == 1 ? threshold : 0, client);
    clients.set(Value::motion_duration, mode == 1 ? duration : 0, client);
    detector_ = {};
    if (mode == 1)
        detector_ = {true,
                     static_cast<std::int32_t>(clients.minimum(Value::motion_threshold, false)),
                     clients.minimum(Value::motion_duration, false)};
    reconsiderMotionDetector();
    return OSPRY_OK;
}

void Accel::reconsiderMotionDetector() {
    if (detector_.threshold == 0) detector_.on = false;
    if (samplePeriod() != 0 || !detector_.on) setClientPeriod(0, nullptr);
}

void Accel::printState(std::uint32_t level, OSPRYTextStream& text) {
    InertialSensor::printState(level, text);
    if (level != 3) return;
    text.putField("motion-det: ", detector_.on).putField(" hw=", 0);
    text.putField(" thr=", static_cast<std::uint32_t>(detector_.threshold));
    text.putField(" time=", detector_.duration).endLine();
}

// --- properties -------------------------------------------------------------------------------

/// Kind 1 brings a scale, kind 2 a base too.
OSPRYResult Accel::setTiming(OSPRYRequest& request) {
    const std::uint32_t kind = request.word();
    if (kind != 1 && kind != 2) return OSPRY_fail("Accel", 176, OSPRY_ERR_BAD_ARGUMENT);
    const Timing wanted{request.word(1), kind == 2 ? request.word(2) : timing.base};
    if (wanted.scale == 0 || wanted.base == 0 || !request.hasWord(kind))
        return OSPRY_fail("Accel", kind == 1 ? 163 : 169, OSPRY_ERR_BAD_ARGUMENT);
    timing = wanted;
    return OSPRY_OK;
}

OSPRYResult Accel::getProperty(std::uint32_t id, OSPRYRequest& request) {
    namespace p = zeph::property;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<Accel> properties[] = {
        {p::auxiliary_rate, 0,
         [](Accel& s, R& r) {
             std::uint32_t rate = 0;
             const OSPRYResult result = s.getAuxRate(&rate);
             return result != OSPRY_OK ? result : r.answerWord(rate);
         }},
        {p::range, 0, [](Accel& s, R& r) { return s.answerRange(r); }},
        {p::timing, 0,
         [](Accel& s, R& r) { return r.answerWord(s.timing.scale * s.timing.base / 100); }},
        {p::choices, 0, [](Accel& s, R& r) { return r.answerWords(s.getPeriodList().all()); }},
        {p::auxiliary_rates, 0,
         [](Accel& s, R& r) { return r.answerWords(s.getAuxRates().all()); }},
        {p::fast_path_size, 0,
         [](Accel&, R& r) { return r.answerWord(sizeof(zeph::FastPathSample)); }},
        {p::motion_detector, 0,
         [](Accel& s, R& r) {
             const std::uint32_t words[] = {s.detector_.on,
                                            static_cast<std::uint32_t>(s.detector_.threshold),
                                            s.detector_.duration, 0};
             return r.answerWords({words, s.detector_.on ? 4u : 1u});
         }},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return InertialSensor::getProperty(id, request);
}

OSPRYResult Accel::setProperty(std::uint32_t id, OSPRYRequest& request) {
    namespace p = zeph::property;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<Accel> properties[] = {
        {p::interval, 4,
         [](Accel& s, R& r) {
             s.setClientPeriod(r.word(), r.sender);
             s.reconsiderMotionDetector();
             return OSPRY_OK;
         }},
        {p::auxiliary_rate, 4, [](Accel& s, R& r) { return s.setAuxRate(r.word()); }},
        {p::range, 4, [](Accel& s, R& r) { return s.setRange(r.word()); }},
        {p::detect_motion, 8,
         [](Accel& s, R& r) { return s.setMotionDetector(1, r.word(), r.word(1), r.sender); }},
        {p::timing, 8, OSPRY_method<&Accel::setTiming>},
        {p::motion_detector, 4,
         [](Accel& s, R& r) {
             if (r.word() == 1 && !r.hasWord(2)) return OSPRY_ERR_BAD_ARGUMENT;
             return s.setMotionDetector(r.word(), r.word(1), r.word(2), r.sender);
         }},
    };
    if (const OSPRYResult refusal = checkLocked(id, "Accel", 111)) return refusal;
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return InertialSensor::setProperty(id, request);
}
