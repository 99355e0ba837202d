#pragma once
// An older rear camera: 4096 x 3072 on two lanes of the low-power link, in two revisions. Its
// second exposure follows the first by a ratio. The IMX313 derives from it.

#include "camera/drivers/SENSOR/IMX303/IMX303RegSetting.h"
#include "camera/drivers/SENSOR/family/CImageSensorLinked.h"

class CImageSensorIMX303 : public CImageSensorLinked {
  public:
    static constexpr imx::Chip chip = {.id = 0x303,
                                       .address = 0x10,
                                       .busClock = 1'000'000,
                                       .interface = imx::Interface::lpdp,
                                       .registers = {{0x014E, 2},
                                                     {0x0156, 2},
                                                     {0x0149},
                                                     {0x014B},
                                                     imx::linked::x_start,
                                                     imx::linked::scope_y_start,
                                                     imx::linked::output_width,
                                                     imx::linked::output_height},
                                       .lineLength = 4096,
                                       .frameLength = 3072,
                                       .hdrRatio = 2048,
                                       .testPatterns = 9,
                                       .nvmSize = 4096,
                                       .shading = imx::shading_15x11,
                                       .infoWords = {376, 312},
                                       .basicModuleInfo = {true, true, false}};

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);
    static CImageSensor* IsFakeAttached(CSMBusController*, const char* name, CObject* parent,
                                        const sSensorModuleDeviceData* module, std::uint8_t,
                                        unsigned long id);

    CImageSensorIMX303(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, bool fake,
                       const imx::Chip* ownChip = &chip);

    using CImageSensorLinked::ExposureWithTotalVUpdate, CImageSensorLinked::StreamingStart;

    int Standby(bool) override;
    int StreamingStart() override;
    int StreamingStart(unsigned int totalV, unsigned int exposure, unsigned int gain) override;
    int StreamingStop() override;

    // Modes, exposure and readout.
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int set) override;
    bool IsPhotoConfiguration(unsigned int config) const override {
        return config < 2 || config == 4 || config == 6 || config == 7;
    }
    unsigned int PixFreqGet(unsigned long) override { return ModeOrFirst().pixClk; }
    unsigned short FrameRateSet(unsigned short fps) override;
    int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) override;
    unsigned int SensorShutterValueQuery(unsigned int exposure) override;
    void ReadOutSizeSet(bool custom, unsigned short, unsigned short, unsigned short yStart,
                        unsigned short yEnd, bool shortPosition) override;
    std::size_t NonImageDataMaxSizeGet(unsigned int config) const override;

    float SensorTemperatureReadGet() override;

    // The link.
    int FullLinkTraining() override;
    /// Once a frame: ES1 changes its link's rate in two steps.
    void SensorAgileMipiTrigger() override;
    int GetLPDPChannelAssignment(int channel) override;
    /// To the receiver's configuration, 15 bytes at most. 0, or -1.
    int LPDPAuxWrite(unsigned int address, unsigned char length, const unsigned char* data);

    // The module.
    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    int ApsCalDataGet(sApsCalData* data) override;
    int DistCalDataGet(sDistortionCalData* data) override;
    int ExtBaseCalDataGet(sExtBaseCalData* data) override { return CopyOut(pBaseCalData_, data); }
    /// 100 and 101 print the calibration of the optics.
    int DbgLevelSet(int level) override;

  protected:
    const imx::ModeTable& Modes() const override { return *RegisterSets().table; }
    const sSensorRegCfgPtrs& RegisterSets() const override {
        return IsES1() ? imx303::es1_sets : imx303::es2_sets;
    }
    int LinkRateSet(unsigned long value) override;
    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    unsigned int ExposureRoom() const override {
        return IsSifrS() ? totalV_ >> 1 & 0x7FFF : totalV_;
    }
    unsigned int FrameLengthCode(unsigned int totalV) const override;
    bool HasSecondExposure(unsigned long config) const override {
        return config == 4 || (config == 7 && !IsES1());
    }
    bool IsFollower() const override { return syncRole_ == 2; }
    unsigned short DefaultHsOutputLevel() const override { return Nvm()[2] == 12 ? 275 : 400; }
    bool ShadingRead(std::span<std::uint8_t> grid) override;
    void FocusCalibrationDump() override;
    void OisCalDataLoadFromNVM() override;

    /// Whether the link's timing asks it to sleep between frames.
    virtual bool AllowsAlpm(unsigned int set) const { return IsES1() || (set != 3 && set != 6); }
    /// ES2, while it streams. False: it is refused.
    virtual bool RateOverride(unsigned long code) { return LinkRateOverride(code); }
    /// Sets the focus actuator's identity and limits.
    virtual void FocusLimitsRead();

    bool IsES1() const { return esRevision_ == 1; }

  private:
    /// The mode whose two exposures each have a frame of their own.
    bool IsSifrS() const { return currentConfig_ == 7 && !IsES1(); }
    void UpdateLpdpOutPatch();
    void ThumbnailStreamsAllocate();
    void ModuleInfoGetGE();
    void ApsCalDataLoadFromNVM();
    /// One build's memory reads wrongly without error correction.
    bool NvmIsUnreliable() const { return eccOff_ && Nvm().be16(4) == 0x3040; }

    HeapArray<sDistortionCalData> pDistCalData_{1, "pDistCalData"};
    bool eccOff_ = false;
    std::uint16_t linkTiming_ = 0x0200;
    std::uint32_t numAgileUpdates_ = 0; ///< steps of a change of rate that are still to come
};
