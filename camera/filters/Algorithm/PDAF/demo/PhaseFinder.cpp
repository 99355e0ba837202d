/*
 * Drives a simulated camera whose focus pixels lead the lens, and watches whether the lens
 * arrives. The constructor prepares the board and the phase engine, lead_by_phase() switches the
 * feature on, and comes_to() then follows the lens frame by frame.
 */
#include "camera/filters/Algorithm/PDAF/demo/PhaseFinder.h"

#include "camera/records/focus/pdaf_result.h"
#include "chip/host/camera/phase_engine.h"

#include <cmath>
#include <cstdio>

namespace camera::demo {

PhaseFinder::PhaseFinder(chip::CameraSystem& system, std::uint16_t channel)
    : Viewfinder(system, channel), system_(system) {
    system.board.show_focus_pixels();
    chip::serve_phase_engine(system.camera.rpc());
}

// The commands run in order, and the first that fails ends the chain.
bool PhaseFinder::use_focus_pixels() {
    constexpr std::uint32_t correct_and_collect = 0x7E;
    return tell<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>({.value = correct_and_collect}) &&
           tell<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>({.value = {1}}) &&
           focus({.focusPixelsEnable = 1, .id = 1});
}

bool PhaseFinder::lead_by_phase(bool with_help) {
    constexpr std::uint32_t calls = 1;
    constexpr unsigned second = 32; // frames; the firmware looks once a second who helps
    const std::uint32_t offered = with_help ? chip::phase_engine_offered : 0;
    return bool{system_.camera.ask<CISP_CMD_RPC_ENABLE>({.enable = calls | offered})} &&
           use_focus_pixels() && pass(second);
}

// Four positions either way count as sharp: for 83.6 that is 80 to 87.
bool PhaseFinder::is_sharp(float metres) const {
    return std::abs(section.lensPosition - position_for(metres)) <= 4;
}

bool PhaseFinder::comes_to(float metres, unsigned most) {
    constexpr unsigned rest = 6;
    path.clear();
    searched = without_data = false;
    unsigned there = 0;
    // The lens must stay sharp for six frames in a row; one miss starts the count again. The extra
    // frames let a lens that arrives at the limit finish its rest: with `most` 30, up to 36 frames
    // pass.
    for (unsigned frame = 0; frame < most + rest && there < rest; ++frame) {
        if (!pass(1)) return false;
        there = is_sharp(metres) ? there + 1 : 0;
        const auto activity = eAFActivity{section.activity};
        // Both flags accumulate, so a single frame is enough to set them until the next call.
        searched |= activity == AF_ACTIVITY_ONE_SHOT || activity == AF_ACTIVITY_TRACKING;
        without_data |= section.pdafState == std::uint32_t(PDAF::Status::NO_DATA);
    }
    std::printf("  to %.0f:", position_for(metres));
    for (const int position : path)
        std::printf(" %d", position);
    std::printf("%s\n", searched ? ", with a search" : "");
    return there == rest;
}

} // namespace camera::demo
