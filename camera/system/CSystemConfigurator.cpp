// The board's way up and down, its drivers and its clocks.

#include "camera/system/CSystemConfigurator.h"

#include "arch/processor.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/common/CMemoryDump.h"
#include "camera/common/SysUtil.h"
#include "camera/common/trace.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/I2C/CSMBusControllerDummy.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/Timer/CISPTimer.h"
#include "camera/system/tunables/TunableManager.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <new>

namespace {

constexpr std::size_t memory_dump_size = 1024;
constexpr std::uintptr_t first_bus = 0x22BAB0000, bus_stride = 0x1000;
constexpr std::uint32_t default_sensor_clock_code = 18;

bool is_wired(std::int32_t bus) {
    for (const sVirtualChannel& camera :
         std::span(CSystemConfigurator::vcList, CSystemConfigurator::totVCs))
        for (const std::int32_t used : camera.connectivities.i2c)
            if (used == bus) return true;
    return false;
}

} // namespace

CSystemConfigurator::CSystemConfigurator(const char* name, CObject* parent, bool restoreTunables)
    : CBoardServices(name, parent), restoreTunables_(restoreTunables),
      pConfigDrv_(CConfigDrv::Instance(parent)) {
    PELLUM_CHECK_TEXT(ASSERT, "pConfigDrv != 0", pConfigDrv_ != nullptr);
    instance = this; // other tasks may ask for the clocks from here on
    char childName[nameSize];
    pMemoryDump_ = pellum::create<CMemoryDump>("pMemoryDump != 0", NameAppend(childName, "MemDump"),
                                               this, memory_dump_size);
    TracePoint(KTRACE_EVENT_MSC_CONFIGDRV_AVAILABLE);
    tunables_ = TunableManager::Create(ChipIDGet(), tunableSets, this);
    TracePoint(KTRACE_EVENT_MSC_TUNABLE_DONE);

    ChannelMappingInit();
    CSystemConfigurator::SmbChannelInit();
    dummy_smb_ = pellum::create<CSMBusControllerDummy>(
        "dummy_smb != 0", NameAppend(childName, "DummySmb", 0), this, nullptr, 0, busPriority);
    TracePoint(KTRACE_EVENT_MSC_SMB_DONE);
    TracePoint(KTRACE_EVENT_MSC_LPDP_DONE);

    hPowerSupplyDrv_ = PowerDiscover("PowerSupplyDrv", this);
    if (hPowerSupplyDrv_ == nullptr) CLogger::Print("ERROR: Power Supply Driver not found!\n");
    CSystemConfigurator::GeneralGpioInit();
    if (hPowerSupplyDrv_ != nullptr) {
        hPowerSupplyDrv_->WaitTaskReady();
        hPowerSupplyDrv_->TurnOnAllRail();
    }

    if (restoreTunables_) TunablesRestore();
    AlgoMisc::CreateInstance();
}

CSystemConfigurator::~CSystemConfigurator() {
    if (hPowerSupplyDrv_ != nullptr) hPowerSupplyDrv_->WaitHWReady();
    ChannelMappingDeinit();
    TunablesRestore();
    for (const TimerSlot& slot : timers_)
        delete slot.timer;
    GeneralGpioDeinit();
    delete hPowerSupplyDrv_; // its last words need its bus
    delete lpdp_;
    for (CSMBusController* const bus : smb_)
        delete bus;
    delete dummy_smb_;
    delete tunables_;
    delete pMemoryDump_;
    delete AlgoMisc::mpInstance;
    instance = nullptr; // before the driver goes that other tasks' questions about time lead to
    delete pConfigDrv_;
}

void CSystemConfigurator::ResetParams() {
    sysConfig_ = {};
    statsMaster_ = noStatsMaster;
    statsMasterMode_ = CISP_STATS_MASTER_OFF;
    irRgb_ = 0;
}

void CSystemConfigurator::StatsMasterSet(int chId) {
    const auto channel = static_cast<std::uint32_t>(chId);
    PELLUM_CHECK_TEXT(ASSERT, "chId < ISP_CAMERA_CHANNEL_TOT",
                      channel < ISP_CAMERA_CHANNEL_TOT || channel == noStatsMaster);
    statsMaster_ = channel;
}

int CSystemConfigurator::Info() const {
    CObject::Info();
    const PellumPrinter print = Outputter();
    print("statsMS=%d,IR-RGB=%d,rBWR=%d,wBWR=%d MBs,PMPCtrlEn=%d\n", statsMaster_, irRgb_,
          sysConfig_.rBWR, sysConfig_.wBWR, pmpEnabled_);
    for (const auto& [vc, group, it] : std::span(vcList, totVCs))
        print("   VC (%d) %-12sI2C(sensor %2d focus %2d strobeA %2d strobeB %2d), MultiC %2d, "
              "SIF %2d, MIPI %2d\n",
              vc, it.name, it.i2c[I2C_SENSOR], it.i2c[I2C_FOCUS], it.i2c[I2C_FLASH_STROBE0],
              it.i2c[I2C_FLASH_STROBE1], group, it.sif, it.mipi);
    for (std::size_t index = 0; index < totMultiChannels; ++index) {
        const sMultiChannel& group = multiChannelList[index];
        print("MultiC (#%zu): tot %zu, Master %d Master3A %d ( ", index, group.totSubChannels,
              group.master, group.master3A);
        for (const std::int32_t camera : std::span(group.subChannels).first(group.totSubChannels))
            print("%d, ", camera);
        print(")\n");
    }
    return 0;
}

