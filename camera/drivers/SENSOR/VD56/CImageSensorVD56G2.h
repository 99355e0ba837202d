#pragma once
// The VD56G0's successor: other registers, and a boot in fixed times. It never protects its
// pictures.

#include "camera/drivers/SENSOR/VD56/CImageSensorVD56.h"

class CImageSensorVD56G2 : public CImageSensorVD56 {
  public:
    void PowerOn() override;
    void PowerOff() override;
    int Reset() override;
    int Standby(bool enable) override;
    int StreamingStop() override;
    int Boot() override { return BootSequence(partial); }
    int TestPatternSet(unsigned int index, bool enable) override;

  protected:
    CImageSensorVD56G2(const vd56::Silicon& silicon, const char* name, CObject* parent,
                       CSMBusController* bus, const sSensorModuleDeviceData* module,
                       std::uint16_t revision)
        : CImageSensorVD56(vd56::g2, &silicon, name, parent, bus, module, revision) {}
};

class CImageSensorVD56G2MI final : public CImageSensorVD56G2 {
  public:
    CImageSensorVD56G2MI(const char* name, CObject* parent, CSMBusController* bus,
                         const sSensorModuleDeviceData* module, std::uint16_t revision);

  protected:
    int BootSequence(unsigned int mode) override;
};
