// The smaller classes, each on a task of the running firmware.

#include "arch/tag.h"
#include "neural/common/misc/tunable/TunableManager.h"
#include "neural/nexoEngine/common/NexoDebugEvents.h"
#include "neural/nexoEngine/test/subject.h"
#include "neural/softwareEngine/CNexoSwEngineMaster.h"
#include "neural/ssi/src/common/CWorkTaskCore.h"
#include "neural/ssi/src/common/CWorkThreadInfo.h"
#include "pellum/objects/CLogger.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// A job on a tensor of three dimensions, whose rows have a gap behind them.
template <typename In, typename Out>
void check_argmax(CQelTensor::Type in, CQelTensor::Type out, std::mt19937& random) {
    const std::uint32_t axis = random() % 3;
    const auto extent = [&] { return static_cast<std::uint32_t>(1 + random() % 6); };
    const std::uint32_t size[3] = {extent(), extent(), extent()};
    // Steps count elements, and each row is followed by two unused ones. Sizes 4, 3 and 2 give
    // steps of 1, 6 and 18 and a buffer of 36 elements.
    const std::uint32_t step[3] = {1, size[0] + 2, (size[0] + 2) * size[1]};
    std::vector<In> input(step[2] * size[2]);
    // The numbers run from -4 to 1. In an unsigned type the negative ones become the largest, so
    // -1 is 255 in uint8 and wins there.
    for (In& value : input) // few values, so that there are ties; often none above 0
        value = static_cast<In>(static_cast<int>(random() % 6) - 4);
    // An index is at most 5, so 99 marks an element that the job has not written.
    std::vector<Out> output(input.size(), 99);

    const swe::ReduceParameters parameters{1, axis};
    // The job points to this semaphore, the parameters and both buffers, all of them local. The
    // function must therefore not return before the callback has signalled.
    const neural::Semaphore done("done");
    swe::JobConfig job{.callback =
                           [](int status, void*, void* semaphore, void*) {
                               EXPECT_EQ(status, 0);
                               static_cast<neural::Semaphore*>(semaphore)->signal();
                           },
                       .arguments = {const_cast<neural::Semaphore*>(&done)},
                       .parameters = &parameters,
                       .numTensors = 2,
                       .input = {input.data(), in, 3, {}, {}},
                       .output = {output.data(), out, 3, {}, {}}};
    // Both tensors use the same steps, though the output has only one element along the axis.
    // Strides are in bytes: a step of 6 is 6 bytes for int8 and 24 for uint32.
    for (std::uint32_t i = 0; i < 3; ++i) {
        job.input.size[i] = size[i];
        job.output.size[i] = i == axis ? 1 : size[i];
        job.input.stride[i] = step[i] * sizeof(In);
        job.output.stride[i] = step[i] * sizeof(Out);
    }
    ASSERT_TRUE(CNexoSwEngineMaster::pInstance_->Submit(random() % 8, job));
    done.wait();

    // Takes the position apart again. With steps 1, 6 and 18, element 27 is at 3, 1, 1, since 3 +
    // 6 + 18 = 27.
    for (std::uint32_t at = 0; at < output.size(); ++at) {
        const std::uint32_t place[3] = {at % step[1], at % step[2] / step[1], at / step[2]};
        // Elements in the gap of a row, or beyond the first along the axis, are not part of the
        // output and must be as they were.
        if (place[axis] != 0 || place[0] >= size[0]) {
            ASSERT_EQ(output[at], 99);
            continue;
        }
        std::vector<In> line;
        for (std::uint32_t i = 0; i < size[axis]; ++i)
            line.push_back(input[at + i * step[axis]]);
        // max_element answers the first of equal values, so the engine must settle a tie in favour
        // of the lowest index.
        ASSERT_EQ(output[at], std::max_element(line.begin(), line.end()) - line.begin());
    }
}

// Notes message ids and request marks in one list, in the order in which its task handles them.
// Being less urgent, it gets on only while the test waits, which makes the list predictable at
// each point.
struct Recorder final : CWorkTask {
    Recorder() : CWorkTask(arch::tag("Test"), 2, 90) {} // less urgent than the test
    void msgHandler(const _sMessage& message, std::uint32_t) override {
        seen.push_back(message.id);
        EXPECT_FALSE(CWorkThreadInfo::pInstance->AddWorkThread(pCore, 0));
    }
    bool rpcHandler(const _sRpcMsg& request, _sRpcMsg&) override {
        seen.push_back(request.mark);
        return true;
    }
    // Posts to the core directly instead of through the message queue, so the test can choose the
    // mark, even a wrong one.
    void request(std::uint16_t mark) {
        pCore->Post({CWorkTaskCore::sReq::remote_request, {}, {0, 0, mark, {}}});
    }
    std::vector<std::uint32_t> seen;
};

} // namespace

