/*
 * Puts a scene before the device, lets its cameras settle, and writes what their pictures, lenses
 * and lights then show into a Sight under names that begin with the caller's words. While it lives
 * it holds the device's on_frame and on_still, which gather the latest colours and the counts in
 * seen_ as simulated time passes. look() and look_at_flash() arrange the scene, order what they
 * need, let time go by and then note the results. look_for_light() changes nothing and only
 * measures what shines.
 */
#include "camera/test/histories/Onlooker.h"

#include "camera/records/host/sections_3a.h"
#include "camera/test/histories/acts.h"

namespace camera::test {

namespace {

// Averages a grid of points instead of the whole picture: at 528 by 378 these are 24 * 21 = 504
// points. Width and height must both exceed 4, or there is no point to divide by.
std::array<double, 3> colour_of(const chip::PreviewStream::Picture& it) {
    std::array<double, 3> sums = {};
    unsigned count = 0;
    for (std::uint32_t y = 4; y < it.height; y += 18)
        for (std::uint32_t x = 4; x < it.width; x += 22, ++count)
            for (std::size_t part = 0; part < sums.size(); ++part)
                sums[part] += it.ycc(x, y)[part];
    for (double& sum : sums)
        sum /= count;
    return sums;
}

double total(const chip::FlashChip::Currents& it) { return it.cool + it.warm; }

} // namespace

// It takes both callbacks for itself, and the destructor empties them, so a device can have one
// onlooker at a time.
Onlooker::Onlooker(Device& device, Sight& sight) : device_(device), sight_(sight) {
    device.on_frame = [this](std::uint16_t from, const Device::Frame& it) { take(from, it); };
    device.on_still = [this](std::uint16_t from, const Device::Frame& it) {
        ++seen_[from].photographs;
        seen_[from].photograph = colour_of(*it.picture);
    };
}
Onlooker::~Onlooker() { device_.on_frame = device_.on_still = nullptr; }

void Onlooker::look(const std::string& when) {
    // In milliseconds: the front camera has half as many frames to find its exposure.
    const unsigned settled = device_.runs(front) ? 1000 : 500;
    chip::Scene& scene = device_.system.board.scene();
    device_.show_the_usual();
    // Every other look, beginning with the first, has a quarter of the light and a nearer wall, so
    // that exposure and focus have something to do each time. The usual scene is restored just
    // before, so the quarters don't multiply.
    if (looks_++ % 2 == 0) {
        scene.light.lux /= 4;
        // The search without the host's own statistics has steps of some dioptres, and these are
        // near one of them.
        scene.surfaces = chip::subjects::wall(0.15f) + chip::subjects::colour_chart(0.14f);
    }
    // Cleared before the search for focus, while seen_ is cleared only after the settling. So
    // nearest_ covers the whole search, and the frames and colours come from the settled cameras.
    nearest_ = {};
    for (const std::uint16_t channel : {wide, tele})
        if (device_.runs(channel)) tell<CISP_CMD_CH_AF_ONE_SHOT>(device_, channel);
    device_.pass(settled);
    seen_ = {};
    // The order comes before note_light(), for the photographs and the counted frames arrive while
    // that lets its window pass. note_camera() has to follow both.
    take_photographs();
    note_light(when);
    for (std::uint16_t channel = 0; channel < cameras; ++channel)
        if (device_.runs(channel))
            note_camera(when + ": " + camera_names[channel] + "'s ", channel);
}

void Onlooker::take_photographs() {
    const bool isPair = device_.runs(wide) && device_.runs(tele);
    sCIspCmdChTimeMachineCaptureNow record = {.retain = 1, .mode = 2};
    // With wide and tele the order goes out once, through wide, for a mask of both channels. The
    // loop below therefore leaves tele out; a second order would ask for the pair again.
    if (isPair) record.header.dest = {.chBitMask = 1 << wide | 1 << tele, .group = 1};
    for (const std::uint16_t channel : {wide, tele, front})
        if (device_.runs(channel) && !(isPair && channel == tele))
            tell<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(device_, channel, record);
}

void Onlooker::look_at_flash(const std::string& when, std::uint16_t channel) {
    constexpr unsigned patience = 1500, step = 20; // milliseconds
    device_.show_the_usual();
    device_.system.board.scene().light.lux = 5;
    device_.pass(patience / 3);
    // Cleared after the half second in the dark, so that an earlier photograph can't end the wait
    // below. If none comes within 1500 milliseconds, the brightness is noted as 0.
    Seen& it = seen_[channel] = {};
    tell<CISP_CMD_CH_AE_STROBE_PARAM_SET>(device_, channel, {.delay = 40, .maxLoad = 0x10000});
    for (unsigned waited = 0; waited < patience && it.photographs == 0; waited += step)
        device_.pass(step);
    note_measured(sight_, when + ": brightness of a photograph with flash", it.photograph[0], 20);
}

void Onlooker::look_for_light(const std::string& when) {
    constexpr unsigned last_frames = 200; // milliseconds
    // Frames under way when the light was last wanted may still shine, and they must not count in
    // the window that follows.
    device_.pass(last_frames);
    note_light(when);
}

void Onlooker::note_light(const std::string& when) {
    // Pulses are counted as a difference over the window, since the counter runs on from before.
    // Torch and flash are read once, at its end, as the sum of cool and warm over both flash
    // chips.
    const unsigned before = device_.depth.projector.lasers.laser.pulses;
    device_.pass(window);
    note_measured(sight_, when + ": infrared's pulses",
                  device_.depth.projector.lasers.laser.pulses - before, 2);
    double torch = 0, armed = 0;
    for (const unsigned chip : {0u, 1u}) {
        torch += total(device_.system.cameras.flash(chip).torch());
        armed += total(device_.system.cameras.flash(chip).armed());
    }
    sight_[when + ": torch"] = std::to_string(std::lround(torch));
    sight_[when + ": flash"] = std::to_string(std::lround(armed));
}

void Onlooker::note_camera(const std::string& name, std::uint16_t channel) {
    constexpr double darker = 14, tinted = 6, moved = 0.3; // dioptres
    const auto note_colour = [&](const std::string& what, const std::array<double, 3>& colour) {
        note_measured(sight_, name + what + " brightness", colour[0], darker);
        note_measured(sight_, name + what + " blue", colour[1], tinted);
        note_measured(sight_, name + what + " red", colour[2], tinted);
    };
    const Seen& it = seen_[channel];
    note_measured(sight_, name + "frames", it.frames, 2);
    // Without frames there is nothing to compare, so the other names are left out rather than
    // noted as zeros.
    if (it.frames == 0) return;
    if (channel == infrared) return note_measured(sight_, name + "exposure", it.exposure, 0.4);
    note_colour("picture's", it.colour);
    // Written as an exact number: one photograph more or less is a difference, however small.
    sight_[name + "photographs"] = std::to_string(it.photographs);
    if (it.photographs != 0) note_colour("photograph's", it.photograph);
    note_measured(sight_, name + "lens at its nearest", nearest_[channel], moved);
    // The tele camera's view has no texture that such coarse pictures show: it ends anywhere.
    if (channel == wide) note_measured(sight_, name + "lens", lens_of(channel), moved);
}

double Onlooker::lens_of(std::uint16_t channel) const {
    const std::uint64_t now = device_.machine.now();
    // A camera without a movable lens gives 0, which leaves nearest_ at its start. The time asked
    // for is the last 24,000 ticks, a millisecond at 24 million a second.
    const auto* const lens = device_.system.board.scene().optics[channel].lens;
    return lens != nullptr ? lens->dioptres(now - 24'000, now) : 0;
}

void Onlooker::take(std::uint16_t channel, const Device::Frame& frame) {
    Seen& it = seen_[channel];
    ++it.frames;
    // The lens is read once a frame, so this is the nearest place at a frame's arrival and not
    // between two.
    nearest_[channel] = std::max(nearest_[channel], lens_of(channel));
    if (frame.picture != nullptr) it.colour = colour_of(*frame.picture);
    const HostBlock block(frame.metadata.data(), frame.metadata.size());
    // Exposure time and gains are multiplied and put on a scale where doubling adds 1: a product
    // of 1024 gives 10. Anything below 1 counts as 1, so the logarithm isn't negative. A frame
    // without this section leaves the value as it was.
    if (const auto* const ae = block.section<sCIspMetaDataSharedAE>())
        it.exposure = std::max(it.exposure,
                               std::log2(std::max(1., ae->exposureTime / 65536. * ae->gainAnalog *
                                                          ae->gainSensor * ae->gainDigi)));
}

} // namespace camera::test
