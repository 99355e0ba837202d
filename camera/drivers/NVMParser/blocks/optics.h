#pragma once
// The distortion and extrinsic blocks of header revision 1, and what later ones have in common.

#include "camera/drivers/NVMParser/layout/fields.h"
#include "pellum/objects/CObject.h"

#include <array>

namespace nvm {

/// A chart's rows count from the block's start, for the first chart. The next chart's field lies
/// `step` bytes further.
struct ChartRow {
    Row row;
    std::uint8_t step;
};

struct DistortionLayout {
    std::uint32_t version;
    std::array<Layout, 3> parts;
    std::span<const ChartRow> chart;
    unsigned charts; ///< with four, the one of 1500 mm is missing

    std::size_t length() const;
};
extern const DistortionLayout distortion_v1, distortion_v2, distortion_v5;

void ParseDistChartData(std::span<const ChartRow> rows, Bytes block, sDistortionChartC3& chart,
                        unsigned index);
void ParseDistCalData(const DistortionLayout& layout, Bytes block, sDistortionCalData& record);

/// What the focus sensor's record takes from a distortion block of revision 2 or 5.
void read_focus_from_distortion(Bytes block, sApsCalData& record);
/// And from one of revision 5 alone.
void read_focus_from_distortion_v5(Bytes block, sApsCalData& record);
/// The focal length's change with temperature, which is right there only in project 25's
/// version 14.
inline constexpr Row focal_drift_from_distortion[] = {{405, f24, APS(EFL_Model_Temp_COE)}};
inline constexpr Encoding f32_q16 = f32.times(65536);

inline constexpr Row extrinsic_v1[] = {{2, f24, EXTRINSIC(single.transX)}};
inline constexpr Row extrinsic_v2[] = {
    {2, f24, EXTRINSIC(single.transX).run(6)},
    {20, f24, EXTRINSIC(single.disChart400).run(3)},
    {29, f24, EXTRINSIC(single.disChart2000)},
    {32, f16, EXTRINSIC(single.errEuclideanMean).run(6)},
    {44, f24, EXTRINSIC(single.wideDEFLdt)},
    {47, f24, EXTRINSIC(single.teleDEFLdt)},
    {50, f32, EXTRINSIC(single.wideTempCorrectedEFL)},
    {54, f16, EXTRINSIC(single.wideTempCorrectedTemp)},
    {56, f32, EXTRINSIC(single.teleTempCorrectedEFL)},
    {60, f16, EXTRINSIC(single.teleTempCorrectedTemp)},
    {62, f16, EXTRINSIC(single.refTemp)},
    {64, f32, EXTRINSIC(single.wideAPSEFL)},
    {68, f32, EXTRINSIC(single.teleAPSEFL)},
    {72, f32, EXTRINSIC(single.wideAPSOffset)},
    {76, f32, EXTRINSIC(single.teleAPSOffset)},
};

// From header revision 2 on.

/// Coordinate model 1 counts X the other way.
void read_distortion_h2(Bytes block, std::uint8_t coordinate_model, sDistortionCalData& record);

/// The poses of two pairs of cameras; where a block has terms for the focal length's drift.
struct PosePairs {
    bool has_pair[2];
    std::uint8_t drift, reference_temperature;
};
inline constexpr PosePairs pose_pairs_h3 = {{true, true}, 51, 60};
inline constexpr std::size_t coordinate_model_at = 11;
constexpr std::size_t length_of(const PosePairs& layout) {
    return layout.reference_temperature + f16.bytes;
}
void read_pose_pairs(const CObject& owner, Bytes block, const PosePairs& layout,
                     sExtBaseCalData& record);
inline constexpr Row focal_drift[] = {
    {0, f24, EXTRINSIC(dual.DEFLdt)},
    {3, f32, EXTRINSIC(dual.tempCorrectedEFL)},
    {7, f16, EXTRINSIC(dual.tempCorrectedTemp)},
};

} // namespace nvm
