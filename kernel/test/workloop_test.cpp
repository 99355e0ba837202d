/*
 * Drives a workloop, whose thread runs the handlers of signalled event sources by priority. The
 * tests build sources from functions, add them to a loop of priority 20 and signal them; the loop
 * gets to run once the body has become a thread and is less urgent or sleeps. Handlers write names
 * to a shared list, which shows what ran and when. Loops, sources and flags are static, because
 * the handlers capture nothing and run on the loop's thread.
 */
#include "kernel/threads/workloop.h"

#include "kernel/test/firmware.h"

#include <gmock/gmock.h>

namespace {

using kernel_test::become_thread;
using kernel_test::interrupt;
using kernel_test::run;
using kernel_test::spawn;
using testing::ElementsAre;

constexpr unsigned loop_priority = 20;

/// A source whose handler is a function of the test.
struct Source : kor_event_source {
    explicit Source(std::function<std::uint32_t()> function, std::uint8_t of_priority = 15)
        : body(std::move(function)) {
        priority = of_priority;
        // The handler gets this pointer back and casts it, so a source must not be moved or
        // copied.
        owner = this;
        handler = [](void* self) { return static_cast<Source*>(self)->body(); };
    }
    std::function<std::uint32_t()> body;
};

std::vector<std::string> calls;
auto note(const char* name) {
    return [name] {
        calls.emplace_back(name);
        return 0u;
    };
}

void start(kor_workloop& loop) {
    EXPECT_EQ(_kor_workloop_init(&loop, "loop", nullptr, 2048, loop_priority), KOR_ST_OK);
}
void signal(kor_event_source& source) { EXPECT_EQ(_kor_workloop_signal(&source), KOR_ST_OK); }

TEST(Workloop, RunsTheMostUrgentFirstAndAgainOnRequest) {
    run([] {
        static kor_workloop loop, other;
        static int left = 2;
        static Source first(note("first")), second([] {
            calls.emplace_back("second");
            // With left at 2, two calls ask for another and the third doesn't, which makes three.
            return left-- > 0 ? 1u : 0u;
        }),
            urgent(note("urgent"), 20), idle(note("idle"), 10);
        start(loop);
        for (Source* const source : {&idle, &first, &second, &urgent}) {
            // Signalled before it belongs to a loop: the signal is kept and counts once the source
            // is added.
            signal(*source);
            EXPECT_EQ(_kor_workloop_add_source(&loop, source), KOR_ST_OK);
        }
        EXPECT_EQ(_kor_workloop_add_source(&other, &first), KOR_ST_OVERLAP);
        become_thread(5);
        EXPECT_THAT(calls, ElementsAre("urgent", "first", "second", "second", "second", "idle"));

        calls.clear();
        // The loop can't run until the interrupt ends. By then both are pending, and urgent at 20
        // goes before first at 15.
        interrupt([] {
            signal(first);
            signal(urgent);
        });
        EXPECT_THAT(calls, ElementsAre("urgent", "first"));
    });
}

TEST(Workloop, ADisabledSourceIsLeftAlone) {
    run([] {
        static kor_workloop loop;
        static Source source(note("ran"));
        start(loop);
        _kor_workloop_add_source(&loop, &source);
        // Above the loop's 20, so that the loop runs only while the body sleeps.
        become_thread(loop_priority + 1);
        _kor_event_source_set_enabled(&source, false);
        EXPECT_EQ(_kor_workloop_signal(&source), KOR_ST_NOT_ACTIVE);
        _kor_event_source_set_enabled(&source, true);
        _kor_sleep(100);
        EXPECT_THAT(calls, ElementsAre()) << "the signal was refused";

        signal(source);
        // Disabling holds back a signal already accepted: it runs after enabling, whereas the one
        // above was refused for good.
        _kor_event_source_set_enabled(&source, false);
        _kor_sleep(100);
        EXPECT_THAT(calls, ElementsAre());
        _kor_event_source_set_enabled(&source, true);
        _kor_sleep(100);
        EXPECT_THAT(calls, ElementsAre("ran"));
    });
}

TEST(Workloop, HandlersMayTakeSourcesAwayAndGiveNewOnes) {
    run([] {
        static kor_workloop loop;
        static Source late(note("late"));
        static std::unique_ptr<Source> brief, gone;
        gone = std::make_unique<Source>(note("gone"));
        brief = std::make_unique<Source>([] {
            calls.emplace_back("brief");
            // This one is signalled too, but removing it takes its pending run away. That must
            // come before the reset, or the loop would keep a pointer to freed memory.
            _kor_workloop_remove_source(gone.get());
            gone.reset();
            _kor_workloop_add_source(&loop, &late);
            signal(late);
            // The running source may be removed but not destroyed here: its function is still
            // executing, so the body frees it at the end.
            _kor_workloop_remove_source(brief.get());
            return 0u;
        });
        start(loop);
        for (Source* const source : {brief.get(), gone.get()}) {
            _kor_workloop_add_source(&loop, source);
            signal(*source);
        }
        become_thread(5);
        EXPECT_THAT(calls, ElementsAre("brief", "late"));
        brief.reset();
    });
}

/// Runs the calling handler's loop until the flag is set.
void run_until(kor_workloop& loop, const bool& flag) {
    while (!flag)
        _kor_workloop_run(&loop, true);
}

TEST(Workloop, AHandlerMayRunItsOwnLoop) {
    run([] {
        static kor_workloop loop;
        static bool answered;
        static Source answer([] {
            calls.emplace_back("answer");
            answered = true;
            return 0u;
        });
        static Source other(note("other"));
        static Source question([] {
            calls.emplace_back("question");
            signal(other);
            // Runs the other source first, then sleeps until the gated function below signals the
            // answer.
            run_until(loop, answered);
            calls.emplace_back("done");
            return 0u;
        });
        start(loop);
        for (Source* const source : {&question, &answer, &other})
            _kor_workloop_add_source(&loop, source);
        signal(question);
        become_thread(5);
        // The loop sleeps inside the handler: its gate is open.
        EXPECT_EQ(KOR_workloop_run_gated(
                      [](void*) {
                          calls.emplace_back("gated");
                          signal(answer);
                          // The loop is more urgent and the body sleeps, yet the answer has to
                          // wait: the gate is still closed.
                          _kor_sleep(100);
                          calls.emplace_back("still gated");
                          return 7u;
                      },
                      nullptr, &loop),
                  7u);
        EXPECT_THAT(calls,
                    ElementsAre("question", "other", "gated", "still gated", "answer", "done"));
    });
}

/// A loop inside a handler takes signals, and what it has not run is still pending afterwards.
TEST(Workloop, ALoopInsideAHandlerForgetsNoOther) {
    run([] {
        static kor_workloop loop;
        static bool answered;
        static Source answer([] {
            answered = true;
            return 0u;
        });
        static Source question([] {
            run_until(loop, answered);
            return 0u;
        });
        static Source first([] {
            static bool again = false;
            // The 1 returned below brings another call, which ends here.
            if (again) return 0u;
            again = true;
            _kor_workloop_run(&loop, true);
            signal(question);
            // If question goes first, its inner loop must find this one still pending, or it would
            // never end.
            signal(answer);
            return 1u;
        });
        start(loop);
        for (Source* const source : {&question, &answer, &first})
            _kor_workloop_add_source(&loop, source);
        signal(first);
        become_thread(5);
        EXPECT_TRUE(answered);
    });
}

TEST(Workloop, AGatedFunctionWaitsWithTheGateOpen) {
    run([] {
        static kor_workloop loop;
        static bool acknowledged;
        static Source source(note("handler"));
        start(loop);
        _kor_workloop_add_source(&loop, &source);
        become_thread(5);
        spawn(10, [] {
            _kor_workloop_enter(&loop);
            // Entered twice, so it takes two leaves to open the gate.
            _kor_workloop_enter(&loop);
            signal(source);
            // The loop is more urgent but can't call the handler while the gate is held.
            EXPECT_THAT(calls, ElementsAre());
            // Opens the gate completely despite the two entries, lets the handler run, and holds
            // it twice again on return.
            _kor_workloop_sleep(
                &acknowledged, [] { return acknowledged; }, &loop);
            EXPECT_TRUE(KOR_workloop_in_gate(&loop));
            EXPECT_THAT(calls, ElementsAre("handler"));
            _kor_workloop_leave(&loop);
            EXPECT_TRUE(KOR_workloop_in_gate(&loop));
            _kor_workloop_leave(&loop);
            EXPECT_FALSE(KOR_workloop_in_gate(&loop));
            calls.emplace_back("acknowledged");
        });
        interrupt([] {
            // The sleeper tests this flag when woken; a wakeup alone wouldn't end its sleep.
            acknowledged = true;
            _kor_thread_wakeup(&acknowledged);
        });
        EXPECT_THAT(calls, ElementsAre("handler", "acknowledged"));
    });
}

TEST(Workloop, CountsTheTimeOfItsHandlers) {
    run([] {
        static kor_workloop loop;
        static kor_event_statistics statistics{};
        static Source source([] {
            _kor_sleep(1000);
            return 0u;
        });
        source.statistics = &statistics;
        start(loop);
        _kor_workloop_add_source(&loop, &source);
        become_thread(5);
        for (int i = 0; i < 3; ++i) {
            signal(source);
            // 2000 gives the handler's 1000 time to end, so each signal gets a call of its own,
            // and three calls make the total of 3000.
            _kor_sleep(2000);
        }
        EXPECT_EQ(statistics.calls, 3u);
        EXPECT_NEAR(statistics.total, 3000, 100);
        // These two moments belong to the last call alone.
        EXPECT_NEAR(statistics.ended_at - statistics.started_at, 1000, 50);
    });
}

} // namespace
