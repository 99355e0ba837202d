// A filter's frames on their way through networks, with the test in the accelerator's place.

#include "camera/common/CDebugUtility.h"
#include "camera/filters/DCN/CDcnProcFiske.h"
#include "camera/filters/DCN/CKvzDebugUtils.h"
#include "camera/filters/DCN/test/accelerator.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre, testing::HasSubstr;
namespace link = neural::link;

// The smallest filter that can send frames: it keeps its contexts itself and writes down which
// frames were finished and which were lost, in order.
struct Runner final : CDcnProcFiske {
    static constexpr std::uint32_t user = 0x61747465;

    Runner() : CDcnProcFiske("Runner", nullptr, 60, 96, 4) {}
    // Has to happen here and not in the base's destructor, where the overrides below could no
    // longer be called and the contexts would be gone.
    ~Runner() override { TearDown(); }

    FrameContext& ctxs(std::uint32_t index) override { return contexts[index]; }
    // The number is noted before the context goes back, because another frame may then take it.
    // FrameLost keeps the same order.
    int PostProcessor(std::uint32_t ctxIdx) override {
        finished.push_back(contexts[ctxIdx].frameId);
        return PostProcContextReturn(ctxIdx);
    }
    void FrameLost(std::uint32_t ctxIdx) override {
        lost.push_back(contexts[ctxIdx].frameId);
        PostProcContextReturn(ctxIdx);
    }
    void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                          std::uint32_t value) override {
        written = {static_cast<std::uint32_t>(head.channel), id, value};
    }
    void CmdPropertyRead(const camera::ChannelHead&, std::uint32_t, std::uint32_t&) override {}
    // Drain comes first, while the frames on their way can still be waited for. Its result tells
    // the test whether all of them came back.
    void ChannelStopped(std::size_t ch) override {
        drained = Drain();
        CDcnProcFiske::ChannelStopped(ch);
    }

    // Needs a bound link, and has to be repeated after each new binding. All contexts share one
    // buffer, with the output 16384 bytes behind the input, as the tests don't look at its
    // contents.
    void load() {
        std::uint64_t address = 0;
        ASSERT_EQ(link.Load(), 0);
        ASSERT_EQ(link.Allocate({{{&address, 65536}}}), 0);
        for (FrameContext& ctx : contexts)
            for (std::size_t n = 0; n < 2; ++n)
                ctx.inputs[n] = address, ctx.outputs[n] = address + 16384;
    }
    /// Goes to some of the link's networks.
    bool send(std::uint32_t frame, std::initializer_list<std::uint32_t> networks) {
        // A negative index means that every context is in use. Such a frame was never taken, so it
        // doesn't appear among the lost ones.
        const int index = PostProcContextAcquire();
        if (index < 0) return false;
        FrameContext& ctx = contexts[index];
        ctx.numOfNetworks = 0;
        // The list of networks and their marks have to be complete before Submit, since answers
        // can come from then on.
        for (const std::uint32_t n : networks) {
            ctx.netIds[ctx.numOfNetworks++] = link.mInfo[n].builtinProgramId;
            ctx.netDone[link.mInfo[n].builtinProgramId] = false;
        }
        ctx.frameId = frame;
        const bool has_left = Submit(static_cast<std::uint32_t>(index), link, networks);
        // Submit leaves the context with the caller when it fails, so it is given back here and
        // the frame counts as lost.
        if (!has_left) FrameLost(static_cast<std::uint32_t>(index));
        return has_left;
    }

    NeuralLink link{user, {NEXO_NET_Z415_AD, NEXO_NET_Z415_LO, NEXO_NET_Z415_OD}, this};
    FrameContext contexts[kQueueSize];
    std::vector<std::uint32_t> finished, lost, written;
    bool drained = false;
};

