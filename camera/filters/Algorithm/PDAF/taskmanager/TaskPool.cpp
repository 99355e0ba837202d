/*
 * Hands out tasks for frames, each with a buffer for its update, and keeps track of whether the
 * host lends its engine. init() lays the buffers out in shared memory and gives each task its
 * signal; getTask() then pairs a free buffer with an idle task, and deinit() takes it all down
 * again. If the memory is refused, the pool still counts as initialised, but getTask() has nothing
 * to give. getRPC() remembers the host's client as long as that offers enough, and remoteFailed()
 * either forgets it or closes the pool until the next init().
 */
#include "camera/filters/Algorithm/PDAF/taskmanager/TaskPool.h"

#include "arch/tag.h"
#include "camera/filters/Algorithm/PDAF/clock.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

namespace PDAF::PixelEngine {

TaskPool::TaskPool(std::size_t taskCount, Protocol protocol)
    : protocol(protocol), taskCount_(taskCount) {
    PELLUM_CHECK_TEXT(PRE, "this->_taskCount > 0", taskCount > 0);
    PELLUM_CHECK_TEXT(PRE, "this->_taskCount <= TaskPool::MAX_TASK_COUNT",
                      taskCount <= MAX_TASK_COUNT);
}

TaskPool::~TaskPool() {
    PELLUM_CHECK_TEXT(PRE, "this->_state == TaskPool::State::UNINITIALIZED", !initialized_);
}

bool TaskPool::isSupported() {
    constexpr std::size_t no_focus_pixels_argument = 5;
    std::uint32_t forbidden = 0;
    CEnvironment::instance->BootArg(no_focus_pixels_argument, &forbidden);
    return forbidden == 0;
}

void TaskPool::init(CObject* owner, std::span<const SEMA> signals) {
    PELLUM_CHECK_TEXT(PRE, "this->_state == TaskPool::State::UNINITIALIZED", !initialized_);
    PELLUM_CHECK_TEXT(PRE, "signalCount >= this->_taskCount", signals.size() >= taskCount_);
    const std::size_t size = sizeof(Update), alignment = CMMU::CacheLineSize();
    if (isSupported()) {
        const std::size_t bytes = CBufferPoolStatic::PoolSizeGet(taskCount_, 1, &size, &alignment);
        updateMem_ = CSharedMemory::Malloc(bytes, arch::tag("PDAF"));
        update_.reset(new (std::nothrow) Update);
        // Without the memory there is no phase detection; searches still find focus.
        if (updateMem_ != nullptr && update_ != nullptr) {
            updatePool_ = pellum::create<CBufferPoolStatic>(
                "this->_updatePool != nullptr", "PDAFUpdatePool", owner, updateMem_, bytes,
                taskCount_, 1, &size, &alignment);
        }
    }
    for (std::size_t k = 0; k < taskCount_; ++k)
        tasks_[k].init(this, signals[k]);
    // remoteFailed() may have closed the pool in an earlier life; only this opens it again.
    enabled_ = true;
    initialized_ = true;
}

void TaskPool::deinit() {
    PELLUM_CHECK_TEXT(PRE, "this->_state == TaskPool::State::INITIALIZED", initialized_);
    for (std::size_t k = 0; k < taskCount_; ++k)
        tasks_[k].deinit();
    rpc_ = nullptr;
    rpcCheckTime_ = 0;
    initialized_ = false;
    // The buffer pool was built over updateMem_, so it goes before the memory does.
    delete updatePool_;
    updatePool_ = nullptr;
    if (updateMem_ != nullptr) CSharedMemory::Free(updateMem_);
    updateMem_ = nullptr;
    update_.reset();
}

Task* TaskPool::getTask(std::uint32_t channel, std::uint64_t frame) {
    PELLUM_CHECK_TEXT(PRE, "this->_state == TaskPool::State::INITIALIZED", initialized_);
    if (!enabled_ || updatePool_ == nullptr) return nullptr;
    CBuffer* const update = updatePool_->Get(0);
    if (update == nullptr) return nullptr;
    for (Task& task : std::span(tasks_, taskCount_))
        if (task.state() == Task::State::IDLE) {
            task.take(channel, frame, update);
            return &task;
        }
    // There was a buffer but no idle task. Kept, the buffer would be missing for a later frame.
    update->Release();
    return nullptr;
}

CRPCClient* TaskPool::getRPC(bool force) {
    constexpr std::uint64_t patience = 1000; // ms
    constexpr std::uint32_t offered = 0x3C000;
    if (force) {
        rpc_ = nullptr;
        rpcCheckTime_ = 0;
    }
    const auto serves = [](const CRPCClient* client) {
        // The mask is bits 14 to 17. A host that lacks one of them counts as offering nothing.
        return client != nullptr && (client->Enabled() & offered) == offered;
    };
    if (serves(rpc_)) return rpc_; // a host that has withdrawn its help may never answer
    rpc_ = nullptr;
    const std::uint64_t now = milliseconds();
    // A refusal holds for 1000 ms: after a check at 5000, a call at 6000 still gets null and one
    // at 6001 looks again. A clock that has gone backwards also leads to a new look.
    if (rpcCheckTime_ != 0 && now >= rpcCheckTime_ && now - rpcCheckTime_ <= patience)
        return nullptr;
    rpcCheckTime_ = now;
    CRPCClient* const client = CRPCClient::instance;
    return rpc_ = serves(client) ? client : nullptr;
}

void TaskPool::remoteFailed(bool tearDown) {
    if (tearDown) {
        enabled_ = false;
        rpc_ = nullptr;
        rpcCheckTime_ = 0;
    } else {
        getRPC(true);
    }
}

} // namespace PDAF::PixelEngine
