// The compasses and the barometer, against their models.

#include "alwayson/OSPRY/compass/AlpsCompass.h"
#include "alwayson/test/rig.h"

namespace {

using namespace chip::hub;
namespace property = zeph::property;
using Kind = zeph::board::Barometer::Kind;

// Sixteen bits of fraction: fixed(1.5) is 98,304 and fixed(-2) is -131,072. What is finer is cut
// off towards zero, and a value of 32,768 or more doesn't fit.
std::int32_t fixed(double value) { return static_cast<std::int32_t>(value * 65536); }

// Undoes fixed(), which gives microteslas. The factor 1. makes floating numbers of the integers,
// since braces refuse to convert an integer variable to one.
chip::Vector3 field_of(const HubRig::Heard& report) {
    const zeph::AxisSample s = report.axes();
    return chip::Vector3{1. * s.x, 1. * s.y, 1. * s.z} * (1. / 65536);
}

// A sample every 10 milliseconds, which may wait for 20. The counts and pauses in the tests below
// rest on these two numbers.
bool run_compass(HubRig& rig) {
    return rig.hub.set("compass", property::interval, 10'000) &&
           rig.hub.set("compass", property::latency, 20'000);
}

struct EachCompass : testing::TestWithParam<int> {};

TEST_P(EachCompass, FollowsAFullTurnWhileTheDeviceCharges) {
    // The parameter chooses the chip: 0 and 1 are the 602 in two revisions, 2 is the 601. The slot
    // of the 602 is emptied first, so that a single compass is fitted.
    const Magnetometer::Settings fitted{.cross_axis = {100, -100, -100, 100, 100, -100},
                                        .revision = std::uint8_t(GetParam() == 1),
                                        .charger_field = {4, -2, 7}};
    Board::Settings settings{.compass_602 = std::nullopt};
    (GetParam() == 2 ? settings.compass_601 : settings.compass_602) = fitted;
    HubRig rig(settings);
    rig.world.charging_current.set(0, 1.5);
    ASSERT_TRUE(rig.start());
    // The coefficients equal the model's charger_field, and the input equals the current of 1.5,
    // so {6, -3, 10.5} is to be taken out again.
    ASSERT_TRUE(
        rig.hub.set("compass", AlpsCompass::charger_version, 2) &&
        rig.hub.set("compass", AlpsCompass::charger_coefficients, fixed(4), fixed(-2), fixed(7)) &&
        rig.hub.set("compass", AlpsCompass::charger_input, fixed(1.5)));
    // The turn starts after 0.1 seconds and takes 2, so the 2.2 seconds cover it whole and bring
    // about 220 samples.
    rig.world.turn(rig.now() + 0.1, 2, chip::z_axis, 360);
    ASSERT_TRUE(run_compass(rig) && rig.hub.pass(2'200'000));
    // Compares each report with the field at its own time, so a wrong time stamp fails as a wrong
    // value does: with 20 microteslas in the level and a turn in 2 seconds, the field changes by
    // about 0.6 from one sample to the next.
    const auto take = [&rig] {
        const auto reports = rig.take("compass");
        for (const auto& report : reports)
            EXPECT_LT((field_of(report) - rig.world.magnetic_field(report.time() * 1e-6)).length(),
                      0.3);
        return reports;
    };
    const auto reports = take();
    EXPECT_NEAR(reports.size(), 220, 3);
    EXPECT_EQ(+reports.back().axes().temperature, fixed(25));

    // An interval of 0 stops the compass. It gets 30 milliseconds to finish, and after that the
    // bus has to stay quiet.
    ASSERT_TRUE(rig.hub.set("compass", property::interval, 0) && rig.hub.pass(30'000));
    const std::size_t runs = rig.board.spi().runs();
    ASSERT_TRUE(rig.hub.pass(100'000));
    EXPECT_EQ(rig.board.spi().runs(), runs);

    // Some samples still wait in the chip when another client wants more of them.
    rig.world.turn(rig.now(), 2, chip::z_axis, 360);
    // With a latency of one second, the 40 samples of these 400 milliseconds are not yet due.
    ASSERT_TRUE(rig.hub.set("compass", property::latency, 1'000'000) &&
                rig.hub.set("compass", property::interval, 10'000) && rig.hub.pass(400'000));
    rig.inside([] {
        constexpr std::uint32_t interval = 5000;
        OSPRY_service_set_property(
            (GetParam() == 2 ? OSPRY_services::compass_601 : OSPRY_services::compass_602)->record,
            property::interval, &interval, sizeof interval, OSPRY_services::systick);
    });
    ASSERT_TRUE(rig.hub.pass(1'500'000));
    // More than the 40 from before the second client came, and take() has held each against the
    // field at its time.
    EXPECT_GT(take().size(), 40u);
}
INSTANTIATE_TEST_SUITE_P(FineCoarseAndPolled, EachCompass, testing::Values(0, 1, 2));

TEST(HubCompass, DropsASpikeAndAnInvalidPacketAndPublishesAJump) {
    HubRig rig({.compass_602 = Magnetometer::Settings{.cross_axis = {}}});
    ASSERT_TRUE(rig.start() && run_compass(rig) && rig.hub.pass(50'000));
    // Spoils a single packet, so one sample of the row is missing and one pause is two samples
    // long.
    rig.board.compass_602->next_status = hscdt_registers::d602::Packet::invalid;
    ASSERT_TRUE(rig.hub.pass(100'000));
    const auto reports = rig.take("compass");
    std::vector<double> pauses; // in samples
    for (std::size_t i = 1; i < reports.size(); ++i)
        pauses.push_back(std::round((reports[i].time() - reports[i - 1].time()) / 10'000.));
    EXPECT_EQ(std::ranges::count(pauses, 1), std::ssize(pauses) - 1);
    EXPECT_EQ(std::ranges::count(pauses, 2), 1) << "only the invalid one is missing";

    // Each pulse lasts 10 milliseconds, one sample. The one of 2450 is dropped as a spike, so no
    // report shows it, while 600 is a jump and is published once. The comparison with 2400 gives
    // that count as 0 or 1.
    for (const double pulse : {2450., 600.}) {
        const double from = rig.now() + 0.05;
        rig.world.world_field.set(from, {pulse, 0, 0});
        rig.world.world_field.set(from + 0.01, {20, 0, -40});
        ASSERT_TRUE(rig.hub.pass(150'000));
        EXPECT_EQ(std::ranges::count_if(rig.take("compass"),
                                        [](const auto& each) { return field_of(each).x > 500; }),
                  pulse < 2400);
    }
    // The counts cover both pulses together.
    EXPECT_EQ(rig.io_report("HSCDTD602A", "Sample_Spikes")->values.at(0).value, 1u);
    EXPECT_EQ(rig.io_report("HSCDTD602A", "Sample_Value_Jum")->values.at(0).value, 3u);
}

TEST_F(StartedHub, TheCompassTakesTheHostsCorrections) {
    const std::int32_t one = fixed(1);
    // Read by rows, it adds z to x.
    const std::array<std::int32_t, 9> shear{one, 0, one, 0, one, 0, 0, 0, one};
    // Lets 50 milliseconds pass first, so that the newest report was measured with the settings
    // just made.
    const auto latest = [this] {
        hub.pass(50'000);
        return field_of(take("compass").back());
    };
    ASSERT_TRUE(run_compass(*this));
    ASSERT_TRUE(hub.set("compass", Compass::hard_iron, fixed(10), 0, 0));
    ASSERT_TRUE(hub.set("compass", Compass::mounting, 0, 0x100, 0xff, 0x10000));
    // The hard iron comes off first, 20 - 10 = 10, and then the mounting turns x into -y. The
    // other way round would give {-10, -20, -40}.
    EXPECT_LT((latest() - chip::Vector3{0, -10, -40}).length(), 0.3);
    // Switches the raw output off again, so that what follows is in microteslas.
    const auto counted = [&] {
        hub.set("compass", property::raw_output, 1);
        const chip::Vector3 counts = latest();
        hub.set("compass", property::raw_output, 0);
        return counts;
    };
    const chip::Vector3 counts = counted();
    // The lock has to come last, since it refuses later changes, as the next call shows. The
    // matrix works after the mounting: x becomes 0 - 40 = -40.
    ASSERT_TRUE(hub.set("compass", AlpsCompass::late_soft_iron, 0, shear) &&
                hub.set("compass", AlpsCompass::late_soft_iron_enabled, true) &&
                hub.set("compass", AlpsCompass::late_lock, true));
    EXPECT_EQ(hub.set("compass", AlpsCompass::late_soft_iron_enabled, false).status,
              OSPRY_ERR_BUSY);
    EXPECT_LT((latest() - chip::Vector3{-40, -10, -40}).length(), 0.3);
    EXPECT_LT((counted() - counts).length(), 4) << "raw ones are left alone";
    // The leading number that chooses the kind is missing here, and the six coefficients of the
    // next call are one word short.
    EXPECT_EQ(hub.set("compass", Compass::soft_iron, shear).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(hub.set("compass", AlpsCompass::signed_coefficients, 1, Bytes(20)).status,
              OSPRY_ERR_BAD_ARGUMENT);
}

TEST(HubCompass, FollowsTheTemperatureAndBothKindsOfSoftIron) {
    HubRig rig({.compass_602 = Magnetometer::Settings{.cross_axis = {}}});
    const auto misses = [&rig](chip::Vector3 expected) {
        rig.hub.pass(50'000);
        return (field_of(rig.take("compass").back()) - expected).length();
    };
    ASSERT_TRUE(rig.start() && run_compass(rig));
    ASSERT_TRUE(rig.hub.set("compass", AlpsCompass::temperature_coefficients, 1, 128, 0, 0) &&
                rig.hub.set("compass", AlpsCompass::temperature_input, std::int64_t{fixed(45)}));
    EXPECT_LT(misses({10, 0, -40}), 0.2) << "half a microtesla for each of 20 degrees";

    const std::int32_t one = fixed(1);
    const std::array<std::int32_t, 9> shear{one, 0, one, 0, one, 0, 0, 0, one};
    ASSERT_TRUE(rig.hub.set("compass", Compass::soft_iron, 1, shear));
    // The first kind takes the nine numbers by columns, so x is added to z: -40 + 10 = -30.
    EXPECT_LT(misses({10, 0, -30}), 0.2);
    ASSERT_TRUE(rig.hub.set("compass", Compass::soft_iron, 2, shear));
    // The second kind takes them by rows, so z is added to x: 10 - 40 = -30. That z is back at -40
    // shows that it replaces the first kind.
    EXPECT_LT(misses({-30, 0, -40}), 0.2);
}

TEST(HubCompass, TakesOutChargerLevelsAndTheSignedInputAndSaysHow) {
    HubRig rig(
        {.compass_602 = std::nullopt, .compass_601 = Magnetometer::Settings{.cross_axis = {}}});
    ASSERT_TRUE(rig.start() && run_compass(rig) &&
                rig.hub.set("compass", AlpsCompass::charger_version, 1));
    // Two sets of three: the first holds for a negative input, -1 * 2 = -2, and the second for a
    // positive one, 2 * 5 = 10, both in y.
    ASSERT_TRUE(rig.hub.set("compass", AlpsCompass::signed_coefficients, 1, 0, fixed(2), 0, 0,
                            fixed(5), 0));
    const struct {
        std::int32_t charger;
        double signed_input;
        chip::Vector3 change;
    } cases[] = {{760, 0, {-1.6, -0.6, -2.7}}, {299, -1, {0, -2, 0}}, {5001, 2, {0, 10, 0}}};
    // The inputs 299 and 5001 change nothing by themselves, so just the signed input shows in
    // those two cases. With 760 it is the other way round.
    for (const auto& [charger, signed_input, change] : cases) {
        ASSERT_TRUE(rig.hub.set("compass", AlpsCompass::charger_input, charger) &&
                    rig.hub.set("compass", AlpsCompass::signed_input, fixed(signed_input)) &&
                    rig.hub.pass(60'000));
        EXPECT_LT(
            (field_of(rig.take("compass").back()) - chip::Vector3{20, 0, -40} - change).length(),
            0.1)
            << charger;
    }
    ASSERT_TRUE(rig.hub.set("compass", AlpsCompass::charger_coefficients, fixed(1), 0, 0) &&
                rig.hub.set("compass", AlpsCompass::charger_version, 2) && rig.hub.pass(60'000));
    // The 5001 given under version 1 isn't carried over, or the coefficient of 1 would shift x.
    EXPECT_NEAR(field_of(rig.take("compass").back()).x, 20, 0.1) << "its input is yet to come";

    ASSERT_TRUE(rig.hub.set("compass", property::delivery, 1) && rig.hub.pass(60'000));
    const Bytes payload = rig.take("compass").back().payload;
    // Has to stop the test if the size is wrong, as last(181) on a shorter span is undefined.
    ASSERT_EQ(payload.size(), sizeof(zeph::AxisSample) + 181);
    const auto record = std::span(payload).last(181);
    EXPECT_NEAR(unpack<float>(record, 8), 20, 0.1) << "x as it was measured";
    EXPECT_EQ(unpack<float>(record, 64), 5) << "y of the positive input's set";
    EXPECT_EQ(unpack<float>(record, 76), 1) << "the factory matrix";
}

// Takes out what has come and gives the last, so a count made afterwards starts anew. There has to
// be a report within the 200 milliseconds, so the interval must be shorter than that.
zeph::PressureSample latest_pressure(HubRig& rig) {
    EXPECT_TRUE(rig.hub.pass(200'000));
    return unpack<zeph::PressureSample>(rig.take("pressure").back().payload);
}

TEST_F(StartedHub, TheBarometerAgreesWithItsDataSheet) {
    board.barometer->fixed_counts = {{415148, 519888}};
    ASSERT_TRUE(hub.set("pressure", property::interval, 40'000));
    const zeph::PressureSample sample = latest_pressure(*this);
    // In units of 1/65,536 these are 25.08 degrees and 100.653 kilopascals.
    EXPECT_EQ(+sample.temperature, 1'643'805);
    EXPECT_EQ(+sample.pressure, 6'596'412);

    EXPECT_EQ(hub.set("pressure", property::matrix, 8, 0, 0, 256'000).status,
              OSPRY_ERR_BAD_ARGUMENT);
    // The offset counts 256 to the pascal: 256,000 are 1000 pascals.
    ASSERT_TRUE(hub.set("pressure", property::matrix, 9, 0, 0, 256'000, Bytes(64)));
    EXPECT_EQ(+latest_pressure(*this).pressure, 6'596'412 - 65'536) << "less 1 kPa";

    // Counts of zero are no measurement. The 100 milliseconds have at least two of them at an
    // interval of 40, and they are counted as spurious instead of published.
    board.barometer->fixed_counts = {{0, 0}};
    ASSERT_TRUE(hub.pass(100'000));
    EXPECT_TRUE(take("pressure").empty());
    EXPECT_GE(io_report("Bosch_BMP284", "Spurious_ints")->values.at(0).value, 2u);
}

TEST_F(StartedHub, TheBarometerSleepsFor50MillisecondsBetweenTwoRates) {
    // The change of rate sends the chip to sleep. 45 milliseconds later it still sleeps, and after
    // 55 it measures.
    ASSERT_TRUE(hub.set("pressure", property::interval, 100'000) && hub.pass(200'000) &&
                hub.set("pressure", property::interval, 40'000) && hub.pass(45'000));
    EXPECT_FALSE(board.barometer->is_measuring());
    ASSERT_TRUE(hub.pass(10'000));
    EXPECT_TRUE(board.barometer->is_measuring());
}

TEST_F(StartedHub, ABarometerWhoseBusHasFailedWakesWhenItIsAskedAgain) {
    ASSERT_TRUE(hub.set("pressure", property::interval, 100'000) && hub.pass(200'000) &&
                hub.set("pressure", property::interval, 40'000) && hub.pass(20'000));
    // The bus fails 20 milliseconds into the sleep of 50, so the chip can't be woken at its end.
    board.spi().stall(true);
    hub.pass(200'000);
    board.spi().stall(false);
    // The interval is the one already set. Asking again has to wake the chip all the same.
    ASSERT_TRUE(hub.set("pressure", property::interval, 40'000) && hub.pass(200'000));
    // Clears what has come so far, so that the 400 milliseconds counted next hold 10 samples.
    take("pressure");
    hub.pass(400'000);
    EXPECT_NEAR(take("pressure").size(), 10, 1);
}

TEST(HubBarometer, TheFloatingFormulaAgreesWithItsTermsSummedOneByOne) {
    const auto [pascal, celsius] =
        Barometer::Settings{}.floating.compensate({6'500'000, 8'400'000});
    EXPECT_NEAR(pascal, 112380.387, 0.01);
    EXPECT_NEAR(celsius, 24.32112, 0.0001);
}

struct EachBarometer : testing::TestWithParam<std::tuple<Kind, bool>> {};

TEST_P(EachBarometer, FallsWhenTheDeviceIsLifted) {
    const auto [kind, floating] = GetParam();
    HubRig rig({.barometer = Barometer::Settings{.floating_layout = floating}});
    // The boot entry follows the same two parameters as the fitted chip, so firmware and model
    // agree on kind and layout.
    rig.boot.barometer = {kind, floating, floating, kind == Kind::triggered, 0};
    ASSERT_TRUE(rig.start() && rig.hub.set("pressure", property::interval, 100'000));
    // 65,536 to the kilopascal are 65.536 to the pascal.
    const double before = latest_pressure(rig).pressure / 65.536;
    EXPECT_NEAR(before, 101'325, 1);
    rig.world.move(rig.now(), 0.3, {0, 0, 3});
    ASSERT_TRUE(rig.hub.set("pressure", property::interval, 40'000) && rig.hub.pass(400'000));
    // Air pressure falls by about 12 pascals for each metre near the ground, so 3 metres make 36.
    EXPECT_NEAR(before - latest_pressure(rig).pressure / 65.536, 36, 1);
    ASSERT_TRUE(rig.hub.pass(400'000));
    EXPECT_NEAR(rig.take("pressure").size(), 10, 1);

    // Nothing is lost for good when the chip misses a trigger.
    rig.board.spi().connect(zeph::board::barometer_trigger_channel, nullptr);
    ASSERT_TRUE(rig.hub.pass(50'000));
    rig.board.spi().connect(zeph::board::barometer_trigger_channel, &*rig.board.barometer);
    ASSERT_TRUE(rig.hub.pass(350'000));
    EXPECT_NEAR(rig.take("pressure").size(), 9, 2);

    ASSERT_TRUE(rig.hub.set("pressure", property::interval, 0) && rig.hub.pass(100'000));
    EXPECT_FALSE(rig.board.barometer->is_measuring());
    const std::string state = state_text(rig.hub.get("pressure", property::state_text + 3).reply);
    // Holds both ways: a triggered barometer has to mention its triggers, and a periodic one must
    // not.
    EXPECT_EQ(state.find("triggers every 40000") != state.npos, kind == Kind::triggered) << state;

    // Wishes don't wake one that was switched off by force.
    ASSERT_TRUE(rig.hub.set("pressure", property::interval, 40'000) &&
                rig.hub.set("pressure", property::power_off, 1) &&
                rig.hub.set("pressure", property::latency, 200'000) &&
                rig.hub.set("pressure", property::clamp_to_filter, 1) && rig.hub.pass(100'000));
    EXPECT_FALSE(rig.board.barometer->is_measuring());
}
INSTANTIATE_TEST_SUITE_P(KindsAndLayouts, EachBarometer,
                         testing::Combine(testing::Values(Kind::periodic, Kind::triggered),
                                          testing::Bool()));

} // namespace
