#pragma once
// What must hold between two processors. A strict image stops; the others say the same text as an
// error and do what the last argument says. For classes that have DbgLevelGet().

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#define MEDIABUS_CHECK(kind, text, condition, ...)                                                 \
    PELLUM_CHECK_TEXT(kind, text, condition, PELLUM_ERROR(DbgLevelGet(), "%s\n", text); __VA_ARGS__)

namespace pellum::mediabus {

/// After an error line that has said it all. Strict images don't come back.
inline int give_up(const char* file = __builtin_FILE(), std::size_t line = __builtin_LINE()) {
    if (profile.strict) check_failed(Check::ASSERT, file, line, "0");
    return -1;
}

} // namespace pellum::mediabus
