// What happens to the camera's hardware around the loss of power. Each step leaves a code in a
// scratch register, so that the host can tell where a sleep or a wake-up got stuck.

#include "camera/IspEngine/driver/CISPBESProcDrv.h"
#include "camera/common/CTimeProfiler.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/intake/CDualStreamControllerBase.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SPMI/CSpmiController.h"
#include "camera/drivers/STAT/CFEStatsDrv.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "camera/system/tunables/TunableManager.h"
#include "camera/system/tunables/default_tunables.h"
#include "camera/wire/properties.h"
#include "pellum/link/CEnvironment.h"

namespace {

/// The steps in which the capture filter takes its hardware through a wake-up.
constexpr std::uint32_t resume_before_supplies = 1, resume_after_supplies[] = {5, 7};

void sleep_progress(std::uint32_t code, const char* mark = nullptr) {
    constexpr std::size_t scratch_register = 6;
    CEnvironment::LogToGPR(code, scratch_register);
    if (mark != nullptr) CTimeProfiler::instance->Profiling(mark);
}

void suspend_board(CSystemConfigurator& board) {
    board.GpioSuspend();
    board.SaveHWRegConfigs();
    for (std::size_t bus = 0; bus < ISP_SPMI_CONTROLLER_TOT; ++bus)
        if (CSpmiController* const spmi = board.SpmiInstanceGet(bus)) spmi->Suspend();
}

/// The time code has begun anew. What was recorded before would count as later than all that comes,
/// and what the host has said of its clock no longer holds.
void forget_histories() {
    CEnvironment::instance->clockPairs = {};
    CLensService::instance->Reset();
    CMotionService::instance->Reset();
}

void resume_register_dma() {
    PELLUM_CHECK(ASSERT, CPIODMA::pInstance != NULL);
    for (CPIODMA* const dma : {CPIODMA::pInstance, CPIODMA::pInstance2})
        if (dma != nullptr) dma->Init(true);
    sleep_progress(0x5A060100, "Piodma_Reset_Done");
}

void resume_board(CSystemConfigurator& board) {
    board.GpioReset();
    sleep_progress(0x5A0602FF);
    board.LoadHWRegConfigs();
    board.ResetParams();
    sleep_progress(0x5A0603FF, "HWRegConfig_Reload_Done");

    TunableManager::GetInstance()->ReLoadAllTunables();
    DefaultHWRegTunablesApply(TUNABLE_MODE_DEFAULT);
    sleep_progress(0x5A060400, "Tunables_Reload_Done");

    for (std::size_t number = 0; number < ISP_SMB_CHANNEL_TOT; ++number) {
        CSMBusController* const bus = board.SMBInstanceGet(number);
        if (bus == nullptr) continue;
        bus->Reset();
        bus->SetSMBRegisters(number, false);
        bus->CounterClear();
    }
    sleep_progress(0x5A060500, "SMB_Reset_Done");
}

} // namespace

void CDualStreamControllerBase::suspendWrapper(void* controller, int resume) {
    auto& it = *static_cast<CDualStreamControllerBase*>(controller);
    if (it.hCtrl_ == nullptr) return;
    if (resume != 0)
        it.AfterSleep();
    else
        it.BeforeSleep();
}

void CDualStreamControllerBase::BeforeSleep() {
    hCtrl_->Reset();
    sleep_progress(0x5A040100);
    if (CPowerSupply::instance != nullptr) CPowerSupply::instance->TurnOffAllRail();
    sleep_progress(0x5A040200);
    suspend_board(*hCtrl_->pSysConfigurator);
    sleep_progress(0x5A040300);
    hCtrl_->MotionSuspend();
    sleep_progress(0x5A040400);
    if (CISPBESProcDrv::suspendFunc != nullptr) CISPBESProcDrv::suspendFunc();
    sleep_progress(0x5A040500);
    MultiSessionDestroy();
    pTimeProfiler_->Profiling("CISP_CMD_SUSPEND_Done");
}

void CDualStreamControllerBase::AfterSleep() {
    CConfigDrv& configuration = *CConfigDrv::Instance(nullptr);
    constexpr unsigned char divide_by_4 = 2;
    configuration.TimerConfig(true, divide_by_4);
    forget_histories();
    pTimeProfiler_->ProfilingBegin();
    pTimeProfiler_->Profiling("RESUME_BEGIN");
    configuration.Reset();
    sleep_progress(0x5A060000, "ConfigDrv_Reset_Done");

    resume_register_dma();
    CSystemConfigurator& board = *hCtrl_->pSysConfigurator;
    resume_board(board);

    for (const Channel& channel : Channels())
        hCtrl_->PropertyWrite(channel.id, camera::property::wake_up, resume_before_supplies);
    board.LPDPInstanceGet()->Reset();
    board.LPDPInstanceGet()->CounterClear();
    sleep_progress(0x5A060600, "Sensor_Reset_Done");

    if (CPowerSupply::instance != nullptr) CPowerSupply::instance->Reset();
    sleep_progress(0x5A060700, "PowerSupply_Reset_Done");
    for (const Channel& channel : Channels())
        for (const std::uint32_t step : resume_after_supplies)
            hCtrl_->PropertyWrite(channel.id, camera::property::wake_up, step);

    for (const auto resume : {CFEStatsDrv::resumeFunc, CISPBESProcDrv::resumeFunc})
        if (resume != nullptr) resume();
    if (CPowerControlService::instance != nullptr) CPowerControlService::instance->Resume();
    hCtrl_->Resume();
    sleep_progress(0x5A060800, "CISP_CMD_RESUME_Done");
    pTimeProfiler_->Show();
    pTimeProfiler_->ProfilingEnd();
}
