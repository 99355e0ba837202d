// The client alone, with the test in the server's place. camera/neighbour/ has both firmwares.

#include "camera/filters/nexo/CNexoUtils.h"
#include "camera/filters/nexo/test/lonely_link.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>

namespace {

namespace wire = neural::link;
using testing::HasSubstr, testing::ElementsAre;

// Only user gets an access point at the client; stranger has none, so a test can tell what depends
// on being registered. heard, unserved and results collect what the client's callback and the
// asking tasks report.
struct NexoClient : camera::test::Rig {
    static constexpr std::uint32_t user = 0x75736572, stranger = 7;

    // Creates, binds and registers a client inside the rig's stop_of, and returns the text the
    // firmware stopped with, or an empty one if it didn't stop. A failed ASSERT_EQ leaves the
    // inner lambda at once, so neither the body nor the delete runs then.
    std::string stop_of_bound(const std::function<void()>& body) {
        return stop_of([&] {
            client = new CNexoClient("NexoClient", nullptr, 50);
            ASSERT_EQ(link.bind(), 0);
            client->RegIpcSapCallBack(user, 0, count, this, nullptr);
            body();
            delete client;
        });
    }
    void run_bound(const std::function<void()>& body) { EXPECT_EQ(stop_of_bound(body), "") << log; }
    // The last argument is the fixture that was handed over at registration. A call that came back
    // arrives here too, marked with the command unserved, and is counted apart from true answers.
    static void count(void* record, std::size_t, void* test) {
        auto& it = *static_cast<NexoClient*>(test);
        const auto& packet = static_cast<sNexoIpcProgramCallParam*>(record)->progCallPacket;
        ++(packet.hdr.cmd == CNexoClient::unserved ? it.unserved : it.heard);
    }

    // Plays the neighbour by handing a packet straight to the client's bus callback. `size` is
    // what the header claims and `sent` is how many bytes are passed, so that a test can make the
    // two disagree. The spare bytes behind the packet keep a longer `sent` inside the object.
    void answer(std::uint16_t cmd, std::uint32_t to, std::uint32_t slot, std::uint32_t size = 48,
                unsigned sent = 64) {
        sCDMediaBusManagerRecvBufMsg message = {};
        struct {
            sNexoIpcProgCallSubPacket packet;
            std::byte more[32];
        } it{{.hdr = {0, cmd, to, size}, .builtinProgramId = slot}, {}};
        CNexoClient::SAPServiceCallBackFunc(&message, sizeof(message), &it, sent, client);
    }
    /// On a task of its own.
    void ask_for_description(std::uint32_t who) {
        // The task reads asker from the fixture when it runs, so the sleep at the end has to let
        // it get there before the next call overwrites the value.
        asker = who;
        const auto task = [] {
            auto& test = *static_cast<NexoClient*>(CTaskPool::InqTaskArg());
            sNexoProgramDescription it;
            // This blocks until the client has an answer or gives up, so the length of results
            // tells how many callers have returned.
            const int rc = test.client->GetProgramDescription(test.asker, 0, 3, &it);
            test.results.push_back(rc);
            CTaskPool::Instance()->Terminate(0);
        };
        CTaskPool::Instance()->Spawn("ASKER", 60, 4096, task, this, true);
        pellum::port::sleep(2);
    }

