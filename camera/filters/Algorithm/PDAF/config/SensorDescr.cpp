/*
 * Looks up a sensor's description by its id and checks it on each lookup. The checks cover the
 * focus pixel patterns, the grid of cells, and the tile and window sizes, which must be whole
 * numbers of cells. The grid's spacings are checked to be positive before they serve as divisors.
 */
#include "camera/records/focus_pixels/SensorDescr.h"

#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "pellum/check.h"

namespace PDAF {

const SensorDescr* SensorDescr::Get(SensorID id) {
    if (id >= SENSOR_IDS) return nullptr;
    sensors[id]->validate();
    return sensors[id];
}

void SensorDescr::validate() const {
    for (const FocusPattern& pattern : this->focusLayout) {
        PELLUM_CHECK(ASSERT, pattern.grid.spacingX > 0);
        PELLUM_CHECK(ASSERT, pattern.grid.spacingY > 0);
        PELLUM_CHECK(ASSERT, pattern.grid.countX > 0);
        PELLUM_CHECK(ASSERT, pattern.grid.countY > 0);
        PELLUM_CHECK(ASSERT, pattern.grid.startX >= 0);
        PELLUM_CHECK(ASSERT, pattern.grid.startX < this->sizeX);
        PELLUM_CHECK(ASSERT, pattern.grid.startY >= 0);
        PELLUM_CHECK(ASSERT, pattern.grid.startY < this->sizeY);
        // What counts is the last point, not a whole spacing beyond it: start 4, spacing 32 and
        // 100 points end at 3172, which must be below sizeX.
        PELLUM_CHECK(ASSERT,
                     pattern.grid.startX + pattern.grid.spacingX * (pattern.grid.countX - 1) <
                         this->sizeX);
        PELLUM_CHECK(ASSERT,
                     pattern.grid.startY + pattern.grid.spacingY * (pattern.grid.countY - 1) <
                         this->sizeY);
    }
    PELLUM_CHECK(ASSERT, this->focusGrid.spacingX > 0);
    PELLUM_CHECK(ASSERT, this->focusGrid.spacingY > 0);
    // A cell lies between two neighbouring points, so fewer than two on an axis enclose none.
    PELLUM_CHECK(ASSERT, this->focusGrid.countX > 1);
    PELLUM_CHECK(ASSERT, this->focusGrid.countY > 1);
    PELLUM_CHECK(ASSERT, this->focusGrid.startX >= 0);
    PELLUM_CHECK(ASSERT, this->focusGrid.startX < this->sizeX);
    PELLUM_CHECK(ASSERT, this->focusGrid.startY >= 0);
    PELLUM_CHECK(ASSERT, this->focusGrid.startY < this->sizeY);
    // Its last point may lie on the edge.
    PELLUM_CHECK(ASSERT,
                 this->focusGrid.startX + this->focusGrid.spacingX * (this->focusGrid.countX - 1) <=
                     this->sizeX);
    PELLUM_CHECK(ASSERT,
                 this->focusGrid.startY + this->focusGrid.spacingY * (this->focusGrid.countY - 1) <=
                     this->sizeY);
    // Both even means that each column of the grid has an even x.
    PELLUM_CHECK(ASSERT, (this->focusGrid.startX % 2) == 0);
    PELLUM_CHECK(ASSERT, (this->focusGrid.spacingX % 2) == 0);

    // With a spacing of 8, a tile width of 64 is 8 cells; 60 would fail.
    PELLUM_CHECK(ASSERT, (this->focusTuning.tileSizeX % this->focusGrid.spacingX) == 0);
    PELLUM_CHECK(ASSERT, (this->focusTuning.tileSizeY % this->focusGrid.spacingY) == 0);

    PELLUM_CHECK_TEXT(ASSERT, "false", this->arrangement <= 3);
    PELLUM_CHECK(ASSERT, this->focusGrid.spacingX == 8);
    // Arrangement 3 has cells of 8x4, the others of 8x8.
    if (this->arrangement == 3)
        PELLUM_CHECK(ASSERT, this->focusGrid.spacingY == 4);
    else
        PELLUM_CHECK(ASSERT, this->focusGrid.spacingY == 8);

    for (const auto& afeTuning : this->focusTuning.afeTuning) {
        // A limit of 0, which stands for none, passes too.
        PELLUM_CHECK(ASSERT, afeTuning.sizeMaxX % this->focusGrid.spacingX == 0);
        PELLUM_CHECK(ASSERT, afeTuning.sizeMaxY % this->focusGrid.spacingY == 0);
    }
}

} // namespace PDAF
