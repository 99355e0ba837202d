// The platform under a firmware that is only a test's body.

#include "arch/mmio.h"
#include "chip/devices/kedri/kedri_wrapper.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/native/machine.h"
#include "kernel/memory/mmu.h"
#include "kernel/native/start.h"
#include "pellum/board.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/hardware/CTimerManager.h"
#include "pellum/jobs/CJobTask.h"
#include "pellum/link/CController.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/memory/crc16_light.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/version.h"
#include "platform/kedri/host_mode.h"
#include "platform/kedri/registers.h"
#include "platform/korvo/CPlatformEnvironment.h"

#include <gmock/gmock.h>

// The declaration in pellum/version.h needs a definition. Its address also serves the tests below
// as one that lies in the image and not in shared memory.
extern "C" constinit const sVersionRecord version_record = {};

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr std::size_t page = 16384;

// A machine, its wrapper and a host, with the firmware reduced to `body`. The order of the members
// matters: the wrapper and the host refer to the machine, and since members are destroyed in
// reverse, `body`, `done` and `log` outlive all three, which use them.
struct Kedri : testing::Test {
    Kedri() {
        host.log().listen([this](LogKind, std::string_view line) { log += line; });
    }
    // `done` is set before Idle(), so finish() waits for the body and not for the idle loop. A
    // body that never returns leaves it false.
    void firmware() {
        _kor_native_start();
        CEnvironment* const environment = CPlatformEnvironment::Create(7, true, false, true);
        if (body) body();
        done = true;
        environment->Idle();
    }
    bool finish() {
        return host.wait([&] { return done; });
    }
    // The assertion returns from this helper alone, so after a failed start the lines behind run()
    // in the test are still executed.
    void run(std::function<void()> its_body) {
        body = std::move(its_body);
        ASSERT_TRUE(host.start() && finish()) << machine.stop_text() << log;
    }

    std::function<void()> body;
    bool done = false;
    std::string log;
    chip::Machine machine{[this](std::uint64_t) { firmware(); }, chip::Starts::again};
    chip::KedriWrapper wrapper{machine};
    chip::PellumHost host{machine, {wrapper.scratch(), wrapper.doorbells()}, sVersionRecord{}};
};

} // namespace

