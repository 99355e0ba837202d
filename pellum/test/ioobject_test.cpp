/*
 * Runs filters on tasks of their own and checks how they handle commands, messages, signals and
 * channels. A Recorder overrides the hooks that the filter's task calls and writes each call into
 * its trace, which the body compares. Urgency makes the order certain: the body is the least
 * urgent, so a worker it wakes is through before the body goes on, while a task above the worker
 * can fill its queues first. The faults at the end give wrong calls to the shared suite.
 */
#include "pellum/filters/CMultiFilter.h"

#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CFilter.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <cstring>
#include <gmock/gmock.h>
#include <memory>

namespace {

namespace port = pellum::port;
using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::log;
using pellum::test::milliseconds;
using pellum::test::run;
using pellum::test::spawn;
using pellum::test::Urgency;
using testing::HasSubstr;

int framework_priority(Urgency urgency) {
    return pellum::profile.reported_priority(pellum::test::priority(urgency));
}

/// Writes down what happens on its task. Its one command adds two numbers.
template <typename Base>
struct Recorder : Base {
    template <typename... Pins>
    explicit Recorder(Urgency urgency, Pins... pins)
        : Base("WORKER", nullptr, framework_priority(urgency), pins...) {}

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t capacity,
                     void* arguments) override {
        std::int32_t numbers[2];
        std::memcpy(numbers, arguments, sizeof(numbers));
        // The capacity tells whether someone waits for the answer: it is 0 when nobody does.
        trace += "c" + std::to_string(opcode) + "," + std::to_string(size) + "," +
                 std::to_string(capacity) + " ";
        // Leaves the command open after the return, and its caller waiting, until CmdAcknowledge()
        // is called.
        if (defers) this->CmdDeferringRequest();
        numbers[0] += numbers[1];
        // The answer takes the place of the arguments, where add() picks it up. memcpy makes no
        // demand on their alignment.
        std::memcpy(arguments, numbers, sizeof(numbers));
        return 0;
    }
    void DataProcessor(std::size_t pin, std::size_t size, void*) override {
        trace += "d" + std::to_string(pin) + "," + std::to_string(size) + " ";
    }
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* data) override {
        trace += "b" + std::to_string(pin) + "," + std::to_string(count) + "," +
                 std::to_string(size) + " ";
        Base::BufferProcessor(pin, count, buffers, size, data);
    }
    int SignalProcessor(SEMA semaphore) override {
        trace += "s ";
        // With defers set, a signal completes the command that a hook has left open.
        if (defers) this->CmdAcknowledge();
        return Base::SignalProcessor(semaphore);
    }
    void Started() override { trace += "start "; }
    void Stopped() override {
        trace += "stop ";
        if (defers) this->CmdDeferringRequest();
        Base::Stopped();
    }

    int add(std::int32_t a, std::int32_t b, int timeout, std::int32_t* sum = nullptr) {
        const std::int32_t numbers[] = {a, b};
        sCIOObjectCmd cmd = this->CmdBuild(7, numbers, sizeof(numbers));
        const int rc = this->Cmd(&cmd, timeout);
        // The sum is there only if the command was answered in time; otherwise the caller's
        // variable stays as it was.
        if (rc == 0 && sum != nullptr)
            std::memcpy(sum, cmd.message.command.arguments, sizeof(*sum));
        return rc;
    }
    std::string take_trace() { return std::exchange(trace, ""); }

    std::string trace;
    bool defers = false;
};
using Worker = Recorder<CFilter>;
using Multi = Recorder<CMultiFilter>;

void post(CPipe& pipe, std::size_t size = 1) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, 0, size);
    EXPECT_EQ(pipe.Post(&message, 0), 0);
}

// What the trace shows as capacity for a command that somebody waits for.
const std::string capacity = std::to_string(pellum::profile.message_payload - 4);

TEST(IOObject, EachCallerGetsItsOwnAnswers) {
    run([] {
        struct Adder : Worker {
            using Worker::Worker;
            // Adds without a trace, which would otherwise grow by 20000 entries.
            int CmdProcessor(std::size_t, std::size_t, std::size_t, void* arguments) override {
                std::int32_t numbers[2];
                std::memcpy(numbers, arguments, sizeof(numbers));
                numbers[0] += numbers[1];
                std::memcpy(arguments, numbers, sizeof(numbers));
                return 0;
            }
        } worker(Urgency::normal, 1, 0, 0);
        worker.Spawn(1024, 0, nullptr, true);
        constexpr int each = 10000;
        int wrong = 0, done = 0;
        for (const Urgency urgency : {Urgency::high, Urgency::low})
            spawn(urgency, [&, urgency] {
                for (int i = 0; i < each; ++i) {
                    // The urgent caller and the worker would keep the processor between them until
                    // all was done. The pauses let the other caller in, so that commands of both
                    // get mixed.
                    if (i % 100 == 0) port::sleep(1);
                    std::int32_t sum = 0;
                    // One caller counts up and the other down, so from 1 on an answer given to the
                    // wrong caller has the wrong sum.
                    const int a = urgency == Urgency::high ? i : -i;
                    wrong += worker.add(a, 1, PELLUM_FOR_EVER, &sum) != 0 || sum != a + 1;
                }
                ++done;
            });
        // The tasks use variables of this body, which must not return before both are done.
        while (done < 2)
            port::sleep(milliseconds(1));
        EXPECT_EQ(wrong, 0);
    });
}

