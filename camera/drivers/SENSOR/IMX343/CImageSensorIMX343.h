#pragma once
// The rear wide camera: 4224 x 3024 with focus pixels, on the low-power link. The IMX353 and its
// relatives derive from it.

#include "camera/drivers/SENSOR/IMX343/IMX343RegSetting.h"
#include "camera/drivers/SENSOR/family/CImageSensorSifr.h"

class CImageSensorIMX343 : public CImageSensorSifr {
  public:
    static constexpr imx::Chip chip = {.id = 0x343,
                                       .address = 0x10,
                                       .busClock = 1'000'000,
                                       .interface = imx::Interface::lpdp,
                                       .registers = imx::linked::frame_registers,
                                       .lineLength = 4224,
                                       .frameLength = 3024,
                                       .hdrRatio = 1024,
                                       .testPatterns = 9,
                                       .nvmSize = 4096,
                                       .shading = imx::shading_15x11,
                                       .infoWords = {0x178, 0x138},
                                       .basicModuleInfo = {true, true, true}};

    /// A new driver, with its supplies on, or null.
    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX343(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, bool fake);
    ~CImageSensorIMX343() override { ParsersDelete(); }

    using CImageSensorSifr::AnalogGainUpdate, CImageSensorSifr::DigitalGainUpdate;
    using CImageSensorSifr::ExposureUpdate, CImageSensorSifr::ExposureWithTotalVUpdate;
    using CImageSensorSifr::StreamingStart, CImageSensorSifr::TotalVSizeSet;

    void InfoGet(sCImageSensorInfo* pInfo) const override;
    void PowerOn() override { imx::PowerOnSequence.Run(&powerRailMap_); }
    void PowerOff() override { imx::PowerOffSequence.Run(&powerRailMap_); }
    int Reset() override;
    int Standby(bool enable) override;
    int StreamingStart() override;
    int StreamingStop() override;

    // Modes and readout.
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int number) override;
    bool IsPhotoConfiguration(unsigned int config) const override { return config < 2; }
    unsigned int GetMinVSizeForBracketing() override;
    void ReadOutSizeSet(bool overwrite, unsigned short xStart, unsigned short xEnd,
                        unsigned short yStart, unsigned short yEnd, bool sifr) override;
    void FrameSkipIntervalSet(unsigned int interval) override;
    unsigned int ComputeQuietTime(unsigned int yReadOutSize, bool sifr) override;

    // Exposure and gains.
    unsigned int MaxIntegrationTimeGet(unsigned int configNum) override;
    bool SifrInSensorSkipGet() override { return true; }
    unsigned int SifrReadoutOffsetQuery(unsigned int lines) override {
        return arch::round_up(lines, 16);
    }
    unsigned int OffsetForSifrRDHeightGet() const override { return 57; }

    // The link.
    int FullLinkTraining() override;
    unsigned int PixFreqGet(unsigned long index) override;

    // Flash, temperature and black level.
    int FlashOutRequest(bool on) override;
    void FlashOutPulseConfig(float delayUs, float widthUs) override;
    float SensorTemperatureReadGet() override;
    int BlackLevelClampEnable(bool on) override;
    void ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                        bool readSecond) override;
    void ReadEVMBlackLevel(int* levels, bool total, bool colors) override;

    // The module.
    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    /// 1: there is no such byte to be had.
    int NVMReadByteFromSensor(unsigned int offset, unsigned char* out);
    int getSensorSerialNumString() override;
    int GetProjectID() override;
    int GetProjectVer() override;
    /// Not for a module with a parser, which has taken the factor from the module's memory.
    int OisCalFudgeFactorSet(float factor) override {
        return IsParsed() ? 1 : CImageSensorSifr::OisCalFudgeFactorSet(factor);
    }
    int ApsCalDataGet(sApsCalData* data) override;
    int DistCalDataGet(sDistortionCalData* data) override;
    int ExtBaseCalDataGet(sExtBaseCalData* data) override;
    int ExtBaseCalDataSet(sExtBaseCalData* data) override;
    int DacFromPFL() override;

  protected:
    CImageSensorIMX343(const imx::Chip& ownChip, PDAF::SensorID focusPixels, const char* name,
                       CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, bool fake);

    /// While it streams, those of the clock with which it was started.
    const imx::ModeTable& Modes() const override {
        return ModesAt(isStreaming_ ? loadedPixFreq_ : pixFreqConfig_);
    }
    const sSensorRegCfgPtrs& RegisterSets() const override { return TablesGet().sets; }
    int LinkRateSet(unsigned long value) override;
    unsigned int ExposureRoom() const override { return totalV_ / 2; }
    bool ShadingRead(std::span<std::uint8_t> grid) override;
    int Start() override;
    unsigned short DefaultHsOutputLevel() const override { return BoardHsOutputLevel(1); }
    void PseudoRandomPatternPrepare() override { Send({{0x05D4, 0x0F}}); }
    bool TakesLongPatternAtRest() const override { return true; }
    void FocusCalibrationDump() override;
    void OisCalDataLoadFromNVM() override;

    /// At a pixel-clock configuration.
    virtual const imx::ModeTable& ModesAt(unsigned long index) const;
    virtual const imx343::Tables& TablesGet() const;
    /// Sets the margin, and the lines of which an exposure is a multiple.
    virtual void ExposureLimitsSet(unsigned long number);
    /// Between the output size and the thumbnails.
    virtual void ModeLoaded() {}

    virtual bool IsES1() const { return esRevision_ < 2; }
    /// The module's build and configuration, as the log shows them.
    virtual std::uint16_t ConfigurationCode() const { return Nvm().be16(newLayout_ ? 37 : 4); }
    /// The wide modules of project 25; the first of them called themselves 14.
    bool IsProjectGA() const {
        return newLayout_ ? Nvm()[34] == 25 : Nvm()[1] == 25 || Nvm()[1] == 14;
    }
    /// Reads revision and memory, and finds the memory's layout.
    void ModuleLoad();
    /// The oldest modules get their own parser. Others get the general ones, if they are `wanted`;
    /// that for sections only if the memory may have some.
    void ParsersCreate(bool wanted, bool knowsOldest = true, bool maybeSectioned = true);
    /// The better of the two, or null.
    CNVMParserBase* Parser() const { return pNVMParserDual_ ? pNVMParserDual_ : pNVMParser_; }
    void ModuleInfoGet_New();
    void ModuleInfoGetGB();
    /// The actuator's codes are stored less `focusOffset`.
    void ModuleInfoGet_Old(std::uint16_t focusOffset);
    /// Without a parser from the places that the older layout has for them.
    void FocusPixelsDecode(const CNVMParserBase* parser);
    void LoadDefectTable(unsigned short nvmBase, unsigned short hermitBase,
                         unsigned short columnOffset, unsigned short rowOffset);

    CNVMParserBase *pNVMParser_ = nullptr, *pNVMParserDual_ = nullptr; ///< its own
    bool newLayout_ = false; ///< of the module's memory: in sections
    std::uint8_t linkSetting_ = 0x11;

  private:
    std::uint16_t loadedPixFreq_ = 0;
    bool WantsLatePatch() const;
    void ParsersDelete();
    bool IsParsed() const { return newLayout_ && Parser() != nullptr; }
    /// 0 in a module that was never programmed.
    std::uint8_t NvmRevision() const { return Nvm()[newLayout_ ? 2 : 0]; }
    void ApsCalDataLoadFromNVM();
    void LevelsRead(const imx::BlackLevelRegisters& where, const char* exposure, int* levels,
                    bool total, bool colors);
};
