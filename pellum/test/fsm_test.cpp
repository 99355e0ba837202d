/*
 * Drives state machines built from tables of rows and checks the order of their callbacks, their
 * results, their history and the refusal of wrong tables. The functions in a table write into a
 * trace in the context object, so one string shows the whole path of an event. run_engine() owns
 * the engine within a firmware run; run_lamp() adds one machine and brings it to ON before the
 * test's body. A machine is deleted before its engine, and both before the run counts its memory.
 */
#include "pellum/objects/CFSM.h"

#include "pellum/objects/CLogger.h"
#include "pellum/objects/machine_rows.h"
#include "pellum/profile.h"
#include "pellum/test/firmware.h"

#include <functional>
#include <gmock/gmock.h>

namespace {

using pellum::test::log;
using pellum::test::run;
using pellum::test::stop_of;
using testing::HasSubstr;

enum State { OFF, ON, BROKEN };
enum Event { PRESS, AGAIN, BREAK, UNKNOWN };

/// What the actions of the table below do and leave behind.
struct Lamp {
    // x, a and e mark exit, action and enter; the number is how often the state has followed
    // itself, and = gives the result told to the callback. "x1ae1=0 " is one repeat that went
    // well.
    std::string trace;
    std::function<void()> on_again = [] {}; ///< once
    int exit_result = 0, action_result = 0, enter_result = 0;
    void* machine = nullptr;
};

int leave(void* context, int repeat) {
    auto& lamp = *static_cast<Lamp*>(context);
    lamp.trace += "x" + std::to_string(repeat);
    return lamp.exit_result;
}
int enter(void* context, int repeat) {
    auto& lamp = *static_cast<Lamp*>(context);
    lamp.trace += "e" + std::to_string(repeat);
    return lamp.enter_result;
}
int again(void* context) {
    auto& lamp = *static_cast<Lamp*>(context);
    lamp.trace += "a";
    // The function is taken out before it is called, so an AGAIN that it posts itself finds an
    // empty one and does not start it over.
    std::exchange(lamp.on_again, [] {})();
    return lamp.action_result;
}
void tell(void* context, int result) {
    static_cast<Lamp*>(context)->trace += "=" + std::to_string(result) + " ";
}

// Transitions belong to the state row above them, and the first row that fits an event wins: PRESS
// in ON leads to OFF. OFF and BROKEN have no functions, so entering or leaving them puts nothing
// into the trace.
constexpr sCFSMElem table[] = {
    sCFSMElem::Header("LAMP"),
    sCFSMElem::State(OFF, "OFF"),
    sCFSMElem::Transition(PRESS, "PRESS", ON, "SHINING"), // words of its own for the state
    sCFSMElem::State(ON, "ON", enter, leave),
    sCFSMElem::Transition(AGAIN, "AGAIN", ON, "ON", again),
    sCFSMElem::Transition(PRESS, "PRESS", OFF, "OFF"),
    sCFSMElem::Transition(PRESS, "PRESS", BROKEN, "BROKEN"), // never taken
    sCFSMElem::State(BROKEN, "BROKEN"),
    sCFSMElem::End(),
};

void run_engine(const std::function<void(CFSM&)>& body) {
    run([&] {
        auto* const engine = new CFSM("FSMMan", nullptr);
        body(*engine);
        delete engine;
    });
}

// The machine keeps 4 records of history. The queue's places include the event being worked on, so
// 1 is enough for tests whose actions post nothing.
void run_lamp(std::size_t queue, const std::function<void(Lamp&)>& body) {
    run_engine([&](CFSM& engine) {
        Lamp lamp;
        lamp.machine = engine.Create(table, "LAMP1", &lamp, OFF, queue, 4, 10);
        EXPECT_EQ(CFSM::PostCallback(lamp.machine, PRESS, nullptr), 0);
        // OFF has no exit function and the transition no action, so only the enter of ON shows.
        // Its count is 0 because another state came before, and without a callback no result
        // follows.
        EXPECT_EQ(lamp.trace, "e0");
        lamp.trace.clear();
        body(lamp);
        engine.Delete(lamp.machine);
    });
}

TEST(StateMachine, CountsHowOftenAStateFollowsItself) {
    run_lamp(1, [](Lamp& lamp) {
        for (const Event event : {AGAIN, AGAIN, AGAIN, UNKNOWN, AGAIN, PRESS})
            CFSM::PostCallback(lamp.machine, event, tell);
        // Three AGAINs count 1, 2, 3. UNKNOWN has no row: it gives 1, runs no step and ends the
        // series, so the next AGAIN counts 1 again. PRESS leaves for another state and shows 0.
        EXPECT_EQ(lamp.trace, "x1ae1=0 x2ae2=0 x3ae3=0 =1 x1ae1=0 x0=0 ");
        EXPECT_EQ(CFSM::Get(lamp.machine), OFF);
        EXPECT_STREQ(CFSM::GetLabel(lamp.machine), "OFF");
    });
}

TEST(StateMachine, AFailedStepEndsTheTransitionAndTheStateStays) {
    run_lamp(1, [](Lamp& lamp) {
        lamp.enter_result = 5;
        CFSM::PostCallback(lamp.machine, AGAIN, tell);
        lamp.action_result = 5;
        CFSM::PostCallback(lamp.machine, AGAIN, tell);
        lamp.exit_result = 5;
        log().clear();
        CFSM::PostCallback(lamp.machine, PRESS, tell);
        // The callback hears which step failed, not the 5 that the step returned: 4 for enter, 3
        // for action, 2 for exit. The second AGAIN shows x2, so a repeat counts even when its
        // enter has failed.
        EXPECT_EQ(lamp.trace, "x1ae1=4 x2a=3 x0=2 ");
        EXPECT_EQ(CFSM::Get(lamp.machine), ON);
        EXPECT_THAT(log(),
                    HasSubstr(": LAMP1: STATUS EXITING FAILED (0, PRESS): [1, ON]->[0, OFF]"));

        log().clear();
        const int records = CFSM::Log(lamp.machine, CLogger::Print);
        if (!pellum::profile.state_history) {
            EXPECT_EQ(records, 0);
            EXPECT_EQ(log(), "");
            return;
        }
        EXPECT_EQ(records, 4);
        // The newest record comes first. Number 1 is the PRESS from run_lamp(), where the state
        // bears the transition's own word, SHINING.
        EXPECT_THAT(log(), HasSubstr("Last 4 transitions [total = 4]:\n"
                                     "        4 : [P:1, ON] -- [T:0, PRESS] -> ERROR: EXIT\n"
                                     "        3 : [P:1, ON] -- [T:1, AGAIN] -> ERROR: ACTION\n"
                                     "        2 : [P:1, ON] -- [T:1, AGAIN] -> ERROR: ENTER\n"
                                     "        1 : [P:0, OFF] -- [T:0, PRESS] -> [S:1, SHINING]\n"));
        // A fifth record pushes out the first: the total rises to 5 while 4 remain. UNKNOWN
        // appears as a bare 3, since no row gives it a word.
        CFSM::PostCallback(lamp.machine, UNKNOWN, nullptr);
        log().clear();
        EXPECT_EQ(CFSM::Log(lamp.machine, CLogger::Print), 4) << "no more are kept";
        EXPECT_THAT(log(), HasSubstr("[total = 5]:\n"
                                     "        5 : [P:1, ON] -- [T:3] -> ERROR: WRONG EVENT\n"));
    });
}

TEST(StateMachine, EventsFromItsActionsWaitForTheTransitionsEnd) {
    // A queue of 5 behaves as one of 8: the running AGAIN takes one place, seven more events fit
    // and the next is refused with -1.
    run_lamp(5, [](Lamp& lamp) {
        lamp.on_again = [&] {
            for (int i = 0; i < 7; ++i)
                EXPECT_EQ(CFSM::PostCallback(lamp.machine, UNKNOWN, tell), 0);
            EXPECT_EQ(CFSM::PostCallback(lamp.machine, UNKNOWN, tell), -1) << "one of 8 runs";
            lamp.trace += "|";
        };
        CFSM::PostCallback(lamp.machine, AGAIN, tell);
        EXPECT_EQ(lamp.trace, "x1a|e1=0 =1 =1 =1 =1 =1 =1 =1 ");

        lamp.trace.clear();
        lamp.on_again = [&] { CFSM::PostCallback(lamp.machine, PRESS, tell); };
        EXPECT_EQ(CFSM::Set(lamp.machine, ON), 0);
        // Set() looks for a transition from the current state to the wanted one, here AGAIN, and
        // runs it with all its steps. It has no callback, hence no = after e1. The PRESS posted by
        // the action is worked off before Set() returns.
        EXPECT_EQ(lamp.trace, "x1ae1x0=0 ");
        EXPECT_EQ(CFSM::Set(lamp.machine, BROKEN), 1) << "no way from here";
        EXPECT_EQ(CFSM::Get(lamp.machine), OFF);
    });
}

TEST(StateMachine, AResetFromAnActionForgetsWhatWaitsAndKeepsTheCount) {
    run_lamp(2, [](Lamp& lamp) {
        lamp.on_again = [&] {
            EXPECT_EQ(CFSM::PostCallback(lamp.machine, UNKNOWN, tell), 0);
            CFSM::Reset(lamp.machine);
            EXPECT_EQ(CFSM::Get(lamp.machine), OFF);
            // Reset has thrown UNKNOWN out, which makes room for one event. The second is refused
            // because the running AGAIN still holds the other of the two places.
            EXPECT_EQ(CFSM::PostCallback(lamp.machine, AGAIN, tell), 0);
            EXPECT_EQ(CFSM::PostCallback(lamp.machine, AGAIN, tell), -1);
        };
        CFSM::PostCallback(lamp.machine, AGAIN, tell);
        // The transition under way still ends in ON, although Get() said OFF right after the
        // reset. So the waiting AGAIN finds its row, and with x2 it goes on counting. UNKNOWN
        // leaves no =1.
        EXPECT_EQ(lamp.trace, "x1ae1=0 x2ae2=0 ");
        EXPECT_EQ(CFSM::PostCallback(lamp.machine, AGAIN, tell), 0);
    });
}

TEST(StateMachine, MayBeDeletedByItsOwnCallback) {
    run_engine([](CFSM& engine) {
        struct Owner {
            CFSM& engine;
            void* machine;
        } owner{engine, nullptr};
        // The table's functions take their context for a Lamp, which an Owner is not. That does no
        // harm in BROKEN, where no function can run.
        owner.machine = engine.Create(table, &owner, BROKEN, 4, 4, 10);
        CFSM::PostCallback(owner.machine, UNKNOWN, [](void* context, int) {
            auto& it = *static_cast<Owner*>(context);
            // This event waits behind the running callback, and Delete must drop it: its own
            // callback would report a failure.
            CFSM::PostCallback(it.machine, UNKNOWN, [](void*, int) { ADD_FAILURE(); });
            it.engine.Delete(it.machine);
            EXPECT_EQ(it.engine.TotGet(), 0u);
        });
    });
}

TEST(StateMachine, InstancesAreFoundTheNewestFirst) {
    run_engine([](CFSM& engine) {
        void* const first = engine.Create(table, "FIRST", nullptr, OFF, 1, 1, 10);
        void* const second = engine.Create(table, nullptr, BROKEN, 1, 1, 10);
        EXPECT_EQ(engine.TotGet(), 2u);
        EXPECT_EQ(engine.FSMByIndexGet(0), second);
        EXPECT_EQ(engine.FSMByIndexGet(1), first);
        EXPECT_EQ(engine.FSMByIndexGet(2), nullptr);
        // The search goes by the name in the table's header and not by the instance's, so both
        // machines match and the newest is found. "FIRST" is an instance's name and finds nothing.
        EXPECT_EQ(engine.FSMByNameGet("LAMP"), second) << "that is what the table is called";
        EXPECT_EQ(engine.FSMByNameGet("FIRST"), nullptr);
        EXPECT_STREQ(CFSM::NameGet(first), "FIRST");
        EXPECT_TRUE(CFSM::IsFSM(first));
        EXPECT_FALSE(CFSM::IsFSM(&engine));
        log().clear();
        static_cast<CObject&>(engine).Info(CLogger::Print);
        EXPECT_THAT(log(), testing::ContainsRegex("  \\[000\\] 0x.* - LAMP - state: BROKEN\n"
                                                  "  \\[001\\] 0x.* - LAMP - state: OFF\n"));
        engine.Delete(first);
        engine.Delete(second);
    });
}

TEST(StateMachine, WhatIsNoneStopsTheImage) {
    EXPECT_EQ(stop_of([] {
                  // Zeroed bytes don't carry the signature. The stop is expected whatever the
                  // profile says, unlike the faults that only strict images check.
                  const char other[64] = {};
                  CFSM::Get(const_cast<char*>(other));
              }),
              "h->signature == CFSM_SIGNATURE");
}

struct Door {
    enum class State { SHUT, OPEN };
    enum Event { PUSH, PULL };

