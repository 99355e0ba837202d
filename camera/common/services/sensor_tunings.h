#pragma once
// The tunings of the sensors that have one. What differs between them is a row of one table.

#include "camera/devices/CSensorTuningParam.h"

/// By the model's number, read as hexadecimal. Null without memory, and for a model without a row.
CSensorTuningParam* CreateSensorTuning(std::uint32_t sensorId, const char* name, CObject* parent);

template <std::uint32_t sensorId>
struct SensorTuningOf {
    static CSensorTuningParam* Create(const char* name, CObject* parent) {
        return CreateSensorTuning(sensorId, name, parent);
    }
};

using CSensorTuningParamIMX229 = SensorTuningOf<0x229>;
using CSensorTuningParamIMX303 = SensorTuningOf<0x303>;
using CSensorTuningParamIMX313 = SensorTuningOf<0x313>;
using CSensorTuningParamIMX314 = SensorTuningOf<0x314>;
using CSensorTuningParamIMX343 = SensorTuningOf<0x343>;
using CSensorTuningParamIMX353 = SensorTuningOf<0x353>;
using CSensorTuningParamIMX354 = SensorTuningOf<0x354>;
using CSensorTuningParamIMX356 = SensorTuningOf<0x356>;
using CSensorTuningParamIMX403 = SensorTuningOf<0x403>;
using CSensorTuningParamIMX405 = SensorTuningOf<0x405>;
using CSensorTuningParamIMX414 = SensorTuningOf<0x414>;
using CSensorTuningParamIMX505 = SensorTuningOf<0x505>;
using CSensorTuningParamIMX514 = SensorTuningOf<0x514>;
using CSensorTuningParamIMX590 = SensorTuningOf<0x590>;
using CSensorTuningParamVD56G0 = SensorTuningOf<0xD56>;
