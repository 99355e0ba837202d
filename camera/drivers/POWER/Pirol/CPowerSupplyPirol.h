#pragma once
// The supply of boards with the Pirol chip: regulators, load switches and a converter, which
// pirol_registers.h lists. Later boards have subclasses with their own sequences.

#include "camera/drivers/GPIO/CGPIODriverPirol.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/POWER/Pirol/PirolBus.h"
#include "camera/system/traits/board_traits.h"

class CPowerSupplyPirol : public CPowerSupply {
  public:
    /// Opens the chip's test mode. A placeholder: set the chip's own before the camera is powered.
    static inline std::array<std::uint8_t, 4> unlockCode = {0x50, 0x49, 0x52, 0x4C};

    /// A new driver for this board when the chip answers on this bus, else null.
    static CPowerSupply* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

    CPowerSupplyPirol(const char* name, CObject* parent, CSMBusController* bus);
    ~CPowerSupplyPirol() override { Halt(); } ///< switches everything off

    /// With CGPIODriverPirol::adcDump it prints the infrared camera's supplies.
    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t,
                            std::uint64_t) override;
    using CObject::Info;
    int Info() const override;

    /// Prints the regulators' voltages and currents; the record stays as it is.
    int MeasurementsReadGet(sPowerSupplyMeasurements* measurements) override;
    int MiscOutputSet(ePowerOutputSrc src, float, int level, unsigned long select) override;
    std::uint16_t ManualConversionRead(unsigned short channel, unsigned short) override;
    /// By the switch that enables it, so that the camera goes on.
    bool ProjectorCut() override;
    std::uint8_t ReadOneByte(unsigned short reg); ///< 0 when the chip doesn't answer

  protected:
    static constexpr std::uint8_t lowSensorVoltage = 100;

    void CmdInit(bool full) override;
    int CmdTurnOnDevicePower(std::uint32_t bits) override;
    int CmdTurnOffDevicePower(std::uint32_t bits) override;
    int setCameraEnable(std::uint32_t bits, bool) override;
    void deinit() override;
    void ScriptWrite(std::uint16_t reg, std::uint8_t value) override;
    void ScriptUnknown(std::uint8_t command) override;

    /// Whether a group that should be off still has power, as after a restart of the firmware. If
    /// so, that is reported.
    bool IsLeftOn(ePowerGroup group, unsigned short reg, std::uint32_t bits);
    void ChannelsPrint(std::initializer_list<std::uint32_t> channels);

    const PirolBus chip_;
    CGPIODriverPirol gpioDrv_;

  private:
    void readInit(std::span<const std::uint16_t> registers);
    void ResetLinesPrint(const char* operation) const;

    void WideOn(std::uint32_t bits);
    void TeleCycle(std::uint32_t bits);
    void TeleOn();
    void TeleSupplyCheck();
    void TeleBusCheck();
    void FrontOn(std::uint32_t bits);
    void CorviOn();
    void CamerasOff(std::uint32_t bits);
    void SwitchOff(unsigned short reg, std::uint32_t othersOnBoard164);
    void SharedClockStop(ePowerGroup other);

    const camera::BoardTraits& board_;
};

/// What the sequences of all boards print, for CPowerSupply::Report().
namespace pirol_line {
inline constexpr const char *wide_on = "%s: TS: %f Enable CAM0_SHUTDOWN=%x\n",
                            *wide_off = "%s: TS: %f Disable CAM0_SHUTDOWN=%x\n",
                            *tele_on = "%s: TS: %f Enable CAM1_SHUTDOWN=%x\n",
                            *front_on = "%s: TS: %f Enable FCAM CAM2_SHUTDOWN=%x\n",
                            *front_off = "%s: TS: %f Disable FCAM CAM2_SHUTDOWN=%x\n",
                            *corvi_on = "%s: TS: %f Enable CORVI_SHUTDOWN=%x\n",
                            *corvi_off = "%s: TS: %f Disable CORVI_SHUTDOWN=%x\n";
} // namespace pirol_line