    void Creak() { trace += "c"; }
    void Draught() { trace += "d"; }
    // As an action, true becomes 1 and fails the transition; false becomes 0 and lets it pass.
    int Lock() const { return locked; }

    static const sCFSMElem table[];
    std::string trace;
    bool locked = false;
};
void knock(Door& door) { door.trace += "k"; }

// Rows take member functions with or without a result, and free functions that get the context by
// reference. With constinit the build fails if the table can't be made at compile time.
constinit const sCFSMElem Door::table[] = {
    sCFSMElem::Header("DOOR"),
    fsm::state<State::SHUT, &Door::Creak>,
    fsm::on<PUSH, State::OPEN, &Door::Lock>,
    fsm::on<PULL, State::SHUT, knock>,
    fsm::state_once<State::OPEN, &Door::Draught>,
    fsm::on<PUSH, State::OPEN>,
    fsm::on<PULL, State::SHUT>,
    sCFSMElem::End(),
};

TEST(StateMachine, RowsTakeTheirWordsFromEnumeratorsAndActionsFromTheContext) {
    run_engine([](CFSM& engine) {
        Door door;
        door.locked = true;
        void* const machine = engine.Create(Door::table, &door, 0, 4, 4, 10);
        const auto post = [&](Door::Event event) { CFSM::PostCallback(machine, event, nullptr); };
        post(Door::PULL);
        log().clear();
        post(Door::PUSH);
        EXPECT_THAT(log(), HasSubstr("DOOR: ACTION FAILED (0, PUSH): [0, SHUT]->[1, OPEN]"));
        door.locked = false;
        for (const Door::Event event : {Door::PUSH, Door::PUSH, Door::PULL})
            post(event);
        // PULL in SHUT gives k and then c, as state runs its function on a repeat too. The locked
        // PUSH leaves nothing. Then PUSH gives d, the second PUSH nothing because of state_once,
        // and PULL c.
        EXPECT_EQ(door.trace, "kcdc");
        engine.Delete(machine);
    });
}

TEST(StateMachine, WrongTablesAreRefusedWithTheReason) {
    using Elem = sCFSMElem;
    static constexpr Elem header = Elem::Header("WRONG"), end = Elem::End();
    static constexpr Elem a = Elem::State(1, "A"), b = Elem::State(2, "B");
    static constexpr Elem to_b = Elem::Transition(7, "GO", 2, "B");
    static constexpr Elem no_header[] = {a, end};
    static constexpr Elem twice[] = {header, a, b, Elem::State(1, "A2"), end};
    // Same event and same destination make a duplicate. The lamp's table has PRESS twice with
    // different destinations, and that is accepted.
    static constexpr Elem same[] = {header, a, to_b, to_b, b, end};
    static constexpr Elem nowhere[] = {header, a, Elem::Transition(7, "GO", 3, "C"), end};
    static constexpr Elem early[] = {header, to_b, b, end};
    static constexpr Elem right[] = {header, a, to_b, b, end};
    const struct {
        const Elem* table;
        const char* reason;
    } cases[] = {
        {nullptr, ""},
        {no_header, ""},
        {twice, "The  [1, A] is duplicated."},
        {same, "The  [1, A] -> [2, B] transition is duplicated."},
        {nowhere, "The transition's destination [1, A] -> [3, C] is invalid."},
        {early, "Invalid entry type [2]."},
        {right, "The initial state [0] is invalid."},
    };
    run_engine([&](CFSM& engine) {
        for (const auto& it : cases) {
            log().clear();
            EXPECT_EQ(engine.Create(it.table, nullptr, 0, 1, 1, 10), nullptr);
            // Any text ends with an empty one, so for the cases without a reason the refusal alone
            // is checked.
            EXPECT_THAT(log(),
                        testing::EndsWith(*it.reason != 0 ? std::string(it.reason) + "\n" : ""));
        }
        engine.DbgLevelSet(0);
        log().clear();
        // State 1 exists in this table, so the duplicate is what refuses it, now without a word at
        // level 0.
        EXPECT_EQ(engine.Create(twice, nullptr, 1, 1, 1, 10), nullptr);
        EXPECT_EQ(log(), "");
    });
}

} // namespace
