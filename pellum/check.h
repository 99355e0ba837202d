#pragma once
// What must hold, and what happens when it doesn't.
//
//   PELLUM_CHECK(ASSERT, queue != 0);
//       A fault of the firmware itself: every image logs the text and the task stops there.
//   PELLUM_CHECK(PRE, pin < inputs, return -1);
//       Only strict images stop; the others do what the third argument says and go on, without a
//       word. Whatever follows must be safe then.
//   PELLUM_CHECK_TEXT(PRE, "pMsg != 0", message != nullptr, return -1);
//       The same, where the text isn't the expression.

#include "pellum/profile.h"

namespace pellum {

enum class Check : unsigned char { ASSERT, PRE, POST };

[[noreturn, gnu::cold]] void check_failed(Check kind, const char* file, std::size_t line,
                                          const char* text);

} // namespace pellum

#define PELLUM_CHECK(kind, condition, ...)                                                         \
    PELLUM_CHECK_TEXT(kind, #condition, condition __VA_OPT__(, ) __VA_ARGS__)

#define PELLUM_CHECK_TEXT(kind, text, condition, ...)                                              \
    do {                                                                                           \
        if (!(condition)) [[unlikely]] {                                                           \
            __VA_OPT__(if (!::pellum::profile.strict) { __VA_ARGS__; } else)                       \
            ::pellum::check_failed(::pellum::Check::kind, __FILE__, __LINE__, text);               \
        }                                                                                          \
    } while (false)
