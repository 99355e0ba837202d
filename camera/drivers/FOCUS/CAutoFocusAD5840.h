/*
 * Declares a chip driver that replaces the reset, the focus write and the limiting of stabiliser
 * positions, and leaves the rest to its base classes.
 */
#pragma once
// The AD5840. The current of its focus coil leaves the less for the stabiliser.

#include "camera/drivers/FOCUS/CAutoFocusWithoutAps.h"

struct sCImageSensorInfo;

class CAutoFocusAD5840 final : public CAutoFocusWithoutAps {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusAD5840(const char* name, CObject* parent, CSMBusController* ioCtrl);
    ~CAutoFocusAD5840() override { CAutoFocusStabilised::Standby(true); }

    int Reset() override;
    // Goes straight to CAutoFocusDevice, past any version in the classes between.
    int FocusEnable(bool on, unsigned short position) override {
        return CAutoFocusDevice::FocusEnable(on, position);
    }
    void OisPositionConstrained(int& x, int& y) override;
    /// The same ones for everything.
    void OisHardStopLimitsGet(int* xMax, int* xMin, int* yMax, int* yMin, bool) override {
        // The caller's flag is ignored and true is passed on instead.
        CAutoFocusStabilised::OisHardStopLimitsGet(xMax, xMin, yMax, yMin, true);
    }

  private:
    int DriveFocus(int code) override;

    // The softening word last chosen; its low byte carries over to the next move.
    std::uint16_t focusArcImage_ = 0;
};
