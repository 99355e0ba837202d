// Processed pictures from the wide camera; the last one is saved, one more with the focus windows,
// and one after a zoom.

#include "camera/demo/subjects.h"
#include "camera/records/host/metadata.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"

#include <cstdio>

namespace camera::demo {

namespace {

constexpr std::uint32_t wide = 0, whole_sensor = 0, width = 1056, height = 756;

// Front end and ISP change together, as a picture passes through both models before it is saved.
void set_detail(chip::CameraSystem& system, chip::Detail detail) {
    system.board.front_end().set_detail(detail);
    system.board.isp().set_detail(detail);
}

// Needs a running stream. It turns the drawing on, places the window, lets one picture pass and
// saves the next, then turns the drawing off again so that the zoomed picture comes without it.
bool show_focus_windows(chip::CameraSystem& system, chip::PreviewStream& stream) {
    const auto draw = [&](std::uint32_t what) {
        constexpr std::uint32_t drawing = 0x1301;
        return system.camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide,
                                                             {.property = drawing, .value = what});
    };
    constexpr std::uint32_t focus_windows = 1 << 8;
    // 350 on either side of 300 makes 1000, so the window sits in the middle of a range of
    // thousandths.
    constexpr sCIspRectNormalized middle = {350, 350, 300, 300};
    bool saved = false;
    // The caller's handler still counts towards its own series, so it goes before more pictures
    // arrive.
    stream.on_picture = nullptr;
    if (!draw(focus_windows) ||
        !system.camera.ask<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>(wide, {.window = middle}) ||
        !stream.wait_for_pictures(1))
        return false;
    stream.on_picture = [&](const auto& picture) { saved = picture.save("camera-windows.png"); };
    if (!stream.wait_for_pictures(1) || !saved) return false;
    // The handler refers to the local saved, so it goes before the function returns and the zoom
    // brings more pictures.
    stream.on_picture = nullptr;
    std::printf("host:     the firmware draws its focus windows: build/camera-windows.png\n");
    return bool{draw(0)};
}

bool zoom_in(chip::CameraSystem& system, chip::PreviewStream& stream) {
    // Twice is 2048, so a factor of one would be 1024.
    constexpr std::uint16_t twice = 0x800;
    std::printf("host:     zoom to 2x\n");
    if (!system.camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = twice})) return false;
    const auto told = system.camera.ask<CISP_CMD_CH_CROP_GET>(wide);
    // Three pictures pass unsaved, since those already under way may still have the old crop. No
    // handler is set here, because show_focus_windows() has cleared it.
    if (!told || !stream.wait_for_pictures(3)) return false;
    std::printf("firmware: the scaler takes %ux%u from (%u, %u)\n", told->crop.width,
                told->crop.height, told->crop.x, told->crop.y);
    bool saved = false;
    stream.on_picture = [&](const auto& picture) { saved = picture.save("camera-zoomed.png"); };
    if (!stream.wait_for_pictures(1) || !saved) return false;
    stream.on_picture = nullptr;
    std::printf("host:     see build/camera-zoomed.png\n");
    return true;
}

} // namespace

bool take_pictures(chip::CameraSystem& system, unsigned count) {
    std::printf(
        "\nThe pipeline makes pictures of the wide camera's frames, in the host's buffers.\n");
    chip::PreviewStream stream(system.camera, wide);
    std::optional<std::uint32_t> first;
    std::uint32_t last = 0;
    bool in_order = true, saved = false;
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        const HostBlock metadata(picture.metadata.data(), picture.metadata.size());
        last = metadata ? metadata.header()->frameCount : 0;
        first = first.value_or(last);
        // Frame numbers must rise by one with each picture. If the first is of frame 7, the third
        // must be of frame 7 + 3 - 1 = 9. One miss, or one picture without metadata, leaves
        // in_order false for good.
        in_order = in_order && metadata && last == *first + stream.pictures() - 1;
        // The frame that is on its way is still coarse.
        if (stream.pictures() + 2 == count) set_detail(system, chip::Detail::fine);
        // With a count of 30, the detail goes up at picture 28, picture 29 still comes coarse, and
        // 30 is the fine one that is saved. A count below 3 never reaches the switch, so its last
        // picture stays coarse.
        if (stream.pictures() != count) return;
        set_detail(system, chip::Detail::coarse);
        saved = picture.save("camera.png");
    };
    if (!stream.configure(whole_sensor, width, height) || !stream.start() ||
        !stream.wait_for_pictures(count))
        return false;
    std::printf("host:     %u pictures of %ux%u, of frames %u to %u, %s\n", stream.pictures(),
                width, height, *first, last, in_order ? "each with its metadata" : "with gaps");
    if (saved) std::printf("host:     the last is in build/camera.png\n");
    // The three parts share one stream, which keeps running between them. The first failure skips
    // the rest.
    return in_order && saved && show_focus_windows(system, stream) && zoom_in(system, stream) &&
           stream.stop();
}

} // namespace camera::demo
