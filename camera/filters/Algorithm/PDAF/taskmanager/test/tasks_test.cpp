// The pixel engine's work here and on the host, whatever that answers, and whenever.

#include "camera/common/SysUtil.h"
#include "camera/common/test/client.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/test/Pairs.h"
#include "camera/filters/Algorithm/PDAF/taskmanager/TaskPool.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/test/meanwhile.h"
#include "chip/host/camera/phase_engine.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <gmock/gmock.h>

namespace PDAF::PixelEngine {
namespace {

namespace port = pellum::port;
using camera::test::Client;
using State = Task::State;
using Signal = Task::Signal;

/// Buffers with the planes of a picture.
struct Planes {
    // Both buffers come from one pool with a single size, so the larger plane decides it.
    explicit Planes(const test::Slice& slice)
        : pool_(make(std::max(slice.fpc.size(), slice.afe.size()))) {
        for (const auto* const plane : {&slice.fpc, &slice.afe}) {
            // The comparison is the index: fpc goes to 0 and afe to 1, the order in which begin()
            // hands them over.
            CBuffer*& buffer = buffers[plane == &slice.afe];
            buffer = pool_->Get(0);
            std::memcpy(buffer->DataPointer(), plane->data(), plane->size());
        }
    }
    ~Planes() {
        for (CBuffer* const buffer : buffers) {
            EXPECT_EQ(buffer->GetRetain(), 1); // nobody else holds it
            buffer->Release();
        }
    }
    CBuffer* buffers[2];

  private:
    static std::unique_ptr<CBufferPoolStatic> make(std::size_t size) {
        constexpr std::size_t alignment = 64;
        return std::make_unique<CBufferPoolStatic>("Planes", nullptr, 2, 1, &size, &alignment);
    }
    // Destroyed only after the destructor's body has given both buffers back to it.
    std::unique_ptr<CBufferPoolStatic> pool_;
};

struct Tasks : camera::test::Served {
    Tasks() {
        offer.platform = 0x26;
        chip::serve_phase_engine(server);
    }
    /// With a client, two tasks, and the planes of a picture.
    void run(const std::function<void(CRPCClient&)>& body) {
        Served::run([&] {
            CSystemConfigurator configurator("SysConfigurator", CRoot::Instance(), false);
            CPowerSupply::Instance()->WaitHWReady();
            for (SEMA& signal : signals)
                signal = CSemaphorePool::Instance()->ObjectAcquire();
            Client client(chip::phase_engine_offered);
            // Outlives the body and deinit(), so its destructor can check that no task has kept a
            // plane.
            const Planes held(slice);
            planes = held.buffers;
            start();
            body(client);
            // A body that calls deinit() itself must call start() again before it ends, because
            // deinit() insists on an initialised pool.
            pool.deinit();
        });
    }
    void start() { pool.init(CRoot::Instance(), signals); }
    // `done` is what process() has to answer: true if the results are there at once, false if a
    // signal will follow. A refused task uses up a frame number too.
    Task* begin(bool done) {
        Task* const task = pool.getTask(0, ++frame);
        if (task == nullptr) return nullptr;
        // The tasks share one place for the update, so it is filled anew for each of them, right
        // before process().
        task->getUpdate() = *work.update;
        EXPECT_EQ(task->process(FPC_AFE, planes), done);
        return task;
    }
    // `number` is the task's index in the pool, which init() also uses for its signal. The other
    // signal is tried first and must be turned down without disturbing the task. `1 - number`
    // works for two tasks only.
    Signal wait(Task& task, std::size_t number = 0) {
        EXPECT_EQ(port::wait(signals[number], 1000), PELLUM_OK);
        EXPECT_EQ(task.handleSignal(signals[1 - number]), Signal::NOT_MINE);
        return task.handleSignal(signals[number]);
    }
    // For tasks that are DONE. An aborted one is back in the pool already and must not come here.
    static void finish(Task& task) {
        task.setState(State::FINALIZED);
        task.reset();
    }
    // The host then returns just this status and writes no results.
    void answer(rpc::Status status) {
        server.serve(15, [status](chip::RpcServer::Buffers) { return status; });
    }

