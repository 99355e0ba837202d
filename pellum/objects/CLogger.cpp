#include "pellum/objects/CLogger.h"

#include "arch/processor.h"
#include "pellum/profile.h"

#include <algorithm>

CLogger* CLogger::instance = nullptr;
bool CLogger::printEnabled = false;
bool CLogger::debugEnabled = false;
bool CLogger::errorEnabled = false;
bool CLogger::assertEnabled = false;
bool CLogger::printsAnywhere = false;
CLogger::VPrint_t CLogger::vprint = nullptr;
CLogger::VSnprint_t CLogger::vsnprint = nullptr;
CLogger::VPrint_t CLogger::PrintOutMethod = nullptr;
CLogger::VPrint_t CLogger::LogOutMethod = nullptr;
CLogger::LineMethod CLogger::DebugOutMethod = nullptr;
CLogger::LineMethod CLogger::ErrorOutMethod = nullptr;
CLogger::LineMethod CLogger::AssertOutMethod = nullptr;
std::uint32_t gCLoggerAsserted = 0;

namespace {

// The routes to the host wait and lock, so nothing prints in an interrupt.
bool may_print(bool enabled) {
    return enabled && (pellum::profile.logs_in_interrupts || CLogger::printsAnywhere ||
                       arch::in_thread_context());
}

[[gnu::format(printf, 1, 2)]] int write(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int count = CLogger::vprint(format, arguments);
    va_end(arguments);
    return count;
}

[[gnu::format(printf, 3, 4)]] int write_into(char* buffer, std::size_t size, const char* format,
                                             ...) {
    va_list arguments;
    va_start(arguments, format);
    const int count = CLogger::vsnprint(buffer, size, format, arguments);
    va_end(arguments);
    return count;
}

} // namespace

// A variadic function has to take its arguments apart by itself.
#define LOG_WITH(enabled, method, ...)                                                             \
    if (!may_print(enabled) || (method) == nullptr) return 0;                                      \
    va_list arguments;                                                                             \
    va_start(arguments, format);                                                                   \
    const int count = (method)(__VA_ARGS__, arguments);                                            \
    va_end(arguments);                                                                             \
    return count

CLogger::CLogger(VPrint_t print, VSnprint_t print_into) {
    vprint = print;
    vsnprint = print_into;
    printEnabled = debugEnabled = errorEnabled = assertEnabled = true;
    PrintOutMethod = LogOutMethod = print;
    DebugOutMethod = ErrorOutMethod = AssertOutMethod = OutputMessage;
    gCLoggerAsserted = 0;
    instance = this;
}

CLogger::~CLogger() {
    if (instance == this) instance = nullptr;
}

int CLogger::Print(const char* format, ...) { LOG_WITH(printEnabled, PrintOutMethod, format); }
int CLogger::Log(const char* format, ...) { LOG_WITH(printEnabled, LogOutMethod, format); }

int CLogger::VPrint(const char* format, va_list arguments) {
    if (!may_print(printEnabled) || PrintOutMethod == nullptr) return 0;
    return PrintOutMethod(format, arguments);
}

int CLogger::Debug(const char* prefix, const char* file, std::size_t line, const char* format,
                   ...) {
    LOG_WITH(debugEnabled, DebugOutMethod, prefix, file, line, format);
}

int CLogger::Error(const char* prefix, const char* file, std::size_t line, const char* format,
                   ...) {
    LOG_WITH(errorEnabled, ErrorOutMethod, prefix, file, line, format);
}

int CLogger::Assert(const char* prefix, const char* file, std::size_t line, const char* format,
                    ...) {
    gCLoggerAsserted = 1;
    LOG_WITH(assertEnabled, AssertOutMethod, prefix, file, line, format);
}

int CLogger::OutputMessage(const char* prefix, const char* file, std::size_t line,
                           const char* format, va_list arguments) {
    if (vprint == nullptr) return 0;
    const int header =
        file != nullptr ? write("%s%s, %zu: ", prefix, file, line) : write("%s: ", prefix);
    const int message = vprint(format, arguments);
    return header + message + write("%s", "\n");
}

int CLogger::BuildMessageString(char* buffer, std::size_t size, const char* prefix,
                                const char* file, std::size_t line, const char* format,
                                va_list arguments) {
    if (size < 3 || vsnprint == nullptr) return 0;
    const std::size_t room = size - 2; // a newline and a NUL follow
    const int header = file != nullptr ? write_into(buffer, room, "%s%s, %zu: ", prefix, file, line)
                                       : write_into(buffer, room, "%s: ", prefix);
    std::size_t length = static_cast<std::size_t>(std::max(header, 0));
    if (length < room) {
        const int message = vsnprint(buffer + length, room - length, format, arguments);
        length += static_cast<std::size_t>(std::max(message, 0));
    }
    length = std::min(length, room - 1);
    buffer[length] = '\n';
    buffer[length + 1] = '\0';
    return static_cast<int>(length + 2);
}