TEST(IOObject, CommandsThatNobodyWaitsForAreCopied) {
    run([] {
        Worker worker(Urgency::low, 1, 0, 0);
        worker.Spawn(1024, 0, nullptr, true);
        spawn(Urgency::high, [&] {
            // The worker is less urgent than this task and takes nothing out meanwhile: 32
            // commands fit and the next is refused. Each one was built on the stack of an add()
            // that has returned, so the mailbox must hold copies.
            for (int i = 0; i < 32; ++i)
                EXPECT_EQ(worker.add(i, i, 0), 0);
            EXPECT_EQ(worker.add(0, 0, 0), -1) << "the mailbox is full";
            EXPECT_EQ(worker.add(1, 1, milliseconds(3)), -1);
            worker.trace.clear();
        });
        std::int32_t sum = 0;
        EXPECT_EQ(worker.add(2, 3, PELLUM_FOR_EVER, &sum), 0);
        EXPECT_EQ(sum, 5);
        // The last command without a waiting caller shows 0, then the one that was waited for
        // shows the full capacity.
        EXPECT_THAT(worker.trace, testing::EndsWith("c7,8,0 c7,8," + capacity + " "));
    });
}

TEST(IOObject, ACommandGivenUpBeforeItsTurnNeverRuns) {
    run([] {
        struct Busy : Worker {
            using Worker::Worker;
            void DataProcessor(std::size_t, std::size_t, void*) override {
                // Holds the worker's task for 20 ms, during which it can't look at its commands.
                port::sleep(milliseconds(20));
            }
        } worker(Urgency::normal, 1, 0, 0);
        CPipe pipe("PIPE", nullptr, 2);
        worker.Spawn(1024, 0, nullptr, true);
        EXPECT_EQ(worker.BindInput(0, &pipe), 0);
        worker.Start();
        post(pipe);
        // Gives up after 5 ms, with the worker still asleep for about 15.
        EXPECT_EQ(worker.add(1, 1, milliseconds(5)), -1);
        worker.take_trace();
        EXPECT_EQ(worker.add(1, 1, milliseconds(50)), 0);
        // One entry, not two: the abandoned command was passed over. The next one had 50 ms,
        // enough for the rest of the sleep.
        EXPECT_EQ(worker.take_trace(), "c7,8," + capacity + " ");
        worker.Stop();
        // The pipe is declared after the worker and so destroyed before it, and must not be bound
        // by then.
        worker.BindInput(0, nullptr);
    });
}

