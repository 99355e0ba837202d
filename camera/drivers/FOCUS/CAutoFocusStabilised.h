#pragma once
// The actuators that also hold their lens sideways: one coil lifts it, two move it across the
// optical axis, and two Hall sensors see where those have brought it.
//
// A code is signed, around no current. The limits count from 0, with no current in the middle;
// those of the older chips in steps of two codes. Nothing that the host, a module's memory or a
// silent chip can bring about stops the task: a code is limited, a failed transfer is logged, and
// the next one tries again.

#include "camera/devices/COisDevice.h"
#include "camera/drivers/FOCUS/position/StabiliserModel.h"
#include "camera/drivers/FOCUS/position/code_window.h"
#include "camera/drivers/FOCUS/transfers.h"

#include <array>
#include <optional>

class CAutoFocusStabilised : public COisDevice {
  public:
    struct Chip {
        const char* driver;
        std::uint32_t id;
        std::uint8_t hallTrims;           ///< register
        std::uint8_t streamBytes = 6;     ///< of everything that it measures
        std::uint8_t limitBits = 11;      ///< of the limits' codes
        std::int16_t lowestCode = -1023;  ///< of the focus coil
        std::uint16_t oldestRevision = 1; ///< before it there were only samples
        std::uint8_t landingControl = 0;
        std::uint32_t parkTime = 33'333'000, wakeTime = parkTime; ///< ns
        std::uint8_t fixedBits = dacBits;                         ///< of the host's fixed code
        bool stabilises = true;
        focus::StabiliserChip stabiliser = {};
    };

    using CObject::Info;
    int Info() const override;
    std::uint64_t IDGet() const override { return chip_.id; }
    int Standby(bool enter) override;
    void SessionBegin() override;

