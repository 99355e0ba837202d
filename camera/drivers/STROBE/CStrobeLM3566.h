#pragma once
// A flash of two chips. Each drives a cool LED and a warm one; on some boards the first has
// both cool ones, and the second both warm ones.

#include "camera/drivers/STROBE/CStrobeDualLED.h"

class CStrobeLM3566 final : public CStrobeDualLED {
  public:
    /// A new driver, or null when the first chip doesn't answer.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);
    CStrobeLM3566(const char* name, CObject* parent, CSMBusController* bus);
    ~CStrobeLM3566() override;

    /// Chips that drive an LED are left alone.
    int Reset() override;
    int Standby(bool enter) override;
    void PowerOn() override;
    void PowerOff() override;

    // Torch and flashlight leave any camera's flash alone: then the answer is flashAtWork.
    /// 0 puts out any camera's torch.
    int LEDTorchControl(unsigned int level) override;
    int SetTorch(unsigned int cpre) override;
    int SetPreFlash(unsigned int cpre) override;
    /// Arms the chips; the sensor's pulse fires them.
    int SetStrobe(unsigned int cstr) override;
    /// A byte for each LED, from the highest on: cool and warm of the first chip, then the
    /// second's.
    int LEDIndividualFlashlightControl(unsigned int levels) override;
    unsigned int gStrLookup(unsigned int cpre, unsigned int cstr) override;
    unsigned char StrobeNTCStatusGet() override;

  private:
    static const Row row;

    Pairs PairsOfWarmth(unsigned percent) const override;
    void Shine(unsigned cpre, std::uint32_t override, std::uint32_t limit, std::uint32_t ratio,
               std::uint8_t threshold);
    unsigned TorchCode(double milliamperes) const;
    unsigned FlashCode(double milliamperes) const;
    /// What a chip's two brightness registers get.
    std::uint16_t PairFor(std::size_t chip, led::Both codes) const;
    std::uint8_t WithNtc(unsigned enable) const;
    std::uint8_t NtcValue(bool mayOverride) const;
    void WriteBoth(std::uint8_t reg, std::uint8_t value) const;
    void TakeOver();

    /// Both rear cameras have a driver of their own for the same chips. This one has set their
    /// light.
    static CStrobeLM3566* inCharge_;
    static bool flashes_; ///< it shines before a flash, or is armed for it

    const std::array<Registers, 2> chips_;
    const bool colourByChip_;
    std::uint8_t ivfmRegPreset_ = 0;
};
