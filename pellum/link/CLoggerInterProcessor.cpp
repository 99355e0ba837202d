/*
 * Sends log lines to the host through a channel. The logger's output goes through five method
 * pointers; Channel() registers the ring, allocates shared memory for its slots and then points
 * all five here. From then on a line is formatted on the caller's stack, limited to one entry and
 * passed on by Send() with its kind. The ring and the pool are static, so there is one such
 * destination at a time, and the destructor undoes what Channel() did.
 */
#include "pellum/link/CLoggerInterProcessor.h"

#include "pellum/check.h"
#include "pellum/link/CSharedMemory.h"

#include <algorithm>

CChannelManager* CLoggerInterProcessor::chanMan = nullptr;
sIOPChannel* CLoggerInterProcessor::ch = nullptr;
std::byte* CLoggerInterProcessor::pool = nullptr;

namespace {

constexpr std::uint32_t pool_tag = 0x4c4f47; // "LOG"

} // namespace

// The parked pointers are members, initialized after the base constructor has run, so they hold
// the methods in force at that point.
CLoggerInterProcessor::CLoggerInterProcessor(VPrint_t print, VSnprint_t print_into)
    : CLogger(print, print_into) {
    ch = nullptr;
    pool = nullptr;
}

CLoggerInterProcessor::~CLoggerInterProcessor() {
    // Without a pool Channel() hasn't switched anything over, so there is nothing to restore.
    if (pool == nullptr) return;
    // The methods go back first. Were the pool freed before that, a line printed in between would
    // be written into memory that is no longer ours.
    PrintOutMethod = parkedPrintOutMethod_;
    LogOutMethod = parkedLogOutMethod_;
    DebugOutMethod = parkedDebugOutMethod_;
    ErrorOutMethod = parkedErrorOutMethod_;
    AssertOutMethod = parkedAssertOutMethod_;
    chanMan->Unregister(ch);
    CSharedMemory::FreeSynchronous(pool);
    pool = nullptr;
}

int CLoggerInterProcessor::Send(const char* text, int length, LogKind kind) {
    if (length <= 0) return 0;
    // A formatter may report the length it wanted rather than what fitted. The limit keeps the
    // copy inside `text`: with entries of 128 bytes, a length of 200 sends 128 and returns 128.
    const auto size = std::min(static_cast<std::uint32_t>(length), std::uint32_t{entrySize});
    IOProcessorChannelUnidirectionalSendText(ch, pool, entrySize, text, size,
                                             static_cast<std::uint32_t>(kind));
    return static_cast<int>(size);
}

template <LogKind kind>
int CLoggerInterProcessor::SendText(const char* format, va_list arguments) {
    char text[entrySize];
    return Send(text, vsnprint(text, sizeof(text), format, arguments), kind);
}

template <LogKind kind>
int CLoggerInterProcessor::SendLine(const char* prefix, const char* file, std::size_t line,
                                    const char* format, va_list arguments) {
    char text[entrySize];
    return Send(text, BuildMessageString(text, sizeof(text), prefix, file, line, format, arguments),
                kind);
}

void CLoggerInterProcessor::Channel(CChannelManager* chMan, std::size_t index) {
    PELLUM_CHECK(PRE, chMan != 0, return );
    chanMan = chMan;
    ch = chMan->RegisterByIndex(index, nullptr, nullptr);
    PELLUM_CHECK(ASSERT, ch != 0);
    pool = static_cast<std::byte*>(
        CSharedMemory::MallocSynchronous(chMan->Size(index) * entrySize, pool_tag));
    PELLUM_CHECK(ASSERT, pool != (void*)0);
    // Switched over last, because Send() uses `ch` and `pool` without testing them.
    PrintOutMethod = SendText<LogKind::print>;
    LogOutMethod = SendText<LogKind::log>;
    DebugOutMethod = SendLine<LogKind::debug>;
    ErrorOutMethod = SendLine<LogKind::error>;
    AssertOutMethod = SendLine<LogKind::assertion>;
}
