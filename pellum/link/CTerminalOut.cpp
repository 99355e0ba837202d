/*
 * Receives lines from the terminal channel in a task of its own and prints them on the console or
 * in the log. Output() empties the ring after a signal, Take() makes a line readable and checks
 * it, and Print() chooses the destination.
 */
#include "pellum/link/CTerminalOut.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

namespace port = pellum::port;

// An empty function rather than null, so that Print() can call it without a test.
void (*CTerminalOut::console)(const char* text) = [](const char*) {};

CTerminalOut::CTerminalOut(const char* name, CObject* parent, int priority, bool toLogger,
                           bool cached, CChannelManager* chMan, std::size_t index)
    : CObject(name, parent), chMan_(chMan), toLogger_(toLogger), cached_(cached) {
    constexpr std::size_t stack = 1536;
    PELLUM_CHECK(PRE, chMan != 0);
    ch_ = chMan->RegisterByIndex(index, task_.Signal());
    PELLUM_CHECK(ASSERT, ch_ != 0);
    // Started last, because the task reads from ch_ as soon as it is signalled.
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
        while (IOProcessorChannelUnidirectionalReceive(ch_, &address, &length, &kind) == 0)
            Take(static_cast<const char*>(
                     pellum::board.pointer_to(static_cast<std::uint32_t>(address))),
                 length, kind);
    }
}

void CTerminalOut::Take(const char* text, std::uint32_t length, std::uint32_t kind) {
    PELLUM_CHECK_TEXT(ASSERT, "addr != NULL", text != nullptr, return );
    if (toLogger_ && cached_) {
        // Drops stale cache lines before the text is read. The one byte more is for the
        // terminating zero, on which Print() relies: a line of 10 characters needs 11 bytes.
        arch::data_cache_range(arch::CacheOperation::invalidate,
                               reinterpret_cast<std::uintptr_t>(text), std::size_t{length} + 1);
        arch::barrier();
    }
    PELLUM_CHECK_TEXT(ASSERT, "0", kind <= static_cast<std::uint32_t>(LogKind::log), return );
    Print(text);
}

void CTerminalOut::Print(const char* text) {
    // The "%s" keeps percent signs in the line from being read as a format.
    if (toLogger_)
        CLogger::Print("%s", text);
    else
        console(text);
}
