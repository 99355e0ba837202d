// A filter's frames on their way through networks, with the test in the accelerator's place.

#include "camera/common/CDebugUtility.h"
#include "camera/filters/DCN/CDcnProcFiske.h"
#include "camera/filters/DCN/CKvzDebugUtils.h"
#include "camera/filters/nexo/test/lonely_link.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre, testing::HasSubstr;
namespace link = neural::link;

struct Runner final : CDcnProcFiske {
    Runner() : CDcnProcFiske("Runner", nullptr, 60, 96, 4) {}
    ~Runner() override { TearDown(); }

    FrameContext& ctxs(std::uint32_t index) override { return contexts[index]; }
    int PostProcessor(std::uint32_t ctxIdx) override {
        finished.push_back(ctxIdx);
        return 0;
    }
    void CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                          std::uint32_t value) override {
        written = {static_cast<std::uint32_t>(head.channel), id, value};
    }
    void CmdPropertyRead(const camera::ChannelHead&, std::uint32_t, std::uint32_t&) override {}
    void BufferProcessor(std::size_t, std::size_t, CBuffer**, std::size_t, void*) override {}

    /// Ready for submission, with these networks.
    std::uint32_t frame(std::initializer_list<std::uint32_t> networks) {
        const int index = PostProcContextAcquire();
        FrameContext& ctx = contexts[index] = {};
        for (const std::uint32_t id : networks)
            ctx.netIds[ctx.numOfNetworks++] = id;
        ctx.frameId = 0x12340 + static_cast<std::uint32_t>(index);
        return static_cast<std::uint32_t>(index);
    }
    int give_back(std::uint32_t index) { return PostProcContextReturn(index); }
    int outstanding() const { return PostProcContextOutstanding(); }

    FrameContext contexts[kQueueSize];
    std::vector<std::uint32_t> finished, written;
};

struct NetworkRunner : camera::test::Rig {
    static constexpr std::uint32_t user = 0x61747465;

