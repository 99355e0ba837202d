/*
 * Declares the driver of a focus coil that is moved and read through codes alone. Heights and
 * codes meet in the members coil_ and optics_, which the private helpers share with the
 * calibration, the last gravity value and the reference position. The public moves and the power
 * states are overrides of the open-loop base. Destroying the object puts the device into standby.
 */
#pragma once
// The ROHM64293, a voice coil without a sensor. Its module tells so much of the coil that a code
// stands for a height, however the camera is held. At rest it keeps a reference position.

#include "camera/drivers/FOCUS/CAutoFocusOpenLoop.h"
#include "camera/drivers/FOCUS/position/TurnedCoil.h"
#include "camera/drivers/FOCUS/position/optics.h"

// A forward declaration is enough, because the constructor takes the module only by reference.
struct sCImageSensorModuleInfo;

class CAutoFocusROHM64293 final : public CAutoFocusOpenLoop {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusROHM64293(const char* name, CObject* parent, CSMBusController* ioCtrl,
                        const sCImageSensorModuleInfo& module);
    // The qualified call names this class's own Standby, as virtual dispatch in a destructor goes
    // no further down anyway. The members still exist while this body runs, so Standby may use
    // them.
    ~CAutoFocusROHM64293() override { CAutoFocusROHM64293::Standby(true); }

    using CObject::Info;
    int Info() const override;
    void SessionBegin() override;
    int Standby(bool enter) override;
    using CAutoFocusDevice::MoveToPosition;
    // This override would hide the base's other overloads of the same name, hence the using
    // declaration before it.
    int MoveToPosition(unsigned short position) override;
    int NativeFocusLimitsSet(unsigned short min, unsigned short max) override;
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override;
    bool InfinityToStandby(unsigned int* delay) override;
    bool StandbyToInfinity(unsigned int* delay) override;
    unsigned int InfinityToStandbyDelayGet() override;
    int UpdateZGravity(float z, bool) override;
    int FocusISRCEnableSet(bool on) override;

    bool HasGcol() const override { return true; }
    void APSCalibrationDataSet(const sApsCalData* data) override;
    void GetOLTargetPosition(short code, int* z, float) override;
    void ApsGetRawSensorMeasurement(short* west, short* east, int* resistance, bool) override;
    void APSGetRawActuatorValue(short* code) override;
    short APSGetZeroCode() const override;
    void APSDeltaGetPosition(int* z, int, int, float, bool, bool) override;
    void APSInternalDataGet(CAutoFocusApsMetaDataSample* apsSample) const override;
    void APSMoveToPositionOL(int z, int* applied) override;
    void ApsSetRawActuatorValue(short code) override;

    void APSGetFocusOffset() override;
    int GetNominalEFL() override;
    // Computed anew for the current temperature_, so two calls can differ when the temperature has
    // changed between them.
    int ApsGetEFL() override { return optics_.FocalLength(temperature_); }
    void GetHyperFocalObjectDistance(int efl, float* nc, int* distance) override;
    int APSGetOpticalFocusPosition(int z) override;
    int APSGetObjectDistance(int opticalPosition) override;
    int APSGetPositionFromObjectDistance(int reciprocal) override;

  private:
    int Wake() override;
    int Park() override;
    int Rest();
    // The reference has eight bits, and the shift brings it to a scale of ten: 0x60 becomes 0x180,
    // and the largest, 0xFF, becomes 0x3FC. The two lowest bits are zero.
    std::uint16_t ParkCode() const { return static_cast<std::uint16_t>(referencePos_ << 2); }
    // 4 << 8 is 0x400, the bit just above a ten-bit code, so it can't collide with a code up to
    // 0x3FF.
    unsigned Mode() const { return enableISRC_ ? 4 << 8 : 0; }
    unsigned WordOf(std::uint16_t code) const;
    int Drive(std::uint16_t code);
    void DriveAnew(int code);
    /// A step of a ramp. True: it has arrived.
    bool Approach(std::uint16_t code);
    int Height(int code) const;

    std::uint8_t referencePos_ = 0x60;
    float vcmResFreq_ = 80; ///< Hz
    bool enableISRC_ = false, isrcByModule_ = false;
    bool isDriven_ = false; ///< since it was woken
    // Empty until a value is stored, which keeps "not told yet" apart from a gravity of 0.
    std::optional<float> gravity_;

    sApsCalData data_ = {};
    focus::TurnedCoil coil_;
    focus::Optics optics_;
    CAutoFocusApsMetaDataSample sample_ = {};
};
