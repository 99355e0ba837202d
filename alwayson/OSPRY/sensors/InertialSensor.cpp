#include "alwayson/OSPRY/sensors/InertialSensor.h"

#include "alwayson/OSPRY/core/report_descriptor.h"

void InertialSensor::start(RunLoop* loop) {
    registerPowerLog(kind_.name);
    UmbelSensor::start(loop);
}

OSPRYResult InertialSensor::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(
        OSPRY_report_descriptor(usage_page, kind_.usage, sizeof(zeph::AxisSample)));
}

OSPRYResult InertialSensor::applyDefaults() {
    settlingTime = kind_.settling_time;
    timing = {};
    setScale(kind_.scale);
    return setReferenceRange(kind_.range);
}

OSPRYResult InertialSensor::setReferenceRange(std::uint32_t range) {
    if (const OSPRYResult result = setRange(range))
        return OSPRY_fail(kind_.module, kind_.range_line, result);
    reference_range_ = range;
    return OSPRY_OK;
}

OSPRYResult InertialSensor::setUsualRange(std::uint32_t range) {
    if (hostMatrix() == HostMatrix::with_range) return setRange(range);
    const OSPRYResult result = setReferenceRange(range);
    if (result == OSPRY_OK && hostMatrix() == HostMatrix::none)
        setScale(kind_.scale * static_cast<std::int32_t>(range / kind_.range));
    return result;
}

OSPRYResult InertialSensor::answerRange(OSPRYRequest& request) {
    std::uint32_t range = 0;
    const OSPRYResult result = getRange(&range);
    return result != OSPRY_OK ? result : request.answerWord(range);
}

void InertialSensor::rescale(Axes& axes) const {
    if (range_ == reference_range_) return;
    const auto reference = static_cast<std::int32_t>(reference_range_);
    for (std::int32_t& value : axes)
        value = reference == 0
                    ? 0
                    : static_cast<std::int32_t>(std::int64_t{value} * range_ / reference);
}
