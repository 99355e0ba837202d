#pragma once
// A flash of one chip with four outputs: two cool LEDs, then two warm ones.

#include "camera/drivers/STROBE/CStrobeDualLED.h"

class CStrobeLM3567 final : public CStrobeDualLED {
  public:
    /// A new driver, or null when the chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
    CStrobeLM3567(const char* name, CObject* parent, CSMBusController* bus, std::uint8_t revision);

    /// Only a chip that has just got power is set up.
    int Reset() override;
    int Standby(bool enter) override;
    void PowerOn() override;
    void PowerOff() override;
    /// Whether the chip has been set up.
    bool IsPowerOn() override;

    int SetTorch(unsigned int cpre) override;
    int SetPreFlash(unsigned int cpre) override;
    /// Arms the chip, unless the currents are overridden; the sensor's pulse fires it.
    int SetStrobe(unsigned int cstr) override;
    /// The two highest bytes set the currents, cool and warm; the others only switch a colour on.
    int LEDIndividualFlashlightControl(unsigned int levels) override;
    unsigned int gStrLookup(unsigned int cpre, unsigned int cstr) override;
    unsigned char StrobeNTCStatusGet() override;

  private:
    static const Row row;

    Pairs PairsOfWarmth(unsigned percent) const override;
    /// Writes the thresholds.
    void UpdateStrobeOverrides();
    /// Answers the outputs that are on.
    unsigned Shine(unsigned cpre, std::uint32_t override, std::uint32_t limit, std::uint32_t ratio);
    void WriteTorch(led::Both codes, unsigned enable);
    led::Both TorchCodes(std::array<double, 2> milliamperes) const;
    led::Both FlashCodes(std::array<double, 2> milliamperes) const;
    static void PinSet(bool high);
    static bool IsP1Board();
    bool HasFineSteps() const { return auxFlag_ > 64; }

    std::uint8_t flashlightEnable_;
};
