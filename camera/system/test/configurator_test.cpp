// The board's way up and down, and what it lends and requests meanwhile.

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/Timer/CISPTimer.h"
#include "camera/system/test/board.h"
#include "camera/system/tunables/TunableManager.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <set>

// The compiler brings this function but not its header.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace camera::test {
namespace {

using testing::ElementsAre;

// The power chip's register that these tests watch: 1 while the board is on, 0 after it has gone
// off.
constexpr std::uint16_t regulator = 0x304;

TEST_F(PoweredBoard, GoesOnAndOffAHundredTimesAndKeepsNothing) {
    host.log().listen([](LogKind, std::string_view) {}); // it would count as a leak
    run([&] {
        const auto cycle = [&] {
            {
                // Lives in a block of its own, so that power-off is complete before anything is
                // counted.
                Configurator system;
                system.CreateISPEngine(42);
                // Left running on purpose, like the tunables' task and the engine: the destructor
                // has to stop and free them all.
                system.ISPTimerGet()->Start(100'000, CISPTimer::endless, nullptr, nullptr);
                TunableManager::GetInstance()->Spawn(1000 << 16);
                // The regulator may be read only once the supply has come up.
                CPowerSupply::Instance()->WaitHWReady();
                EXPECT_EQ(board.power_chip()[regulator], 1);
            }
            EXPECT_EQ(board.power_chip()[regulator], 0);
            pellum::port::sleep(2); // until the log's lines are with the host
            // Compares memory, the free places in three pools, the running tasks and the host's
            // blocks as one value, so a loss in any of them shows.
            return std::array{
                __sanitizer_get_current_allocated_bytes(), CSemaphorePool::Instance()->Available(),
                CResourcePool::Instance()->Available(),    CQueuePool::Instance()->Available(),
                CTaskPool::Instance()->Running(),          host.memory().blocks().size()};
        };
        // The first cycle is the baseline, since things made once and then kept are no leak. With
        // 98 cycles in the loop and one in the comparison there are 100, and even a small loss in
        // each adds up 99 times.
        const auto after_the_first = cycle();
        for (int count = 1; count < 99; ++count)
            cycle();
        EXPECT_EQ(cycle(), after_the_first);
    });
}

TEST_F(PoweredBoard, LeavesNothingToFindWhenItIsOff) {
    // Uses run() and not powered(), whose configurator would still be alive during the checks.
    run([] {
        delete new Configurator;
        EXPECT_EQ(CSystemConfigurator::Instance(), nullptr);
        EXPECT_EQ(CPowerSupply::Instance(), nullptr);
        EXPECT_EQ(TunableManager::mpInstance, nullptr);
        // The sum of two counts is 0 only when both are, so one line checks the pair.
        EXPECT_EQ(CSystemConfigurator::totVCs + CSystemConfigurator::totMultiChannels, 0u);
        EXPECT_EQ(IspTimestampFrequency(), 0u);
        // Even with the configurator gone the clock must work, and the second reading has to be
        // later than the first.
        const std::uint64_t time = IspTimeCodeGet(); // through a new configuration driver
        pellum::port::sleep(2);
        EXPECT_GT(IspTimeCodeGet(), time);
    });
}

TEST_F(PoweredBoard, StartsAndShutsDownWithoutAPowerChip) {
    offer.platform = 194;
    // Taken off before the configurator is built, because the search for the chip runs while the
    // board comes up.
    board.bus(0).connect(board.power_chip_address, nullptr);
    powered([&](Configurator& system) {
        EXPECT_THAT(said(), testing::AllOf(HasSubstr("ERROR: Power Supply Driver not found!\n"),
                                           HasSubstr("Missing hPowerSupplyDrv!")));
        EXPECT_TRUE(system.gpioCfg_.map.empty());
        EXPECT_EQ(system.SMBInstanceGet(0)->CounterGet(), 0u) << "a search is no error";
        // With no supply and an empty map neither call has a pin to work on. Both must simply
        // return: powered() fails the test if the firmware stops.
        system.GpioReset();
        system.GpioSuspend();
    });
}

TEST_F(PoweredBoard, FindsThePowerChipOnTheLastBus) {
    board.bus(0).connect(board.power_chip_address, nullptr);
    // The same simulated chip moves from bus 0 to bus 3, so a 1 in its regulator proves that the
    // search got as far as the last bus.
    board.bus(3).connect(board.power_chip_address, &board.power_chip());
    powered([&](Configurator&) { EXPECT_EQ(board.power_chip()[regulator], 1); });
}

TEST_F(PoweredBoard, LendsFourTimersThatRun) {
    powered([&](Configurator& system) {
        // Keeps the timers so that one can be handed back below; the set sorts them by address.
        std::set<CISPTimer*> timers;
        int calls = 0;
        for (int count = 0; count < 4; ++count) {
            CISPTimer* const timer = system.ISPTimerGet();
            // Runs once and adds one to calls, so four timers that really run make 4.
            timer->Start(
                1'000'000, 1, [](unsigned long, void* it) { ++*static_cast<int*>(it); }, &calls);
            timers.insert(timer);
        }
        // Handing back null must change nothing: the pool is still empty on the next line.
        system.ISPTimerReturn(nullptr);
        EXPECT_EQ(system.ISPTimerGet(), nullptr);
        // Besides fetching the message, said() sleeps while the log settles, which gives the
        // timers time to fire before calls is read.
        EXPECT_THAT(said(), HasSubstr("ISPTimerGet: NULL"));
        EXPECT_EQ(calls, 4);
        // This is the only free timer now, so the next request must return the same one.
        system.ISPTimerReturn(*timers.rbegin());
        EXPECT_EQ(system.ISPTimerGet(), *timers.rbegin());
    });
}

TEST_F(PoweredBoard, HasFaceDetectionUnlessTheHostSaysNo) {
    offer.words = std::vector<std::uint32_t>(15);
    // Index 14 is the last of the 15 words. A 1 there turns face detection off, while the zeros
    // before it leave the other block supported.
    offer.words[14] = 1;
    powered([](Configurator& system) {
        EXPECT_FALSE(system.IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION));
        EXPECT_TRUE(system.IsHWBlockSupported(eISPHWBlock{1}));
    });
}

// --- the performance manager --------------------------------------------------------------------

constexpr std::uint64_t pmp = chip::CameraBoard::performance_manager;

// Gives each control its value register, its trigger register and the trigger's bit: frequency at
// offsets 0 and 4 with bit 3, bandwidth at 8 and 12 with bit 31. The addresses are the host's,
// while the test reads the same registers back through pmp.
void connect_pmp(Configurator& system) {
    constexpr std::uint64_t for_the_host = 0x23B700000;
    system.PMPControlSetup({for_the_host, for_the_host + 4, 3},
                           {for_the_host + 8, for_the_host + 12, 31});
}

TEST_F(PoweredBoard, ThePerformanceManagerHearsOfEachChangeOnce) {
    powered([&](Configurator& system) {
        // Requests so far, then the values and triggers.
        const auto heard = [&] {
            // A request writes the value and then the trigger, so half the writes is the number of
            // requests.
            return std::array{board.writes(pmp) / 2, board.peek(pmp), board.peek(pmp + 4),
                              board.peek(pmp + 8), board.peek(pmp + 12)};
        };
        // Nothing is connected yet: the total becomes 100 + 50 = 150, but no register is written.
        system.PMPBandWidthRequest(100, 50);
        system.DefaultISPClkControlSet(ISP_CLOCK_VMID, 0);
        EXPECT_EQ(system.TotalBWRGet(), 150u);
        EXPECT_EQ(board.writes(pmp), 0u);

        connect_pmp(system);
        // Connecting sends one frequency request of 300 and sets the trigger to 1 << 3, which is
        // 8. The bandwidth registers stay untouched, although a bandwidth was requested earlier.
        EXPECT_THAT(heard(), ElementsAre(1, 300, 8, 0, 0));
        system.PMPFrequencyRequestDefault();
        EXPECT_THAT(heard(), ElementsAre(2, 427, 8, 0, 0));
        // The three calls come to a single request: VNOM is 533 MHz, so its repeat and the plain
        // 533 ask for what is already set.
        system.PMPFrequencyRequest(ISP_CLOCK_VNOM);
        system.PMPFrequencyRequest(ISP_CLOCK_VNOM);
        system.PMPFrequencyRequest(533u);
        EXPECT_THAT(heard(), ElementsAre(3, 533, 8, 0, 0));
        system.FreqDitherModeSet(4000);
        system.DefaultISPClkControlSet(ISP_CLOCK_VMIN, 533);
        system.PMPBandWidthRequest(100, 50);
        system.PMPBandWidthRequest(100, 50);
        // Two more requests, one of each kind. The frequency word carries the dither period in its
        // upper half, the bandwidth word the second argument, 50, above the first, 100. The
        // repeated bandwidth isn't sent.
        EXPECT_THAT(heard(), ElementsAre(5, 4000 << 16 | 533, 8, 50 << 16 | 100, 1u << 31));
        system.PMPFrequencyRequest(ISP_CLOCK_VMID); // a level comes without dither
        EXPECT_EQ(heard()[1], 427u);
        // The same 427 MHz as before, but a plain number brings the dither along; the word
        // differs, so it goes out.
        system.PMPFrequencyRequest(427u);
        EXPECT_EQ(heard()[1], 4000u << 16 | 427);

        // After sleep it knows nothing.
        system.ResetParams();
        // The same 100 and 50 were dropped above as a repeat. After ResetParams() they go out
        // again, as the eighth request following the sixth and seventh for 427 MHz.
        system.PMPBandWidthRequest(100, 50);
        EXPECT_EQ(heard()[0], 8u);
    });
}

TEST_F(PoweredBoard, ThePerformanceManagerHasRegistersThatAreThere) {
    powered([](Configurator& system) {
        constexpr std::uint64_t its = 0x23B700000, odd = its + 2, memory = 0x1000;
        EXPECT_TRUE(system.IsPMPControl({its, its + 4, 31}));
        // Zero, an address that isn't a multiple of 4, and one outside the registers. Each is
        // tried as value and as trigger while the rest is valid, so only the wrong address can
        // cause the refusal.
        for (const std::uint64_t wrong : {std::uint64_t{}, odd, memory}) {
            EXPECT_FALSE(system.IsPMPControl({wrong, its, 0})) << wrong;
            EXPECT_FALSE(system.IsPMPControl({its, wrong, 0})) << wrong;
        }
        // Only the bit is wrong here: a 32-bit trigger ends at bit 31.
        EXPECT_FALSE(system.IsPMPControl({its, its, 32}));
    });
}

// --- the engine ---------------------------------------------------------------------------------

/// One of the hardware's banks, which notes the progress code when a section is written.
struct Bank : CIspHWRegConfigFiske {
    Bank(unsigned number, chip::Registers& scratch)
        : CIspHWRegConfigFiske("Bank", nullptr, number, true), scratch_(scratch) {
        // Takes the place of the driver that held this bank and deletes it. From then on the array
        // refers to this object, and the test doesn't delete it.
        delete std::exchange(pHWBank[number], this);
    }
    void CopySectionFrom(CIspHWRegConfig* source, unsigned int section, bool a, bool b,
                         bool c) override {
        // Noted before the copy, so it shows the code that was reported ahead of this section.
        // Register 6, at four bytes each, is the one that progress::report() writes.
        codes.push_back(scratch_[4 * 6]);
        CIspHWRegConfigFiske::CopySectionFrom(source, section, a, b, c);
    }
    std::vector<std::uint64_t> codes;
    chip::Registers& scratch_;
};

TEST_F(PoweredBoard, BothBanksComeBackAfterSleep) {
    powered([&](Configurator& system) {
        // The engine comes first, then the two banks replace its drivers.
        system.CreateISPEngine(20);
        const std::array banks = {new Bank(0, wrapper.scratch()), new Bank(1, wrapper.scratch())};
        for (const unsigned bank : {0, 1}) {
            // Bank 0 gets 10 and 20, bank 1 gets 11 and 21, so contents restored to the wrong bank
            // would be noticed.
            board.isp().bank(bank).write(0x3802C, 10 + bank);
            board.isp().bank(bank).table(56)[256] = 20 + bank;
        }
        system.SaveHWRegConfigs();
        // Wiped only after saving, so that the values checked below can have come only from the
        // saved copy.
        board.isp().bank(0).reset();
        board.isp().bank(1).reset();
        system.LoadHWRegConfigs();
        for (const unsigned bank : {0, 1}) {
            EXPECT_EQ(board.isp().bank(bank).read(0x3802C), 10 + bank);
            EXPECT_EQ(board.isp().bank(bank).table(56)[256], 20 + bank);
        }
        // Section 0 of bank 0 comes first, section 41 of bank 1 last: 0x5A060380 + 41 is
        // 0x5A0603A9.
        EXPECT_EQ(banks[0]->codes.front(), 0x5A060300u);
        EXPECT_EQ(banks[1]->codes.back(), 0x5A060380u + 41);

        // Only after this may an engine be created again; a second one beside the first stops the
        // firmware, as SecondEngine shows below.
        system.DeleteISPEngine();
        EXPECT_EQ(CObject::GetByName("STS1"), nullptr);
        system.CreateISPEngine(20);
        EXPECT_NE(CObject::GetByName("IspEngServerFiske"), nullptr);
    });
}

// --- what stops the firmware --------------------------------------------------------------------

struct Misuse {
    const char* name;
    // What the stop message must end with. The text before it is left open.
    const char* text;
    // A plain function pointer, so the lambdas in the table can't capture anything and get all
    // they need from the configurator or from singletons.
    void (*commit)(Configurator& it);
};
// Shows a failing case by its name.
void PrintTo(const Misuse& misuse, std::ostream* stream) { *stream << misuse.name; }

// clang-format off
const Misuse misuses[] = {
    {"NoCamera", "vc != -1", [](auto& it) { it.ConnectivitiesGet(-1); }},
    {"FifthCamera", "(size_t)vc < totVCs", [](auto& it) { it.ConnectivitiesGet(4); }},
    {"MasterOfFifth", "channel < totVCs", [](auto& it) { it.MasterChannelSet(4, 0); }},
    {"FifthResetLine", "ch <= 3", [](auto& it) { it.GetDeviceSensorResetMap(4); }},
    {"StatsMaster", "chId < ISP_CAMERA_CHANNEL_TOT", [](auto& it) { it.StatsMasterSet(4); }},
    {"Gpio", "gpio < gpioCfg.sizeLUT", [](auto& it) { it.GpioSet(26, true); }},
    {"Bus", "bus < ISP_SMB_CONTROLLER_TOT", [](auto& it) { it.SMBInstanceGet(16); }},
    {"SpmiBus", "bus < ISP_SPMI_CONTROLLER_TOT", [](auto& it) { it.SpmiInstanceGet(3); }},
    {"TunablesOfFifth", "ch < CHANNEL_COUNT", [](auto& it) { it.IspHPerfBlockInitDual(4, false, 1, false); }},
    {"TunableMode", "0", [](auto&) { TunableManager::GetInstance()->LoadTunables(0, 9); }},
    {"ThirdBank", "bankId < mBankTot", [](auto&) { TunableManager::GetInstance()->LoadTunables(2, 0); }},
    {"NoInterface", "rtDmaId < FISKERTDMA_ID_TOT", [](auto& it) { it.UpdateSIFBWR(0, -1, 8, 8, 1); }},
    {"NoLineTime", "sensorLineTime > 0", [](auto& it) { it.UpdateSIFBWR(0, 0, 8, 8, 0); }},
    {"ClockLevel", "0", [](auto& it) { connect_pmp(it), it.PMPFrequencyRequest(eISPClock{3}); }},
    {"SlowClock", ">= ISP_PIPELINE_CLOCK_VMIN", [](auto& it) { connect_pmp(it), it.PMPFrequencyRequest(299u); }},
    {"ClockThatWraps", "<= ISP_PIPELINE_CLOCK", [](auto& it) { connect_pmp(it), it.PMPFrequencyRequest(4700u); }},
    {"SecondEngine", "NULL==pGlobalInstance", [](auto& it) { it.CreateISPEngine(20), it.CreateISPEngine(20); }},
    {"NoEngine", "pHWRegConfig0", [](auto& it) { it.SaveHWRegConfigs(); }},
};
// clang-format on

struct MisusedBoard : PoweredBoard, testing::WithParamInterface<Misuse> {};
INSTANTIATE_TEST_SUITE_P(Camera, MisusedBoard, testing::ValuesIn(misuses));

TEST_P(MisusedBoard, Stops) {
    // Doesn't use powered(), which expects no stop at all. If the misuse goes through, the text is
    // empty and the match fails.
    EXPECT_THAT(stop_while_powered(GetParam().commit), testing::EndsWith(GetParam().text));
}

} // namespace
} // namespace camera::test
