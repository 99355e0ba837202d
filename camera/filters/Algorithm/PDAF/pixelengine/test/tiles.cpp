// Prints what the engine finds in some pictures: both processors must agree.

#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/test/Pairs.h"

#include <cstdio>

using namespace PDAF;
using namespace PDAF::test;

// Writes one line for the plain code and one for the vectors for each sensor, from the same
// picture with a shift of 4. The exit code is 0 whatever the tiles say, so the verdict comes from
// comparing the printed text.
int main() {
    const Noise noise(300, 40);
    for (const SensorDescr* const descr :
         {&SENSORDESCR_ModB_IMX343_1X1HVC, &SENSORDESCR_ModA_IMX353_2X1HHC,
          &SENSORDESCR_ModE_IMX403_1X1HVD}) {
        const Grid& grid = descr->focusGrid;
        const Rect part = {{grid.startX + 1200, grid.startY + 800}, {480, 320}};
        const Slice slice = expose(*descr, part, part, 4, noise);
        for (const bool vectors : {false, true}) {
            std::printf("sensor %u, %s:", unsigned{descr->id}, vectors ? "vectors" : "plain");
            const Measurement tiles = measure(*descr, {&slice, 1}, part, {.vectors = vectors});
            for (int t = 0; t < tiles.tiles; ++t) {
                const auto& [mixed, profiles] = tiles[t].measures;
                // Two decimals can hide smaller differences in the floats, while confidence and
                // flags are printed exactly.
                std::printf(" %.2f/%.2f/%u/%x", mixed.defocus, profiles.defocus, mixed.confidence,
                            mixed.flags);
            }
            std::printf("\n");
        }
    }
    return 0;
}
