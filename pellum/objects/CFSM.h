#pragma once
// State machines from constant tables. An instance is a handle; a transition runs on the task
// that posts its event. Events that actions and callbacks post to their own instance wait
// until the transition in progress is over.
//
// Not thread-safe: each instance is used by one task.

#include "pellum/objects/CObject.h"

#include <bit>

enum class eCFSMElem : std::uint32_t { header, state, transition, end };

/// One entry of a table, which consists of a header, each state followed by its transitions, and an
/// end. Actions get the instance's context and answer 0 for success.
struct sCFSMElem {
    using Action = int (*)(void* context);
    /// `repeat` counts how often in a row the state has been left for itself.
    using StateAction = int (*)(void* context, int repeat);

    eCFSMElem type;
    alignas(8) int id; ///< of the state or the event
    const char* name;
    union {
        StateAction enter;
        std::intptr_t next; ///< the id of the state that follows
    };
    union {
        StateAction exit;
        const char* nextName; ///< for messages only
    };
    Action action;

    static constexpr sCFSMElem Header(const char* name) {
        return {eCFSMElem::header, 0, name, {nullptr}, {nullptr}, nullptr};
    }
    static constexpr sCFSMElem State(int id, const char* name, StateAction enter = nullptr,
                                     StateAction exit = nullptr) {
        return {eCFSMElem::state, id, name, {enter}, {exit}, nullptr};
    }
    static constexpr sCFSMElem Transition(int event, const char* name, int next,
                                          const char* nextName, Action action = nullptr) {
        return {eCFSMElem::transition, event, name, {.next = next}, {.nextName = nextName}, action};
    }
    static constexpr sCFSMElem End() {
        return {eCFSMElem::end, 0, "END", {nullptr}, {nullptr}, nullptr};
    }
};
static_assert(sizeof(sCFSMElem) == 48);

/// What becomes of an event; the state has changed only when it is done.
enum eCFSMResult : int {
    CFSM_DONE = 0,
    CFSM_INVALID = 1, ///< the state has no such transition
    CFSM_EXIT_FAILED = 2,
    CFSM_ACTION_FAILED = 3,
    CFSM_ENTER_FAILED = 4,
};

/// The smallest power of two that isn't below n; 2 when there is no n.
constexpr std::uint32_t MGB2(int n) {
    return n > 0 ? std::bit_ceil(static_cast<std::uint32_t>(n)) : 2;
}

class CFSM final : public CObject {
  public:
    using Callback = void (*)(void* context, int result);

    CFSM(const char* name, CObject* parent);
    ~CFSM() override; ///< without instances

    /// Null when the table is wrong, which is logged, or memory is short. Both sizes are rounded up
    /// to powers of two.
    void* Create(const sCFSMElem* table, const char* name, void* context, int initialState,
                 std::size_t eventQueueSize, std::size_t historySize, int debugLevel);
    void* Create(const sCFSMElem* table, void* context, int initialState,
                 std::size_t eventQueueSize, std::size_t historySize, int debugLevel);
    /// From one of the instance's own actions it takes effect when that is over.
    void Delete(void* h);

    // The newest first; null when there is none.
    std::size_t TotGet() const;
    void* FSMByIndexGet(int i) const;
    void* FSMByNameGet(const char* name) const; ///< by its table's name

    using CObject::Info;
    int Info() const override;

    // --- an instance ---
    /// -1: too many wait, the event is lost. The callback, unless null, gets an eCFSMResult.
    static int PostCallback(void* h, int event, Callback callback);
    /// Takes the first transition that leads to the state. Answers an eCFSMResult.
    static int Set(void* h, int stateId);
    /// Back to the initial state, without any action; events that wait are forgotten.
    static void Reset(void* h);
    static int Get(void* h); ///< the current state
    static const char* GetLabel(void* h);
    using CObject::NameGet;
    static const char* NameGet(void* h);
    static int DebugLevelGet(void* h);
    static int DebugLevelSet(void* h, int level); ///< returns the previous one
    static bool IsFSM(const void* p);
    /// Prints the latest transitions, the newest first, and returns how many.
    static int Log(void* h, PellumPrinter print);

    static CFSM* Instance() { return instance; }
    static CFSM* instance;

  private:
    struct Machine;
    static Machine& Valid(void* h);
    static int TransitionProcess(Machine& machine, const sCFSMElem& transition);
    static int EventProcess(Machine& machine, int event);
    static void QueueProcess(Machine& machine);
    bool Check(const sCFSMElem* table) const;

    Machine* list_ = nullptr;
    PELLUMMUTEX mutex_ = 0;
};
