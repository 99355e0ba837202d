// From the environment to the controller that serves the host's commands.

#include "camera/application.h"
#include "pellum/check.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"

namespace {

constexpr std::size_t boot_arguments = 19;
constexpr int main_priority = 64;
constexpr std::size_t main_stack = 1024;

/// "MAIN" lives only while it builds the controller.
void target_task() {
    const CObject* const controller = camera::create_controller();
    PELLUM_CHECK(ASSERT, controller);
    CTaskPool::Instance()->Terminate(0);
}

int go_application() {
    const TASK task =
        CTaskPool::Instance()->Spawn("MAIN", main_priority, main_stack, target_task, nullptr, true);
    PELLUM_CHECK(ASSERT, task != 0);
    return 0;
}

} // namespace

extern "C" void firmware_main() {
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    go_application();
    environment->Idle();
}