// --- drivers ------------------------------------------------------------------------------------

void CSystemConfigurator::SmbChannelInit() {
    SmbDeviceAppend();
    for (int ch = 0; ch < static_cast<int>(smb_.size()); ++ch) {
        char name[nameSize];
        void* const registers = reinterpret_cast<void*>(first_bus + ch * bus_stride);
        if (is_wired(ch))
            smb_[ch] = pellum::create<CSMBusController>("smb[ch] != 0", NameAppend(name, "Smb", ch),
                                                        this, registers, ch, busPriority);
        else
            smb_[ch] = pellum::create<CSMBusControllerDummy>(
                "smb[ch] != 0", NameAppend(name, "DummySmb1", 0), this, nullptr, ch, busPriority);
        smb_[ch]->SetSMBRegisters(ch, false);
    }
}

CSMBusController* CSystemConfigurator::SMBInstanceGet(unsigned long ch) {
    PELLUM_CHECK(ASSERT, ch < ISP_SMB_CHANNEL_TOT);
    return smb_[ch];
}

CLPDPFISKE* CSystemConfigurator::LPDPInstanceGet() {
    PELLUM_CHECK_TEXT(ASSERT, "lpdp", lpdp_ != nullptr);
    return lpdp_;
}

CISPTimer* CSystemConfigurator::ISPTimerGet() {
    for (TimerSlot& slot : timers_) {
        const arch::IrqMask mask;
        if (!slot.available) continue;
        slot.available = false;
        return slot.timer;
    }
    PELLUM_ERROR(debugLevel_, "ISPTimerGet: NULL\n");
    return nullptr;
}

void CSystemConfigurator::ISPTimerReturn(CISPTimer* timer) {
    for (TimerSlot& slot : timers_)
        if (timer != nullptr && slot.timer == timer) slot.available = true;
}

// --- clocks -------------------------------------------------------------------------------------

void CSystemConfigurator::IspClockInit() {
    IspSensorInputClockInit(0, default_sensor_clock_code, false);
    IspSensorInputClockInit(1, default_sensor_clock_code, false);
}

int CSystemConfigurator::IspSensorInputClockInit(std::uint32_t output, std::uint32_t clockCode,
                                                 bool) {
    pConfigDrv_->SensorClockEnable(output, true, clockCode);
    return 0;
}

void CSystemConfigurator::IspSensorInputClockOff(std::uint32_t output) {
    pConfigDrv_->SensorClockEnable(output, false, 0);
}

std::uint32_t CSystemConfigurator::SensorInputClockGet(std::uint64_t) {
    return pConfigDrv_->SensorInputClockGet();
}
std::uint32_t CSystemConfigurator::IspTimestampFrequency() {
    return pConfigDrv_->IspTimestampFrequency();
}
std::uint32_t CSystemConfigurator::IspTimerFrequency() { return pConfigDrv_->IspTimerFrequency(); }
std::uint32_t CSystemConfigurator::IspSMBFrequency() { return pConfigDrv_->IspSMBFrequency(); }
void CSystemConfigurator::IspClockOff() { pConfigDrv_->IspClockOff(); }
std::uint32_t CSystemConfigurator::ClockToMicroSecondConvert(std::uint32_t ticks) {
    return pConfigDrv_->ClockToMicroSecondConvert(ticks);
}

// --- the performance manager --------------------------------------------------------------------

void CSystemConfigurator::PMPControlSetup(const sCIspPMPControlDescriptor& clock,
                                          const sCIspPMPControlDescriptor& bandwidth) {
    pmpClock_ = clock;
    pmpBandwidth_ = bandwidth;
    pmpEnabled_ = true;
    PMPFrequencyRequest(ISP_CLOCK_VMIN);
}

void CSystemConfigurator::DefaultISPClkControlSet(eISPClock level, std::uint32_t MHz) {
    sysConfig_.defaultClock = level;
    sysConfig_.defaultClockMHz = MHz;
    PMPFrequencyRequestDefault();
}

void CSystemConfigurator::PMPFrequencyRequestDefault() {
    if (sysConfig_.defaultClockMHz == 0)
        PMPFrequencyRequest(sysConfig_.defaultClock);
    else
        PMPFrequencyRequest(sysConfig_.defaultClockMHz);
}

// --- what only a generation can do --------------------------------------------------------------

void CSystemConfigurator::NotImplemented(const char* operation) const {
    PELLUM_ERROR(debugLevel_, "%s: %s not implemented!", NameGet(), operation);
}

void CSystemConfigurator::PMPBandWidthRequest(std::uint32_t, std::uint32_t) {
    NotImplemented(__func__);
}
void CSystemConfigurator::PMPFrequencyRequest(eISPClock) { NotImplemented(__func__); }
void CSystemConfigurator::CreateISPEngine(unsigned int) {
    TracePoint(KTRACE_EVENT_ISPENGINE_CREATED);
}
void CSystemConfigurator::DeleteISPEngine() { NotImplemented(__func__); }
void CSystemConfigurator::SaveHWRegConfigs() { PELLUM_CHECK(ASSERT, 0); }
void CSystemConfigurator::LoadHWRegConfigs() { PELLUM_CHECK(ASSERT, 0); }
