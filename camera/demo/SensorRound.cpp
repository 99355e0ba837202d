/*
 * Lists image sensors with the module data that suits them, sorts them into groups that fit a
 * board together, and plays a round with one of them: key exchange, identification, raw frames,
 * preview and still. Each step returns an `End`, where `pictures` means that the round may go on
 * and anything else ends it. The steps leave their findings in the object's members.
 * `expected_level` and `is_like` only read these, so they need a round that has got through
 * `show`.
 */
#include "camera/demo/SensorRound.h"

#include "arch/round_up.h"
#include "chip/devices/calibration/measured.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/boot_sequence.h"

#include <cmath>
#include <numeric>

namespace camera::demo {

using namespace chip::calibration;

namespace {

// Short enough for every configuration, and far from white.
constexpr std::uint32_t microseconds = 2000;
constexpr std::uint16_t gain = 512;
// Frames that pass before a value counts. The callbacks overwrite their result with each frame, so
// the last one stays.
constexpr unsigned settling = 5; ///< frames
// These numbers serve as channel, as bit in the start mask and as index into the scene's optics.
constexpr std::uint16_t wide = 0, tele = 1, front = 2, infrared = 3;

/// The level of green in the middle, in the sensor's own 10 bits of a frame's 14.
double level_of(const chip::RawFrame& raw) {
    // A frame's 14 bits hold 16 steps for each of the sensor's 10-bit ones, hence `unit`.
    constexpr std::uint32_t side = 32, unit = 16;
    double sum = 0;
    // Even rows start at column 1 and odd rows at column 0, which picks one half of the square
    // like a chessboard. Rounding the middle down to even numbers keeps that pattern in step with
    // the colour filter. The sum covers 512 of 1024 places, so it is doubled before the division.
    for (std::uint32_t y = 0; y < side; ++y)
        for (std::uint32_t x = y % 2 ^ 1; x < side; x += 2)
            sum += raw.at((raw.width / 2 & ~1u) + x, (raw.height / 2 & ~1u) + y);
    return 2 * sum / (side * side) / unit;
}

} // namespace

// The calibration is made from the optics of the scene passed in, so the sensors should be used
// with the same optics. Several rows share a camera number, which is why `power_ups` has to split
// the list.
std::vector<FittedSensor> fitted_sensors(const chip::Scene& scene) {
    Module rear = measured_module(Position::wide, scene.optics[wide]);
    Module second = measured_module(Position::tele, scene.optics[tele]);
    // A grid with the same value everywhere. Its size is planes times columns times rows: 17 by 13
    // with four planes takes 884 bytes, 9 by 9 with one plane takes 81.
    const auto flat = [](std::uint8_t columns, std::uint8_t rows, unsigned planes = 4) {
        return Shading{columns, rows, std::vector<std::uint8_t>(planes * columns * rows, 255)};
    };
    // Puts a flat grid of the wanted size into a copy of the second module, and leaves `second`
    // itself as it is for the images made later.
    const auto sections = [&](std::uint8_t columns, std::uint8_t rows) {
        Module module = second;
        module.shading = flat(columns, rows);
        return image_with_header(module, {.header = 2, .build = 1, .colour = 2, .shading = 2});
    };
    Module fixed = rear, face = second;
    fixed.shading = flat(17, 13);
    face.shading = flat(9, 9, 1);
    const Image rear_nvm = measured_image(Position::wide, scene.optics[wide]),
                second_nvm = measured_image(Position::tele, scene.optics[tele]),
                front_nvm = measured_image(Position::front, scene.optics[front]),
                fixed_nvm = wide_image(fixed), imx414_nvm = imx414_image(second),
                imx514_nvm = imx514_image(second), face_nvm = infrared_image(face);

    using chip::signed_list;
    const auto with_keys = [](std::uint16_t certificate, std::uint16_t patch) {
        return chip::BootFuses{.is_provisioned = true,
                               .certificate = signed_list(certificate, 300),
                               .patch = signed_list(patch, 500)};
    };
    const chip::BootFuses imx_keys = with_keys(0x6000, 0x8000), g0_keys = with_keys(0x0900, 0x0C00),
                          g2_keys = with_keys(0x0900, 0x0F00);
    // clang-format off
    return {
        {"IMX343",            wide,     &chip::imx343, 8,  60.00, rear_nvm},
        {"IMX353",            tele,     &chip::imx353, 8,  60.00, second_nvm},
        {"IMX356",            wide,     &chip::imx356, 8,  60.00, rear_nvm},
        {"IMX403",            wide,     &chip::imx403, 6,  59.99, sections(17, 13)},
        {"IMX405",            wide,     &chip::imx405, 6, 240.00, fixed_nvm},
        {"IMX505",            tele,     &chip::imx505, 3, 240.00, sections(19, 15)},
        {"IMX414",            wide,     &chip::imx414, 2,  59.94, imx414_nvm},
        {"IMX414 with keys",  wide,     &chip::imx414, 2,  59.94, imx414_nvm, imx_keys},
        {"IMX514",            tele,     &chip::imx514, 3, 119.90, imx514_nvm},
        {"IMX514 with keys",  tele,     &chip::imx514, 3, 119.90, imx514_nvm, imx_keys},
        {"IMX314",            front,    &chip::imx314, 4,  59.94, front_nvm},
        {"IMX354",            front,    &chip::imx354, 4,  59.94, front_nvm},
        {"OV7736",            front,    &chip::ov7736, 0,  29.97},
        {"OV7739",            front,    &chip::ov7739, 1,  29.97},
        {"VD56G0",            infrared, &chip::vd56g0, 0,  60.00, face_nvm},
        {"VD56G0 with keys",  infrared, &chip::vd56g0, 2,  60.00, face_nvm,   g0_keys},
        {"VD56G2",            infrared, &chip::vd56g2, 0,  60.00, face_nvm},
        {"VD56G2 with keys",  infrared, &chip::vd56g2, 0,  60.00, face_nvm,   g2_keys},
        {"IMX229",            wide,     &chip::imx229, 2, 119.80, {0, 0, 0, 0, 0, 0x10}, {}, 180},
    };
    // clang-format on
}

// Splits the list into groups with one board and at most one sensor for each camera, in the list's
// order. From the table above, the first group is IMX343, IMX353, IMX314 and VD56G0. The first
// sensor left always fits its own new group, so each pass shortens the list and the loop ends.
std::vector<std::vector<FittedSensor>> power_ups(std::vector<FittedSensor> left) {
    std::vector<std::vector<FittedSensor>> groups;
    while (!left.empty()) {
        const std::uint32_t board = left.front().board;
        std::vector<FittedSensor>& now = groups.emplace_back();
        // The predicate also collects: a sensor is copied into `now` before it is erased, and the
        // next ones are checked against the group as it has grown so far.
        std::erase_if(left, [&](const FittedSensor& it) {
            const bool isNext =
                it.board == board && std::ranges::count(now, it.camera, &FittedSensor::camera) == 0;
            if (isNext) now.push_back(it);
            return isNext;
        });
    }
    return groups;
}

// The grey card gives the middle of the picture an even surface to measure. All four cameras are
// removed first, so that none stays from an earlier group where this one has no sensor.
void SensorRound::fit(chip::CameraSystem& system, std::span<const FittedSensor> sensors) {
    system.board.scene().surfaces = chip::subjects::grey_card();
    for (unsigned camera = 0; camera < 4; ++camera)
        system.cameras.remove(camera);
    for (const FittedSensor& it : sensors)
        system.cameras.fit(it.camera, *it.chip, {.nvm = it.nvm, .boot = it.boot});
}

SensorRound::End SensorRound::play(bool withRawFrames) {
    // The mask has one bit for each camera: camera 2 starts with mask 4.
    if (!system_.camera.start(1u << it_.camera)) return refused;
    for (const auto step :
         {&SensorRound::sequence_send, &SensorRound::keys_exchange, &SensorRound::identify})
        if (const End end = (this->*step)(); end != pictures) return end;
    // Raw frames come first, in a stream that `measure` stops again before `show` opens its own on
    // the same channel.
    End end = withRawFrames ? measure() : pictures;
    if (end == pictures) end = show();
    // The camera is stopped whatever `end` says. A failed stop turns only a good round into
    // `silent`; an earlier failure is reported as it was.
    return system_.camera.stop() || end != pictures ? end : silent;
}

/// The firmware keeps the file's address.
SensorRound::End SensorRound::sequence_send() {
    constexpr std::uint32_t boot_sequence = 5;
    constexpr chip::RegisterWrite go[] = {{0x1103, 1}, {0x1113, 1}};
    // A sensor without provisioned fuses has nothing to load, which counts as success.
    if (!it_.boot.is_provisioned) return pictures;
    // Copies, because the closing writes are added to them and `it_` must keep its own lists.
    chip::WriteList certificate = it_.boot.certificate, patch = it_.boot.patch;
    for (chip::WriteList* const list : {&certificate, &patch}) // a VD56's driver ends them itself
        if (it_.camera != infrared) list->insert(list->end(), std::begin(go), std::end(go));
    const auto file = chip::boot_sequence({certificate, patch});
    // The command carries just an address and a size, so the file has to lie in memory that the
    // firmware can reach.
    const chip::SharedMemory memory = system_.host.coprocessor().lend(file.size());
    if (!memory) return silent;
    std::memcpy(memory.data, file.data(), file.size());
    return end_of(system_.camera.ask<CISP_CMD_CH_DATA_FILE_LOAD>(
        it_.camera, {.value = {boot_sequence, static_cast<std::uint32_t>(memory.address),
                               static_cast<std::uint32_t>(file.size())}}));
}

// Reads the sensor's key into `key`, then hands over the host's. It runs twice in a round with
// keys: before identification, and again from `show` while frames are flowing.
SensorRound::End SensorRound::keys_exchange() {
    using Keys = sCIspCmdChSensorPublicKey;
    constexpr std::uint32_t host_key = 56;
    if (!it_.boot.is_provisioned) return pictures;
    const auto own = system_.camera.ask<CISP_CMD_CH_SENSOR_PUBLIC_KEY>(
        it_.camera, {.operation = Keys::get, .keyLength = sizeof(Keys::key)});
    if (!own) return end_of(own);
    key.assign(own->key, own->key + own->keyLength);
    Keys given = {.operation = Keys::set_both, .keyLength = host_key, .value = 0x0123456789ABCDEF};
    // A recognisable pattern: the 56 bytes count from 100 to 155.
    std::iota(given.key, given.key + host_key, 100);
    return end_of(system_.camera.ask<CISP_CMD_CH_SENSOR_PUBLIC_KEY>(it_.camera, given));
}

SensorRound::End SensorRound::identify() {
    const auto answer = system_.camera.ask<CISP_CMD_CH_INFO_GET>(it_.camera);
    if (!answer) return end_of(answer);
    info = answer.record;
    const auto size = system_.camera.ask<CISP_CMD_CH_SENSOR_PERMODULE_LSC_INFO_GET>(it_.camera);
    const auto grid = system_.camera.ask<CISP_CMD_CH_SENSOR_PERMODULE_LSC_GET>(it_.camera);
    // Both questions have been asked by now; if both failed, the answer to the first is reported.
    if (!size || !grid) return size ? end_of(grid) : end_of(size);
    // The length comes from the first answer and the data from the second. Without a valid grid
    // `shading` is left untouched.
    if (grid->valid) shading.assign(grid->grid, grid->grid + size->value.bytes);
    return pictures;
}

bool SensorRound::exposure_set() {
    chip::CameraHost& camera = system_.camera;
    // The rate is in 1/256 of a frame per second and cut to a whole number: 59.94 becomes 15344.
    // The highest, 240, gives 61440 and still fits 16 bits.
    const auto rate = static_cast<std::uint16_t>(it_.rate * 256);
    // Equal limits pin the frame rate. Automatic exposure is suspended before time and gain are
    // set, so that it doesn't replace them.
    return camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(it_.camera, {.value = rate}) &&
           camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(it_.camera, {.value = rate}) &&
           camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(it_.camera) &&
           camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
               it_.camera, {.time = microseconds, .analogGain = gain});
}