struct NetworkRunner : camera::test::Rig {
    void run_bound(const std::function<void(Runner&)>& body) {
        run([&] {
            // Deleted by hand after the inner scope, so the filter is gone before its client.
            client = new CNexoClient("NexoClient", nullptr, 50);
            {
                Runner filter;
                filter.Start();
                filter.ChannelStart(3);
                body(filter);
                filter.ChannelStop(3);
                filter.Stop();
            }
            delete client;
        });
    }
    /// Prepares a network on a task of its own, which may wait.
    void prepare(Runner& filter) {
        // The task gets a single argument, the test itself, so everything else it needs is put
        // into members first.
        mInfo.builtinProgramId = NEXO_NET_Z415_AD;
        mInfo.userId = Runner::user;
        context = &filter;
        const auto task = [] {
            auto& test = *static_cast<NetworkRunner*>(CTaskPool::InqTaskArg());
            test.prepared = CDcnProcFiske::NetInitialize(test.mInfo, CDcnProcFiske::NetProcDone,
                                                         test.context, nullptr);
            CTaskPool::Instance()->Terminate(0);
        };
        CTaskPool::Instance()->Spawn("PREPARE", 60, 8192, task, this, true);
        pellum::port::sleep(2);
    }

    void bind() { accelerator.bind(*client, {Runner::user}); }

    camera::test::Accelerator accelerator{machine};
    CNexoClient* client = nullptr;
    CNexoModelInfo mInfo;
    void* context = nullptr;
    // Neither success nor failure: as long as it is 1, the task is still waiting.
    int prepared = 1;
};

TEST_F(NetworkRunner, AFrameIsFinishedWhenAllItsNetworksAre) {
    run_bound([&](Runner& filter) {
        bind();
        filter.load();
        // Empty outputs for all three networks: nothing is computed or copied, and only the order
        // of the answers matters.
        accelerator.outputs = {{2, {}}, {3, {}}, {8, {}}};
        EXPECT_TRUE(filter.send(0x12340, {0, 1}));
        EXPECT_TRUE(filter.send(0x12341, {2}));
        ASSERT_EQ(accelerator.calls.size(), 3u);
        // A copy, because answering takes the call out of the queue and it is used again below.
        const sNexoIpcProgramCallParam call = accelerator.calls[1].record;
        EXPECT_EQ(call.bufNbr, 4u);
        EXPECT_EQ(call.bufAddr[2], reinterpret_cast<void*>(filter.contexts[0].inputs[1]));
        EXPECT_EQ(call.bufAddr[3], reinterpret_cast<void*>(filter.contexts[0].outputs[1]));
        EXPECT_EQ(call.bufIndex[3], filter.link.Memory().index);
        // The record keeps the low 16 bits of the frame's number: 0x12340 becomes 0x2340.
        EXPECT_EQ(call.progCallPacket.frameNbr, 0x2340);

        // The queue holds two calls of the first frame and one of the second. This answers the
        // first frame's second network, so one is still open.
        accelerator.answer(filter, 1);
        EXPECT_THAT(filter.finished, ElementsAre());
        // The same place now holds the second frame's only call. That frame therefore finishes
        // before the one sent earlier.
        accelerator.answer(filter, 1);
        accelerator.answer(filter, 0);
        EXPECT_THAT(filter.finished, ElementsAre(0x12341, 0x12340));

        // What no frame has asked for, or has any more.
        for (const auto& [network, context, frame] :
             {std::array{2, 4, 0}, std::array{99, 0, 0}, std::array{2, 0, 0x2340}}) {
            // The three answers name a context beyond the four in use, a network that doesn't
            // exist, and a frame that is already finished. None of them may finish or lose a
            // frame.
            sNexoIpcProgramCallParam other = call;
            other.progCallPacket.builtinProgramId = static_cast<std::uint32_t>(network);
            other.progCallPacket.frmCtxId = static_cast<std::uint16_t>(context);
            other.progCallPacket.frameNbr = static_cast<std::uint16_t>(frame);
            CDcnProcFiske::NetProcDone(&other, sizeof(other), &filter);
        }
        pellum::port::sleep(2);
        EXPECT_EQ(filter.finished.size() + filter.lost.size(), 2u);
        EXPECT_EQ(filter.PropertyWrite(3, 0x1901, 5), 0);
        EXPECT_THAT(filter.written, ElementsAre(3, 0x1901, 5));
    });
}

