#pragma once
// The pixel engine's tasks, with the memory for their updates. The host shares what it works on
// itself.

#include "camera/filters/Algorithm/PDAF/taskmanager/Task.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <memory>

namespace PDAF::PixelEngine {

enum class Protocol : std::uint32_t { LOCAL, REMOTE_BLOCKING, REMOTE_NON_BLOCKING };

class TaskPool {
  public:
    static constexpr std::size_t MAX_TASK_COUNT = 6;

    TaskPool(std::size_t taskCount, Protocol protocol);
    ~TaskPool();
    TaskPool(const TaskPool&) = delete;
    TaskPool& operator=(const TaskPool&) = delete;

    /// The host can have forbidden all work at the start.
    static bool isSupported();

    /// Each task gets a signal of its own. A pool can be initialised again and again.
    void init(CObject* owner, std::span<const SEMA> signals);
    void deinit(); ///< once all tasks are back

    /// Null: there is none for this frame. Start it before you ask for the next.
    Task* getTask(std::uint32_t channel, std::uint64_t frame);
    /// The host's engine. Null: it doesn't offer any. `force` asks anew.
    CRPCClient* getRPC(bool force);

    std::size_t taskCount() const { return taskCount_; }

    std::uint32_t logging = 0;
    Protocol protocol;
    std::uint32_t engineImpl = 1; ///< 0: plain code, 1: vectors

  private:
    friend class Task;
    void remoteFailed(bool tearDown);

    const std::size_t taskCount_;
    bool initialized_ = false;
    bool enabled_ = true; ///< the host hasn't closed its engine
    CRPCClient* rpc_ = nullptr;
    std::uint64_t rpcCheckTime_ = 0; ///< ms; 0: not yet
    Task tasks_[MAX_TASK_COUNT];
    std::unique_ptr<Update> update_; ///< of the task that is begun, worked on here, or done
    void* updateMem_ = nullptr;
    CBufferPoolStatic* updatePool_ = nullptr;
};

} // namespace PDAF::PixelEngine
