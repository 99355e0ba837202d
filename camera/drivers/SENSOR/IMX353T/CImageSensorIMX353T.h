#pragma once
// The IMX353 of one board whose link has a single lane: its lines take four times as long.

#include "camera/drivers/SENSOR/IMX353/CImageSensorIMX353.h"

class CImageSensorIMX353T : public CImageSensorIMX353 {
  public:
    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorIMX353T(const char* name, CObject* parent, CSMBusController* bus,
                        const sSensorModuleDeviceData* module);

    int InitSettingsSet(unsigned int number) override;

  protected:
    const imx::ModeTable& Modes() const override;
};