TEST_F(NetworkRunner, EveryFrameComesBackOnce) {
    run_bound([&](Runner& filter) {
        bind();
        filter.load();
        accelerator.outputs = {{2, {}}, {3, {}}, {8, {}}};
        for (std::uint32_t frame = 1; frame <= 4; ++frame)
            EXPECT_TRUE(filter.send(frame, {0, 1}));
        // Four frames with two calls each take all contexts, so the fifth is refused.
        EXPECT_FALSE(filter.send(5, {0, 1}));
        // Place 2 holds frame 2's first call and, once that is gone, its second.
        accelerator.answer(filter, 2);
        accelerator.answer(filter, 2);
        EXPECT_THAT(filter.finished, ElementsAre(2));
        // Each frame still waiting is given back as lost, in the order of sending.
        camera::unbind_neural_link(0);
        pellum::port::sleep(2);
        EXPECT_THAT(filter.lost, ElementsAre(1, 3, 4));
        // A context is free this time, but the link is gone. The frame is therefore taken and lost
        // at once, which is why 6 is in the next list.
        EXPECT_FALSE(filter.send(6, {2}));

        // The channel stops: one answer is on its way, the others never come.
        bind();
        filter.load();
        EXPECT_TRUE(filter.send(7, {2}));
        EXPECT_TRUE(filter.send(8, {2}));
        // Nobody answers during the stop, so Drain has to give up and both frames are lost.
        filter.ChannelStop(3);
        EXPECT_FALSE(filter.drained);
        EXPECT_THAT(filter.lost, ElementsAre(1, 3, 4, 6, 7, 8));
        filter.ChannelStart(3);
        // The answers come after their frames were given up, and must not finish them again.
        accelerator.answer_all(filter);
        EXPECT_EQ(filter.finished.size(), 1u);
    });
}

TEST_F(NetworkRunner, NobodyWaitsForALinkThatIsGone) {
    run_bound([&](Runner& filter) {
        // This binding offers no networks, so the description that the task asks for never comes.
        ASSERT_EQ(accelerator.link.bind(), 0);
        prepare(filter);
        EXPECT_EQ(prepared, 1); // it waits for the description
        camera::unbind_neural_link(0);
        pellum::port::sleep(2);
        EXPECT_EQ(prepared, -1);
        prepared = 1;
        // Without a link the task must not start waiting at all, but fail at once.
        prepare(filter);
        EXPECT_EQ(prepared, -1);
        EXPECT_EQ(CDcnProcFiske::NetProcessor(filter.contexts[0], 0, mInfo, {}, 0), -1);

        // Bound anew, it has none of the programs that were loaded.
        EXPECT_EQ(accelerator.link.bind(), 0);
        mInfo.desc.numIoBuffers = 0;
        EXPECT_EQ(CDcnProcFiske::NetProcessor(filter.contexts[0], 0, mInfo, {}, 0), -1);
        EXPECT_EQ(client->LoadProgram(Runner::user, 0, 2, &mInfo.ctx), -1);
    });
    EXPECT_THAT(log, HasSubstr("nexoclient not ready"));
}

