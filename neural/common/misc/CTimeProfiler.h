#pragma once
// When what happened: a ring of names with their time codes, which keeps the newest. The firmware
// builds none; whoever wants the controller's profiling points creates one. For tasks.

#include "neural/common/misc/resources.h"
#include "pellum/objects/CObject.h"

class CTimeProfiler final : public CObject {
  public:
    /// Keeps one entry less than `capacity`.
    CTimeProfiler(const char* name, CObject* parent, int capacity);
    ~CTimeProfiler() override { instance = nullptr; }

    void ProfilingBegin(); ///< empties the ring, unless a run is active
    void ProfilingEnd();
    // Only during a run.
    void Profiling(const char* name);
    void Profiling(const char* name, std::uint32_t time);
    void Show() const;

    static inline CTimeProfiler* instance = nullptr;

  private:
    struct Entry {
        char name[32];
        std::uint32_t time;
    };

    neural::Mutex mutex_;
    const int capacity_;
    const std::unique_ptr<Entry[]> ring_;
    int start_ = 0, end_ = 0;
    std::uint32_t startTime_ = 0, endTime_ = 0;
    bool running_ = false;
};
