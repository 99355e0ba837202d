#pragma once
// The work-task layer's checks are soft: a failed one prints a line, and the caller goes on.

#include "pellum/objects/CLogger.h"

inline bool check_abort(bool holds, const char* file, int line, const char* text) {
    if (!holds) CLogger::Print("%s/%d assertion failed: %s\n", file, line, text);
    return holds;
}

/// Both answer the condition.
#define SOFT_CHECK(condition) SOFT_CHECK_TEXT(#condition, condition)
#define SOFT_CHECK_TEXT(text, condition) check_abort(condition, __FILE__, __LINE__, text)

/// For the layer's own chatter, which this firmware leaves out.
inline void debug(const char*) {}
