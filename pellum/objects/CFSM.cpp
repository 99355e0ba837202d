#include "pellum/objects/CFSM.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CObjectTree.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

CFSM* CFSM::instance = nullptr;

namespace {

constexpr std::uint32_t CFSM_SIGNATURE = 0x12483579;

struct Event {
    int id;
    CFSM::Callback callback;
};

struct Record {
    int result;
    int event;
    const sCFSMElem* from;
    const sCFSMElem* transition; ///< null: the state had none for the event
};

/// An array whose size is a power of two, so that running counts index it.
template <typename T>
class Ring {
  public:
    explicit Ring(std::uint32_t size) : entries_(new (std::nothrow) T[size]), mask_(size - 1) {}
    ~Ring() { delete[] entries_; }
    Ring(const Ring&) = delete;
    Ring& operator=(const Ring&) = delete;

    bool exists() const { return entries_ != nullptr; }
    std::uint32_t size() const { return mask_ + 1; }
    T& operator[](std::uint64_t count) const { return entries_[count & mask_]; }

  private:
    T* entries_;
    std::uint32_t mask_;
};

/// A state's transitions follow it.
const sCFSMElem* next_transition(const sCFSMElem* entry) {
    return entry[1].type == eCFSMElem::transition ? entry + 1 : nullptr;
}

template <typename Test>
const sCFSMElem* find_transition(const sCFSMElem& state, Test test) {
    const sCFSMElem* at = next_transition(&state);
    while (at != nullptr && !test(*at))
        at = next_transition(at);
    return at;
}

/// The first entry of this type and id behind `at`.
const sCFSMElem* find(const sCFSMElem* at, eCFSMElem type, std::intptr_t id) {
    while (at->type != eCFSMElem::end) {
        ++at;
        if (at->type == type && at->id == id) return at;
    }
    return nullptr;
}

} // namespace

struct CFSM::Machine {
    char name[CObject::nameSize] = {}; // first: a handle prints as its name
    std::uint32_t signature = CFSM_SIGNATURE;
    int debugLevel;
    const sCFSMElem* table;
    const sCFSMElem* state;
    int initial;
    void* context;
    Machine* next = nullptr;

    Ring<Event> events;
    std::uint64_t first = 0; ///< the oldest event; while it runs it keeps its place
    std::uint64_t last = 0;
    unsigned running = 0; ///< events: 0 or 1
    bool busy = false;    ///< with a transition: new events wait
    int repeat = 0;

    Ring<Record> history;
    std::uint64_t recorded = 0;

    Machine(const sCFSMElem* its_table, void* its_context, int initialState,
            std::size_t eventQueueSize, std::size_t historySize, int level)
        : debugLevel(level), table(its_table),
          state(find(its_table, eCFSMElem::state, initialState)), initial(initialState),
          context(its_context), events(MGB2(static_cast<int>(eventQueueSize))),
          history(pellum::profile.state_history ? MGB2(static_cast<int>(historySize)) : 1) {}

    const char* event_name(int event) const {
        const sCFSMElem* const entry = find(table, eCFSMElem::transition, event);
        return entry != nullptr ? entry->name : "UNKNOWN";
    }
    void record(const Record& what) { history[recorded++] = what; }
};

CFSM::Machine& CFSM::Valid(void* h) {
    PELLUM_CHECK(PRE, h);
    PELLUM_CHECK_TEXT(PRE, "h->signature == CFSM_SIGNATURE", IsFSM(h));
    return *static_cast<Machine*>(h);
}

bool CFSM::IsFSM(const void* p) {
    return static_cast<const Machine*>(p)->signature == CFSM_SIGNATURE;
}

CFSM::CFSM(const char* name, CObject* parent) : CObject(name, parent) {
    mutex_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, mutex_ != (PELLUMMUTEX)0);
    instance = this;
}

CFSM::~CFSM() {
    PELLUM_CHECK(ASSERT, list_ == 0, (void)0);
    CResourcePool::Instance()->ObjectReturn(mutex_);
    instance = nullptr;
}

// --- the list --------------------------------------------------------------------------------

/// Whoever writes a table wrong learns what is wrong.
bool CFSM::Check(const sCFSMElem* table) const {
    const sCFSMElem* state = nullptr;
    for (const sCFSMElem* at = table + 1; at->type != eCFSMElem::end; ++at) {
        if (at->type == eCFSMElem::state) {
            state = at;
            if (find(at, eCFSMElem::state, at->id) == nullptr) continue;
            PELLUM_ERROR(debugLevel_, "The  [%d, %s] is duplicated.", at->id, at->name);
            return false;
        }
        if (at->type != eCFSMElem::transition || state == nullptr) {
            PELLUM_ERROR(debugLevel_, "Invalid entry type [%d].", static_cast<int>(at->type));
            return false;
        }
        const auto next = static_cast<int>(at->next);
        const auto same = [=](const sCFSMElem& it) { return it.id == at->id && it.next == next; };
        if (find_transition(*at, same) != nullptr) {
            PELLUM_ERROR(debugLevel_, "The  [%d, %s] -> [%d, %s] transition is duplicated.",
                         state->id, state->name, next, at->nextName);
            return false;
        }
        if (find(table, eCFSMElem::state, next) == nullptr) {
            PELLUM_ERROR(debugLevel_,
                         "The transition's destination [%d, %s] -> [%d, %s] is invalid.", state->id,
                         state->name, next, at->nextName);
            return false;
        }
    }
    return true;
}

