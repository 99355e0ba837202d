// Sensors that start from a ROM: the lists that it takes, the keys, and what a driver says when a
// step fails.

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/SENSOR/IMX414/CImageSensorIMX414.h"
#include "camera/drivers/SENSOR/test/rig.h"
#include "chip/host/camera/boot_sequence.h"
#include "pellum/tasks/CTaskPool.h"

namespace camera::test {

using chip::BootFuses;
using chip::BootStep;
using chip::signed_list;

using SensorBoot = SensorRig;

BootFuses provisioned_vd56() {
    return {.is_provisioned = true,
            .certificate = signed_list(0x0900, 300),
            .patch = signed_list(0x0C00, 500)};
}

struct VD56Boot : SensorRig {
    void upload() {
        std::vector<std::uint8_t> blob =
            chip::boot_sequence({model->module.boot.certificate, model->module.boot.patch});
        EXPECT_EQ(sensor->SecureBootSeqSet(blob.data(), static_cast<unsigned>(blob.size())), 0);
    }
    void cycle_power() {
        model->set(false);
        model->set(true);
    }
};

TEST_F(VD56Boot, EachSiliconTakesItsOwnLists) {
    const struct {
        const chip::SensorChip& chip;
        std::uint16_t model, revision;
        std::uint8_t rom;
    } cases[] = {{chip::vd56g0, 0, 0x0B00, 1},         {chip::vd56g0, 0, 0x0B20, 0x0A},
                 {chip::vd56g0, 0, 0x0B20, 0x0B},      {chip::vd56g0, 0x5061, 0x0BA0, 0x0A},
                 {chip::vd56g0, 0x5061, 0x0BA0, 0x0B}, {chip::vd56g2, 0, 0x0B00, 1},
                 {chip::vd56g0, 0, 0x0A00, 0},         {chip::vd56g0, 0, 0x0A40, 0}};
    with_bus([&] {
        for (const auto& it : cases) {
            SCOPED_TRACE(testing::Message() << it.chip.name << std::hex << " " << it.revision);
            attach(it.chip,
                   {.model = it.model, .boot = {.revision = it.revision, .variant = it.rom}});
            sensor->MipiFreqConfigSet(5); // if it has so many
            stream(0);
            EXPECT_EQ(model->frame().signal.bits_a_second,
                      sensor->MipiFreqGet(sensor->MipiFreqConfigGet()));
            EXPECT_EQ(model->frame().height, 1312u);
            EXPECT_EQ(model->frame().y, 2u);
            EXPECT_FALSE(model->rom().is_secure());
        }
    });
}

TEST_F(VD56Boot, AProvisionedSensorStreamsWithItsHostsKey) {
    std::array<std::uint8_t, 56> key = {}, own = {};
    std::array<std::uint8_t, 32> material = {};
    for (std::size_t i = 0; i < key.size(); ++i)
        key[i] = static_cast<std::uint8_t>(200 - i);
    material.fill(0x3C);
    constexpr std::uint64_t nonce = 0x0123456789ABCDEF;
    with_bus([&] {
        for (const bool has_begun_to_boot : {false, true}) {
            attach(chip::vd56g0, {.boot = provisioned_vd56()});
            EXPECT_NE(sensor->ConfigSet(2), 0); // it has no sequence of its own
            upload();
            if (has_begun_to_boot) sensor->Boot();
            std::array<std::uint8_t, 8> status = {};
            EXPECT_EQ(sensor->PublicKeyGet(own.data(), own.size(), status.data(), status.size()),
                      56u);
            EXPECT_TRUE(std::ranges::equal(own, std::span(model->module.boot.key).first<56>()));
            EXPECT_EQ(status[5], 0x5A);
        }

        // Keys reach it only while it boots.
        cycle_power();
        EXPECT_EQ(sensor->PublicKeySet(key.data(), key.size(), nonce, material.data(), 32), 0);
        stream(2);
        EXPECT_TRUE(model->rom().is_secure());
        EXPECT_EQ(model->frame().height, 1315u);
        for (std::uint16_t i = 0; i < key.size(); ++i)
            ASSERT_EQ(reg(0x072A + i), key[i]) << i;
        for (std::uint16_t i = 0; i < material.size(); ++i)
            ASSERT_EQ(model->number(0x0762 + i), 0x3Cu) << i;
        EXPECT_EQ(model->number(0x0722, 4), nonce >> 32);
        EXPECT_EQ(model->number(0x0726, 4), nonce & 0xFFFFFFFF);
        sBTRect region;
        sensor->ImageDataRegionGet(2, &region);
        EXPECT_EQ(region.y, 2);
        EXPECT_EQ(region.height, 1312u);
    });
}

/// Its commands have another register than the VD56G0's, and other numbers.
TEST_F(VD56Boot, AVD56G2sSequenceIsEndedWithItsOwnCommands) {
    with_bus([&] {
        attach(chip::vd56g2, {.boot = {.is_provisioned = true,
                                       .certificate = signed_list(0x0900, 300),
                                       .patch = signed_list(0x0F00, 500)}});
        EXPECT_NE(sensor->ConfigSet(0), 0);
        upload();
        stream(0);
        EXPECT_TRUE(model->rom().has_booted());
    });
}

/// Whatever the ROM does, the boot ends with its line, and the next one after a loss of power
/// works.
TEST_F(VD56Boot, AFailedStepHasItsLineAndEndsWithThePower) {
    constexpr const char *clock = "clock_config time out", *lists = "patch_header time out",
                         *start = "VT_patch time out", *host_key = "Wait for host public keys";
    const struct {
        BootStep step;
        const char* line;
    } cases[] = {{BootStep::clock, clock},
                 {BootStep::certificate, lists},
                 {BootStep::patch, lists},
                 {BootStep::host_key, host_key},
                 {BootStep::epoch, "Wait for EPOCH time out"},
                 {BootStep::start, start}};
    with_bus([&] {
        attach(chip::vd56g0, {.boot = provisioned_vd56()});
        upload();
        std::array<std::uint8_t, 56> key = {1};
        sensor->PublicKeySet(key.data(), key.size(), 0, nullptr, 0);
        for (const auto& it : cases) {
            for (const auto how : {BootFuses::Fault::refuses, BootFuses::Fault::halts,
                                   BootFuses::Fault::falls_silent}) {
                SCOPED_TRACE(testing::Message() << it.line << " " << how);
                cycle_power();
                model->module.boot.fault = {it.step, how};
                said();
                EXPECT_NE(sensor->ConfigSet(2), 0);
                // Both steps follow one write, after which a silent chip tells neither.
                const bool is_silent = how == BootFuses::Fault::falls_silent;
                EXPECT_THAT(said(), HasSubstr(is_silent && it.step == BootStep::epoch ? host_key
                                                                                      : it.line));
                EXPECT_FALSE(model->module.boot.fault);
                if (how == BootFuses::Fault::halts) {
                    EXPECT_NE(sensor->ConfigSet(2), 0);
                    EXPECT_THAT(said(), HasSubstr("A power cycle is needed"));
                }
                cycle_power();
                EXPECT_EQ(sensor->ConfigSet(2), 0);
            }
        }
        cycle_power();
        EXPECT_EQ(sensor->ConfigSet(2), 0);
        model->module.boot.fault = {BootStep::nonce};
        sensor->StreamingStart(); // it doesn't wait for ever: the picture comes without protection
        next_frame();
        EXPECT_FALSE(model->rom().is_secure());
        EXPECT_THAT(said(), HasSubstr("Wait for nonce update time out"));
    });
}

TEST_F(VD56Boot, TwoTasksThatBootAtOnceSendEachListOnce) {
    with_bus([&] {
        attach(chip::vd56g0);
        cycle_power();
        std::array<unsigned, 256> commands = {};
        board.bus(bus_number).listen([&](const chip::SmbusWire::Transfer& transfer) {
            const std::vector<std::uint8_t>& bytes = transfer.written;
            if (bytes.size() == 3 && bytes[0] == 0x01 && bytes[1] == 0x00) ++commands[bytes[2]];
        });
        constexpr auto boot = [] {
            static_cast<CImageSensor*>(CTaskPool::InqTaskArg())->Boot();
            CTaskPool::Instance()->Terminate(0);
        };
        const TASK other =
            CTaskPool::Instance()->Spawn("OTHER", 60, 0x4000, boot, sensor.get(), true);
        sensor->ConfigSet(0);
        CTaskPool::Instance()->WaitTillDie(other);
        board.bus(bus_number).listen(nullptr);
        for (const int written : {1, 4, 8, 0x80})
            EXPECT_EQ(commands[written], 1u) << written;
        stream(0);
    });
}

TEST_F(VD56Boot, ExposureGainAndTemperature) {
    with_bus([&] {
        attach(chip::vd56g0);
        stream(0);
        sensor->ExposureTimeUpdate(8000);
        EXPECT_EQ(reg(0x0146, 2), 947u);
        sensor->ExposureTimeUpdate(20'000);
        EXPECT_EQ(reg(0x0146, 2), 1772u);
        sensor->AnalogGainUpdate(1024);
        EXPECT_EQ(reg(0x014A), 24u);
        next_frame();
        next_frame();
        EXPECT_EQ(next_frame().exposure.analog_gain, 4.0);
        for (const double celsius : {35.5, -7.5}) {
            model->celsius = celsius;
            EXPECT_EQ(sensor->SensorTemperatureReadGet(), static_cast<float>(celsius));
        }

        attach(chip::vd56g2);
        stream(0);
        sensor->ExposureTimeUpdate(20'000);
        EXPECT_EQ(reg(0x03C2, 2), 883u);
        model->celsius = -1.25;
        EXPECT_EQ(sensor->SensorTemperatureReadGet(), -1.25f);
    });
}

TEST_F(SensorBoot, AnIMX414GetsItsHostsKeyWithThePatch) {
    constexpr chip::RegisterWrite go[] = {{0x1103, 1}, {0x1113, 1}};
    std::array<std::uint8_t, 64> key;
    for (std::size_t i = 0; i < key.size(); ++i)
        key[i] = static_cast<std::uint8_t>(3 * i + 1);
    BootFuses fuses = {.is_provisioned = true,
                       .certificate = signed_list(0x6000, 700),
                       .patch = signed_list(0x8000, 998)};
    const auto with_end = [&](chip::WriteList list) {
        list.insert(list.end(), std::begin(go), std::end(go));
        return list;
    };
    std::vector<std::uint8_t> blob =
        chip::boot_sequence({with_end(fuses.certificate), with_end(fuses.patch)});
    // A section that isn't all writes has the next one behind it all the same.
    const std::size_t rest = 32 + 3 * (fuses.certificate.size() + std::size(go));
    blob.insert(blob.begin() + static_cast<std::ptrdiff_t>(rest), 0x55);
    ++blob[4];
    const auto size = static_cast<unsigned>(blob.size());
    with_bus([&] {
        attach(chip::imx414, {.boot = fuses});
        EXPECT_NE(sensor->ConfigSet(0), 0);
        EXPECT_THAT(said(), HasSubstr("no boot sequence available!"));
        EXPECT_EQ(sensor->PublicKeySet(key.data(), key.size(), 0, nullptr, 0), 0);
        EXPECT_EQ(sensor->SecureBootSeqSet(blob.data(), size), 0);
        EXPECT_EQ(sensor->SecureBootSeqSet(blob.data(), size), 1);

        for (const BootStep step : {BootStep::clock, BootStep::certificate, BootStep::patch}) {
            for (const auto how : {BootFuses::Fault::refuses, BootFuses::Fault::halts,
                                   BootFuses::Fault::falls_silent}) {
                model->set(false);
                model->set(true);
                model->module.boot.fault = {step, how};
                EXPECT_EQ(sensor->Boot(), 0);
                EXPECT_THAT(said(), HasSubstr("IMX414 timeout!"));
                EXPECT_FALSE(model->module.boot.fault);
            }
        }
        model->set(false);
        model->set(true);
        stream(0);
        EXPECT_EQ(model->rom().patch().size(), 1064u);
        for (std::uint16_t i = 0; i < key.size(); ++i)
            ASSERT_EQ(model->number(0x1240 + i), key[i]) << i;
        std::array<std::uint8_t, 128> own = {};
        EXPECT_EQ(sensor->PublicKeyGet(own.data(), own.size(), nullptr, 0), 128u);
        EXPECT_EQ(own, fuses.key);

        // Its memory is read again while the camera is off.
        board.supplies().connect({.reset = CBoardServices::GetDeviceSensorResetMap(0)}, *model);
        sensor->PowerLost();
        sensor->Reset();
        EXPECT_EQ(sensor->NVMDataGet(0, nullptr, 64, true), 64u);
        sensor->PublicKeyGet(own.data(), own.size(), nullptr, 0);
        EXPECT_EQ(own, fuses.key);
    });
}

TEST_F(SensorBoot, AnIMX414sExposureFitsItsFrameAndItsLinkReturnsToTheTablesRate) {
    constexpr unsigned line = 3856;
    with_bus([&] {
        attach(chip::imx414);
        stream(0);
        sensor->ExposureUpdate(501 * line);
        EXPECT_EQ(reg(0x014D, 3), 500u);
        sensor->ExposureUpdate(9000 * line);
        EXPECT_EQ(reg(0x014D, 3), 7078u);
        sensor->AnalogGainUpdate(512);
        EXPECT_EQ(reg(0x0149), 128u);
        for (const unsigned request : {5000, 0}) {
            EXPECT_EQ(sensor->MipiFreqConfigSet(request), 0);
            EXPECT_EQ(reg(0x0528, 2), request != 0 ? request : 27000u);
        }
    });
}

/// Without all of its identity it might be taken for the first silicon, which starts otherwise.
TEST_F(SensorBoot, AnIMX414ThatFallsSilentInTheProbeIsLeftAlone) {
    with_bus([&] {
        for (std::size_t transfers = 0; transfers < 14; ++transfers) {
            fit(chip::imx414);
            model->fall_silent(transfers);
            sensor.reset(CImageSensorIMX414::IsAttached(bus, "Sensor", nullptr, nullptr, 0, 0));
            EXPECT_FALSE(sensor) << transfers;
        }
    });
}

/// What a host sends may be anything.
TEST_F(VD56Boot, RandomSequencesAndKeysAreRefusedOrTaken) {
    std::mt19937 random(7);
    with_bus([&] {
        for (unsigned round = sensor_test_rounds(60); round > 0; --round) {
            fit(round % 2 != 0 ? chip::vd56g0 : chip::vd56g2,
                {.boot = {.is_provisioned = random() % 2 != 0}});
            sensor.reset(search(sensorArray));
            ASSERT_TRUE(sensor);
            std::vector<std::uint8_t> blob(random() % 100);
            for (auto& byte : blob)
                byte = static_cast<std::uint8_t>(random() % 8 != 0 ? 0 : random());
            sensor->SecureBootSeqSet(blob.data(), static_cast<unsigned>(blob.size()));
            std::vector<std::uint8_t> key(random() % 80), buffer(random() % 80);
            sensor->PublicKeySet(key.data(), static_cast<unsigned>(key.size()), random(),
                                 key.data(), static_cast<unsigned>(key.size()));
            const unsigned got = sensor->PublicKeyGet(
                buffer.data(), static_cast<unsigned>(buffer.size()), nullptr, 0);
            EXPECT_LE(got, buffer.size());
        }
    });
}

} // namespace camera::test
