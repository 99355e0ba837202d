#pragma once
// A front camera that boots from a signed sequence before it streams. Its first silicon starts with
// a plain patch instead; the IMX514 is its larger sibling. What differs is a Kind.

#include "camera/common/PooledMutex.h"
#include "camera/drivers/SENSOR/IMX414/chip.h"
#include "camera/drivers/SENSOR/family/HostSequence.h"

class CImageSensorIMX414 : public CImageSensorSifr {
  public:
    static constexpr std::size_t keySize = 64;
    using Key = std::array<std::uint8_t, keySize>;
    static const imx414::Kind kind;
    /// PLACEHOLDER for the vendor's, where a board can set its own.
    static Key defaultHostKey;

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX414(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module, const imx414::Kind& ownKind = kind);

    using CImageSensorSifr::AnalogGainUpdate, CImageSensorSifr::ExposureUpdate;
    using CImageSensorSifr::ExposureWithTotalVUpdate, CImageSensorSifr::StreamingStart;
    using CImageSensorSifr::TotalVSizeSet;

    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                            std::uint64_t c) override;
    void PowerOn() override { kind_.powerOn.Run(&powerRailMap_); }
    void PowerOff() override { kind_.powerOff.Run(&powerRailMap_); }
    void PowerLost() override { hasBootBegun_ = false; }
    int Reset() override;
    int Standby(bool enable) override;
    int StreamingStart() override;
    int StreamingStop() override;
    int ContextSwitchStreamingSuspend() override { return StreamingStop(); }
    int ContextSwitchStreamingResume() override { return StreamingStart(); }
    unsigned short IsContextSwitchRequired(eContextSwitchConfiguration from,
                                           eContextSwitchConfiguration to,
                                           eContextSwitchConfiguration* next) const override;

    // Modes, exposure and gains.
    void ConfigUpdate(unsigned long number) override;
    /// 1: the sensor is locked.
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int set) override;
    bool IsSifrOnGet(unsigned long config) const override;
    void SifrSkipRatioSet(unsigned int ratio) override;
    unsigned int SifrReadoutOffsetQuery(unsigned int lines) override {
        return arch::round_up(lines, 2);
    }
    unsigned int OffsetForSifrRDHeightGet() const override { return 69; }
    unsigned int FineIntegrationGet(unsigned int config) const override;
    int TotalVSizeSet(unsigned int totalV) override { return FrameLengthSend(totalV, totalV); }
    int DigitalGainUpdate(uBTColorEntry16 gain) override;
    int DigitalGainUpdate(uBTColorEntry16 gain, uBTColorEntry16 second) override;
    std::size_t NonImageDataMaxSizeGet(unsigned int config) const override;
    void ThumbnailGet(unsigned int config, unsigned int* downsampleX, unsigned int* downsampleY,
                      unsigned long* width, unsigned long* height) override {
        ThumbnailInPixelsGet(config, downsampleX, downsampleY, width, height);
    }
    void ReadOutSizeSet(bool, unsigned short, unsigned short, unsigned short, unsigned short,
                        bool) override {}
    unsigned int ComputeQuietTime(unsigned int, bool) override { return 0; }

    // The link, and what the sensor measures.
    int FullLinkTraining() override;
    unsigned int MipiFreqGet(unsigned long index) override;
    std::uint64_t LpdpFreqGet(unsigned long index) override;
    unsigned int PixFreqGet(unsigned long) override { return kind_.pixelClock; }
    int ChargePumpFreqConfigSet(unsigned long index) override;
    unsigned int ChargePumpFreqGet(unsigned long index) override;
    int SensorHsOutputLevelSet(unsigned short millivolts) override;
    int TestPatternSet(unsigned int index, bool enable) override;
    unsigned int GetFrameCount() override { return Read(imx::Field{0x0018}); }
    float SensorTemperatureReadGet() override;
    int BlackLevelClampEnable(bool on) override { return Burst({{0x0180, !on}, {0x0181, on}}); }
    void ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                        bool readSecond) override;

    // Booting, and proving who it is.
    bool IsBootRequired() override { return true; }
    int Boot() override { return BootSequence(by_request); }
    /// 1: a sequence is there already, or this one is damaged.
    int SecureBootSeqSet(void* blob, unsigned int size) override;
    /// Goes into the next sequence that is loaded. 1: refused.
    int PublicKeySet(unsigned char* hostKey, unsigned int size, unsigned long long tag,
                     unsigned char* kdfKeys, unsigned int sizeKeys) override;
    unsigned int PublicKeyGet(unsigned char* buffer, unsigned int size, unsigned char* status,
                              unsigned int sizeStatus) override;

    // The module.
    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    int getSensorSerialNumString() override;

    // What its relatives have, and it hasn't.
    void UpdateHdrWB(unsigned short first, unsigned short second) override {
        CImageSensor::UpdateHdrWB(first, second);
    }
    int FlashOutRequest(bool) override { return 0; }
    void FlashOutPulseConfig(float, float) override {}
    void FlashOutTrigger() override {}
    void ThumbnailSet(unsigned long, unsigned long) override {}
    void ThumbnailEnable(eImageSensorDataType, bool) override {}
    void PDAFInfoGet(unsigned int config, PDAF::Sensor* sensor) const override {
        CImageSensor::PDAFInfoGet(config, sensor);
    }
    int OisCalDataGet(sOisCalData*) override { return 1; }
    int ApsCalDataGet(sApsCalData*) override { return 1; }
    int OisCalFudgeFactorSet(float) override { return 0; }
    int GetProjectID() override { return 0; }
    int GetProjectVer() override { return 0; }

  protected:
    enum BootFlag : unsigned { by_request = 1, without_keys = 2 };

    /// False: another chip, or none.
    static bool Answers(CSMBusController* bus, const sSensorModuleDeviceData* module,
                        const imx414::Kind& kind);
    /// Nothing for a sensor that falls silent, and for unknown silicon.
    static std::optional<imx414::Identity> Identify(CSMBusController* bus, std::uint16_t device,
                                                    const imx414::Revisions& known);
    void IdentitySet(const imx414::Identity& identity, const imx414::Revisions& known);

    const imx::ModeTable& Modes() const override { return *sets_.table; }
    const sSensorRegCfgPtrs& RegisterSets() const override { return sets_; }
    /// An index, a rate's code, or 0xFFFF: the link stays awake.
    int LinkRateSet(unsigned long value) override;
    unsigned int LineLengthCode(unsigned int clocks) const override { return clocks; }
    unsigned int BinningTypes(const sSensorModeConfig&) const override { return 0; }
    /// 1908 rows aren't a multiple of 16.
    unsigned int DownsampleY(const sSensorModeConfig& mode) const override {
        return mode.height == 2 * 1908 ? 6 : downsampleY_;
    }
    int Start() override { return StreamingStart(); }
    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    unsigned int CoarseLines(unsigned int totalV, unsigned int exposure,
                             unsigned int step) const override;
    void QueueSecond(unsigned int totalV, unsigned int secondTotalV, unsigned int second) override;
    imx::Write SkipRatioWrite() const override;
    bool ShadingRead(std::span<std::uint8_t> grid) override;
    unsigned short DefaultHsOutputLevel() const override {
        return BoardHsOutputLevel(static_cast<int>(channel_));
    }
    void FocusCalibrationDump() override {}
    void OisCalDataLoadFromNVM() override {}

    // --- what a silicon supplies ---
    virtual void HWReset();
    virtual void ModeLoad(unsigned int set);
    virtual void LanePolaritySend() {}
    virtual void LinkPatternSet(bool pseudoRandom);
    /// The driver's own; it has none but for the IMX514.
    virtual std::size_t CertificateSize() const { return 0; }
    virtual std::optional<imx414::Places> PlacesFind() const;

    // --- booting ---
    /// 1: it has booted.
    int BootSequence(unsigned int flags);
    bool Is514() const { return chip_.id == 0x514; }
    void ListSend(unsigned int set);
    /// PLACEHOLDER for the patch of an early silicon.
    void PatchSend(std::size_t count);
    /// What it reports of itself, of its state and of what has been accepted.
    std::uint64_t GetSensorState();
    void StatusRegistersDump();
    /// The output level, the link's rate, and whether it sleeps.
    int LinkSettingsSend();

    const imx414::Kind& kind_;
    sSensorRegCfgPtrs sets_;
    bool isProvisioned_ = false, isMv2_ = false, isLocked_ = false;
    std::optional<imx414::Places> places_;

  private:
    bool Run(unsigned int flags);
    imx::RegisterList OwnCertificate() const;
    /// Sends a part of a boot, and waits while the sensor works on it.
    void SegmentSend(imx::PairList list);
    void PublicKeyExchange(unsigned int flags);
    void SegmentsPrint();
    void KeysPrint();
    bool LeadsByRegister() const { return places_ && places_->leads != 0 && Nvm()[places_->leads]; }

    PooledMutex mutexBoot_{"bootSequence.mutexBoot != (PELLUMMUTEX)0"};
    bool hasBootBegun_ = false; ///< since it was switched on
    imx::HostSequence hostSequence_;
    std::optional<Key> hostKey_;
    std::optional<std::array<std::uint8_t, 2 * keySize>> sensorKey_;

  protected:
    static constexpr unsigned noPattern = 9;
    unsigned pendingPattern_ = noPattern; ///< set once the stream has started
};

/// The later silicon, which boots.
class CImageSensorIMX414ES2 final : public CImageSensorIMX414 {
  public:
    static const imx414::Revisions revisions;

    CImageSensorIMX414ES2(const char* name, CObject* parent, CSMBusController* bus,
                          const sSensorModuleDeviceData* module, const imx414::Identity& identity);

    int Reset() override;
    int TestPatternSet(unsigned int index, bool enable) override;

  protected:
    void ModeLoad(unsigned int set) override;

  private:
    const std::uint8_t fuse_;
};
