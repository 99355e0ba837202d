#pragma once

#include <cstdint>

/// The device, as the detectors know it. 0 and those without a name here exist, too.
enum SysPlatformId : std::uint32_t {
    kSysPlatformIdUnknown = 0,
};

SysPlatformId SysPlatformIdFromBoard(std::uint32_t board);
const char* SysPlatformName(SysPlatformId id);

/// Devices differ in how a face may be held.
enum class FwDetectorPlatformGroup { A, B, other };
FwDetectorPlatformGroup fwDetectorGroupOf(SysPlatformId id);

/// Logs that it is unknown.
bool fwDetectorIsKnown(SysPlatformId id);
