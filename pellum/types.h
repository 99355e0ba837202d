#pragma once
// Names that the whole framework uses. Kernel objects are numbers; 0 is none.

#include <cstddef>
#include <cstdint>

using TASK = long;
using SEMA = long;        ///< a binary event
using PELLUMMUTEX = long; ///< a lock that its owner may take again
using RESOURCE = PELLUMMUTEX;
using PELLUMQUEUE = long;
using QUEUE = PELLUMQUEUE;
using MBOX = long;

/// Results of waits.
enum : int {
    PELLUM_OK = 0,
    PELLUM_WAIT_CONFLICT = 1, ///< somebody else waits for this event, which knows one waiter
    PELLUM_WAIT_TIMEOUT = 5,
};

// Time-outs everywhere: 0 doesn't wait, a negative one waits for ever, others count in the image's
// time unit (see profile.h).
inline constexpr int PELLUM_FOR_EVER = -1;

/// What prints like printf.
using PellumPrinter = int (*)(const char* format, ...);
