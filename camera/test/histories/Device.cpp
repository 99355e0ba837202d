/*
 * Builds a simulated device with its cameras, boots it and opens a camera session, then starts and
 * stops the streams that a test asks for. start() configures a stream, adds the outputs wanted
 * beside the preview and hands over to launch(), which records in runs_ whether the channel
 * streams. Wide, tele and front have a PreviewStream in streams_, while infrared goes through
 * depth. Previews and infrared metadata arrive by callbacks that lead to take(), and
 * wait_for_frames() watches the count kept there. The constructor opens the session, which has to
 * be there before a stream starts.
 */
#include "camera/test/histories/Device.h"

#include "camera/records/host/section_of_pulse.h"
#include "chip/devices/calibration/measured.h"
#include "chip/host/camera/phase_engine.h"
#include "chip/host/camera/shading.h"

namespace camera::test {

Device::Device(const std::function<void(chip::CameraSystem&)>& fit) : CameraDevice(194) {
    // A caller's own fitting wins over CAMERA_MODULES, and that variable counts only when no
    // function is given.
    if (fit)
        fit(system);
    else if (count_from("CAMERA_MODULES", 0) == 0)
        system.cameras.fit(wide, chip::actuators::ad5844);
    else
        fit_other_modules();
    chip::serve_phase_engine(camera.rpc());
    system.board.front_end().set_detail(chip::Detail{33});
    system.board.isp().set_detail(chip::Detail{33});
    // The order matters: streams_ is indexed by channel later, so the entries must be made in the
    // order of the channel numbers. The callbacks keep a pointer to this Device, which therefore
    // has to stay where it is.
    for (const std::uint16_t channel : {wide, tele, front})
        streams_.emplace_back(camera, channel).on_picture = [this, channel](const auto& picture) {
            // Whatever isn't the small preview goes to on_still, the second preview included, and
            // isn't counted as a frame.
            if (picture.output == chip::PreviewStream::preview)
                take(channel, {picture.metadata, &picture});
            else if (on_still)
                on_still(channel, {picture.metadata, &picture});
        };
    for (const std::uint16_t channel : {wide, tele, front}) {
        streams_[channel].still_blocks = 6; // a history takes some
        streams_[channel].on_delivery = [this, channel](const auto& it) {
            if (on_delivery) on_delivery(channel, it);
        };
    }
    // By now the sensors are fitted and the callbacks are set. The session is opened only if the
    // boot succeeds.
    system.boot() && open();
}

void Device::fit_other_modules() {
    using namespace chip::calibration;
    // The calibration is derived from the same optics through which the simulated scene is seen,
    // so that the modules' data agree with their pictures.
    const auto& optics = system.board.scene().optics;
    Module first = measured_module(Position::wide, optics[wide]),
           second = measured_module(Position::tele, optics[tele]);
    // The table has 4 * 17 * 13 = 884 bytes of one value. It must be in place before wide_image()
    // makes the module's memory from it.
    first.shading = {17, 13, std::vector<std::uint8_t>(4 * 17 * 13, 255)};
    system.cameras.fit(wide, chip::imx405, {.nvm = wide_image(first)});
    system.cameras.fit(tele, chip::imx505,
                       {.nvm = image_with_header(second, {.header = 2, .build = 1, .colour = 2})});
    system.cameras.fit(front, chip::ov7739);
    usual_configurations = {0, 0, 1}; // the front camera's first takes two pictures a second
}

// The steps depend on their order and the first that fails ends them. With four cameras the mask
// for the start is (1 << 4) - 1 = 15, one bit for each channel.
bool Device::open() {
    constexpr std::uint32_t calls = 1;
    return camera.ask<CISP_CMD_RPC_ENABLE>({.enable = calls | chip::phase_engine_offered}) &&
           hand.connect() && camera.start((1 << cameras) - 1) && depth.calibrate_flood();
}

// Takes a mask, not a channel number: channels 0 and 2 are 1 | 4 = 5. It leaves runs_ alone, so a
// channel still marked as running is refused by start() until end() has cleared it.
bool Device::renew(std::uint32_t channels) {
    constexpr std::uint32_t given_channels = 1;
    return camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = channels}) &&
           camera.start(channels);
}

bool Device::nap() { return system.sleep() && hand.connect(); }

// Clears runs_ without ending the channels one by one, so that start() accepts them in the new
// session. The frame counts go on from where they were.
void Device::abandon() {
    runs_ = {};
    camera.stop();
    open();
}

bool Device::start(std::uint16_t channel, std::uint32_t configuration, unsigned extras) {
    if (runs(channel)) return false;
    // This has to come before streams_ is touched, for infrared has no entry there.
    if (channel == infrared)
        return depth.configure({sCIspMetaDataSharedProjector::section}) && launch(channel);
    chip::PreviewStream& it = streams_[channel];
    if (!it.configure(configuration, width, height)) return false;
    // Asked after configure(), so that the rate belongs to the configuration just chosen.
    usual_rates[channel] = camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_GET>(channel)->value;
    return add(channel, extras) && launch(channel);
}

// The preparations go to the channel before its stream starts. For infrared they are left out, and
// start() returns before it looks at the extras.
bool Device::start_as_usual(std::uint16_t channel, std::uint32_t configuration) {
    if (channel != infrared) {
        chip::start_shading_and_tones(camera, channel);
        steady(channel);
    }
    return start(channel, configuration, stills_too);
}

