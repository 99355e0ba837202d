#include "camera/common/CTimeProfiler.h"

#include "camera/common/SysUtil.h"

#include <cstring>

namespace {
std::uint32_t now() { return static_cast<std::uint32_t>(IspTimeCodeGet()); }
} // namespace

CTimeProfiler::CTimeProfiler(const char* name, CObject* parent, int logDepth)
    : CObject(name, parent), logDepth_(logDepth) {
    PELLUM_CHECK(PRE, logDepth > 0);
    log_ = HeapArray<Entry>(static_cast<std::size_t>(logDepth), "log != 0");
    instance = this;
}

CTimeProfiler::~CTimeProfiler() { instance = nullptr; }

void CTimeProfiler::ProfilingBegin() {
    const CScopedLock guard(mutex_);
    if (active_) return;
    startTime_ = now();
    write_ = start_ = 0;
    active_ = true;
}

void CTimeProfiler::ProfilingEnd() {
    const CScopedLock guard(mutex_);
    if (!active_) return;
    endTime_ = now();
    active_ = false;
}

std::uint32_t CTimeProfiler::QuickProfilingBegin() { return quickStartTime_ = now(); }

void CTimeProfiler::Profiling(const char* label) {
    if (active_) Profiling(label, now());
}

void CTimeProfiler::Profiling(const char* label, unsigned int time) {
    if (!active_) return;
    const CScopedLock guard(mutex_);
    Entry& entry = log_[write_];
    entry.time = time;
    std::strncpy(entry.label, label, sizeof(entry.label) - 1); // the last byte stays 0
    write_ = Next(write_);
    if (write_ != start_) return;
    start_ = Next(start_);
    startTime_ = log_[start_].time;
}

// Without the lock: printing is slow, and those who record shall not be held up by it.
int CTimeProfiler::Show() const {
    const PellumPrinter print = Outputter();
    const auto frequency = static_cast<float>(IspTimestampFrequency());
    const int end = write_;
    int result =
        print("  Profiling: start #%d (%#x) end #%d (%#x)\n", start_, startTime_, end, endTime_);
    for (int i = start_; i != end; i = Next(i)) {
        const Entry& entry = log_[i];
        const Entry& before = log_[(i + logDepth_ - 1) % logDepth_];
        const float seconds = frequency != 0 ? static_cast<float>(entry.time) / frequency : 0;
        result =
            print("EVT#%d: %s @ %#x, (%f), diff: %d us, delta: %d us\n", i, entry.label, entry.time,
                  double{seconds}, ClockToMicroSecondConvert(entry.time - startTime_),
                  ClockToMicroSecondConvert(entry.time - before.time));
    }
    return result;
}

int CTimeProfiler::Info() const {
    CObject::Info();
    return Show();
}
