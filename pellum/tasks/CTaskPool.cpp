#include "pellum/tasks/CTaskPool.h"

#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/mailbox.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace port = pellum::port;

CTaskPool* CTaskPool::instance = nullptr;

namespace {

// Enough for the frame of an interrupt and for what the kernels' terminators call.
constexpr std::size_t least_terminator_stack = 6144;

// The kernel's own idle task has this name.
constexpr const char* idle_label = "IDLETASK";

std::align_val_t stack_alignment() { return std::align_val_t{pellum::profile.stack.granule}; }

void* new_stack(std::size_t size) { return ::operator new(size, stack_alignment(), std::nothrow); }
void delete_stack(void* stack) { ::operator delete(stack, stack_alignment()); }

/// Who waits for a queue or a mailbox stands in its list with a record on his own stack. Tasks are
/// rarely ended from outside, so searching all of them is cheaper than keeping track at every wait.
void leave_waits(TASK task) {
    for (std::size_t number = 1; number <= pellum::queues(); ++number)
        pellum::queue(static_cast<PELLUMQUEUE>(number)).forget(task);
    for (std::size_t number = 1; number <= pellum::mailboxes(); ++number)
        pellum::mailbox(static_cast<MBOX>(number)).forget(task);
}

} // namespace

void CTaskPool::Record::name(const char* text) {
    std::strncpy(label, text, sizeof(label) - 1);
    label[sizeof(label) - 1] = '\0';
}

CTaskPool::CTaskPool(const char* name, CObject* parent, int maxtask) : CObject(name, parent) {
    PELLUM_CHECK(PRE, maxtask > 1);
    PELLUM_CHECK(PRE, CQueuePool::Instance() != 0);
    const auto count = static_cast<std::size_t>(maxtask);

    records_ = {pellum::create_array<Record>("descr.list != 0", count), count};
    taskqueuearray_ = pellum::create_array<long>("descr.taskqueuearray != 0", count);
    for (std::size_t i = 0; i + 1 < count; ++i)
        taskqueuearray_[i] = static_cast<long>(i + 1);
    taskqueue_ = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "descr.taskqueue != 0", taskqueue_ != 0);
    pellum::queue(taskqueue_).define(sizeof(long), count, taskqueuearray_, count - 1);
    lock_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "descr.lock != (RESOURCE)0", lock_ != 0);
    instance = this;

    Record& own = records_[0];
    own.used = true;
    own.priority = pellum::profile.terminator_priority;
    own.name("TASKTERMINATOR");
    own.stackSize = std::max(pellum::profile.stack.size(1024), least_terminator_stack);
    own.stack = new_stack(own.stackSize);
    PELLUM_CHECK_TEXT(ASSERT, "entry->stack != 0", own.stack != nullptr);
    own.task = port::start_terminator({.name = own.label,
                                       .priority = own.priority,
                                       .stack = {static_cast<std::byte*>(own.stack), own.stackSize},
                                       .entry = nullptr,
                                       .argument = nullptr},
                                      ended);
}

CTaskPool::~CTaskPool() {
    PELLUM_CHECK(PRE, instance != 0);
    for (std::size_t i = 1; i < records_.size(); ++i) {
        long index;
        pellum::queue(taskqueue_).take(&index, PELLUM_FOR_EVER);
    }
    port::stop_terminator();
    CResourcePool::Instance()->ObjectReturn(lock_);
    CQueuePool::Instance()->Return(taskqueue_);
    delete[] taskqueuearray_;
    delete_stack(records_[0].stack);
    delete[] records_.data();
    instance = nullptr;
}

TASK CTaskPool::Spawn(const char* label, int priority, std::size_t stackSize, void (*entry)(),
                      void* argument, bool fpu, TASK* task) {
    return SpawnPrivate(label, pellum::profile.kernel_priority(priority), nullptr, stackSize, entry,
                        argument, fpu, task);
}

// Every thread keeps its floating-point registers, whatever it says: library code uses them.
TASK CTaskPool::SpawnPrivate(const char* label, int priority, void* stack, std::size_t stackSize,
                             void (*entry)(), void* argument, bool, TASK* task) {
    long index;
    if (std::strcmp(label, idle_label) == 0) return 0;
    if (!pellum::queue(taskqueue_).take(&index)) return 0;

    Record& record = records_[static_cast<std::size_t>(index)];
    record.ownStack = stack == nullptr;
    record.stackSize = record.ownStack ? pellum::profile.stack.size(stackSize) : stackSize;
    record.stack = record.ownStack ? new_stack(record.stackSize) : stack;
    PELLUM_CHECK_TEXT(ASSERT, "entry->stack != 0", record.stack != nullptr);
    record.name(label);
    record.priority = priority;
    record.task = port::create({.name = record.label,
                                .priority = priority,
                                .stack = {static_cast<std::byte*>(record.stack), record.stackSize},
                                .entry = entry,
                                .argument = argument});
    if (record.task == 0) {
        recycle(record);
        return 0;
    }
    watermark_ = std::max(watermark_, records_.size() - pellumQueueCount(taskqueue_));
    record.used = record.alive = true;
    const TASK created = record.task; // the task may have ended before this returns
    if (task != nullptr) *task = created;
    port::run(created);
    return created;
}

