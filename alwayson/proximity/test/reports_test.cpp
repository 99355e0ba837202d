/*
 * Tests the service through its feature and input reports: lengths, defaults, refusals, the
 * calibration block, diagnostics and analytics. Raw reports are built from lists of numbers that
 * begin with the id, while the rig's set() and get() add or remove that byte. Many steps build on
 * the state that earlier ones left, so their order matters. The last test feeds in random values
 * and then checks that sensible settings bring normal detection back.
 */
#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"
#include "alwayson/proximity/test/proximity_rig.h"

#include <cstdlib>
#include <random>

namespace {

using namespace zeph::proximity;

chip::hub::Bytes report_of(const std::vector<int>& values) {
    chip::hub::Bytes bytes;
    for (const int value : values)
        bytes.push_back(static_cast<std::byte>(value));
    return bytes;
}

TEST_F(Proximity, FeatureReportsHaveTheirLengthsAndDefaults) {
    // Each row is the whole answer, the id and then the value, low byte first. Thus 0x43 holds
    // exponent 0 and mantissa 208, and 0xf1 has only the flag "uncalibrated", 8, set.
    const std::vector<int> defaults[] = {{0x40, 1},
                                         {0x41, 1, 0},
                                         {0x42, 0, 0},
                                         {0x43, 0, 208},
                                         {0x44, 3},
                                         {0x45, 1},
                                         {0x46, 0},
                                         {0x48, 1},
                                         {0x49, 4},
                                         {0x4c, 1},
                                         {0x4d, 5},
                                         {0x4f, 0, 0},
                                         {0x50, 1},
                                         {0x51, 1},
                                         {0x52, 0},
                                         {0x53, 0},
                                         {0x54, 1},
                                         {0x55, 0},
                                         {0xa0, 18},
                                         {0xa4, 1},
                                         {0xb1, 0, 0},
                                         {0xb6, 0, 0},
                                         {0xf0, 81, 0, 0, 0, 1, 0},
                                         {0xf1, 8, 0}};
    for (const auto& wanted : defaults)
        EXPECT_EQ(hub.command("prox", zeph::command::get_report, report_of({wanted[0]})).reply,
                  report_of(wanted));
    // These lengths leave out the id, as get_report() strips it: 0xc0 has the 144 bytes of a
    // CalibrationBlock.
    const std::pair<std::uint8_t, std::size_t> lengths[] = {
        {0x47, 18},  {0x4a, 32}, {0x4b, 16}, {0x4e, 5},  {0x61, 35}, {0xa2, 40}, {0xa3, 40},
        {0xc0, 144}, {0xc1, 88}, {0xe0, 63}, {0xe1, 17}, {0xf2, 8},  {0xf3, 2}};
    for (const auto& [id, length] : lengths)
        EXPECT_EQ(chip::hub::get_report(hub, "prox", id).reply.size(), length) << +id;
    // The answer is the id and 88 bytes, 89 in all, one more than the room given.
    EXPECT_EQ(hub.shared_command("prox", zeph::command::get_report, report_of({0xc1}), 88).status,
              OSPRY_ERR_OVERRUN);
    EXPECT_EQ(chip::hub::get_report(hub, "prox", feature::verbose).status, OSPRY_ERR_UNSUPPORTED);
}

TEST_F(Proximity, FeatureReportsAreChecked) {
    constexpr OSPRYResult bad = OSPRY_ERR_BAD_ARGUMENT;
    // The order counts. A timing is the mantissa shifted by the exponent: 151 << 2 is 604, the
    // longest allowed, and 152 << 2 is 608. Modes 4 and 5 are the service's own choice and 8
    // doesn't exist. Register data goes to the window chosen last, must fill it, and is locked out
    // once mode 3 is on.
    const std::pair<std::vector<int>, OSPRYResult> steps[] = {
        {{0x42, 2, 151}, OSPRY_OK},
        {{0x42, 2, 152}, bad},
        {{0x43, 40, 1}, bad},
        {{0x41, 5, 0}, bad},
        {{0x44, 4}, bad},
        {{0x53, 2}, bad},
        {{0x50, 4}, bad},
        {{0x50, 5}, bad},
        {{0x50, 8}, bad},
        {{0x40}, bad},
        {{0x40, 1, 1}, bad},
        {{0x49, 4}, OSPRY_ERR_UNSUPPORTED},
        {{0x01, 0}, OSPRY_ERR_UNSUPPORTED},
        {{0xb1, 0, 0}, bad},
        {{0xb1, 0, 17}, bad},
        {{0xb4}, OSPRY_OK},
        {{0xb1, 16, 2}, OSPRY_OK},
        {{0xb2, 7, 3}, OSPRY_ERR_NOT_WRITABLE},
        {{0xb1, 200, 2}, OSPRY_OK},
        {{0xb2, 1}, bad},
        {{0xb2, 1, 2}, OSPRY_OK},
        {{0x50, 3}, OSPRY_OK},
        {{0xb2, 3, 4}, OSPRY_ERR_LOCKED_WRITE}};
    for (const auto& [report, result] : steps)
        EXPECT_EQ(hub.command("prox", zeph::command::set_report, report_of(report)).status, result)
            << testing::PrintToString(report);
    // The refused write must not have reached the register.
    EXPECT_EQ(part.number(16), 0u);
    // The accepted write of 1 and 2 reads back as one number, low byte first.
    EXPECT_EQ(get<std::uint16_t>(feature::register_data), 0x0201);
    hub.pass(10'000);
    EXPECT_EQ(chip::hub::get_report(hub, "prox", feature::serial_number).status, OSPRY_ERR_BUSY);
}

TEST_F(Proximity, ABlockWithAWrongSumIsStoredButNotUsed) {
    CalibrationBlock block = chip::hub::proximity_calibration(part, 3);
    // This spoils the header as well as the sum, so the block isn't even stored and its magic
    // reads as 0.
    ++block.version;
    EXPECT_EQ(set(feature::calibration, block), OSPRY_ERR_GENERAL);
    EXPECT_EQ(get<CalibrationBlock>(feature::calibration).magic, 0);
    // 800 belongs to level 2, which runs from 768 to 1279. The header now passes and the block is
    // stored, but its sum is still wrong, so the derived calibration keeps version 0.
    block.version = 800;
    EXPECT_EQ(set(feature::calibration, block), OSPRY_ERR_GENERAL);
    EXPECT_EQ(get<CalibrationBlock>(feature::calibration).version, 800);
    EXPECT_EQ(get<Calibration>(feature::derived_calibration).version, 0);
    // Both failures leave their mark: 0x04 for the header, 0x20 for the sum, and 0x08 as there is
    // still no calibration.
    EXPECT_EQ(get<std::uint16_t>(feature::error_flags), 0x2c);
}

TEST_F(Proximity, DiagnosticsComeInOrderAndCanBeThrottled) {
    // Five bits for the five ids from 0xa0 to 0xa4.
    set_byte(feature::input_mask, 0x1f);
    set(feature::state_override, std::uint8_t{1}, std::uint8_t{9});
    set_mode(Mode::active);
    hub.pass(35'000);
    std::vector<int> ids;
    for (const Heard& each : take("prox"))
        ids.push_back(chip::hub::unpack<ReportHead>(each.payload).id);
    // The order of sending isn't that of the ids: 0xa2 comes before 0xa1.
    EXPECT_THAT(ids, testing::ElementsAre(0xa0, 0xa2, 0xa1, 0xa3, 0xa4));

    // Brings the hand near first, so that the next hold runs wholly at the shorter period: 500'000
    // / 13'333 is about 37 reports.
    hold(30);
    const auto all = hold<RateReport>(30);
    EXPECT_GT(all.size(), 35u);
    EXPECT_EQ(+all.back().head.status, 0x003f0204u);
    set_byte(feature::diagnostic_throttle, 1);
    // About one report in 100 milliseconds is left.
    EXPECT_NEAR(hold<RateReport>(30).size(), 5, 1);
}

TEST_F(Proximity, AnalyticsTellOfAResetAndOfTheTimeToAHand) {
    using Analytics = OSPRYCobdExtension;
    ASSERT_TRUE(hub.command("prox", 30));
    set_mode(Mode::active);
    hub.pass(40'000'000);
    set_byte(feature::filter_reset, filter_reset::baseline);
    hub.pass(200'000);
    world.nearest_object.set(now(), {0.03, 0.88});
    hub.pass(200'000);
    set(feature::analytics_flush);
    hub.pass(1000);

    // Sums are plain counts. Other values are fixed-point with 16 bits of fraction, so 12.95
    // arrives as about 848'691. Entry 27 can be negative and has to be read as signed before the
    // division.
    std::map<int, double> values;
    for (const Heard& each : take("prox"))
        if (const auto entry = chip::hub::unpack<Analytics::Entry>(each.payload);
            each.header.type == Analytics::report_type)
            values[entry.id] =
                (entry.id == 27 ? 1. * static_cast<std::int32_t>(entry.value) : 1. * entry.value) /
                (entry.kind == Analytics::sum ? 1 : 65536);
    EXPECT_EQ(values[20], 1);
    // 40'000 before the reset, 200 after it and some 50 to notice the hand: the reset doesn't
    // start the time again.
    EXPECT_NEAR(values[25], 40'250, 50) << "milliseconds";
    EXPECT_NEAR(values[26], 12.95, 2) << "the glass";
    // at() throws if the entry never came, where [] would add a 0 and pass.
    EXPECT_NEAR(values.at(27), 0, 2) << "percent of drift";
}

/// HUB_PROXIMITY_ROUNDS makes it longer.
TEST_F(Proximity, ItRecoversFromRandomReportsBlocksAndCounts) {
    // A text that isn't a number counts as 0 rounds.
    const char* const wanted = std::getenv("HUB_PROXIMITY_ROUNDS");
    // The fixed seed makes each run repeat the same sequence.
    std::mt19937 random(7);
    const auto any_byte = [&] {
        // Half of the bytes are below 8, as many settings accept only small numbers and would
        // refuse nearly everything else.
        return static_cast<std::uint8_t>(random() % 2 ? random() : random() % 8);
    };
    // Every readable report with its first value. The loop takes ids and lengths from it, and the
    // end of the test restores from it.
    std::vector<std::pair<std::uint8_t, chip::hub::Bytes>> settings;
    for (int id = 0; id < 256; ++id)
        if (const auto value = chip::hub::get_report(hub, "prox", id);
            value && id != feature::calibration)
            settings.emplace_back(id, value.reply);
    const auto record_scan = part.on_scan;
    part.on_scan = [&](const Scan&) {
        // About half of the scans stay as they are. The others get up to 39 random bytes, eight in
        // nine of them among the results and the rest in the channel weights.
        for (unsigned left = random() % 2 * (random() % 40); left != 0; --left)
            part[random() % 9 ? vl62l0::results + random() % 31
                              : vl62l0::channel_weight + random() % 2] = any_byte();
    };

    for (int round = wanted ? std::atoi(wanted) : 400; round > 0; --round) {
        // A copy, so that the first values survive. The random value keeps the right length and
        // gets past that check.
        auto [id, value] = settings[random() % settings.size()];
        std::ranges::generate(value, [&] { return std::byte{any_byte()}; });
        set(id, value);
        set(any_byte(), chip::hub::Bytes(random() % 5, std::byte{any_byte()}));
        if (round % 8 == 0) set_mode(random() % 2 ? Mode::active : Mode::special);
        if (round % 10 == 0) {
            auto bytes = chip::hub::pack(chip::hub::proximity_calibration(part, 1 + random() % 3));
            // Bytes 0 to 3, the magic and version, and byte 143, the balance, are left alone. With
            // the sum balanced again, the service must accept the block whatever its figures are.
            for (unsigned left = random() % 100; left != 0; --left)
                bytes[4 + random() % 139] = std::byte{any_byte()};
            auto block = chip::hub::unpack<CalibrationBlock>(bytes);
            chip::hub::balance(block);
            ASSERT_EQ(set(feature::calibration, block), OSPRY_OK);
        }
        hold(random() % 200, 15'000);
        // Stops at the first bad round instead of piling up failures.
        ASSERT_FALSE(HasFailure());
    }

    // period() needs the recorded scans again.
    part.on_scan = record_scan;
    set(feature::simulated_windows, SimulatedWindows{});
    hold(nothing, 1'100'000);
    // Results are ignored, since some of these reports can be read but not written. The filter
    // reset is left out and sent below, once the mode is active.
    for (const auto& [id, value] : settings)
        if (id != feature::filter_reset) set(id, value);
    set(feature::calibration, chip::hub::proximity_calibration(part, 3));
    set_mode(Mode::active);
    // Drops what the filters learned from random counts. The hold after it gives the baseline time
    // to form with nothing in front, as the final check requires.
    set_byte(feature::filter_reset, filter_reset::baseline | filter_reset::minimum);
    hold(nothing);
    expect_a_hand_to_come_and_go();
}

} // namespace
