/*
 * Checks that register tables reach both ISP banks when they should, and what the manager keeps
 * track of beside them: the mode, the back end's power, the bandwidth of real-time DMA and a
 * monitor task. The fixture compares registers with the tables and counts writes for each bank.
 * Both are needed, because a skipped load and a repeated one leave the same registers, and two
 * modes may share a table. The counts run on from the start, so most tests work with differences.
 */
#include "arch/mmio.h"
#include "camera/IspEngine/CIspRTResourceManager.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/system/test/board.h"
#include "camera/system/tunables/FiskeTunableManager.h"
#include "pellum/tasks/CTaskPool.h"

namespace camera::test {
namespace {

using fiske::isp_banks;

struct Tunables : PoweredBoard {
    static TunableManager& manager() { return *TunableManager::GetInstance(); }
    static int mode() {
        const std::string info = info_of(manager());
        // "tunableMode =" has 13 characters; stoi skips blanks after it and stops at the first
        // character that is no digit.
        return std::stoi(info.substr(info.find("tunableMode =") + 13));
    }
    std::size_t writes(std::size_t bank) { return board.writes(board.isp_bank[bank]); }
    bool holds(std::uintptr_t block, TunableTable table) {
        return std::ranges::all_of(table, [&](const TunableTriplet& it) {
            // This can hold only if a table's value has no bits outside its mask.
            return (arch::read32(block + it.offset) & it.mask) == it.value;
        });
    }
    bool holds_mode(std::uint32_t mode) {
        const TunableTable table = fiske::tables_of(mode)->tunables;
        return holds(isp_banks[0], table) && holds(isp_banks[1], table);
    }
};

TEST_F(Tunables, ATripletChangesOnlyItsBits) {
    powered([&](Configurator&) {
        const std::uintptr_t word = isp_banks[0] + 0xf000;
        board.poke(word, 0x12345678);
        board.poke(word + 4, 0x9ABCDEF0);
        // The address is 8 too low and the offset makes up for it. The value has bits outside the
        // mask 0xF0, and they must not arrive: 0x12345678 becomes 0x12345658.
        manager().LoadStaticTunables(word - 8, std::array{TunableTriplet{8, 0xF0, 0xFFFFFF50}});
        EXPECT_EQ(board.peek(word), 0x12345658u);
        // The word at +4 is the upper half. Of its 0x9ABCDEF0 the mask takes the top four bits, so
        // the 9 becomes 1 and the lower half stays.
        manager().LoadStaticTunables(word,
                                     std::array{TunableTriplet64{0, 0xFull << 60, 1ull << 60}});
        EXPECT_EQ(board.peek(word, 8), 0x1ABCDEF012345658u);
    });
}

TEST_F(Tunables, AllAreLoadedForTheChipsRevision) {
    powered([&](Configurator& system) {
        // 401 writes are the mode's table, as in the reload test below; the other 347 depend on
        // the chip's revision.
        EXPECT_EQ(writes(1), 347u + 401);
        EXPECT_TRUE(holds_mode(0));
        for (const fiske::StaticTable& table : fiske::surrounding_tables())
            for (const std::uintptr_t block : table.blocks) {
                EXPECT_TRUE(holds(block, table.tunables)) << std::hex << block;
                for (const TunableTriplet64& it : table.wideTunables)
                    EXPECT_EQ(arch::read64(block + it.offset), it.value);
            }

        // Leaves mode 1 behind, so that the 0 expected after the reset shows a real change.
        system.IspHPerfBlockInit(0, false, false, false);
        wrapper.isp_config().identification = 0x0009'01d4;
        const std::size_t before = writes(1);
        system.IspHPerfBlockReset();
        // With the other identification 465 static writes take the place of 347, and the mode's
        // table is written again.
        EXPECT_EQ(writes(1) - before, 465u + 401);
        EXPECT_EQ(mode(), 0);

        manager().ReLoadStaticTunables(STATIC_TUNABLES_TARSA);
        EXPECT_EQ(board.depth_engine().writes(), 2u * 3 * 45);
    });
}

TEST_F(Tunables, ReloadingTheSameModeWritesNothing) {
    powered([&](Configurator&) {
        const auto load = [&](std::uint32_t bank, std::uint32_t mode) {
            const std::size_t before = writes(bank);
            manager().LoadTunables(bank, mode);
            return writes(bank) - before;
        };
        EXPECT_EQ(load(0, 0), 0u);
        EXPECT_EQ(load(0, 1), 401u);
        EXPECT_EQ(load(0, 1), 0u);
        // The mode is remembered for each bank: bank 0 has mode 1 already, but bank 1 still needs
        // its 401 writes.
        EXPECT_EQ(load(1, 1), 401u);
        EXPECT_EQ(load(0, 3), 401u) << "another mode, if with the same table";
        // Bank 0 is in mode 3 and bank 1 in mode 1. Their tables are the same, so holds_mode can't
        // tell them apart.
        EXPECT_TRUE(holds_mode(1));
        EXPECT_FALSE(holds_mode(0));
    });
}

TEST_F(Tunables, TheBaseRestoresWhatTheFirstLoadFoundAndFiskeTheDefault) {
    const TunableTriplet tuned = fiske::tables_of(0)->tunables.back();
    // Must come before the start, whose load is the first to find this value.
    board.poke(isp_banks[1] + tuned.offset, 0x12345678);
    powered([&](Configurator& system) {
        system.IspHPerfBlockInit(0, false, true, false);
        system.LoadRawReprocessingTunables(0);
        EXPECT_TRUE(holds_mode(0));
        // The qualified name calls the base's version even where a derived class has its own.
        // Three loads lie between, yet the word found before the first of them comes back whole,
        // not just the bits under the mask.
        manager().TunableManager::RestoreTunables(1);
        EXPECT_EQ(board.peek(isp_banks[1] + tuned.offset), 0x12345678u);
    });
}

TEST_F(Tunables, TheModeFollowsTheUse) {
    struct Resources : CIspRTResourceManager {
        eStatsMode StatsModeGet(unsigned int block) const override { return eStatsMode{block}; }
        using CIspRTResourceManager::bypassed_;
    } resources;
    powered([&](Configurator& system) {
        // The third argument is an unsigned number here and a bool in the next loop. Channel 1
        // gets mode 0 while 1 is streaming and mode 1 with 3; channel 3 gets mode 3 with 3 and
        // mode 0 with 2.
        const struct {
            unsigned long ch;
            std::uint32_t streaming;
            int mode;
        } by_stream[] = {{1, 1, 0}, {2, 1, 2}, {1, 3, 1}, {3, 3, 3}, {3, 2, 0}};
        for (const auto& it : by_stream) {
            system.IspHPerfBlockInit(it.ch, false, it.streaming, false);
            EXPECT_EQ(mode(), it.mode);
        }
        for (const auto& [otf0, otf1, wanted] :
             {std::tuple{true, true, 0}, {true, false, 8}, {false, true, 7}, {false, false, 1}}) {
            system.IspHPerfBlockInit(0, otf0, otf1, false);
            EXPECT_EQ(mode(), wanted);
            EXPECT_TRUE(holds_mode(wanted));
            // A true at the end leads to mode 6, whatever the two flags before it say.
            system.IspHPerfBlockInit(0, otf0, otf1, true);
            EXPECT_EQ(mode(), 6);
        }

        CIspRTResourceManager::instance = &resources;
        // The same arguments gave mode 3 in the first table; with a resource manager present they
        // give 8. The dual call still gives 3.
        system.IspHPerfBlockInit(3, false, 3u, false);
        EXPECT_EQ(mode(), 8);
        system.IspHPerfBlockInitDual(3, false, 3, false);
        EXPECT_EQ(mode(), 3);
        resources.bypassed_ = true;
        system.IspHPerfBlockInit(3, false, 1u, false);
        EXPECT_EQ(mode(), 2);
        // `resources` ends with this test, so the static pointer may not keep it.
        CIspRTResourceManager::instance = nullptr;
    });
}

TEST_F(Tunables, ThreeOrFourCamerasGetAnErrorAndTheDefaultTable) {
    powered([&](Configurator& system) {
        // These are the masks of four bits with three or four of them set; three lead to mode 4,
        // four to mode 5.
        for (const std::uint32_t cameras : {7, 11, 13, 14, 15}) {
            // Loads another mode's table first, so that the default one found at the end was
            // written in this round.
            system.IspHPerfBlockInit(0, false, false, false);
            system.SysConfigGet()->multiCamMask = cameras;
            system.IspHPerfBlockInit(0, false, 3u, false);
            EXPECT_THAT(said(), HasSubstr(cameras == 15 ? "unsupported tunableMode=5"
                                                        : "unsupported tunableMode=4"));
            EXPECT_TRUE(holds_mode(0));
        }
    });
}

TEST_F(Tunables, TheBackEndHasPowerWhileTheyAreWritten) {
    struct Service : CPowerControlService {
        explicit Service(Tunables& it) : CPowerControlService("Power", nullptr), test(it) {}
        static void develop() { instance->PowerControl(PowerDomain_Id_Fiske_BACK_END, true); }
        int PowerControl(_ePowerDomainId domain, bool on) override {
            const CScopedLock guard(Mutex());
            // The exchange clears the flag before the task starts, so the task's own call doesn't
            // spawn another. That call has to wait for the mutex held here.
            if (std::exchange(isContested, false))
                CTaskPool::Instance()->Spawn("Develops", 5, 1024, develop, nullptr, true);
            switched.emplace_back(domain, isOn = on, test.writes(0) - before);
            return 1;
        }
        bool GetPowerStatus(_ePowerDomainId) override { return isOn; }
        int Resume() override { return 1; }
        int RegisterDomainClientPriv(_ePowerDomainId, bool) override { return 1; }
        bool AreRegisters(std::uintptr_t) override { return true; }
        Tunables& test;
        // Uses `test` and therefore has to be declared after it, as members are initialised in
        // that order.
        const std::size_t before = test.writes(0);
        bool isOn = false, isContested = false;
        std::vector<std::tuple<int, bool, int>> switched;
    };
    powered([&](Configurator&) {
        Service service(*this);
        manager().LoadTunables(0, 1);
        service.isOn = true;
        // Mode 6 is new to the bank, so this load isn't skipped. The power is already on, and the
        // manager must neither switch it on nor off: the list ends with the two entries of the
        // first load, on before any write and off after 401.
        manager().LoadTunables(0, 6);
        EXPECT_THAT(service.switched,
                    testing::ElementsAre(std::tuple{5, true, 0}, std::tuple{5, false, 401}));

        service.isOn = false;
        service.isContested = true;
        manager().LoadTunables(0, 1);
        pellum::port::sleep(1);
        // The task asks for power while the load is using it. If the manager's switching off came
        // after the task's switching on, this would be false.
        EXPECT_TRUE(service.isOn) << "a picture lost its power";
    });
}

TEST_F(Tunables, RealTimeDmaAddsUpByChannelAndDirection) {
    powered([&](Configurator& system) {
        std::uint32_t read = 1, write = 1;
        // The infrared camera borrows an engine of the wide one's, which has never run.
        manager().ConfigRTDma(3, true, 9, 0);
        // A bandwidth of 0 in ConfigRTDma means the figure from the table. Initialising the
        // channel with true then takes it out of the sums again.
        EXPECT_EQ(system.GetRTBWR(3, read, write), fiske::tables_of(0)->realTimeDma->at(9).bwr);
        manager().InitRTDmaConfig(3, true);

        system.UpdateSIFBWR(1, 3, 4000, 10, 10.0f);
        EXPECT_EQ(system.GetRTBWR(1, read, write), 500u);
        // 4000 / 8 is 500, but 4001 / 8 is 500.125 and gives 501: fractions are rounded up.
        system.UpdateSIFBWR(1, 3, 4001, 10, 10.0f);
        manager().ConfigRTDma(1, true, 3, 0);
        // The 0 passed for engine 3 doesn't replace the figure worked out before.
        EXPECT_EQ(system.GetRTBWR(1, read, write), 501u);
        EXPECT_EQ(write, 501u);
        EXPECT_THAT(info_of(manager()),
                    HasSubstr("  ch=1, BWR=501, rBWR=0, wBWR=501\n    RTDmaId=3: BWR=501\n"));

        std::uint32_t expected[2] = {};
        // `reads` serves as the index: 1 collects the engines that read, 0 those that write.
        // Channel 1's 501 come on top of the written sum.
        for (const sRTDmaConfig& engine : *fiske::tables_of(0)->realTimeDma)
            if (engine.channel == 0 && engine.enabled) expected[engine.reads] += engine.bwr;
        manager().InitRTDmaConfig(0, false);
        system.GetRTBWR(read, write);
        EXPECT_EQ(read, expected[1]);
        EXPECT_EQ(write, expected[0] + 501);
        manager().InitRTDmaConfig(0, true);
        EXPECT_EQ(manager().GetRTBWR(), 501u);

        manager().ConfigRTDma(3, true, 9, 0);
        manager().InitRTDmaConfig(3, true);
        EXPECT_EQ(manager().GetRTBWR(), 501u);

        // An engine that runs keeps its figure.
        manager().InitRTDmaConfig(3, false);
        EXPECT_THAT(said(), Not(HasSubstr("bigger")));
        manager().ConfigRTDma(1, false, 3, 0);
        manager().InitRTDmaConfig(3, false);
        // While engine 3 ran for channel 1, the same call said nothing. Now channel 3 gets it with
        // the 501 it still has, more than the table's 120.
        EXPECT_THAT(said(), HasSubstr("ch=3, actual BWR=501 is bigger than expected BWR=120"));
    });
}

TEST_F(Tunables, RunningDmaIsListedInTheDefaultMode) {
    // The load at the start leaves this bit alone: the second value printed ends in e1, the first
    // in e0.
    board.poke(isp_banks[1] + 0x787E4, 1);
    powered([&](Configurator&) {
        said();
        manager().DumpDmaInfo(false);
        EXPECT_EQ(said(), "DMACfg=0x787e4:\t(0x5c4010e0,0x5c4010e1)\n1 DMA Chanels Enabled\n");
        manager().LoadTunables(0, 1);
        manager().DumpDmaInfo(true);
        EXPECT_THAT(said(), testing::EndsWith("unsupported tunableMode=1\n"));
    });
}

TEST_F(Tunables, TheMonitorIsOneTaskThatEndsWithItsManager) {
    struct Counting : FiskeTunableManager {
        explicit Counting(std::string& it) : FiskeTunableManager("Mgr", nullptr, 2), diary(it) {}
        // The task calls the overrides of this class, so it has to end here; in the base's
        // destructor they are gone already.
        ~Counting() override { PerfMonitorEnd(); }
        void EnablePerfMonitorCounters(std::uint8_t selector) override { diary += selector; }
        void DisablePerfMonitorCounters(std::uint8_t) override { diary += ')'; }
        void ReadSifQStat(std::uint8_t) override { diary += 'q'; }
        void ReadDmaStallCnt() override { diary += 's'; }
        std::string& diary;
    };
    run([&] {
        const std::size_t tasks = CTaskPool::Instance()->Running();
        std::string diary;
        {
            Counting counting(diary);
            counting.Abort(); // nothing to abort, also later
            // The upper half is the period in milliseconds and the low byte the selector, which
            // the diary shows as a character.
            counting.Spawn(10 << 16 | '(');
            counting.Spawn(10 << 16 | '[');
            pellum::port::sleep(25);
            counting.Abort();
            EXPECT_THAT(said(), HasSubstr("where there is one alrea!!."));
            // Rounds at 0, 10 and 20 ms fit into the 25. No '[' appears, as the second task was
            // refused, and the ')' is there as soon as Abort returns.
            EXPECT_EQ(diary, "(qsqsqs)");
            // Unsigned, because 60000 << 16 is too large for an int. With a minute between rounds,
            // the end of the block must wake the task rather than wait for it.
            counting.Spawn(60'000u << 16 | '(');
            pellum::port::sleep(1);
        }
        EXPECT_EQ(diary, "(qsqsqs)(qs)");
        EXPECT_EQ(CTaskPool::Instance()->Running(), tasks);
    });
}

} // namespace
} // namespace camera::test
