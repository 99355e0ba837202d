/*
 * Turns what a user does with a camera app into commands for one camera or a pair. `start` joins a
 * pair before either camera streams, then starts each and sets its lens focusing. Frame rate and
 * zoom go to each camera in turn, while photographs are ordered once, through the first camera,
 * with a header that names all. `film` and `zoom` don't report a refused command; the other orders
 * return false.
 */
#include "camera/test/worlds/App.h"

#include "camera/records/focus/messages.h"

namespace camera::test {

// Needs at least one camera, since the first is used as the leader throughout. The device is only
// referred to and must outlive the app.
App::App(Device& held, std::vector<std::uint16_t> used) : device(held), cameras(std::move(used)) {
    device.machine.limit_time(std::chrono::hours(1));
    device.picture_buffers = 14; // previews wait during a pre-flash
}

bool App::start() {
    if (cameras.size() > 1 && !pair_up()) return false;
    // The frames of a pair are alike.
    const std::uint32_t mode = configuration.value_or(device.usual_configurations[cameras[0]]);
    for (const std::uint16_t camera : cameras)
        if (!device.start_as_usual(camera, mode) || !focus_continuously(camera)) return false;
    // A pair keeps the frame rates that it started with.
    if (cameras.size() == 1) film(0);
    return true;
}

void App::stop() {
    for (const std::uint16_t camera : cameras)
        device.end(camera);
}

bool App::pair_up() {
    const auto join = [this](std::uint16_t camera) {
        return set<CISP_CMD_CH_MULTI_CAM_ENABLE>(camera, 1) &&
               set<CISP_CMD_CH_MS_SYNC_SET>(camera, 1) &&
               set<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(camera, 1) &&
               set<CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO>(camera, 1) &&
               device.camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(
                   camera, {.property = AF_PROPERTY_MULTI_CAMERA, .value = 1}) &&
               set<CISP_CMD_VEMRA_CH_FOCUS_MULTICAM_BEHAVIOR_SET>(camera, CAF_FOCUS_MULTICAM_ALL);
    };
    // The leader is chosen only after every camera has joined; the first refusal ends it all.
    return std::ranges::all_of(cameras, join) &&
           set<CISP_CMD_CH_MS_SELECT_MASTER>(cameras[0], cameras[0]);
}

bool App::focus_continuously(std::uint16_t camera) {
    constexpr std::uint32_t correct_and_collect = 0x7E;
    constexpr float part = 0.6f; // of the view, which has all that a lens goes by
    // Cameras numbered after `tele` get no focus commands, which counts as success.
    if (camera > tele) return true;
    const bool by_phase = focus == Focus::by_phase;
    // The board has to show focus pixels before the firmware is told to use them.
    if (by_phase) device.system.board.show_focus_pixels(part);
    return set<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>(camera, by_phase ? correct_and_collect : 0) &&
           device.camera.ask<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>(camera, {.value = {1}}) &&
           set<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>(camera, 1) &&
           device.camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
               camera, {.value = {.focusPixelsEnable = by_phase, .id = 1}});
}

// Rates are in 1/256 of a frame. 24 gives 6144 as both limits, so frames can't get longer in the
// dark. 0 gives at most 7680 and no lower limit, as `?:` puts 30 in place of zero for the maximum
// only.
void App::film(double frames_a_second) {
    constexpr double usual = 30, unit = 256;
    for (const std::uint16_t camera : cameras) {
        set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(camera, unit * (frames_a_second ?: usual));
        set<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(camera, unit * frames_a_second);
    }
}

// In 1/1024: a factor of 1.5 is sent as 1536.
void App::zoom(double factor) {
    constexpr double unit = 1024;
    for (const std::uint16_t camera : cameras)
        set<CISP_CMD_CH_ZOOM_FACTOR_SET>(camera, unit * factor);
}

// One bit for each camera: numbers 0 and 2 give 5. For a single camera the header stays empty, and
// the command goes just to the camera it is sent to.
sCIspControllerCmdHdrCh App::together() const {
    sCIspControllerCmdHdrCh header = {};
    if (cameras.size() == 1) return header;
    for (const std::uint16_t camera : cameras)
        header.dest.chBitMask |= 1 << camera;
    header.dest.group = 1;
    return header;
}

bool App::take_photograph() {
    return bool(device.camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(
        cameras[0], {.header = together(), .retain = 1, .mode = 2}));
}

bool App::take_photograph_with_flash(Flash flash) {
    // Set each time, also to off, so that a slow flash doesn't carry over to the next photograph.
    set<CISP_CMD_CH_AE_SLOW_SYNC_FLASH_SET>(cameras[0], flash == Flash::slow);
    return bool(device.camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
        cameras[0], {.header = together(),
                     .delay = 40,
                     .maxLoad = 0x10000,
                     .auxFrameType = flash == Flash::against_red_eyes}));
}

} // namespace camera::test
