#pragma once
// The proximity service's log. What comes with every scan is shown only when the host asks for it.

#include "alwayson/kernel/log.h"

inline constexpr std::uint32_t Quenti_usual_log_threshold = 5;
inline std::uint32_t Quenti_log_threshold = Quenti_usual_log_threshold;

/// The kernel's log takes nothing less urgent than level 4.
constexpr std::uint32_t Quenti_shown_level(std::uint32_t level) { return level < 4 ? level : 4; }

#define QUENTI_LOG(level, ...)                                                                     \
    (OSPRY_level::level <= Quenti_log_threshold                                                    \
         ? OSPRY_log(Quenti_shown_level(OSPRY_level::level), "Quenti", __LINE__, __VA_ARGS__)      \
         : void())

/// For "%llu".
constexpr unsigned long long Quenti_llu(std::uint64_t value) { return value; }
