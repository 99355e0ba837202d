// camera-sensors IMAGE: the host powers the camera up with other modules each time, asks what they
// are, and streams raw frames of a grey card from each.

#include "camera/demo/run.h"
#include "chip/devices/calibration/measured.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/boot_sequence.h"
#include "chip/host/camera/camera_stream.h"

#include <cmath>
#include <cstdio>
#include <numeric>

namespace {

using namespace chip::calibration;

/// A configuration, and its frames a second.
struct Mode {
    std::uint32_t configuration;
    double rate;
    /// What else has to hold while it streams.
    std::function<bool(const chip::ImageSensor&)> also = {};
};
struct Fitted {
    unsigned camera;
    const chip::SensorChip& chip;
    std::vector<Mode> modes;
    std::vector<std::uint8_t> nvm = {};
    std::uint32_t id = chip.model; ///< as the firmware calls it
};
using PowerUp = std::vector<Fitted>;

std::vector<PowerUp> power_ups(const chip::Scene& scene) {
    Module wide = measured_module(Position::wide, scene.optics[0]);
    Module tele = measured_module(Position::tele, scene.optics[1]);
    wide.shading = {17, 13, std::vector<std::uint8_t>(4 * 17 * 13, 255)};
    const Image fixed = wide_image(wide);
    Module rear = measured_module(Position::tele, scene.optics[1]);
    const Image signed_rear = imx414_image(rear), signed_other = imx514_image(rear);
    Module infrared;
    infrared.shading = {9, 9, std::vector<std::uint8_t>(9 * 9, 255)};
    const Image infrared_nvm = infrared_image(infrared);
    constexpr std::uint32_t vd56 = 0x0D56;
    const Image sections = image_with_header(tele, {.header = 2, .build = 1, .colour = 2});
    return {
        {{0, chip::imx405, {{0, 60}, {6, 240}}, fixed},
         {1, chip::imx505, {{3, 240}}, sections},
         {2, chip::ov7739, {{1, 29.97}}}},
        {{0, chip::imx403, {{0, 59.99}}, sections}, {2, chip::ov7736, {{0, 29.97}}}},
        // These boot from their drivers' lists.
        {{0, chip::imx414, {{0, 29.97}}, signed_rear},
         {1, chip::imx514, {{3, 119.9}}, signed_other},
         {3, chip::vd56g0, {{0, 60.0}}, infrared_nvm, vd56}},
        {{3, chip::vd56g2, {{0, 60.0}}, infrared_nvm, vd56}},
    };
}

// Short enough for every configuration, and far from white.
constexpr std::uint32_t microseconds = 2000;
constexpr std::uint16_t gain = 512;

/// The level of green in the middle, above black, in the sensor's own 10 bits of a frame's 14.
double level_of(const chip::RawFrame& raw, unsigned black) {
    constexpr std::uint32_t side = 32, unit = 16;
    double sum = 0;
    for (std::uint32_t y = 0; y < side; ++y)
        for (std::uint32_t x = y % 2 ^ 1; x < side; x += 2)
            sum += raw.at((raw.width / 2 & ~1u) + x, (raw.height / 2 & ~1u) + y);
    return 2 * sum / (side * side) / unit - black;
}

/// What the scene says that such an exposure gives: see chip::Optics. White is the same number for
/// all, whatever their black.
double expected_level(const chip::Scene& scene, const chip::SensorFrame& frame) {
    constexpr double white = 1023, usual_black = 16;
    const chip::Exposure& exposure = frame.exposure;
    constexpr double reference_lux = 3021, reference_seconds = 0.010, reference_level = 200;
    return reference_level * (white - frame.pedestal) / (white - usual_black) *
           scene.optics[frame.camera].sensitivity * scene.light.lux / reference_lux *
           exposure.seconds / reference_seconds * exposure.analog_gain * exposure.digital_gain;
}

bool identify(chip::CameraHost& host, const Fitted& it) {
    const auto info = host.ask<CISP_CMD_CH_INFO_GET>(std::uint16_t(it.camera));
    if (!info) return false;
    const char* const serial = info->moduleSerialString;
    std::printf("firmware: camera %u has sensor %#x%s%s\n", it.camera, info->sensorId,
                *serial != 0 ? ", module " : "", serial);
    return info->sensorId == it.id;
}

bool stream(chip::CameraSystem& system, const Fitted& it, const Mode& mode) {
    constexpr unsigned settling = 4, measured = 8;
    const auto channel = std::uint16_t(it.camera);
    const auto rate_wanted = static_cast<std::uint16_t>(mode.rate * 256);
    chip::CameraStream stream(system.camera, channel);
    if (!stream.configure(mode.configuration) ||
        !system.camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(channel, {.value = rate_wanted}) ||
        !system.camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(channel, {.value = rate_wanted}) ||
        !system.camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(channel) ||
        !system.camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
            channel, {.time = microseconds, .analogGain = gain}) ||
        !stream.start() || !stream.wait_for_frames(settling))
        return false;

    const chip::ImageSensor& sensor = system.cameras[it.camera];
    const chip::SensorFrame before = sensor.frame();
    double level = 0;
    stream.on_frame = [&](const chip::RawFrame& raw) {
        level = level_of(raw, sensor.chip().pedestal);
    };
    if (!stream.wait_for_frames(measured)) return false;
    const chip::SensorFrame after = sensor.frame();
    const double rate =
        chip::ticks_a_second * (after.number - before.number) / double(after.start - before.start);
    const double expected = expected_level(system.board.scene(), after);
    std::printf("host:     %ux%u at %.2f frames a second; %.2f ms x %.2f give a level of %.0f, and "
                "%.0f is expected\n",
                stream.configuration().width, stream.configuration().height, rate,
                after.exposure.seconds * 1000, after.exposure.analog_gain, level, expected);
    return std::abs(rate / mode.rate - 1) < 0.002 && std::abs(level / expected - 1) < 0.05 &&
           (!mode.also || mode.also(sensor)) && stream.stop();
}

