/*
 * Runs a task that serves the host's commands from one channel, and further semaphores if Spawn()
 * gets any. The constructor only stores its arguments; Spawn() gets the semaphores, registers with
 * the channel managers and starts the task. Task() waits on one array and branches by the
 * semaphore that woke it. A host command goes from CmdProcess() through Process() to
 * CmdProcessor(), and the answer leaves through Post(). CmdInternal() hands the task a code in
 * code_ and waits until it's done; the destructor ends the task that way.
 */
#include "pellum/link/CController.h"

#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/link/HostMemory.h"
#include "pellum/link/exchange.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>

namespace port = pellum::port;
using pellum::board;

CController::CController(const char* name, CObject* parent, int priority, bool waitFirst,
                         CChannelManager* h2tchIOMan, std::size_t h2tIndex,
                         CChannelManager* t2hchIOMan, std::size_t t2hIndex)
    : CObject(name, parent), h2tchIOMan_(h2tchIOMan), h2tIndex_(h2tIndex), t2hchIOMan_(t2hchIOMan),
      t2hIndex_(t2hIndex), waitFirst_(waitFirst), priority_(priority) {
    PELLUM_CHECK(PRE, priority != 0, (void)0);
    PELLUM_CHECK(PRE, h2tchIOMan != 0, (void)0);
}

void CController::Spawn(std::size_t stacksize, std::span<const SEMA> extra, bool fpu) {
    PELLUM_CHECK(PRE, CTaskPool::Instance() != 0);
    PELLUM_CHECK(PRE, stacksize != 0, (void)0);
    CSemaphorePool& pool = *CSemaphorePool::Instance();
    cmdInternalSema_ = pool.ObjectAcquire();
    cmdSynchronizationSema_ = pool.ObjectAcquire();
    cmdSema_ = pool.ObjectAcquire();
    cmdSemaT2H_ = pool.ObjectAcquire();
    PELLUM_CHECK(ASSERT, cmdInternalSema_ != (SEMA)0);
    PELLUM_CHECK(ASSERT, cmdSynchronizationSema_ != (SEMA)0);
    PELLUM_CHECK(ASSERT, cmdSema_ != (SEMA)0);
    PELLUM_CHECK(ASSERT, cmdSemaT2H_ != (SEMA)0);

    extra_ = extra.size();
    // Three own semaphores and, say, two extra make 3 + 2 + 1 = 6 entries. The last is 0 and ends
    // the list, so no extra semaphore may be 0. cmdSynchronizationSema_ is left out, as the caller
    // of CmdInternal() waits for it, not the task.
    semaArray_ = pellum::create_array<SEMA>("semaArray_ != (SEMA*)0", ownSemaphores + extra_ + 1);
    semaArray_[0] = cmdInternalSema_;
    semaArray_[1] = cmdSema_;
    semaArray_[2] = cmdSemaT2H_;
    std::ranges::copy(extra, semaArray_ + ownSemaphores);
    // Comes before the registration, which signals at once if a message waits already. Cleared
    // afterwards, that signal would be lost.
    for (const SEMA* semaphore = semaArray_; *semaphore != 0; ++semaphore)
        port::clear(*semaphore);

    ch_ = h2tchIOMan_->RegisterByIndex(h2tIndex_, cmdSema_);
    PELLUM_CHECK_TEXT(ASSERT, "instance->ch != 0", ch_ != nullptr);
    if (t2hchIOMan_ != nullptr) {
        chT2H_ = t2hchIOMan_->RegisterByIndex(t2hIndex_, cmdSemaT2H_);
        PELLUM_CHECK_TEXT(ASSERT, "instance->chT2H != 0", chT2H_ != nullptr);
    }
    CTaskPool::Instance()->Spawn(NameGet(), priority_, stacksize, TaskWrapper, this, fpu, &task_);
    PELLUM_CHECK(ASSERT, task_ != (TASK)0);
}

CController::~CController() {
    PELLUM_CHECK(PRE, task_ != (TASK)0, return );
    // The task may have had this command already.
    if (CTaskPool::Instance()->IsAlive(task_) != 0) CmdInternal(end);
    // CmdInternal() comes back while the task still has its channels to unregister. The semaphores
    // and the array can go only when it's dead.
    CTaskPool::Instance()->WaitTillDie(task_);
    CSemaphorePool& pool = *CSemaphorePool::Instance();
    // The extra semaphores belong to the controller since Spawn(), each with its place in the
    // CSignalPool.
    for (std::size_t i = 0; i < extra_; ++i) {
        pool.Return(semaArray_[ownSemaphores + i]);
        CSignalPool::Instance()->Return();
    }
    for (const SEMA semaphore :
         {cmdInternalSema_, cmdSynchronizationSema_, cmdSema_, cmdSemaT2H_}) {
        port::clear(semaphore); // a doorbell that nobody has answered
        pool.Return(semaphore);
    }
    delete[] semaArray_;
}

void CController::TaskWrapper() {
    auto* const instance = static_cast<CController*>(CTaskPool::InqTaskArg());
    instance->Task();
    // Unregistering before the task dies stops the managers from signalling semaphores that the
    // destructor then returns.
    if (instance->chT2H_ != nullptr) instance->t2hchIOMan_->Unregister(instance->chT2H_);
    instance->h2tchIOMan_->Unregister(instance->ch_);
    CTaskPool::Instance()->Terminate(0);
}

