/*
 * Keeps a shadow of the registers that set up the measurement, and sends the sensor what differs
 * from it. A bank request is checked, compared with the shadow in Written, sent, then committed;
 * the bank counts as configured only after that commit has succeeded. Bank records can bring a
 * period and global ones a modulation frequency, and since the breakdown voltage monitor depends
 * on both, either path ends up in VbdMonitorSet. The shadow is static, so all driver objects share
 * it, and it has to be cleared by PowerLost when the sensor loses its registers. ES1 sensors have
 * record types and some registers of their own.
 */
#pragma once
// The time-of-flight sensor. Its frames follow a projector's light: either from outside, or by a
// register that the driver writes some time after another camera's frame (FSync). What it measures
// is programmed in four banks, of which only the changes are written.

#include "camera/common/PooledSemaphore.h"
#include "camera/drivers/SENSOR/IMX590/SelfTest.h"
#include "camera/drivers/SENSOR/IMX590/arithmetic.h"
#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"
#include "camera/drivers/Timer/CISPTimer.h"

#include <memory>

class CImageSensorIMX590 final : public CImageSensorFamily {
  public:
    static constexpr imx::Chip chip = {.id = 0x590,
                                       .address = 0x10,
                                       .busClock = 400'000,
                                       .interface = imx::Interface::lpdp,
                                       .registers = {},
                                       .lineLength = 640,
                                       .frameLength = 480,
                                       .hdrRatio = unity,
                                       .testPatterns = 0,
                                       .nvmSize = 2048,
                                       .shading = {},
                                       .infoFlags = 2,
                                       .infoWords = {0xFFFF, 0xFFFF},
                                       .basicModuleInfo = {false, false, false}};
    // With MULTI_SYNC_REGTRIG a frame needs a register write, which is why TofPauseStreaming
    // triggers one itself after resuming in that mode.
    enum eSyncMode : std::uint8_t { MULTI_SYNC_EXTERNAL = 3, MULTI_SYNC_REGTRIG = 4 };

    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long channel);

    CImageSensorIMX590(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);
    ~CImageSensorIMX590() override;

    using CImageSensorFamily::AnalogGainUpdate, CImageSensorFamily::DigitalGainUpdate;
    using CImageSensorFamily::ExposureUpdate, CImageSensorFamily::ExposureWithTotalVUpdate;
    using CImageSensorFamily::StreamingStart, CImageSensorFamily::TotalVSizeSet;

    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                            std::uint64_t c) override;
    void InfoGet(sCImageSensorInfo* pInfo) const override;
    void PowerOn() override { SupplyOn(&powerRailMap_); }
    void PowerOff() override { SupplyOff(&powerRailMap_); }
    // Builds a fresh Written over the old one: no bank is configured, period and frequency are 0,
    // and the next requests write everything again. Without this, settings equal to the old ones
    // would be skipped although the sensor no longer has them. It affects every driver object, as
    // the shadow is shared.
    void PowerLost() override { std::construct_at(&written_); }
    int Reset() override { return 0; }
    int Standby(bool on) override;
    int StreamingStart() override;
    int StreamingStop() override;

    // Configurations.
    int ConfigSet(unsigned long number) override;
    int InitSettingsSet(unsigned int number) override;
    void Config5RegisterSet(unsigned short value) override { config5Register_ = value; }
    // Accepted without effect: 0 tells the caller that nothing failed.
    int OutputSizeSet(unsigned short, unsigned short) override { return 0; }
    int StartPositionSet(unsigned short, unsigned short) override { return 0; }
    unsigned short FrameRateSet(unsigned short fps) override;

    /// All that a frame has.
    std::size_t NonImageDataMaxSizeGet(unsigned int) const override { return streamInfo_[1].size; }

    // Its exposures are in its banks.
    int TotalVSizeSet(unsigned int) override { return 0; }
    int ExposureUpdate(unsigned int) override { return 0; }
    int ExposureWithTotalVUpdate(unsigned int, unsigned int) override { return 0; }
    // The reference is not written, so the caller's variable keeps what it had.
    unsigned int SensorAnalogGainQuery(unsigned short&) override { return 0; }
    int AnalogGainUpdate(uBTColorEntry16) override { return 0; }
    int DigitalGainUpdate(uBTColorEntry16) override { return 0; }
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 0; }

    // The link, and how the sensor is.
    int FullLinkTraining() override;
    int ValidateConfig() override;
    float SensorTemperatureReadGet() override;

    // A frame at a time.
    void FSyncDelaySet(unsigned int nanoseconds) override;
    int TriggerManualSync() override;
    /// Some time after that moment.
    int TriggerManualSync(unsigned long long timeCode) override;

    // The module.
    bool NVMDataLoadFromSensor(unsigned int offset, unsigned int size) override;
    void ModuleInfoGet() override;
    int TofSetExternalNVM(void* image) override;
    // Reads from tofNvm_, so the image must have been set with TofSetExternalNVM before.
    int TofCalDataGet(sTofCalData* cal) override;
    // This and the next method name CImageSensor outright, which passes over whatever
    // CImageSensorFamily may do for the same call.
    void PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                             unsigned short* numBytes) override {
        CImageSensor::PerModuleLSCInfoGet(numXGrid, numYGrid, numBytes);
    }
    void PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs, float* ys) override {
        CImageSensor::PerModuleLSCGet(valid, lsc, xs, ys);
    }

    // What it measures. `changed` tells whether anything was written. 1: refused, nothing written.
    int TofBankConfigSet(const sCIspTofBankCommandParams* params, bool* changed,
                         const sCIspTofBankConfig* config) override;
    // The ES1 record has no period of its own, so the monitor stays with the one noted before.
    int TofBankConfigSet(const sCIspTofBankCommandParams* params, bool* changed,
                         const sCIspTofBankConfigES1* config) override;
    // In `flags`, bit 0 asks for the shift and bit 1 for the two reference spots in `spot`. A
    // `frame` of 0x10000 leaves the frame word alone.
    int TofBankXyShiftSet(const sCIspTofBankCommandParams* params, bool* changed,
                          const sCIspTofBankXyShiftParams* shift, const unsigned char* spot,
                          unsigned int frame, unsigned int flags) override;
    // `fields` is a bit mask: a part of the record whose bit is 0 is neither checked nor written.
    int TofGlobalConfigSet(const sCIspTofGlobalConfig* config, bool* changed,
                           unsigned int fields) override;
    int TofGlobalConfigSet(const sCIspTofGlobalConfigES1* config, bool* changed,
                           unsigned int fields) override;
    int TofTbcSeqSet(const sCIspTofTransmitterBankContext* context) override;
    int TofTbcConfigSet(unsigned char a, unsigned char b) override;
    int TofEnableI2CCutoffDetection() override;
    int TofI2CCutoffDetectionVerify() override;
    void TofPauseStreaming(bool pause) override;

  protected:
    const imx::ModeTable& Modes() const override;
    unsigned int QueueExposure(unsigned int, unsigned int) override { return 0; }
    bool ShadingRead(std::span<std::uint8_t>) override { return false; }

  private:
    // Valid bank numbers are 0 to 3; both kinds of bank request refuse others with 1 before they
    // index the shadow.
    static constexpr std::size_t banks = 4;
    /// What has been written, of all drivers of this kind. 0xFF stands for nothing.
    struct Written {
        struct Bank {
            // Byte i mirrors register 0x0300 + i of this bank. It means something only while
            // `configured` is true.
            std::uint8_t registers[sizeof(sCIspTofBankConfig)] = {};
            // False from the start of a bank request until the sensor has taken it, and after a
            // failed shift. The next request then sends the whole record.
            bool configured = false;
        } bank[banks];
        // These bytes count as written from the start, so a first request for exactly them sends
        // nothing.
        sCIspTofTransmitterBankContext context = {{4, 4, 4, 4, 0}};
        // Holds the bytes of either global record, ES1 or later, each at its own offsets.
        std::uint8_t global[sizeof(sCIspTofGlobalConfig)];
        // The lowest frequency of the modulation table last accepted; 0 as long as there is none.
        std::uint8_t frequency = 0;
        // One period for all four banks, from the last bank record that had one; 0 as long as
        // there is none.
        std::uint32_t period = 0;
        bool monitored = false; ///< with that frequency and period

        Written();
    };
    static Written written_;

    // revision_ starts at 0, so a driver counts as ES1 until its revision has been set.
    bool IsES1() const { return revision_ == 0; }
    static void SupplyOn(const sPowerRailInfo* powerRailMap);
    static void SupplyOff(const sPowerRailInfo* powerRailMap);
    int WriteBytes(unsigned reg, const std::uint8_t* buf, std::size_t size);
    int WriteBytes(unsigned reg, std::span<const std::uint8_t> bytes) {
        return WriteBytes(reg, bytes.data(), bytes.size());
    }
    void SyncModeApply(unsigned int number);
    void SpotPixelsSet();
    int RegisterDump();

    void FSyncTask();
    static void FSyncTimerISRCallBack(unsigned long, void* driver);

    // --- banks ---
    int BankConfigSet(const sCIspTofBankCommandParams& params, bool* changed,
                      std::span<const std::uint8_t> record, const sCIspTofBankSpCfg& spots,
                      std::uint32_t period);
    int SpotsValidate(const sCIspTofBankSpCfg& spots) const;
    // Sets `changed` as soon as one run has been sent and never clears it, so the caller has to
    // start it at false.
    int WriteBankCached(std::span<const std::uint8_t> record, unsigned bank, bool* changed);
    /// Unless it `asks`, the sensor's objections in `error` are 0.
    int BankCommit(std::uint16_t checksum, bool checked, bool asks, std::uint8_t* error);
    /// Writes what differs from `before`, and notes it there.
    int TableSet(std::span<const std::uint8_t> table, std::size_t entrySize, unsigned last,
                 unsigned entries, std::uint8_t* before, bool* changed);
    /// 1: the period would be too short.
    int VbdMonitorSet(std::uint32_t period, std::uint8_t frequency);
    // Changes nothing, so that requests can be refused before their first write.
    bool VbdMonitorFits(std::uint32_t period, std::uint8_t frequency) const;

    // --- self tests ---
    int SelfTestSend(std::span<const tof::SelfTestEntry> list);
    int SelfTestPhaseApply(unsigned phase);
    void SelfTestFramesMake();
    std::uint8_t* SelfTestFrameGet(std::uint64_t phase);

    std::uint8_t revision_ = 0; ///< an index: ES1, ES2, ES2.1
    eSyncMode syncMode_ = MULTI_SYNC_EXTERNAL;
    std::uint16_t config5Register_ = 0;
    std::uint16_t selfTestVariant_ = 0;
    HeapArray<std::uint8_t> selfTestFrames_; ///< one for each phase
    imx::Nvm tofNvm_{{}};                    ///< the module's own memory or the host's copy of it

    struct {
        double mean = 0;
        std::uint64_t count = 1;
    } vbd_; ///< breakdown voltage, as the frames tell it

    PooledSignal fsyncSema_{"fsyncSema != (SEMA)0", "signalAvail == true"};
    CISPTimer* fsyncTimer_ = nullptr;
    TASK fsyncTask_ = 0;
    std::uint64_t fsyncTimeCode_ = 0;
    std::uint32_t fsyncDelay_ = 0; ///< ns
};
