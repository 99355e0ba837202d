#pragma once
// The newest face that a detector has found, as the calibration and the search for patterns want
// it.

#include "camera/records/metadata.h"

#include <cstdint>

/// In pixels of the infrared frame.
struct sCPDEFace {
    bool valid = false;
    std::uint32_t x = 0, y = 0, width = 0, height = 0;
    std::uint32_t depth = 0;
    bool isColor = false; ///< the colour camera has seen it
};

/// With this time limit there is always a face, to try things out.
inline constexpr std::uint32_t face_timeout_for_tests = 0xFFFFFFFF;

/// For a frame of the infrared camera's. Faces older than `timeout` microseconds don't count.
sCPDEFace GetLastFace(const sMetaData& meta, bool isColor, std::uint32_t timeout, int debugLevel);