TEST_F(NeuralEngine, ArgmaxJobsEqualMaxElement) {
    on_firmware([] {
        // One generator with a fixed seed serves all the jobs, so each differs and a failure comes
        // back in the next run.
        std::mt19937 random(1);
        for (int round = 0; round < 50; ++round) { // more jobs than the pool has
            using T = CQelTensor;
            check_argmax<std::int8_t, std::uint32_t>(T::int8, T::uint32, random);
            check_argmax<std::uint8_t, std::uint32_t>(T::uint8, T::uint32, random);
            check_argmax<std::uint32_t, std::uint32_t>(T::uint32, T::uint32, random);
            check_argmax<float, float>(T::float32, T::float32, random);
        }
        // 50 rounds of four jobs, each counted exactly once.
        EXPECT_EQ(CNexoSwEngineMaster::Profiler().node(sSweProfileNodeDesc::whole).count, 200u);
    });
}

TEST_F(NeuralEngine, AWorkTaskGetsItsMessagesInOrderAndASenderWaitsForRoom) {
    on_firmware([] {
        Recorder task;
        // The first two sends fill the queue. After that each send waits until the recorder has
        // taken a message: the third for 1, the fourth for 2, the fifth for 3. By then 1 and 2 are
        // handled, and 3 is taken but not yet noted.
        for (const std::uint32_t id : {1, 2, 3, 4, 5})
            task.sendMsg({id, {}});
        EXPECT_THAT(task.seen, ElementsAre(1, 2)); // the third is on its way, two fill the queue
        // Only the request with the valid mark, 0x3030, gets to the handler; the one with 0x3031
        // is dropped before it.
        task.request(0x3031);
        task.request(_sRpcMsg::validMark);
        // Sleeping lets the less urgent recorder handle all that is left.
        pellum::port::sleep(5);
        EXPECT_THAT(task.seen, ElementsAre(1, 2, 3, 4, 5, 0x3030));

        const msgQId_t queue = msgQCreate(4, 1);
        std::uint32_t word = 0, size = sizeof(word);
        // Receiving from an empty queue fails at once instead of waiting, and so does sending
        // eight bytes where a message has four.
        EXPECT_EQ(msgQRecv(queue, &word, &size), -1);
        EXPECT_EQ(msgQSend(queue, "too long", 8), -1);
        msgQDelete(queue);
        // Using a deleted queue logs a failed assertion and answers -1, but the machine runs on,
        // as TearDown checks.
        EXPECT_EQ(msgQSend(queue, &word, size), -1);
        EXPECT_EQ(semaTake(MAXSEMANBR, true), -1);
    });
    host.rest(5);
    EXPECT_THAT(log, HasSubstr("assertion failed: true == msgQCb[msgQ].used\n"));
}

TEST_F(NeuralEngine, EventsOfAnotherNetworkWaitForItsCollector) {
    on_firmware([] {
        // The collector gets one address for both, so the events must lie directly behind the
        // head.
        struct {
            _sCNexoStatsDataDbgEvent head;
            _sCNexoStatsDataDbgEvent::Event events[2];
        } block;
        NexoDebugEvents other(4, 1, 0, {});
        NexoDebugEvents own(5, 1, NETWORK_EVENTS_BY_TICK,
                            {reinterpret_cast<std::byte*>(&block), 2});
        // The entries are for network 5 but go in through the collector of network 4. There is
        // room for 1024, and the next is refused.
        for (std::uint32_t n = 0; n <= 1024; ++n)
            ASSERT_EQ(other.AddEntry({_sEventInfo::of(10, 5, n), n}), n < 1024 ? 0 : -1);
        // The first Done must leave the foreign events alone, or the second would find nothing to
        // store.
        other.Done(0);
        own.Done(0);
        // The block has room for two events, yet its head still tells that there were 1024.
        EXPECT_THAT(block.head, testing::FieldsAre(2, 2, 1024));
        // The plus passes a copy, because the macro would otherwise bind a reference to the
        // member.
        EXPECT_EQ(+block.events[1].tid, 1022u);
        EXPECT_EQ(own.Statistics().firstTid[10], 1023u);

        for (int n = 0; n <= 8; ++n) // the table has eight entries for each TD
            EXPECT_EQ(own.AddEntry({_sEventInfo::of(NEXO_TM_EVENT_START, 5, 0), 1}),
                      n < 8 ? 0 : -1);
        EXPECT_EQ(own.AddEntry({_sEventInfo::of(14, 5, 0), 1}), -1);
    });
}

TEST_F(NeuralEngine, ATunableKeepsTheBitsOutsideItsMaskUnlessItSetsThem) {
    set(neural::property::engine_power, 1);
    host.hardware().engine().write(0x100, 4, 0xF0F0);
    on_firmware([] {
        // The value has a bit outside the mask. 0xF0F0 without the mask's bits is 0xF000, and with
        // 0x0103 set it is 0xF103; a write limited to the mask would give 0xF003.
        constexpr sTunable row[] = {{0x100, 0x00FF, 0x0103}};
        const sTunableTable table{"test", neural::reg::engine, row};
        TunableManager::mInstance->WriteTunables(&table);
    });
    EXPECT_EQ(host.hardware().engine().read(0x100, 4), 0xF103u);
}

