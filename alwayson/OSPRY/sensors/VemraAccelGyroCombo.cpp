#include "alwayson/OSPRY/sensors/VemraAccelGyroCombo.h"

#include <utility>

namespace {

/// 0 stands for no wish.
std::uint32_t shorter_of(std::uint32_t a, std::uint32_t b) {
    return a == 0 || b == 0 ? a + b : std::min(a, b);
}

} // namespace

void VemraAccelGyroCombo::adoptSensors(std::uint32_t rank) {
    accel.chip = gyro.chip = this;
    accel.record->rank = gyro.record->rank = static_cast<std::uint16_t>(rank);
}

void VemraAccelGyroCombo::tellPeriod(std::uint32_t period, std::uint32_t accelFactor,
                                     std::uint32_t gyroFactor) {
    sample_period = period;
    forEachEnabled([&](InertialSensor& sensor) {
        sensor.setSampleInterval(period, &sensor == &accel ? accelFactor : gyroFactor);
    });
}

void VemraAccelGyroCombo::chooseScale() {
    Calibration& c = calibration_;
    c.active = enabled_sensors == accelerometer ? c.accel_only : c.combined;
    accel.timing = gyro.timing = {c.active, c.base};
}

OSPRYResult VemraAccelGyroCombo::enable(Sensor sensor, bool on) {
    const std::uint32_t mask = on ? enabled_sensors | sensor : enabled_sensors & ~sensor;
    if (mask == 0) sample_period = 0;
    if (const OSPRYResult result = setEnabledSensors(mask)) return result;
    chooseScale();
    if (sensor == gyroscope && notifies_gyro_power) gyro.setPowerReason(Gyro::chip_asks, on);
    if (on)
        tellPeriod(sample_period, accel_duty, gyro_duty);
    else // the chip may be slower for the one that is left
        forEachEnabled([](InertialSensor& other) { other.setClientPeriod(0, nullptr); });
    return OSPRY_OK;
}

OSPRYResult VemraAccelGyroCombo::setInterruptUsers(Sensor sensor, bool on) {
    const std::uint32_t before = std::exchange(interrupt_users_, on ? interrupt_users_ | sensor
                                                                    : interrupt_users_ & ~sensor);
    if ((before == 0) == (interrupt_users_ == 0)) return OSPRY_OK;
    const OSPRYResult result = setInterruptEnable(on);
    if (result != OSPRY_OK) interrupt_users_ = before; // so that it can be asked for again
    return result;
}

OSPRYResult VemraAccelGyroCombo::requestPeriod(Sensor sensor, std::uint32_t period,
                                               std::uint32_t latency) {
    const auto wish_of = [&](Sensor which, SensorController& controller) {
        const std::uint32_t its = which == sensor ? period : controller.effectivePeriod();
        return std::pair(its, its == 0          ? 0
                              : which == sensor ? latency
                                                : controller.effectiveLatency());
    };
    const auto [accel_period, accel_latency] = wish_of(accelerometer, accel.controller);
    const auto [gyro_period, gyro_latency] = wish_of(gyroscope, gyro.controller);
    return setSamplePeriod({shorter_of(accel_period, gyro_period),
                            shorter_of(accel_latency, gyro_latency), accel_period, gyro_period});
}

void VemraAccelGyroCombo::printState(std::uint32_t level, OSPRYTextStream& text) {
    if (level != 0) return;
    text.putField("cal: v", calibration_.kind).putField(" rate=", sample_period);
    text.putField(" accel=", enabled_sensors & accelerometer)
        .putField(" combo=", enabled_sensors)
        .endLine();
}

// --- properties -------------------------------------------------------------------------------

/// The kind, then a scale; from kind 2 on a base, from kind 3 on a scale for the accelerometer
/// alone.
OSPRYResult VemraAccelGyroCombo::calibrate(OSPRYRequest& request) {
    const std::uint32_t kind = request.word();
    if (kind < 1 || kind > 4 || !request.hasWord(std::min(kind, 3u))) return OSPRY_ERR_BAD_ARGUMENT;
    if (kind <= calibration_.kind) return OSPRY_OK;
    const std::uint32_t scale = request.word(1), alone = kind >= 3 ? request.word(3) : scale;
    const std::uint32_t base = kind >= 2 ? request.word(2) : calibration_.base;
    for (const std::uint64_t each : {scale, alone})
        if (each * base < 800'100 || each * base > 1'199'999) return OSPRY_ERR_BAD_ARGUMENT;

    calibration_ = {kind, scale, scale, alone, base};
    chooseScale();
    if (accel.controller.minimumInterval() == 0) accel.setUsualRange(kind == 4 ? 16 : 8);
    return OSPRY_OK;
}

/// Pairs of a sensor, 0 or 1, and the interval that the sender wants of it.
OSPRYResult VemraAccelGyroCombo::testClients(OSPRYRequest& request) {
    if (!request.hasWord(1)) return OSPRY_fail("VemraAccelGyroCombo", 251, OSPRY_ERR_BAD_ARGUMENT);
    for (std::size_t i = 0; request.hasWord(i + 1); i += 2) {
        const std::uint32_t component = request.word(i), interval = request.word(i + 1);
        if (component > 1) return OSPRY_fail("VemraAccelGyroCombo", 254, OSPRY_ERR_BAD_ARGUMENT);
        OSPRY_log(OSPRY_level::information, "VemraAccelGyroCombo", 257,
                  "Client test: component=%d interval=%d", static_cast<int>(component),
                  static_cast<int>(interval));
        OSPRY_service_set_property(component == 0 ? accel.record : gyro.record,
                                   zeph::property::interval, &interval, sizeof interval,
                                   request.sender);
    }
    return OSPRY_OK;
}

OSPRYResult VemraAccelGyroCombo::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = VemraAccelGyroCombo;
    static constexpr OSPRYHandler<S> properties[] = {
        {zeph::property::controller_request, 0,
         [](S& s, OSPRYRequest&) { return s.accel.controller.request(0x10000000); }},
        {zeph::property::timing, 0,
         [](S& s, OSPRYRequest& r) {
             const Calibration& c = s.calibration_;
             return r.answer(std::array{c.active * c.base / 100, c.combined * c.base / 100,
                                        c.accel_only * c.base / 100});
         }},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return OSPRYService::getProperty(id, request);
}

OSPRYResult VemraAccelGyroCombo::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = VemraAccelGyroCombo;
    static constexpr OSPRYHandler<S> properties[] = {
        {zeph::property::controller_request, 0,
         [](S& s, OSPRYRequest&) { return s.accel.controller.request(0x10000000); }},
        {zeph::property::timing, 8, OSPRY_method<&S::calibrate>},
        {zeph::property::client_test, 0, OSPRY_method<&S::testClients>},
    };
    return OSPRY_serve(properties, *this, id, request).value_or(OSPRY_ERR_UNSUPPORTED);
}
