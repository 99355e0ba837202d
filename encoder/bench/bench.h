#pragma once

#include <algorithm>
#include <chrono>

// One file here measures one subject of ./bench video and registers itself:
//
//   static const bench::Subject headers{"Writing headers", [] { ... std::printf(...); }};
namespace bench {

struct Subject {
    const char* title;
    void (*run)();
    const Subject* next;

    Subject(const char* title, void (*run)());
};

/// Keeps the compiler from leaving out what is measured.
template <typename T>
void keep(const T& value) {
    asm volatile("" : : "g"(&value) : "memory");
}

/// Nanoseconds of one call: the best of ten rounds, as the others were disturbed.
template <typename Work>
double nanoseconds(int calls, Work work) {
    using Clock = std::chrono::steady_clock;
    double best = 1e18;
    for (int round = 0; round < 10; ++round) {
        const Clock::time_point start = Clock::now();
        for (int call = 0; call < calls; ++call)
            work();
        const std::chrono::duration<double, std::nano> took = Clock::now() - start;
        best = std::min(best, took.count() / calls);
    }
    return best;
}

} // namespace bench
