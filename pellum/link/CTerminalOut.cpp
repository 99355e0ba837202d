#include "pellum/link/CTerminalOut.h"

#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/port/port.h"

namespace port = pellum::port;

CTerminalOut::CTerminalOut(const char* name, CObject* parent, int priority, Print print,
                           CChannelManager* chMan, std::size_t index)
    : CObject(name, parent), chMan_(chMan), ch_(chMan->RegisterByIndex(index, task_.Signal())),
      print_(print) {
    constexpr std::size_t stack = 1536;
    PELLUM_CHECK(ASSERT, ch_ != 0);
    task_.Start<&CTerminalOut::Output>(this, priority, stack);
}

CTerminalOut::~CTerminalOut() {
    task_.Stop();
    chMan_->Unregister(ch_);
}

void CTerminalOut::Output() {
    const SEMA semaphores[] = {task_.Signal(), task_.End(), 0};
    while (port::wait_any(semaphores) != task_.End()) {
        std::uint64_t address;
        std::uint32_t length, kind;
        while (IOProcessorChannelUnidirectionalReceive(ch_, &address, &length, &kind) == 0) {
            PELLUM_CHECK_TEXT(ASSERT, "0", kind <= static_cast<std::uint32_t>(LogKind::log));
            print_(static_cast<const char*>(
                pellum::board.pointer_to(static_cast<std::uint32_t>(address))));
        }
    }
}