void* CFSM::Create(const sCFSMElem* table, void* context, int initialState,
                   std::size_t eventQueueSize, std::size_t historySize, int debugLevel) {
    return Create(table, table != nullptr ? table->name : nullptr, context, initialState,
                  eventQueueSize, historySize, debugLevel);
}

void* CFSM::Create(const sCFSMElem* table, const char* name, void* context, int initialState,
                   std::size_t eventQueueSize, std::size_t historySize, int debugLevel) {
    PELLUM_ENTER(debugLevel_, "%s", NameGet());
    if (table == nullptr || table->type != eCFSMElem::header || !Check(table)) return nullptr;
    auto* machine = new (std::nothrow)
        Machine(table, context, initialState, eventQueueSize, historySize, debugLevel);
    if (machine == nullptr) return nullptr;
    if (machine->state == nullptr)
        PELLUM_ERROR(debugLevel_, "The initial state [%d] is invalid.", initialState);
    if (machine->state == nullptr || !machine->events.exists() || !machine->history.exists()) {
        delete machine;
        return nullptr;
    }
    std::strncpy(machine->name, name, sizeof(machine->name) - 1);
    {
        const CScopedLock guard(mutex_);
        machine->next = list_;
        list_ = machine;
    }
    PELLUM_EXIT(debugLevel_, "%p", static_cast<void*>(machine));
    return machine;
}

void CFSM::Delete(void* h) {
    Machine& machine = Valid(h);
    {
        const CObjectTree::Guard tree; // whoever holds it may be describing the machine
        const CScopedLock guard(mutex_);
        Machine** at = &list_;
        while (*at != &machine)
            at = &(*at)->next;
        *at = machine.next;
    }
    machine.signature = 0;
    if (!machine.busy) delete &machine;
}

std::size_t CFSM::TotGet() const {
    std::size_t count = 0;
    for (const Machine* at = list_; at != nullptr; at = at->next)
        ++count;
    return count;
}

void* CFSM::FSMByIndexGet(int i) const {
    if (i < 0) return nullptr;
    Machine* at = list_;
    for (; at != nullptr && i > 0; --i)
        at = at->next;
    return at;
}

void* CFSM::FSMByNameGet(const char* name) const {
    Machine* at = list_;
    while (at != nullptr && std::strcmp(at->table->name, name) != 0)
        at = at->next;
    return at;
}

int CFSM::Info() const {
    const PellumPrinter print = Outputter();
    int result = CObject::Info();
    int place = 0;
    for (Machine* at = list_; at != nullptr; at = at->next)
        result = print("  [%03d] %p - %s - state: %s\n", place++, static_cast<void*>(&Valid(at)),
                       at->table->name, at->state->name);
    return result;
}

// --- running ---------------------------------------------------------------------------------

int CFSM::PostCallback(void* h, int event, Callback callback) {
    Machine& it = Valid(h);
    const int level = it.debugLevel;
    PELLUM_ENTER(level, " %s: event=%d [%s] cb %s", it.name, event, it.event_name(event),
                 callback != nullptr ? "YES" : "NO");
    const int rc = it.last - it.first < it.events.size() ? 0 : -1;
    if (rc == 0) it.events[it.last++] = {event, callback};
    if (it.busy) return rc;
    QueueProcess(it);
    PELLUM_EXIT(level, " %d [%#x]", rc, static_cast<unsigned>(rc));
    return rc;
}

/// Also sees to it that an instance which has deleted itself goes.
void CFSM::QueueProcess(Machine& it) {
    it.busy = true;
    while (IsFSM(&it) && it.first != it.last) {
        const Event next = it.events[it.first];
        it.running = 1;
        const int result = EventProcess(it, next.id);
        if (next.callback != nullptr) next.callback(it.context, result);
        it.running = 0;
        ++it.first;
    }
    it.busy = false;
    if (!IsFSM(&it)) delete &it;
}

