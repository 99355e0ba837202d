#pragma once
// The configuration block of the Fiske generation. Time and the memory bus, interrupts and routing
// have a source file each.

#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/FE/FieldBlock.h"
#include "camera/drivers/FE/interrupt_registers.h"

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

    void ServiceRoutine(int isrSource) override;
    int InterruptRegister(eQispInterruptSource source, Callback callback, void* context) override;
    void InterruptUnregister(int id) override; ///< the last one disables the source's bits
    void IRQSet(eQispInterruptSource source) override;
    void IRQEnable(eQispInterruptSource source, unsigned int bits) override;
    void IRQDisable(eQispInterruptSource source, unsigned int bits) override;
    void Mask(eQispInterruptSource qispSource) override;
    void Unmask(eQispInterruptSource qispSource) override;

    int SourceGo(eDataSource src, eRegisterBank bank, eRegisterBank) override;
    void DataDestinationConfig(eDataSource src, eDataDestination targetFld,
                               eRegisterBank bank) override;
    void InSel(eInSel input, eDataDestination destination) override;
    void BEIFConfig(unsigned long path, eQispBEIFChromaAlignment alignment,
                    eQispBEIFPixFormat format, int YccSrc, eQispBEIFConfigInSel) override;
    int CheckProcessingDestinations(unsigned int tries) override;

    std::uint32_t AXIRFEError() const override { return AXIWFEError(); }
    std::uint32_t AXIRBEError() const override { return AXIWBEError(); }
    std::uint32_t AXIWFEError() const override;
    std::uint32_t AXIWFEError2() const override;
    std::uint32_t AXIWBEError() const override;

    void SensorInterfaceQChainSet(unsigned long index, unsigned long long value) override;
    void SispBWROverride(bool enable, unsigned char value, bool enable2,
                         unsigned char value2) override;
    void SispLTROverride(bool enable, unsigned char value, bool enable2,
                         unsigned char value2) override;
    void SIFLatencyToleranceFactorSet(unsigned long index, unsigned long factor) override;

    // This generation's sensors have them from the board.
    void SensorReset(unsigned long, bool) override {}
    void SensorShutdown(unsigned long, bool) override {}
    void SensorMIPICSIClockGating(unsigned long, bool) override {}
    void SensorClockEnable(unsigned long, bool, unsigned int) override {}

  private:
    fe::FieldBlock Registers() const { return fe::FieldBlock(baseAddr_); }
    std::uint32_t TimerMode() const;
    void RegisterLines();
    void UnregisterLines();
    void SelectInputFor(eDataSource src, eDataDestination destination);

    std::array<std::uint32_t, PLATFORM_INT_QISP_LAST - PLATFORM_INT_QISP_FIRST + 1> isrHandle = {};
    /// With dataSourceConfig_, what a source's next start writes. These hold for one start only.
    std::array<std::uint32_t, DATA_SOURCE_VELMO_TOTAL> farDestinations_ = {};
};
