#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyCore.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/tasks/CTimerPool.h"

#include <algorithm>

namespace port = pellum::port;

namespace {

constexpr int task_priority = 120;
constexpr std::size_t task_stack = 1024;
// In ticks, which are milliseconds.
constexpr std::uint32_t first_frame_delay = 5;
constexpr std::uint32_t blanking = 3;
constexpr int drain_time = 30; // for the task, which may be in the middle of an edge

void signal_if_attached(SEMA event) {
    if (event != 0) port::signal(event);
}

} // namespace

CImageSensorDummyCore::CImageSensorDummyCore(const char* name, CObject* parent)
    : CImageSensorDummyBase(name, parent, false, 640, 480) {
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    simTaskSema_ = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "simTaskSema != (SEMA)0", simTaskSema_ != 0);
    frameTimer_ = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK_TEXT(ASSERT, "frameTimer != 0", frameTimer_ != nullptr);
    simTaskId_ = CTaskPool::Instance()->Spawn(NameGet(), task_priority, task_stack, SimTimerTask,
                                              this, true);
    PELLUM_CHECK_TEXT(ASSERT, "simTaskId != 0", simTaskId_ != 0);
}

CImageSensorDummyCore::~CImageSensorDummyCore() {
    // The task first: it would start the timer again.
    CTaskPool::Instance()->Terminate(simTaskId_);
    CTaskPool::Instance()->WaitTillDie(simTaskId_);
    CTimerPool::Instance()->Return(frameTimer_);
    CSemaphorePool::Instance()->Return(simTaskSema_);
    CSignalPool::Instance()->Return();
}

void CImageSensorDummyCore::AttachSema(SEMA frameStart, SEMA frameEnd, SEMA dmaDone) {
    frameStart_ = frameStart;
    frameEnd_ = frameEnd;
    dmaDone_ = dmaDone;
}

int CImageSensorDummyCore::StreamingStart() {
    edges_ = 0;
    isStreaming_ = true;
    port::start_timer(frameTimer_, first_frame_delay, 0, simTaskSema_);
    return 0;
}

int CImageSensorDummyCore::StreamingStop() {
    isStreaming_ = false;
    port::stop_timer(frameTimer_);
    port::sleep(drain_time);
    if (WithinFrame()) EndFrame();
    edges_ = 0;
    return 0;
}

void CImageSensorDummyCore::SimTimerTask() {
    auto& core = *static_cast<CImageSensorDummyCore*>(CTaskPool::InqTaskArg());
    for (;;) {
        port::wait(core.simTaskSema_, PELLUM_FOR_EVER);
        if (core.isStreaming_) core.Simulate();
    }
}

void CImageSensorDummyCore::Simulate() {
    const unsigned rate = frameRate_ != 0 ? frameRate_ : ConfigGet(currentConfig_)->maxFps;
    const float frameTime = 1000.0f * unity / static_cast<float>(rate);
    PELLUM_MESSAGE(debugLevel_, "frameTime %f, vblank %d, count %d\n", frameTime, blanking, edges_);
    // All is settled before a signal lets a more urgent task in.
    ++edges_;
    const std::uint32_t readOut =
        std::max(static_cast<std::uint32_t>(frameTime), blanking + 1) - blanking;
    port::start_timer(frameTimer_, WithinFrame() ? readOut : blanking, 0, simTaskSema_);
    if (WithinFrame())
        signal_if_attached(frameStart_);
    else
        EndFrame();
}

void CImageSensorDummyCore::EndFrame() const {
    signal_if_attached(frameEnd_);
    signal_if_attached(dmaDone_);
}
