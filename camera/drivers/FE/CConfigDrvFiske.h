#pragma once

#include "camera/drivers/FE/CConfigDrv.h"

class CConfigDrvFiske final : public CConfigDrv {
  public:
    CConfigDrvFiske(const char* name, CObject* parent, void* base);
    ~CConfigDrvFiske() override; ///< stops the time code and resets the front end

    int Reset() override; ///< also after the ISP has been without power
    int Standby(bool) override { return 0; }

    void TimerConfig(bool enable, unsigned char mode) override;
    void TimeCodeGet(unsigned int* low, unsigned int* high) const override;
    void IspClockOff() override;
    std::uint32_t ClockToMicroSecondConvert(unsigned int ticks) override;

    std::uint32_t IspTimestampFrequency() override;
    std::uint32_t IspTimerFrequency() override;
    std::uint32_t IspSMBFrequency() override;
    std::uint32_t SensorInputClockGet() override;

    // Interrupts and routing aren't driven yet.
    void ServiceRoutine(int) override {}
    void IRQSet(eQispInterruptSource) override {}
    void IRQEnable(eQispInterruptSource, unsigned int) override {}
    void IRQDisable(eQispInterruptSource, unsigned int) override {}
    void Mask(eQispInterruptSource) override {}
    void Unmask(eQispInterruptSource) override {}
    int SourceGo(eDataSource, eRegisterBank, eRegisterBank) override { return 0; }
    void DataDestinationConfig(eDataSource, eDataDestination, eRegisterBank) override {}
    void InSel(eInSel, eDataDestination) override {}
    void BEIFConfig(unsigned long, eQispBEIFChromaAlignment, eQispBEIFPixFormat, int,
                    eQispBEIFConfigInSel) override {}
    int CheckProcessingDestinations(unsigned int) override { return 0; }
    std::uint32_t AXIRFEError() const override { return 0; }
    std::uint32_t AXIRBEError() const override { return 0; }
    std::uint32_t AXIWFEError() const override { return 0; }
    std::uint32_t AXIWFEError2() const override { return 0; }
    std::uint32_t AXIWBEError() const override { return 0; }

    // This generation's sensors have them from the board.
    void SensorReset(unsigned long, bool) override {}
    void SensorShutdown(unsigned long, bool) override {}
    void SensorMIPICSIClockGating(unsigned long, bool) override {}
    void SensorClockEnable(unsigned long, bool, unsigned int) override {}

  private:
    std::uintptr_t At(std::uintptr_t offset) const {
        return reinterpret_cast<std::uintptr_t>(baseAddr_) + offset;
    }
    std::uint32_t TimerMode() const;
};
