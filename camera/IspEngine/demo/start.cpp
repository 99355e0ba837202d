// A firmware that has the ISP engine and what that stands on, and nothing else.

#include "platform/lindu/start.h"
#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/IspEngine/demo/story.h"
#include "camera/IspEngine/demo/words.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"

namespace {

constexpr int controller_priority = 56;
constexpr unsigned int register_images = 42;

void run() {
    new (std::nothrow) BackEndSwitch(isp_demo::power_manager);
    auto* const system = new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false);
    system->CreateISPEngine(register_images);
    CLogger::Print("%s", tell_story() ? isp_demo::ended_well : isp_demo::ended_badly);
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

extern "C" void firmware_main() {
    constexpr std::size_t boot_arguments = 19;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    CTaskPool::Instance()->Spawn("ISP", controller_priority, 4096, run, nullptr, true);
    environment->Idle();
}
