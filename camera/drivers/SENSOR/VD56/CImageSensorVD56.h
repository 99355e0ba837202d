#pragma once
// What the VD56G0 and the VD56G2 have in common: infrared cameras that start from a boot ROM. How a
// silicon boots is its own class's; all else follows the rows in chip.h.

#include "camera/common/PooledMutex.h"
#include "camera/drivers/SENSOR/VD56/chip.h"
#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"
#include "camera/drivers/SENSOR/family/HostSequence.h"
#include "camera/records/focus_pixels/settings.h"

#include <array>
#include <utility>

class CImageSensorVD56 : public CImageSensorFamily {
  public:
    static constexpr std::size_t keySize = 56, kdfSize = 32;
    using Key = std::array<std::uint8_t, keySize>;

    using CImageSensorFamily::AnalogGainUpdate, CImageSensorFamily::DigitalGainUpdate;
    using CImageSensorFamily::ExposureUpdate, CImageSensorFamily::ExposureWithTotalVUpdate;
    using CImageSensorFamily::StreamingStart;
    using CImageSensorFamily::TotalVSizeSet;

    void PowerLost() override {
        CImageSensorFamily::PowerLost();
        booted_ = secureStreamReady_ = hasPattern_ = false;
    }
    void InfoGet(sCImageSensorInfo* pInfo) const override;
    void GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) override;
    int GetProjectVer() override { return static_cast<std::int8_t>(chipStatus_ >> 8); }
    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                            std::uint64_t c) override;

    // Modes.
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int selector) override;
    /// Neither without its power nor after a stop that has taken the mode away.
    bool KeepsConfiguration() const override;
    void ImageDataRegionGet(unsigned long config, sBTRect* rawCropRect) override;
    int OutputSizeSet(unsigned short, unsigned short) override { return 0; }
    int StartPositionSet(unsigned short, unsigned short) override { return 0; }
    int ValidateConfig() override;
    /// None of a module whose focus pixels weren't measured: it would make them black.
    std::uint64_t PDPPresetGet(unsigned int) const override {
        return nvmWasRead_ && HasFocusCalibration()
                   ? reinterpret_cast<std::uintptr_t>(pdpPreset_.get())
                   : 0;
    }

    // Exposure and gain. Before a stream starts they are only remembered.
    int ExposureTimeUpdate(unsigned int microseconds) override;
    int ExposureUpdate(unsigned int exposure) override;
    int ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) override;
    int TotalVSizeSet(unsigned int totalV) override;
    unsigned int SensorShutterValueQuery(unsigned int exposure) override;
    unsigned int MinEITGet(unsigned int configNum) override;
    unsigned int SensorAnalogGainQuery(unsigned short& gain) override;
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 9; }

    // Streaming.
    int StreamingStart() override;
    int StreamingStart(unsigned int totalV, unsigned int exposure, unsigned int gain) override;
    int StreamingStop() override;

    // Clocks, and what it measures.
    int MipiFreqConfigSet(unsigned long index) override;
    unsigned int MipiFreqGet(unsigned long index) override;
    unsigned int PixFreqGet(unsigned long) override { return family_.modes.modes[0].pixClk; }
    int ChargePumpFreqConfigSet(unsigned long index) override;
    unsigned int ChargePumpFreqGet(unsigned long index) override;
    unsigned int GetFrameCount() override { return Read(family_.registers.frame_count); }
    float SensorTemperatureReadGet() override;

    // Booting, and proving who it is.
    bool IsBootRequired() override { return true; }
    /// 1: a sequence is there already, or this one is damaged.
    int SecureBootSeqSet(void* blob, unsigned int size) override;
    /// Used at the next boot. 1: refused.
    int PublicKeySet(unsigned char* hostKey, unsigned int size, unsigned long long nonce,
                     unsigned char* kdfKeys, unsigned int sizeKeys) override;
    unsigned int PublicKeyGet(unsigned char* buffer, unsigned int size, unsigned char* status,
                              unsigned int sizeStatus) override;
    int EmbeddedDataSet(eImageSensorEmbeddedDataType type, void* buffer,
                        unsigned int size) override;

    // The module.
    void ModuleInfoGet() override;
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    void PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                             unsigned short* numBytes) override;
    void PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs, float* ys) override;

  protected:
    /// How far a boot goes, in bits. The last one is for who wants to read something.
    enum BootMode : unsigned { whole = 0, partial = 1, without_keys = 2, own_key = 4 };
    static constexpr std::uint32_t provisioned = 8; ///< in chipStatus_

    CImageSensorVD56(const vd56::Family& family, const vd56::Silicon* silicon, const char* name,
                     CObject* parent, CSMBusController* bus, const sSensorModuleDeviceData* module,
                     std::uint16_t revision);

    // --- what a silicon supplies ---
    /// 1: it has booted.
    virtual int BootSequence(unsigned int mode) = 0;

    const imx::ModeTable& Modes() const override { return family_.modes; }
    unsigned int QueueExposure(unsigned int totalV, unsigned int exposure) override;
    void QueueAnalogGain(unsigned int code) override;
    const imx::ShadingGrid& Shading() const override;
    bool ShadingRead(std::span<std::uint8_t> grid) override;

    bool IsProvisioned() const { return (chipStatus_ & provisioned) != 0; }
    unsigned int LinesFor(unsigned int totalV, unsigned int exposure) const;
    /// Reads until the masked bits are `value`, a tick apart.
    bool WaitForState(imx::Field field, std::uint32_t value, std::uint32_t mask, unsigned tries);
    /// The same, with a line in the log when the sensor doesn't get there.
    bool Reaches(imx::Field field, std::uint32_t value, std::uint32_t mask, unsigned tries,
                 const char* failure);
    void UpdateTimeStamp(const char* label) const;
    void Note(const imx::Write& write) override;
    /// A list, and the time that the chip takes over it.
    void SensorConfigUpdate(imx::PairList list);
    int UpdateClockConfig();
    int ApplyMiscSettings(unsigned int selector);
    int SyncRoleSend();
    /// The revisions of ROM and boot.
    std::uint32_t Preboot();
    void ClockListSend(std::span<const std::uint16_t> registers);
    /// The host's, or the driver's own; nothing if there is none.
    void SectionSend(imx::HostSequence::Section section, const vd56::BootLists& own);
    /// In the way that the mode wants.
    int StreamResume();
    /// Whether the chip must hear of it. A test pattern outlasts the stream that it was chosen for.
    bool PatternMatters(bool on) { return std::exchange(hasPattern_, on) || on || isStreaming_; }
    void StatusRegistersDump();

    const vd56::Family& family_;
    const vd56::Silicon* const silicon_; ///< null: it has no boot ROM
    const std::uint16_t revision_;
    PooledMutex mutexBoot_{"bootSequence.mutexBoot != (PELLUMMUTEX)0"};
    imx::HostSequence hostSequence_;
    std::uint32_t chipStatus_ = 0; ///< revision, ROM revision and boot state
    bool booted_ = false;
    bool isStarted_ = false; ///< until it is stopped, also while it sleeps
    bool secureStreamReady_ = false;
    bool hasPattern_ = false;
    bool keysWait_ = false; ///< the host has given some since the last exchange
    std::optional<Key> sensorKey_, hostKey_;
    std::array<std::uint8_t, kdfSize> kdfKeys_ = {};
    std::uint32_t sizeKeys_ = 0;
    std::uint8_t keyCheck_[4] = {}; ///< the key store's revision, and three values
    std::uint64_t streamNonce_ = 0;
    std::uint8_t drive_, control124_ = 0;
    std::uint16_t traceFlags_ = 0;
    std::uint32_t pendingExposureUs_ = 0, exposureLines_ = 0;

    enum Trace : std::uint16_t { every_poll = 0x8000, states = 0x4000 };
    std::uint8_t StateRead();

  private:
    int SecureStreamingStart();
    int StreamCommand(std::uint8_t how);
    void ExposureSettle();
    std::uint8_t ShadingRevision() const;
    bool HasShading() const;
    bool HasFocusCalibration() const;
    std::uint64_t ModuleDump();
    void KeysDump();

    HeapArray<PDAF::ISP::PDP> pdpPreset_;
};
