// The two kinds of receiver against their models, which get their frames by hand.

#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/drivers/MIPI/CMipiCsi2_Fiske.h"
#include "camera/system/test/board.h"

namespace camera::test {
namespace {

// Tests a CSI and an LPDP receiver driver by pushing single frames straight into the ports of
// their models. A frame gets through only if its lanes and bit rate agree with what the driver has
// set up, so each test configures or trains first, sends a frame and then looks at the frame
// counters, the error checks and the registers. The CSI fixture builds its driver by hand, while
// the LPDP one takes it from the powered system after wiring both cameras for a board id. Where a
// run ends in a failed assertion, the fixture returns its text, and an empty string means that the
// body ran to its end.
void send_frame(chip::SensorPort& port, unsigned lanes, std::uint64_t rate) {
    chip::SensorFrame frame;
    frame.width = 4000;
    frame.height = 3000;
    frame.signal.lanes = lanes;
    frame.signal.bits_a_second = rate;
    port.frame_starts(frame);
    port.frame_ends(frame);
}

struct Csi : PoweredBoard {
    std::string stop_with_receiver(const std::function<void(CMipiCsi2&)>& body) {
        return stop_of([&] {
            // Place 1 has to go with the model of receiver 1 below, or the driver would write to a
            // receiver that nobody looks at.
            const auto [receiver, wrapping, line] = CMipiCsi2_Fiske::places[1];
            CMipiCsi2_Fiske driver("Mipi", nullptr, reinterpret_cast<void*>(receiver),
                                   reinterpret_cast<void*>(wrapping), line);
            body(driver);
        });
    }
    chip::CsiReceiver& model = board.csi_receiver(1);
};

TEST_F(Csi, RatesAndPolaritiesArriveThroughTheTestInterface) {
    const std::string stop = stop_with_receiver([&](CMipiCsi2& driver) {
        // Pairs of a rate and its expected range code. One bit a second decides at the border:
        // 89'999'999 still has 0x00, 90'000'000 has 0x10. The codes don't rise with the rate, as 4
        // Gbit/s has 0x0F.
        const std::pair<unsigned, int> ranges[] = {{1, 0x00},
                                                   {89'999'999, 0x00},
                                                   {90'000'000, 0x10},
                                                   {1'190'000'000, 0x3B},
                                                   {1'555'000'000, 0x3D},
                                                   {4'000'000'000, 0x0F}};
        for (const auto& [rate, code] : ranges) {
            driver.DphyControl(true, CSI2_TWO_LANES, 0, rate);
            EXPECT_EQ(model.range_code(), code) << rate;
        }
        // 2 has only bit 1 set, so 0x707 becomes 1 while 0x507 stays 0.
        driver.DphyPolarityControlData(2);
        EXPECT_EQ(model.phy_register(0x0E2), 0xE1);
        EXPECT_EQ(model.phy_register(0x507), 0);
        EXPECT_EQ(model.phy_register(0x707), 1);
        // This format is not supported and ends the run in an assertion, so it has to be the last
        // call of the body.
        driver.DataFormatSet(eFEPixelFormat{4});
    });
    EXPECT_EQ(stop, "false");
}

TEST_F(Csi, FramesPassWhileAllAgreesAndErrorsAreCounted) {
    const std::string stop = stop_with_receiver([&](CMipiCsi2& driver) {
        const auto [receiver, wrapping, line] = CMipiCsi2_Fiske::places[1];
        // A second driver on the same receiver and interrupt line, built but never started. Its
        // existence must not disturb the frames and the counts of the first.
        const CMipiCsi2_Fiske ofACameraThatRests("Other", nullptr,
                                                 reinterpret_cast<void*>(receiver),
                                                 reinterpret_cast<void*>(wrapping), line);
        unsigned seen = 0;
        // The status bits are gathered with OR, so a later interrupt can't wipe out an earlier
        // one. The callback writes to a local of this body and must not come after its end.
        driver.InstallCallback(
            [](void* it, unsigned, unsigned status) { *static_cast<unsigned*>(it) |= status; },
            &seen);
        driver.Reset();
        driver.DataFormatSet(FE_PIXEL_FORMAT_RAW10);
        driver.ResolSet(4000, 3000);
        driver.DphyControl(true, CSI2_TWO_LANES, 0, 1'555'000'000);
        driver.InterruptEnable(driver.ALL);
        driver.OnOff(true);
        send_frame(model, 2, 1'555'000'000);
        EXPECT_EQ(model.frames(), 1u);
        EXPECT_EQ(driver.ErrorCheck(), 0);

        // Only the number of lanes differs from the frame before, so the error can have no other
        // cause.
        send_frame(model, 4, 1'555'000'000);
        // Gives the interrupt's handling time to reach the callback before its result is read.
        pellum::port::sleep(1);
        EXPECT_EQ(seen & 1, 1u);
        EXPECT_EQ(driver.CounterGet(), 1u);
        EXPECT_EQ(driver.ErrorCheck(), 1);
        // A check reports what happened since the one before, so the same error isn't reported
        // twice.
        EXPECT_EQ(driver.ErrorCheck(), 0);
        driver.OnOff(false);
        EXPECT_FALSE(model.is_running());
    });
    EXPECT_EQ(stop, "") << log;
}

struct Link : PoweredBoard {
    static constexpr std::uintptr_t lane_0 = 0x22BD59000;

    void on_board(std::uint32_t id, const std::function<void(CLPDPFISKE&)>& body) {
        // The id must be in the offer and the wiring, and both cameras plugged in, before power
        // comes, because the driver is set up from them. The ports stored here are the ones that
        // frame_arrives sends to.
        offer.platform = id;
        board.wire_as(id);
        for (const unsigned camera : {0, 1}) {
            const chip::CameraWiring& wiring = board.wiring().cameras[camera];
            ports[camera] = &model.plug(wiring.lanes, wiring.auxiliary_lane);
        }
        powered([&](Configurator& system) {
            system.LPDPInstanceGet()->ResolSet(4000, 3000);
            body(*system.LPDPInstanceGet());
        });
    }
    // Compares the model's frame count before and after one frame. The defaults suit a link of
    // board 194 at its usual rate; other boards and rates must be passed.
    bool frame_arrives(unsigned camera, unsigned lanes = 3, std::uint64_t rate = 7'900'000'000) {
        const std::uint32_t before = model.frames(camera);
        send_frame(*ports[camera], lanes, rate);
        return model.frames(camera) > before;
    }
    chip::LinkReceiver& model = board.link_receiver();
    chip::SensorPort* ports[2];
};

TEST_F(Link, OneGoesDownAndTheOtherKeepsItsFrames) {
    on_board(194, [&](CLPDPFISKE& link) {
        EXPECT_EQ(link.LinkTraining(0, 0, 0), LPDP_OK);
        // 7900 / 270 is 29.26, and the fraction is dropped.
        EXPECT_EQ(model.peek(0x22BC20400), 29u) << "7.9 Gbit/s in units of 270 Mbit/s";
        // The new rate counts for trainings from here on. Link 0 keeps its 7.9 Gbit/s, while link
        // 1 comes up at 2.7 and therefore misses the default frame below.
        link.LinkRateSet(2'700'000'000);
        EXPECT_EQ(link.LinkTraining(1, 0, 0), LPDP_OK);
        EXPECT_TRUE(frame_arrives(0));
        EXPECT_FALSE(frame_arrives(1));
        EXPECT_EQ(link.ErrorCheck(1, 0, 0), 3u);
        EXPECT_EQ(link.ErrorCheck(0, 0, 0), 0u);

        // Both links share the power. If the second call for 0 or the one for 2 counted as a link
        // going down, link 1 would lose its power here.
        for (const int channel : {0, 0, 2}) // only the first was up
            link.PowerOnOff(false, channel, 0);
        EXPECT_FALSE(frame_arrives(0));
        EXPECT_TRUE(frame_arrives(1, 3, 2'700'000'000));
        link.PowerOnOff(false, 1, 0);
        EXPECT_FALSE(model.has_power());
    });
}

TEST_F(Link, ATrainingThatFailsSaysSoAndLeavesTheOtherLinkUp) {
    on_board(194, [&](CLPDPFISKE& link) {
        model.power_never_comes = true;
        EXPECT_EQ(link.LinkTraining(0, 0, 0), LPDP_LINK_FAILED);
        model.power_never_comes = false;
        // The failure before must leave nothing behind that keeps the same link from coming up
        // now.
        EXPECT_EQ(link.LinkTraining(0, 0, 0), LPDP_OK);
        EXPECT_EQ(link.LinkTraining(2, 0, 0), LPDP_LINK_FAILED) << "it has no link";
        link.LinkRateSet(10'001'000'000);
        EXPECT_EQ(link.LinkTraining(1, 0, 0), LPDP_LINK_FAILED);
        model.silent_lanes = 1 << 5;
        EXPECT_EQ(link.LinkTraining(1, 0, 0), LPDP_LINK_FAILED);
        EXPECT_THAT(said(), AllOf(HasSubstr("APB_RESET_N_STS not triggered"),
                                  HasSubstr("10001 MHz: out of range"),
                                  HasSubstr("ACK_STS not triggered")));
        // Link 1 never came up, so switching it off must not take the shared power from link 0.
        link.PowerOnOff(false, 1, 0);
        EXPECT_TRUE(frame_arrives(0));
    });
}

TEST_F(Link, ALinkThatWasUpAtASuspendIsPoweredAnew) {
    constexpr std::uintptr_t power_control = 0x22BD54028, width_high = 0x22BD300D0;
    on_board(194, [&](CLPDPFISKE& link) {
        EXPECT_EQ(link.LinkTraining(0, 0, 0), LPDP_OK);
        link.Reset();
        // Clearing the register does what a suspend would do to it. The driver must write it again
        // and not rely on having powered the link before.
        arch::write32(power_control, 0);
        EXPECT_EQ(link.LinkTraining(0, 0, 0), LPDP_OK);
        EXPECT_TRUE(model.has_power());
        // After the reset the width is 1920 again and no longer the 4000 from on_board: the high
        // byte is 7, where 4000 would give 15.
        EXPECT_EQ(model.peek(width_high), 1920u >> 8);
    });
}

TEST_F(Link, TheZerosBehindAListTakeNoLaneFromCamera0) {
    on_board(162, [&](CLPDPFISKE& link) {
        // Both links are trained before any frame is sent. If the padding of camera 1's lane list
        // were read as lane 0, the second training would take that lane from camera 0.
        link.LinkTraining(0, 0, 0);
        link.LinkTraining(1, 0, 0);
        EXPECT_TRUE(frame_arrives(0, 2, 5'400'000'000));
        EXPECT_TRUE(frame_arrives(1, 2, 5'400'000'000));
    });
}

TEST_F(Link, TheEqualiserFollowsItsModeAndTellsWhatItFound) {
    on_board(194, [&](CLPDPFISKE& link) {
        link.LinkTraining(0, 0, 0);
        EXPECT_EQ(model.peek(lane_0 + 0x404), 8u | 0xA << 13 | 0x20010) << "the board's 15 and 12";
        struct Case {
            unsigned short mode, vmMode;
            std::uint32_t offset, field, value;
        };
        // The field masks the bits that a case is about. In the first, each byte has its top bit
        // set and a value from bit 2 on: 0, 16 and 24. Mode 5 is unknown, so 9 and 10 appear
        // instead of the 10 and 15 of mode 2.
        for (const Case& it :
             {Case{0, 0, 0x420, 0xFCFCFC, 16 << 10 | 24 << 18 | 0x808080},
              Case{2, 5, 0x640, ~0u, 0x124}, Case{2, 4, 0x640, ~0u, 0x124},
              Case{2, 0, 0x404, 0x1E00F, 0xF | 0xA << 13}, Case{5, 0, 0x404, 0x1E00F, 0x1200A}}) {
            // The settings only reach the lanes in the next training, so each case trains the link
            // again.
            link.PHYAdaptiveEqualization(it.mode, 10, 12, 0, 31, 16, it.vmMode, 0);
            link.LinkTraining(0, 0, 0);
            EXPECT_EQ(model.peek(lane_0 + it.offset) & it.field, it.value) << it.mode;
        }
        EXPECT_THAT(said(), AllOf(HasSubstr("VM mode 4"), HasSubstr("equilization mode  5")));

        // The expected values are packed here: 5 and 10 are the upper nibbles of 0xA500, and 21,
        // 10, 3 and 9 start at bits 0, 6, 11 and 15 of the second word.
        model.adaptation = {0xA500, 21 | 10 << 6 | 3 << 11 | 9 << 15};
        // The coefficients are asked for after the power is off, so the driver must have saved
        // them on the way down.
        link.PowerOnOff(false, 0, 0);
        unsigned sets[6][8];
        link.GetAdaptiveEqualizationCoefficients(sets[0], sets[1], sets[2], sets[3], sets[4],
                                                 sets[5]);
        // Camera 0 uses lanes 0, 1 and 6 on this board; the other five entries must be 0.
        for (unsigned set = 0; const unsigned found : {5, 10, 21, 10, 3, 9})
            EXPECT_THAT(sets[set++], testing::ElementsAre(found, found, 0, 0, 0, 0, found, 0));

        const unsigned trims[] = {16, 5, 7};
        EXPECT_EQ(link.ReceiverTuningSet(trims, 1), 1);
        EXPECT_EQ(link.ReceiverTuningSet(trims + 1, 2), 0);
    });
}

TEST_F(Link, ASideBandNeedsAnOutputOfTheBoards) {
    offer.platform = 194;
    const std::string stop = stop_while_powered([&](Configurator& system) {
        CLPDPFISKE& link = *system.LPDPInstanceGet();
        link.SidebandDataConfigure(1, 0, SIDEBAND_TYPE_0, 0x12, true);
        // The data type starts at bit 5: 0x12 << 5 is 0x240, and with 8 and 5 the register reads
        // 0x24D.
        EXPECT_EQ(arch::read32(0x22B8181BC + 0xA0 + 4), 0x12u << 5 | 1 << 3 | 5);
        void* const buffer = reinterpret_cast<void*>(0x10000000);
        EXPECT_EQ(link.SidebandDMAConfig(1, 0, SIDEBAND_TYPE_0, 64, buffer, 32, 0, 127), 1);
        EXPECT_EQ(link.SidebandDMAConfig(2, 0, SIDEBAND_TYPE_0, 64, buffer, 32, 0, 127), -1);
        // Camera 2 was just refused a transfer, and starting it must still return quietly.
        link.SidebandDataGo(2, 0);
        // The board has no output for this type, so the call ends the run and must come last.
        link.SidebandDataConfigure(1, 0, SIDEBAND_TYPE_1, 0x12, true);
    });
    EXPECT_EQ(stop, "mapping->SDPOut[type] != SB_DATA_DST_NONE");
}

} // namespace
} // namespace camera::test
