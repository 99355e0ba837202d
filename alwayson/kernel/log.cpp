#include "alwayson/kernel/log.h"

#include "kernel/diagnostics/syslog.h"
#include "kernel/power/power.h"

void OSPRY_log(std::uint32_t level, const char* file, std::uint32_t line, const char* format, ...) {
    if (_kor_host_power_state != KOR_POWER_ON) return;
    std::va_list arguments;
    va_start(arguments, format);
    _kor_syslog_vprintf(level, file, line, format, arguments);
    va_end(arguments);
}

OSPRYResult OSPRY_fail(const char* file, std::uint32_t line, OSPRYResult code) {
    OSPRY_log(OSPRY_level::error, file, line, "AssertMacros: %s error: %x", " ", code);
    return code;
}

[[gnu::noinline]] void OSPRY_abort(const char* file, std::uint32_t line, std::uint64_t value) {
    KOR_abort("[%s:%d]%s<%p> %#lx", file, static_cast<int>(line),
              " assert: ", __builtin_return_address(0), value);
}

[[gnu::noinline]] void OSPRY_abort_message(const char* file, std::uint32_t line,
                                           const char* message) {
    KOR_abort("[%s:%d]%s<%p> %s", file, static_cast<int>(line),
              " assert: ", __builtin_return_address(0), message ? message : "");
}