    // The order of these members counts: slice is made from descr and part, and work from all
    // three.
    const SensorDescr& descr = SENSORDESCR_ModA_IMX353_2X1HHC;
    const Rect part = {{1202, 802}, {480, 320}};
    const test::Slice slice = test::expose(descr, part, part, 4, test::Noise(300, 40));
    const test::Measurement work = test::prepare(descr, {&slice, 1}, part);
    // Work goes to the host without waiting, so tests call begin(false) unless they change the
    // protocol or take the host's help away.
    TaskPool pool = {2, Protocol::REMOTE_NON_BLOCKING};
    SEMA signals[2] = {};
    CBuffer* const* planes = nullptr;
    std::uint64_t frame = 0;
};

TEST_F(Tasks, FindTheSameTilesHereAndOnTheHost) {
    run([&](CRPCClient&) {
        // A reference, not a copy: it shows what test::run() writes below.
        const Output& expected = work.update->context.output;
        pool.logging = 2;
        for (const Protocol protocol :
             {Protocol::LOCAL, Protocol::REMOTE_BLOCKING, Protocol::REMOTE_NON_BLOCKING})
            for (pool.engineImpl = 0; pool.engineImpl < 2; ++pool.engineImpl) {
                pool.protocol = protocol;
                // begin() copies this update into the task. With the results of the round before
                // still in it, a task that did nothing would pass.
                work.update->context.output = {};
                Task& task = *begin(protocol != Protocol::REMOTE_NON_BLOCKING);
                if (task.state() == State::RUNNING) {
                    EXPECT_EQ(wait(task), Signal::DONE);
                }
                test::run(work, {&slice, 1});
                EXPECT_EQ(std::memcmp(&task.getUpdate().context.output, &expected, sizeof(Output)),
                          0);
                finish(task);
            }
    });
    // Three protocols with two implementations make six frames. Frame 1 is LOCAL with engineImpl
    // 0, hence SCALAR; frame 6 is the second of the non-blocking ones, which end with a signal.
    // The part of 480 x 320 makes 3 x 2 tiles of 160.
    for (const char* const line :
         {"LOCAL_B    #00000001 <<< FPC+AFE >>>, SCALAR", "SIGRECV    #00000006 (DONE, status=OK)",
          "[RECT 0480 x 0320 @ (1202, 0802)] [TILES 03 x 02, 0160 x 0160 px]"})
        EXPECT_THAT(log, testing::HasSubstr(line));
}

TEST_F(Tasks, TheHostMayWriteIntoItsMemoryMeanwhile) {
    run([&](CRPCClient&) {
        std::vector<Context*> lent;
        server.serve(15, [&](chip::RpcServer::Buffers buffers) {
            lent.push_back(reinterpret_cast<Context*>(buffers.back().data()));
            lent.back()->params.flow.levels[1] = 1 << 30;
            return EXE_STATUS_OK;
        });
        for (int i = 0; i < 4; ++i) {
            Task& task = *begin(false);
            EXPECT_EQ(wait(task), Signal::DONE);
            // The host has put 1 << 30 into what it was lent; the task's own parameters must still
            // say 2.
            EXPECT_EQ(task.getUpdate().context.params.flow.levels[1], 2u);
            finish(task);
        }
        // Spoils the geometry in the lent memory while tasks are worked on here, which must not be
        // led by it. The four tasks above have filled `lent`; were it empty, the modulo would
        // divide by zero.
        const camera::test::Meanwhile host([&](unsigned round) {
            Context& context = *lent[round % lent.size()];
            context.geometry.tile.countX = context.geometry.tile.countY = 1000;
            context.geometry.afe[0].cellEndY = 1 << 30;
        });
        pool.protocol = Protocol::LOCAL;
        for (int i = 0; i < 20; ++i)
            finish(*begin(true));
    });
}

TEST_F(Tasks, ComeBackWhenTheHostFails) {
    run([&](CRPCClient&) {
        for (std::uint32_t status = 1; status < 9; ++status) {
            answer(rpc::Status(status));
            Task* const task = begin(false);
            // After each lesser failure the pool looks for the client at once, so the next task
            // goes to the host again. The tear-down status still gets its task, but its failure
            // closes the pool, and the statuses above it get null.
            ASSERT_EQ(task != nullptr, status <= EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN);
            if (task == nullptr) continue;
            EXPECT_EQ(wait(*task), Signal::ABORTED);
            EXPECT_EQ(task->state(), State::IDLE);
        }
        pool.deinit();
        start(); // the host has torn its side down; this is another stream
        answer(EXE_STATUS_OK);
        Task& task = *begin(false);
        EXPECT_EQ(wait(task), Signal::DONE);
        finish(task);
    });
}

TEST_F(Tasks, WaitForAHostThatIsLate) {
    run([&](CRPCClient&) {
        // Counted before and after a hundred lives of the pool, so that even one semaphore or
        // block lost along the way would show.
        const int semaphores = int(CSemaphorePool::Instance()->Available());
        const std::size_t blocks = host.memory().blocks().size();
        for (int life = 0; life < 100; ++life) {
            // The host has to be held up before the tasks begin, or they might be done before
            // abort() is tried.
            server.stall(true);
            Task &first = *begin(false), &second = *begin(false);
            EXPECT_EQ(begin(false), nullptr);
            EXPECT_FALSE(first.abort()); // the host still writes into its update
            server.stall(false);
            // abort() has only left a mark: the signal still has to be waited for and handled
            // before the task is idle.
            EXPECT_EQ(wait(first), Signal::ABORTED);
            // kill() does the waiting itself. The task is idle without handleSignal(), and
            // deinit() may follow.
            second.kill();
            EXPECT_EQ(second.state(), State::IDLE);
            pool.deinit();
            start();
        }
        EXPECT_EQ(int(CSemaphorePool::Instance()->Available()), semaphores);
        EXPECT_EQ(host.memory().blocks().size(), blocks);
    });
}

TEST_F(Tasks, AskForTheHostsHelpOnceASecond) {
    run([&](CRPCClient& client) {
        // One of the four bits that getRPC() wants is missing, so the work is done here and
        // begin() expects it to be DONE at once.
        client.Enable(chip::phase_engine_offered & ~(1u << 16));
        EXPECT_EQ(pool.getRPC(true), nullptr);
        finish(*begin(true));
        client.Enable(chip::phase_engine_offered);
        // The refusal dates from getRPC(true). It still holds after 500 ms, and calls in between
        // don't renew it; after 1010 ms the 1000 of patience are over.
        port::sleep(500);
        EXPECT_EQ(pool.getRPC(false), nullptr);
        port::sleep(510);
        EXPECT_EQ(pool.getRPC(false), &client);
        client.Enable(0);
        // A withdrawal counts at once, since the remembered client is looked at in each call.
        EXPECT_EQ(pool.getRPC(false), nullptr);
        finish(*begin(true));
    });
}

TEST_F(Tasks, AHostWithoutMemoryGetsNoPhaseDetection) {
    run([&](CRPCClient&) {
        pool.deinit();
        // Requests with address 0 ask for memory and get address 0 back, which means none. The
        // others go to the real memory, so that what was allocated before can still be given back.
        host.serve("SHAREDMALLOC", [this](const chip::RingMessage& request) {
            const bool asks = request.address == 0;
            return asks ? chip::RingMessage{0, 0, request.argument} : host.memory().answer(request);
        });
        // init() must get through without the memory, as run() calls deinit() afterwards.
        start();
        EXPECT_EQ(begin(false), nullptr);
    });
}

} // namespace
} // namespace PDAF::PixelEngine