    // The focus coil in open loop.
    using CAutoFocusDevice::MoveToPosition;
    int MoveToPosition(unsigned short position) override;
    /// In codes of ten bits.
    int FocusLimitsSet(unsigned short min, unsigned short max) override;
    void FocusLimitsGet(unsigned short* min, unsigned short* max) override;
    int NativeFocusLimitsSet(unsigned short min, unsigned short max) override;
    void NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                              unsigned short* units) override;
    unsigned short NativeDacUnitsGet() override { return chip_.limitBits; }
    unsigned int SettlingTimeGet() override { return 30'000; }
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override;
    bool InfinityToStandby(unsigned int* delay) override;
    unsigned int InfinityToStandbyDelayGet() override { return chip_.parkTime; }
    bool StandbyToInfinity(unsigned int* delay) override;
    unsigned int StandbyToInfinityDelayGet() override { return chip_.parkTime; }
    int UpdateZGravity(float z, bool apply) override;
    void FocusDACLimitingEnable(bool on) override;
    int FocusEnable(bool on, unsigned short position) override;

    // The stabiliser.
    void OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) override;
    void OisTriggerPositionRead() override;
    void OisGetPosition(int* x, int* y, bool readNow) override;
    void OisGetLastDriveValue(int* x, int* y) override;
    void OisGetLastPositionWoFudge(int* x, int* y) override;
    void OisGetPositionWoFudge(int x, int y, int* outX, int* outY) override;
    void OisGetRawActuatorValue(short* b1, short* b2) override;
    bool OisGetActuatorIsSaturated() override;
    int OisGetMeanGaldrinCurrent() override;
    void OisStandby() override;
    void OisSetRawActuatorValue(short x, short y) override;
    void OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                    short* east) override;
    int OisTemperatureGet(unsigned short* temperature) override;
    void OisCalibrationDataGet(sOisCalData* data) override;
    void OisCalibrationDataSet(const sOisCalData* data) override;
    void GaldrinBoostEnable(bool on) override { galdrinBoost_ = on; }
    void GetNeutralOisPosition(float* x, float* y) override;
    void OisHardStopLimitsGet(int* xMax, int* xMin, int* yMax, int* yMin, bool video) override;

  protected:
    static constexpr int fullScale = 1023;
    enum : std::uint16_t { parked = 1, active = 2 };

    struct Drives {
        std::int16_t x = 0, y = 0;
        bool operator==(const Drives&) const = default;
    };

    /// `address` has the registers; the next one sends and takes bytes without them.
    CAutoFocusStabilised(const char* name, CObject* parent, CSMBusController* ioCtrl,
                         std::uint8_t address, const Chip& chip);

    // What each chip does in its own way. The first two answer as the bus does.
    virtual int DriveFocus(int code) = 0;
    virtual int DriveStabiliser(Drives codes) { return StreamCodes(codes); }
    virtual void SayUnsupported() const;
    virtual Drives HallOrder(Drives measured) const { return measured; }
    virtual focus::StabiliserModel::Bends Bends() const {
        return focus::StabiliserModel::Bends::never;
    }
    virtual focus::Pair HallWithoutDrives(Drives hall) const;
    /// What the focus coil's field adds, in the Hall sensors' counts.
    virtual focus::Pair LensField() const { return {0, 0}; }
    virtual std::size_t NextFrame() { return chip_.streamBytes; }
    /// By the host or a calibration, which may narrow the window.
    virtual void LimitsChanged();
    virtual void GravityChanged() {}
    /// What a record brings for the chip goes there with the next reset.
    virtual void StabiliserCalibrated() {}

    int Send(const focus::Write& write);
    /// The first failure, if there is one.
    int Send(focus::Script script);
    std::optional<std::uint16_t> Read(int reg) const;
    std::uint8_t MainAddress() const { return address_; }
    std::uint8_t StreamAddress() const { return address_ + 1; }
    bool ReadRevision();
    bool IsSample() const { return chipRevision_ < chip_.oldestRevision; }
    focus::Write HallTrims(std::uint8_t reg) const;
    /// What every reset ends with. The chip has dropped its lens, and may hold a fixed code.
    int Dropped();

    int Step() const { return 1 << (codeBits - chip_.limitBits); }
    std::uint16_t HighestDac() const {
        return static_cast<std::uint16_t>((1 << chip_.limitBits) - 1);
    }
    std::uint16_t ZeroDac() const { return static_cast<std::uint16_t>(1 << (chip_.limitBits - 1)); }
    int CodeOf(int dac) const { return (dac - ZeroDac()) * Step(); }
    std::uint16_t DacOf(int code) const {
        return static_cast<std::uint16_t>((code + fullScale + 1) / Step());
    }
    std::uint16_t FocusWord(int code) const;
    std::uint16_t StabiliserWord(int code) const;
    int WriteCode(int code);
    int MoveToCode(std::uint16_t requested, unsigned short position);
    std::uint16_t HeldCode(std::uint16_t requested) const;
    /// Both of the stabiliser's codes, without a register.
    int StreamCodes(Drives codes);
    void Applied(int* x, int* y);
    void TrackDriveCurrents();
    void ReadFrame();
    /// What the frame has besides the Hall sensors: two cells that see the lens's height.
    virtual Drives Halves() const;
    static std::int16_t Limited(int code);
    std::int16_t FocusCode(int code) const;
    /// With a sign.
    static constexpr std::int16_t TwelveBits(unsigned value) {
        return static_cast<std::int16_t>(static_cast<std::int16_t>(value << 4) >> 4);
    }

    const Chip& chip_;
    std::uint16_t chipRevision_ = 0;
    static constexpr std::uint8_t usualPwmMode = 2;
    std::uint8_t oisPwmMode_ = usualPwmMode, afPwmMode_ = usualPwmMode;
    std::int16_t lastCode_ = 0;
    bool focusEnabled_ = true;
    float currentGravityZ_ = -1;
    bool gravityReceived_ = false;
    focus::CodeWindow window_;
    std::uint16_t requestedDac_ = 0, fixedDac_ = 0;
    /// The lens's code when it was last seen to be the request's, or when the host let go of it.
    /// While it is that, neither a ramp nor a loop has moved the lens.
    std::optional<std::uint16_t> untouched_;

    sOisCalData oisData_ = {};
    focus::StabiliserModel stabiliser_;
    Drives drives_;                  ///< of the stabiliser, as they were asked for
    int driveBudget_ = 2046;         ///< codes of both
    focus::Pair lensField_ = {0, 0}; ///< what was taken off the Hall sensors' last values

    /// What the chip has measured last.
    std::array<unsigned char, 14> frame_ = {};

  private:
    static constexpr unsigned codeBits = 11;

    /// Nobody else has moved the lens, although another window may ask for another code by now.
    bool IsAsRequested() const {
        return currentDac_ == untouched_ || currentDac_ == window_.Hold(requestedDac_);
    }
    int DriveCode(std::uint16_t dac);
    /// The same for moves and ramps, of which a chip may soften all steps alike.
    int MoveCode(std::uint16_t dac);

    const std::uint8_t address_;
    bool galdrinBoost_ = false;
    Drives driveCurrents_; ///< slow followers of eight times the codes
    int lastOisDrive_[2] = {}, lastWoFudge_[2] = {};
    std::array<int, OIS_STOPS> stops_ = {25600, -25600, 25600, -25600}, videoStops_ = stops_;
    focus::Pair neutralOis_ = {};
};
