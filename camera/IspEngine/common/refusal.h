#pragma once
// Limits that a host's request can break. A check answers the text of the first that is broken, so
// that the same function can refuse the host and stop the firmware's own callers.

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CObject.h"

#include <cstring>

namespace isp {

/// Null: all is well.
using Refusal = const char*;

/// As an error. Some texts are longer than one message of the log.
inline void log_refusal(const CObject& who, Refusal broken) {
    constexpr std::size_t piece = 100;
    if (broken == nullptr || who.DbgLevelGet() < 10) return;
    PELLUM_ERROR(who.DbgLevelGet(), "%s refuses a request. It needs:", who.NameGet());
    const std::size_t length = std::strlen(broken);
    for (std::size_t at = 0; at < length; at += piece)
        CLogger::Print("%.*s%s", int{piece}, broken + at, at + piece >= length ? "\n" : "");
}

} // namespace isp

#define ISP_REQUIRE_TEXT(text, condition)                                                          \
    do {                                                                                           \
        if (!(condition)) return text;                                                             \
    } while (false)
#define ISP_REQUIRE(condition) ISP_REQUIRE_TEXT(#condition, condition)
/// Passes another check's refusal on.
#define ISP_TRY(check)                                                                             \
    do {                                                                                           \
        if (const ::isp::Refusal broken = (check)) return broken;                                  \
    } while (false)
/// Stops the firmware with it.
#define ISP_MUST(kind, check)                                                                      \
    do {                                                                                           \
        const ::isp::Refusal broken = (check);                                                     \
        PELLUM_CHECK_TEXT(kind, broken, broken == nullptr);                                        \
    } while (false)

/// A message of an object whose debug level is at least `least`.
#define ISP_LOG(least, ...)                                                                        \
    (DbgLevelGet() >= (least) ? CLogger::Debug("MSG: ", nullptr, 0, __VA_ARGS__) : 0)
