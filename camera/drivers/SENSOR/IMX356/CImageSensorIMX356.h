/*
 * Declares what sets this driver apart from the IMX353's: its chip number, its probe, and limits
 * that depend on the mode number. Most of the small overrides answer from the number they are
 * given, while OffsetForSifrRDHeightGet reads currentConfig_ and so needs the mode to be set
 * first.
 */
#pragma once
// The IMX353's successor, with the same array. Its first modules still give the IMX353's identity.

#include "camera/drivers/SENSOR/IMX353/CImageSensorIMX353.h"

class CImageSensorIMX356 : public CImageSensorIMX353 {
  public:
    // Everything but the number is the IMX353's, so a change to that chip's address or sizes
    // arrives here too. The probe and the constructor both use this copy.
    static constexpr imx::Chip chip = [] {
        imx::Chip it = CImageSensorIMX353::chip;
        it.id = 0x356;
        return it;
    }();

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorIMX356(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    void ModuleInfoGet() override;
    int InitSettingsSet(unsigned int number) override;
    // InitSettingsSet calls this after the register tables, so an override's clock values are
    // written after theirs.
    virtual void InputClockFreqSet();
    // Goes to CImageSensorSifr by name, past any version in the classes between.
    void ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                        unsigned short yStart, unsigned short yEnd, bool sifr) override {
        CImageSensorSifr::ReadOutSizeSet(overwrite, xStart, xEnd, yStart, yEnd, sifr);
    }
    bool IsSifrOnGet(unsigned long config) const override { return config == 7 || config == 9; }
    unsigned int FineIntegrationGet(unsigned int config) const override;
    unsigned int coarseIntLinesMinGet(unsigned int config) const override {
        return config == 5 || config == 7 ? 16 : 8;
    }
    unsigned int OffsetForSifrRDHeightGet() const override {
        return currentConfig_ == 7 ? 241 : 57;
    }
    float SensorTemperatureReadGet() override;

  protected:
    const imx::ModeTable& ModesAt(unsigned long index) const override;
    const imx343::Tables& TablesGet() const override;
    std::uint16_t ConfigurationCode() const override;
    void ExposureLimitsSet(unsigned long number) override;
    void ModeLoaded() override;
    bool IsES1() const override { return false; }
};
