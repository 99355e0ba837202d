#pragma once
// The driver of the block that all of the ISP depends on: its interrupts, the routing of its data,
// its time code and its clocks. Each generation of the chip has a subclass, and a firmware one
// object of that. The base keeps the callbacks of the interrupt sources.

#include "camera/common/PooledMutex.h"
#include "camera/devices/CDeviceDriver.h"
#include "camera/drivers/FE/InterruptCallbacks.h"

#include <array>

class CConfigDrv : public CDeviceDriver {
  public:
    /// In interrupt context, with the source's pending bits. Its result is ignored.
    using Callback = int (*)(void* context, unsigned int status, eQispInterruptSource source);

    /// The first call builds the driver, under the root when `parent` is null.
    static CConfigDrv* Instance(CObject* parent);
    ~CConfigDrv() override; ///< every Unmask() must have had its Mask()

    // --- interrupts ---
    /// What a generation registers with the interrupt manager for its lines.
    static int ISRCallbackWithSource(void* driver, unsigned int line);
    virtual void ServiceRoutine(int line) = 0;
    /// Answers an id, or 0 when the source has no room for another callback. Both are for tasks,
    /// one at a time, and safe against the source's interrupt.
    virtual int InterruptRegister(eQispInterruptSource source, Callback callback, void* context);
    virtual void InterruptUnregister(int id); ///< ignores an unknown one
    virtual void IRQSet(eQispInterruptSource source) = 0;
    virtual void IRQEnable(eQispInterruptSource source, unsigned int bits) = 0;
    virtual void IRQDisable(eQispInterruptSource source, unsigned int bits) = 0;
    /// These two nest.
    virtual void Mask(eQispInterruptSource source) = 0;
    virtual void Unmask(eQispInterruptSource source) = 0;

    // --- routing ---
    /// Starts a source towards the destinations configured for it. Answers its go bit, read back.
    virtual int SourceGo(eDataSource source, eRegisterBank bank, eRegisterBank secondBank) = 0;
    virtual void DataDestinationConfig(eDataSource source, eDataDestination destination,
                                       eRegisterBank bank) = 0;
    virtual void InSel(eInSel input, eDataDestination destination) = 0;
    virtual void BEIFConfig(unsigned long path, eQispBEIFChromaAlignment alignment,
                            eQispBEIFPixFormat format, int YccSrc, eQispBEIFConfigInSel input) = 0;
    /// Polls once a tick. 0: the destinations are idle; 1: still busy.
    virtual int CheckProcessingDestinations(unsigned int tries) = 0;

    // --- bus errors: reading one clears it ---
    virtual std::uint32_t AXIRFEError() const = 0;
    virtual std::uint32_t AXIRBEError() const = 0;
    virtual std::uint32_t AXIWFEError() const = 0;
    virtual std::uint32_t AXIWFEError2() const = 0;
    virtual std::uint32_t AXIWBEError() const = 0;

    // --- time ---
    /// The time code counts the reference clock, divided by two to the power of `mode`.
    virtual void TimerConfig(bool enable, unsigned char mode) = 0;
    virtual void TimeCodeGet(unsigned int* low, unsigned int* high) const = 0;
    virtual void IspClockOff() = 0; ///< stops the time code
    virtual std::uint32_t ClockToMicroSecondConvert(unsigned int ticks) = 0;

    // In Hz.
    virtual std::uint32_t IspTimestampFrequency() = 0;
    virtual std::uint32_t IspTimerFrequency() = 0;
    virtual std::uint32_t IspSMBFrequency() = 0;
    virtual std::uint32_t SensorInputClockGet() = 0;

    // The sensors' lines and clocks, in generations where they come from here.
    virtual void SensorReset(unsigned long sensor, bool on) = 0;
    virtual void SensorShutdown(unsigned long sensor, bool on) = 0;
    virtual void SensorMIPICSIClockGating(unsigned long sensor, bool on) = 0;
    virtual void SensorClockEnable(unsigned long output, bool on, unsigned int clockCode) = 0;

    // --- priority on the memory bus, in generations that can set it ---
    virtual void SensorInterfaceQChainSet(unsigned long /*index*/, unsigned long long /*value*/) {}
    virtual void SispBWROverride(bool, unsigned char, bool, unsigned char) {}
    virtual void SispLTROverride(bool, unsigned char, bool, unsigned char) {}
    virtual void SIFLatencyToleranceFactorSet(unsigned long /*index*/, unsigned long /*factor*/) {}

  protected:
    CConfigDrv(const char* name, CObject* parent, void* base);

    /// Calls the source's callbacks, the most recently registered first.
    void Dispatch(eQispInterruptSource source, std::uint32_t status) const;
    bool HasCallbacks(eQispInterruptSource source) const { return callbacks_.Any(source); }

    mutable PooledMutex mutex_; ///< for the generation's read-modify-writes
    std::array<std::uint32_t, INTERRUPT_SRC_TOTAL> maskCount = {};
    std::array<std::uint32_t, DATA_SOURCE_VELMO_TOTAL> dataSourceConfig_ = {};

  private:
    InterruptCallbacks<Callback> callbacks_;

    static inline CConfigDrv* instance = nullptr;
};

/// Builds the driver of this chip's generation; null without memory.
CConfigDrv* CConfigDrvHxInit(CObject* parent);
