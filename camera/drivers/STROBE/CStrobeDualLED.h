#pragma once
// What the drivers of a flash with cool and warm LEDs share: the choice of colour, the limits, and
// what they report. A chip's driver adds its registers.

#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/STROBE/led/Mixer.h"

#include <optional>

class CStrobeDualLED : public CStrobeDriver {
  public:
    /// For SetStrobe: the chip's brightness stays as it is.
    static constexpr unsigned keepBrightness = 0xFFFE;

    using CObject::Info;
    int Info() const override;
    std::uint64_t IDGet() const override { return row_.id; }
    void DurationGet(unsigned int* first, unsigned int* second) override;
    void SetLEDType(eFlashLEDType type, unsigned short) override { ledType_ = type; }
    eFlashLEDType GetLEDType() const override { return ledType_; }
    bool TorchOnGet() override { return torchOn_; }
    void PowerLost() override { NoteDark(), powerOn_ = false; }

    void SetColorMode(unsigned char mode, unsigned short param) override;
    void SetCCT(unsigned short cct, unsigned int lux) override;
    unsigned int GetCStrMax() override { return CstrNom; }
    unsigned int GetCPreMax() override { return CpreNom; }
    /// No torch is bright enough to need dimming.
    unsigned int Fp2Cpre(unsigned char, unsigned int, unsigned int, unsigned int, unsigned short,
                         unsigned short, unsigned int) override {
        return CpreNom;
    }
    unsigned int AdjustMainFlash(unsigned short factor, unsigned int cstr) override {
        return mixer_.adjusted(cstr, factor);
    }
    bool LEDColorParamsConfig(unsigned short cctMin, unsigned short cctMax, unsigned short nPoints,
                              void* table) override;
    bool LEDLumaParamsConfig(unsigned short luminanceRatio, unsigned short nPoints,
                             void* table) override;
    void SetLEDPerModuleCalibData(unsigned char* data, unsigned long size) override;
    void GetWhitePointProjector(unsigned int cstr, float* intensity, float* warmFraction,
                                eFlashLEDType* type, sPerModuleLEDCalibData* calib) const override;

    int LEDIndicatorContrl(unsigned short, unsigned char, unsigned char) override {
        return Reset();
    }
    /// 0 is off, and 255 all that the limit allows.
    int LEDTorchControl(unsigned int level) override;
    void LEDConvertStrobeRegisterToCurrents(unsigned int cstr, unsigned int* total,
                                            unsigned int* cool) override;
    void LEDTorchCurrentsGet(unsigned short* cool, unsigned short* warm) override;

    // A value above the preset is reported, and stored all the same.
    int LEDPreFlashCurrentLimitSet(unsigned short mode, unsigned short level) override;
    int LEDMainFlashCurrentLimitSet(unsigned short mode, unsigned short level) override;
    int LEDTorchCurrentLimitSet(unsigned short mode, unsigned short level) override;
    int LEDFlashlightCurrentLimitSet(unsigned short mode, unsigned short level) override;

  protected:
    struct Row {
        const led::Chip& leds;
        std::uint16_t id;
        std::uint8_t address;
        /// The presets of the limits, with 16 fraction bits: of torch and pre-flash and of the
        /// flashlight in mA, of the main flash in A.
        std::uint32_t torch, flashlight, mainFlash;
        unsigned mostTorchCurrent;   ///< mA of one output
        unsigned manualFlashCurrent; ///< mA of a flash that takes its colour from a torch pair
        unsigned duration;
        bool quiet; ///< it complains in debug messages only
    };
    /// A chip on its bus.
    struct Registers {
        CSMBusController* bus;
        std::uint8_t address;

        /// Up to four registers, the first in the highest byte.
        std::optional<std::uint32_t> Read(std::uint8_t reg, unsigned bytes = 1) const;
        void Write(std::uint8_t reg, std::uint32_t value, unsigned bytes = 1) const;
        /// Waits until the chip has it, and repeats it if need be.
        void WriteSurely(std::uint8_t reg, std::uint32_t value, unsigned bytes = 1) const;
        /// A chip that is absent is no error of the bus.
        std::optional<std::uint32_t> Probe(std::uint8_t reg) const;
    };
    struct Pairs {
        std::uint16_t CpreMan = 0, CstrMan = 0;
    };
    /// A bit of a chip's fault registers.
    struct Fault {
        std::uint32_t mask;
        const char* text;
    };
    enum ColorMode : std::uint8_t { automatic, fixedCCT, warmPercent, manualPair };

    CStrobeDualLED(const char* name, CObject* parent, CSMBusController* bus, const Row& row);

    static std::uint32_t Board();
    /// The bus that the board's table gives the first camera's flash; null without one.
    static CSMBusController* WiredBus(unsigned chip);

    virtual Pairs PairsOfWarmth(unsigned percent) const = 0;
    void NoteDark();
    /// What the limit and its ratio make of the main flash, against the preset.
    double MainFlashFactor() const;
    /// The flash's currents within its limit, in mA as a word of amperes holds them.
    std::array<double, 2> MainFlashCurrents(unsigned cstr) const;
    /// The halves of an override's word.
    static std::array<double, 2> Halves(std::uint32_t word) {
        return {(word >> 16) / 256.0, (word & 0xFFFF) / 256.0};
    }
    /// What the four levels of the flashlight are parts of.
    static unsigned FlashlightDivisor(std::uint32_t levels);
    static void PrintFaults(const char* heading, std::uint32_t flags, int digits,
                            std::span<const Fault> faults);

    const Row& row_;
    const Registers chip_;
    led::Mixer mixer_;
    std::uint16_t CpreNom, CstrNom; ///< the pairs in force
    bool torchOn_ = false;
    bool coolOn_ = false, warmOn_ = false; ///< by torch or flashlight
    /// There are two LEDs of each colour.
    std::array<std::uint16_t, 2> torchRegister_ = {};

  private:
    void LimitSet(const char* setter, unsigned mode, unsigned level, std::uint32_t preset,
                  std::uint32_t& limit, std::uint32_t& ratio);
    void Complain(const char* setter, const char* format, unsigned value) const;

    std::uint8_t colorMode_ = automatic;
    Pairs manual_;
    unsigned ambientLux_ = 0;
    std::uint16_t torchControlLevel_ = 0;
};
