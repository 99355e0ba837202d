/*
 * Builds what the controller's task works with, takes it down again, and turns each semaphore that
 * wakes the task into work. The position in signals tells what has happened: a client's semaphore
 * stands for a message in its notification pipe, a later one for an interrupt, which posts DONE to
 * its stage or reports an error. ProcessQueue follows in each case, as the event may have cleared
 * the way for a waiting command.
 */
#include "encoder/control/CFlowControllerBase.h"

#include "arch/tag.h"
#include "encoder/control/signals.h"
#include "encoder/print.h"
#include "pellum/check.h"
#include "pellum/filters/CPipe.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CFSM.h"

#include <algorithm>

namespace {
constexpr int kNotificationDepth = 10;
constexpr std::uint32_t kMiscellaneousTag = arch::tag("MISC");
} // namespace

CFlowControllerBase::CFlowControllerBase(const char* name, CObject* parent, int taskPriority,
                                         Channel io, Channel ioT2H)
    : CController(name, parent, taskPriority, false, io.manager, io.index, ioT2H.manager,
                  ioT2H.index),
      priority(taskPriority), chMan(io.manager), chManT2H(ioT2H.manager) {
    encoderDebug(" + CFlowControllerBase::CFlowControllerBase: uCMirelCmd:%lu, %d, "
                 "uCMirelNotification:%lu, %d\n",
                 sizeof(uCMirelCmd), int{sizeof(uCMirelCmd)}, sizeof(uCMirelNotification),
                 int{sizeof(uCMirelNotification)});
    pNotifSlots = static_cast<uCMirelNotification*>(
        CSharedMemory::Malloc(kNotificationSlots * sizeof(uCMirelNotification), kMiscellaneousTag));
    PELLUM_CHECK(ASSERT, pNotifSlots != nullptr);

    CreateStage(lrme, STAGE_LRME, "FSMLRME");
    CreateStage(pipe, STAGE_PIPE, "FSMPIPE");
    CreateStage(transcode, STAGE_TRANSCODE, "FSMTRANSCODE");

    std::ranges::generate(signals, acquireSignal);
    for (std::uint32_t index = 0; index < MIREL_MAX_CLIENTS; ++index) {
        char pipeName[nameSize];
        notifCh[index] = new CPipe(NameAppend(pipeName, "NotifCh", static_cast<int>(index)), this,
                                   kNotificationDepth);
        // A message posted to this pipe thereby wakes the controller's task, with the client's
        // index as position in signals.
        notifCh[index]->AttachSemaphore(signals[index]);
        notifCh[index]->AttachFilter(this);
    }
}

void CFlowControllerBase::Begin(std::size_t stackSize) {
    // Kept out of the constructor because the new task may need ControllerCreate, which is pure
    // virtual until the subclass is built.
    Spawn(stackSize, signals, true);
    encoderDebug("- CFlowControllerBase::CFlowControllerBase\n");
}

CFlowControllerBase::~CFlowControllerBase() {
    // Comes before the deletions, since the task works with the controllers, pipes and state
    // machines that go next.
    CmdInternal(end);
    for (sMirelClientRecord& client : clients)
        delete client.pController;
    delete pPipeISRManager;
    delete pMcpuController;
    for (CPipe* channel : notifCh) {
        channel->Drop();
        channel->AttachFilter(nullptr);
        channel->AttachSemaphore(0);
        delete channel;
    }
    for (const Stage& stage : stages)
        CFSM::Instance()->Delete(stage.fsm);
    CSharedMemory::Free(pNotifSlots);
}

int CFlowControllerBase::SignalProcessor(SEMA semaphore) {
    using Signal = CMIRELPipeISRManager::Signal;
    encoderDebug("+ CFlowControllerBase::SignalProcessor\n");
    // Position MIREL_MAX_CLIENTS + 1, for example, becomes Signal 1, transcodeDone. A semaphore
    // that isn't in the array gives std::size(signals) and matches neither branch.
    const auto index = static_cast<std::size_t>(std::ranges::find(signals, semaphore) - signals);
    if (index < MIREL_MAX_CLIENTS) {
        pellumMsg message;
        // The time-out of 0 keeps the task from blocking when the pipe turns out to be empty. One
        // message is taken for each signal.
        if (notifCh[index]->Pend(&message, 0) == 0) NotificationProcessor(message);
    } else if (index < std::size(signals)) {
        const auto ends = [](Stage& stage, const char* text) {
            encoderDebug("%s", text);
            stage.Post(DONE);
        };
        switch (static_cast<Signal>(index - MIREL_MAX_CLIENTS)) {
        case Signal::pipeDone:
            ends(pipe, "pipe done!\n");
            break;
        case Signal::transcodeDone:
            ends(transcode, "transcode done!\n");
            break;
        case Signal::hevcPipeDone:
            ends(pipe, "hevc pipe done!\n");
            break;
        case Signal::hevcTranscodeDone:
            ends(transcode, "hevc transcode done!\n");
            break;
        case Signal::lrmeDone:
            ends(lrme, "LRME done!\n");
            break;
        case Signal::transcodeError:
            // Only a notice: the error itself comes with the run's results.
            encoderDebug("transcode error!\n");
            // transcodeDone lies before transcodeError and may be served first. The stage can then
            // be idle already, with no frame in it whose client could be asked.
            if (!transcode.IsIdle()) ClientOf(transcode).pController->TranscodeError(-1);
        }
    }
    encoderDebug("Process Queue !!!!!! \n");
    ProcessQueue();
    encoderDebug("- CFlowControllerBase::SignalProcessor\n");
    return 0;
}
