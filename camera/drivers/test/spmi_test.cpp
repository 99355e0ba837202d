// SPMI and the buses behind its bridge, against their models.

#include "camera/drivers/I2C/CSMBusControllerHollinBridge.h"
#include "camera/drivers/SPMI/CSpmiController.h"
#include "camera/drivers/test/random_run.h"
#include "camera/system/test/board.h"
#include "camera/system/test/pins.h"
#include "chip/devices/spmi/i2c_bridge.h"

#include <cstring>

namespace camera::test {
namespace {

using testing::ElementsAre;

// Puts a modelled SPMI bus with one slave on the board. The constructor describes the controller
// before a test powers the board: the 12 lent bytes hold three words, and their address goes into
// the last of the 16 words offered. Members are initialised before that body runs, so description
// and model are ready for it.
struct SpmiBus : PoweredBoard {
    // Clock ticks in a millisecond. The model's delays are given in ticks, so 4 * millisecond is
    // 96,000.
    static constexpr std::uint64_t millisecond = 24'000;
    static constexpr unsigned short id = 3;

    SpmiBus() {
        const std::uint32_t words[] = {model.usual_configuration, 0, model.usual_base};
        std::memcpy(description.data, words, sizeof(words));
        offer.platform = 80;
        offer.words = std::vector<std::uint32_t>(16);
        offer.words[15] = static_cast<std::uint32_t>(description.address);
        model.connect(id, &slave);
    }
    void with_spmi(const std::function<void(CSpmiController&)>& body) {
        powered([&](Configurator& system) { body(*system.SpmiInstanceGet(0)); });
    }
    /// Empty when it fails.
    static Bytes read(CSpmiController& spmi, const Bytes& address, std::size_t size) {
        Bytes data(size);
        return spmi.Read(id, address.data(), address.size(), data.data(), size, 3) == 0 ? data
                                                                                        : Bytes{};
    }

