#pragma once
// The firmwares of demonstrations, benchmarks and tests have one task in place of the controller.

#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"

namespace lindu {

/// Starts the framework, and runs `body` on a task that is as urgent as the controller's.
inline void run_on_task(const char* name, void (*body)(), std::size_t stack = 4096) {
    constexpr std::size_t boot_arguments = 19;
    constexpr int priority = 56;
    static void (*const task_body)() = body;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    const auto entry = [] {
        task_body();
        CTaskPool::Instance()->Terminate(0);
    };
    CTaskPool::Instance()->Spawn(name, priority, stack, entry, nullptr, true);
    environment->Idle();
}

} // namespace lindu
