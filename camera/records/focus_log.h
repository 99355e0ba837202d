#pragma once
// What a focus's loop writes down of each sample, for the host. Positions have 8 fraction bits.

#include <cstddef>
#include <cstdint>

struct sApsLogEntry {
    std::uint32_t timeCode[2]; ///< the low word first
    std::int32_t target, position;
    std::int16_t west, east; ///< the sensors' codes
    std::int16_t temperature, lensTemperature;
    std::int32_t device0[2]; ///< words 0 and 1 of the chip's driver's own sample
    std::int32_t out, drive;
    std::int16_t current;
    std::uint16_t reserved;
    std::int32_t device2[9]; ///< from word 2 on
    std::int32_t device12[2];
    std::int32_t limitedTarget;
    std::int32_t unfiltered;
    std::int32_t device11;
};
static_assert(sizeof(sApsLogEntry) == 100);
static_assert(offsetof(sApsLogEntry, device2) == 44 && offsetof(sApsLogEntry, device11) == 96);

struct sApsReducedLogEntry {
    std::uint32_t timeCode[2];
    std::int32_t focusPosition; ///< 16 fraction bits
};

template <typename Entry>
struct sFocusLog {
    std::uint16_t reserved, count;
    Entry entries[510];

    /// Null when the frame's log is full.
    Entry* Next() { return count < 510 ? &entries[count++] : nullptr; }
};
using sApsLog = sFocusLog<sApsLogEntry>;
using sApsReducedLog = sFocusLog<sApsReducedLogEntry>;
static_assert(sizeof(sApsLog) == 51'004 && sizeof(sApsReducedLog) == 6'124);
