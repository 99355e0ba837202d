#pragma once
// What others tell the autofocus filter.

#include "camera/records/host/two_words.h"

#include <cstddef>
#include <cstdint>

inline constexpr std::size_t CAF_WINDOWS = 16;

/// Where a search looks. The list is its sender's.
struct sAFSearchPos {
    std::uint8_t* positions;
    std::uint16_t count;
};
static_assert(sizeof(sAFSearchPos) == 16);

struct sAFEarlyOutParams {
    std::uint8_t params[4];
};
/// Whether the firmware itself decides that a new search is due.
struct sAFFocusNowHintFWParams {
    std::uint8_t enable;
};
struct sAFNewCBAFStatsParams {
    std::uint8_t enable;
};
struct sAFNewCBAFSearchParams {
    std::uint8_t enable[5];
};
struct sAFPlintorParams {
    std::uint8_t enable;
};
struct sAFFocusRangeRestrictionModeParams {
    std::uint8_t mode;
};
/// Whether a flash should wait for a new search.
struct sAFFocusNowHintPreFlashFWParams {
    std::uint8_t hint;
    std::uint8_t dualCamera; ///< asked for two cameras
};

enum eAFContinuousMode : std::uint32_t {
    AF_CONTINUOUS_AUTOMATIC = 0, ///< as phase detection has been told
    AF_CONTINUOUS_ONE_SHOT = 1,
    AF_CONTINUOUS_PEAK_TRACKING = 2,
};
enum eAFIntent : std::uint32_t { AF_INTENT_PHOTO = 0, AF_INTENT_VIDEO = 1, AF_INTENT_LAST = 2 };

/// The host's wish for a sharp picture, and for how to keep it so.
struct sAFFocusNow {
    std::uint8_t focusPixelsEnable = 0;
    std::uint8_t lock = 0;                           ///< one search at once, and no other after it
    std::uint32_t time = 0;                          ///< milliseconds that it may take
    std::uint32_t strictness = 2;                    ///< 2: faces have a window of their own
    std::uint32_t secFocus = AF_CONTINUOUS_ONE_SHOT; ///< where phase detection has no answer
    std::uint32_t direction = 0;                     ///< of peak tracking: 1 is up, 2 is down
    std::uint32_t intent = AF_INTENT_PHOTO;
    std::uint32_t speed = 9; ///< of peak tracking
    std::uint32_t id = 0;    ///< comes back in the host's section when the request is complete
};
static_assert(sizeof(sAFFocusNow) == 32);

struct sAFMatrixModeConfig {
    std::uint16_t selectPercent = 0, minDropsAfterPeak = 0, dropRatio64 = 0;
    std::uint16_t minContrastPercent = 0, defaultPosition = 0;
};

/// How the last search over many windows has come to its result.
struct sAFMatrixModeDebug {
    std::uint32_t windowPeakPos[CAF_WINDOWS] = {};
    std::uint8_t windowWeight[CAF_WINDOWS] = {}, windowIndex[CAF_WINDOWS] = {};
    std::uint16_t scanPos[20] = {};
    TwoWords<std::uint64_t> windowScores[CAF_WINDOWS][20] = {};
    std::uint16_t finalPosition = 0, numWindows = 0, numPositions = 0;
};
static_assert(offsetof(sAFMatrixModeDebug, windowScores) == 136 &&
              offsetof(sAFMatrixModeDebug, finalPosition) == 2696);

/// What two cameras do that focus together.
enum eCAF_FOCUS_MULTICAM_BEHAVIOR : std::uint32_t {
    CAF_FOCUS_MULTICAM_MASTER_ONLY = 0, ///< the slave looks only where its master has found focus
    CAF_FOCUS_MULTICAM_ALL = 1,
};

enum eAFProperty : std::uint32_t {
    AF_PROPERTY_SLAVE_POSITIONAL_FOCUS = 0x0006,
    AF_PROPERTY_SLAVE_CONTRAST_FOCUS = 0x0007,
    AF_PROPERTY_DEFER_ONE_SHOT = 0x0718,
    AF_PROPERTY_KEEP_CONTINUOUS = 0x0719,
    AF_PROPERTY_MULTI_CAMERA = 0x072B,
    AF_PROPERTY_FIRMWARE_HINT = 0x0741,
};

static_assert(sizeof(sAFNewCBAFSearchParams) == 5 && sizeof(sAFFocusNowHintPreFlashFWParams) == 2);
