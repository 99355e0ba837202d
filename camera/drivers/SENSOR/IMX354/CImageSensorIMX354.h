#pragma once
// The IMX314's successor, with an output for a flash. It answers as an IMX314 until the access
// sequence has opened its second identity.

#include "camera/drivers/SENSOR/IMX314/CImageSensorIMX314.h"

class CImageSensorIMX354 : public CImageSensorIMX314 {
  public:
    static constexpr imx::Chip chip = [] {
        imx::Chip it = CImageSensorIMX314::chip;
        it.id = 0x354;
        return it;
    }();

    /// A new driver, with its supplies on, or null.
    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX354(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    void PowerOn() override { imx::PowerOnSequence.Run(&powerRailMap_); }
    void PowerOff() override { imx::PowerOffSequence.Run(&powerRailMap_); }
    void ModuleInfoGet() override;
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int number) override;
    bool IsNonQudraConfiguration(unsigned int) override { return false; }
    void OpticalCenterGet(short* x, short* y) override;

    int FlashOutRequest(bool on) override { return Burst({{0x0328, on}}); }
    void StrobeOutputSelect(eImageSensorStrobeOutputType type) override;
    void FlashOutTrigger() override { Burst({{0x0320, 1}}); }

  protected:
    const imx::ModeTable& Modes() const override;

  private:
    std::uint8_t siliconByte_ = 0;
};