void CTaskPool::recycle(Record& record) {
    if (record.ownStack) delete_stack(record.stack);
    record = {};
    const long index = &record - records_.data();
    pellum::queue(taskqueue_).put(&index);
}

/// Called by the terminator.
void CTaskPool::ended(TASK task) {
    const CScopedLock guard(instance->lock_);
    Record* const record = instance->find(task);
    PELLUM_CHECK_TEXT(ASSERT, "index < p->maxtask", record != nullptr, return );
    instance->recycle(*record);
    ++instance->exchanged_;
}

int CTaskPool::Terminate(TASK task) {
    const bool oneself = task == 0 || task == port::self();
    {
        const CScopedLock guard(lock_);
        Record* const record = find(oneself ? port::self() : task);
        if ((record == nullptr || record == records_.data()) && !oneself) return -1;
        if (record != nullptr) record->alive = false;
        if (!oneself && port::terminate(task, leave_waits)) {
            recycle(*record);
            ++exchanged_;
        }
    }
    if (oneself) port::end_self();
    return 0;
}

CTaskPool::Record* CTaskPool::find(TASK task) const {
    if (task == 0) task = port::self();
    for (Record& record : records_)
        if (record.used && record.task == task) return &record;
    return nullptr;
}

int CTaskPool::IsAlive(TASK task) const {
    const CScopedLock guard(lock_);
    const Record* const record = find(task);
    return record != nullptr && record->alive;
}

const char* CTaskPool::LabelGet(TASK task) const {
    const CScopedLock guard(lock_);
    const Record* const record = find(task);
    return record != nullptr ? record->label : nullptr;
}

// For the report of an exception, too, when whoever holds the lock won't give it back.
const char* CTaskPool::AbsoluteLabelGet(TASK task) const {
    if (task == 0) return idle_label;
    const Record* const record = find(task);
    return record != nullptr ? record->label : nullptr;
}

void CTaskPool::WaitTillDie(TASK task) const {
    const int millisecond = static_cast<int>(1000 / pellum::profile.time_unit_us);
    while (LabelGet(task) != nullptr)
        port::sleep(millisecond);
}

std::size_t CTaskPool::Running() const {
    return records_.size() - 1 - pellumQueueCount(taskqueue_);
}

void* CTaskPool::InqTaskArg(TASK task) { return port::argument(task); }

int CTaskPool::PriorityGet(TASK task) {
    return pellum::profile.reported_priority(port::priority(task));
}

void CTaskPool::List(PellumPrinter printer, const char* title, bool delimit) const {
    if (printer == nullptr) return;
    if (delimit) StringDelimiter(printer, title);
    port::print_titles(printer);
    for (const Record& record : records_) {
        const CScopedLock guard(lock_); // the task's thread stays until its row is printed
        if (record.used)
            port::print_thread(printer,
                               {.task = record.task,
                                .priority = record.priority,
                                .stack = {static_cast<std::byte*>(record.stack), record.stackSize},
                                .name = record.label});
    }
    if (delimit) StringDelimiter(printer, nullptr);
}

void CTaskPool::RTOSStats(bool verbose, PellumPrinter printer, const char* title) const {
    if (printer == nullptr || !pellum::profile.strict) return;
    StringDelimiter(printer, title);
    const auto label = [](TASK task) {
        const char* const name = instance->AbsoluteLabelGet(task);
        return name != nullptr ? name : "";
    };
    const auto priority = [](TASK task) {
        constexpr int unknown = 127;
        const Record* const record = task != 0 ? instance->find(task) : nullptr;
        return record != nullptr ? record->priority : unknown;
    };
    port::report_time(printer, verbose, label, priority);
    StringDelimiter(printer, nullptr);
}

int CTaskPool::Info() const {
    const PellumPrinter print = Outputter();
    const auto total = static_cast<int>(records_.size());
    const auto free = static_cast<int>(pellumQueueCount(taskqueue_));
    CObject::Info();
    print("  pool = %d\n", total);
    print("  in-use = %d, watermark = %d\n", total - free, static_cast<int>(watermark_));
    print("  free = %d\n", free);
    print("  exchanged = %d\n", static_cast<int>(exchanged_));
    List(print, nullptr, false);
    return 0;
}
