/*
 * Runs small firmwares inside a Machine and checks what the host sees of them: registers and
 * interrupts, alarms, stops and last words, exceptions, limits, shared memory and forks. The host
 * gives the firmware time through run, or through start and then pause, and looks at the results
 * in between. The two sides pass values through a device, through static or captured variables, or
 * through memory that the machine has lent. Devices, addresses and limits are set up before the
 * firmware starts, because it may use them at once.
 */
#include "chip/native/machine.h"

#include "arch/native/processor.h"
#include "arch/processor.h"
#include "chip/native/histories.h"

#include <gmock/gmock.h>
#include <stdexcept>
#include <string>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

using arch::native::install;
using chip::Machine;
using chip::Starts;
using testing::HasSubstr;
using testing::ThrowsMessage;

/// The host rings, the firmware answers: what it is told plus one.
struct Doorbell final : chip::Device {
    explicit Doorbell(chip::Line& line) : interrupt(line) {}
    // Offset 0 gives the question and lowers the interrupt, so that the handler isn't entered
    // again for the same ring. Any other offset gives the last answer.
    std::uint64_t read(std::uint64_t offset, unsigned) override {
        if (offset != 0) return answer;
        interrupt.set(false);
        return question;
    }
    void write(std::uint64_t, unsigned, std::uint64_t value) override {
        answer = value;
        answered = true;
    }
    // The flag is cleared before the interrupt is raised. Clearing it later could wipe out an
    // answer that has already come, and the loop would then wait for another. Each pause gives the
    // firmware time to run its handler.
    std::uint64_t ask(chip::Coprocessor& firmware, std::uint64_t value) {
        answered = false;
        question = value;
        interrupt.set(true);
        while (!answered)
            firmware.pause();
        return answer;
    }
    chip::Line& interrupt;
    std::uint64_t question = 0, answer = 0;
    bool answered = false;
};
constexpr std::uintptr_t doorbell_address = 0x236400000;

// The whole work is done in the handler: it reads the question at offset 0 and writes the answer
// at offset 8, so 41 comes back as 42. The handler is installed before interrupts are enabled, and
// the loop below only sleeps.
void answering_firmware(std::uint64_t) {
    install(
        {.irq = [] { arch::write64(doorbell_address + 8, arch::read64(doorbell_address) + 1); }});
    arch::irq_enable();
    for (;;)
        arch::wait_for_interrupt();
}

TEST(Machine, HostAndFirmwareTalkThroughADevice) {
    Machine machine(answering_firmware);
    Doorbell doorbell(machine.irq());
    // 16 bytes hold the two registers of 8 bytes that the handler uses.
    machine.attach(doorbell_address, 16, doorbell);
    machine.start();
    for (std::uint64_t i = 0; i < 1000; ++i)
        ASSERT_EQ(doorbell.ask(machine, i), i + 1);
    EXPECT_FALSE(machine.stopped());
}

// With no device attached and no alarm set, nothing can wake this firmware. The endless loop of
// pauses therefore ends only by the exception that the test expects.
TEST(Machine, AWaitInVainFailsWithItsReason) {
    Machine machine(answering_firmware, Starts::again);
    const auto wait = [&] {
        for (;;)
            machine.pause();
    };
    machine.start();
    EXPECT_THAT(wait, ThrowsMessage<std::runtime_error>(HasSubstr("no timer or device")));
}

TEST(Machine, AStopReturnsToTheHostWithTheLastWords) {
    Machine machine([](std::uint64_t argument) {
        // The stop leaves the function without returning from it, while this vector still holds
        // its memory. The argument 7 is also a valid index into it.
        std::vector<int> abandoned(1000);
        abandoned[argument] = 1;
        arch::native::last_words(argument == 7 ? "seven" : "other");
        arch::stop();
    });
    machine.run(7);
    EXPECT_TRUE(machine.stopped());
    EXPECT_EQ(machine.stop_text(), "seven");
    // A machine that has stopped can't go on: another pause throws, and the message repeats the
    // last words.
    EXPECT_THAT(
        [&] {
            for (;;)
                machine.pause();
        },
        ThrowsMessage<std::runtime_error>(HasSubstr("stopped; its last words: seven")));
}