TEST_F(Kedri, AnnouncesItsChannelsAndReportsWhatItWasGiven) {
    // Eight words are offered, but the log is expected to show seven entries, the last of them
    // index 6 with the value 7.
    ASSERT_TRUE(host.start({.platform = 0x42, .words = {1, 2, 3, 4, 5, 6, 7, 8}}) && finish());
    EXPECT_EQ(host.wishes().channels, 7u);
    EXPECT_EQ(host.wishes().table_size, 44'864u);
    EXPECT_EQ(host.wishes().extra_heap, 16u << 20);
    for (const char* const line :
         {"mode = TARGET, ID = 0x000042", "Boot arguments entries : 7\n",
          "0x000006\n    0006: 0x7\n", "[16.0 MB]", "Extra heap", "page wiring: enabled\n"})
        EXPECT_THAT(log, HasSubstr(line));
}

TEST_F(Kedri, DoesWithoutAnExtraHeap) {
    ASSERT_TRUE(host.greet());
    // The start is taken in single steps here because the block must be changed between prepare()
    // and lend().
    sBootArgs block = host.prepare({});
    block.extra_heap_size = 0;
    ASSERT_TRUE(host.lend(block));
    ASSERT_TRUE(host.open() && finish()) << machine.stop_text();
    EXPECT_THAT(log, Not(HasSubstr("Extra heap")));
    EXPECT_THAT(log, HasSubstr("mmu logger : enabled"));
}

TEST_F(Kedri, RunsWithoutAHost) {
    const chip::SharedMemory memory = machine.lend(20 << 20);
    // This must be set before the machine starts, because prepare() in platform.cpp reads it while
    // the environment is being created.
    kedri::memory_without_host = {reinterpret_cast<std::byte*>(memory.address), memory.size};
    body = [] {
        void* const block = CSharedMemory::Malloc(100, 0);
        // The second request is for as many bytes as were lent altogether, while the first block
        // is still held, so it can't be met.
        CLogger::Print("block: %d, too much: %d\n", block != nullptr,
                       CSharedMemory::Malloc(20 << 20, 0) != nullptr);
        CSharedMemory::Free(block);
    };
    // The machine is started directly and not through the host, so no handshake takes place. The
    // output is then found on the serial console and not in `log`.
    machine.start();
    ASSERT_TRUE(finish()) << machine.stop_text();
    for (const char* const line :
         {"This is my first UART test", "mode = HOST", "Extra heap", "block: 1, too much: 0"})
        EXPECT_THAT(wrapper.console().output(), HasSubstr(line));
}

TEST_F(Kedri, PagesAreMappedWhileAnyRangeTouchesThem) {
    // Twelve pages hold every range: the largest offset is 15 * 8192 and the greatest length 8 *
    // 8192, together 11.5 pages.
    constexpr std::size_t pages = 12;
    const std::uintptr_t base = machine.lend(pages * page).address;
    run([&] {
        CMMU& mmu = *CMMU::Instance();
        CLogger::printEnabled = false; // every crossing is reported
        const std::size_t before = mmu.WiredRanges();
        struct Range {
            std::size_t offset, length, kind;
        };
        std::vector<Range> wired;
        // The fixed seed makes each run take the same steps, so the step number in a failure can
        // be found again.
        std::mt19937 random(1);
        // After step 2000 nothing more is wired, and the loop goes on until all ranges are gone.
        for (int step = 0; step < 2000 || !wired.empty(); ++step) {
            const auto at = [&](const Range& it) {
                return reinterpret_cast<void*>(base + it.offset);
            };
            // The more is wired, the rarer a new range: with three wired, 5 of 9 draws add
            // another, and with eight none does. So there are never more than eight.
            if (step < 2000 && (wired.empty() || random() % 9 > wired.size())) {
                // Half pages let ranges end exactly at a page's edge; five bytes less lets them
                // end just beside it.
                const std::size_t unit = random() % 2 ? page / 2 : page / 2 - 5;
                wired.push_back(
                    {random() % 16 * unit, (1 + random() % 8) * unit, random() % 2 * 2});
                // About a quarter of the new ranges repeat the oldest one, so that equal ranges
                // have several users and must be unwired as often.
                if (random() % 4 == 0) wired.back() = wired.front();
                ASSERT_EQ(
                    mmu.WireShared(at(wired.back()), wired.back().length, wired.back().kind, 0), 0);
            } else {
                // The range to go is drawn at random, so ranges don't end in the order in which
                // they began.
                const auto it = wired.begin() + static_cast<long>(random() % wired.size());
                ASSERT_EQ(mmu.UnwireShared(at(*it), it->length, it->kind, 0), 0);
                wired.erase(it);
            }
            for (std::size_t n = 0; n < pages; ++n) {
                // Both ends are half open: a range from 8192 to 16384 touches page 0 but not page
                // 1.
                const bool wanted = std::ranges::any_of(wired, [&](const Range& it) {
                    return it.offset < (n + 1) * page && n * page < it.offset + it.length;
                });
                ASSERT_EQ(_kor_mmu_is_readable(base + n * page), wanted) << step << " page " << n;
            }
        }
        EXPECT_EQ(mmu.WiredRanges(), before);
    });
}

TEST_F(Kedri, WiringRefusesWhatItCannotServe) {
    auto* const block = reinterpret_cast<std::byte*>(machine.lend(page).address);
    run([&] {
        CMMU& mmu = *CMMU::Instance();
        const std::size_t before = mmu.WiredRanges();
        EXPECT_EQ(mmu.WireShared(&version_record, 8, 0, 0), 0); // the image
        // A null pointer has its own error code, whereas the image's address above succeeds
        // without taking an entry, as the count of ranges below confirms.
        EXPECT_EQ(mmu.WireShared(nullptr, 8, 0, 0), static_cast<int>(0x80000001));
        // The address lies behind the shared window, which ends at 0xe0000000 at the latest.
        EXPECT_NE(mmu.WireShared(reinterpret_cast<void*>(0xf0000000), 8, 0, 0), 0);
        EXPECT_EQ(mmu.WiredRanges(), before);

        std::size_t taken = 0;
        // Ranges of one byte fill the table within a single page, since 4096 entries need fewer
        // bytes than its 16384.
        while (mmu.WireShared(block + taken, 1, 0, 0) == 0)
            ++taken;
        EXPECT_EQ(before + taken, 4096u); // one entry a range
        // A block from the host needs an entry of its own, and none is left. The host's count of
        // blocks at the end shows that this one didn't stay taken.
        EXPECT_EQ(CSharedMemory::Malloc(1, 0), nullptr);

        // Out of the middle of a full table, and in again.
        for (const int change : {0, 1, 0})
            for (std::size_t n = 0; n < taken; ++n) {
                // While ranges are taken out, the page must stay readable up to the last of them.
                // The pass that puts them in starts with the page unmapped, so it skips this
                // check.
                ASSERT_TRUE(change ||
                            _kor_mmu_is_readable(reinterpret_cast<std::uintptr_t>(block)));
                // 2053 is prime and `taken` no multiple of it, so each offset comes up exactly
                // once but scattered: with 4090 ranges the order begins 0, 2053, 16.
                std::byte* const at = block + n * 2053 % taken;
                ASSERT_EQ(change ? mmu.WireShared(at, 1, 0, 0) : mmu.UnwireShared(at, 1, 0, 0), 0);
            }
        EXPECT_EQ(mmu.WiredRanges(), before);
    });
    EXPECT_EQ(host.memory().blocks().size(), 1u); // the terminal's
}

TEST_F(Kedri, TakesOnlyMemoryThatAHostCanLend) {
    std::uint32_t wrong = 0; // what the host answers instead of a block
    std::vector<std::uint32_t> back;
    // A request with address 0 asks for a block; any other address gives one back and is noted.
    // Once `wrong` is 0 again, the host's real memory answers.
    host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        if (wrong == 0) return host.memory().answer(request);
        if (request.address != 0) back.push_back(request.address);
        return chip::RingMessage{request.address != 0 ? request.address : wrong, 0, 1};
    });
    const auto block = static_cast<std::uint32_t>(machine.lend(page).address);
    // Three blocks that must be refused: one 8 bytes off its alignment, one in the image, and one
    // that starts 64 bytes before the window's end, where a whole page doesn't fit.
    std::vector<std::uint32_t> answers = {
        block + 8, pellum::board.address_of(&version_record),
        static_cast<std::uint32_t>(pellum::board.shared_base + pellum::board.shared_size) - 64};
    run([&] {
        for (const std::uint32_t answer : answers) {
            wrong = answer;
            EXPECT_EQ(CSharedMemory::Malloc(page, 0), nullptr) << answer;
        }
        // With a cadence the host hears of it from a less urgent task than this one.
        EXPECT_EQ(CEnvironment::ChannelManagerGet("SHAREDMALLOC")->DoorBellCadenceSet(1000), 0);
        CTaskPool& tasks = *CTaskPool::Instance();
        // `wrong` still holds the last bad answer here. Waiting for the task's end keeps it so
        // until the refusal is over; with 0 any earlier, this request would be met.
        tasks.WaitTillDie(tasks.Spawn(
            "URGENT", 56, 4096, [] { CSharedMemory::Malloc(page, 0); }, nullptr, true));
        wrong = 0;
        EXPECT_NE(CSharedMemory::Malloc(page, 0), nullptr);
    });
    // The last address was refused twice, once in the loop and once in the urgent task, so it must
    // also come back twice.
    answers.push_back(answers.back());
    EXPECT_EQ(back, answers);
}

