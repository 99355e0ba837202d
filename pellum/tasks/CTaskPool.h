#pragma once
// Every task is created here. The pool owns the tasks' records and stacks, and takes both back when
// a task has ended.

#include "pellum/objects/CObject.h"
#include "pellum/tasks/queue.h"

#include <span>

class CTaskPool final : public CObject {
  public:
    /// `maxtask` counts the pool's own task, which buries the others.
    CTaskPool(const char* name, CObject* parent, int maxtask);
    ~CTaskPool() override; ///< waits until all tasks have ended

    /// Starts a task whose entry finds its argument with InqTaskArg. The profile says how much
    /// stack it really gets. 0 when no record is free. `task` gets the number before the task can
    /// run.
    TASK Spawn(const char* label, int priority, std::size_t stackSize, void (*entry)(),
               void* argument, bool fpu, TASK* task = nullptr);
    /// On the caller's stack, unless that is null, and with the kernel's own priority.
    TASK SpawnPrivate(const char* label, int priority, void* stack, std::size_t stackSize,
                      void (*entry)(), void* argument, bool fpu, TASK* task = nullptr);
    /// Ends a task, or asks it to end where the kernel can't. 0 is the calling one, whose entry
    /// must return next. -1 for an unknown one.
    int Terminate(TASK task);

    // 0 is the calling task.
    int IsAlive(TASK task) const;          ///< neither ended nor asked to
    const char* LabelGet(TASK task) const; ///< null for an unknown one
    static void* InqTaskArg(TASK task = 0);
    static int PriorityGet(TASK task); ///< as the task was spawned with
    void WaitTillDie(TASK task) const; ///< until the task has ended and its stack is free
    std::size_t Running() const;       ///< without the pool's own
    /// 0 is the kernel's idle task.
    const char* AbsoluteLabelGet(TASK task) const;

    void List(PellumPrinter printer, const char* title, bool delimit) const;
    /// The tasks' recent use of the processor; `verbose` shows each event.
    void RTOSStats(bool verbose, PellumPrinter printer, const char* title) const;
    using CObject::Info;
    int Info() const override;

    static CTaskPool* Instance() { return instance; }
    static CTaskPool* instance;

  private:
    struct Record {
        bool used = false;
        bool alive = false;
        bool ownStack = false;
        int priority = 0;
        char label[32] = "---";
        void* stack = nullptr;
        std::size_t stackSize = 0;
        TASK task = 0;

        void name(const char* text);
    };
    Record* find(TASK task) const;
    void recycle(Record& record);
    static void ended(TASK task);

    PELLUMMUTEX lock_ = 0;
    PELLUMQUEUE taskqueue_ = 0; ///< of the free records' indices
    std::span<Record> records_; ///< the first is the terminator's
    long* taskqueuearray_ = nullptr;
    std::size_t exchanged_ = 0; ///< tasks ended so far
    std::size_t watermark_ = 0;
};