TEST(Machine, AHistoryFailsWhenTheFirmwareStopsAndHasItsLastWords) {
    const auto live = [](const chip::Story&, chip::Sight&) {
        Machine([](std::uint64_t) {
            arch::native::last_words("seven");
            arch::stop();
        }).run();
    };
    // With the flag off and on alike, the one story counts as one failure and its last words are
    // printed. The capture has to begin before judge does, or the output would be missed.
    for (const bool only_complaints : {false, true}) {
        testing::internal::CaptureStdout();
        EXPECT_EQ((chip::Histories{"NATIVE", {}, live, only_complaints}.judge({"any"})), 1u);
        EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("seven"));
    }
}

TEST(Machine, AnExceptionInTheFirmwareReachesTheHost) {
    Machine machine([](std::uint64_t) { throw std::out_of_range("lost"); });
    // The exception comes out of run with its own type and text, not wrapped in a runtime_error.
    EXPECT_THAT([&] { machine.run(); }, ThrowsMessage<std::out_of_range>("lost"));
}

TEST(Machine, FirmwareThatNeverRestsMeetsTheTimeLimit) {
    // Four ways to stay busy without ever waiting for an interrupt. Each gets a machine of its own
    // and has to be ended by the limit.
    constexpr void (*restless[])() = {
        [] { (void)arch::counter(); },
        [] { arch::irq_restore(arch::irq_disable()); },
        arch::native::service_call,
        arch::relax,
    };
    for (const auto action : restless) {
        Machine machine(
            [&](std::uint64_t) {
                // Gives service_call a handler to go to, which does nothing.
                install({.service = [] {}});
                arch::irq_enable();
                for (;;)
                    action();
            },
            Starts::again);
        machine.limit_time(std::chrono::seconds(1));
        EXPECT_THAT([&] { machine.run(); },
                    ThrowsMessage<std::runtime_error>(HasSubstr("time limit")));
    }
}

/// Interrupts the firmware at times of its own.
struct Metronome final : chip::Alarm {
    static constexpr std::uint64_t period = 100'000;
    // The members have their values before this body runs, so the first alarm is due at 100'000.
    explicit Metronome(chip::Coprocessor& coprocessor) : processor(coprocessor) {
        processor.set_alarm(*this, next);
    }
    // The next time is counted from when this alarm was due, not from when it rang, so delays
    // don't add up: 100'000, 200'000, 300'000. The longest delay is kept in late.
    void ring() override {
        late = std::max(late, processor.now() - next);
        processor.irq().set(true);
        processor.set_alarm(*this, next += period);
    }
    chip::Coprocessor& processor;
    std::uint64_t next = period, late = 0;
};

TEST(Machine, AlarmsOfModelsInterruptFirmwareThatWorksAndThatSleeps) {
    // Static, so that the handler can use both without a capture. The pointer is set before the
    // machine runs.
    static Machine* machine;
    static int heard;
    Machine whole([](std::uint64_t) {
        install({.irq = [] {
            machine->irq().set(false);
            ++heard;
        }});
        arch::irq_enable();
        // The first five rings have to break into a working loop, the next five into sleep.
        while (heard < 5)
            arch::counter();
        while (heard < 10)
            arch::wait_for_interrupt();
    });
    machine = &whole;
    const Metronome metronome(whole);
    whole.run();
    // The firmware returns soon after the tenth ring, at 1'000'000, so the division gives 10 as
    // long as less than one more period has passed.
    EXPECT_EQ(whole.now() / metronome.period, 10u);
    EXPECT_LT(metronome.late, 10u);
}

TEST(Machine, AnEndlessLoopIsAStop) {
    Machine machine([](std::uint64_t) {
        arch::native::limit_spinning(std::chrono::milliseconds(50));
        // Volatile, so that the compiler has to read it each time round and can't drop the loop.
        // The loop calls nothing, and the limit on spinning is what ends it. That counts as a
        // stop: run returns and doesn't throw.
        static volatile bool forever = true;
        while (forever)
            ;
    });
    machine.run();
    EXPECT_THAT(machine.stop_text(), HasSubstr("spins for ever in"));
}

TEST(Machine, StartsAgainOnlyIfTheFirmwareCan) {
    int starts = 0;
    const auto count = [&](std::uint64_t) { ++starts; };
    {
        Machine machine(count, Starts::again);
        machine.run();
        machine.run();
    }
    // Made without Starts::again after the firmware has run twice in this process. It throws
    // before the firmware is entered, so the count stays at 2.
    Machine machine(count);
    EXPECT_THAT([&] { machine.run(); }, ThrowsMessage<std::logic_error>(HasSubstr("in a process")));
    EXPECT_EQ(starts, 2);
}

