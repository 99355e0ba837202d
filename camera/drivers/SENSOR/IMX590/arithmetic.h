#pragma once
// What the time-of-flight sensor's driver computes, without a sensor.

#include "camera/records/devices/time_of_flight.h"

#include <optional>
#include <span>

namespace tof {

/// CRC-16 of polynomial 0x1002D, reflected, from 0. The sensor checks a bank by it.
std::uint16_t checksum(std::span<const std::uint8_t> bytes);

/// The first spot that can't lie where it is said to.
struct SpotFault {
    enum Kind : std::uint8_t { x_range, y_range, x_spacing, y_spacing, reference } kind;
    unsigned spot; ///< or which reference
};
std::optional<SpotFault> check(const sCIspTofBankSpCfg& spots);
struct Range {
    std::uint8_t from, to;
};
Range x_range(unsigned column);
Range y_range(unsigned row);

/// When the monitor of the breakdown voltage measures within its period; in the sensor's clocks.
struct MonitorTiming {
    std::uint32_t settle, idle, end, recharge;
    double room; ///< below `least_room` there is no recharge
    static constexpr double least_room = 1'200'000;
};
/// Nothing: the period is too short for a measurement.
std::optional<MonitorTiming> monitor_timing(std::uint32_t period, std::uint8_t frequency);

/// The lowest among the entries in use.
std::uint8_t lowest_frequency(const sCIspTofPriModulation& modulation);

/// By the thermometer's reading.
float celsius(std::uint8_t reading);

} // namespace tof
