#pragma once
// The one logger. Everybody prints through its static operations; where the text goes is up to the
// output methods in force, which a logger installs when it is constructed.
//
// Classes log through the macros at the end: they know from which debug level on a line appears and
// what it looks like.

#include "pellum/types.h"

#include <cstdarg>

class CLogger {
  public:
    using VPrint_t = int (*)(const char* format, va_list arguments);
    using VSnprint_t = int (*)(char* buffer, std::size_t size, const char* format,
                               va_list arguments);
    using LineMethod = int (*)(const char* prefix, const char* file, std::size_t line,
                               const char* format, va_list arguments);

    /// The console route: whole lines through one formatted writer.
    CLogger(VPrint_t print, VSnprint_t print_into);
    virtual ~CLogger();
    CLogger(const CLogger&) = delete;
    CLogger& operator=(const CLogger&) = delete;

    // Each returns the number of characters produced; 0 in interrupts.
    [[gnu::format(printf, 1, 2)]] static int Print(const char* format, ...);
    [[gnu::format(printf, 1, 2)]] static int Log(const char* format, ...);
    static int VPrint(const char* format, va_list arguments);
    [[gnu::format(printf, 4, 5)]] static int Debug(const char* prefix, const char* file,
                                                   std::size_t line, const char* format, ...);
    [[gnu::format(printf, 4, 5)]] static int Error(const char* prefix, const char* file,
                                                   std::size_t line, const char* format, ...);
    /// Only logs and returns; the caller stops the task (see check.h).
    [[gnu::format(printf, 4, 5)]] static int Assert(const char* prefix, const char* file,
                                                    std::size_t line, const char* format, ...);

    /// "prefix" "file", line: message, and a newline; without a file only the prefix.
    static int OutputMessage(const char* prefix, const char* file, std::size_t line,
                             const char* format, va_list arguments);
    /// The same into a buffer, cut to its size. The length counts the newline and the NUL.
    static int BuildMessageString(char* buffer, std::size_t size, const char* prefix,
                                  const char* file, std::size_t line, const char* format,
                                  va_list arguments);

    static CLogger* instance;
    static bool printEnabled, debugEnabled, errorEnabled, assertEnabled;
    static bool printsAnywhere; ///< set for the report of an exception that ends the run
    static VPrint_t vprint;
    static VSnprint_t vsnprint;
    static VPrint_t PrintOutMethod, LogOutMethod;
    static LineMethod DebugOutMethod, ErrorOutMethod, AssertOutMethod;
};

/// Set by the first assertion, also by one that couldn't print.
extern std::uint32_t gCLoggerAsserted;

// Each takes the debug level of the object that speaks, then a format and its arguments.
#define PELLUM_ERROR_AS(kind, level, ...)                                                          \
    ((level) >= 10 ? CLogger::Error(kind, __FILE__, __LINE__, __VA_ARGS__) : 0)
#define PELLUM_ERROR(level, ...) PELLUM_ERROR_AS("ERR: ", level, __VA_ARGS__)
#define PELLUM_FLOW_ERROR(level, ...) PELLUM_ERROR_AS("FLOW ERR: ", level, __VA_ARGS__)
#define PELLUM_ALGO_ERROR(level, ...) PELLUM_ERROR_AS("ALGO ERR: ", level, __VA_ARGS__)
#define PELLUM_WARNING(level, ...)                                                                 \
    ((level) >= 20 ? CLogger::Error("WRN: ", __FILE__, __LINE__, __VA_ARGS__) : 0)
/// From 200 on a message says where it comes from.
#define PELLUM_MESSAGE(level, ...)                                                                 \
    ((level) >= 200  ? CLogger::Debug("MSG: ", __func__, __LINE__, __VA_ARGS__)                    \
     : (level) >= 50 ? CLogger::Debug("MSG: ", nullptr, 0, __VA_ARGS__)                            \
                     : 0)
#define PELLUM_DEBUG_AS(kind, level, ...)                                                          \
    ((level) >= 200 ? CLogger::Debug(kind, __func__, __LINE__, __VA_ARGS__) : 0)
#define PELLUM_FLOW(level, ...) PELLUM_DEBUG_AS("FLOW: ", level, __VA_ARGS__)
#define PELLUM_ALGO(level, ...) PELLUM_DEBUG_AS("ALGO: ", level, __VA_ARGS__)
#define PELLUM_TRACE_AS(kind, level, ...) PELLUM_DEBUG_AS(kind __FILE__ ", ", level, __VA_ARGS__)
#define PELLUM_TRACE(level, ...) PELLUM_TRACE_AS("TRC: ", level, __VA_ARGS__)
#define PELLUM_ENTER(level, ...) PELLUM_TRACE_AS("ENT: ", level, __VA_ARGS__)
#define PELLUM_EXIT(level, ...) PELLUM_TRACE_AS("EXT: ", level, __VA_ARGS__)
