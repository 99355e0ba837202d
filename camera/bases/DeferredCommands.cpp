#include "camera/bases/DeferredCommands.h"

#include "pellum/check.h"

DeferredCommands::DeferredCommands(CIOObject* filter)
    : filter_(filter), msgPool_(depth, sizeof(sEntry), alignof(sEntry)),
      cmdQueue_(&msgPool_, filter, depth), cmdDelayedQueue_(&msgPool_, filter, depth) {}

DeferredCommands::~DeferredCommands() {
    PELLUM_CHECK_TEXT(PRE, "cmdDelayedQueue->Size() == 0", cmdDelayedQueue_.Size() == 0, (void)0);
    PELLUM_CHECK_TEXT(PRE, "cmdQueue->Size() == 0", cmdQueue_.Size() == 0, (void)0);
}

int DeferredCommands::Process(bool now, std::size_t opcode, std::size_t size, void* arguments,
                              sEntry::Handler handler) {
    if (!now) return cmdDelayedQueue_.Put(opcode, size, arguments, handler);
    handler(filter_, opcode, size, arguments);
    return 0;
}

void DeferredCommands::Data(std::size_t size, void* data) {
    if (!CIOObject::IsTrigger(size, data)) return;
    while (const sEntry* const command = cmdDelayedQueue_.GetCmd()) {
        const int rc = cmdQueue_.Put(command);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
    cmdQueue_.ProcessCmd();
}
