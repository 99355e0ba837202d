#pragma once
// The IMX303's partner for the tele camera: the same chip at another address, in other modules.

#include "camera/drivers/SENSOR/IMX303/CImageSensorIMX303.h"

class CImageSensorIMX313 : public CImageSensorIMX303 {
  public:
    static constexpr imx::Chip chip = [] {
        imx::Chip it = CImageSensorIMX303::chip;
        it.id = 0x313;
        it.address = 0x20;
        it.infoWords[1] = 256;
        return it;
    }();

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorIMX313(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    int GetLPDPChannelAssignment(int link) override;

  protected:
    const sSensorRegCfgPtrs& RegisterSets() const override;
    bool AllowsAlpm(unsigned int set) const override { return set != (IsES1() ? 3 : 6); }
    bool RateOverride(unsigned long code) override;
    unsigned short DefaultHsOutputLevel() const override { return 400; }
    bool ShadingRead(std::span<std::uint8_t> grid) override {
        return ShadingBlockRead(shadingAt, false, grid);
    }
    void FocusLimitsRead() override;
};
