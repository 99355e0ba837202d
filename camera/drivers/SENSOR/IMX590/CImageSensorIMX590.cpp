// Probe, supplies, configurations, streaming and the link.

#include "camera/drivers/SENSOR/IMX590/CImageSensorIMX590.h"

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/IMX590/IMX590RegSetting.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/HostMemory.h"

#include <algorithm>

namespace {

constexpr imx::Field manual_trigger{0x01F8}, trigger_source{0x4004}, stream_on{0x0210};
constexpr std::uint32_t chip_revisions = 3;
constexpr const char* revision_names[chip_revisions] = {"ES1", "ES2", "ES2.1"};

} // namespace

CImageSensor* CImageSensorIMX590::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    if (!imx::may_be(module, chip.id)) return nullptr;
    sPowerRailInfo rails;
    CPowerSupply* const supply = CPowerSupply::Instance();
    const void* descriptor = nullptr;
    const bool powers = supply != nullptr && supply->GetPowerRail(channel, 0, &descriptor) != 0;
    if (powers) {
        supply->PowerRailMapping(descriptor, &rails);
        SupplyOn(&rails);
    }
    ISP_delay(0, 1);
    const std::uint16_t id = imx::chip_id(bus, chip.address);
    if (id != chip.id) {
        if (id != 0) CLogger::Print("IMX590: UNRECOGNIZED DID %04x\n", id);
        if (powers) SupplyOff(&rails);
        return nullptr;
    }
    auto* const sensor = imx::create<CImageSensorIMX590>(name, parent, bus, module);
    sensor->ChannelSet(channel);
    sensor->PowerRailUpdate(&rails);
    return sensor;
}

