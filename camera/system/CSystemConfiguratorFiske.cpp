#include "camera/system/CSystemConfiguratorFiske.h"

#include "arch/mmio.h"
#include "camera/IspEngine/Fiske/CIspEngineServerFiske.h"
#include "camera/IspEngine/Fiske/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/common/trace.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SPMI/CSpmiController.h"
#include "camera/drivers/Timer/CISPTimerFiske.h"
#include "camera/system/boards.h"
#include "camera/system/progress.h"
#include "pellum/check.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CRoot.h"
#include "platform/lindu/registers.h"

#include <cstdio>
#include <new>
#include <utility>

namespace {

constexpr std::uintptr_t lpdp_receiver = 0x22BC10000;
constexpr std::uintptr_t first_timer = 0x22BAA4000;
constexpr std::size_t face_detection_off_argument = 14;

constexpr struct ClockLevel {
    const char* name;
    std::uint32_t MHz;
} clock_levels[] = {{"Vmin", 300}, {"Vmid", 427}, {"Vnom", 533}}; // by eISPClock
constexpr std::uint64_t ISP_PIPELINE_CLOCK_VMIN = 300'000'000, ISP_PIPELINE_CLOCK = 533'000'000;

/// The host names the performance manager's registers as it sees them; here they lie in the window
/// for devices at the top of the first 4 GiB.
std::uintptr_t in_device_window(std::uint64_t address) {
    return static_cast<std::uint32_t>(address) | 0xF0000000;
}

bool is_register(std::uint64_t address) {
    constexpr std::size_t size = sizeof(std::uint32_t);
    const std::uintptr_t place = in_device_window(address);
    return place % size == 0 && CMMU::MapDevice(place, size) == place;
}

void request(const sCIspPMPControlDescriptor& control, std::uint32_t value) {
    arch::write32(in_device_window(control.valueRegister), value);
    arch::write32(in_device_window(control.triggerRegister), 1u << control.triggerBit % 32);
}

void copy_section(CIspHWRegConfig& to, CIspHWRegConfig* from, unsigned int section) {
    to.CopySectionFrom(from, section, true, true, true); // all of it, whatever its version
}

} // namespace

CSystemConfiguratorFiske::CSystemConfiguratorFiske(const char* name, CObject* parent,
                                                   bool restoreTunables)
    : CSystemConfigurator(name, parent, restoreTunables) {
    char childName[nameSize];
    lpdp_ = pellum::create<CLPDPFISKE>("lpdp", NameAppend(childName, "LPDP", 0), this,
                                       reinterpret_cast<void*>(lpdp_receiver), 0);
    for (unsigned int n = 0; n < timers_.size(); ++n) {
        std::snprintf(childName, sizeof(childName), "ISPTimer%u", n);
        CISPTimer* const timer = new (std::nothrow) CISPTimerFiske(
            childName, this, reinterpret_cast<void*>(first_timer + n * lindu::wrapper_timer_stride),
            static_cast<int>(lindu::source::wrapper_timers + n), IspTimerFrequency());
        timers_[n] = {timer, timer != nullptr};
    }
    debugUtility_ = new (std::nothrow) CDebugUtility("DebugUtil", this);
    std::uint32_t isOff = 0;
    hasFaceDetection_ =
        CEnvironment::instance->BootArg(face_detection_off_argument, &isOff) != 0 || isOff == 0;

    if (!camera::this_board().has_spmi) return;
    CSystemConfiguratorFiske::SpmiControllerInit();
    PELLUM_CHECK_TEXT(ASSERT, "hPowerSupplyDrv", hPowerSupplyDrv_ != nullptr);
    hPowerSupplyDrv_->WaitTaskReady();
    hPowerSupplyDrv_->Init();
    PELLUM_CHECK(ASSERT, CPowerSupply::Instance());
}

CSystemConfiguratorFiske::~CSystemConfiguratorFiske() {
    if (hPowerSupplyDrv_ != nullptr) hPowerSupplyDrv_->WaitHWReady();
    if (pHWRegConfig_[0] != nullptr)
        CSystemConfiguratorFiske::DeleteISPEngine(); // no child of ours
    for (CSMBusController* const bus : bridged_)
        delete bus;
    for (CSpmiController* const bus : spmi_)
        delete bus;
    delete debugUtility_;
}

// --- the performance manager --------------------------------------------------------------------

bool CSystemConfiguratorFiske::IsPMPControl(const sCIspPMPControlDescriptor& control) {
    return CSystemConfigurator::IsPMPControl(control) && is_register(control.valueRegister) &&
           is_register(control.triggerRegister);
}

