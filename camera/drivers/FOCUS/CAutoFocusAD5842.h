/*
 * Adds a height model for a pair of sensors to the chip handling of the base class. Calibration
 * and recalibration calls feed that model, and measurements and the focus offset draw on it, so a
 * height means little until the calibration data has been set. Softening of steps can be switched
 * on and off but has no modes to choose from.
 */
#pragma once
// The AD5842, an older AD5843. Its modules have two position sensors, West and East: half their
// difference gives a height, and so does each by itself, through tables.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"
#include "camera/drivers/FOCUS/position/TwoSensorModel.h"

struct sCImageSensorInfo;

class CAutoFocusAD5842 final : public CAutoFocusAD584x {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusAD5842(const char* name, CObject* parent, CSMBusController* ioCtrl,
                     std::uint8_t address);
    ~CAutoFocusAD5842() override { CAutoFocusAD584x::Standby(true); }

    using CObject::Info;
    // Declaring this would hide CObject's other overloads of the name, hence the using above.
    int Info() const override;
    int Reset() override;
    int Start() override;
    // Supply() gets the flag that keeps the state, the state wanted and the register concerned;
    // the two supplies differ in nothing else.
    void SetOISBias(bool on) override { Supply(oisBiasOn_, on, row_.registers.ois_supply); }
    void SetAPSBias(bool on) override { Supply(apsBiasOn_, on, row_.registers.aps_supply); }
    // It softens all steps in one way.
    int ARCOnOff(bool on) override;
    // Refuses every mode with 1 and changes nothing, where ARCOnOff() gives 0 for a request
    // already met.
    int ARCModeSet(unsigned int) override { return 1; }
    int EnableAFRingingControlSet(unsigned char) override { return 1; }
    int EnableAFRingingControlGet(unsigned char* on) override {
        // Names CAutoFocusDevice outright, so an override in a class between is passed over.
        return CAutoFocusDevice::EnableAFRingingControlGet(on);
    }

    void APSCalibrationDataSet(const sApsCalData* data) override;
    void APSGetPosition(int* z, int oisX, int oisY, float, bool readNow) override;
    float APSGetOisInterOffset(sApsGaldrinCalData neutral, sApsGaldrinCalData macro, float x,
                               float y, float, float) override;
    void SetRecalibratedBetaValues(short west, short east) override;
    void SetRecalibratedApsRawOffsetValue(short west, short east, float temperature, short drive,
                                          int oisX, int oisY, bool apply) override;
    void APSMoveToPositionVelOL(int z, int* applied) override;
    void APSGetFocusOffset() override;
    int GetNominalEFL() override;
    void UseNominalEFL() override;
    void OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                    short* east) override;

  private:
    void StabiliserCalibrated() override;

    // APSCalibrationDataSet() gives it the same data as the base class, and APSGetFocusOffset()
    // uses it together with model_, so the two must not drift apart.
    focus::TwoSensorModel sensors_;
};