    chip::SharedMemory description = machine.lend(12);
    chip::Spmi model{machine, wrapper.core().interrupt(chip::InterruptController::external + 25)};
    chip::SpmiSlave slave;
};

TEST_F(SpmiBus, AnAccessTakesTheShortestCommands) {
    std::vector<std::uint32_t> headers;
    model.listen([&](const chip::Spmi::Request& request) { headers.push_back(request.header); });
    // A header's low byte is the SPMI command, and bit 15 marks the last command of an access. A
    // value below 0x80 fits command 0x80, so 0x45 goes to register 0 that way, but 0x85 needs
    // 0x40. Address 0x20 is past the five-bit range and takes the extended commands, which carry
    // up to 16 bytes: 17 split into 16 at 0x40 and one at 0x50. With two-byte addresses it's up to
    // eight: 12 split into 8 at 0x1230 and 4 at 0x1238.
    const std::tuple<Bytes, Bytes, std::vector<std::uint32_t>> cases[] = {
        {{0x00}, {0x45}, {0x4500C380, 0x0000C360}},
        {{0x00}, {0x85}, {0x8500C340, 0x0000C360}},
        {{0x20}, {0x01}, {0x0020C300, 0x0020C320}},
        {{0x40}, RandomRun().bytes(17), {0x0040430F, 0x0050C300, 0x0040432F, 0x0050C320}},
        {{0x12, 0x30}, RandomRun().bytes(12), {0x12304337, 0x1238C333, 0x1230433F, 0x1238C33B}},
    };
    with_spmi([&](CSpmiController& spmi) {
        for (const auto& [address, data, wanted] : cases) {
            EXPECT_EQ(spmi.Write(id, address.data(), address.size(), data.data(), data.size(), 3),
                      0);
            EXPECT_EQ(read(spmi, address, data.size()), data);
            EXPECT_EQ(std::exchange(headers, {}), wanted);
        }
        // The most significant byte goes to the lowest address: 01 lands at 0x1000 and 04 at
        // 0x1003.
        EXPECT_EQ(spmi.Write(id, 0x1000, 0x01020304u, 0), 0);
        EXPECT_EQ(slave[0x1003], 4);
        // Three address bytes are refused, and so is slave 16, which doesn't fit the four bits of
        // an ID.
        EXPECT_EQ(read(spmi, {1, 2, 3}, 1), Bytes{});
        EXPECT_EQ(spmi.Write(16, 0, 0u, 0), SPMI_FAILED);
    });
}

TEST_F(SpmiBus, ARequestThatFailsLeavesNothingBehind) {
    // Two different values, so that a late reply to the failed read of 0x100 can't pass for the
    // one from 0x200.
    slave[0x100] = 1;
    slave[0x200] = 2;
    with_spmi([&](CSpmiController& spmi) {
        // The first two faults spend themselves on one response; the other two last until they are
        // undone below. The delay of four milliseconds outlives the wait of 3 that read() asks
        // for.
        const std::function<void()> faults[] = {
            [&] { model.delay_next_response(4 * millisecond); }, [&] { model.lose_responses(1); },
            [&] { model.queue_stays_full = true; }, [&] { model.connect(id, nullptr); }};
        for (const auto& fault : faults)
            for (const std::size_t size : {1, 16}) {
                fault();
                EXPECT_EQ(read(spmi, {1, 0}, size), Bytes{});
                EXPECT_EQ(spmi.PendingRequests(), 0u);
                model.queue_stays_full = false;
                model.connect(id, &slave);
                EXPECT_EQ(read(spmi, {2, 0}, 1), Bytes{2});
            }
        EXPECT_THAT(said(), HasSubstr("FAULT! Type 0x1 cmdId 0x38 slaveId 0x3"));

        const unsigned char address[] = {3, 0};
        for (unsigned char n = 1; n <= 200; ++n) // posted, and so never announced
            EXPECT_EQ(spmi.WriteInternal(false, 0, 0, id, address, 2, &n, 1, true), 0);
        EXPECT_EQ(read(spmi, {3, 0}, 1), Bytes{200});
    });
}

TEST_F(SpmiBus, PollingCompletesAPostedWriteOrRunsOutOfTries) {
    with_spmi([&](CSpmiController& spmi) {
        const unsigned char address[] = {3, 0}, value = 7;
        EXPECT_EQ(spmi.WriteInternal(false, 0, 0, id, address, 2, &value, 1, true), SPMI_OK);
        EXPECT_EQ(spmi.PollWait(3), SPMI_OK);
        EXPECT_EQ(spmi.PendingRequests(), 0u);
        // With nothing outstanding no response can come, so this poll uses up its tries.
        EXPECT_EQ(spmi.PollWait(3), SPMI_TIMED_OUT);
    });
}

TEST_F(SpmiBus, InterruptsReachFourSemaphoresAndFaultsAreReported) {
    with_spmi([&](CSpmiController& spmi) {
        const PooledSemaphore semaphores[5];
        // Registering semaphore 0 twice succeeds without taking a second place, or 3 wouldn't fit
        // any more. The fifth one, 4, is refused with 1.
        for (const int n : {0, 0, 1, 2, 3, 4})
            EXPECT_EQ(spmi.ExternalInterruptSemaRegister(id, 200, semaphores[n]), n == 4);
        EXPECT_EQ(spmi.ExternalInterruptSemaUnregister(200, semaphores[1]), 0);
        EXPECT_EQ(spmi.ExternalInterruptSemaUnregister(200, semaphores[1]), 1);
        // The driver's interrupt 200 is 232 in the model. It has to wake 0, 2 and 3, but not 1,
        // which was removed.
        model.raise(232);
        for (const int n : {0, 1, 2, 3})
            EXPECT_EQ(pellum::port::wait(semaphores[n], 2) == PELLUM_OK, n != 1);

        model.report_fault(0x00426016, 0x078005);
        model.report_fault(0x80001234);
        EXPECT_THAT(said(), AllOf(HasSubstr("masterId 0x2 addr 0x42"),
                                  HasSubstr("Type 0x2 err 0x80001234")));
        // Enables are counted: after two of them, the first disable leaves 0xF0000 set and the
        // second clears it.
        spmi.ExternalInterruptEnable(0, false);
        spmi.ExternalInterruptEnable(0, false);
        for (const std::uint32_t left : {0xF0000, 0}) {
            spmi.ExternalInterruptDisable(0, false);
            EXPECT_EQ(model.read(0x40, 4), left);
        }
        spmi.Suspend();
    });
}

TEST_F(SpmiBus, RandomRepliesAndFaultsStopNothing) {
    RandomRun random;
    with_spmi([&](CSpmiController& spmi) {
        spmi.DbgLevelSet(0);
        for (unsigned round = random.rounds(300); round > 0; --round) {
            const auto word = static_cast<std::uint32_t>(random.numbers());
            const unsigned fault = random.below(6);
            if (fault == 0) model.respond(word, random.bytes(random.below(17)));
            if (fault == 1) model.report_fault(word, word * 3);
            if (fault == 2) model.lose_responses(1);
            read(spmi, random.bytes(1 + random.below(2)), 1 + random.below(40));
        }
        // May still meet what the last round left behind, so its result is dropped; the read after
        // it must be right.
        read(spmi, {0}, 1);
        EXPECT_EQ(read(spmi, {0}, 1), Bytes{0});
        EXPECT_EQ(spmi.PendingRequests(), 0u);
    });
}

// --- the bridge ----------------------------------------------------------------------------------

struct BridgedBus : SpmiBus, testing::WithParamInterface<chip::BridgeRevision> {
    using Bus = CSMBusControllerHollinBridge;
    static constexpr std::uint8_t present = 0x1A, absent = 0x1B;

