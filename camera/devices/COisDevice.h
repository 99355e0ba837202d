#pragma once
// A focus actuator that also moves the lens sideways, against the shake of the hand (OIS).
// Positions are micrometres with 8 fraction bits.

#include "camera/devices/CAutoFocusDevice.h"

struct COisMetaDataSample;
struct sOisCalData;

class COisDevice : public CAutoFocusDevice {
  public:
    static constexpr int noOisController = 26;

    COisDevice(const char* name, CObject* parent, CSMBusController* ioCtrl, unsigned long id)
        : CAutoFocusDevice(name, parent, ioCtrl, static_cast<std::uint16_t>(id)) {}

    void ControllerHandleSet(SEMA handle) override { oisHandle_ = handle; }

    /// Which of the lens control's controllers the module is calibrated for.
    virtual int OisControllerVersionGet() { return noOisController; }
    virtual int OisControllerVersionILGet() { return noOisController; }

    virtual void OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) = 0;
    /// Asks both the stabiliser's and the focus's sensors; the handle is signalled when it has
    /// come.
    virtual void OisTriggerPositionRead() = 0;
    virtual void OisGetPosition(int* x, int* y, bool readNow) = 0;
    virtual void OisGetLastDriveValue(int* x, int* y) = 0;
    /// Without the correction that a later calibration has added.
    virtual void OisGetLastPositionWoFudge(int* /*x*/, int* /*y*/) {}
    virtual void OisGetPositionWoFudge(int /*x*/, int /*y*/, int* /*outX*/, int* /*outY*/) {}
    virtual void OisGetRawActuatorValue(short* x, short* y) = 0;
    virtual bool OisGetActuatorIsSaturated() = 0;
    virtual int OisGetMeanGaldrinCurrent() = 0; ///< mA
    virtual void OisStandby() = 0;
    virtual void OisSetRawActuatorValue(short x, short y) = 0;
    virtual void OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                            short* east) = 0;
    virtual int OisTemperatureGet(unsigned short* temperature) = 0;
    virtual int OisLastTemperatureGet() { return lastOisTemperature_; }
    virtual unsigned int OisConstantFieldGet() { return oisConstantField_; }

    virtual void OisCalibrationDataGet(sOisCalData* data) = 0;
    virtual void OisCalibrationDataSet(const sOisCalData* data) = 0;
    virtual void OisPositionConstrained(int& /*x*/, int& /*y*/) {}
    virtual void GaldrinBoostEnable(bool) {}
    virtual void GetNeutralOisPosition(float* /*x*/, float* /*y*/) {}
    virtual void OisHardStopLimitsGet(int* xMax, int* xMin, int* yMax, int* yMin, bool video) = 0;
    virtual void OisInternalDataGet(COisMetaDataSample*) const {}

    // A loop that the chip closes by itself.
    virtual void OisInnerLoopParamSet(const sInnerLoopParams* /*x*/,
                                      const sInnerLoopParams* /*y*/) {}
    virtual int OisInnerLoopEnable(bool) { return 1; }
    virtual bool OisInnerLoopSettled(unsigned int /*ticks*/) { return true; }
    virtual int OisInnerLoopClose(bool) { return 1; }
    virtual int OisGetCurrentValue(float* /*x*/, float* /*y*/) { return 0; }

  protected:
    std::int16_t lastOisTemperature_ = 0; ///< degrees Celsius
    std::uint32_t oisConstantField_ = 0;
    SEMA oisHandle_ = 0;
};
