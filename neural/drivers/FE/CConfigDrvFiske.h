/*
 * Declares the configuration driver with a fixed table of 256 interrupt sources, each with its own
 * count of users. Unmask switches a source on when the count leaves 0, and Mask switches it off
 * when the count returns there. The registry functions override the base to add locking, and
 * resetting or servicing needs no work here.
 */
#pragma once

#include "neural/drivers/FE/CConfigDrv.h"

class CConfigDrvFiske final : public CConfigDrv {
  public:
    static constexpr unsigned sources = 256;

    explicit CConfigDrvFiske(CObject* parent);

    int Reset() override { return 0; }
    int Standby(bool) override { return 1; }

    void ServiceRoutine(unsigned) override {}
    std::uint32_t InterruptRegister(unsigned source, Callback callback, void* argument) override;
    void InterruptUnregister(std::uint32_t id) override;
    void IRQSet(unsigned source);
    void IRQEnable(unsigned source, std::uint32_t bits);
    void IRQDisable(unsigned source, std::uint32_t bits);
    /// These two count: a source is masked when its last user has masked it.
    void Mask(unsigned source);
    void Unmask(unsigned source);

    // This generation reports no bus errors.
    std::uint32_t AXIRFEError() const { return 0; }
    std::uint32_t AXIRBEError() const { return 0; }
    std::uint32_t AXIWFEError() const { return 0; }
    std::uint32_t AXIWFEError2() const { return 0; }
    std::uint32_t AXIWBEError() const { return 0; }

    void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) const override;
    std::uint32_t IspTimestampFrequency() const override { return IspTimerFrequency(); }
    std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) const override;
    std::uint32_t IspTimerFrequency() const;

  private:
    static constexpr std::uint32_t no_line = 0xFFFF;
    // A default entry has no line and an empty mask: enabling it changes no bits and leaves the
    // interrupt manager alone.
    struct Source {
        std::uint32_t line = no_line;
        std::uint32_t set = 0, enable = 0; ///< register offsets
        std::uint32_t mask = 0;
        std::uint32_t users = 0;
    };
    // source has to be below 256.
    Source& At(unsigned source);

    Source sources_[sources];
};
