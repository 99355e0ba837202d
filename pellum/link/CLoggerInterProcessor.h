#pragma once
// Log lines as messages of the channel "TERMINAL". A line that the host has no room for is lost.
//
// Until the channel is there, lines wait in memory.

#include "pellum/link/CChannelManager.h"
#include "pellum/objects/CLogger.h"

class CLoggerInterProcessor final : public CLogger {
  public:
    CLoggerInterProcessor(VPrint_t print, VSnprint_t print_into);
    ~CLoggerInterProcessor() override; ///< restores the previous output methods

    /// From now on lines go out there.
    static void Channel(CChannelManager* chMan, std::size_t index);

    static constexpr std::size_t entrySize = sizeof(sTerminalEntry); ///< the longest line

  private:
    template <LogKind kind>
    static int SendText(const char* format, va_list arguments);
    template <LogKind kind>
    static int SendLine(const char* prefix, const char* file, std::size_t line, const char* format,
                        va_list arguments);
    static int Send(const char* text, int length, LogKind kind);

    static CChannelManager* chanMan;
    static sIOPChannel* ch;
    static std::byte* pool; ///< a piece of shared memory for each slot

    VPrint_t parkedPrintOutMethod_ = PrintOutMethod;
    VPrint_t parkedLogOutMethod_ = LogOutMethod;
    LineMethod parkedDebugOutMethod_ = DebugOutMethod;
    LineMethod parkedErrorOutMethod_ = ErrorOutMethod;
    LineMethod parkedAssertOutMethod_ = AssertOutMethod;
};
