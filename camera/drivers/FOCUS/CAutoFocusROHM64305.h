#pragma once
// The ROHM64305, an AD5843 without a stabiliser. Its lens stands beside a stabilised one, whose
// magnets the position sensor sees, too.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

struct sCImageSensorInfo;

class CAutoFocusROHM64305 final : public CAutoFocusAD584x {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    /// `variant` is the chip's identity.
    CAutoFocusROHM64305(const char* name, CObject* parent, CSMBusController* ioCtrl,
                        unsigned variant);
    ~CAutoFocusROHM64305() override { CAutoFocusROHM64305::Standby(true); }

    using CObject::Info;
    int Info() const override;
    int Reset() override;
    int Standby(bool enter) override;
    int UpdateZGravity(float z, bool apply) override;
    void FocusMacroLimitingMode(unsigned int mode) override;

    // It softens all steps in one way (ISRC), or none.
    int FocusISRCEnableSet(bool on) override;
    int EnableAFRingingControlSet(unsigned char on) override;
    int EnableAFRingingControlGet(unsigned char* on) override;
    int FocusARCControlSet(unsigned int) override { return 1; }
    int ARCOnOff(bool) override { return 1; }
    int ARCModeSet(unsigned int) override { return 1; }

    // It has no modes of its drives, and its sensor is always supplied.
    void SetPWM(signed char, signed char) override {}
    void SetOISBias(bool) override {}
    void SetAPSBias(bool) override {}

    void APSSetB1B2(short b1, short b2) override { drives_ = {b1, b2}; }
    void ApsGetRawSensorMeasurement(short* west, short* east, int* resistance,
                                    bool readNow) override;
    void SetAPSRaw(short west, short east, float temperature) override;
    float APSGetOisInterOffset(sApsGaldrinCalData neutral, sApsGaldrinCalData macro, float x,
                               float y, float, float) override;
    bool ApsGetBzNearEndStop(short*, short*, bool) override { return false; }
    void ApsSetZOffsetBottomStop(float) override {}
    void APSMoveToPositionOL(int z, int* applied) override;
    void APSMoveToPositionVelOL(int z, int* applied) override;
    void APSGetFocusOffset() override;
    void UseNominalEFL() override;

  private:
    int DriveCoil(int code, bool) override;
    int DriveStabiliser(Drives) override { return 0; }
    void SayUnsupported() const override;
    Drives Halves() const override;
    std::uint16_t Control() const;

    const unsigned variant_;
    bool isrcOn_ = true, isrcRequested_ = true, ringingControlEnabled_ = true;
    bool isOff_ = false; ///< parked, the first variant is switched off
};
