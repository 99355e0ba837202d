#pragma once
// The AD5843. Its modules see their lens turned, each in its own way, and tele modules see it bent.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

struct sCImageSensorInfo;

class CAutoFocusAD5843 final : public CAutoFocusAD584x {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusAD5843(const char* name, CObject* parent, CSMBusController* ioCtrl,
                     std::uint8_t address);
    ~CAutoFocusAD5843() override { CAutoFocusAD584x::Standby(true); }

    int Reset() override;
    int Start() override;

  private:
    Drives HallOrder(Drives measured) const override;
    focus::StabiliserModel::Bends Bends() const override;
};