TEST(IOObject, WorksOffItsInputWhileStartedAndDropsItOtherwise) {
    run([] {
        constexpr std::size_t size = 64;
        CBufferPoolStatic pool("POOL", nullptr, 1, 1, &size, &size);
        CPipe first("FIRST", nullptr, 4), second("SECOND", nullptr, 4);
        auto worker = std::make_unique<Worker>(Urgency::low, 2, 0, 0);
        worker->Spawn(1024, 0, nullptr, true);
        EXPECT_EQ(worker->BindInput(0, &first), 0);
        EXPECT_EQ(worker->BindInput(1, &second), 0);

        const auto send = [&] {
            CBuffer* const buffer = pool.Get(0);
            pellumMsg message = {};
            message.header =
                pellumMsgHeader(pellumMsgKind::buffer_reference, 0, PELLUMMSG_REF_SIZE + 8);
            // Two references, of which the first stays null. It is counted all the same in the
            // processed buffers below.
            message.references.count = 2;
            message.references.buffers[1] = buffer;
            EXPECT_EQ(second.Post(&message, 0), 0);
            buffer->Release();
            // Our own reference is gone, but the message keeps one, so the pool's single buffer is
            // still out.
            EXPECT_EQ(pool.BufferInPoolGet(), 0);
        };
        const auto burst = [&] { // all there at one wake-up
            spawn(Urgency::high, [&] {
                send();
                post(second, 3);
                post(first, 1);
                post(first, 2);
            });
            port::sleep(milliseconds(2));
            // Whether the message was processed or dropped, its buffer must be back.
            EXPECT_EQ(pool.BufferInPoolGet(), 1);
        };
        // Not started yet: these four messages and the one real buffer are the dropped ones in the
        // report below.
        burst();
        EXPECT_EQ(worker->take_trace(), "");
        EXPECT_EQ(worker->Start(), 0);
        EXPECT_EQ(worker->Start(), 0);
        burst();
        // The buffer message went into the second pipe first and woke the worker, so it comes
        // first. After that the inputs are emptied in their order, 0 before 1. The second Start()
        // adds no further "start".
        EXPECT_EQ(worker->take_trace(), "start b1,2,8 d0,1 d0,2 d1,3 ")
            << "what woke it, then the first input first";
        EXPECT_EQ(worker->Stop(), 0);
        EXPECT_EQ(worker->Stop(), 0);
        EXPECT_EQ(worker->take_trace(), "stop ");

        log().clear();
        worker->Info(CLogger::Print);
        // Two bindings, two starts and two stops make the six commands, numbered from 0, so the
        // last is 5.
        EXPECT_THAT(log(), HasSubstr("  Started = NO\n  Commands issued = 6, processed = 6 \n"
                                     "  Command log [Last issued first]:\n"
                                     "    [00000005] -> 0xfffffffa\n"));
        // The started burst had four messages: three with data and one with two references.
        EXPECT_THAT(log(), HasSubstr("  Processed signals = 0\n  Processed messages = 4\n"
                                     "  Processed buffers = 2\n  Processed data messages = 3\n"
                                     "  Processed in-line commands = 0\n"
                                     "  Dropped messages = 4\n  Dropped buffers = 1\n"
                                     "  inputs = 2, max = 2\n    pin [00] - pipe = "));

        // Another pipe takes the place of the first, and what is left in it goes.
        spawn(Urgency::high, [&] { send(); });
        CPipe third("THIRD", nullptr, 1);
        EXPECT_EQ(worker->BindInput(1, &third), 0);
        EXPECT_EQ(pool.BufferInPoolGet(), 1);
        // A pipe that is no longer bound accepts a message without keeping it: Post() says 0, and
        // Drop() then finds none.
        post(second);
        EXPECT_EQ(second.Drop().messages, 0u);
        // By itself the worker would go after the third pipe, which is declared later, and would
        // still be bound to it.
        worker.reset(); // unbinds the others
    });
}

TEST(IOObject, AStopMayWaitForASignalAndOthersWaitWithIt) {
    run([] {
        const SEMA signal = CSemaphorePool::Instance()->ObjectAcquire();
        CSignalPool::Instance()->Acquire();
        Worker worker(Urgency::normal, 1, 0, 0);
        worker.Spawn(1024, 1, &signal, true);
        worker.DbgLevelSet(50);
        port::signal(signal);
        EXPECT_EQ(worker.take_trace(), "") << "not started yet";
        worker.Start();
        port::signal(signal);
        EXPECT_EQ(worker.take_trace(), "start s ");

        worker.defers = true;
        bool stopped = false, added = false;
        log().clear();
        // Stopped() defers, so this task hangs in Stop() until a signal acknowledges it.
        spawn(Urgency::high, [&] { stopped = worker.Stop() == 0; });
        port::sleep(milliseconds(1));
        spawn(Urgency::high, [&] { added = worker.add(1, 1, PELLUM_FOR_EVER) == 0; });
        port::sleep(milliseconds(5));
        // No c follows: while one command is open, the next isn't begun.
        EXPECT_EQ(worker.take_trace(), "stop ");
        EXPECT_FALSE(stopped || added);
        EXPECT_EQ(log(), "MSG: : WORKER: GOING TO STOP\n");

        worker.defers = false;
        spawn(Urgency::normal, [&] {
            worker.defers = true;
            // The signal's hook acknowledges the stop, and that frees the worker for the waiting
            // add. As defers is still set, the add is left open in its turn: "s " and then the
            // command.
            port::signal(signal);
        });
        port::sleep(milliseconds(1));
        EXPECT_TRUE(stopped);
        EXPECT_THAT(log(), testing::EndsWith("MSG: : WORKER: STOP\n"));
        EXPECT_EQ(worker.take_trace(), "s c7,8," + capacity + " ");
        EXPECT_FALSE(added) << "deferred as well";
        // The acknowledgement may come from another task. The waiting caller is more urgent than
        // the body, so added is set before the next line.
        spawn(Urgency::high, [&] { worker.CmdAcknowledge(); });
        EXPECT_TRUE(added);
    });
}

TEST(IOObject, RecognisesATrigger) {
    std::uint64_t data[] = {0xFFFFFFFC, 0x1'0000'0000};
    EXPECT_FALSE(CIOObject::IsTrigger(15, data));
    EXPECT_TRUE(CIOObject::IsTrigger(16, data));
    // 16 bytes are needed, and a recognised trigger has its second word changed: the low half is
    // filled in and the 1 above it stays. A first word smaller by one is no trigger.
    EXPECT_EQ(data[1], 0x1'0804'2006u);
    data[0] = 0xFFFFFFFB;
    EXPECT_FALSE(CIOObject::IsTrigger(16, data));
}

