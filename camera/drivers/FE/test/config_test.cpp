// The configuration driver against the model of its block. Offsets and bits are spelt out here, so
// that a slip in the shared headers shows.

#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/test/rig.h"
#include "pellum/port/port.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Records which handler ran, for which source and with which status bits. A handler is known by a
// small number passed as its context pointer.
struct FrontEndConfig : camera::test::Rig {
    using Call = std::tuple<int, unsigned, unsigned>; ///< who, source, status
    // Static, because the callback captures nothing and could not reach a member of the fixture.
    // The constructor empties it for the next test.
    static inline std::vector<Call> calls;

    FrontEndConfig() {
        calls.clear();
        isp.forget_listeners(); // the ISP would refuse these starts: no job is set up
    }
    static CConfigDrv& driver() { return *CConfigDrv::Instance(nullptr); }
    static eQispInterruptSource irq(unsigned number) { return eQispInterruptSource{number}; }
    static int listen(unsigned source, std::intptr_t who) {
        const auto callback = [](void* context, unsigned status, eQispInterruptSource from) {
            calls.emplace_back(reinterpret_cast<std::intptr_t>(context), from, status);
            return 1;
        };
        return driver().InterruptRegister(irq(source), callback, reinterpret_cast<void*>(who));
    }
    std::vector<Call> raised(std::uint64_t status, std::uint32_t bits) {
        isp.raise_status(status, bits);
        // Gives the interrupt handling time to run before the calls are collected. Taking them
        // with exchange leaves the list empty, so one raise does not show up in the next.
        pellum::port::sleep(1);
        return std::exchange(calls, {});
    }
    static void route(unsigned source, std::initializer_list<unsigned> destinations) {
        for (const unsigned it : destinations)
            driver().DataDestinationConfig(eDataSource{source}, eDataDestination{it},
                                           REGISTER_BANK_0);
    }
    static int go(unsigned source, eRegisterBank bank = REGISTER_BANK_0) {
        return driver().SourceGo(eDataSource{source}, bank, eRegisterBank{255});
    }

    chip::IspConfig& isp = wrapper.isp_config();
};

TEST_F(FrontEndConfig, HandlersGetTheirOwnBitsNewestFirstAndOnlyThoseAreCleared) {
    run([&] {
        listen(14, 1);
        listen(14, 2);
        listen(18, 3); // the same register, but masked
        driver().Unmask(irq(14));
        // Of the raised bits 0x2010 belong to source 14 and 0x20 to source 18. The handler
        // registered last is called first, and both see the same bits.
        EXPECT_THAT(raised(0x354, 0x2030), ElementsAre(Call{2, 14, 0x2010}, Call{1, 14, 0x2010}));
        // The masked source's bit must survive, or its interrupt would be lost.
        EXPECT_EQ(isp.word(0x354), 0x20u);
        driver().Unmask(irq(18));
        // Nothing new is raised. The 0x20 left over from before arrives once its source is
        // unmasked.
        EXPECT_THAT(raised(0x354, 0), ElementsAre(Call{3, 18, 0x20}));
    });
}

TEST_F(FrontEndConfig, MasksNestAndALineStaysOpenForItsOtherSource) {
    EXPECT_EQ(stop_of([&] {
                  listen(6, 1);
                  const int id = listen(7, 2);
                  // Source 6 is unmasked twice, so it takes two calls of Mask to close it.
                  for (const unsigned source : {6, 6, 7})
                      driver().Unmask(irq(source));
                  driver().Mask(irq(6));
                  EXPECT_THAT(raised(0x440, 1), ElementsAre(Call{1, 6, 1}));
                  // The count is back at zero, so the source's enable word clears. Source 7 must
                  // still get through.
                  driver().Mask(irq(6));
                  EXPECT_EQ(isp.word(0x43C), 0u);
                  EXPECT_THAT(raised(0x460, 2), ElementsAre(Call{2, 7, 2}));
                  // Removing the handler closes source 7 too, without a call of Mask.
                  driver().InterruptUnregister(id);
                  EXPECT_EQ(isp.word(0x45C), 0u);
                  // A third Mask against two Unmasks would take the count below zero, so the check
                  // stops the run.
                  driver().Mask(irq(6));
              }),
              "maskCount[qispSource] > 0");
}

