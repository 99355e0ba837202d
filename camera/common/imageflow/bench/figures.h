#pragma once
// For a benchmark's firmware that counts instructions by the clock and speaks through its log.

#include "arch/processor.h"
#include "camera/common/imageflow/bench/words.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/start.h"

template <typename Work>
std::size_t nanoseconds_of(Work work) {
    const std::uint64_t start = arch::counter();
    work();
    return (arch::counter() - start) * 1'000'000 / (arch::counter_frequency() / 1000);
}

inline bool within(const char* what, std::size_t value, std::size_t limit) {
    CLogger::Print("%s%-62s %9zu %9zu\n", figure_mark, what, value, limit);
    return value <= limit;
}

/// Starts the framework and runs `measure`, which says whether all is within its limits, on a task
/// of the capture filter's priority.
inline void run_benchmark(bool (*measure)()) {
    constexpr std::size_t boot_arguments = 19;
    constexpr int priority = 56;
    static bool (*const body)() = measure;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, false, false, false);
    const auto entry = [] {
        CLogger::Print("%s", body() ? all_within_limits : some_above_limits);
        CTaskPool::Instance()->Terminate(0);
    };
    CTaskPool::Instance()->Spawn("BENCH", priority, 16384, entry, nullptr, true);
    environment->Idle();
}
