#include "neural/common/misc/CTimeProfiler.h"

#include "neural/common/misc/time_code.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <cstdio>
#include <utility>

CTimeProfiler::CTimeProfiler(const char* name, CObject* parent, int capacity)
    : CObject(name, parent), capacity_(capacity),
      ring_(neural::make_array<Entry>("log != 0", static_cast<std::size_t>(capacity))) {
    instance = this;
}

void CTimeProfiler::ProfilingBegin() {
    const CScopedLock guard(mutex_);
    if (std::exchange(running_, true)) return;
    startTime_ = static_cast<std::uint32_t>(IspTimeCodeGet());
    start_ = end_ = 0;
}

void CTimeProfiler::ProfilingEnd() {
    const CScopedLock guard(mutex_);
    if (std::exchange(running_, false)) endTime_ = static_cast<std::uint32_t>(IspTimeCodeGet());
}

void CTimeProfiler::Profiling(const char* name) {
    Profiling(name, static_cast<std::uint32_t>(IspTimeCodeGet()));
}

void CTimeProfiler::Profiling(const char* name, std::uint32_t time) {
    const CScopedLock guard(mutex_);
    if (!running_) return;
    std::snprintf(ring_[end_].name, sizeof(Entry::name), "%s", name);
    ring_[end_].time = time;
    end_ = (end_ + 1) % capacity_;
    if (end_ != start_) return;
    start_ = (start_ + 1) % capacity_;
    startTime_ = ring_[start_].time;
}

void CTimeProfiler::Show() const {
    const CScopedLock guard(mutex_);
    CLogger::Print("  Profiling: start #%d (%#x) end #%d (%#x)\n", start_, startTime_, end_,
                   endTime_);
    std::uint32_t previous = startTime_;
    for (int n = start_; n != end_; n = (n + 1) % capacity_) {
        const auto& [name, time] = ring_[n];
        CLogger::Print("  %s @ %#x, diff: %#x, microsecond: %d, delta: %d\n", name, time,
                       time - startTime_, ClockToMicroSecondConvert(time - startTime_),
                       ClockToMicroSecondConvert(time - std::exchange(previous, time)));
    }
}