TEST_F(FrontEndConfig, ASourceStartsWithItsDestinationsAndFarOnesHoldForOneStart) {
    std::vector<std::tuple<unsigned, unsigned, std::uint32_t>> starts;
    // Stands in for the ISP and records what a start asks for. Returning true accepts it, which
    // makes SourceGo return 0.
    isp.listen([&](const chip::IspConfig::Route& it) {
        starts.emplace_back(it.source, it.bank, it.destinations);
        return true;
    });
    run([&] {
        // In the mask that the listener sees, destinations from 560 count from bit 0: 561 is bit
        // 1, 577 is bit 17 and 589 is bit 29. The last two are the far ones, gone again at the
        // second start, which is left with 0xA2.
        route(19, {561, 8, 577, 589});
        EXPECT_EQ(go(19, REGISTER_BANK_1), 0);
        EXPECT_EQ(isp.word(0x180), 0xA22u);
        EXPECT_EQ(isp.word(0x10C), 0x8008u);
        go(19);
        // Destination 0 clears the whole route, even 589 set just before it, so the third start
        // has none.
        route(19, {589, 0});
        go(19);
    });
    EXPECT_THAT(starts, ElementsAre(std::tuple(19, 1, 0x200200A2), std::tuple(19, 0, 0xA2),
                                    std::tuple(19, 0, 0)));
}

TEST_F(FrontEndConfig, ASourceThatIsNotReadyKeepsItsGoBitAndABusyOneReportsItsEnd) {
    // Refusing the start leaves the go bit pending, and SourceGo returns 1.
    isp.listen([](const chip::IspConfig::Route&) { return false; });
    run([&] {
        listen(57, 1);
        driver().Unmask(irq(57));
        route(16, {564});
        EXPECT_EQ(go(16), 1);
        // Plays the hardware's part by hand: the pending go bit is taken, then the source runs
        // until finish.
        isp.take_go(16);
        isp.begin(isp.route(16));
        EXPECT_EQ(driver().CheckProcessingDestinations(2), 1);
        isp.finish(16);
        EXPECT_EQ(driver().CheckProcessingDestinations(1), 0);
        EXPECT_EQ(driver().CheckProcessingDestinations(0), 1);
        // Finishing has already set the status, so no bit is raised here. Source 16 is the third
        // from 14, which makes it bit 2, or 4.
        EXPECT_THAT(raised(0x88, 0), ElementsAre(Call{1, 57, 4}));
    });
}

TEST_F(FrontEndConfig, DestinationsSelectTheirInputs) {
    EXPECT_EQ(stop_of([&] {
                  using Case = std::array<unsigned, 4>;
                  // Each row has a data source, a destination, the offset of its selection word
                  // and the code expected there. The code differs from the source's number: 15
                  // gives 10 and 21 gives 71.
                  for (const auto [source, destination, offset, code] : {Case{15, 564, 0x318, 10},
                                                                         {21, 565, 0x320, 71},
                                                                         {20, 576, 0x30C, 6},
                                                                         {23, 577, 0x310, 5},
                                                                         {37, 584, 0x5E0, 38}}) {
                      route(source, {destination});
                      EXPECT_EQ(isp.word(offset), code) << destination;
                  }
                  for (const auto [input, destination, offset, unused] :
                       {Case{7, 562, 0x304}, {12, 4, 0x318}, {41, 566, 0x31C}, {42, 567, 0x324}}) {
                      // InSel is given the code itself, so the word must read back as the same
                      // number.
                      driver().InSel(eInSel{input}, eDataDestination{destination});
                      EXPECT_EQ(isp.word(offset), input) << destination;
                  }
                  // Destination 566 accepts 41 but not 40, so the driver stops.
                  driver().InSel(eInSel{40}, eDataDestination{566});
              }),
              "0");
}

TEST_F(FrontEndConfig, BusErrorsAreReadOnceAndQueuesLieByRevision) {
    run([&] {
        isp.raise_status(0x5A4, 6);
        EXPECT_EQ(driver().AXIRBEError(), 6u);
        EXPECT_EQ(driver().AXIWBEError(), 0u);

        driver().SensorInterfaceQChainSet(1, 0x3'0000'0001);
        // The register holds 2^20 divided by the factor: 32 gives 0x8000 and 64 gives 0x4000.
        driver().SIFLatencyToleranceFactorSet(1, 32);
        // Interface 1 starts at 0x78 = 120, its chain is 8 further on and its tolerance 20 further
        // on.
        EXPECT_EQ(isp.interface_queues().read(128, 8), 0x3'0000'0001u);
        EXPECT_EQ(isp.interface_queues().read(140, 4), 0x8000u);
        isp.identification = 0x901d4;
        driver().SIFLatencyToleranceFactorSet(2, 64);
        // In the earlier revision interface 2 starts at 2 * 0x74 = 232, and the tolerance is 16
        // further on.
        EXPECT_EQ(isp.interface_queues().read(248, 4), 0x4000u);

        // The two halves of the word are separate: the first override is off and its 0xFF comes
        // out as 0x7F, while the second is on (the top bit) with 5.
        driver().SispLTROverride(false, 0xFF, true, 5);
        EXPECT_EQ(arch::read32(0x22BAA5500), 0x8005007Fu);
    });
}

} // namespace
