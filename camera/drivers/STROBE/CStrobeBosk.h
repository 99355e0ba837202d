#pragma once
// A front camera's light of one brightness, switched by a pin.

#include "camera/devices/CStrobeDriver.h"

class CGPIODriverISP;

class CStrobeBosk : public CStrobeDriver {
  public:
    /// A new driver, or null when the board has none.
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);

    std::uint64_t IDGet() const override { return 0xFFC0; }
    int Reset() override { return Switch(false); }
    int Standby(bool) override { return Switch(false); }
    void PowerOff() override { Switch(false); }
    int SetStrobe(unsigned int) override { return Switch(true); }
    void SetCCT(unsigned short cct, unsigned int) override { cctNow_ = preFlashCCTEstimate_ = cct; }
    unsigned int gStrLookup(unsigned int, unsigned int) override;
    void DurationGet(unsigned int* first, unsigned int* second) override {
        *first = 220, *second = 10;
    }
    void LEDConvertStrobeRegisterToCurrents(unsigned int, unsigned int* total,
                                            unsigned int* cool) override {
        *total = *cool = strobeCurrent_[0];
    }
    void SetLEDType(eFlashLEDType type, unsigned short) override { ledType_ = type; }
    eFlashLEDType GetLEDType() const override { return ledType_; }
    void GetWhitePointProjector(unsigned int, float* intensity, float* warmFraction,
                                eFlashLEDType* type, sPerModuleLEDCalibData* calib) const override;

  protected:
    CStrobeBosk(const char* name, CObject* parent, CSMBusController* bus, bool hasPin);

  private:
    int Switch(bool on);

    CGPIODriverISP* const gpioDrv; ///< null: there is no pin
    std::uint16_t cctNow_ = 5500;
};

/// The display as that light: every board has it. The host lights it; few boards have the pin.
class CStrobeDisplay final : public CStrobeBosk {
  public:
    static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                     unsigned long channel);

    std::uint64_t IDGet() const override { return 0xD5FA; }
    unsigned int gStrLookup(unsigned int, unsigned int) override { return 256; }
    void DurationGet(unsigned int* first, unsigned int* second) override {
        *first = 0xFFFFFFFF, *second = 10;
    }

  private:
    CStrobeDisplay(const char* name, CObject* parent, CSMBusController* bus, bool hasPin)
        : CStrobeBosk(name, parent, bus, hasPin) {}
};
