// A firmware that has the board, the services and the rear cameras, and runs a script on them.

#include "camera/common/services/CServices.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/filters/IC/CImageCaptureFiskeDualPrime.h"
#include "camera/filters/IC/demo/script.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"

namespace {

constexpr int script_priority = 56, capture_priority = 40;

// Builds what the scripts rely on, from the bottom up: the configurator, the services, the power
// and then the cameras. Nothing is deleted, and scripts find the configurator through its
// Instance().
void script_task() {
    new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false);
    new (std::nothrow) CServices("Services", nullptr);
    CPowerSupply::instance->TurnOnAllRail();
    auto& cameras =
        *new (std::nothrow) CImageCaptureFiskeDualPrime("Rear", nullptr, capture_priority, 0, 2);
    cameras.Run(false);
    // One of these two lines is what the host waits for, so it must be logged before the task pool
    // ends.
    CLogger::Print("%s", raw_script(cameras) ? raw_good : raw_bad);
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

// The script gets a task of its own, since this one goes on to idle.
extern "C" void firmware_main() {
    constexpr std::size_t boot_arguments = 19, stack = 8192;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    CTaskPool::Instance()->Spawn("SCRIPT", script_priority, stack, script_task, nullptr, true);
    environment->Idle();
}
