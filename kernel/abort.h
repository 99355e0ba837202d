#pragma once
// The kernel's way to stop for good. Messages go to the host in a crash log; nothing is printed.

#include <cstdint>

/// Writes a crash log with the formatted message and halts.
[[noreturn, gnu::format(printf, 1, 2)]] void KOR_abort(const char* format, ...);

enum class kor_abort_code : std::uint32_t {
    main_returned = 2,
    unhandled_exception = 3,
    aborted = 4,
    forced_by_host = 6,
};
[[noreturn]] void _kor_abort_with_code(kor_abort_code code);
extern std::uint32_t _kor_abort_code; ///< 0 until then

/// Checks an invariant of the module named: KOR_ASSERT("thread", stack_size > 128). The text that
/// the host reads is the expression as it stands, so write it with the names that people look for.
#define KOR_ASSERT(module, expression)                                                             \
    do {                                                                                           \
        if (!(expression)) [[unlikely]]                                                            \
            KOR_abort("ASSERTION FAILED: %s:%d\n\t%s\n", module, __LINE__, #expression);           \
    } while (0)

/// The same with two values that help to understand the failure.
#define KOR_ASSERT_VALUES(module, expression, first, second)                                       \
    do {                                                                                           \
        if (!(expression)) [[unlikely]]                                                            \
            KOR_abort("ASSERTION FAILED: %s:%d: \n\t%s, %llx, %llx\n", module, __LINE__,           \
                      #expression, static_cast<unsigned long long>(first),                         \
                      static_cast<unsigned long long>(second));                                    \
    } while (0)