TEST_F(Kedri, DoorbellsAndTimersReachTheirHandlers) {
    // Static, because the handlers are passed as plain function pointers, and a lambda that
    // captures can't become one.
    static std::vector<unsigned> served;
    run([] {
        const auto note = [](void*, unsigned source) { return served.push_back(source), 1; };
        // Source 114 is doorbell 3 and 113 doorbell 2, counted from 111. They are registered in
        // falling order, yet served in rising order below.
        for (const unsigned source : {114u, 113u})
            CISRManager::Instance()->Register(source, +note, nullptr);
        const auto tick = [](unsigned long n, void*) {
            served.push_back(static_cast<unsigned>(n));
        };
        CEnvironment::instance->GpTimer(0)->Start(1'000'000, 2, tick, nullptr);
        // The sleep gives both ticks time to arrive before run() returns and the doorbells are
        // rung, so 1 and 2 come first in `served`.
        pellum::port::sleep(5);
    });
    // Nobody listens to 9 and 31: they must not keep the line up.
    wrapper.doorbells().write(chip::Doorbells::host_sets, 4, 1u << 31 | 1 << 9 | 1 << 3 | 1 << 2);
    ASSERT_TRUE(host.wait([&] { return wrapper.doorbells().read(0, 4) == 0; }));
    EXPECT_THAT(served, testing::ElementsAre(1, 2, 113, 114));
}

// The hook notes 0 before the sleep and 1 after it; the body then adds 2 if shared memory still
// works, or -1. The first sleep ends with resume(), the second comes from Shutdown().
TEST_F(Kedri, SleepsWakesAndEndsForGood) {
    static std::vector<int> phases;
    body = [] {
        CEnvironment::instance->suspendHook = [](void*, int phase) { phases.push_back(phase); };
        CEnvironment::instance->Suspend();
        pellum::port::sleep(1);
        phases.push_back(CSharedMemory::Malloc(1, 0) != nullptr ? 2 : -1); // needs a doorbell
        CEnvironment::instance->Shutdown();
    };
    ASSERT_TRUE(host.start() && host.wait_for_sleep());
    // The wrapper loses its state during the sleep, so what the firmware needs there must be set
    // up again on waking.
    wrapper.reset();
    ASSERT_TRUE(host.resume() && host.wait_for_sleep()) << machine.stop_text();
    wrapper.doorbells().ring(1);
    // Shutdown() doesn't return, so `done` stays false even though a doorbell has been rung.
    EXPECT_FALSE(finish());
    EXPECT_THAT(phases, testing::ElementsAre(0, 1, 2));
}