    camera::test::LonelyLink link{machine};
    CNexoClient* client = nullptr;
    std::uint32_t asker = 0, heard = 0, unserved = 0;
    std::vector<int> results;
};

// Three callers want slot 3, the first of them without an access point. The single answer is
// addressed to that one and still releases the other two. The log shows one request in total,
// because later callers join the one that is under way.
TEST_F(NexoClient, OneAnswerWakesAllCallersAlsoWithoutAnAccessPoint) {
    run_bound([&] {
        for (const std::uint32_t who : {stranger, user, user})
            ask_for_description(who);
        // Nothing has been answered yet, so all three must still be waiting.
        EXPECT_THAT(results, ElementsAre());
        answer(wire::described, stranger, 3);
        pellum::port::sleep(2);
        EXPECT_THAT(results, ElementsAre(0, 0, 0));
        client->Info(CLogger::Print);
    });
    EXPECT_THAT(log, HasSubstr("ERROR: Could find NEXO user SAP service\n"));
    EXPECT_THAT(log, HasSubstr("  total request GetDescription = 1\n"));
}

// A request command that reaches the client is its own request returned. It fails both waiting
// callers with -1, while a returned call goes to the callback as unserved. The failure isn't kept:
// a new request for slot 3 succeeds once it is answered.
TEST_F(NexoClient, ARequestThatComesBackHasFailed) {
    run_bound([&] {
        ask_for_description(user);
        ask_for_description(user);
        answer(wire::describe, user, 3);
        answer(wire::call, user, 4, 64);
        pellum::port::sleep(2);
        EXPECT_THAT(results, ElementsAre(-1, -1));
        EXPECT_EQ(unserved, 1u);
        ask_for_description(user);
        answer(wire::described, user, 3);
        pellum::port::sleep(2);
        EXPECT_THAT(results, ElementsAre(-1, -1, 0));
    });
    EXPECT_THAT(log, HasSubstr("ERROR: NexoClient cmd 0 not expected"));
}

TEST_F(NexoClient, UnbindingWaits200msAndThenFailsItsCallers) {
    run_bound([&] {
        ask_for_description(user);
        ask_for_description(user);
        const std::uint64_t start = machine.now();
        EXPECT_EQ(camera::unbind_neural_link(0), 0);
        // The machine's clock makes 24,000 ticks a millisecond, so 200 ms are 4,800,000 ticks; 3
        // ms either way are tolerated.
        EXPECT_NEAR(double(machine.now() - start) / 24'000, 200, 3);
        // With the link unbound, a request doesn't wait at all: its -1 is there within the short
        // sleep of ask_for_description().
        ask_for_description(user);
        EXPECT_THAT(results, ElementsAre(-1, -1, -1));
    });
    EXPECT_THAT(log, HasSubstr("NEXO IPC command 200ms timeout"));
}

// Slot 4 is described and loaded, after which nobody answers. The client must refuse what it can't
// take instead of blocking, and must still accept its buffer back, unbind and bind again.
TEST_F(NexoClient, OutlivesAServerThatHasCrashed) {
    run_bound([&] {
        constexpr int tickets = 80, blocks = 16;
        answer(wire::described, user, 4);
        answer(wire::loaded, user, 4);
        std::uint32_t index;
        void* const buffer = client->GetIpcSharedBuffer(64, index);
        int taken = 0;
        // Twice as many calls as tickets are tried, 160 in all. Exactly 80 - 16 = 64 are taken and
        // the others return an error at once, or the loop would hang here.
        for (int n = 0; n < 2 * tickets; ++n) {
            sNexoIpcProgramCallParam call{.bufNbr = 1};
            taken += client->CallProcedure(user, 0, 4, &call) == 0;
        }
        EXPECT_EQ(taken, tickets - blocks);
        // Slot 3 was never described, so this needs a request of its own, and it fails without
        // waiting for an answer.
        ask_for_description(user);
        EXPECT_THAT(results, ElementsAre(-1));
        EXPECT_EQ(client->ReturnIpcSharedBuffer(buffer, index), 0);
        EXPECT_EQ(camera::unbind_neural_link(0), 0);
        EXPECT_EQ(link.bind(), 0);
    });
}

TEST_F(NexoClient, ACallNeedsAllItsBuffers) {
    run_bound([&] {
        answer(wire::described, user, 4);
        answer(wire::loaded, user, 4);
        constexpr std::uint64_t size = 64;
        std::uint32_t index;
        auto* const buffer = static_cast<std::byte*>(client->GetIpcSharedBuffer(size, index));
        const struct {
            std::byte* address;
            std::uint64_t size;
            std::uint32_t index;
            // Each row breaks one property of the second buffer, but for the last. There, 63 bytes
            // from offset 1 end exactly at byte 64, so a part of a buffer will do. In the third
            // row, 65 bytes from offset 0 reach one byte too far.
            int rc;
        } calls[] = {{nullptr, size, index, -1},    {buffer, 0, index, -1},
                     {buffer, size + 1, index, -1}, {buffer - 1, size, index, -1},
                     {buffer, size, index + 1, -1}, {buffer + 1, size - 1, index, 0}};
        for (const auto& it : calls) {
            // The first buffer stays null with index 0 and doesn't make the call fail; only the
            // second decides the result.
            sNexoIpcProgramCallParam call{.bufNbr = 2,
                                          .bufAddr = {nullptr, it.address},
                                          .bufSize = {0, it.size},
                                          .bufIndex = {0, it.index}};
            EXPECT_EQ(client->CallProcedure(user, 0, 4, &call), it.rc) << &it - calls;
        }
    });
}

// The link is bound at the start, so a second binding is refused, as is unbinding a number that
// isn't bound. After all the refusals a proper binding must still work.
TEST_F(NexoClient, BadBindingsChangeNothing) {
    run_bound([&] {
        EXPECT_EQ(camera::bind_neural_link(link.rings()), -1);
        EXPECT_EQ(camera::unbind_neural_link(1), -1);
        EXPECT_EQ(camera::unbind_neural_link(4), -1);
        EXPECT_EQ(camera::unbind_neural_link(0), 0);
        EXPECT_EQ(camera::unbind_neural_link(0), -1);
        using Rings = sCIspRingPair;
        // Every case spoils one field of an otherwise valid pair, so that field alone explains the
        // refusal. The rings are 0x8000 bytes long, which makes 0x9000 too much.
        for (const auto& [field, value] :
             std::initializer_list<std::pair<std::uint32_t Rings::*, std::uint32_t>>{
                 {&Rings::readAddress, 0},
                 {&Rings::readLength, 0x9000},
                 {&Rings::writeLength, 8},
                 {&Rings::notifierAddress, 0x1000},
                 {&Rings::notifierAddress, link.rings().notifierAddress + 2}}) {
            Rings rings = link.rings();
            rings.*field = value;
            EXPECT_EQ(camera::bind_neural_link(rings), -1) << value;
        }
        // With their memory zeroed the rings are refused even at valid addresses; bind() prepares
        // them again first.
        link.clear_rings();
        EXPECT_EQ(camera::bind_neural_link(link.rings()), -1);
        EXPECT_EQ(link.bind(), 0);
    });
}

TEST_F(NexoClient, AHostWithoutMemoryGetsABindingOrABufferRefused) {
    run_bound([&] {
        EXPECT_EQ(camera::unbind_neural_link(0), 0);
        chip::MemoryServer& memory = host.memory();
        // Counted after unbinding, so that the failed binding can be seen to give back whatever it
        // had obtained before the refusal.
        const std::size_t before = memory.blocks().size();
        memory.refuses = 5; // one of the programs' blocks, or more
        EXPECT_EQ(link.bind(), -1);
        EXPECT_EQ(memory.blocks().size(), before);
        memory.refuses = 0;
        ASSERT_EQ(link.bind(), 0);

        std::uint32_t index;
        // A refused buffer is a null and no stop, and it doesn't spoil the next attempt.
        memory.refuses = 1;
        EXPECT_EQ(client->GetIpcSharedBuffer(64, index), nullptr);
        memory.refuses = 0;
        EXPECT_NE(client->GetIpcSharedBuffer(64, index), nullptr);
    });
}

TEST_F(NexoClient, ABurstOfAnswersNeverHoldsTheBusUp) {
    run_bound([&] {
        // The client was created with priority 50, so at 40 the test keeps the processor. The
        // callback may only queue the answers: none is heard until the test sleeps, and then all
        // 100 are, so none was dropped either.
        pellum::port::set_priority(pellum::port::self(), 40); // as urgent as a bus can be
        for (int n = 0; n < 100; ++n)
            answer(wire::called, user, 0, 64);
        EXPECT_EQ(heard, 0u);
        pellum::port::sleep(2);
        EXPECT_EQ(heard, 100u);
    });
}

TEST_F(NexoClient, RandomAnswersWithinTheRulesAreTaken) {
    run_bound([&] {
        // The fixed seed gives the same sequence in every run.
        std::mt19937 random(1);
        std::uint32_t calls = 0;
        for (int n = 0; n < 3000; ++n) {
            const auto cmd = static_cast<std::uint16_t>(random() % 10);
            const bool is_answer = cmd >= wire::described && cmd <= wire::called;
            // Commands that aren't answers go to stranger only, since one addressed to user may
            // stop the firmware, as command 8 does in bad_answers.
            const std::uint32_t to = is_answer && random() % 2 ? user : stranger;
            const bool is_free = !is_answer || cmd == wire::called;
            // Free commands take any slot and a size of 0 to 68. The others need a slot of 0 to 14
            // and a size of exactly 48. Between 44 and 68 bytes are sent, 68 being the most that
            // is accepted.
            answer(cmd, to, is_free ? random() : random() % 15, is_free ? random() % 69 : 48,
                   44 + random() % 25);
            calls += cmd == wire::called && to == user;
        }
        pellum::port::sleep(2);
        EXPECT_EQ(heard, calls);
    });
}

TEST_F(NexoClient, HasSixteenUsersAndSeventeenBuffers) {
    run_bound([&] {
        // The fixture's user holds the first place, so 2 to 16 fill the other 15 and 17 is
        // refused. Registering each twice shows that a known user doesn't take a second place.
        for (std::uint32_t n = 2; n <= 17; ++n)
            for (int attempt = 0; attempt < 2; ++attempt)
                EXPECT_EQ(client->RegIpcSapCallBack(n, 0, count, this, nullptr), n <= 16 ? 0 : -1);
        std::uint32_t index = 0;
        void* last = nullptr;
        for (int n = 0; n < 17; ++n)
            EXPECT_NE(last = client->GetIpcSharedBuffer(64, index), nullptr);
        // Kept apart because the failing request below is given the same variable.
        const std::uint32_t lastIndex = index;
        EXPECT_EQ(client->GetIpcSharedBuffer(64, index), nullptr);
        EXPECT_EQ(client->ReturnIpcSharedBuffer(last, lastIndex), 0);
        EXPECT_NE(client->GetIpcSharedBuffer(64, index), nullptr);
    });
}

// The sizes are the maximum of each type: 10 for the one scratch buffer, 30 out of 30 and 20 for
// the inputs, 40 for the output.
TEST_F(NexoClient, AModelHasTheLargestSizeOfEachKind) {
    run([] {
        using Buffer = sCQelBufferDescriptor;
        CNexoModelInfo model;
        model.desc = {4,
                      0,
                      {Buffer::of(2, neural::scratch_buffer, 0, 10),
                       Buffer::of(3, neural::input_buffer, 0, 30),
                       Buffer::of(4, neural::input_buffer, 0, 20),
                       Buffer::of(5, neural::output_buffer, 0, 40)},
                      0,
                      {}};
        EXPECT_TRUE(InfoProgramDesc(model.desc, model, 0));
        EXPECT_THAT(
            (std::array{model.intermediateBufSize, model.inputBufSize, model.outputBufSize}),
            ElementsAre(10, 30, 40));

        // Every change is made to a fresh copy of the valid description, so the cases don't add
        // up.
        const auto serves = [&](auto change) {
            sNexoProgramDescription desc = model.desc;
            change(desc);
            return InfoProgramDesc(desc, model, 0);
        };
        EXPECT_FALSE(serves([](auto& it) { it.numIoBuffers = 3; })) << "there is no output";
        EXPECT_FALSE(serves([](auto& it) { it.numIoBuffers = 8; }));
        EXPECT_FALSE(serves([](auto& it) { it.iobufs[1].type = 5; }));
        // Copying the last descriptor over the one before it leaves two outputs.
        EXPECT_FALSE(serves([](auto& it) { it.iobufs[2] = it.iobufs[3]; }));
    });
}

struct BadAnswer {
    std::uint16_t cmd;
    std::uint32_t program, size, sent;
    const char* stop;
};
// Names the failing case in the test's messages. Command 7 occurs twice, so size and sent are
// needed to tell 7_64_69 from 7_69_64.
void PrintTo(const BadAnswer& it, std::ostream* out) {
    *out << it.cmd << '_' << it.size << '_' << it.sent;
}
struct NexoClientStops : NexoClient, testing::WithParamInterface<BadAnswer> {};

TEST_P(NexoClientStops, AtAnAnswerAgainstTheRules) {
    const BadAnswer& it = GetParam();
    EXPECT_EQ(stop_of_bound([&] {
                  answer(it.cmd, user, it.program, it.size, it.sent);
                  // The client handles queued answers on its own task, so the stop may come only
                  // while the test sleeps.
                  pellum::port::sleep(2);
              }),
              it.stop);
}

// Each row goes just past a limit or breaks a fixed size: 69 bytes where 68 are the most, 64 where
// a description needs 48, and slot 15 where 14 is the last.
constexpr BadAnswer bad_answers[] = {
    {8, 0, 64, 64, "0"},
    {7, 0, 64, 69, "cmdBuf->Size() >= sizeof(*pMsg) + subPacketSize"},
    {7, 0, 69, 64, "maxCmdBufSize >= sizeof(*pMsg) + pCmdHdr->size"},
    {4, 0, 64, 64, "pProgDescSubPacket->hdr.size == sizeof(sNexoIpcProgDescSubPacket)"},
    {5, 15, 48, 48, "pProgramItem"},
};
INSTANTIATE_TEST_SUITE_P(Answers, NexoClientStops, testing::ValuesIn(bad_answers));

} // namespace
