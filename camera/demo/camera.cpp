// camera-demo IMAGE: boots the camera's firmware on a board with three cameras, and uses them as a
// host does.

#include "camera/demo/power_domains.h"
#include "camera/demo/rails.h"
#include "camera/demo/subjects.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/camera_system.h"
#include "chip/monitor/core.h"

#include <cstdio>

using chip::CameraStream, chip::CameraSystem;

namespace {

constexpr std::uint16_t wide = 0, front = 2;
// One bit for each channel: 0b0111 stands for channels 0, 1 and 2, the same ones that find_cameras
// loops over up to `front`. The two have to change together.
constexpr std::uint32_t fitted_channels = 0b0111;
constexpr std::uint32_t small_configuration = 6;

bool power_on(CameraSystem& system) {
    std::printf("\nThe host starts the image, which powers the camera on.\n");
    if (!system.boot()) return false;
    const auto config = system.camera.ask<CISP_CMD_CONFIG_GET>();
    if (!config) return false;
    std::printf("firmware: %u channels, time codes at %u Hz\n", config->channels,
                config->timestampFrequency);
    // A stream is asked for on purpose before find_cameras has started any channel. Only the
    // status CISP_STATUS_NOT_NOW counts as success here: an accepted start fails the demo, and so
    // does an answer without a status, though that one is printed as CISP_STATUS_DONE.
    const auto early = system.camera.ask<CISP_CMD_CH_START>(wide);
    std::printf("host:     stream now?\nfirmware: status %d, not before the start\n",
                early.status.value_or(CISP_STATUS_DONE));
    return early.status == CISP_STATUS_NOT_NOW;
}

bool find_cameras(CameraSystem& system) {
    std::printf(
        "\nThe host sets three channels up, and asks what the firmware has found on them.\n");
    // The channels have to be started before their modules are shown. The first module that can't
    // be shown ends the loop and the demo.
    if (!system.camera.start(fitted_channels)) return false;
    for (std::uint16_t channel = 0; channel <= front; ++channel)
        if (!camera::demo::show_module(system, channel)) return false;
    return true;
}

/// A green sample for each character, from the frame's darkest to its brightest.
void print_frame(const CameraStream::RawFrame& frame) {
    constexpr std::uint32_t columns = 72, rows = 20;
    constexpr std::string_view shades = " .:-=+*#%@";
    std::vector<std::uint16_t> samples;
    // Each character samples the middle of its cell. With a width of 720, column 1 gives 3 * 720 /
    // 72 / 2 = 15. The arithmetic comes before `|` and `&`, which then force an odd x and an even
    // y, so that each sample falls on the same colour of the sensor's pattern.
    for (std::uint32_t row = 0; row < rows; ++row)
        for (std::uint32_t column = 0; column < columns; ++column)
            samples.push_back(frame.at((2 * column + 1) * frame.width / columns / 2 | 1,
                                       (2 * row + 1) * frame.height / rows / 2 & ~1u));
    const auto [darkest, brightest] = std::ranges::minmax(samples);
    for (std::size_t i = 0; i < samples.size(); ++i)
        std::printf("%s%c%s", i % columns == 0 ? "          " : "",
                    shades[(samples[i] - darkest) * shades.size() / (brightest - darkest + 1u)],
                    (i + 1) % columns == 0 ? "\n" : "");
    std::printf("host:     a raw frame of %ux%u, with samples from %u to %u\n", frame.width,
                frame.height, darkest, brightest);
}

bool stream_wide(CameraSystem& system) {
    std::printf("\nThe wide camera streams into the host's buffers.\n");
    CameraStream stream(system.camera, wide);
    // Set before the stream starts, so no frame is missed. Just the frame at which the count
    // stands at 2 is printed, and the wait below is for two frames.
    stream.on_frame = [&](const CameraStream::RawFrame& frame) {
        if (stream.frames() == 2) print_frame(frame);
    };
    if (!stream.configure(small_configuration) || !stream.start() || !stream.wait_for_frames(2) ||
        !camera::demo::show_graph(system.host, wide))
        return false;
    // Rails and power domains are shown while the stream still runs, as they would look different
    // after the stop.
    show_rails(system.board, system.wrapper.pins());
    show_power_domains(system.board.power_manager());

    std::printf("\nIt rests, goes on, and stops.\n");
    // What the sensor does in standby is read from the board's model, not from the firmware's
    // answer. It is only printed and decides nothing; the proof that the stream goes on is the one
    // more frame that is waited for after standby ends.
    if (!stream.standby(true)) return false;
    std::printf("board:    in standby the sensor %s\n",
                system.cameras[wide].is_streaming() ? "runs on" : "is off");
    if (!stream.standby(false) || !stream.wait_for_frames(1) || !stream.stop()) return false;
    std::printf("host:     %u frames, and all buffers are back\n", stream.frames());
    std::printf("board:    the sensor %s\n",
                system.cameras[wide].is_streaming() ? "runs on" : "is off");
    return true;
}

bool sleep_and_stream(CameraSystem& system) {
    std::printf("\nThe coprocessor loses its power, wakes up, and streams again.\n");
    if (!system.sleep()) return false;
    std::printf("firmware: my last step was %#x\n",
                static_cast<unsigned>(system.wrapper.scratch()[4 * 6]));
    // The stream from before the sleep is gone with stream_wide, so a new one is configured from
    // the beginning. One frame is enough to show that the camera works after the power loss.
    CameraStream stream(system.camera, wide);
    if (!stream.configure(small_configuration) || !stream.start() || !stream.wait_for_frames(1) ||
        !stream.stop())
        return false;
    std::printf("host:     frames have come again\n");
    show_power_domains(system.board.power_manager());
    // The camera as a whole is stopped only after its stream has stopped, which makes this the
    // last use of the system.
    return system.camera.stop();
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    // The exit code is 2 if the argument is missing or the image can't be loaded, 1 if a step of
    // the demo fails, and 0 if all succeed.
    if (argc != 2 || !core.load(argv[1])) return 2;
    const sVersionRecord image = *chip::read_version_record(core, 0);
    std::printf("%s %s for %s, linked %s\n", image.application, image.release, image.device,
                image.link_date);

    constexpr unsigned pictures = 12;
    CameraSystem system(core, image);
    bool whole_lines = true;
    // The log comes in pieces that needn't be whole lines. The prefix is printed only if the piece
    // before ended with a newline: "ab" and then "c\n" give one prefixed line, "abc".
    system.host.log().listen([&](LogKind, std::string_view line) {
        std::printf("%s%.*s", whole_lines ? "log:      " : "", static_cast<int>(line.size()),
                    line.data());
        whole_lines = line.ends_with('\n');
    });
    // The order matters: booting comes first, find_cameras starts the channels that the later
    // steps use, and sleep_and_stream is last because it takes the power away and stops the
    // camera. The first failure skips the rest.
    if (power_on(system) && find_cameras(system) && stream_wide(system) &&
        camera::demo::show_lens_and_torch(system) &&
        camera::demo::take_pictures(system, pictures) && camera::demo::warp_and_search(system) &&
        sleep_and_stream(system))
        return 0;
    std::printf("The firmware hasn't done that.\n");
    return 1;
}