TEST_F(Kedri, APatientControllerRemindsASilentHostAndDropsItsLateAnswer) {
    struct Patient : CController {
        Patient()
            : CController("patient", nullptr, 20, false, CEnvironment::ChannelManagerGet("IO"), 0,
                          CEnvironment::ChannelManagerGet("IO_T2H"), 0) {
            PatienceSet({.timeout = 5, .waits = 3});
            // The task is spawned last, when the patience is set and the members below have their
            // initial values, so it can't meet a half-built object.
            Spawn(1024, {}, false);
        }
        void CmdInternalProcessor(std::uint32_t) override {
            // `size` goes in as the room in the block and comes back as the size in the answer, so
            // it is set anew for each command.
            size = 64;
            result = PostCmdSynchronous(block, 64, &size);
        }
        void* const block = CSharedMemory::Malloc(64, 0);
        std::uint32_t size = 0;
        int result = 0;
    };
    std::vector<chip::RingMessage> held;
    chip::Channel& channel = host.channel("IO_T2H");
    channel.receive([&](const chip::RingMessage& message) {
        held.push_back(message);
        // The first message gets no answer. The second gets two, of sizes 10 and 11: the first
        // settles the exchange that had timed out, the second the current one.
        for (std::uint32_t n = 0; held.size() == 2 && n < 2; ++n)
            channel.send({message.address, 10 + n, 0});
    });
    run([&] {
        Patient& it = *new Patient;
        const std::uint64_t start = arch::counter();
        it.CmdInternal(0);
        EXPECT_EQ(it.result, pellum::exchange_timed_out);
        // Three waits of 5 make 15, at 24'000 counts a unit. The division drops a started unit, so
        // a delay of less than one is tolerated.
        EXPECT_EQ((arch::counter() - start) / 24'000, 15u);
        it.CmdInternal(0);
        EXPECT_EQ(it.result, 0);
        // Had the late answer been taken for the current one, this would be 10.
        EXPECT_EQ(it.size, 11u);
    });
}

TEST_F(Kedri, JobsRunBetweenTheirHooksIfThereIsASlot) {
    static std::string story;
    struct Job : CJob {
        Job() : CJob("job", nullptr, Done, nullptr, 0) {}
        static void Done(void*, CJob*, std::size_t, int status) { story += std::to_string(status); }
        void Run() override { story += "run "; }
    };
    // The hooks put brackets around the job's own output. The status follows the closing one, so
    // AfterJobProcessed() runs before Done().
    struct Task : CJobTask {
        explicit Task(std::uint32_t depth) : CJobTask("jobs", nullptr, 40, 4, depth, 1024) {}
        void BeforeStartJob(CJob*) override { story += "<"; }
        void AfterJobProcessed(CJob*) override { story += ">"; }
    };
    run([] {
        Job job;
        for (const std::uint32_t depth : {1u, 0u}) {
            // The task ends with each round, so the story of the first is complete before the
            // second begins. The job is declared outside and outlives both.
            Task task(depth);
            for (CJob* const it : std::initializer_list<CJob*>{&job, nullptr, &job})
                task.Post(it, PELLUM_FOR_EVER);
        }
    });
    // With one slot both jobs run and end with 0, and the null between them leaves only a line in
    // the log. With none, each ends at once with -1, without running and without hooks, even
    // though Post() may wait for ever.
    EXPECT_EQ(story, "<run >0<run >0-1-1");
    EXPECT_THAT(log, HasSubstr("JobTask Got Null Job"));
}

TEST(CRC16Light, FoldsTheWordsThatThereAre) {
    const std::uint32_t words[] = {1, 2, 4, 0x80008};
    std::size_t count = 10;
    // Ten words are asked for, but 16 bytes hold four, and `count` comes back as 4. The result is
    // 7, or 1 ^ 2 ^ 4, because the equal halves of 0x80008 cancel out.
    EXPECT_EQ(CRC16Light(words, sizeof(words), &count, 1), 15 ^ 8);
    EXPECT_EQ(count, 4u);
    // With a step of 2 the words 1 and 4 are folded, which gives 5, and `count` falls from 4 to
    // the 2 words used.
    EXPECT_EQ(CRC16Light(words, sizeof(words), &count, 2), 5);
    EXPECT_EQ(count, 2u);
}