    // Starts controllers 5 and 6 and hands the second to the test; it drives the bridge's bus 2,
    // to which wire refers. A failed ASSERT leaves only the lambda: body isn't run then, but the
    // test goes on after with_bridge().
    void with_bridge(const std::function<void(Bus&)>& body) {
        wire.connect(present, &device);
        powered([&](Configurator& system) {
            std::string diary;
            Pins pins("Bridge", diary, GetParam().number);
            for (const unsigned number : {5, 6}) // the other one hears of refusals, too
                ASSERT_EQ(system.SmbBridgeControllerInit(number, &pins), 0);
            // Throws away what the start has logged, so that a test sees only its own messages.
            said();
            body(*static_cast<Bus*>(system.SMBInstanceGet(6)));
        });
    }
    static Bytes fetch(CSMBusController& bus, std::uint8_t address, unsigned reg, std::size_t size,
                       int priority = 0) {
        // The register goes out as two bytes, high one first: 300 is 01 2C. The temporary that
        // holds them lives until the call has returned.
        Bytes data(size);
        const int result =
            bus.ReadWithPriority(address, HighByteFirst(static_cast<std::uint16_t>(reg)).data(), 2,
                                 data.data(), size, priority, bus.defaultTimeout);
        return result == SMB_OK ? data : Bytes{};
    }

