// camera-phase IMAGE: a card before the camera, and for each tile of the picture by how many
// positions the lens is off.

#include "camera/filters/Algorithm/PDAF/demo/PhaseViewer.h"
#include "chip/monitor/core.h"

#include <cmath>
#include <cstdio>

namespace {

using camera::demo::PhaseViewer;

// A tile without a valid measure prints as a dot of the same width, so the columns stay aligned.
void print_tiles(const PhaseViewer& viewer) {
    for (int row = 0; row < PhaseViewer::rows; ++row) {
        std::printf("   ");
        for (int column = 0; column < PhaseViewer::columns; ++column)
            if (const auto defocus = viewer.defocus(column, row))
                std::printf(" %+5.0f", *defocus);
            else
                std::printf("     .");
        std::printf("\n");
    }
}

// Compares the tiles' median with the distance the lens really has to go; a positive one leads to
// higher positions. The tiles are printed before a missing median ends the check, so a failure can
// still be seen.
bool look(PhaseViewer& viewer, double sharp, std::uint8_t position) {
    if (!viewer.move_lens(position) || !viewer.measure()) return false;
    const double way = sharp - position;
    const auto median = viewer.median();
    std::printf("\nAt position %u the lens is %+.0f off. The tiles say:\n", position, way);
    print_tiles(viewer);
    if (!median) return false;
    std::printf("    median %+.0f\n", *median);
    // Far from the middle a fifth of the way is allowed, elsewhere 5 positions. If the card is
    // sharp at 85, position 0 may be wrong by 17.
    const bool far = position < 40 || position > 120;
    return std::abs(*median - way) <= (far ? std::abs(way) / 5 : 5);
}

} // namespace

// Returns 2 without a loadable image, 1 when a step or a reading fails, and otherwise 0.
int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0));
    if (!system.boot()) return 1;
    PhaseViewer viewer(system);
    constexpr float near = 0.3f;
    viewer.show_card(near);
    if (!system.camera.start(1 << PhaseViewer::wide) || !viewer.start()) return 1;
    const double sharp = viewer.position_for(near);
    std::printf("A card is 30 cm away: it is sharp at position %.0f.\n", sharp);
    bool good = true;
    // `&=` doesn't short-circuit, so the remaining positions are still tried and printed after a
    // bad one.
    for (const std::uint8_t position : {0, 40, 80, 90, 120, 160})
        good &= look(viewer, sharp, position);
    return viewer.stop() && good ? 0 : 1;
}
