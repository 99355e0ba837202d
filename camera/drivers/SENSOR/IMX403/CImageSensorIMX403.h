/*
 * Declares the driver and answers its small questions in place, mostly from fixed mode numbers
 * that have to agree with the order of the mode table. Several overrides name CImageSensorSifr to
 * step over the IMX353's behaviour, while the larger methods extend it. The private fields carry
 * quiet times from their calculation to the moment they are sent.
 */
#pragma once
// A rear camera of 4224 x 3176 on three lanes: the IMX353's successor, with a larger memory, eight
// quiet times and two sets of link rates.

#include "camera/drivers/SENSOR/IMX353/CImageSensorIMX353.h"

class CImageSensorIMX403 final : public CImageSensorIMX353 {
  public:
    // Copied from the IMX343, not from the IMX353 it derives from, so changes to the IMX353's chip
    // don't arrive here. The memory size of 6,144 has to cover byte 6114, which ModuleInfoGet
    // reads.
    static constexpr imx::Chip chip = [] {
        imx::Chip it = CImageSensorIMX343::chip;
        it.id = 0x403;
        it.frameLength = 3176;
        it.nvmSize = 6144;
        it.infoWords[1] = 0x166;
        return it;
    }();

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX403(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    using CImageSensorIMX353::StreamingStart;

    // Calls CImageSensorSifr by name, as do ReadOutSizeSet, NonImageDataMaxSizeGet,
    // FlashOutPulseConfig and Start. What the classes between do in these methods is skipped, and
    // a change made there has no effect on this sensor.
    void InfoGet(sCImageSensorInfo* pInfo) const override { CImageSensorSifr::InfoGet(pInfo); }
    int StreamingStart() override;
    int StreamingStart(unsigned int totalV, unsigned int exposure, unsigned int gain) override;
    int StreamingStop() override;

    // Modes and readout.
    void ConfigUpdate(unsigned long number) override;
    int InitSettingsSet(unsigned int number) override;
    // The two modes whose frames have 13,428 lines.
    bool IsSifrOnGet(unsigned long config) const override { return config == 1 || config == 7; }
    // True for modes 0, 1, 3, 5 and 6.
    bool IsPhotoConfiguration(unsigned int config) const override {
        return config < 7 && config != 2 && config != 4;
    }
    unsigned int GetMinVSizeForBracketing() override;
    void ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                        unsigned short yStart, unsigned short yEnd, bool sifr) override {
        CImageSensorSifr::ReadOutSizeSet(overwrite, xStart, xEnd, yStart, yEnd, sifr);
    }
    std::size_t NonImageDataMaxSizeGet(unsigned int config) const override {
        return CImageSensorSifr::NonImageDataMaxSizeGet(config);
    }
    void FrameSkipIntervalSet(unsigned int interval) override;
    unsigned int ComputeQuietTime(unsigned int yReadOutSize, bool) override;
    void UpdateSifrQuietTime() override;
    void UpdateQuietTime() override;

    // Exposure.
    unsigned short FrameRateSet(unsigned short fps) override;
    unsigned int FineIntegrationGet(unsigned int config) const override;
    unsigned int coarseIntLinesMinGet(unsigned int) const override { return 16; }
    // Lengths go in steps of four: 6,717 becomes 6,720 when rounded up and 6,716 otherwise. The
    // mask also limits the lower answer to 19 bits.
    unsigned int FrameSizeQuery(unsigned int lines, bool roundUp) const override {
        return roundUp ? arch::round_up(lines, 4) : lines & 0x7FFFC;
    }
    unsigned int OffsetForSifrRDHeightGet() const override { return 185; }

    // The link, flash and temperature.
    int CurrAgileFreqArraySet(unsigned long index) override;
    int FullLinkTraining() override;
    void FlashOutPulseConfig(float delayUs, float widthUs) override {
        CImageSensorSifr::FlashOutPulseConfig(delayUs, widthUs);
    }
    float SensorTemperatureReadGet() override;
    // Answers 0 without writing to the sensor, so a caller can't tell that nothing was done.
    // ExtBaseCalDataSet does the same.
    int BlackLevelClampEnable(bool) override { return 0; }

    // The module.
    void ModuleInfoGet() override;
    int ExtBaseCalDataSet(sExtBaseCalData*) override { return 0; }
    int FPDCGet(sCIspCmdChSensorFPDCGet* command) override;

  protected:
    int Start() override { return CImageSensorSifr::Start(); }
    const imx::ModeTable& ModesAt(unsigned long) const override;
    const imx343::Tables& TablesGet() const override;
    void ExposureLimitsSet(unsigned long number) override;
    void ModeLoaded() override;
    void MultiDeviceSyncConfig() override;
    std::span<const std::uint16_t> LinkRates() const override;
    /// A link that stays awake has its usual rates.
    bool IsRateOverridden() const override {
        return alpm_ && CImageSensorIMX353::IsRateOverridden();
    }
    // One word covers both 0x0525 and 0x0526, each with 1.
    imx::Write LinkUpdate() const override { return imx::word(0x0525, 0x0101); }
    void SetHSOutputReg(int millivolts) override;
    unsigned short DefaultHsOutputLevel() const override { return BoardHsOutputLevel(0); }
    const imx::ShadingGrid& Shading() const override;
    bool ShadingRead(std::span<std::uint8_t> grid) override;

  private:
    /// Four lines of each exposure.
    using QuietTimes = std::array<std::uint32_t, 4>;
    // Also depends on the current mode, yScanSize_ and windowRows_, which must be up to date
    // before the call.
    QuietTimes QuietTimesFrom(std::uint32_t base) const;
    std::uint8_t SectionedShadingRevision() const;

    // Both sets start with the resting values, which the second one takes again whenever there is
    // no second exposure.
    QuietTimes quietTimes_ = {8, 8, 4, 4}, secondQuietTimes_ = {8, 8, 4, 4};
    // Set by ComputeQuietTime alone. Until its first call it is 0, which would make every row
    // count as unsent.
    std::uint32_t windowRows_ = 0;
    // Raised by UpdateSifrQuietTime and lowered by a successful send. It starts false, so nothing
    // goes out before the first calculation.
    bool quietTimesPending_ = false;
};
