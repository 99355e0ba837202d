// Every sensor that a board can start, as its host uses it.

#include "camera/controller/test/whole_camera.h"
#include "camera/demo/SensorRound.h"

namespace camera::demo {
// Has to stand in the namespace of FittedSensor, where GoogleTest's call finds it by its argument.
void PrintTo(const FittedSensor& it, std::ostream* out) { *out << it.name; }
} // namespace camera::demo

namespace camera::test {
namespace {

using demo::FittedSensor;
using demo::SensorRound;

// Each test gets a machine of its own with just one sensor fitted, in the constructor and so
// before any test boots the system.
struct EverySensor : testing::Test, testing::WithParamInterface<FittedSensor> {
    EverySensor() { SensorRound::fit(system, {&it, 1}); }
    void SetUp() override {
        system.host.log().listen([this](LogKind, std::string_view line) { log += line; });
    }
    // A machine that stopped by itself fails the test, even if the body saw nothing wrong. The
    // minimum keeps the start in range: a log of 10'000 characters is shown from 4'000, one of
    // 2'500 from 0.
    void TearDown() override {
        EXPECT_EQ(machine.stop_text(), "");
        if (HasFailure())
            std::cout << log.substr(log.size() - std::min<std::size_t>(log.size(), 6000));
    }

    const FittedSensor& it = GetParam();
    // system is built from machine and from the board of the parameter, so both must be declared
    // before it.
    chip::Machine machine{lindu::reset, chip::Starts::again};
    chip::CameraSystem system{machine, version_record, it.board};
    std::string log;
};
// GoogleTest doesn't allow spaces in the names of parameters.
std::string name_of(const testing::TestParamInfo<FittedSensor>& it) {
    std::string name = it.param.name;
    std::ranges::replace(name, ' ', '_');
    return name;
}
INSTANTIATE_TEST_SUITE_P(, EverySensor, testing::ValuesIn(demo::fitted_sensors(chip::Scene())),
                         name_of);

/// Where a key makes no difference, one of two alike is enough.
struct EverySensorWithoutKeys : EverySensor {};
std::vector<FittedSensor> sensors_without_keys() {
    std::vector<FittedSensor> all = demo::fitted_sensors(chip::Scene());
    std::erase_if(all, [](const FittedSensor& it) { return it.boot.is_provisioned; });
    return all;
}
INSTANTIATE_TEST_SUITE_P(, EverySensorWithoutKeys, testing::ValuesIn(sensors_without_keys()),
                         name_of);

/// These start from a ROM.
struct EverySensorWithKeys : EverySensor {};
std::vector<FittedSensor> sensors_with_keys() {
    std::vector<FittedSensor> all = demo::fitted_sensors(chip::Scene());
    std::erase_if(all, [](const FittedSensor& it) { return !it.boot.is_provisioned; });
    return all;
}
INSTANTIATE_TEST_SUITE_P(, EverySensorWithKeys, testing::ValuesIn(sensors_with_keys()), name_of);

TEST_P(EverySensor, SaysWhoItIsAndGivesPicturesAndAllOfItOnceMore) {
    ASSERT_TRUE(system.boot());
    // Both rounds share one boot, so the second shows that a sensor can be used again after a
    // complete round.
    SensorRound first(system, it), second(system, it);
    ASSERT_EQ(first.play(true), first.pictures);
    // The period times the rate is 1 when they agree; at 30 pictures a second, 0.002 allows about
    // 67 microseconds.
    EXPECT_NEAR(first.frame.period_seconds * it.rate, 1, 0.002);
    EXPECT_NEAR(first.level / first.expected_level(), 1, 0.05);
    // A provisioned sensor gives a key unless its chip is vd56g2, and counts as secure only if it
    // is vd56g0.
    EXPECT_EQ(first.key.empty(), !it.boot.is_provisioned || it.chip == &chip::vd56g2);
    EXPECT_EQ(first.isSecure, it.boot.is_provisioned && it.chip == &chip::vd56g0);
    const bool isMeasured = it.nvm.size() >= 64; // an OV's module has no shading
    EXPECT_EQ(first.shading.empty(), !isMeasured);
    EXPECT_EQ(std::string_view(first.info.moduleSerialString).starts_with("DN"), isMeasured);
    ASSERT_EQ(second.play(false), second.pictures);
    EXPECT_TRUE(second.is_like(first))
        << second.preview << " " << first.preview << " " << second.still << " " << first.still;
}

/// At 60 frames a second it doesn't fit.
TEST_P(EverySensorWithoutKeys, ExposesByHandForAsLongAsItsHostSays) {
    // At 60 frames a second one frame lasts about 16'667 microseconds, less than this exposure.
    constexpr std::uint32_t microseconds = 20'000;
    ASSERT_TRUE(system.boot() && system.camera.start(1u << it.camera));
    chip::PreviewStream stream(system.camera, it.camera);
    ASSERT_TRUE(stream.configure(it.configuration, 528, 378) && stream.start() &&
                stream.wait_for_pictures(2));
    // Automatic exposure is suspended first, since it could otherwise replace the values set by
    // hand.
    EXPECT_TRUE(system.camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(it.camera));
    EXPECT_TRUE(system.camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
        it.camera, {.time = microseconds, .analogGain = 256}));
    // The new exposure takes some pictures to arrive, so the frame is looked at only after these.
    // The 200 microseconds allowed below are 1% of the time asked for.
    ASSERT_TRUE(stream.wait_for_pictures(8));
    EXPECT_NEAR(system.cameras[it.camera].frame().exposure.seconds * 1e6, microseconds, 200);
}

TEST_P(EverySensorWithKeys, BootsAgainWhenItHasLostItsPower) {
    ASSERT_TRUE(system.boot());
    SensorRound round(system, it); // which gives its driver the boot sequence
    ASSERT_TRUE(round.play(false) == round.pictures && system.camera.start(1u << it.camera));
    chip::PreviewStream stream(system.camera, it.camera);
    ASSERT_TRUE(stream.configure(it.configuration, 528, 378) && stream.start() &&
                stream.wait_for_pictures(2));
    // Power goes off and comes back while the stream is running. The condition never holds, so
    // only the time given ends each run.
    for (const bool power : {false, true}) {
        system.cameras[it.camera].set(power);
        machine.run_until(100 * 24'000, [] { return false; });
    }
    // The stream is neither configured nor started again: pictures have to come back without the
    // host's help.
    EXPECT_TRUE(stream.wait_for_pictures(8));
}

/// The bus repeats what it can, and what is lost for all that mustn't end in silence.
TEST_P(EverySensor, EndsInPicturesOrARefusalWhenATransferIsLost) {
    chip::ImageSensor& sensor = system.cameras[it.camera];
    // Arranged before the boot, so that the lost transfer can fall there as well as in the round.
    sensor.miss(count_from("CAMERA_SEED", 100));
    const bool boots = system.boot();
    ASSERT_TRUE(boots);
    SensorRound round(system, it);
    // A round that ends early with a refusal passes too, so the result isn't compared with
    // round.pictures.
    EXPECT_NE(round.play(false), round.silent);
}

} // namespace
} // namespace camera::test
