/*
 * Checks how the service handles the chip itself: its memory, channel map, oscillator, temperature
 * and a bus that fails. Most tests compare registers of the simulated chip with what the service
 * reports, and end by checking that a hand is still detected. A rig built by hand must have its
 * faults and connections in place before start(), because that is when the service looks for the
 * chip.
 */
#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/proximity/VL62L0Nvm.h"
#include "alwayson/proximity/test/proximity_rig.h"
#include "chip/devices/hub/i2c_controller.h"

#include <random>

namespace {

using namespace zeph::proximity;
using chip::hub::ProximityFrontEnd;

struct ProximityRevisions : testing::TestWithParam<int> {};

TEST_P(ProximityRevisions, AreAllUnderstood) {
    ProximityRig rig({.controller_revision = static_cast<std::uint8_t>(GetParam())});
    ASSERT_TRUE(rig.start());
    using Serial = std::array<char, 17>;
    // The serial number is read by two routes, as a feature and as a property of the hub, and both
    // must give the same text.
    for (const Serial serial :
         {rig.get<Serial>(feature::serial_number),
          chip::hub::unpack<Serial>(rig.hub.get("prox", serial_number_property).reply)})
        EXPECT_EQ(std::string(serial.begin(), serial.end()), ProximityFrontEnd::serial_number);
    // Channels 83, 82, 87, 81 and 84; 86 is bad.
    EXPECT_EQ(rig.part.number(vl62l0::enabled_middle + 3, 3), 0x009e00u);

    rig.set_byte(feature::oscillator_channel, 1);
    rig.set_byte(feature::input_mask, 2);
    rig.set_mode(Mode::packet);
    rig.set_byte(feature::cross_talk, cross_talk::two_points);
    EXPECT_NEAR(rig.hold<ScanReport>(30, 200'000).back().distance, 30, 1.5);
    // The same oscillator channel stands for different frequencies: revisions below 38 are
    // expected at 12.83 MHz, the later ones at 12.09.
    EXPECT_NEAR(rig.part.megahertz(), GetParam() < 38 ? 12.83 : 12.09, 0.05);
}
INSTANTIATE_TEST_SUITE_P(, ProximityRevisions, testing::Values(32, 37, 38, 39));

TEST(ProximityFrontEnd, CodesBeyondTheAlphabetAreItsLastLetter) {
    VL62L0Nvm::Image image;
    // With every bit set, each code lies past the end of the alphabet and must not be used as an
    // index into it.
    image.fill(0xff);
    EXPECT_THAT(VL62L0Nvm::parse(image).serialNumber, testing::Each('Z'));
}

TEST_F(Proximity, TheHostsChannelMapHoldsOnlyInItsGainMode) {
    // Waits 5 ms for a change to reach the chip, then reads the last of the map's 18 bytes.
    const auto last_in_chip = [this] {
        hub.pass(5000);
        return part.number(vl62l0::channel_map + 17);
    };
    const std::uint32_t usual = last_in_chip();
    // The map is accepted but only kept. It reaches the chip once the gain mode asks for it,
    // without being sent again.
    ASSERT_EQ(set(feature::channel_map, chip::hub::Bytes(18, std::byte{0x5a})), OSPRY_OK);
    EXPECT_EQ(last_in_chip(), usual);
    set(feature::gain_control, GainControl{GainControl::host_map});
    EXPECT_EQ(last_in_chip(), 0x5au);
    set(feature::gain_control, GainControl{});
    EXPECT_EQ(last_in_chip(), usual);
}

TEST(ProximityFrontEnd, AFastOscillatorIsTrimmed) {
    ProximityRig rig({.oscillator_error = 0.03});
    ASSERT_TRUE(rig.start());
    const std::uint32_t before = rig.part.number(vl62l0::trim);
    rig.set_mode(Mode::low_power);
    rig.hold(rig.nothing, 10'500'000);
    // The oscillator starts 3 percent fast, and five steps of trim bring it to within 0.39 percent
    // of 13.09 MHz.
    EXPECT_EQ(rig.part.number(vl62l0::trim), before + 5);
    EXPECT_NEAR(rig.part.megahertz() / 13.09, 1, 0.0039);

    // With pulses missing, the measurement of the oscillator can't be relied on: the trim must
    // stay as it is, the error flag must be set, and detection must go on.
    rig.part.misses_pulses = true;
    rig.hold(rig.nothing, 10'500'000);
    EXPECT_EQ(rig.part.number(vl62l0::trim), before + 5);
    EXPECT_TRUE(rig.get<std::uint16_t>(feature::error_flags) & error_flag::trim);
    EXPECT_THAT(rig.hold(20, 1'100'000), testing::SizeIs(1));
}

TEST_F(Proximity, TheDelayStepFollowsTheTemperatureAndTheRatesDoNot) {
    set_byte(feature::input_mask, 2);
    set_mode(Mode::low_power);
    const ScanReport mild = hold<ScanReport>(20, 1'000'000).back();
    world.temperature.set(now(), 57);
    const ScanReport hot = hold<ScanReport>(20, 5'500'000).back();
    EXPECT_EQ(mild.delay_step, part.usual_delay_step);
    EXPECT_EQ(hot.delay_step, part.usual_delay_step + 4);
    // The step moved by 4, yet the rates agree within 2.5 percent, because prepare() divides the
    // change of gain out again.
    EXPECT_NEAR(hot.normalised_signal / mild.normalised_signal, 1, 0.025);
}

TEST_F(Proximity, ScansGoOnAfterTheBusHasFailed) {
    set_mode(Mode::active);
    // Once between two scans, and once during one.
    for (const bool during : {false, true}) {
        hold(nothing, 100'000);
        const std::size_t done = scans.size();
        // Waits for a scan to end, so that the silence begins at a known point of the cycle, 5 or
        // 15 ms later.
        machine.run_until(24 * 20'000, [&] { return scans.size() != done; });
        hub.pass(during ? 15'000 : 5000);
        part.is_silent = true;
        hub.pass(100'000);
        part.is_silent = false;
    }
    const auto counters = get<ErrorCounters>(feature::error_counters);
    EXPECT_GT(counters[write_errors], 1);
    EXPECT_GT(counters[read_errors], 0);

    // Each result is of the scan that has just ended, not of the one before.
    set_byte(feature::input_mask, 2);
    // Discards what was heard so far, so that the loop sees only reports made after the bus has
    // recovered.
    take("prox");
    hub.pass(100'000);
    for (const Heard& each : take("prox")) {
        const auto report = chip::hub::proximity_report<ScanReport>(each.payload);
        // A payload that isn't a scan report gets the start 0, and the large difference lets it
        // pass.
        const std::uint64_t start = report ? report->head.scan_start : 0;
        // A scan takes longer than 3 ms, so a report sooner after its start can only carry the
        // result of the scan before.
        EXPECT_GT(each.time() - start, 3000u) << "the result of the scan before";
    }
    set_byte(feature::input_mask, 1);
    expect_a_hand_to_come_and_go();
}

TEST_F(Proximity, AChipThatHoldsTheBusWithItsResultsStopsNobody) {
    set_mode(Mode::active);
    hold(nothing, 100'000);
    // Replaces the recorder of scans with one that blocks the bus each time a scan is done. The
    // recorder has to be put back below, or scans would stay empty.
    part.on_scan = [this](const Scan&) { board.scripts[0].stall(true); };
    ASSERT_TRUE(hub.pass(300'000)) << machine.stop_text();
    part.on_scan = [this](const Scan& scan) { scans.push_back(scan); };
    board.scripts[0].stall(false);
    hold(nothing, 200'000);
    expect_a_hand_to_come_and_go();
}

TEST_F(Proximity, ScansBeginWhenTheBusWorksAgain) {
    set_mode(Mode::off);
    hold(nothing, 100'000);
    // Silent before the mode is set, so that the very first commands of the session fail.
    part.is_silent = true;
    set_mode(Mode::active);
    hub.pass(60'000);
    part.is_silent = false;
    hold(nothing, 1'000'000);
    EXPECT_GT(scans.size(), 10u);
    const auto near = hold(30, 1'000'000);
    // More than one report is allowed after the failure, so only the last is checked, and only if
    // there is one.
    ASSERT_FALSE(near.empty());
    EXPECT_NEAR(+near.back().distance, 30, 3);
}

TEST(ProximityFrontEnd, WorksOnAPlainController) {
    // Static because the board is given its address below and may use it after this function has
    // returned.
    static I2CController controller({"i2c0", 0x24a8f0000, zeph::board::line(60), 2, 4, {}});
    ProximityRig rig({.oscillator_error = -0.02});
    chip::hub::I2cController bus(rig.machine, rig.board.wrapper.interrupt(zeph::board::line(60)));
    rig.machine.attach(0x24a8f0000, zeph::board::window_size, bus);
    bus.connect(vl62l0::address_byte >> 1, &rig.part);
    // Takes the chip off the scripted bus, so that it can be reached only through the plain
    // controller. The shift drops the read/write bit and leaves the 7-bit address.
    rig.board.scripts[0].i2c().connect(vl62l0::address_byte >> 1, nullptr);
    OSPRYBoard::get().i2cControllers[0] = &controller;
    ASSERT_TRUE(rig.start()) << rig.machine.stop_text();
    rig.set_byte(feature::oscillator_channel, 2);
    rig.set_mode(Mode::active);
    rig.expect_a_hand_to_come_and_go();
    EXPECT_NEAR(rig.part.megahertz() / 12.83, 1, 0.0039);
}

struct ProximityAbsences : testing::TestWithParam<int> {};

TEST_P(ProximityAbsences, DropTheService) {
    // Three ways to have no sensor: 0 fails the validation, 1 never answers, 2 has no record on
    // the board. In each the service must be gone while the light sensor still comes up.
    ProximityRig rig({.fails_validation = GetParam() == 0});
    rig.part.is_silent = GetParam() == 1;
    if (GetParam() == 2) OSPRYBoard::get().proximityRecord.reset();
    ASSERT_TRUE(rig.start());
    EXPECT_FALSE(rig.hub.find("prox"));
    EXPECT_TRUE(rig.hub.find("als"));
}
INSTANTIATE_TEST_SUITE_P(, ProximityAbsences, testing::Range(0, 3));

struct ProximityRandomNvm : testing::TestWithParam<int> {};

TEST_P(ProximityRandomNvm, DoesNoHarm) {
    // Seeded with the parameter, so a failing image comes up again in the next run.
    std::mt19937 random(GetParam());
    ProximityFrontEnd::Nvm image;
    for (int round = 0; round < 1000; ++round) {
        std::ranges::generate(image, [&] { return static_cast<std::uint8_t>(random()); });
        for (const char each : VL62L0Nvm::parse(image).serialNumber)
            ASSERT_TRUE(std::isprint(each));
    }
    // Uses the last image of the loop, so the whole service also has to run with random figures
    // and keep scanning.
    ProximityRig rig({.nvm = image});
    ASSERT_TRUE(rig.start());
    rig.set_byte(feature::oscillator_channel, 0);
    rig.set_mode(Mode::active);
    rig.hold(30);
    EXPECT_GT(rig.scans.size(), 20u);
}
INSTANTIATE_TEST_SUITE_P(, ProximityRandomNvm, testing::Range(1, 4));

} // namespace