CImageSensorIMX590::CImageSensorIMX590(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorFamily(chip, name, parent, bus, module, false) {
    currentConfig_ = 0;
    configTot_ = imx590::IMX590_Configs.size();
    mainClock_ = imx590::slow;
    microsecondPerHLine_ = static_cast<float>(totalH_ * 1e6 / imx590::slow);
    streamInfo_[DATA_IMAGE].available = false;
    // Four records of a number, a kind and a count.
    static constexpr std::uint8_t records[][3] = {
        {0, 0x08, 1}, {1, 0x09, 1}, {2, 0x0A, 1}, {3, 0x0B, 1}};
    streamInfo_[1].available = true;
    streamInfo_[1].size = 63'088;
    streamInfo_[1].records = records;
    streamInfo_[1].recordCount = std::size(records);
    streamInfo_[2].tag = 15;
    std::construct_at(&written_);

    const unsigned found = Read(imx::es_revision) & 7;
    const bool known = found >= 1 && found <= chip_revisions;
    if (known)
        revision_ = static_cast<std::uint8_t>(found - 1);
    else
        CLogger::Print("IMX590: Unrecognized chip revision: %u\n", found);
    CLogger::Print("IMX590: %s %s %d %d %f %lld\n", known ? revision_names[revision_] : "--",
                   NameGet(), totalH_, totalV_, microsecondPerHLine_,
                   static_cast<long long>(mainClock_));

    fsyncTimer_ = CBoardServices::Instance()->ISPTimerGet();
    PELLUM_CHECK_TEXT(ASSERT, "fsyncTimer != 0", fsyncTimer_ != nullptr);
    constexpr std::size_t stack = 512;
    fsyncTask_ = CTaskPool::Instance()->Spawn(
        NameGet(), CTaskPool::PriorityGet(0) + 1, stack,
        [] { static_cast<CImageSensorIMX590*>(CTaskPool::InqTaskArg())->FSyncTask(); }, this, true);
    PELLUM_CHECK_TEXT(ASSERT, "fsyncTaskId != 0", fsyncTask_ != 0);
}

CImageSensorIMX590::~CImageSensorIMX590() {
    fsyncTimer_->Stop();
    CBoardServices::Instance()->ISPTimerReturn(fsyncTimer_);
    CTaskPool::Instance()->Terminate(fsyncTask_);
}

void CImageSensorIMX590::InfoGet(sCImageSensorInfo* pInfo) const {
    CImageSensorFamily::InfoGet(pInfo);
    pInfo->maxFrameTime = 0;
    pInfo->boot = 2;
}

// --- supplies ------------------------------------------------------------------------------------

/// The projector's two voltages come between the sensor's own.
void CImageSensorIMX590::SupplyOn(const sPowerRailInfo* powerRailMap) {
    static constexpr imx::PowerSequence::Step first[] = {{7, 0, 10},
                                                         {0, 0, 2},
                                                         {1, 0, 2},
                                                         {4, 0, 2},
                                                         {2, 0, 2}},
                                              last[] = {{6, 0, 2}, {8, 0, 2}, {9}};
    imx::PowerSequence{first, true, 0}.Run(powerRailMap);
    if (CPowerSupply* const supply = CPowerSupply::Instance()) {
        constexpr unsigned long every = ~0ul;
        supply->MiscOutputSet(ePowerOutputSrc{5}, -19750.0f, -1, every);
        supply->MiscOutputSet(ePowerOutputSrc{4}, 6800.0f, -1, every);
        ISP_delay(0, 20);
    }
    imx::PowerSequence{last, true, 6}.Run(powerRailMap);
}

/// One line stays high.
void CImageSensorIMX590::SupplyOff(const sPowerRailInfo* powerRailMap) {
    static constexpr imx::PowerSequence::Step first[] = {{9, 0, 2}, {8}, {6}}, kept[] = {{2}},
                                              last[] = {{4}, {1}, {0}, {7}};
    imx::PowerSequence{first, false, 0}.Run(powerRailMap);
    imx::PowerSequence{kept, true, 0}.Run(powerRailMap);
    imx::PowerSequence{last, false, 1}.Run(powerRailMap);
}

int CImageSensorIMX590::WriteBytes(unsigned reg, const std::uint8_t* buf, std::size_t size) {
    PELLUM_CHECK(ASSERT, buf && size);
    const imx::Write place = imx::word(0, reg);
    const unsigned char address[] = {place.byte(0), place.byte(1)};
    EventLog(EVT_REGISTER_WRITE, reg, buf[0]);
    return Bus()->Write(i2cAddress_, address, sizeof(address), buf, size,
                        CIOController::defaultTimeout);
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorIMX590::Standby(bool on) {
    PELLUM_MESSAGE(debugLevel_, "IMX590: %d\n", on);
    return on ? Send({{0x0022, 1}, {0x5EC3, 0}}) : Send({{0x5EC3, 1}, imx::pause(1), {0x0022, 0}});
}

/// Where the monitor of the breakdown voltage has its spots, as the module's factory knows.
void CImageSensorIMX590::SpotPixelsSet() {
    const imx::Nvm& nvm = tofNvm_;
    const std::size_t needed = IsES1() ? 2686 : 15344;
    if (nvm.size() < needed || nvm[2682] == 255) {
        CLogger::Print("VBD-SPX: NVM not programmed, using defaults...\n");
        return;
    }
    if (IsES1()) {
        CLogger::Print("VBD-SPX SP0:X=%d,BM=%d SP1:X=%d,BM=%d\n", nvm[2682], nvm[2684], nvm[2683],
                       nvm[2685]);
        Send({{0x0038, nvm[2682]}, {0x0039, nvm[2684]}, {0x003A, nvm[2683]}, {0x003B, nvm[2685]}});
        return;
    }
    CLogger::Print("VBD-SPX SP0:X=%d,SP1:X=%d,BM=0x%x\n", nvm[2682], nvm[2683], nvm.be16(2680));
    WriteBytes(0x0050, nvm.span().subspan(2682, 4));
    WriteBytes(0x0054, nvm.span().subspan(2702, 8));
    WriteBytes(0x005C, nvm.span().subspan(15340, 4));
    Send({{0x0060, nvm[2680]}, {0x0061, nvm[2681]}, {0x4121, nvm[2682]}, {0x4124, nvm[2683]}});
}

int CImageSensorIMX590::StreamingStart() {
    constexpr short untriggered = 5;
    SpotPixelsSet();
    const bool external = syncMode_ == MULTI_SYNC_EXTERNAL;
    CLogger::Print("%s StartStreaming sync %s\n", NameGet(), external ? "Ext" : "I2C");
    if (external) {
        Send({trigger_source(0), manual_trigger(0)});
    } else {
        if (!IsES1()) Send({{0x0076, 0}});
        Send({trigger_source(1)});
        if (currentConfig_ != untriggered) Send({manual_trigger(1)});
    }
    isStreaming_ = true;
    return 0;
}

int CImageSensorIMX590::StreamingStop() {
    isStreaming_ = false;
    return Send({stream_on(0)});
}

// --- a frame at a time ---------------------------------------------------------------------------

void CImageSensorIMX590::FSyncDelaySet(unsigned int nanoseconds) {
    constexpr unsigned int longest = 715'827'882; // six times as much fits into 32 bits
    fsyncDelay_ = std::min(nanoseconds, longest);
}

int CImageSensorIMX590::TriggerManualSync() {
    PELLUM_CHECK(PRE, syncMode_ == MULTI_SYNC_REGTRIG);
    return Burst({manual_trigger(1)});
}

int CImageSensorIMX590::TriggerManualSync(unsigned long long timeCode) {
    constexpr std::uint64_t codes_in_us = ISP_TIME_CODES_PER_MS / 1000;
    fsyncTimeCode_ = timeCode;
    if (Read({0x01D1}) != 0) return 0;
    const std::uint64_t now = IspTimeCodeGet();
    const std::uint64_t passed =
        2 * ((now - std::min<std::uint64_t>(timeCode, now)) * 1000 / codes_in_us);
    const std::int64_t left = fsyncDelay_ - static_cast<std::int64_t>(passed);
    const bool waits = left >= static_cast<std::int64_t>(passed) && left > 0;
    // While the timer runs for the frame before, the task does the waiting.
    if (!waits ||
        fsyncTimer_->Start(static_cast<unsigned>(left), 1, FSyncTimerISRCallBack, this) != 0)
        pellum::port::signal(fsyncSema_);
    return 0;
}

void CImageSensorIMX590::FSyncTimerISRCallBack(unsigned long, void* h) {
    PELLUM_CHECK(ASSERT, h != 0);
    pellum::port::signal(static_cast<CImageSensorIMX590*>(h)->fsyncSema_);
}

/// The timer wakes it a little early. Who stops the stream or lets others trigger it is more
/// urgent, and may do so while it waits.
void CImageSensorIMX590::FSyncTask() {
    const auto triggers = [this] { return isStreaming_ && syncMode_ == MULTI_SYNC_REGTRIG; };
    for (;;) {
        pellum::port::wait(fsyncSema_, PELLUM_FOR_EVER);
        const std::uint64_t due =
            fsyncTimeCode_ + std::uint64_t{fsyncDelay_} * (ISP_TIME_CODES_PER_MS / 1000) / 1000;
        while (triggers() && IspTimeCodeGet() < due) {
        }
        if (triggers()) Burst({manual_trigger(1)});
    }
}

// --- configurations ------------------------------------------------------------------------------

const imx::ModeTable& CImageSensorIMX590::Modes() const { return imx590::modes; }

int CImageSensorIMX590::ConfigSet(unsigned long number) {
    const sSensorModeConfig& mode = *ConfigGet(number);
    InitSettingsSet(mode.index);
    ConfigUpdate(number);
    CLogger::Print("CImageSensorIMX590::ConfigSet %ld %d %d %d\n", number, streamInfo_[0].available,
                   streamInfo_[1].available, streamInfo_[2].available);
    return 0;
}

unsigned short CImageSensorIMX590::FrameRateSet(unsigned short fps) {
    PELLUM_CHECK_TEXT(PRE, "configNumber != -1", currentConfig_ != noConfig);
    PELLUM_CHECK(PRE, fps > 0);
    return std::clamp(fps, Mode().minFps, Mode().maxFps);
}

void CImageSensorIMX590::SyncModeApply(unsigned int number) {
    if (syncMode_ == MULTI_SYNC_EXTERNAL) {
        Send({trigger_source(0)});
        return;
    }
    if (number == 5) Send({{0x01D0, 0xF0}});
    Send({trigger_source(1)});
}

int CImageSensorIMX590::InitSettingsSet(unsigned int number) {
    constexpr imx::Write settle = imx::pause(2);
    const auto start = [&] {
        if (IsES1()) {
            Send(imx590::start_es1.make());
        } else {
            Send(imx590::unlock);
            if (number == 5 && config5Register_ != 0) Send({imx::word(0x0122, config5Register_)});
            Send(imx590::start_es2.make());
        }
        Send({settle});
    };
    const auto bank_by_default = [&] {
        if (std::ranges::none_of(written_.bank, &Written::Bank::configured))
            Send(imx590::default_bank.make());
    };
    PELLUM_MESSAGE(debugLevel_, "IMX590 InitSettingsSet: %x %x\n", number, syncMode_);
    switch (number) {
    case 0:
    case 1:
    case 2:
    case 3:
        Send((number == 3 ? imx590::preamble_3 : imx590::preamble).make());
        Send({settle});
        Send((number == 3 ? imx590::programme_3 : imx590::programme).make());
        if (number == 0) Send(imx590::variant_0);
        if (number == 1) Send(imx590::variant_1);
        break;
    case 4:
        start();
        break;
    case 5:
        start();
        bank_by_default();
        break;
    case 6:
    case 7:
        CLogger::Print("InitSettingsSet: SENSORIMX590_CONFIG_SEQ_%s_BIST\n",
                       number == 6 ? "DNL" : "BURNIN");
        if (IsES1()) {
            CLogger::Print("Ignoring due to ES1\n");
            return 0;
        }
        if (number == 6) {
            SelfTestFramesMake();
            break;
        }
        start();
        bank_by_default();
        for (const auto& list : {tof::self_test_access, tof::burn_in_clock, tof::burn_in}) {
            SelfTestSend(list);
            Send({settle});
        }
        break;
    case 8:
    case 9:
    case 10:
    case 11:
        Send(imx590::self_test_begin);
        Send(imx590::unlock);
        Send(imx590::start_es2.make());
        Send({settle});
        SelfTestSend(tof::self_test_access);
        Send({settle});
        SelfTestSend(tof::DnlPhase(number - 8, selfTestVariant_).entries());
        Send({{0x0200, 1}, stream_on(1)});
        break;
    default:
        PELLUM_CHECK_TEXT(ASSERT, "0", false);
    }
    // The others reset the sensor or write its banks themselves.
    if (number < 4 || number > 6) std::construct_at(&written_);
    SyncModeApply(number);
    return 0;
}

// --- the link ------------------------------------------------------------------------------------

int CImageSensorIMX590::FullLinkTraining() {
    const sConnectivities* const camera =
        CBoardServices::ConnectivitiesGet(static_cast<int>(channel_));
    if (camera != nullptr && camera->lanePolarity != 0) {
        CLogger::Print("%s: Swap Pol: 0x%x,  Line: %d\n", "FullLinkTraining", camera->lanePolarity,
                       2189);
        Send({{0x02D4, camera->lanePolarity & 0xFF}});
    }
    if (Mode().index == 5 && IsES1()) {
        Send(imx590::link_es1.make());
        Send({{0x01F6, 0}});
    }
    Send({stream_on(1), imx::pause(200)});
    std::uint8_t status[4];
    Read(0x02C4, status);
    const std::uint32_t link = Read({0x0110});
    if (status[0] == 'E' || (status[1] | status[2] | status[3]) != 0)
        PELLUM_ERROR(debugLevel_, "%s 0x02C4: %02x %02x %02x %02x, 0x110: %02x\n",
                     "FullLinkTraining", status[0], status[1], status[2], status[3], link);
    return 0;
}

// --- how it is -----------------------------------------------------------------------------------

namespace {

struct Fault {
    std::uint16_t reg;
    std::uint8_t from, to;
    const char* text;
};
constexpr Fault faults[] = {
    {0x2C4, 'r', 'r', "State Reset"},
    {0x2C4, 'B', 'B', "State Boot"},
    {0x2C4, 'V', 'V', "State VT-PLL Start"},
    {0x2C4, 'v', 'v', "State VT-PLL Stop"},
    {0x2C4, 'O', 'O', "State OT-PLL Start"},
    {0x2C4, 'o', 'o', "State OT-PLL Stop"},
    {0x2C4, 'R', 'R', "State Re-Training"},
    {0x2C4, 'L', 'L', "State Link-Training"},
    {0x2C4, 'M', 'M', "State Link Maintenance"},
    {0x2C4, 'A', 'A', "State ALPM"},
    {0x2C4, 'C', 'C', "State VC Change"},
    {0x2C4, 'G', 'G', "State PLL Agile"},
    {0x2C4, 'D', 'D', "State Manual DPCD"},
    {0x2C4, 'Y', 'Y', "State Standby"},
    {0x2C4, 'E', 'E', "State Error"},
    {0x2C5, 246, 255, "AUX Write Error"},
    {0x2C5, 1, 245, "AUX Read Error"},
    {0x2C6, 1, 255, "Last Link Training is NG"},
    {0x2C7, 0x11, 0x11, "Full Link Training is NG (CR error)"},
    {0x2C7, 0x12, 0x12, "Full Link Training is NG (EQ error)"},
    {0x2C7, 0x15, 0x15, "Full Link Training is NG (Link Rate error)"},
    {0x2C7, 0x21, 0x21, "Test Automation is NG (CR error)"},
    {0x2C7, 0x22, 0x22, "Test Automation is NG (EQ error)"},
    {0x2C7, 0x25, 0x25, "Test Automation is NG (Link Rate error, Lane Count error)"},
    {0x2C7, 0x36, 0x36, "FAST_LT_NG_PARAM_ERROR"},
    {0x2C7, 0x71, 0x71, "AUX CH error in Link Training"},
    {0x2C7, 0x72, 0x72, "Lane Count error in Link Training"},
    {0x2C7, 0x73, 0x73, "Lane Swap error in Link Training"},
    {0x110, 0, 0, "Not streaming, No Aux"},
    {0x110, 1, 1, "Not streaming"},
    {0x110, 2, 2, "No Aux"},
};

} // namespace

int CImageSensorIMX590::ValidateConfig() {
    constexpr int link_fault = 0x100000, voltage_fault = 0x200000;
    constexpr double highest_voltage = 1020;
    constexpr std::uint64_t enough = 31;
    constexpr std::uint16_t places[] = {0x2C4, 0x2C5, 0x2C6, 0x2C7, 0x110};
    std::uint8_t values[std::size(places)];
    bool read = true;
    for (std::size_t i = 0; i < std::size(places); ++i)
        read = Read(places[i], {&values[i], 1});
    CLogger::Print("IMX590 Status (%x): 0x2C4=0x%x 0x2C5=0x%x 0x2C6=0x%x 0x2C7=0x%x 0x110=0x%x "
                   "VBD=%f,%llu\n",
                   read ? SMB_OK : SMB_FAILED, values[0], values[1], values[2], values[3],
                   values[4], vbd_.mean, static_cast<unsigned long long>(vbd_.count));
    const bool healthy =
        values[4] == 3 && values[0] == 'M' && (values[1] | values[2] | values[3]) == 0;
    if (!healthy)
        for (const Fault& it : faults) {
            const auto place = std::ranges::find(places, it.reg) - places;
            if (values[place] >= it.from && values[place] <= it.to)
                CLogger::Print("IMX590 Fault Decode 0x%X: %s\n", it.reg, it.text);
        }
    const int result = healthy ? 0 : link_fault;
    if (vbd_.count >= enough) return result | (vbd_.mean > highest_voltage ? voltage_fault : 0);
    CLogger::Print("IMX590 Not enough frames, Skipping VBDMON check!\n");
    return result;
}

float CImageSensorIMX590::SensorTemperatureReadGet() {
    if (!isStreaming_) Send({{0x0108, 1}, imx::pause(1)});
    if (const auto reading = TryRead({0x010C}))
        temperature_ = tof::celsius(static_cast<std::uint8_t>(*reading));
    return temperature_;
}

// --- debugging -----------------------------------------------------------------------------------

std::uint64_t CImageSensorIMX590::SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                                            std::uint64_t) {
    switch (code) {
    case 0:
        if (a <= 1) syncMode_ = a == 1 ? MULTI_SYNC_EXTERNAL : MULTI_SYNC_REGTRIG;
        return 0;
    case 1:
        RegisterDump();
        return 0;
    case 2:
        if (a == 0) vbd_ = {};
        if (a == 1 && vbd_.count != 0) {
            vbd_.mean += (static_cast<double>(b) - vbd_.mean) / static_cast<double>(vbd_.count);
            ++vbd_.count;
        }
        if (a != 2) return 0;
        CLogger::Print("IM590 VBD Stats: Val=%f Num=%lld\n", vbd_.mean,
                       static_cast<long long>(vbd_.count));
        return static_cast<std::uint64_t>(vbd_.mean);
    case 3: {
        const pellum::HostMemory list(b, a * sizeof(tof::SelfTestEntry));
        return SelfTestSend({reinterpret_cast<const tof::SelfTestEntry*>(list.bytes().data()),
                             list.bytes().size() / sizeof(tof::SelfTestEntry)});
    }
    case 4:
        CLogger::Print("IMX590 DNL BIST Config index = %ul\n", static_cast<unsigned>(a));
        if (a < tof::dnl_variants) selfTestVariant_ = static_cast<std::uint16_t>(a);
        return 0;
    case 5:
        return reinterpret_cast<std::uint64_t>(SelfTestFrameGet(a));
    case 6:
        return SelfTestPhaseApply(static_cast<unsigned>(a));
    case 7:
        return currentConfig_ == 6 || currentConfig_ >= 8;
    default:
        return 0;
    }
}

int CImageSensorIMX590::RegisterDump() {
    constexpr std::size_t size = 63'539, burst = 59;
    constexpr std::uint32_t tag = 'M' << 24 | 'I' << 16 | 'S' << 8 | 'C';
    auto* const bytes = static_cast<std::uint8_t*>(CSharedMemory::Malloc(size, tag));
    if (bytes == nullptr) return 1;
    Send({trigger_source(1), imx::pause(200)});
    bool read = true;
    for (std::size_t at = 0; at < size && read; at += burst)
        read = Read(static_cast<unsigned>(at), {bytes + at, std::min(burst, size - at)});
    if (read) {
        CDebugUtility::saveDebugFile(bytes, size, "DolvaneRegs.bin");
        PELLUM_MESSAGE(debugLevel_, "Tof Register Dump: Done\n");
    }
    CSharedMemory::Free(bytes);
    return read ? 0 : SMB_FAILED;
}

// --- self tests ----------------------------------------------------------------------------------

int CImageSensorIMX590::SelfTestSend(std::span<const tof::SelfTestEntry> list) {
    int failure = 0;
    for (const tof::SelfTestEntry& it : list) {
        const std::uint8_t before = it.width < 8 ? static_cast<std::uint8_t>(Read({it.reg})) : 0;
        const int result = Send({{it.reg, it.over(before)}});
        if (failure == 0) failure = result;
    }
    return failure;
}

void CImageSensorIMX590::SelfTestFramesMake() {
    if (!selfTestFrames_)
        selfTestFrames_ = {tof::dnl_phases * tof::dnl_frame_size, "dnlFrameConfig != 0"};
    for (unsigned phase = 0; phase < tof::dnl_phases; ++phase)
        tof::DnlPhase(phase, selfTestVariant_)
            .Describe({&selfTestFrames_[phase * tof::dnl_frame_size], tof::dnl_frame_size});
}

/// Null before they have been made, and for a phase that isn't there.
std::uint8_t* CImageSensorIMX590::SelfTestFrameGet(std::uint64_t phase) {
    if (!selfTestFrames_ || phase >= tof::dnl_phases) return nullptr;
    std::uint8_t* const frame = &selfTestFrames_[phase * tof::dnl_frame_size];
    frame[1621] = static_cast<std::uint8_t>(Read({0x0951}));
    return frame;
}

int CImageSensorIMX590::SelfTestPhaseApply(unsigned phase) {
    if ((currentConfig_ != 6 && currentConfig_ < 8) || phase >= tof::dnl_phases)
        return static_cast<int>(phase);
    if (currentConfig_ == 6) phase = 0;
    Send({stream_on(0)});
    currentConfig_ = static_cast<std::int16_t>(phase + 8);
    InitSettingsSet(phase + 8);
    Send({stream_on(1)});
    return static_cast<int>(phase);
}
