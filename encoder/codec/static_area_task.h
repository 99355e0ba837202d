#pragma once

#include "encoder/blockqp/static_areas.h"
#include "pellum/types.h"

#include <cstdint>

/// Counts still macroblocks on a task of its own, which ends with the object. The areas are the
/// task's from a HandOver until the next CatchUp.
class StaticAreaTask {
  public:
    StaticAreaTask(StaticAreas& areas, int priority);
    ~StaticAreaTask();
    StaticAreaTask(const StaticAreaTask&) = delete;
    StaticAreaTask& operator=(const StaticAreaTask&) = delete;

    /// A frame's map of macroblocks without residual, from so many registers. It is left out when
    /// the task is four frames behind.
    void HandOver(std::uint32_t firstRegister, std::uint32_t words, std::uint32_t frameNumber,
                  bool restart);
    /// Comes back when the task has taken all maps.
    void CatchUp();

  private:
    using Queue = _CavlcCbp0FlagBufQueueType;

    static void staticAreaQpTask();

    StaticAreas& areas;
    Queue queue;
    std::uint32_t buffers[Queue::size][StaticAreas::maxWords];
    const SEMA wake;
    const SEMA done;
    TASK task = 0;
};
