#include "alwayson/OSPRY/core/RunLoop.h"

#include "alwayson/kernel/log.h"
#include "kernel/link/route.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/heartbeat.h"

#include <new>

namespace {

constinit kor_heartbeat heartbeat{.period = RunLoop::heartbeat_period};

} // namespace

// --- loops ------------------------------------------------------------------------------------

RunLoop* RunLoop::create(const char* name, void* stack, std::size_t stackSize,
                         std::uint32_t priority) {
    void* const memory = _kor_malloc(sizeof(RunLoop));
    if (!memory) return nullptr;
    auto* const loop = new (memory) RunLoop;
    loop->init(name, stack, stackSize, priority);
    return loop;
}

void RunLoop::init(const char* name, void* stack, std::size_t stackSize, std::uint32_t priority) {
    OSPRY_require("RunLoop", 29, _kor_workloop_init(this, name, stack, stackSize, priority));
    if (stackSize != 0) return;
    if (!KOR_thread_create(
            name, [](void*) {}, nullptr, nullptr, 0, priority))
        OSPRY_abort("RunLoop", 29, KOR_ST_NOT_PRESENT);
    setCurrent();
}

RunLoop* RunLoop::current() {
    kor_workloop* const loop = _kor_workloop_current();
    return loop == &_kor_endpoint_workloop ? nullptr : static_cast<RunLoop*>(loop);
}

void RunLoop::addEventSource(kor_event_source* source) {
    OSPRY_require("RunLoop", 78, addEventSourceUnchecked(source));
}

void RunLoop::runUntil(const volatile bool& flag) {
    setCurrent();
    while (!flag)
        _kor_workloop_run(this, true);
}

void RunLoop::enableHeartbeat() {
    if (void* const memory = _kor_malloc(sizeof(kor_pulse)))
        _kor_heartbeat_watch(&heartbeat, new (memory) kor_pulse, this);
}

void RunLoop::pauseHeartbeat() { _kor_heartbeat_stop(&heartbeat); }
void RunLoop::resumeHeartbeat() { _kor_heartbeat_restart(&heartbeat); }

// --- sources ----------------------------------------------------------------------------------

void RunLoopEventSource::init(Handler function, void* context) {
    static_cast<kor_event_source&>(*this) = {.owner = context, .handler = function};
    if (RunLoop::keeps_statistics)
        statistics = static_cast<kor_event_statistics*>(_kor_calloc(1, sizeof *statistics));
}

void RunLoopEventSource::initWithCallback(Callback function, void* context) {
    callback_ = function;
    callback_context_ = context;
    init(
        [](void* self) {
            auto* const source = static_cast<RunLoopEventSource*>(self);
            source->callback_(source->callback_context_, source);
            return 0u;
        },
        this);
}

void TimerRunLoopEventSource::initTimer() {
    timer_ = {};
    timer_.callback = [](void* self) { static_cast<TimerRunLoopEventSource*>(self)->signal(); };
    timer_.argument = this;
    interval = 0;
    periodic = false;
}

void TimerRunLoopEventSource::start() {
    enable();
    if (periodic && interval != 0)
        KOR_timer_call_every(&timer_, interval);
    else
        KOR_timer_call_after(&timer_, interval);
}

void TimerRunLoopEventSource::arm(std::uint64_t delay, std::uint64_t period) {
    periodic = period != 0;
    interval = periodic ? period : delay;
    start();
}

void TimerRunLoopEventSource::stop() {
    enabled = 0;
    KOR_timer_cancel(&timer_);
}

void TimerRunLoopEventSource::cancel() {
    stop();
    clearPending();
}

void DelayedRunLoopEventSource::trigger() {
    if (interval != 0) return start();
    enable();
    signal();
}

void EndpointRunLoopEventSource::init(std::uint32_t endpoint, Handler function, void* context) {
    RunLoopEventSource::init(function, context);
    handle = endpoint;
}

std::uint32_t EndpointRunLoopEventSource::messageArrived(void* source, std::uint64_t) {
    static_cast<EndpointRunLoopEventSource*>(source)->signal();
    return 0; // the message waits for the handler
}

void EndpointRunLoopEventSource::attach() {
    kor_mbi_route* route = nullptr;
    kor_mbi_endpoint* endpoint = nullptr;
    OSPRY_require("EndpointRunLoopEventSource", 35, _kor_mbi_find(handle, &route, &endpoint));
    constexpr std::uint32_t second = 1'000'000;
    while (!endpoint->may_send()) {
        OSPRY_log(OSPRY_level::information, "EndpointRunLoopEventSource", 41,
                  "waiting for endpoint enable, _routing=%x", handle);
        _kor_wait_until(endpoint, kor_time_limit(second), [&] { return endpoint->may_send(); });
    }
    KOR_mbi_endpoint_attach(handle, messageArrived, this);
    signal(); // for what has come before
}
