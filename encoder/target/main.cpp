/*
 * Starts the firmware and leaves the first thread idling. encoder_main() creates the platform
 * environment, then spawns the MAIN task, which creates the flow controller under the root object
 * and ends itself.
 */
#include "encoder/target/main.h"

#include "encoder/print.h"
#include "encoder/target/CFlowController.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CRoot.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/korvo/CPlatformEnvironment.h"

#ifndef FW_IMAGE
#include "kernel/native/start.h"
#endif

namespace {

void target_task() {
    new CFlowController("MIREL", CRoot::Instance(), 10);
    CTaskPool::Instance()->Terminate(0);
}

void go_application() {
    // Both hooks are set before the spawn, so the new task finds them from its first message on.
    encoderPrintFunction = [](const char* format, va_list arguments) {
        CLogger::VPrint(format, arguments);
    };
    encoderTaskId = [] { return static_cast<int>(pellum::port::self()); };
    CTaskPool::Instance()->Spawn("MAIN", 20, 2048, target_task, nullptr, true);
}

} // namespace

void encoder_main() {
#ifndef FW_IMAGE
    _kor_native_start();
#endif
    CPlatformEnvironment* const environment = CPlatformEnvironment::Create(0);
    go_application();
    environment->Idle();
}
