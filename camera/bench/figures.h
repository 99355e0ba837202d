#pragma once
// For a benchmark's firmware that counts instructions by the clock and speaks through its log.

#include "camera/bench/words.h"
#include "chip/monitor/bench/firmware.h"
#include "pellum/objects/CLogger.h"
#include "platform/lindu/test/task_firmware.h"

using bench::instructions_of;

inline bool good = true; ///< all figures are within their limits

inline void report(const char* what, std::size_t value, std::size_t limit) {
    CLogger::Print("%s%-62s %9zu %9zu\n", figure_mark, what, value, limit);
    good = good && value <= limit;
}

inline void run_benchmark(void (*measure)()) {
    static void (*const body)() = measure;
    const auto entry = [] {
        body();
        CLogger::Print("%s", good ? all_within_limits : some_above_limits);
    };
    lindu::run_on_task("BENCH", entry, 16384);
}