int CFSM::EventProcess(Machine& it, int event) {
    PELLUM_TRACE(it.debugLevel, " %s: event (%d, %s)", it.name, event, it.event_name(event));
    const sCFSMElem* const transition =
        find_transition(*it.state, [=](const sCFSMElem& at) { return at.id == event; });
    int result = CFSM_INVALID;
    if (transition != nullptr) {
        result = TransitionProcess(it, *transition);
    } else {
        it.record({result, event, it.state, nullptr});
        it.repeat = 0;
    }
    PELLUM_TRACE(it.debugLevel, " %s: event (%d, %s), rc = %d [%#x]", it.name, event,
                 it.event_name(event), result, static_cast<unsigned>(result));
    return result;
}

int CFSM::TransitionProcess(Machine& it, const sCFSMElem& transition) {
    static constexpr const char* failures[] = {"", "", "STATUS EXITING FAILED", "ACTION FAILED",
                                               "STATUS ENTERING FAILED"};
    const sCFSMElem& from = *it.state;
    const sCFSMElem& to = *find(it.table, eCFSMElem::state, transition.next);
    const int repeat = from.id == to.id ? it.repeat + 1 : 0;

    int result = CFSM_DONE;
    if (from.exit != nullptr && from.exit(it.context, repeat) != 0)
        result = CFSM_EXIT_FAILED;
    else if (transition.action != nullptr && transition.action(it.context) != 0)
        result = CFSM_ACTION_FAILED;
    else if (to.enter != nullptr && to.enter(it.context, repeat) != 0)
        result = CFSM_ENTER_FAILED;

    if (result == CFSM_DONE) {
        it.state = &to;
        PELLUM_MESSAGE(it.debugLevel, "%s: (%d, %s): [%d, %s]->[%d, %s]", it.name, transition.id,
                       transition.name, from.id, from.name, to.id, to.name);
    } else {
        PELLUM_ERROR(it.debugLevel, "%s: %s (%d, %s): [%d, %s]->[%d, %s]", it.name,
                     failures[result], transition.id, transition.name, from.id, from.name, to.id,
                     to.name);
    }
    it.record({result, transition.id, &from, &transition});
    it.repeat = repeat;
    return result;
}

int CFSM::Set(void* h, int stateId) {
    Machine& it = Valid(h);
    const sCFSMElem* const transition =
        find_transition(*it.state, [=](const sCFSMElem& at) { return at.next == stateId; });
    if (transition == nullptr) return CFSM_INVALID;
    const bool nested = std::exchange(it.busy, true);
    const int result = TransitionProcess(it, *transition);
    if (!nested) QueueProcess(it);
    return result;
}

void CFSM::Reset(void* h) {
    Machine& it = Valid(h);
    PELLUM_ENTER(it.debugLevel, "%s", it.name);
    it.state = find(it.table, eCFSMElem::state, it.initial);
    it.last = it.first + it.running;
    it.recorded = 0;
}

// --- what it is like -------------------------------------------------------------------------

int CFSM::Get(void* h) { return Valid(h).state->id; }
const char* CFSM::GetLabel(void* h) { return Valid(h).state->name; }
const char* CFSM::NameGet(void* h) { return Valid(h).name; }
int CFSM::DebugLevelGet(void* h) { return Valid(h).debugLevel; }
int CFSM::DebugLevelSet(void* h, int level) { return std::exchange(Valid(h).debugLevel, level); }

int CFSM::Log(void* h, PellumPrinter print) {
    static constexpr const char* results[] = {"SUCC", "INVALID", "EXIT", "ACTION", "ENTER"};
    const Machine& it = Valid(h);
    if (!pellum::profile.state_history) return 0;
    const std::uint64_t shown = std::min<std::uint64_t>(it.recorded, it.history.size());
    if (shown == 0) {
        print("  %s : There no state transitions\n", it.name);
        return 0;
    }
    print("  %s [%p]: Last %zu transitions [total = %zu]:\n", it.name, h,
          static_cast<std::size_t>(shown), static_cast<std::size_t>(it.recorded));
    for (std::uint64_t number = it.recorded; number > it.recorded - shown; --number) {
        const Record& at = it.history[number - 1];
        const auto ordinal = static_cast<unsigned>(number);
        if (at.transition == nullptr)
            print("   %6u : [P:%d, %s] -- [T:%d] -> ERROR: WRONG EVENT\n", ordinal, at.from->id,
                  at.from->name, at.event);
        else if (at.result == CFSM_DONE)
            print("   %6u : [P:%d, %s] -- [T:%d, %s] -> [S:%d, %s]\n", ordinal, at.from->id,
                  at.from->name, at.event, at.transition->name,
                  static_cast<int>(at.transition->next), at.transition->nextName);
        else
            print("   %6u : [P:%d, %s] -- [T:%d, %s] -> ERROR: %s\n", ordinal, at.from->id,
                  at.from->name, at.event, at.transition->name, results[at.result]);
    }
    return static_cast<int>(shown);
}