TEST(Machine, LentMemoryIsSharedUntilItIsTakenBack) {
    static std::uint64_t address;
    Machine machine([](std::uint64_t) {
        auto* const words = reinterpret_cast<std::uint32_t*>(address);
        words[1] = words[0] + 1;
    });
    const chip::SharedMemory memory = machine.lend(5000);
    ASSERT_TRUE(memory);
    EXPECT_EQ(memory.address % 0x4000, 0u);
    EXPECT_LT(memory.address + memory.size, 0x7fff8000u);
    // The firmware reads this static when it runs, so it has to be set between lend and run.
    address = memory.address;
    auto* const words = reinterpret_cast<std::uint32_t*>(memory.data);
    words[0] = 41;
    machine.run();
    EXPECT_EQ(words[1], 42u);

    EXPECT_EQ(machine.memory(address + 4, 4).data(), memory.data + 4);
    machine.take_back(memory);
    // Once taken back, the address leads to no memory. The next loan of the same size gets the
    // same address, but with zeros in place of the 41 and 42.
    EXPECT_TRUE(machine.memory(address + 4, 4).empty());
    const chip::SharedMemory again = machine.lend(5000);
    EXPECT_EQ(again.address, address);
    EXPECT_EQ(*reinterpret_cast<std::uint32_t*>(again.data), 0u);
    // A loan too large to fit gives an empty result and doesn't throw.
    EXPECT_FALSE(machine.lend(std::size_t{1} << 40));
}

TEST(Machine, SharesMemoryWithOneInAnotherProcess) {
    constexpr std::size_t size = 0x8000;
    void* const pages =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(pages, MAP_FAILED);
    // Each firmware counts up when it is its turn.
    constexpr std::uint32_t rounds = 1000;
    const pid_t child = fork();
    // The parent has turn 0 and moves the count on from even numbers, the child has 1 and does so
    // from odd ones. The parent makes 0 into 1, the child 1 into 2, until the child writes 1000.
    // If the pages weren't shared, both would wait for ever.
    const std::uint32_t turn = child == 0;
    static std::uint64_t address;
    Machine machine([turn](std::uint64_t) {
        auto* const count = reinterpret_cast<volatile std::uint32_t*>(address + size - 4);
        for (std::uint32_t seen = *count; seen < rounds; seen = *count) {
            if (seen % 2 == turn) *count = seen + 1;
            arch::relax();
        }
    });
    const chip::SharedMemory memory = machine.share({static_cast<std::byte*>(pages), 0, size});
    address = memory.address;
    machine.run();
    machine.take_back(memory);
    const chip::SharedMemory other = machine.lend(size);
    EXPECT_EQ(other.address, address);
    // This byte was the low one of the count, 0xe8 for 1000. Zero shows that the shared pages are
    // no longer behind the address.
    EXPECT_EQ(other.data[size - 4], std::byte{0}) << "memory of its own again";
    // The child must leave here, or it would go on to run the remaining tests too. Its status
    // carries its failures to the parent.
    if (child == 0) _exit(HasFailure());
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(static_cast<std::uint32_t*>(pages)[size / 4 - 1], rounds);
}

TEST(Machine, GoesOnByItselfInAForkedProcess) {
    static std::uint64_t address;
    Machine machine([](std::uint64_t) {
        for (auto& count = *reinterpret_cast<volatile std::uint32_t*>(address);; arch::relax())
            count = count + 1;
    });
    const chip::SharedMemory memory = machine.lend(sizeof(std::uint32_t));
    address = memory.address;
    const auto& count = *reinterpret_cast<volatile std::uint32_t*>(memory.data);
    const auto count_to = [&](std::uint32_t number) {
        while (count < number)
            machine.pause();
    };
    machine.start();
    count_to(10);
    const std::uint32_t before = count;
    const pid_t child = fork();
    if (child == 0) {
        // Comes before the child's first pause, which lets the copied firmware go on from where
        // the fork caught it.
        arch::native::go_on_after_fork();
        const bool is_same = count == before;
        count_to(before + 1000);
        _exit(is_same ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    // The child has counted 1000 further in its own copy of the memory. The parent's count must
    // not have moved, and its firmware must still be able to go on.
    EXPECT_EQ(count, before);
    count_to(before + 10);
}

} // namespace
