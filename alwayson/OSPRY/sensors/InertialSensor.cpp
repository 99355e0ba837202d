#include "alwayson/OSPRY/sensors/InertialSensor.h"

void InertialSensor::start(RunLoop* loop) {
    registerPowerLog(kind_.name);
    UmbelSensor::start(loop);
}

OSPRYResult InertialSensor::getReportDescriptor(OSPRYRequest& request) {
    // In the items of USB's HID class: our usage, and a report of 22 bytes.
    const std::uint8_t descriptor[] = {0x06, 0x00, 0xff, 0x0a, kind_.usage, 0x00, 0xa1,
                                       0x01, 0x15, 0x00, 0x26, 0xff,        0x00, 0x75,
                                       0x08, 0x95, 0x16, 0x81, 0x02,        0xc0};
    return request.answer(descriptor);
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
