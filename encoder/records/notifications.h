#pragma once

#include "encoder/records/commands.h"
#include "encoder/records/status.h"

#include <cstdint>

// What the firmware sends on "IO_T2H". It waits until the host has handed each one back.

enum MirelCompletion : std::uint16_t {
    CMIREL_DONE_CONFIG = 0xE01,
    CMIREL_DONE_START = 0xE02,
    CMIREL_DONE_INIT = 0xE04,
    CMIREL_DONE_ENCODE = 0xE05,
    CMIREL_DONE_FLUSH = 0xE06,
    CMIREL_DONE_STOP = 0xE07,
    CMIREL_DONE_COMPLETE = 0xE08,
    CMIREL_DONE_SLICE = 0xE09, ///< a run of an H.265 frame that isn't its last
};

/// Of the header only id, clientId and tag are set.
struct sCMirelNotification {
    sCMirelCmdHeader header;
    std::uint32_t error; ///< MirelStatus
};
static_assert(sizeof(sCMirelNotification) == 28);

struct sCMirelSliceNotification {
    sCMirelCmdHeader header;
    std::uint32_t error;
    std::uint32_t slice;
};
static_assert(sizeof(sCMirelSliceNotification) == 32);

struct sCMirelCompleteNotification {
    sCMirelCmdHeader header;
    std::uint32_t frameNumber;
    std::uint32_t plane;
    std::uint32_t error;
};
static_assert(sizeof(sCMirelCompleteNotification) == 36);

union uCMirelNotification {
    sCMirelCmdHeader header;
    sCMirelNotification plain;
    sCMirelSliceNotification slice;
    sCMirelCompleteNotification complete;
    std::uint8_t bytes[256];
};
