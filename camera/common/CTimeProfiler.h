#pragma once
// When what happened: a ring of labels with their time codes, which keeps the newest. Trace points
// land here by themselves.

#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "pellum/objects/CObject.h"

class CTimeProfiler final : public CObject {
  public:
    /// Keeps one entry less than `logDepth`.
    CTimeProfiler(const char* name, CObject* parent, int logDepth);
    ~CTimeProfiler() override;

    void ProfilingBegin(); ///< empties the ring, unless it is recording already
    void ProfilingEnd();
    /// The time code, for a measurement of the caller's own.
    std::uint32_t QuickProfilingBegin();

    // Between begin and end; in tasks only. Labels are cut to 63 characters.
    void Profiling(const char* label);
    void Profiling(const char* label, unsigned int time);

    int Show() const;
    using CObject::Info;
    int Info() const override;

    static inline CTimeProfiler* instance = nullptr;

  private:
    struct Entry {
        char label[64];
        std::uint32_t time;
    };
    int Next(int index) const { return (index + 1) % logDepth_; }

    PooledMutex mutex_;
    // The low words of time codes.
    std::uint32_t startTime_ = 0; ///< of the begin, or of the oldest entry once the ring is full
    std::uint32_t endTime_ = 0;
    std::uint32_t quickStartTime_ = 0;
    HeapArray<Entry> log_;
    int write_ = 0;
    int start_ = 0;
    const int logDepth_;
    bool active_ = false;
};