void CSystemConfiguratorFiske::PMPFrequencyRequest(eISPClock level) {
    if (!pmpEnabled_) return;
    if (level >= std::size(clock_levels)) {
        PELLUM_ERROR(debugLevel_, "ISP_CLOCK_UNDEFINED !!");
        PELLUM_CHECK(ASSERT, 0);
    }
    const ClockLevel& clock = clock_levels[level];
    if (clock.MHz == sysConfig_.requestedMHz) return;
    request(pmpClock_, clock.MHz);
    sysConfig_.requestedMHz = clock.MHz;
    sysConfig_.requestedDither = 0;
    PELLUM_MESSAGE(debugLevel_, "Requested %s (%dMHz) to PMP", clock.name, clock.MHz);
}

void CSystemConfiguratorFiske::PMPFrequencyRequest(std::uint32_t MHz) {
    const std::uint16_t dither = sysConfig_.ditherMode;
    if (!pmpEnabled_ || (MHz == sysConfig_.requestedMHz && dither == sysConfig_.requestedDither))
        return;
    const std::uint64_t freq = MHz;
    PELLUM_CHECK(ASSERT, (freq * 1000000) >= ISP_PIPELINE_CLOCK_VMIN);
    PELLUM_CHECK(ASSERT, (freq * 1000000) <= ISP_PIPELINE_CLOCK);
    request(pmpClock_, std::uint32_t{dither} << 16 | MHz);
    sysConfig_.requestedMHz = MHz;
    sysConfig_.requestedDither = dither;
    PELLUM_MESSAGE(debugLevel_, "Requested %d MHz to PMP with dither period %d us", MHz, dither);
}

void CSystemConfiguratorFiske::PMPBandWidthRequest(std::uint32_t read, std::uint32_t write) {
    sysConfig_.totalBWR = read + write;
    if (!pmpEnabled_ || (read == sysConfig_.rBWR && write == sysConfig_.wBWR)) return;
    sysConfig_.rBWR = read;
    sysConfig_.wBWR = write;
    request(pmpBandwidth_, write << 16 | read);
    PELLUM_MESSAGE(debugLevel_, "%s: Report rBWR=%d,wBWR=%d,MBs to PMP @ %f", NameGet(), read,
                   write, static_cast<double>(IspTimeCodeGet()) / IspTimestampFrequency());
}

// --- the ISP engine -----------------------------------------------------------------------------

void CSystemConfiguratorFiske::CreateISPEngine(unsigned int depthRegPool) {
    constexpr int priority = 46;
    constexpr unsigned int users = 20, priorities = 2, fifosPerPriority = 4, fifoDepth = 10;
    CIspEngineServer*& server = CIspEngineServer::pGlobalInstance;
    PELLUM_CHECK_TEXT(ASSERT, "NULL==pGlobalInstance", server == nullptr);
    CIspHWRegConfigFiske::Init(depthRegPool, depthRegPool);
    // Each client has one beside those of its requests.
    CIspFDRegConfigFiske::Init(depthRegPool + users);
    server = pellum::create<CIspEngineServerFiske>("NULL!=pGlobalInstance", "IspEngServerFiske",
                                                   CRoot::Instance(), priority, users, priorities,
                                                   fifosPerPriority, fifoDepth);
    TracePoint(KTRACE_EVENT_ISPENGINE_CREATED);

    if (pHWRegConfig_[0] != nullptr) return;
    pHWRegConfig_ = {new (std::nothrow) CIspHWRegConfigFiske("STS0", nullptr, 0, false),
                     new (std::nothrow) CIspHWRegConfigFiske("STS1", nullptr, 1, false)};
    CheckSavedImages();
}

void CSystemConfiguratorFiske::DeleteISPEngine() {
    CIspEngineServer*& server = CIspEngineServer::pGlobalInstance;
    PELLUM_CHECK_TEXT(ASSERT, "NULL!=pGlobalInstance", server != nullptr);
    delete server;
    server = nullptr;
    CIspFDRegConfigFiske::Destroy();
    for (CIspHWRegConfig*& image : pHWRegConfig_)
        delete std::exchange(image, nullptr);
    CIspHWRegConfigFiske::Destroy();
}

void CSystemConfiguratorFiske::CheckSavedImages() const {
    PELLUM_CHECK_TEXT(ASSERT, "pHWRegConfig0", pHWRegConfig_[0] != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "pHWRegConfig1", pHWRegConfig_[1] != nullptr);
}

void CSystemConfiguratorFiske::SaveHWRegConfigs() {
    CheckSavedImages();
    for (std::size_t bank = 0; bank < pHWRegConfig_.size(); ++bank)
        for (unsigned int section = 0; section < ISPHWFISKESectionId_MaxNbr; ++section)
            copy_section(*pHWRegConfig_[bank], CIspHWRegConfig::pHWBank[bank], section);
}

void CSystemConfiguratorFiske::LoadHWRegConfigs() {
    CheckSavedImages();
    for (std::size_t bank = 0; bank < pHWRegConfig_.size(); ++bank)
        for (unsigned int section = 0; section < ISPHWFISKESectionId_MaxNbr; ++section) {
            camera::progress::report(camera::progress::loading_section[bank] + section);
            copy_section(*CIspHWRegConfig::pHWBank[bank], pHWRegConfig_[bank], section);
        }
}
