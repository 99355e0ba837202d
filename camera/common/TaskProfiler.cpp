#include "camera/common/TaskProfiler.h"

#include "pellum/hardware/CTimerManager.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <climits>

namespace port = pellum::port;

namespace {

constexpr int task_priority = 64;
constexpr std::size_t profiler_stack = 1024;
constexpr unsigned default_window = 100, default_period = 1000;

/// What a bucket has of all tasks' time and events, in tenths of a percent.
struct Share {
    long long time;
    long slots;
    Share(const TaskProfiler::sTaskTime& part, const TaskProfiler::sTaskTime& all)
        : time(static_cast<long long>(part.time * 1000 / all.time)),
          slots(all.slots != 0 ? part.slots * 1000L / all.slots : 0) {}
};

} // namespace

TaskProfiler::TaskProfiler(const char* name, CObject* parent, unsigned int maxTasks,
                           unsigned int window, unsigned int period)
    : CObject(name, parent), mMaxTasks(maxTasks),
      mAbortSema(CSemaphorePool::Instance()->ObjectAcquire()), window_(window), period_(period),
      mCurTaskTime(maxTasks + 1, "mCurTaskTime !=0"),
      mPeakTaskTime(maxTasks + 1, "mPeakTaskTime !=0") {
    PELLUM_CHECK(ASSERT, mAbortSema != (SEMA)0);
    PELLUM_CHECK(ASSERT, !mInstance);
    CTaskPool::Instance()->Spawn("TaskProfiler", task_priority, profiler_stack, ProfilingTask, this,
                                 true, &task_);
    PELLUM_TRACE(debugLevel_, " spawn task ID=%d", static_cast<int>(task_));
    mInstance = this;
}

TaskProfiler::~TaskProfiler() {
    PELLUM_ENTER(debugLevel_, "Abort");
    mInstance = nullptr;
    if (task_ != 0) {
        abort_ = true;
        port::signal(wake_);
        const int rc = port::wait(mAbortSema, PELLUM_FOR_EVER);
        PELLUM_CHECK(ASSERT, rc == PELLUM_OK);
    }
    CSemaphorePool::Instance()->Return(mAbortSema);
    PELLUM_EXIT(debugLevel_, "~TaskProfiler");
}

void TaskProfiler::Start() {
    if (mInstance != nullptr) return;
    new (std::nothrow) TaskProfiler("TaskProfiler", CRoot::Instance(),
                                    static_cast<unsigned>(pellum::profile.pools.tasks),
                                    default_window, default_period);
}

void TaskProfiler::Stop() { delete mInstance; }

void TaskProfiler::SetTask2Monitor(unsigned int taskId) {
    PELLUM_CHECK(ASSERT, taskId < mMaxTasks);
    Set(monitored_, taskId);
}

void TaskProfiler::Set(std::uint32_t& setting, std::uint32_t value) {
    const CScopedLock guard(mMutex);
    setting = value;
    peak_ = monitored_ != 0 ? 0 : perMille;
}

// --- the task ------------------------------------------------------------------------------------

void TaskProfiler::ProfilingTask() {
    auto& profiler = *static_cast<TaskProfiler*>(CTaskPool::InqTaskArg());
    do {
        // A period of 0 would keep every less urgent task from running.
        port::wait(profiler.wake_,
                   static_cast<int>(std::clamp<std::uint32_t>(profiler.period_, 1, INT_MAX)));
        profiler.GetRTOSStat();
    } while (!profiler.abort_.exchange(false));
    PELLUM_MESSAGE(profiler.debugLevel_, "Aborted!");
    profiler.task_ = 0;
    port::signal(profiler.mAbortSema); // the profiler may be gone now
    CTaskPool::Instance()->Terminate(0);
}

void TaskProfiler::GetRTOSStat() {
    const CScopedLock guard(mMutex);
    const std::uint64_t totTicks = Measure();
    if (totTicks == 0) return; // too few events since the last look
    const std::uint64_t load = mCurTaskTime[monitored_].time * perMille / totTicks;
    if (monitored_ != 0 ? load > peak_ : load < peak_) {
        peak_ = load;
        std::swap(mCurTaskTime, mPeakTaskTime);
        Report(mPeakTaskTime.get(), true);
    } else if (verbose_) {
        Report(mCurTaskTime.get(), false);
    }
}

/// Returns the time that it has shared out.
std::uint64_t TaskProfiler::Measure() {
    unsigned long start, tot;
    const rtxc::Event* const events = RTOSStatTable(&start, &tot);
    PELLUM_CHECK(ASSERT, tot != 0);
    totalEvents_ = static_cast<std::uint32_t>(tot);
    countedEvents_ = 0;
    TaskAccount account({mCurTaskTime.get(), mMaxTasks + 1});
    for (unsigned long i = 0; i < tot; ++i) {
        if (!account.Add(events[(start + i) % rtxc::event_log_size])) continue;
        // Even a window of no length has some time in it.
        const std::uint64_t total = account.Total();
        if (total != 0 && CTimerManager::rtosInstance->CountsToMs(total) >= window_) break;
        ++countedEvents_;
    }
    return account.Total();
}

// --- reports -------------------------------------------------------------------------------------

void TaskProfiler::Report() const {
    const CScopedLock guard(mMutex);
    Report(mPeakTaskTime.get(), true);
}

void TaskProfiler::Report(const sTaskTime* buckets, bool forced) const {
    sTaskTime all = {};
    for (const sTaskTime& bucket : std::span(buckets, mMaxTasks))
        all = {all.time + bucket.time, all.slots + bucket.slots};
    if (all.time == 0) return;

    const PellumPrinter print = Outputter();
    const auto print_task = [&](std::uint32_t task) {
        if (buckets[task].time == 0) return;
        const char* const label = CTaskPool::Instance()->AbsoluteLabelGet(task);
        const Share share(buckets[task], all);
        print("  %32s [%3d] - time %3lld.%01lld%% - slots %3ld.%01ld%% [%4u]\n",
              label != nullptr ? label : "---", task, share.time / 10, share.time % 10,
              share.slots / 10, share.slots % 10, buckets[task].slots);
    };
    if (!forced && monitored_ != 0) return print_task(monitored_);

    StringDelimiter(print, nullptr);
    const auto peak = static_cast<long long>(peak_);
    print("freq=1/%dms, winSize=%dms, totEvts=%d, countedEvts=%d, peak=%lld.%01lld%%\n", period_,
          window_, totalEvents_, countedEvents_, peak / 10, peak % 10);
    if (const sTaskTime& interrupts = buckets[mMaxTasks]; interrupts.time != 0) {
        const Share share(interrupts, all);
        print("  %32s       - time %3lld.%01lld%% - slots %3ld.%01ld%% [%4u]\n", "ISRs",
              share.time / 10, share.time % 10, share.slots / 10, share.slots % 10,
              interrupts.slots);
    }
    for (std::uint32_t task = 0; task < mMaxTasks; ++task)
        print_task(task);
    StringDelimiter(print, nullptr);
}
