#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyCore.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/tasks/CTimerPool.h"

namespace port = pellum::port;

namespace {

// clang-format off
constexpr sSensorModeConfig Dummy_Configs[] = {
//   id      size        bin   gain fps            line     frame clock      list black settle lanes offset flash
    {0x3650,  640,  480, 1, 1, 256, 0x0200, 0x100, 2348, 0, 3264,   7663872, 0,   16,  2,     0,     0, 0,   18, FE_PIXEL_FORMAT_RAW10},
    {0x3650, 1280,  960, 1, 1, 256, 0x0200, 0x100, 4696, 0, 6528,  15327744, 0,   16,  2,     0,     0, 0,   18, FE_PIXEL_FORMAT_RAW10},
    {0xBEEF, 4032, 3024, 0, 0, 256, 0x1DF8, 0x100, 4416, 0, 5124, 678857143, 1,   64, 21,     3,    32, 0, 1320, FE_PIXEL_FORMAT_RAW10},
};
// clang-format on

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
    : CImageSensor(name, parent, nullptr, nullptr, identity, nullptr, false) {
    configTot_ = std::size(Dummy_Configs);
    currentConfig_ = 0;
    TimingSet(Dummy_Configs[0].width, Dummy_Configs[0].height, Dummy_Configs[0].pixClk);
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

void CImageSensorDummyCore::InfoGet(sCImageSensorInfo* pInfo) const {
    PELLUM_CHECK(PRE, pInfo != 0);
    *pInfo = {.busAddress = identity,
              .busClock = 400'000,
              .count = numTestPatterns_,
              .flags = 2,
              .maxAnalogGain = 8 * unity,
              .maxFrameTime = 0,
              .moduleInfo = *moduleInfo_,
              .words = {0xFFFF, 0xFFFF},
              .boot = 0};
}

const sSensorModeConfig* CImageSensorDummyCore::ConfigGet(unsigned long number) const {
    PELLUM_CHECK_TEXT(PRE, "number < sizeof(Dummy_Configs)/sizeof(Dummy_Configs[0])",
                      number < std::size(Dummy_Configs));
    return &Dummy_Configs[number];
}

int CImageSensorDummyCore::ConfigSet(unsigned long number) {
    const sSensorModeConfig& mode = *ConfigGet(number);
    currentConfig_ = static_cast<std::int16_t>(number);
    TimingSet(mode.lineLength, mode.frameLength, mode.pixClk);
    return 0;
}

void CImageSensorDummyCore::TimingSet(std::uint16_t lineLength, std::uint32_t frameLength,
                                      std::uint32_t pixelClock) {
    totalH_ = lineLength;
    totalV_ = frameLength;
    mainClock_ = pixelClock;
    microsecondPerHLine_ = static_cast<float>(lineLength * 1e6 / pixelClock);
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
    const float frameTime = 1000.0f * unity / ConfigGet(currentConfig_)->maxFps;
    PELLUM_MESSAGE(debugLevel_, "frameTime %f, vblank %d, count %d\n", frameTime, blanking, edges_);
    // All is settled before a signal lets a more urgent task in.
    ++edges_;
    const auto readOut = static_cast<std::uint32_t>(frameTime) - blanking;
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
