#pragma once
// Where a kind of sensor has its focus pixels, and how phase is detected with them.

#include "camera/records/focus_pixels/FocusTuning.h"
#include "camera/records/focus_pixels/SensorUnit.h"
#include "camera/records/focus_pixels/geometry.h"

#include <cstddef>

namespace PDAF {

/// The module's design, the sensor, and the kind of its focus pixels.
enum SensorID : std::uint32_t {
    ModB_IMX343_1x1HVC,
    ModA_IMX353_2x1HHC,
    ModD_VD56G0_1x1HV,
    ModE_IMX403_1x1HVD,
    ModC_IMX405_2x1HHC,
    ModA_IMX353_2x1HHC_Esko,
    ModF_IMX503_1x1HVD,
    SENSOR_IDS
};

/// How the gains of one kind of focus pixel change.
struct FocusModel {
    std::int16_t oisX[17][17], oisY[17][17]; ///< with the stabiliser's shift
    std::int16_t lensGain[17][17];           ///< with focus
    std::int16_t lensRef;                    ///< the focus distance at which it doesn't
};

struct SensorDescr {
    SensorID id;
    std::int32_t sizeX, sizeY; ///< of the pixel array
    FocusLayout focusLayout;
    Grid focusGrid; ///< of the cells in which phase is measured
    std::int32_t focusPixelsPerCell;
    std::uint32_t arrangement; ///< which of the pixel engine's four layouts its cells have
    FocusDistanceModel focusDistanceModel[3] = {}; ///< by how the actuator is run
    FocusModel focusModel[PIXEL_TYPES] = {};
    float defocusConversion[4]; ///< a phase of no defocus, then factors from phase to positions
    FocusTuning focusTuning;
    std::int32_t focusMapSizeX = 0, focusMapSizeY = 0; ///< 0: it has none
    std::int32_t focusMapType = 0;
    std::int16_t focusMapChunks;

    /// Null for an unknown sensor.
    static const SensorDescr* Get(SensorID id);
    /// Stops the firmware at the first rule that the record breaks.
    void validate() const;
    void log(std::size_t channel) const;
};

} // namespace PDAF
