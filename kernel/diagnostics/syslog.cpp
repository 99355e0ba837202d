/*
 * Hands log lines to the syslog device and drops those that arise while a line is being logged.
 * Both public ways in end in log(), which holds a Guard during the device call; only
 * _kor_syslog_vprintf() sorts by level. _kor_syslog_guard_init() has to run before threads log, as
 * it makes the key for their marks.
 */
#include "kernel/diagnostics/syslog.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/threads/scheduler.h"

namespace {

std::uint32_t logging_key; ///< of threads: holds the mark while the thread logs
bool is_handler_logging = false;

/// What is logged while a line is being written would never end.
class Guard {
  public:
    // Each thread has its own mark; handlers and KOR_THREAD_INIT_THREAD share one flag. A handler
    // that breaks into a thread's line can thus still log.
    Guard()
        : is_thread_(arch::in_thread_context() && _kor_current_thread != KOR_THREAD_INIT_THREAD) {
        if (is_thread_) {
            may_log = _kor_thread_specific_get(logging_key) != mark &&
                      _kor_thread_specific_slot(logging_key, mark) == KOR_ST_OK;
        } else {
            may_log = !is_handler_logging;
            is_handler_logging = true;
        }
    }
    ~Guard() {
        // A refused guard must not clear anything: a mark that stands belongs to the outer line,
        // which is still being written.
        if (!may_log) return;
        if (is_thread_)
            _kor_thread_specific_slot(logging_key, 0);
        else
            is_handler_logging = false;
    }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

    bool may_log;

  private:
    static constexpr std::uintptr_t mark = 0xaabbccdd;
    const bool is_thread_;
};

void log(std::uint32_t flags, const char* file, std::uint32_t line, const char* format,
         std::va_list* arguments) {
    const Guard guard;
    if (guard.may_log)
        KOR_DEV_CALL("syslog", kor_syslog::log, KOR_DEV_SYSLOG, flags, file, line, format,
                     arguments);
}

} // namespace

kor_status _kor_syslog_guard_init() { return _kor_thread_key_create(&logging_key); }

void _kor_syslog_guarded_log(std::uint32_t flags, const char* file, std::uint32_t line,
                             const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    log(flags, file, line, format, &arguments);
    va_end(arguments);
}

void _kor_syslog_vprintf(std::uint32_t level, const char* file, std::uint32_t line,
                         const char* format, std::va_list arguments) {
    constexpr std::uint32_t level_bits = 7, least_urgent = 4;
    // Only the low three bits are the level: 5 to 7 are dropped, and higher bits go on to the
    // device as flags.
    if ((level & level_bits) > least_urgent) return;
    std::va_list copy; // arrays can't be passed on by their address
    va_copy(copy, arguments);
    // Level 0 goes round the Guard, so it gets through even from within another line.
    if ((level & level_bits) == 0) {
        arch::irq_disable();
        _kor_crashlog_write(kor_crash_type::aborted, nullptr, format, &copy);
        _kor_abort_with_code(kor_abort_code::aborted);
    }
    log(level, file, line, format, &copy);
    va_end(copy);
}