void CController::Task() {
    bool goes_on = true;
    // Host commands wait until the first internal one is done. If that is end, the loop doesn't
    // run at all.
    if (waitFirst_) {
        port::wait(cmdInternalSema_, PELLUM_FOR_EVER);
        goes_on = ServeInternal();
    }
    while (goes_on) {
        const SEMA semaphore = port::wait_any(semaArray_);
        if (semaphore == cmdInternalSema_) {
            goes_on = ServeInternal();
        } else if (semaphore == cmdSema_) {
            CmdProcess();
        } else {
            const int rc = SignalProcessor(semaphore);
            PELLUM_CHECK(ASSERT, rc == 0, (void)0);
            ++signals_;
        }
    }
    for (std::size_t i = 0; i < extra_; ++i)
        port::clear(semaArray_[ownSemaphores + i]);
}

bool CController::ServeInternal() {
    // Once the caller of CmdInternal() is signalled it may write the next code, so the last line
    // needs this copy.
    const std::uint32_t code = code_;
    if (code != end) CmdInternalProcessor(code);
    port::signal(cmdSynchronizationSema_);
    return code != end;
}

// There's room for one code, so callers have to take turns. The controller's own task mustn't call
// this: it would wait for itself for ever.
void CController::CmdInternal(std::uint32_t code) {
    code_ = code;
    port::signal(cmdInternalSema_);
    port::wait(cmdSynchronizationSema_, PELLUM_FOR_EVER);
}

void CController::CmdProcess() {
    std::uint64_t address;
    std::uint32_t insize, outsize;
    while (IOProcessorChannelReceive(ch_, &address, &insize, &outsize) == 0) {
        ++commands_;
        // The host may name any address, the firmware's own memory included.
        if (insize != 0 && Process(address, insize, outsize)) continue;
        PELLUM_ERROR(DbgLevelGet(), "refused a command of %u bytes at %#llx, answers up to %u\n",
                     insize, static_cast<unsigned long long>(address), outsize);
        IOProcessorChannelSend(ch_, static_cast<std::uint32_t>(address), 0, 0);
    }
}

bool CController::Process(std::uint64_t address, std::uint32_t insize, std::uint32_t outsize) {
    // The answer overwrites the command, so the larger size counts: with 64 bytes in and up to 256
    // out, 256 are asked for and 64 invalidated.
    const pellum::HostMemory memory(address, std::max(insize, outsize));
    if (memory.bytes().empty()) return false;
    void* const message = memory.bytes().data();
    pellum::invalidate(message, insize);
    // outsize goes in as the room for an answer and comes out as its length; 0 posts nothing.
    if (CmdProcessor(message, insize, &outsize) == 0 && outsize != 0) Post(message, outsize);
    return true;
}

int CController::Post(const void* message, std::uint32_t size) {
    PELLUM_CHECK_TEXT(ASSERT, "addr != NULL", message != nullptr, return -1);
    // The host reads memory, not this side's cache, so the bytes must be written back before the
    // ring tells of them.
    pellum::clean(message, size);
    return IOProcessorChannelSend(ch_, board.address_of(message), size, 0);
}

// Task() waits for cmdSemaT2H_, too. A call from the controller's own task doesn't compete with it
// for the answer's signal.
int CController::PostCmdSynchronous(void* message, std::uint32_t insize, std::uint32_t* outsize) {
    if (t2hchIOMan_ == nullptr) return -1;
    if (patience_.waits != 0)
        return pellum::exchange(chT2H_, cmdSemaT2H_, message, insize, outsize, patience_);
    return pellum::exchange(chT2H_, cmdSemaT2H_, message, insize, outsize, PELLUM_FOR_EVER);
}

void CController::CmdInternalProcessor(std::uint32_t) {
    PELLUM_CHECK_TEXT(ASSERT, "0", false, (void)0);
}
int CController::CmdProcessor(void*, std::uint32_t, std::uint32_t*) {
    PELLUM_CHECK_TEXT(ASSERT, "0", false, (void)0);
    return 0;
}

int CController::Info() const {
    const PellumPrinter print = Outputter();
    const auto name = [](const CChannelManager* manager) {
        return manager != nullptr ? manager->NameGet() : "NULL";
    };
    CObject::Info();
    // Before Spawn() there is no list of semaphores to walk.
    if (task_ == 0) return 0;
    print("  Thread = %#x, priority = %d\n", static_cast<unsigned>(task_),
          CTaskPool::PriorityGet(task_));
    print("  chMan = %p, [%s], index = %zu\n", static_cast<void*>(h2tchIOMan_), name(h2tchIOMan_),
          h2tIndex_);
    print("  chManT2H = %p, [%s], index = %zu\n", static_cast<void*>(t2hchIOMan_),
          name(t2hchIOMan_), t2hIndex_);
    print("  Semaphores =");
    for (const SEMA* semaphore = semaArray_; *semaphore != 0; ++semaphore)
        print(" %#02lx", static_cast<unsigned long>(*semaphore));
    print("\n");
    print("  Processed commands = %zu\n", commands_);
    return print("  Processed signals = %zu\n", signals_);
}
