#include "alwayson/OSPRY/sensors/InertialSensor.h"

#include <utility>

Gyro::Gyro() : InertialSensor(shifted_, gyro_kind) {}

OSPRY_SAMPLE_PATH void Gyro::takeSample(std::uint64_t time, std::int32_t temperature,
                                        const Axes& counts) {
    if (!acceptSample(time)) return;
    Axes axes = transform(counts);
    if (isCalibrated()) rescale(axes);
    publishSample(zeph::report::rotation, time, temperature, axes);
}

void Gyro::setPowerReason(PowerReason reason, bool on) {
    const std::uint32_t before =
        std::exchange(power_reasons_, on ? power_reasons_ | reason : power_reasons_ & ~reason);
    if (powerNotify && (before == 0) != (power_reasons_ == 0)) powerNotify(before == 0);
}

OSPRYResult Gyro::getProperty(std::uint32_t id, OSPRYRequest& request) {
    namespace p = zeph::property;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<Gyro> properties[] = {
        {p::range, 0, [](Gyro& s, R& r) { return s.answerRange(r); }},
        {p::choices, 0, [](Gyro& s, R& r) { return r.answerWords(s.getRanges().all()); }},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return InertialSensor::getProperty(id, request);
}

OSPRYResult Gyro::setProperty(std::uint32_t id, OSPRYRequest& request) {
    namespace p = zeph::property;
    using R = OSPRYRequest;
    static constexpr OSPRYHandler<Gyro> properties[] = {
        {p::range, 4, [](Gyro& s, R& r) { return s.setRange(r.word()); }},
        {p::power_notify, 4,
         [](Gyro& s, R& r) {
             s.setPowerReason(host_asks, r.word() != 0);
             return OSPRY_OK;
         }},
        // Hosts send these to both sensors.
        {p::auxiliary_rate, 0, [](Gyro&, R&) { return OSPRY_OK; }},
        {p::timing, 0, [](Gyro&, R&) { return OSPRY_OK; }},
    };
    if (const OSPRYResult refusal = checkLocked(id, "Gyro", 91)) return refusal;
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return InertialSensor::setProperty(id, request);
}
