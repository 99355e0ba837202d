#pragma once

#include "camera/devices/test/devices.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"

namespace camera::test {

/// The sensor of a module whose factory has measured both of its actuators.
struct MeasuredModule : Sensor {
    MeasuredModule(CSMBusController* bus, const sApsCalData& focus, const sOisCalData& stabiliser)
        : Sensor(bus), aps(focus), ois(stabiliser) {}
    int ApsCalDataGet(sApsCalData* data) override { return *data = aps, 0; }
    int OisCalDataGet(sOisCalData* data) override { return *data = ois, 0; }
    int GetProjectID() override { return 23; }
    float SensorTemperatureReadGet() override { return 25; }
    sApsCalData aps;
    sOisCalData ois;
};

} // namespace camera::test
