/*
 * Moves maps of macroblocks from registers to a task that evaluates them in the background.
 * HandOver fills a free queue entry and signals wake; the task has the areas take what is queued,
 * then signals done. CatchUp waits on done until the queue holds no filled entry.
 */
#include "encoder/codec/static_area_task.h"

#include "encoder/control/signals.h"
#include "encoder/window.h"

StaticAreaTask::StaticAreaTask(StaticAreas& itsAreas, int priority)
    : areas(itsAreas), wake(acquireSignal()), done(acquireSignal()) {
    InitCbp0FlagBufQueue(queue, buffers);
    CTaskPool::Instance()->Spawn("StaticAreaQpTask", priority, 4096, staticAreaQpTask, this, true,
                                 &task);
    PELLUM_CHECK(ASSERT, task != 0);
}

StaticAreaTask::~StaticAreaTask() {
    // The task waits on wake and signals done, so it has to end before either goes back.
    endTask(task, wake);
    returnSignal(wake);
    returnSignal(done);
}

void StaticAreaTask::staticAreaQpTask() {
    auto& it = *static_cast<StaticAreaTask*>(CTaskPool::InqTaskArg());
    while (pellum::port::wait(it.wake, PELLUM_FOR_EVER) == PELLUM_OK &&
           CTaskPool::Instance()->IsAlive(0)) {
        it.areas.Take(it.queue);
        pellum::port::signal(it.done);
    }
    CTaskPool::Instance()->Terminate(0);
}

void StaticAreaTask::HandOver(std::uint32_t firstRegister, std::uint32_t words,
                              std::uint32_t frameNumber, bool restart) {
    Queue::Entry* const entry = TryGetEmptyCbp0FlagBufFromQueue(queue);
    if (!entry) return;
    hw::readWords(firstRegister, {entry->buffer, words});
    entry->flags = restart ? Queue::restart : 0;
    entry->frameNumber = frameNumber;
    GetEmptyCbp0FlagBufFromQueueDone(queue);
    pellum::port::signal(wake);
}

void StaticAreaTask::CatchUp() {
    // Tests the queue again after each wait, since done may still be signalled from an earlier
    // map.
    while (NextFilledCbp0FlagBuf(queue))
        pellum::port::wait(done, PELLUM_FOR_EVER);
}
