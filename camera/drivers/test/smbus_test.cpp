// The on-chip I2C master against its model.

#include "camera/common/PooledSemaphore.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/test/random_run.h"
#include "camera/system/test/board.h"
#include "pellum/tasks/CTaskPool.h"

namespace camera::test {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Drives the I2C master's driver against a model of the bus, with one device at an address that
// answers and nobody at its neighbour. The fixture connects the device, records the written bytes
// of each transfer in the order they reach the wire, and runs the body with a controller at 1 MHz.
// Tests then queue, trigger and read while the model refuses, delays, shortens or jams transfers,
// and compare the record, the error counter and the log. What counts is that calls return, that no
// read gets another's bytes and that the bus works again afterwards.
struct Bus : PoweredBoard {
    static constexpr std::uint8_t present = 0x10, absent = 0x11;
    // In ticks of the model's clock, which runs at 24 MHz; the delays given to the wire are in the
    // same unit.
    static constexpr std::uint64_t millisecond = 24'000;

    std::string stop_with_bus(const std::function<void(CSMBusController&)>& body) {
        wire.connect(present, &device);
        wire.listen([this](const auto& transfer) { seen.push_back(transfer.written); });
        return stop_of([&] {
            CSMBusController bus("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1, 20);
            bus.SetSMBRegisters(1, false); // 1 MHz
            body(bus);
        });
    }
    void with_bus(const std::function<void(CSMBusController&)>& body) {
        EXPECT_EQ(stop_with_bus(body), "") << log;
    }
    /// Empty when it fails.
    static Bytes read(CSMBusController& bus, std::uint16_t reg, std::size_t size,
                      unsigned timeout = CIOController::defaultTimeout) {
        // A size of 0 would look like a failure, so callers ask for at least one byte.
        Bytes data(size);
        // The temporary with the register's bytes lives until the whole statement ends, which is
        // long enough because Read waits for its result.
        const int result =
            bus.Read(present, HighByteFirst(reg).data(), 2, data.data(), size, timeout);
        return result == SMB_OK ? data : Bytes{};
    }

    chip::Smbus& wire = board.bus(1);
    chip::SmbusRegisters device;
    std::vector<Bytes> seen;
};

TEST_F(Bus, ARefusedBurstTakesNobodyElsesWritesAlong) {
    // The task's function is a lambda without captures, so it reaches the controller and reports
    // its result through statics.
    static CSMBusController* shared;
    static int refusal;
    with_bus([&](CSMBusController& bus) {
        shared = &bus;
        refusal = SMB_OK;
        // Untimed bursts have all the time there is and others none, so the exposure burst below
        // is certain to be refused.
        const auto margin = [](void*, eDeviceI2CUpdateType type) {
            return type == I2C_UPDATE_UNTIMED ? ~0u : 0u;
        };
        bus.RegisterVBlankMargin(margin, nullptr);
        // Queued but not yet triggered. The other task's burst is refused meanwhile and must drop
        // only its own write to 0x0202; this one goes out with the later trigger and is the only
        // one on the wire.
        bus.EnqueueQuickWrite(present, 0x0300, 2, 0x55, 1, 0);
        const auto exposure = [] {
            shared->EnqueueQuickWrite(present, 0x0202, 2, 1, 2, 0);
            refusal = shared->Trigger(true, I2C_UPDATE_EXPOSURE, 0);
            CTaskPool::Instance()->Terminate(0);
        };
        CTaskPool::Instance()->Spawn("SENSOR", 30, 4096, exposure, nullptr, true);
        pellum::port::sleep(3);
        EXPECT_EQ(refusal, SMB_NO_TIME);
        EXPECT_EQ(bus.Trigger(false, I2C_UPDATE_UNTIMED, 0), SMB_OK);
        pellum::port::sleep(3);
        EXPECT_THAT(seen, ElementsAre(Bytes{3, 0, 0x55}));
    });
}

TEST_F(Bus, ValuesGoHighByteFirstAndComeBack) {
    with_bus([&](CSMBusController& bus) {
        EXPECT_EQ(bus.Write(present, 0x0102, 0xA1B2C3D4u, 0), SMB_OK);
        // The write put A1, B2, C3 and D4 at 0x0102 to 0x0105, so two bytes from 0x0103 are B2 and
        // C3. In the record the read shows up as a transfer of its register address alone.
        EXPECT_THAT(read(bus, 0x0103, 2), ElementsAre(0xB2, 0xC3));
        EXPECT_THAT(seen, ElementsAre(Bytes{1, 2, 0xA1, 0xB2, 0xC3, 0xD4}, Bytes{1, 3}));
        EXPECT_THAT(read(bus, 0, 127), SizeIs(127));

        const PooledSemaphore arrived;
        const unsigned char reg[] = {1, 5};
        unsigned char byte = 0;
        // The call returns before the byte has arrived. Register, byte and semaphore must live
        // until the wait is over, and only then does the byte count.
        EXPECT_EQ(bus.ReadAsync(present, reg, 2, &byte, 1, arrived, 0), SMB_OK);
        EXPECT_EQ(pellum::port::wait(arrived, 5), PELLUM_OK);
        EXPECT_EQ(byte, 0xD4);
    });
}

TEST_F(Bus, AReadBeyondTheFifoStops) {
    // The length must be below the FIFO's size, so 127 is the longest read and 128 ends in the
    // assertion.
    EXPECT_EQ(stop_with_bus([](CSMBusController& bus) { read(bus, 0, 128); }),
              "dataLen < SMB_RECEIVE_FIFO_MAX_SIZE");
}

TEST_F(Bus, AWriteToNobodyIsTriedFiveTimesAndLeavesTheBusUsable) {
    with_bus([&](CSMBusController& bus) {
        EXPECT_EQ(bus.Write(absent, 0x10, std::uint8_t{1}, 0), SMB_FAILED);
        EXPECT_THAT(seen, SizeIs(5));
        // For a write each try counts as an error, unlike a read. The five of the next failure add
        // up to 10, as reading the counter doesn't clear it.
        EXPECT_EQ(bus.CounterGet(), 5u);
        EXPECT_THAT(said(), HasSubstr("I2C write (0x11, 0010) failed, retry 5."));
        EXPECT_EQ(bus.Write(present, 0x10, std::uint8_t{7}, 0), SMB_OK);
        EXPECT_EQ(device[0x10], 7);
        wire.hold_low(true);
        EXPECT_EQ(bus.Write(present, 0x10, std::uint8_t{8}, 0), SMB_FAILED);
        EXPECT_EQ(bus.CounterGet(), 10u) << "also if no answer comes at all";
    });
}

TEST_F(Bus, AReadFromNobodyIsTriedThreeTimesAndCountsAsOneError) {
    with_bus([&](CSMBusController& bus) {
        // Takes the device off the bus, so its address is refused like that of nobody.
        wire.connect(present, nullptr);
        EXPECT_THAT(read(bus, 0x10, 1), SizeIs(0));
        EXPECT_THAT(seen, SizeIs(3));
        EXPECT_EQ(bus.CounterGet(), 1u);
        // The arguments are the clock and the data line; this time only the data line is held.
        wire.hold_low(false, true);
        EXPECT_THAT(read(bus, 0x10, 1), SizeIs(0));
        EXPECT_EQ(bus.CounterGet(), 2u) << "also if no answer comes at all";
    });
}

TEST_F(Bus, ABurstGoesAsAWholeOrNotAtAll) {
    with_bus([&](CSMBusController& bus) {
        const unsigned char reg[2] = {}, data[117] = {};
        // With its address and two register bytes a write takes 43 words, so three take 129. That
        // is too many, and none of them is sent.
        for (int i = 0; i < 3; ++i)
            bus.EnqueueWrite(present, reg, 2, data, 40, 0);
        EXPECT_EQ(bus.Trigger(false, I2C_UPDATE_UNTIMED, 0), SMB_FIFO_FULL);

        // Twelve words at 1 MHz, and half as much again.
        std::uint32_t margin = 143;
        // The margin is read through the pointer at each trigger, so changing the variable later
        // is enough.
        bus.RegisterVBlankMargin([](void* it, auto) { return *static_cast<std::uint32_t*>(it); },
                                 &margin);
        const PooledSemaphore sent;
        const auto burst = [&] {
            bus.EnqueueQuickWrite(present, 0x014D, 2, 0x010203, 3, 0);
            bus.EnqueueQuickWrite(present, 0x0155, 2, 0x040506, 3, 0);
            return bus.Trigger(true, I2C_UPDATE_EXPOSURE, sent);
        };
        // Each write has an address, two register bytes and three data bytes, so two make twelve
        // words. 12 * 8 bits are 96 us, and half as much again makes 144: a margin of 143 is
        // refused, 144 is enough.
        EXPECT_EQ(burst(), SMB_NO_TIME);
        EXPECT_THAT(said(), HasSubstr("timeLimit 143 < txTimeUs 144"));
        EXPECT_THAT(seen, SizeIs(0));
        margin = 144;
        // The refused burst is gone from the queue, so the burst is queued anew and the wire sees
        // two writes, not four.
        EXPECT_EQ(burst(), SMB_OK);
        EXPECT_EQ(pellum::port::wait(sent, 10), PELLUM_OK);
        EXPECT_THAT(seen, ElementsAre(Bytes{1, 0x4D, 1, 2, 3}, Bytes{1, 0x55, 4, 5, 6}));
        EXPECT_EQ(bus.Write(present, reg, 2, data, 117, 10), SMB_OK) << "it just fills the FIFO";
    });
}

TEST_F(Bus, ARefusalTakesTheRestOfItsBurstAlong) {
    with_bus([&](CSMBusController& bus) {
        const PooledSemaphore sent;
        for (const std::uint8_t address : {present, absent, present})
            bus.EnqueueQuickWrite(address, 0x20, 2, 1, 1, 0);
        // Starting the burst succeeds, as the refusal comes only later on the wire. It then shows
        // in the log and in the semaphore, which is never signalled.
        EXPECT_EQ(bus.Trigger(false, I2C_UPDATE_UNTIMED, sent), SMB_OK);
        EXPECT_EQ(pellum::port::wait(sent, 5), PELLUM_WAIT_TIMEOUT);
        // The first write and the refused one were on the wire; the third was dropped with them.
        EXPECT_THAT(seen, SizeIs(2));
        EXPECT_THAT(said(), HasSubstr("Async transaction failed ((0x11) @ 0x20)"));
        EXPECT_THAT(read(bus, 0x20, 1), ElementsAre(1));
    });
}

TEST_F(Bus, MoreWritesThanRequestsAllArrive) {
    with_bus([&](CSMBusController& bus) {
        // There are only 32 requests, so those of finished writes must be used again while the
        // loop goes on.
        for (unsigned i = 0; i < 100; ++i) {
            bus.EnqueueQuickWrite(present, 0, 0, i, 1, 0);
            EXPECT_EQ(bus.Trigger(false, I2C_UPDATE_UNTIMED, 0), SMB_OK);
        }
        EXPECT_EQ(bus.Wait(10, 0), SMB_OK);
        EXPECT_THAT(seen, SizeIs(100));
    });
}

TEST_F(Bus, NeitherAShortNorALateReadPassesForAnother) {
    device.set_number(0, 4, 0x01020304);
    with_bus([&](CSMBusController& bus) {
        wire.shorten_next_read(1);
        EXPECT_THAT(read(bus, 0, 4), ElementsAre(1, 2, 3, 4)) << "it is tried again";
        // The end comes after 4 ms but the read gives up after 3. Its late bytes 1 and 2 must not
        // be taken for the answer to the next read, which wants 3 and 4.
        wire.delay_next_end(4 * millisecond);
        EXPECT_THAT(read(bus, 0, 2, 3), SizeIs(0));
        EXPECT_THAT(read(bus, 2, 2), ElementsAre(3, 4));

        wire.lose_interrupts(1); // the write's end shows only by the read's bytes
        bus.EnqueueQuickWrite(present, 2, 2, 9, 1, 0);
        EXPECT_THAT(read(bus, 2, 2), ElementsAre(9, 4));
        EXPECT_THAT(info_of(bus), HasSubstr("errDetected = 1"));
    });
}

TEST_F(Bus, ResetFindsStuckLinesAndEndsAJamIfItCan) {
    using Jam = chip::Smbus::Jam;
    with_bus([&](CSMBusController& bus) {
        // Trouble may show in the result of the reset or in the check after it. Only if both see
        // none does this count as working.
        const auto is_ok_after_reset = [&] { return bus.Reset() == SMB_OK || bus.SmbHwOK(); };
        wire.hold_low(true);
        EXPECT_FALSE(is_ok_after_reset());
        EXPECT_THAT(said(), HasSubstr("SMB Pin Error:  SCL: Low, SDA: High"));
        wire.hold_low(false);
        wire.jam(Jam::lasting);
        EXPECT_FALSE(is_ok_after_reset());
        // Such a jam makes the read fail, but unlike the lasting one it ends with a reset, after
        // which reads work again.
        wire.jam(Jam::passing);
        EXPECT_THAT(read(bus, 0, 1), SizeIs(0));
        EXPECT_THAT(said(), HasSubstr("I2C bus jammed!"));
        EXPECT_EQ(bus.Reset(), SMB_OK);
        EXPECT_TRUE(bus.SmbHwOK());
        EXPECT_THAT(read(bus, 0, 1), SizeIs(1));
    });
}

TEST_F(Bus, ThreeTasksGetTheirOwnBytes) {
    static CSMBusController* shared;
    static unsigned right;
    with_bus([&](CSMBusController& bus) {
        shared = &bus;
        const auto work = [] {
            const auto own = static_cast<std::uint8_t>(CTaskPool::PriorityGet(0));
            for (std::uint8_t round = 0; round < 30; ++round) {
                // Each task has registers of its own, at 160, 656 and 928, and writes its priority
                // and the round there. Bytes mixed up between tasks would therefore show at once.
                shared->Write(present, own * 16, static_cast<std::uint16_t>(own << 8 | round), 0);
                right += read(*shared, own * 16, 2) == Bytes{own, round};
                // The priorities leave 2, 1 and 2 when divided by 4, so the tasks don't all pause
                // in the same rounds and their calls overlap in changing ways.
                if (round % 4 == own % 4) pellum::port::sleep(1);
            }
            CTaskPool::Instance()->Terminate(0);
        };
        for (const int priority : {10, 41, 58}) // the bus's own task lies among them
            CTaskPool::Instance()->Spawn("USER", priority, 4096, work, nullptr, true);
        pellum::port::sleep(60);
        // Three tasks with 30 rounds each.
        EXPECT_EQ(right, 90u);
    });
}

TEST_F(Bus, TheFilterChoosesWhatIsTraced) {
    with_bus([&](CSMBusController& bus) {
        const auto traffic = [&] {
            bus.Write(present, 0x0102, std::uint16_t{0xABCD}, 0);
            read(bus, 0x0102, 2);
            return said();
        };
        bus.SpecialFn(0, present, 0, 0xCA1B);
        EXPECT_THAT(traffic(), AllOf(HasSubstr("i2cDumpAddrs = 1000000000000000, 30"),
                                     HasSubstr("S-WRI (0x10) -> Register: 0x0102, Value: 0xabcd"),
                                     Not(HasSubstr("READ"))));
        bus.SpecialFn(0, 0x2290, 0, 0);
        // Now reads are traced and writes are not. This works only because said() gives what was
        // logged since it was last asked; the first filter's lines would spoil it.
        EXPECT_THAT(traffic(), AllOf(HasSubstr("Value: 0xab 0xcd"), Not(HasSubstr("S-WRI"))));
    });
}

TEST_F(Bus, UnderRandomFaultsEveryCallReturnsAndNoReadIsWrong) {
    RandomRun random;
    const Bytes content = random.bytes(256);
    for (std::uint16_t i = 0; i < content.size(); ++i)
        device[i] = content[i];
    with_bus([&](CSMBusController& bus) {
        bus.DbgLevelSet(0);
        unsigned good = 0;
        const unsigned rounds = random.rounds(400);
        for (unsigned round = 0; round < rounds; ++round) {
            const unsigned fault = random.below(12);
            // Three of the twelve numbers bring a fault, so about a quarter of the rounds have
            // one.
            if (fault == 0) wire.lose_interrupts(1);
            if (fault == 1) wire.shorten_next_read(1 + random.below(3));
            // The delay may be up to 5 ms while the read below waits 3, so some answers come too
            // late.
            if (fault == 2) wire.delay_next_end(random.below(5 * millisecond));
            // These writes go to 0x1000, away from the 256 bytes that the reads are compared with.
            // In about half the rounds nothing triggers them, so they can pile up for a later
            // burst.
            for (unsigned n = random.below(3); n > 0; --n)
                bus.EnqueueQuickWrite(random.below(8) == 0 ? absent : present, 0x1000, 2, n, 1, 0);
            if (random.below(2) == 0) bus.Trigger(false, I2C_UPDATE_UNTIMED, 0);
            // The range ends at 219 at most, within the known content.
            const unsigned first = random.below(200), size = 1 + random.below(20);
            const Bytes bytes = read(bus, static_cast<std::uint16_t>(first), size, 3);
            // A read may fail under a fault, but bytes that do arrive must be right.
            if (bytes.empty()) continue;
            ASSERT_EQ(bytes, Bytes(&content[first], &content[first + size])) << round;
            ++good;
        }
        EXPECT_GT(good, rounds / 2);
        bus.Reset();
        // After the reset all 32 requests must be free again. If a fault had cost even one of
        // them, this loop would run into the stop.
        for (unsigned n = 0; n < 32; ++n) // one more than the pool has would stop
            bus.EnqueueQuickWrite(present, 0, 0, n, 1, 0);
    });
}

} // namespace
} // namespace camera::test
