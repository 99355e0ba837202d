/*
 * Declares the OV7736 as a subclass that borrows the OV7739's driver and changes its identity,
 * mode table, start-up and colour calibration.
 */
#pragma once
// The OV7739's sibling with one mode. Some of its chips give the OV7739's identity.

#include "camera/drivers/SENSOR/OV7739/CImageSensorOV7739.h"

class CImageSensorOV7736 final : public CImageSensorOV7739 {
  public:
    static constexpr imx::Chip chip = [] {
        // A copy with only the identity changed, so the bus address stays the OV7739's and
        // IsAttached can look for both identities there.
        imx::Chip it = CImageSensorOV7739::chip;
        it.id = 0x7736;
        return it;
    }();

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorOV7736(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    using CImageSensorOV7739::StreamingStart;
    // The using-declaration above keeps the base's overloads visible, which this override would
    // otherwise hide.
    int StreamingStart() override;
    int InitSettingsSet(unsigned int number) override;
    void ModuleInfoGet() override;

  protected:
    const imx::ModeTable& Modes() const override;

  private:
    void ColoursRead();
};
