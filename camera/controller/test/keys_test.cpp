// A host and the sensors that boot from its sequence and get its keys.

#include "camera/controller/test/whole_camera.h"
#include "chip/host/camera/boot_sequence.h"
#include "chip/host/camera/preview_stream.h"

#include <random>

namespace camera::test {

namespace {

// Runs an imaging device whose wide and infrared sensors boot from what their host sends, with the
// tele camera beside them as a control. SetUp fits both sensors before the base class sets the
// device up, and then starts the three channels. load puts a sequence into lent memory and tells a
// channel its address and size. One test sends random sequences and keys and expects no picture
// from them. The others build the sequence from the same fuses that the infrared sensor carries,
// after which it streams.
struct SensorsWithKeys : WholeCamera {
    void SetUp() override {
        system.cameras.fit(wide, chip::imx414, {.boot = {.is_provisioned = true}});
        system.cameras.fit(infrared, chip::vd56g0, {.boot = fuses});
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1 << wide | 1 << tele | 1 << infrared));
    }

    /// The firmware may keep its address.
    void load(std::uint16_t channel, const std::vector<std::uint8_t>& sequence) {
        constexpr std::uint32_t boot_sequence = 5;
        // An empty sequence still borrows one byte, so the memory exists and has an address, while
        // the command below tells the true size of 0.
        const chip::SharedMemory memory = machine.lend(std::max<std::size_t>(sequence.size(), 1));
        ASSERT_TRUE(memory);
        std::memcpy(memory.data, sequence.data(), sequence.size());
        // The status isn't looked at, since the random test sends sequences that may well be
        // refused. A caller learns from the next start whether the sensor took it.
        camera.ask<CISP_CMD_CH_DATA_FILE_LOAD>(
            channel, {.value = {boot_sequence, static_cast<std::uint32_t>(memory.address),
                                static_cast<std::uint32_t>(sequence.size())}});
    }

    // The fitted sensor and the sequences in the tests both come from this member, so their lists
    // match. It is initialised with the fixture and therefore ready when SetUp fits the sensor.
    const chip::BootFuses fuses = {.is_provisioned = true,
                                   .certificate = chip::signed_list(0x0900, 30),
                                   .patch = chip::signed_list(0x0C00, 50)};
};

} // namespace

TEST_F(SensorsWithKeys, TakeOrRefuseWhateverTheirHostSends) {
    std::mt19937 random(count_from("CAMERA_SEED", 1));
    for (unsigned round = count_from("CAMERA_ROUNDS", 16); round > 0; --round) {
        const std::uint16_t channel = random() % 2 != 0 ? wide : infrared;
        std::vector<std::uint8_t> sequence(random() % 120);
        // About seven bytes in eight stay zero, and the eighth gets the low byte of a fresh random
        // number. Lengths run from 0 to 119, so an empty sequence occurs too.
        for (auto& byte : sequence)
            byte = static_cast<std::uint8_t>(random() % 8 != 0 ? 0 : random());
        load(channel, sequence);

        // Operations run from 0 to 5 and lengths from 0 to 139.
        sCIspCmdChSensorPublicKey key = {.operation = static_cast<std::uint32_t>(random() % 6),
                                         .keyLength = static_cast<std::uint32_t>(random() % 140),
                                         .value = random()};
        EXPECT_TRUE(camera.ask<CISP_CMD_CH_SENSOR_PUBLIC_KEY>(channel, key).status);
        if (random() % 4 == 0) camera.ask<CISP_CMD_CH_SENSOR_POWER_OFF>(channel);
        if (random() % 4 == 0) camera.ask<CISP_CMD_CH_SENSOR_POWER_ON>(channel);
        if (random() % 4 == 0) {
            chip::CameraStream stream(camera, channel);
            // Either step may be the one that fails, but the two together must not succeed.
            EXPECT_FALSE(stream.configure(0) && stream.start()); // none of it is signed
        }
    }
    // The tele camera was sent nothing. It must still deliver after whatever its two neighbours
    // went through.
    chip::CameraStream stream(camera, tele);
    EXPECT_TRUE(stream.configure(0) && stream.start() && stream.wait_for_frames(2));
}

TEST_F(SensorsWithKeys, HaveTheirPicturesAsTheHostHasSetThemWhenOnlyTheStartIsTriedAgain) {
    chip::PreviewStream stream(camera, infrared);
    ASSERT_TRUE(stream.configure(0, 552, 656) && stream.set_output(stream.still, 552, 656));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_STOP>(infrared) &&
                camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(infrared,
                                                                {.time = 4000, .analogGain = 512}));
    constexpr std::uint32_t depth_on = 0x1400;
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(infrared, {.first = 1}) &&
        camera.ask<CISP_CMD_CH_MBNR_ENABLE>(infrared, {.mbnrMode = CISP_MBNR_MODE_MULTI_SCALE}) &&
        camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_START>(infrared));
    // Without its sequence the sensor can't start. The settings above were made before this
    // failure, and nothing below makes them again.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_START>(infrared).status, failed);
    load(infrared, chip::boot_sequence({fuses.certificate, fuses.patch}));
    EXPECT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_ENABLE>(infrared));
    EXPECT_TRUE(stream.start());
    EXPECT_EQ(camera.ask<CISP_CMD_CH_PROPERTY_READ>(infrared, {{}, depth_on})->value, 1u);
    EXPECT_EQ(camera.ask<CISP_CMD_CH_MBNR_CONFIG_GET>(infrared)->value[0].mode,
              CISP_MBNR_MODE_MULTI_SCALE);
    EXPECT_TRUE(stream.wait_for_pictures(2));
    EXPECT_TRUE(stream.take_still());
    // The time of 4000 is in microseconds, hence 0.004 seconds, with a tolerance of a tenth of a
    // millisecond.
    EXPECT_NEAR(system.cameras[infrared].frame().exposure.seconds, 0.004, 1e-4);
}

// The rows that protect it lie in front of it in memory.
TEST_F(SensorsWithKeys, ShowAProtectedPictureAlikeInAPreviewAndInAStill) {
    constexpr std::uint32_t secure = 2, width = 276, height = 328;
    load(infrared, chip::boot_sequence({fuses.certificate, fuses.patch}));
    chip::PreviewStream stream(camera, infrared);
    std::vector<std::byte> last[chip::PreviewStream::outputs];
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        // Each output keeps just its latest luma, so the comparison below is between the last
        // preview and the still.
        last[it.output].assign(it.luma.begin(), it.luma.end());
    };
    ASSERT_TRUE(stream.configure(secure, width, height) &&
                stream.set_output(stream.still, width, height) && stream.start());
    ASSERT_TRUE(stream.wait_for_pictures(8) && stream.take_still());
    EXPECT_EQ(last[stream.still], last[stream.preview]);
}

} // namespace camera::test