TEST(IOObject, ArrangesItsPinsByChannel) {
    run([] {
        // Declared before the filter, the pipes outlive it.
        CPipe before("BEFORE", nullptr, 1), inside("INSIDE", nullptr, 1);
        Multi filter(Urgency::normal, 2, 1, 2, 1, 3, 2, 1);
        // Two channels of two ports with three inputs each: channel 1, port 0, input 2 is 1 * 6 +
        // 0 * 3 + 2 = 8. Pin 11 is 6 + 3 + 2, so port 1.
        EXPECT_EQ(filter.InputPinIndex(1, 0, 2), 8u);
        EXPECT_EQ(filter.InputPinChannel(8), 1u);
        EXPECT_EQ(filter.InputPinPort(8), 0u);
        EXPECT_EQ(filter.InputPinPort(11), 1u);
        filter.Spawn(1024, 0, nullptr, true);

        EXPECT_EQ(filter.BindInput(0, 1, 2, &before), 0);
        EXPECT_EQ(filter.BindInput(1, 0, 0, &inside), 0);
        // The same pipe is an output of channel 0 and an input of channel 1.
        EXPECT_EQ(filter.BindOutput(0, 0, 1, &inside), 0);
        filter.Start();
        post(inside);
        EXPECT_EQ(filter.take_trace(), "start ") << "no channel runs yet";
        EXPECT_EQ(filter.ChannelStart(1), 0);
        post(before);
        post(inside);
        // Pin 6 is the first of channel 1. What came through the other pipe belongs to channel 0,
        // which isn't running, and leaves no trace.
        EXPECT_EQ(filter.take_trace(), "d6,1 ");
        EXPECT_EQ(filter.ChannelStop(1), 0);
        post(inside);
        EXPECT_EQ(filter.take_trace(), "");

        log().clear();
        filter.Info(CLogger::Print);
        EXPECT_THAT(log(), HasSubstr("  outputs = 1, max = 2\n    pin [01] - pipe = "));
        EXPECT_THAT(log(), HasSubstr("  IN Channels = 2\n    Max ports = 2\n    Max inputs = 3\n"
                                     "  OUT Channels = 1\n    Max ports = 1\n"
                                     "    Max outputs = 2\n    Max buffer pools = 1\n"));

        filter.DbgLevelSet(20);
        filter.defers = true;
        spawn(Urgency::high, [&] { filter.add(1, 1, PELLUM_FOR_EVER); });
        log().clear();
        // The deferred add occupies the filter, so this command doesn't get its turn within 5 ms.
        EXPECT_EQ(filter.ChannelStop(0, milliseconds(5)), -1);
        EXPECT_THAT(log(), HasSubstr(": WORKER [ch 0]: ChannelStop timed out!\nOBJECT: WORKER\n"));
        filter.CmdAcknowledge();
        // Otherwise Stopped() would defer as well, and Stop() would wait with nobody left to
        // acknowledge it.
        filter.defers = false;
        filter.Stop();
    });
}

/// An object with a task, one input and one output.
struct Spawned : Worker {
    Spawned() : Worker(Urgency::normal, 1, 1, 0) { Spawn(1024, 0, nullptr, true); }
};

// The second entry is the condition as the check prints it. On strict images the wrong call
// doesn't come back, so the -1 is compared on the others, where the rest of the function must also
// leave the object in order.
const Fault ioobject_faults[] = {
    {"SetupComesLate", "processedCmdCounter == 0",
     [] {
         Spawned worker;
         worker.Start();
         // Start() was a command and has been processed, so the counter is no longer 0.
         worker.Setup();
         worker.Stop();
     }},
    {"TornDownWhileStarted", "processCmdOnly == true",
     [] {
         Spawned worker;
         worker.Start();
         // Stop() must come first; on images that go on, it follows here so that the worker isn't
         // destroyed while started.
         worker.TearDown();
         worker.Stop();
     }},
    {"NoSuchInput", "pin < inputs", [] { EXPECT_EQ(Spawned().Sources(1, nullptr), -1); }},
    {"NoSuchOutput", "pin < outputs", [] { EXPECT_EQ(Spawned().BindOutput(1, nullptr), -1); }},
    {"NoSuchPool", "pin < buffPools", [] { EXPECT_EQ(Spawned().BufferPool(0, nullptr), -1); }},
    {"NoTaskYet", "task != (TASK)0",
     [] { EXPECT_EQ(Worker(Urgency::normal, 1, 0, 0).Start(), -1); }},
};
INSTANTIATE_TEST_SUITE_P(IOObject, Faults, testing::ValuesIn(ioobject_faults), fault_name);

} // namespace
