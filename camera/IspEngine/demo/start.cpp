// A firmware that has the ISP engine and what that stands on, and nothing else.

#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/IspEngine/demo/story.h"
#include "camera/IspEngine/demo/words.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/objects/CLogger.h"
#include "platform/lindu/test/task_firmware.h"

namespace {

constexpr unsigned int register_images = 42;

void run() {
    auto* const power = new (std::nothrow) BackEndSwitch;
    auto* const system = new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false);
    power->SetUp(isp_demo::power_manager);
    system->CreateISPEngine(register_images);
    CLogger::Print("%s", tell_story() ? isp_demo::ended_well : isp_demo::ended_badly);
}

} // namespace

extern "C" void firmware_main() { lindu::run_on_task("ISP", run); }