bool show(chip::CameraSystem& system, const PowerUp& modules) {
    system.board.scene().surfaces = chip::subjects::grey_card();
    std::uint32_t channels = 0;
    for (unsigned camera = 0; camera < 4; ++camera)
        system.cameras.remove(camera);
    for (const Fitted& it : modules) {
        system.cameras.fit(it.camera, it.chip, {it.nvm});
        channels |= 1u << it.camera;
    }
    if (!system.boot() || !system.camera.start(channels)) return false;
    for (const Fitted& it : modules) {
        if (!identify(system.camera, it)) return false;
        for (const Mode& mode : it.modes)
            if (!stream(system, it, mode)) return false;
    }
    return system.camera.stop();
}

/// A file that the host hands over for a camera; the firmware keeps its address.
bool load(chip::CameraSystem& system, unsigned camera, std::uint32_t type,
          std::span<const std::uint8_t> file) {
    const chip::SharedMemory memory = system.host.coprocessor().lend(file.size());
    if (!memory) return false;
    std::memcpy(memory.data, file.data(), file.size());
    const sCIspDataFile named = {type, static_cast<std::uint32_t>(memory.address),
                                 static_cast<std::uint32_t>(file.size())};
    return bool{
        system.camera.ask<CISP_CMD_CH_DATA_FILE_LOAD>(std::uint16_t(camera), {.value = named})};
}

/// An infrared sensor with keys boots from its host's sequence only. It gets its host's key while
/// it boots, and then protects its pictures.
bool show_secure(chip::CameraSystem& system) {
    constexpr std::uint16_t camera = 3;
    constexpr std::uint32_t boot_sequence = 5, secure = 2, key_size = 56;
    using Key = sCIspCmdChSensorPublicKey;
    const chip::BootFuses fuses = {.is_provisioned = true,
                                   .certificate = chip::signed_list(0x0900, 300),
                                   .patch = chip::signed_list(0x0C00, 500)};
    system.board.scene().surfaces = chip::subjects::grey_card();
    for (unsigned other = 0; other < 4; ++other)
        system.cameras.remove(other);
    Module infrared;
    infrared.shading = {9, 9, std::vector<std::uint8_t>(9 * 9, 255)};
    system.cameras.fit(camera, chip::vd56g0, {.nvm = infrared_image(infrared), .boot = fuses});
    if (!system.boot() || !system.camera.start(1u << camera)) return false;

    chip::CameraStream early(system.camera, camera);
    if (!early.configure(secure) || early.start()) return false;
    std::printf("firmware: without its sequence the sensor doesn't start\n");
    system.camera.stop_channel(camera);

    if (!load(system, camera, boot_sequence, chip::boot_sequence({fuses.certificate, fuses.patch})))
        return false;
    const auto own = system.camera.ask<CISP_CMD_CH_SENSOR_PUBLIC_KEY>(
        camera, {.operation = Key::get, .keyLength = key_size});
    if (!own || !std::equal(own->key, own->key + key_size, fuses.key.begin())) return false;
    std::printf("host:     the sensor's key begins with %02x%02x%02x%02x\n", own->key[0],
                own->key[1], own->key[2], own->key[3]);

    // Keys reach it only while it boots, and reading its own has made it do so.
    Key given = {
        .operation = Key::set_with_blocks, .keyLength = key_size, .value = 0x0123456789ABCDEF};
    std::iota(given.key, given.key + key_size, 100);
    std::iota(std::begin(given.blocks), std::end(given.blocks), 7);
    const auto has_keys = [&](const chip::ImageSensor& sensor) {
        const auto has = [&](std::uint16_t from, std::span<const std::uint8_t> bytes) {
            return std::ranges::all_of(
                bytes, [&](std::uint8_t byte) { return sensor.number(from++) == byte; });
        };
        return sensor.rom().is_secure() && has(0x072A, std::span(given.key).first(key_size)) &&
               has(0x0762, given.blocks);
    };
    if (!system.camera.ask<CISP_CMD_CH_SENSOR_POWER_OFF>(camera) ||
        !system.camera.ask<CISP_CMD_CH_SENSOR_PUBLIC_KEY>(camera, given) ||
        !stream(system, {camera, chip::vd56g0, {}}, {secure, 60.0, has_keys}))
        return false;
    const sCIspRect picture = early.configuration().imageRegion;
    std::printf("host:     with the host's keys it protects the picture: %u x %u from row %u on\n",
                picture.width, picture.height, picture.y);
    return system.camera.stop();
}

} // namespace

int main(int argc, char** argv) {
    int result = 0;
    for (std::size_t number = 0, count = 1; number < count && result == 0; ++number) {
        std::printf("%sPower-up %zu\n", number == 0 ? "" : "\n", number + 1);
        result = camera::demo::run_unbooted(argc, argv, [&](chip::CameraSystem& system) {
            const std::vector<PowerUp> all = power_ups(system.board.scene());
            count = all.size();
            return show(system, all[number]);
        });
    }
    std::printf("\nPower-up 5\n");
    return result != 0 ? result : camera::demo::run_unbooted(argc, argv, show_secure);
}
