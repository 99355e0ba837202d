#pragma once
// What the drivers of both projectors share: their chip's registers, and its supplies. A laser may
// shine into a face, so every doubt keeps it dark.

#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/POWER/ProbePower.h"

#include <optional>
#include <span>

class CStrobeLaser : public CStrobeDriver {
  public:
    int SetStrobe(unsigned int) override { return 0; }         ///< the sensor's pulse fires it
    void SetLEDType(eFlashLEDType, unsigned short) override {} ///< a laser stays one
    eFlashLEDType GetLEDType() const override { return ledType_; }

  protected:
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;
    using u64 = std::uint64_t;

    enum Level : u32 { powerUp, arm, armNow, latch, testOn, testOff, powerDown };

    CStrobeLaser(const char* name, CObject* parent, CSMBusController* hIO, u8 address,
                 eFlashLEDType type, const PowerSequence& on);

    bool IsPermitted() { return IsPowerOn() && IsAllowedOn() && !WDTExpired(); }
    /// Why it doesn't shine.
    void ReportDark(Level level);

    static unsigned long long Now(); ///< a time code, for the log

    // False: the chip hasn't taken part.
    bool Read(u8 reg, std::span<u8> bytes) const;
    bool Write(u8 reg, u8 value) const;
    std::optional<u8> Read(u8 reg) const;

    void SupplyOn();
    void SupplyOff();
    /// For a chip that doesn't obey. It is left alone until its supply is switched on again. False:
    /// it may still be armed.
    bool SupplyCut();

    static const PowerSequence supplyOff;

    u8 address_;

  private:
    const PowerSequence& supplyOn_;
    bool hasSupply_ = true, isCut_ = false;
};