SensorRound::End SensorRound::measure() {
    chip::CameraStream stream(system_.camera, it_.camera);
    stream.on_frame = [&](const chip::RawFrame& raw) {
        // Black is subtracted, so `level` is on the scale of `expected_level`.
        level = level_of(raw) - it_.chip->pedestal;
    };
    if (!stream.configure(it_.configuration) || !exposure_set() || !stream.start()) return refused;
    return stream.wait_for_frames(settling) && stream.stop() ? pictures : silent;
}

SensorRound::End SensorRound::show() {
    chip::CameraHost& camera = system_.camera;
    const auto size =
        camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(it_.camera, {.configuration = it_.configuration});
    if (!size) return end_of(size);
    // The scalers reach down to a quarter.
    const std::uint32_t width = arch::round_up(size->imageRegion.width / 4, 16u),
                        height = arch::round_up(size->imageRegion.height / 4, 2u);

    chip::PreviewStream stream(camera, it_.camera);
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        (picture.output == stream.still ? still : preview) =
            picture.ycc(picture.width / 2, picture.height / 2)[0];
    };
    if (!stream.configure(it_.configuration, width, height) ||
        !stream.set_output(stream.still, width, height) || !exposure_set() || !stream.start())
        return refused;
    const chip::ImageSensor& sensor = system_.cameras[it_.camera];
    if (!stream.wait_for_pictures(settling) || !stream.take_still()) return silent;
    // The exchange overwrites `key`, so the old one is copied first. A sensor that answers with
    // another key during the stream fails the round.
    if (const auto before = key; keys_exchange() != pictures || key != before) return refused;
    // Taken while the stream still runs, so that it describes the exposure in use.
    frame = sensor.frame();
    isSecure = it_.boot.is_provisioned && sensor.rom().is_secure();
    return stream.stop() ? pictures : silent;
}