    chip::I2cBridge bridge{machine, model, GetParam()};
    chip::I2cBridge::Block& wire = bridge.bus(2);
    chip::SmbusRegisters device;
};
// GoogleTest refuses duplicate names, so a third revision would need another case here.
INSTANTIATE_TEST_SUITE_P(, BridgedBus, testing::Values(chip::I2cBridge::first, chip::I2cBridge::b0),
                         [](const auto& it) { return it.index == 0 ? "First" : "B0"; });

TEST_P(BridgedBus, AThousandTransfersArriveAsOnADirectBus) {
    using Traffic = std::vector<std::pair<Bytes, Bytes>>;
    // Runs random traffic until the wire has seen 1000 acknowledged transfers, and returns them.
    // Each call has a RandomRun of its own, and the comparison relies on both giving the same
    // numbers. The count is checked between rounds, so a burst can carry the list past 1000.
    const auto traffic = [](CSMBusController& bus, chip::SmbusWire& on) {
        Traffic seen;
        on.listen([&](const auto& it) {
            if (it.acknowledged) seen.emplace_back(it.written, it.read);
        });
        const PooledSemaphore done;
        for (RandomRun random; seen.size() < 1000;) {
            const unsigned reg = random.below(300), priority = random.below(2);
            const auto address = HighByteFirst(static_cast<std::uint16_t>(reg));
            const Bytes data = random.bytes(1 + random.below(50));
            // Of nine numbers, 0 and 1 write, 2 to 5 read, 6 and 7 send a burst, and 8 asks a
            // device that isn't there.
            switch (random.below(9) / 2) {
            case 0:
                EXPECT_EQ(bus.WriteWithPriority(present, address.data(), 2, data.data(),
                                                data.size(), priority, 10),
                          SMB_OK);
                break;
            case 1:
            case 2: {
                const Bytes bytes = fetch(bus, present, reg, data.size(), priority);
                EXPECT_EQ(bytes, seen.back().second);
                break;
            }
            case 3:
                // Here the random bytes are the register numbers, and reg is the value written to
                // them. One byte gives one write, 50 give 17.
                for (const std::uint8_t byte : std::span(data).first(data.size() / 3 + 1))
                    bus.EnqueueQuickWrite(present, byte, 2, reg, 2, 0);
                EXPECT_EQ(bus.Trigger(false, I2C_UPDATE_UNTIMED, done), SMB_OK);
                // Without this wait the next round could overlap the burst, and the order of
                // transfers would no longer be comparable.
                EXPECT_EQ(pellum::port::wait(done, 30), PELLUM_OK);
                break;
            default:
                EXPECT_EQ(fetch(bus, absent, reg, 2, priority), Bytes{});
            }
        }
        // The listener refers to the local list, so it has to go before the function returns.
        on.listen(nullptr);
        return seen;
    };
    chip::SmbusRegisters twin;
    board.bus(1).connect(present, &twin);
    with_bridge([&](Bus& bus) {
        CSMBusController& direct = *CSystemConfigurator::Instance()->SMBInstanceGet(1);
        direct.DbgLevelSet(0);
        EXPECT_TRUE(traffic(bus, wire) == traffic(direct, board.bus(1)));
        EXPECT_EQ(said(), "");
        EXPECT_EQ(bus.PendingRequests(), 0u);
    });
}

TEST_P(BridgedBus, ABurstMustFitItsFifoAndTheBlanking) {
    with_bridge([&](Bus& bus) {
        const auto burst = [&](unsigned writes, unsigned priority, bool timed = false) {
            for (unsigned n = 0; n < writes; ++n)
                bus.EnqueueQuickWrite(present, 0, 0, n, 1, priority); // four bytes each
            return bus.Trigger(timed, I2C_UPDATE_EXPOSURE, 0);
        };
        // At four bytes a write, HP takes 16 writes (64 bytes) and refuses 17; LP takes 47 (188
        // bytes) and refuses 48 (192).
        EXPECT_EQ(burst(17, HOLLIN_SIB_HP), SMB_FAILED);
        EXPECT_EQ(burst(48, HOLLIN_SIB_LP), SMB_FIFO_FULL);
        bus.RegisterVBlankMargin([](void*, auto) { return 95u; }, nullptr);
        EXPECT_EQ(burst(2, HOLLIN_SIB_LP, true), SMB_NO_TIME);
        EXPECT_EQ(wire.transfers(), 0u);

        EXPECT_EQ(burst(16, HOLLIN_SIB_HP), SMB_OK);
        EXPECT_THAT(said(), HasSubstr("redirect 64 to LP"));
        EXPECT_EQ(burst(47, 7), SMB_OK);
        EXPECT_EQ(bus.Wait(10, HOLLIN_SIB_LP), SMB_OK);
        // 16 redirected writes and 47 more: waiting on LP covers both bursts.
        EXPECT_EQ(wire.transfers(), 63u);
        EXPECT_EQ(burst(1, HOLLIN_SIB_LP), SMB_OK);
        EXPECT_EQ(bus.Wait(10, HOLLIN_SIB_LP), SMB_OK);
        EXPECT_EQ(wire.transfers(), 64u) << "that was the end of the burst before";
        // These 160 bytes stay untriggered in LP, and the redirected burst of 64 would make them
        // 224.
        for (unsigned n = 0; n < 40; ++n)
            bus.EnqueueQuickWrite(present, 0, 0, n, 1, HOLLIN_SIB_LP);
        EXPECT_EQ(burst(16, HOLLIN_SIB_HP), SMB_FIFO_FULL) << "LP has no room for both";

        // The chip has said nothing while its IDs have gone round once.
        wire.lose_interrupts(3);
        EXPECT_EQ(burst(15, HOLLIN_SIB_HP), SMB_OK);
        pellum::port::sleep(2);
        EXPECT_EQ(fetch(bus, present, 0, 1, HOLLIN_SIB_HP), Bytes{0});
        // 15 writes and the read; the burst refused above has added nothing.
        EXPECT_EQ(wire.transfers(), 64u + 16);
    });
}

TEST_P(BridgedBus, ACommandThatIsntSentDoesntCountAsSent) {
    with_bridge([&](Bus& bus) {
        const auto send = [&] {
            bus.EnqueueQuickWrite(present, 5, 2, 1, 1, 0);
            return bus.Trigger(false, I2C_UPDATE_UNTIMED, 0);
        };
        model.queue_stays_full = true;
        EXPECT_EQ(send(), SMB_FAILED);
        model.queue_stays_full = false;
        wire.delay_next_end(8 * millisecond);
        EXPECT_EQ(send(), SMB_OK);
        // With four-bit IDs the second burst is refused while the first hasn't ended. Both sends
        // write the same 1, so the read below holds for either revision.
        EXPECT_EQ(send(), GetParam().id_bits == 4 ? SMB_FAILED : SMB_OK) << "behind a slow one";
        EXPECT_EQ(fetch(bus, present, 5, 1), Bytes{1});

        // Only the announcements are lost: the write reports a timeout, yet its 2 does reach the
        // device, as the last read shows.
        wire.lose_interrupts(5);
        EXPECT_EQ(bus.Write(present, 5, std::uint8_t{2}, 0), SMB_TIMED_OUT);
        EXPECT_THAT(said(), HasSubstr("WriteInternal Over RETRYCOUNT"));
        CSystemConfigurator::Instance()->SpmiControllerInit(); // as after a sleep
        bus.Reset();
        bus.SetSMBRegisters(0, false);
        EXPECT_EQ(fetch(bus, present, 5, 1), Bytes{2});
    });
}

TEST_P(BridgedBus, UnderRandomFaultsEveryCallReturnsAndNoReadIsWrong) {
    RandomRun random;
    // Reads stay below register 220 and the random writes go to 0x1000, so this content doesn't
    // change and each successful read can be compared with it.
    const Bytes content = random.bytes(256);
    for (std::uint16_t i = 0; i < content.size(); ++i)
        device[i] = content[i];
    with_bridge([&](Bus& bus) {
        CSystemConfigurator::Instance()->DbgRecursiveSet(0);
        unsigned good = 0;
        const unsigned rounds = random.rounds(200);
        for (unsigned round = 0; round < rounds; ++round) {
            const unsigned fault = random.below(16);
            if (fault == 0) wire.lose_interrupts(1 + random.below(2));
            if (fault == 1) wire.delay_next_end(random.below(15 * millisecond));
            if (fault == 2) wire.report_error(random.below(4), random.below(16));
            if (fault == 3) model.lose_responses(1);
            for (unsigned n = random.below(4); n > 0; --n)
                bus.EnqueueQuickWrite(random.below(6) == 0 ? absent : present, 0x1000, 2, n, 1,
                                      random.below(2));
            if (random.below(2) == 0) bus.Trigger(false, I2C_UPDATE_UNTIMED, 0);
            const unsigned first = random.below(200), size = 1 + random.below(20);
            const Bytes bytes = fetch(bus, present, first, size, random.below(2));
            if (bytes.empty()) continue;
            ASSERT_EQ(bytes, Bytes(&content[first], &content[first + size])) << round;
            ++good;
        }
        // About a quarter of the rounds get a new fault, yet fewer than a tenth may fail, so the
        // driver has to recover from most of them.
        EXPECT_GT(good, rounds * 9 / 10);
        for (const int priority : {0, 1})
            EXPECT_NE(fetch(bus, present, 0, 1, priority), Bytes{});
        EXPECT_EQ(bus.PendingRequests(), 0u);
        EXPECT_EQ(CSystemConfigurator::Instance()->SpmiInstanceGet(0)->PendingRequests(), 0u);
    });
}

} // namespace
} // namespace camera::test
