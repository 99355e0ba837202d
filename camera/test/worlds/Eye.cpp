#include "camera/test/worlds/Eye.h"

#include "camera/records/focus/states.h"
#include "camera/records/host/metadata.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"

namespace camera::test {

namespace {

Eye::View view_of(const chip::PreviewStream::Picture& it) {
    constexpr std::uint32_t across = 16, down = 12;
    constexpr std::uint8_t clipped = 250;
    Eye::View view;
    for (std::uint32_t row = 0; row < down; ++row)
        for (std::uint32_t column = 0; column < across; ++column) {
            const auto [luma, blue, red] = it.ycc((2 * column + 1) * it.width / (2 * across),
                                                  (2 * row + 1) * it.height / (2 * down));
            view.brightness += luma, view.blue += blue - 128.0, view.red += red - 128.0;
            view.white += luma >= clipped;
        }
    for (double* const sum : {&view.brightness, &view.blue, &view.red, &view.white})
        *sum /= across * down;
    return view;
}

std::string rounded(double value) {
    std::ostringstream text;
    text.precision(3);
    text << value;
    return text.str();
}

bool is_grey(const chip::Surface& it) {
    const auto [least, most] = std::minmax({it.colour.r, it.colour.g, it.colour.b});
    return most - least < 0.01f && !it.photograph;
}

} // namespace

Eye::Eye(App& app, chip::Sight& complaints)
    : app_(app), complaints_(complaints), scene_(app.device.system.board.scene()) {
    app.device.on_frame = [this](std::uint16_t camera, const Device::Frame& it) {
        take(camera, it);
    };
    app.device.on_still = [this](std::uint16_t camera, const Device::Frame& it) {
        ++seen_[camera].photographs;
        seen_[camera].photograph = view_of(*it.picture);
    };
    forget();
}
Eye::~Eye() { app_.device.on_frame = app_.device.on_still = nullptr; }

void Eye::forget() { seen_ = {}; }

void Eye::complain(std::uint16_t camera, const std::string& what, const std::string& how) {
    complaints_.note(std::string(camera_names[camera]) + ": " + what, how);
}

void Eye::judge_previews() {
    for (const std::uint16_t camera : app_.cameras) {
        judge_pace(camera);
        judge_bands(camera);
    }
    // The other one of a pair is exposed like its leader, takes its colours from a model of the
    // host's, which is a placeholder, and has a view without texture that such coarse pictures
    // show.
    judge_exposure(app_.cameras[0]);
    judge_white(app_.cameras[0]);
    judge_focus(app_.cameras[0]);
}

void Eye::look() {
    constexpr unsigned patience = 6;                             // seconds
    constexpr unsigned a_second = 1000, until_photographs = 400; // milliseconds
    const chip::Sight before = complaints_;
    for (unsigned second = 0; second < patience; ++second) {
        forget();
        app_.device.pass(a_second);
        complaints_ = before;
        judge_previews();
        if (before.differences(complaints_).empty()) break;
    }
    std::array<View, test::cameras> previews; // they may still change
    for (std::uint16_t camera = 0; camera < test::cameras; ++camera) {
        previews[camera] = seen_[camera].preview;
        seen_[camera].photographs = 0; // those of before don't count
    }
    app_.take_photograph();
    app_.device.pass(until_photographs);
    for (const std::uint16_t camera : app_.cameras)
        judge_photograph(camera, previews[camera]);
    judge_lights();
}

void Eye::look_at_flash(App::Flash flash) {
    constexpr unsigned patience = 5000, step = 50; // milliseconds; it may focus first
    // It aims at a middle grey, and the room behind a subject may stay dark.
    constexpr double dark = 40, bright = 225;
    // No lamp lights the front camera, and a flash's frame is exposed for 8 ms at most. In less
    // light than this the darkest subjects stay dark, with all the gain there is.
    constexpr double dim_lux = 16;
    const unsigned wanted = flash == App::Flash::against_red_eyes ? 2 : 1;
    const std::uint16_t camera = app_.cameras[0];
    const bool is_dim = camera == front && scene_.light.lux < dim_lux;
    const Seen& it = seen_[camera];
    forget();
    app_.take_photograph_with_flash(flash);
    for (unsigned waited = 0; waited < patience && it.photographs < wanted; waited += step)
        app_.device.pass(step);
    if (it.photographs != wanted)
        complain(camera, "photographs by flash", std::to_string(it.photographs));
    else if ((it.photograph.brightness < dark && !is_dim) || it.photograph.brightness > bright)
        complain(camera, "a photograph by flash",
                 "brightness " + rounded(it.photograph.brightness));
}

void Eye::take(std::uint16_t camera, const Device::Frame& frame) {
    constexpr double time_codes = 6e6; // a second
    Seen& it = seen_[camera];
    ++it.previews;
    const HostBlock block(frame.metadata.data(), frame.metadata.size());
    if (block) {
        const std::uint64_t time = block.header()->timestamp.value();
        const double period = app_.device.system.cameras[camera].frame().period_seconds;
        if (const std::uint64_t before = std::exchange(it.last_time, time); before != 0)
            it.longest_gap = std::max(it.longest_gap, double(time - before) / time_codes / period);
    }
    if (frame.picture == nullptr) return; // the infrared camera's
    it.preview = view_of(*frame.picture);
    const auto* const focus = block ? block.section<sCIspMetaDataSharedAF>() : nullptr;
    if (focus != nullptr)
        it.blur = focus->focusStatus == AF_STATUS_IDLE ? blur(camera)
                                                       : std::numeric_limits<double>::infinity();
}

void Eye::judge_pace(std::uint16_t camera) {
    constexpr double missing = 1.9; // frames; they get longer by less when the light falls
    const Seen& it = seen_[camera];
    if (it.previews < 2)
        complain(camera, "no pictures", std::to_string(it.previews));
    else if (it.longest_gap > missing)
        complain(camera, "frames missing", "a gap of " + rounded(it.longest_gap) + " frames");
}

void Eye::judge_exposure(std::uint16_t camera) {
    // Exposure aims at some 130 to 180.
    constexpr double dark = 50, bright = 225, mostly = 0.9;
    constexpr double dim_lux = 40; // there exposures and gains end, for the darkest subjects
    const View& it = seen_[camera].preview;
    if (it.brightness < dark && scene_.light.lux > dim_lux)
        complain(camera, "too dark", "brightness " + rounded(it.brightness));
    if (it.brightness > bright || it.white > mostly)
        complain(camera, "too bright", "brightness " + rounded(it.brightness));
}

void Eye::judge_white(std::uint16_t camera) {
    constexpr double tinted = 8; // of 255
    // Warmer lamps keep some of their colour, the more the brighter they are: what is as warm may
    // as well be a thing in daylight. And all that is brighter is taken for the sun.
    constexpr double warmest = 2750, coolest = 7300, sunny_lux = 5000, dim_lux = 15;
    const chip::Light& light = scene_.light;
    if (light.kelvin < warmest || light.kelvin > coolest || light.lux > sunny_lux ||
        light.lux < dim_lux || !std::ranges::all_of(scene_.surfaces, is_grey) ||
        std::ranges::any_of(scene_.surfaces, [](const auto& it) { return it.daylight_lux > 0; }))
        return;
    const View& it = seen_[camera].preview;
    if (std::max(std::abs(it.blue), std::abs(it.red)) > tinted)
        complain(camera, "not white", "blue " + rounded(it.blue) + ", red " + rounded(it.red));
}

void Eye::judge_bands(std::uint16_t camera) {
    constexpr double visible = 0.04; // from a band's brightest row to its darkest
    const chip::SensorFrame& frame = app_.device.system.cameras[camera].frame();
    const double swings = 2 * scene_.light.mains_hertz * frame.exposure.seconds; // in an exposure
    // Brighter light needs less than one, if only by little. And a frame that is read out in less
    // than half a swing has no bands, but pulses as a whole.
    if (swings < 0.98 || scene_.light.mains_hertz * frame.line_seconds * frame.height < 0.25)
        return;
    const double turn = std::numbers::pi * swings;
    const double bands = 2 * scene_.light.flicker * std::abs(std::sin(turn) / turn);
    if (bands > visible) complain(camera, "bands", rounded(100 * bands) + " % of the brightness");
}

double Eye::blur(std::uint16_t camera) const {
    constexpr float middle = 0.3f; // of the view, to either side
    const std::uint64_t now = app_.device.machine.now();
    const chip::Lens* const lens = scene_.optics[camera].lens;
    if (lens == nullptr) return 0;
    const double at = lens->dioptres(now - 24'000, now);
    double farthest = std::numeric_limits<double>::infinity(), nearest = -farthest;
    for (const chip::Surface& it : scene_.surfaces)
        if (it.area.right > -middle && it.area.left < middle) {
            farthest = std::min(farthest, 1.0 / it.metres);
            nearest = std::max(nearest, 1.0 / it.metres);
        }
    return std::max({0.0, farthest - at, at - nearest});
}

void Eye::judge_focus(std::uint16_t camera) {
    constexpr double blurred = 1.3; // dioptres: a twentieth of coarse contrast
    constexpr double dim_lux = 30;
    // A lens goes by texture. Where a window is clipped, blur brings light into dark parts, and
    // looks like contrast.
    const auto shows_texture = [](const chip::Surface& it) { return it.coarse + it.fine > 0.5f; };
    const auto is_window = [](const chip::Surface& it) { return it.daylight_lux > 0; };
    // A frame that is measured from its coarse copy in memory looks alike at any focus.
    const bool isFromMemory = app_.configuration == small_configuration;
    const double blur = seen_[camera].blur;
    if (!isFromMemory && blur > blurred && scene_.light.lux > dim_lux &&
        std::ranges::any_of(scene_.surfaces, shows_texture) &&
        std::ranges::none_of(scene_.surfaces, is_window))
        complain(camera, "blurred", rounded(blur) + " dioptres off");
}

void Eye::judge_photograph(std::uint16_t camera, const View& preview) {
    // Photographs show more of the rim than previews do.
    constexpr double unlike = 0.25, tinted = 8;
    const Seen& it = seen_[camera];
    if (it.photographs != 1) return complain(camera, "photographs", std::to_string(it.photographs));
    // The scalers reach down to a quarter: of a frame that isn't binned they show only a corner.
    if (app_.configuration == small_configuration) return;
    if (std::abs(it.photograph.brightness / preview.brightness - 1) > unlike)
        complain(camera, "a photograph unlike the preview",
                 "brightness " + rounded(it.photograph.brightness) + " beside " +
                     rounded(preview.brightness));
    if (std::max(std::abs(it.photograph.blue - preview.blue),
                 std::abs(it.photograph.red - preview.red)) > tinted)
        complain(camera, "a photograph with another tint",
                 "blue " + rounded(it.photograph.blue - preview.blue) + ", red " +
                     rounded(it.photograph.red - preview.red));
}

void Eye::judge_lights() {
    constexpr unsigned a_while = 100; // milliseconds
    const unsigned& pulses = app_.device.depth.projector.lasers.laser.pulses;
    const unsigned before = pulses;
    app_.device.pass(a_while);
    if (pulses != before)
        complaints_.note("the projector shines", std::to_string(pulses - before) + " pulses");
    for (const unsigned chip : {0u, 1u}) {
        const auto& flash = app_.device.system.cameras.flash(chip);
        for (const auto& [what, current] :
             {std::pair{"torch", flash.torch()}, {"flash", flash.armed()}})
            if (current.cool + current.warm > 0)
                complaints_.note(std::string(what) + " is on",
                                 rounded(current.cool + current.warm) + " mA");
    }
}

} // namespace camera::test