/// See chip::Optics. White is the same number for all, whatever their black.
double SensorRound::expected_level() const {
    constexpr double white = 1023, usual_black = 16;
    constexpr double reference_lux = 3021, reference_seconds = 0.010, reference_level = 200;
    const chip::Scene& scene = system_.board.scene();
    const chip::Exposure& exposure = frame.exposure;
    // Everything scales in proportion from the reference. With sensitivity 1, 3021 lux, black at
    // 16, 2 ms and a total gain of 2, the result is 200 * 0.2 * 2 = 80.
    return reference_level * (white - frame.pedestal) / (white - usual_black) *
           scene.optics[it_.camera].sensitivity * scene.light.lux / reference_lux *
           exposure.seconds / reference_seconds * exposure.analog_gain * exposure.digital_gain;
}

// Luma may differ by two steps for noise; the rest must match exactly. `level` is left out, so a
// round with raw frames can be compared with one without.
bool SensorRound::is_like(const SensorRound& other) const {
    constexpr int noise = 2;
    return info.sensorId == other.info.sensorId &&
           std::string_view(info.moduleSerialString) == other.info.moduleSerialString &&
           key == other.key && shading == other.shading && isSecure == other.isSecure &&
           frame.period_seconds == other.frame.period_seconds &&
           frame.exposure.seconds == other.frame.exposure.seconds &&
           frame.exposure.analog_gain == other.frame.exposure.analog_gain &&
           std::abs(preview - other.preview) <= noise && std::abs(still - other.still) <= noise;
}

} // namespace camera::demo
