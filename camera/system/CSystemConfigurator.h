#pragma once
// The camera's board, from the host's power-on to its power-off. Builds and owns what all cameras
// share (buses, supplies, GPIOs, timers, tunables), and answers everybody's questions about the
// board. A subclass adds what its generation of the chip has.
//
// The controller's task builds and sets it; any task may ask it, switch GPIOs and borrow timers.

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/I2C/smb_setup.h"
#include "camera/records/channels.h"
#include "camera/records/mcache.h"
#include "camera/system/gpio_config.h"
#include "camera/system/system_config.h"

class CConfigDrv;
class CDebugUtility;
class CLPDPFISKE;
class CMemoryDump;
class CPowerSupply;
class CStrobeDriver;
class TunableManager;

inline constexpr std::size_t ISP_SMB_CHANNEL_TOT = 4;

class CSystemConfigurator : public CBoardServices {
  public:
    CSystemConfigurator(const char* name, CObject* parent, bool restoreTunables);
    ~CSystemConfigurator() override;

    /// Null while the camera is off.
    static CSystemConfigurator* Instance() { return static_cast<CSystemConfigurator*>(instance); }

    /// For the debug agent: 9910 sets GPIO `a` to `b`, 9911 prints it, 9918 lists them all.
    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                            std::uint64_t) override;
    using CObject::Info;
    int Info() const override;

    // --- settings ---
    sSysConfig* SysConfigGet() { return &sysConfig_; }
    void ResetParams();
    bool RestoreTunablesGet() const override { return restoreTunables_; }
    void StatsMasterSet(int chId);
    std::uint32_t StatsMasterGet() const { return statsMaster_; }
    void StatsMasterModeSet(eCIspStatsMasterMode mode) { statsMasterMode_ = mode; }
    eCIspStatsMasterMode StatsMasterModeGet() const { return statsMasterMode_; }
    virtual void IrRgbStereoDepthSet(std::uint32_t value) { irRgb_ = value; }
    std::uint32_t IrRgbStereoDepthGet() const { return irRgb_; }
    /// Only the RPC client writes it, a whole record at once.
    sMCacheTable& MCacheTable() { return mcache_; }

    // --- what the chip can do ---
    virtual std::uint32_t MaxFESOutputWidthGet() { return 4224; }
    virtual std::uint32_t MaxFESOutputHeightGet() { return 3176; }
    virtual std::uint32_t MaxSinglePipeFESOutputWidthGet(unsigned long /*ch*/) { return 4224; }
    virtual std::uint32_t MaxSinglePipeFESOutputHeightGet() { return 3024; }
    virtual std::uint32_t ChannelInfoLimitGet() { return 2304; }

    // --- clocks; frequencies in Hz ---
    virtual void IspClockInit();
    virtual int IspSensorInputClockInit(std::uint32_t output, std::uint32_t clockCode, bool);
    virtual void IspSensorInputClockOff(std::uint32_t output);
    virtual std::uint32_t SensorInputClockGet(std::uint64_t channel);
    virtual std::uint32_t IspTimestampFrequency();
    virtual std::uint32_t IspTimerFrequency();
    std::uint32_t IspSMBFrequency() override;
    virtual void IspClockOff();
    virtual std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks);

    /// Where a plane of the memory cache is told to forget a stream's lines.
    void DsIdClrRegBaseSet(unsigned int plane, std::uint32_t base) {
        dsIdClrRegBase_[plane] = base;
    }

    // --- the performance manager; bandwidths in MB/s ---
    /// False unless it can be told by these registers.
    virtual bool IsPMPControl(const sCIspPMPControlDescriptor& control) {
        return control.valueRegister != 0 && control.triggerRegister != 0 &&
               control.triggerBit < 32;
    }
    /// From now on it is told what the camera needs.
    virtual void PMPControlSetup(const sCIspPMPControlDescriptor& clock,
                                 const sCIspPMPControlDescriptor& bandwidth);
    virtual void PMPBandWidthRequest(std::uint32_t read, std::uint32_t write);
    /// As much as real-time DMA takes now.
    void PMPBandWidthUpdate();
    virtual std::uint32_t TotalBWRGet() { return sysConfig_.totalBWR; }
    virtual void PMPFrequencyRequest(eISPClock level);
    virtual void PMPFrequencyRequest(std::uint32_t /*MHz*/) {}
    virtual void PMPFrequencyRequestDefault();
    void DefaultISPClkControlSet(eISPClock level, std::uint32_t MHz);
    eISPClock DefaultISPClkControlGet() const { return sysConfig_.defaultClock; }
    std::uint32_t DefaultISPClkInMHzGet() const { return sysConfig_.defaultClockMHz; }
    void FreqDitherModeSet(std::uint16_t mode) { sysConfig_.ditherMode = mode; }
    std::uint16_t FreqDitherModeGet() const { return sysConfig_.ditherMode; }
    virtual void CameraStopHook(std::uint32_t) {}

    // --- tunables: each of the first three chooses a mode and loads it into both banks ---
    virtual void IspHPerfBlockInit(unsigned long ch, bool, std::uint32_t streamingMode,
                                   bool faceRecognition);
    virtual void IspHPerfBlockInit(unsigned long ch, bool stats0OnTheFly, bool stats1OnTheFly,
                                   bool faceRecognition);
    virtual void IspHPerfBlockInitDual(unsigned long ch, bool, std::uint32_t streamingMode,
                                       bool faceRecognition);
    virtual void IspHPerfBlockReset();
    virtual void LoadRawReprocessingTunables(unsigned long ch);
    virtual void UnloadRawReprocessingTunables(unsigned long ch);
    virtual void LoadUnitTestTunables() {}
    void StaticTunablesCheck();
    /// What real-time DMA takes, of one channel or of all. The sum comes back.
    virtual std::uint32_t GetRTBWR(unsigned long ch, std::uint32_t& read, std::uint32_t& write);
    virtual std::uint32_t GetRTBWR(std::uint32_t& read, std::uint32_t& write);
    /// The line's time is in microseconds.
    virtual void UpdateSIFBWR(unsigned long ch, int sif, std::uint32_t width,
                              std::uint32_t bitsPerPixel, float sensorLineTime);

    // --- the ISP engine ---
    virtual void CreateISPEngine(unsigned int depthRegPool);
    virtual void DeleteISPEngine();
    virtual void SaveHWRegConfigs();
    virtual void LoadHWRegConfigs();

    // --- drivers ---
    virtual int SpmiControllerInit() { return 1; }
    CSMBusController* SMBInstanceGet(unsigned long ch) override;
    CSMBusController* DummyInstanceGet() override { return dummy_smb_; }
    CLPDPFISKE* LPDPInstanceGet();
    virtual CDebugUtility* GetDebugUtility() { return nullptr; }
    CISPTimer* ISPTimerGet() override;
    void ISPTimerReturn(CISPTimer* timer) override;
    /// The driver of the strobe that goes with a sensor, newly built; null when there is none.
    CStrobeDriver* StrobeConfiguratorGet(CSMBusController* bus, const char* name,
                                         unsigned short sensorId, unsigned long channel);

    // --- GPIOs, by their number in the board's map ---
    bool GpioSet(unsigned int gpio, bool on) override;
    bool GpioRead(unsigned int gpio);
    virtual int GpioIsrRegister(unsigned int gpio, CGPIODriver::Handler handler);
    virtual int GpioIsrUnregister(unsigned int gpio, CGPIODriver::Handler handler);
    virtual void GpioReset();
    virtual void GpioSuspend(); ///< nobody uses any afterwards
    void GpioInfo();

    // --- the board's wiring ---
    static void SifInterfaceUpdate(unsigned long channel, int sif);
    // Belong to the camera's group, if it has one. A master of -1 is none.
    static void MasterChannelSet(unsigned long channel, unsigned long master);
    static void Master3AChannelSet(unsigned long channel, unsigned long master);
    static unsigned long MasterChannelGet(unsigned long channel); ///< itself without one

    static inline sVirtualChannel* vcList = nullptr;
    static inline std::size_t totVCs = 0;
    static inline sMultiChannel* multiChannelList = nullptr;
    static inline std::size_t totMultiChannels = 0;

  protected:
    static constexpr unsigned int busPriority = 20; ///< of the buses' tasks

    struct TimerSlot {
        CISPTimer* timer = nullptr;
        bool available = false;
    };

    virtual void SmbChannelInit();
    virtual void SmbDeviceAppend() {}
    virtual void GeneralGpioInit();
    void GeneralGpioDeinit();
    void GpioDriversReset(std::size_t first); ///< and all behind it
    static int GpioMapInitQ5x(sGPIOConfig* gpioCfg, CObject* parent);
    CPowerSupply* PowerDiscover(const char* name, CObject* parent);
    static void ChannelMappingInit();
    static void AssignMultiChannelToVC();

    std::array<CSMBusController*, ISP_SMB_CHANNEL_TOT> smb_ = {};
    std::array<TimerSlot, 4> timers_;
    CLPDPFISKE* lpdp_ = nullptr;
    CPowerSupply* hPowerSupplyDrv_ = nullptr;
    sGPIOConfig gpioCfg_;
    sSysConfig sysConfig_;
    std::array<std::uint32_t, 4> dsIdClrRegBase_ = {};
    bool pmpEnabled_ = false;
    sCIspPMPControlDescriptor pmpClock_ = {};
    sCIspPMPControlDescriptor pmpBandwidth_ = {};

  private:
    static constexpr std::uint32_t noStatsMaster = 0xFFFFFFFF;
    static constexpr std::uint32_t tunableSets = 2; ///< one for each bank of the ISP's registers

    static void ChannelMappingDeinit();
    std::uint32_t TunableModeOfStats(bool stats0FromMemory, bool stats1FromMemory) const;
    void TunableModeLoad(std::uint32_t mode, bool faceRecognition);
    void TunablesRestore();
    void NotImplemented(const char* operation) const;
    /// Null, with a line in the log, unless the pin is there.
    CGPIODriver* GpioDriverGet(unsigned int gpio);
    void GpioLog(unsigned int gpio, const CGPIODriver& driver) const;
    void GpioDriversDeinit(const char* caller);

    const bool restoreTunables_;
    CConfigDrv* const pConfigDrv_;
    CMemoryDump* pMemoryDump_ = nullptr;
    TunableManager* tunables_ = nullptr;
    CSMBusController* dummy_smb_ = nullptr;
    PELLUMMUTEX mutexCntl_ = 0; ///< of the shared GPIOs
    std::uint32_t statsMaster_ = noStatsMaster;
    eCIspStatsMasterMode statsMasterMode_ = CISP_STATS_MASTER_OFF;
    std::uint32_t irRgb_ = 0;
    sMCacheTable mcache_ = mcache_released;
};
