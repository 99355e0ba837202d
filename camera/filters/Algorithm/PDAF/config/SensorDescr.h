#pragma once
// Where a kind of sensor has its focus pixels, and one module's calibration of them: as much of
// both as the sensors' drivers use.

#include "camera/records/phase_detection.h"

namespace PDAF {

enum SensorID : std::uint32_t {
    ModB_IMX343_1x1HVC,
    ModA_IMX353_2x1HHC,
    ModD_VD56G0_1x1HV,
    ModE_IMX403_1x1HVD,
    ModC_IMX405_2x1HHC,
    ModA_IMX353_2x1HHC_Esko,
    ModF_IMX503_1x1HVD,
};

struct Grid {
    std::int32_t startX, startY;
    std::int32_t countX, countY;
    std::int32_t spacingX, spacingY;
};

struct FocusTuning {
    /// The largest window of the front end; 0: no limit.
    struct {
        std::int32_t sizeMaxX, sizeMaxY, sizeStep;
    } afeTuning[2];
};

struct SensorDescr {
    SensorID id;
    std::int32_t sizeX, sizeY; ///< of the pixel array
    Grid focusGrid;            ///< of the cells in which phase is measured
    std::int32_t focusPixelsPerCell;
    FocusTuning focusTuning;

    /// Null for an unknown sensor.
    static const SensorDescr* Get(SensorID id);
};

struct SensorUnit {
    std::int16_t maps[2741];

    static void Decode(const SensorDescr& descr, const std::uint8_t* gainData,
                       std::uint32_t gainSize, const std::uint8_t* xtalkData,
                       std::uint32_t xtalkSize, SensorUnit& unit);
};
static_assert(sizeof(SensorUnit) == 5482);

} // namespace PDAF
