#include "camera/test/histories/Device.h"

namespace camera::test {

Device::Device() : CameraDevice(194) {
    system.cameras.fit(wide, chip::actuators::ad5844);
    system.board.front_end().set_detail(chip::Detail{33});
    system.board.isp().set_detail(chip::Detail{33});
    for (std::uint16_t channel = 0; channel < std::size(camera_names); ++channel)
        streams.emplace_back(camera, channel);
    system.boot() && open();
}

bool Device::open() { return camera.start(1 << wide | 1 << tele | 1 << front); }

bool Device::start(std::uint16_t channel, std::uint32_t configuration, bool withStills) {
    chip::PreviewStream& it = streams[channel];
    if (runs[channel] || !it.configure(configuration, width, height) ||
        (withStills && !it.set_output(it.still, width, height)))
        return false;
    runs[channel] = it.start();
    if (!runs[channel]) it.stop(); // for the buffers
    return runs[channel];
}

bool Device::start_again(std::uint16_t channel) {
    chip::PreviewStream& it = streams[channel];
    return runs[channel] = it.set_output(it.preview, width, height) && it.start();
}

void Device::end(std::uint16_t channel) {
    if (std::exchange(runs[channel], false)) streams[channel].stop();
}

void Device::end_all_but(std::optional<std::uint16_t> channel) {
    for (std::uint16_t it = 0; it < std::size(camera_names); ++it)
        if (it != channel) end(it);
}

void Device::show_the_usual() {
    system.board.scene().light = {};
    system.board.scene().surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
}

} // namespace camera::test