TEST_F(NeuralEngine, TheHardwareStateListsItsSectionsAndBanks) {
    on_firmware([] { CObject::GetByName("hwState")->Info(CLogger::Print); });
    host.rest(5);
    EXPECT_THAT(log, HasSubstr("sectionState[0] = 0\nbankState[0][0] = 0\nbankState[0][1] = 0\n"));
}

/// The firmware has masked its interrupts, and the doorbell goes with the power.
TEST_F(NeuralEngine, WhatTheHostHandsBackOnTheWayToSleepIsFoundAfterTheWake) {
    Subject it(host, 2);
    ASSERT_TRUE(it.start());
    chip::BackChannel& back = host.back_channel();
    back.stall(true);
    std::vector<std::uint64_t> sent;
    while (sent.size() < 4)
        sent.push_back(it.send());
    // Time for the four calls to run while their messages lie unread at the host.
    host.rest(30);
    const sCQelCmdHeader command{0, CQEL_CMD_SUSPEND, 0};
    bool is_answered = false;
    // The answer comes only after the wake, so the command is sent with a callback instead of
    // being waited for here.
    ASSERT_TRUE(host.commands().send(std::as_bytes(std::span(&command, 1)), sizeof command,
                                     [&](chip::CommandSender::Answer) { is_answered = true; }));
    ASSERT_TRUE(host.link().wait_for_sleep());
    // Reading resumes only now that the firmware sleeps, so nothing can tell it of the messages
    // that come back.
    back.stall(false);
    host.wrapper().reset();
    host.hardware().power_on();
    ASSERT_TRUE(host.link().resume() && host.wait([&] { return is_answered; }));
    host.rest(50);
    // Each call has ended once, in the order of sending, although the sleep came between.
    EXPECT_EQ(ended(), sent);
    EXPECT_EQ(it.run(it.call()), ProgramEvent::completed);
}

TEST_F(NeuralEngine, DeletingTheControllerEndsWhatRunsAndGivesEverythingBack) {
    Subject it(host, 3);
    ASSERT_TRUE(it.start());
    // Held tasks don't finish, so the call is surely still running when the controller goes.
    tasks().hold(true);
    const std::uint64_t call = it.send();
    on_firmware([] {
        // The program isn't stopped first, and afterwards nobody could answer that request. The
        // subject's destructor only takes back its own memory.
        delete CObject::GetByName("NEXO");
        for (const char* const name : {"NexoEngine", "prog", "myWork", "worker7", "job127"})
            EXPECT_EQ(CObject::GetByName(name), nullptr) << name;
    });
    EXPECT_THAT(kinds(call), ElementsAre(ProgramEvent::started, ProgramEvent::aborted));
    EXPECT_EQ(host.link().memory().blocks().size(), 1u) << "only the logger's is left";
    EXPECT_EQ(host.hardware().domains_on(), 0u);
}

TEST(NeuralTd, GroupsWriteConsecutiveRegistersAndStayWithinBounds) {
    // Bit 24 of Hdr4 announces one more header word before the groups: the second case lacks it
    // and fails, the third skips 5 << 2 and starts at 9 << 2.
    constexpr std::uint32_t extended = 1 << 24, last = neural::td::register_words - 1;
    // A group starts with a word that has the number of values less one from bit 26 on and the
    // first register from bit 2 on. So 1 << 26 | 5 << 2, 1, 2 writes 1 to register 5 and 2 to
    // register 6. The last two cases fail because one would write beyond the last register and the
    // other announces two values but brings one.
    const struct {
        std::uint32_t Hdr4;
        std::vector<std::uint32_t> rest;
        std::optional<std::map<std::uint32_t, std::uint32_t>> written;
    } cases[] = {
        {0, {}, std::map<std::uint32_t, std::uint32_t>{}},
        {extended, {}, std::nullopt},
        {extended, {5 << 2, 9 << 2, 1}, {{{9, 1}}}},
        {0, {1 << 26 | 5 << 2, 1, 2, last << 2, 3}, {{{5, 1}, {6, 2}, {last, 3}}}},
        {0, {1 << 26 | last << 2, 1, 2}, std::nullopt},
        {0, {1 << 26 | 5 << 2, 1}, std::nullopt},
    };
    for (const auto& [Hdr4, rest, wanted] : cases) {
        std::vector<std::uint32_t> words = {0, 0, 0, 0, Hdr4, 0, 0};
        words.insert(words.end(), rest.begin(), rest.end());
        nexo_TD_HEADER_t header;
        std::map<std::uint32_t, std::uint32_t> written;
        const bool good =
            neural::td::parse(std::as_bytes(std::span(words)), header,
                              [&](auto index, auto value) { written[index] = value; });
        // A failed parse may have reported some registers before it met the fault, so what was
        // written counts only after success.
        EXPECT_EQ(good ? std::optional(written) : std::nullopt, wanted);
    }
}
