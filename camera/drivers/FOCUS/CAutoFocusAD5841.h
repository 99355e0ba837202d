/*
 * Drives a focus chip that is found by a static probe and put in standby on destruction. Beyond
 * its base class it has its own reset, softening of steps and drive of the focus coil.
 */
#pragma once
// The AD5841. Its stabiliser has room for a boost.

#include "camera/drivers/FOCUS/CAutoFocusWithoutAps.h"

struct sCImageSensorInfo;

class CAutoFocusAD5841 final : public CAutoFocusWithoutAps {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusAD5841(const char* name, CObject* parent, CSMBusController* ioCtrl);
    ~CAutoFocusAD5841() override { CAutoFocusStabilised::Standby(true); }

    int Reset() override;
    /// With the next reset.
    int FocusARCControlSet(unsigned int value) override;
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override;

  private:
    int DriveFocus(int code) override;
    void StabiliserCalibrated() override;
    // Drops the lowest four bits of the ID: 0x35 gives 3.
    int ActuatorType() const { return oisData_.focusActuatorID >> 4; }

    std::uint16_t focusArcImage_ = 0x0274;
};
