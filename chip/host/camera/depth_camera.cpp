/*
 * Fits an infrared sensor and its projector to the board and drives their channel through the
 * camera's commands. The constructor changes the models, so it runs before boot; the other methods
 * need a channel that has been set up. Factory files are lent to the firmware and kept here, and
 * configure leaves the maps' size for start, which lends buffers to match.
 */
#include "chip/host/camera/depth_camera.h"

#include "chip/devices/calibration/depth_module.h"
#include "chip/devices/calibration/images.h"

#include <numeric>

namespace chip {

namespace {

ImageSensor& fit_sensor(Cameras& cameras) {
    constexpr std::uint8_t columns = 9, rows = 9;
    calibration::Module module;
    // The same value in all 81 places makes the shading even over the whole picture.
    module.shading = {columns, rows, std::vector<std::uint8_t>(columns * rows, 255)};
    return cameras.fit(DepthCamera::channel, vd56g0,
                       {.nvm = calibration::infrared_image(module), .has_global_shutter = true});
}

/// The sensor's, too.
SmbusWire& bus_of(CameraBoard& board) {
    return board.bus(static_cast<std::size_t>(board.wiring().cameras[DepthCamera::channel].bus));
}

} // namespace

DepthCamera::DepthCamera(CameraSystem& system)
    : sensor(fit_sensor(system.cameras)), projector(system.board, bus_of(system.board)),
      system_(system) {
    // The projector follows the sensor at each of its calls. Both are members, and the sensor is
    // declared first because the projector's listener needs it.
    sensor.listen([this](const auto&) { projector.follow(sensor); });
    projector.light(system.board.scene());
}

bool DepthCamera::load(std::uint32_t type) {
    // A type that is loaded again reuses its memory, and only the command is repeated. If the host
    // had no memory, the entry stays empty and the next call tries anew.
    SharedMemory& file = files_[type];
    if (!file) {
        const auto bytes = calibration::factory_file(system_.board.scene(), type);
        file = system_.host.coprocessor().lend(bytes.size());
        if (!file) return false;
        std::ranges::copy(bytes, file.data);
    }
    return bool{system_.camera.ask<CISP_CMD_CH_DATA_FILE_LOAD>(
        channel, {.value = {type, static_cast<std::uint32_t>(file.address),
                            static_cast<std::uint32_t>(file.size)}})};
}

bool DepthCamera::load_references(std::initializer_list<std::uint32_t> modes) {
    // After the first failure nothing more is loaded, since `good` is tested before each call. A
    // mode's references have consecutive types, from the mode's own number on.
    bool good = load(calibration::calibration_file);
    for (const std::uint32_t mode : modes)
        for (unsigned i = 0; i < calibration::references_a_mode; ++i)
            good = good && load(mode + i);
    return good;
}

bool DepthCamera::calibrate_flood() {
    constexpr unsigned microamperes = 222'000, unit = 25;
    // The current is counted in steps of 25 microamperes, so 222,000 become 8,880.
    const sSysCfgKeyGavrel key = {.current = microamperes / unit};
    sCIspCmdChSysCfgKeySet command = {.type = sCIspCmdChSysCfgKeySet::projector_current,
                                      .size = sizeof(key)};
    std::memcpy(command.data, &key, sizeof(key));
    // The checksum makes all bytes of the key add up to a multiple of 256. Were the others to sum
    // to 300, it would be 212, as 300 + 212 = 512.
    command.data[offsetof(sSysCfgKeyGavrel, checksum)] =
        static_cast<std::uint8_t>(-std::accumulate(command.data, command.data + sizeof(key), 0));
    return bool{system_.camera.ask<CISP_CMD_CH_SYSCFG_KEY_SET>(channel, command)};
}

bool DepthCamera::configure(std::initializer_list<std::size_t> sections, std::optional<Maps> maps) {
    constexpr std::uint16_t map_output = 4;
    CameraHost& camera = system_.camera;
    maps_ = maps;
    for (const std::size_t section : sections)
        if (!camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                channel, {.section = static_cast<std::uint16_t>(section), .enable = 1}))
            return false;
    // Raw frames stay in the firmware's local buffers here, which is why start lends none for
    // them.
    return camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(channel, {.configuration = whole_sensor}) &&
           camera.ask<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE>(channel, {.enable = 1}) &&
           (!maps || camera.ask<CISP_CMD_CH_PDE_OUTPUT_CONFIG>(channel, {.output = map_output,
                                                                         .width = maps->width,
                                                                         .height = maps->height,
                                                                         .stride = maps->stride}));
}

bool DepthCamera::start(CameraHost::Listener listener) {
    constexpr unsigned buffers = 12, map_buffers = 6; // the detectors keep some frames
    CameraHost& camera = system_.camera;
    const auto info = camera.ask<CISP_CMD_CH_INFO_GET>(channel);
    if (!info) return false;
    // Set before the first buffer is lent, and needed for the stream to go on: buffers are lent
    // again only while there is a listener.
    camera.listen(channel, std::move(listener));
    return camera.lend(channel, CISP_POOL_META, buffers, {info->metaData.size}) &&
           (!maps_ || camera.lend(channel, map_pool, map_buffers,
                                  {std::size_t{maps_->stride} * maps_->height})) &&
           camera.ask<CISP_CMD_CH_PROJECTOR_ALLOW_ON>(channel) &&
           camera.ask<CISP_CMD_CH_START>(channel);
}

bool DepthCamera::light(std::initializer_list<Pattern> patterns) {
    sCIspCmdChAEProjectorRepeatSequenceSet sequence;
    for (const Pattern pattern : patterns)
        sequence.patterns[sequence.count++] = pattern;
    return bool{
        system_.camera.ask<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_SET>(channel, sequence)};
}

} // namespace chip