bool Device::add(std::uint16_t channel, unsigned extras) {
    // A row of 528 pixels fits into it; a greater width must not exceed 576. At a height of 378
    // the buffers have 576 * 378 = 217,728 bytes for the first plane and half of that, 108,864,
    // for the second.
    constexpr std::uint32_t stride = 576; // of pictures that no scaler makes
    chip::PreviewStream& it = streams_[channel];
    // Each part holds if its extra isn't wanted or if its commands succeed. Extras of 5, for
    // instance, are stills_too and colours: the still output is set, the second preview and the
    // pyramid are passed over, and the picture buffers are lent only after crop and size are
    // accepted.
    return ((extras & stills_too) == 0 || it.set_output(it.still, width, height)) &&
           ((extras & second_preview) == 0 || it.set_output(it.second, width, height)) &&
           ((extras & colours) == 0 ||
            (camera.ask<CISP_CMD_CH_YCC_DMAOUT_CROP_SET>(channel,
                                                         {.value = {0, 0, width, height}}) &&
             camera.ask<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET>(
                 channel, {.width = width, .height = height, .stride = {stride, stride}}) &&
             camera.lend(channel, CISP_POOL_YCC, picture_buffers,
                         {stride * height, stride * height / 2}))) &&
           ((extras & pyramid) == 0 || camera.ask<CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET>(
                                           channel, {.enable = 1, .numberOfLevels = 2}));
}

bool Device::start_again(std::uint16_t channel) {
    constexpr auto preview = chip::PreviewStream::preview;
    // The preview's output is set again with the present width and height. The configuration and
    // the extras are not sent anew.
    return (channel == infrared || streams_[channel].set_output(preview, width, height)) &&
           launch(channel);
}

bool Device::launch(std::uint16_t channel) {
    if (channel != infrared) {
        runs_[channel] = streams_[channel].start(picture_buffers);
    } else {
        // The listener keeps the newest timestamp for itself, and each launch makes a new one that
        // begins at 0.
        const auto listener = [this, newest = std::uint64_t{0}](const auto& delivery) mutable {
            const std::span<std::byte> metadata = delivery.of(CISP_POOL_META);
            // A stop returns buffers as some earlier frame has left them.
            const HostBlock block(metadata.data(), metadata.size());
            // Only a frame later than the last one taken counts: of the timestamps 5, 7, 7, 5 the
            // first two pass. A block that can't be read is dropped, too.
            if (!block || block.header()->timestamp.value() <= newest) return;
            newest = block.header()->timestamp.value();
            take(infrared, {metadata, nullptr});
        };
        runs_[channel] = depth.start(listener) && light();
    }
    // This also catches a depth stream that did start but whose light() failed; it would otherwise
    // go on while runs() denies it.
    if (!runs_[channel]) camera.stop_channel(channel); // for the buffers
    return runs_[channel];
}

bool Device::light() {
    using enum chip::DepthCamera::Pattern;
    return depth.light({flood, sparse, dark});
}

void Device::steady(std::uint16_t channel) {
    // The host has the focal length from the factory.
    constexpr unsigned unit = 65536;
    const double half_width = system.cameras[channel].chip().array_width / 2.0;
    // Half the array's width divided by the field gives the focal length in pixels, sent in units
    // of 1/65536. A width of 4000 and a field of 0.5 give 2000 / 0.5 = 4000 pixels, or
    // 262,144,000. From 32,768 pixels on it would not fit into 32 bits with a sign.
    const auto pixels =
        static_cast<std::int32_t>(half_width / system.board.scene().optics[channel].field * unit);
    sLensCalibrationWords lens = {};
    lens.lensCoefficients[1] = lens.lensCoefficients[3] = pixels;
    camera.ask<CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_SET>(channel, {.value = lens});
    camera.ask<CISP_CMD_CH_VIS_CONTROL>(channel, {.first = 1, .second = 1});
    camera.ask<CISP_CMD_CH_OIS_RUN_MODE_SET>(channel, {.value = LC_OIS_MODE_VIDEO});
    camera.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(channel, {.value = LC_APS_MODE_AUTO});
}

void Device::end(std::uint16_t channel) {
    runs_[channel] = false;
    camera.stop_channel(channel); // the end of a rest may have started it, too
}

// An empty optional is unequal to every channel number, so without a channel all of them end.
void Device::end_all_but(std::optional<std::uint16_t> channel) {
    for (std::uint16_t it = 0; it < cameras; ++it)
        if (it != channel) end(it);
}

void Device::take(std::uint16_t channel, const Frame& frame) {
    // Counted before the callback, so that frames() already includes this frame when on_frame
    // asks.
    ++frames_[channel];
    if (on_frame) on_frame(channel, frame);
}

bool Device::wait_for_frames(std::uint16_t channel, unsigned count) {
    // The goal is fixed at the start: with 10 frames so far and a count of 3 it is 13. Each wait
    // ends at a change of the count or gives up, so the time allowed begins anew with each frame.
    // A count of 0 succeeds at once.
    for (const unsigned goal = frames(channel) + count; frames(channel) < goal;)
        if (!system.host.wait([&, before = frames(channel)] { return frames(channel) != before; }))
            return false;
    return true;
}

// Replaces the light and the surfaces altogether, so nothing that was changed in them before
// remains.
void Device::show_the_usual() {
    system.board.scene().light = {};
    system.board.scene().surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
}

} // namespace camera::test