/// The server is out of slots for a moment, say.
TEST_F(NetworkRunner, ACallThatComesBackUnservedCostsItsFrameAndNoOther) {
    run([&] {
        client = new CNexoClient("NexoClient", nullptr, 50);
        accelerator.link.bind_with_networks(*client, {8}, [](std::uint32_t) { return 64u; });
        {
            constexpr std::uint32_t user = 7;
            NeuralLink link{user, {NEXO_NET_Z415_OD}};
            // Three buffers, for scratch, input and output; the program's memory isn't among them.
            std::uint64_t buffers[3] = {};
            ASSERT_EQ(link.Load(), 0);
            ASSERT_EQ(link.Allocate(std::array<NeuralLink::Request, 3>{
                          {{&buffers[0], 64}, {&buffers[1], 64}, {&buffers[2], 64}}}),
                      0);
            // From here on the accelerator leaves calls unanswered, so that the task below can
            // reply in its place.
            client->PropertyWrite(CNexoClient::bypassProperty, 0);
            // Runs on a task of its own because Run blocks this one, and waits first so that the
            // call is out. It captures nothing, as the task gets no argument; user can be named
            // because it is a constant.
            const auto send_back = [] {
                pellum::port::sleep(5);
                sCDMediaBusManagerRecvBufMsg message = {};
                // The kind is that of a call, not of an answer: the packet comes back as it was
                // sent. User and frame 3 are those of the Run that is waiting.
                sNexoIpcProgCallSubPacket packet{
                    .hdr = {0, neural::link::call, user, sizeof(packet)},
                    .builtinProgramId = NEXO_NET_Z415_OD,
                    .frameNbr = 3};
                CNexoClient::SAPServiceCallBackFunc(&message, sizeof(message), &packet,
                                                    sizeof(packet), CNexoClient::instance);
                CTaskPool::Instance()->Terminate(0);
            };
            CTaskPool::Instance()->Spawn("SERVER", 60, 8192, send_back, nullptr, true);
            EXPECT_EQ(link.Run(0, buffers, 0, 3), NeuralLink::Answer::gone);
            client->PropertyWrite(CNexoClient::bypassProperty, 1);
            // The next frame uses the same link and buffers, with nothing loaded or allocated
            // again.
            EXPECT_EQ(link.Run(0, buffers, 0, 4), NeuralLink::Answer::done);
        }
        delete client;
    });
}

TEST_F(NetworkRunner, ANetworkIsTestedForAsLongAsItTakes) {
    run([&] {
        client = new CNexoClient("NexoClient", nullptr, 50);
        std::byte input[64] = {}, expected[64] = {};
        const auto verify = [&](std::size_t size = 64, std::size_t output = 64) {
            log.clear();
            const int rc = CKvzNetworkTest::verifyNet({8, {input, size}, {expected, output}});
            pellum::port::sleep(2); // the log takes its time
            return rc;
        };
        // Nothing is bound yet, so the test can't run.
        EXPECT_EQ(verify(), -1);
        const auto bind_again = [&] {
            accelerator.link.bind_with_networks(*client, {8}, [](std::uint32_t) { return 64u; });
        };
        bind_again();
        EXPECT_EQ(verify(), 0);
        EXPECT_THAT(log, AllOf(HasSubstr("Network done"), HasSubstr("0 out of 64")));
        // One byte differs from what is expected. The return value says only that the test ran,
        // and the log has the number of differences.
        expected[3] = std::byte{5};
        EXPECT_EQ(verify(), 0);
        EXPECT_THAT(log, HasSubstr("1 out of 64"));
        // Both sizes have to fit the network's 64 bytes exactly, one too few or too many is
        // refused.
        EXPECT_EQ(verify(63), -1);
        EXPECT_EQ(verify(64, 65), -1);

        // The silent one may still write, so its memory isn't given to anybody else.
        const auto next_index = [&] {
            // Takes a buffer and gives it straight back, which tells which index would be handed
            // out next.
            std::uint32_t index = 0;
            void* const buffer = client->GetIpcSharedBuffer(64, index);
            client->ReturnIpcSharedBuffer(buffer, index);
            return index;
        };
        const std::uint32_t index = next_index();
        client->PropertyWrite(CNexoClient::bypassProperty, 0);
        EXPECT_EQ(verify(), -1);
        EXPECT_THAT(log, HasSubstr("doesn't answer"));
        // The unanswered call still holds its buffer, so another index is next. Unbinding ends the
        // call, and the first index is free again afterwards.
        EXPECT_NE(next_index(), index);
        camera::unbind_neural_link(0);
        bind_again();
        EXPECT_EQ(next_index(), index);
        EXPECT_EQ(verify(), 0);
        delete client;
    });
}

} // namespace
