#pragma once
// Limits that a host's request can break. A check answers the text of the first that is broken, so
// that the same function can refuse the host and stop the firmware's own callers.

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

namespace isp {

/// Null: all is well.
using Refusal = const char*;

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