    void run_bound(const std::function<void(Runner&)>& body) {
        run([&] {
            client = new CNexoClient("NexoClient", nullptr, 50);
            ASSERT_EQ(neighbour.bind(), 0);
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
    /// What the accelerator would say.
    void answer(link::Command cmd, std::uint32_t slot, std::uint32_t context = 0) {
        sCDMediaBusManagerRecvBufMsg message = {};
        sNexoIpcProgCallSubPacket packet{.hdr = {0, cmd, user, cmd == link::called ? 64u : 48u},
                                         .builtinProgramId = slot,
                                         .frmCtxId = static_cast<std::uint16_t>(context)};
        CNexoClient::SAPServiceCallBackFunc(&message, sizeof(message), &packet, sizeof(packet),
                                            client);
        pellum::port::sleep(2);
    }
    /// Prepares a network on a task of its own, which may wait.
    void prepare(Runner& filter) {
        mInfo.builtinProgramId = NEXO_NET_Z415_AD;
        mInfo.userId = user;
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

    camera::test::LonelyLink neighbour{machine};
    CNexoClient* client = nullptr;
    CNexoModelInfo mInfo;
    void* context = nullptr;
    int prepared = 1;
};

TEST_F(NetworkRunner, AFrameIsFinishedWhenAllItsNetworksAre) {
    run_bound([&](Runner& filter) {
        client->RegIpcSapCallBack(user, 0, CDcnProcFiske::NetProcDone, &filter, nullptr);
        const std::uint32_t first = filter.frame({2, 3}), second = filter.frame({8});
        sNexoProgramDescription& it = mInfo.desc;
        it.numIoBuffers = 3;
        for (auto& buffer : std::span(it.iobufs, it.numIoBuffers))
            buffer.size = 64;
        it.iobufs[0].type = eCQelBufferDescriptorType_IntermediateBuffer;
        it.iobufs[1].type = eCQelBufferDescriptorType_InputBuffer;
        it.iobufs[2].type = eCQelBufferDescriptorType_OutputBuffer;
        mInfo.builtinProgramId = 2;
        answer(link::described, 2);
        answer(link::loaded, 2);
        Runner::FrameContext& ctx = filter.contexts[first];
        CNexoSharedMemoryHandle memory;
        memory.data = client->GetIpcSharedBuffer(192, memory.index);
        const auto address = reinterpret_cast<std::uintptr_t>(memory.data);
        ctx.intermediate = address, ctx.inputs[1] = address + 64, ctx.outputs[1] = address + 128;
        EXPECT_EQ(CDcnProcFiske::NetProcessor(ctx, first, mInfo, memory, 1), 0);
        const sNexoIpcProgramCallParam& call = ctx.ipcCfg[1];
        EXPECT_EQ(call.bufNbr, 4u);
        EXPECT_EQ(call.bufAddr[1], reinterpret_cast<void*>(address));
        EXPECT_EQ(call.bufAddr[2], reinterpret_cast<void*>(address + 64));
        EXPECT_EQ(call.bufAddr[3], reinterpret_cast<void*>(address + 128));
        EXPECT_EQ(call.bufIndex[3], memory.index);
        EXPECT_EQ(call.progCallPacket.frameNbr, 0x2340);
        it.numIoBuffers = 0;
        EXPECT_EQ(CDcnProcFiske::NetProcessor(filter.contexts[second], second, mInfo, {}, 0), 0);

        answer(link::called, 3, first);
        EXPECT_THAT(filter.finished, ElementsAre());
        answer(link::called, 8, second);
        answer(link::called, 2, first);
        EXPECT_THAT(filter.finished, ElementsAre(second, first));

        // What no frame of ours has asked for.
        answer(link::called, 2, 4);
        answer(link::called, 99, 0);
        EXPECT_EQ(filter.finished.size(), 2u);

        EXPECT_EQ(filter.outstanding(), 2);
        filter.frame({}), filter.frame({});
        EXPECT_EQ(filter.outstanding(), 4);
        for (std::uint32_t index = 0; index < 4; ++index)
            EXPECT_EQ(filter.give_back(index), 0);
        EXPECT_EQ(filter.PropertyWrite(3, 0x1901, 5), 0);
        EXPECT_THAT(filter.written, ElementsAre(3, 0x1901, 5));
    });
}

TEST_F(NetworkRunner, NobodyWaitsForALinkThatIsGone) {
    run_bound([&](Runner& filter) {
        prepare(filter);
        EXPECT_EQ(prepared, 1); // it waits for the description
        camera::unbind_neural_link(0);
        pellum::port::sleep(2);
        EXPECT_EQ(prepared, -1);
        prepared = 1;
        prepare(filter);
        EXPECT_EQ(prepared, -1);
        EXPECT_EQ(CDcnProcFiske::NetProcessor(filter.contexts[0], 0, mInfo, {}, 0), -1);

        // Bound anew, it has none of the programs that were loaded.
        EXPECT_EQ(neighbour.bind(), 0);
        mInfo.desc.numIoBuffers = 0;
        EXPECT_EQ(CDcnProcFiske::NetProcessor(filter.contexts[0], 0, mInfo, {}, 0), -1);
        EXPECT_EQ(client->LoadProgram(user, 0, 2, &mInfo.ctx), -1);
    });
    EXPECT_THAT(log, HasSubstr("nexoclient not ready"));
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
        EXPECT_EQ(verify(), -1);
        const auto bind = [&] {
            neighbour.bind_with_networks(*client, {8}, [](std::uint32_t) { return 64u; });
        };
        bind();
        EXPECT_EQ(verify(), 0);
        EXPECT_THAT(log, AllOf(HasSubstr("Network done"), HasSubstr("0 out of 64")));
        expected[3] = std::byte{5};
        EXPECT_EQ(verify(), 0);
        EXPECT_THAT(log, HasSubstr("1 out of 64"));
        EXPECT_EQ(verify(63), -1);
        EXPECT_EQ(verify(64, 65), -1);

        // The silent one may still write, so its memory isn't given to anybody else.
        const auto next_index = [&] {
            std::uint32_t index = 0;
            void* const buffer = client->GetIpcSharedBuffer(64, index);
            client->ReturnIpcSharedBuffer(buffer, index);
            return index;
        };
        const std::uint32_t index = next_index();
        client->PropertyWrite(CNexoClient::bypassProperty, 0);
        EXPECT_EQ(verify(), -1);
        EXPECT_THAT(log, HasSubstr("doesn't answer"));
        EXPECT_NE(next_index(), index);
        camera::unbind_neural_link(0);
        bind();
        EXPECT_EQ(next_index(), index);
        EXPECT_EQ(verify(), 0);
        delete client;
    });
}

} // namespace
