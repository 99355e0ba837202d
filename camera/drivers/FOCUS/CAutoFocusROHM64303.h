#pragma once
// The ROHM64303, a plain coil. Two position sensors, West and East, tell its lens's height through
// tables, but it can only be moved by codes.

#include "camera/drivers/FOCUS/CAutoFocusStabilised.h"
#include "camera/drivers/FOCUS/position/SensorTable.h"

struct sCImageSensorInfo;

class CAutoFocusROHM64303 final : public CAutoFocusStabilised {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusROHM64303(const char* name, CObject* parent, CSMBusController* ioCtrl);
    ~CAutoFocusROHM64303() override { CAutoFocusStabilised::Standby(true); }

    using CObject::Info;
    int Info() const override;
    int Reset() override;
    /// It never gets the outermost codes. Its native limits have ten bits, too.
    int FocusLimitsSet(unsigned short min, unsigned short max) override;
    int NativeFocusLimitsSet(unsigned short min, unsigned short max) override;
    void NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                              unsigned short* units) override;
    unsigned short NativeDacUnitsGet() override { return dacBits; }
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override;

    bool HasGcol() const override { return false; }
    void APSTriggerPositionRead() override { OisTriggerPositionRead(); }
    void APSCalibrationDataSet(const sApsCalData* data) override;
    void ApsGetRawSensorMeasurement(short* west, short* east, int* resistance,
                                    bool readNow) override;
    void APSGetPosition(int* z, int, int, float, bool readNow) override;
    void APSGetLastDriveValue(int* z) override;

  private:
    int DriveFocus(int code) override;
    int DriveStabiliser(Drives) override { return 0; }
    Drives Halves() const override;

    sApsCalData data_ = {};
    focus::SensorTable west_, east_;
};
