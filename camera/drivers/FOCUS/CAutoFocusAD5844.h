/*
 * Extends the base class with two loops that the chip closes by itself, one for the focus and one
 * for the stabiliser. Each is described by a Loop, which holds its register, its switch and its
 * present state, so shared code can enable or close either. Filters and gains are kept in this
 * object in fixed point, ready to be written to the chip. A reset leaves both loops disabled and
 * open, and the loops must then be set going again. Drives already sent are remembered too, and a
 * reset forgets them.
 */
#pragma once
// The AD5844. It closes loops of its own, one for the focus and one for the stabiliser, and senses
// its temperature.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

struct sCImageSensorInfo;

class CAutoFocusAD5844 final : public CAutoFocusAD584x {
  public:
    static CAutoFocusDevice* IsAttached(CSMBusController* ioCtrl, const char* name, CObject* parent,
                                        const sCImageSensorInfo* sensorInfo, unsigned long channel);

    CAutoFocusAD5844(const char* name, CObject* parent, CSMBusController* ioCtrl,
                     std::uint8_t address);

    using CObject::Info;
    int Info() const override;
    int Reset() override;
    void PowerOn() override;
    void PowerOff() override;
    int Start() override;
    /// Opens both loops.
    int ControlRegSet() override;
    bool GetThermalShutdownStatus() override;
    bool IsDeviceActive() override;
    // Only stores the wish; the chip hears of it with the next ControlRegSet(), which a restart in
    // Reset() also calls.
    void ThermalShutdownEnableSet(bool on) override { thermalShutdownEnable_ = on; }
    float GetLensTemperture() override;
    int ApsControllerGet() override;
    int ApsInnerLoopControllerGet() override;
    int ApsGcolControllerGet() override;
    int OisControllerVersionGet() override;
    int OisControllerVersionILGet() override;

    /// A closed loop has to hear of the focus coil's mode, too.
    void SetPWM(signed char ois, signed char af) override {
        // Cleared before the base class changes the mode, so that the focus loop no longer counts
        // as having a target.
        hasTarget_ = false;
        CAutoFocusAD584x::SetPWM(ois, af);
    }

    int GetZGCOLTarget() override;
    // This would hide the base class's other overloads, hence the using that follows.
    int APSMoveToPosition(int step, int* applied, int target) override;
    using CAutoFocusAD584x::APSMoveToPosition;
    void APSEndStopClampCompute(int z, int measured, int* clamped) override;
    bool ApsGetBzNearEndStop(short* code, short* stopCode, bool wantGravity) override;

    void ApsInnerLoopParamSet(const sInnerLoopParams* params) override;
    void ApsInnerLoopGainSet(float gain) override;
    int ApsInnerLoopEnable(bool on) override;
    // Goes by time alone and measures nothing: 39 ticks give false, 40 give true.
    bool ApsInnerLoopSettled(unsigned int ticks) override { return ticks >= settledAfter; }
    int ApsInnerLoopClose(bool close) override;
    void OisInnerLoopParamSet(const sInnerLoopParams* x, const sInnerLoopParams* y) override;
    int OisInnerLoopEnable(bool on) override;
    bool OisInnerLoopSettled(unsigned int ticks) override { return ticks >= settledAfter; }
    int OisInnerLoopClose(bool close) override;

    void OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) override;
    int OisGetCurrentValue(float* b1_ma, float* b2_ma) override;
    void OisInternalDataGet(COisMetaDataSample* oisSample) const override;

  private:
    static constexpr unsigned settledAfter = 40; ///< ticks

    /// A gain with 14 fraction bits and a high pass with 18; then notches with 18.
    struct Filters {
        // The defaults stand for a gain of about 3.774 (61830 / 16384) and a high pass of about
        // 1.4905 (390719 / 262144).
        std::uint32_t gain = 61'830, highPass = 390'719;
        struct Notch {
            // Both notches are off until parameters turn them on.
            bool enable = false;
            // With 18 fraction bits, 1 << 18 is 1.0, so the default is a one followed by zeros.
            std::uint32_t coefficient[4] = {1 << 18, 0, 0, 0};
        } notch[2];

        void Take(const sInnerLoopParams& params);
    };
    // The names, the register and the switch stay with a loop for good, while the two flags follow
    // its state.
    struct Loop {
        const char *enableName, *closeName;
        std::uint8_t mode;        ///< register
        // Set in the switches register while the loop is open, so closing the loop means clearing
        // it.
        std::uint16_t openSwitch; ///< bit
        // Being enabled and being closed are tracked apart. These flags are the driver's own
        // record, so whoever writes the switches or mode registers must keep them true.
        bool enabled = false, closed = false;
    };

    int DriveCoil(int code, bool ringingChanged) override;
    int DriveStabiliser(Drives codes) override;
    Drives HallOrder(Drives measured) const override;
    focus::StabiliserModel::Bends Bends() const override;
    float CountsOf(Drives halves, const focus::PositionModel::Disturbance& disturbance,
                   bool stored) const override;
    void Compensate(const focus::PositionModel::Surroundings& around) override;
    focus::Pair HallWithoutDrives(Drives hall) const override;
    void PositionCalibrated() override;
    void StabiliserCalibrated() override;

    // Read from the calibration data at each call. The chip itself learns of a changed flag only
    // when the switches register is written again.
    bool SwapsHall() const { return (oisData_.flags & OIS_CAL_HALL_SWAP) != 0; }
    void InitInnerLoop();
    void WriteNotches(std::uint8_t reg, const Filters& it);
    void WriteGain(std::uint8_t reg, const Filters& it);
    void WriteFocusGain();
    int Enable(Loop& loop, bool on, std::uint16_t enabledMode, std::uint16_t disabledMode);
    int Close(Loop& loop, bool close);
    void UpdateWord(std::int16_t& image, std::uint8_t reg, float value);
    int SendDrives(Drives codes);
    Drives TargetCodes(focus::Pair place) const;

    // On by default, so the first reset already asks for the shutdown.
    bool thermalShutdownEnable_ = true;
    // The strings carry the names of the public methods. Bit 1 is the focus loop's switch and bit
    // 0 the stabiliser's.
    Loop focusLoop_ = {"ApsInnerLoopEnable", "ApsInnerLoopClose", focus::ad584x::loops::focus_mode,
                       1 << 1};
    Loop oisLoop_ = {"OisInnerLoopEnable", "OisInnerLoopClose", focus::ad584x::loops::ois_mode,
                     1 << 0};
    bool hasTarget_ = false; ///< the closed focus loop has had one
    // The stabiliser has a set for each axis, as its parameters arrive separately for x and y.
    Filters focusFilters_, xFilters_, yFilters_;
    float innerLoopGain_ = 0;
    std::array<std::int16_t, 12> OisInnerLoopWords_ = {};
    std::uint8_t hallSpinMode_ = 0;
    // 16384 stands for one code a count. It is 0 until set.
    std::int32_t sensorScale_ = 0; ///< codes for a count, 14 fraction bits
    std::int16_t afSelfInterWord_ = 0, oisXInterWord_ = 0, oisYInterWord_ = 0;
    focus::Matrix loopToCodes_, codesToLoop_;
    // Empty means that nothing is known to have been sent, which differs from having sent drives
    // of 0. Reset() empties it.
    std::optional<Drives> sentDrives_;
};
