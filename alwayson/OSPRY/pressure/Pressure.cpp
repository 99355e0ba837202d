/*
 * Turns a driver's pascal and celsius into fixed-point samples for the host, and serves the
 * settings that go with them. A driver calls publishPressure() for each measurement, which
 * subtracts the offset last stored by setCalibration(). Property requests go through a table here
 * first, then to the base class; those about the chip reach the driver through virtual methods.
 */
#include "alwayson/OSPRY/pressure/Pressure.h"

#include "alwayson/OSPRY/core/report_descriptor.h"
#include "arch/saturate.h"

namespace {
constexpr std::uint32_t factory_output = 10; ///< a property
} // namespace

void Pressure::start(RunLoop* loop) {
    registerPowerLog("pressure");
    UmbelSensor::start(loop);
}

OSPRYResult Pressure::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(
        OSPRY_report_descriptor(usage_page, own_usage, sizeof(zeph::PressureSample)));
}

void Pressure::publishPressure(std::uint64_t time, double pascal, double celsius) {
    // A refused sample leaves no trace: neither the check nor the time of the last sample sees it.
    if (!acceptSample(time)) return;
    if (check) check->sampleArrived(time);
    // Both values carry 16 fractional bits, pressure in kilopascal. With no offset, 101325 Pa
    // becomes 6640435 and 25 degrees become 1638400; values too large for 32 bits are clamped. The
    // sequence keeps only its low 16 bits.
    const zeph::PressureSample sample{
        static_cast<std::uint16_t>(sequence[0]),
        arch::saturate<std::int32_t>((pascal - offset_) * 65536 / 1000),
        arch::saturate<std::int32_t>(celsius * 65536)};
    const OSPRYBytes payload = OSPRY_bytes_of(sample);
    controller.publish({.type = zeph::report::event, .value = sample.sequence, .timestamp = time},
                       {&payload, 1}, false, OSPRY_report::keep);
    last_sample_time = time;
}

/// The record starts with its kind. Those after the first go on to the base as well.
OSPRYResult Pressure::setCalibration(OSPRYRequest& request) {
    constexpr std::uint32_t first_kind = 8, last_kind = 10, least_size = 80;
    const std::uint32_t kind = request.word();
    if (kind < first_kind || kind > last_kind) return OSPRY_ERR_UNSUPPORTED;
    // Has to precede the read at byte 12 below, which needs the record to be long enough.
    if (request.data.size() < least_size) return OSPRY_fail("BMP284", 914, OSPRY_ERR_BAD_ARGUMENT);
    // The record counts in 1/256 pascal, so 2560 means 10 Pa. The offset is kept even if the base
    // then refuses the record.
    offset_ = static_cast<float>(request.read<std::int32_t>(12)) / 256;
    return kind == first_kind ? OSPRY_OK
                              : VemraAxisSensor::setProperty(zeph::property::matrix, request);
}

OSPRYResult Pressure::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using R = OSPRYRequest;
    using enum OutputMode;
    static constexpr OSPRYHandler<Pressure> properties[] = {
        {factory_output, 4,
         [](Pressure& s, R& r) { return r.answerWord(s.output_mode_ == factory); }},
        {zeph::property::raw_output, 4,
         [](Pressure& s, R& r) { return r.answerWord(s.output_mode_ == raw); }},
        {zeph::property::auxiliary_rate, 4, getOfChip<ChipValue::auxiliary_rate>},
        {32, 4, getOfChip<ChipValue::status>},
        {208, 4, getOfChip<ChipValue::status>},
        {209, 4, getOfChip<ChipValue::first>},
        {210, 4, getOfChip<ChipValue::second>},
    };
    // An empty result means that the table doesn't have the property.
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return VemraAxisSensor::getProperty(id, request);
}

OSPRYResult Pressure::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using R = OSPRYRequest;
    using enum OutputMode;
    static constexpr OSPRYHandler<Pressure> properties[] = {
        {factory_output, 4,
         [](Pressure& s, R& r) {
             // The two output switches share one mode, so writing 0 to either brings back
             // calibrated, even if the other one had been set.
             s.output_mode_ = r.word() ? factory : calibrated;
             return OSPRY_OK;
         }},
        {zeph::property::raw_output, 4,
         [](Pressure& s, R& r) {
             s.output_mode_ = r.word() ? raw : calibrated;
             return OSPRY_OK;
         }},
        {zeph::property::matrix, 4, OSPRY_method<&Pressure::setCalibration>},
        {zeph::property::auxiliary_rate, 4, setOfChip<ChipValue::auxiliary_rate>},
        {209, 4, setOfChip<ChipValue::first>},
        {210, 4, setOfChip<ChipValue::second>},
    };
    // Comes before both the table and the base, so a refused property changes nothing in either.
    if (const OSPRYResult refusal = checkLocked(id, "Pressure", 110)) return refusal;
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return VemraAxisSensor::setProperty(id, request);
}
