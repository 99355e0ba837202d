/*
 * Fills the focus sensor's record from the parts that several block revisions share. Tables of
 * rows drive most of the reading: decode() takes each field from its offset in a block, and the
 * functions here choose the tables and the place they count from. The others derive values, such
 * as the chart distances and the inverse sensitivity. All write into the same record, so a later
 * step may replace what an earlier one stored.
 */
#include "camera/drivers/NVMParser/blocks/focus_sensor.h"

#include <algorithm>
#include <cmath>

namespace nvm::aps {

void set_identity(const Module& module, sApsCalData& record) {
    record.CameraProject = static_cast<std::uint8_t>(module.project);
    record.ProjectVersion = static_cast<std::uint8_t>(module.version);
    record.CameraBuild = static_cast<std::uint8_t>(module.build);
    record.ConfigNumber = static_cast<std::uint8_t>(module.config);
    record.IntegratorPlantCode = static_cast<std::uint8_t>(module.plant);
    record.ApsReservedWord = 0;
    record.ApsReservedLong = 0;
}

void set_chart_distances(sApsCalData& record) {
    std::ranges::copy(std::array{400.0f, 700.0f, 1000.0f, 1000.0f, 2000.0f}, record.AFCalDistance);
}

void set_measured_distances(const sExtSinglePair& pair, sApsCalData& record) {
    const struct {
        float nominal;
        double measured;
    } charts[] = {{400, pair.disChart400},
                  {700, pair.disChart700},
                  {1000, pair.disChart1000},
                  {2000, pair.disChart2000}};
    // The record must already hold distances, since these choose the chart. A chart matches within
    // a tenth of its nominal distance: 1050 takes the one of 1000, while 1500 is too far from both
    // 1000 and 2000 and stays as it is.
    for (float& distance : record.AFCalDistance) {
        const auto chart = std::ranges::find_if(charts, [distance](const auto& it) {
            return std::abs(distance - it.nominal) <= it.nominal / 10;
        });
        if (chart != std::end(charts)) distance = static_cast<float>(chart->measured);
    }
}

// The inverse is a division, so the sensitivity mustn't be zero.
void set_sensitivity(float sensitivity, sApsCalData& record) {
    record.vcmSensitivity = record.vcmSensitivityHighPrecision = sensitivity;
    record.vcmSensitivityInverse = 1 / sensitivity;
}

void read_interaction_set(Bytes set, Camera camera, sApsCalData& record) {
    static constexpr Row wide[] = {{0, f24, APS(ois_inter_c)}, {18, f24, APS(ois_inter_c_M)}};
    static constexpr Row tele[] = {{0, f24, APS(ois_inter_tele_c)},
                                   {18, f24, APS(ois_inter_tele_c_M)}};
    decode(camera == Camera::wide ? wide : tele, set, record);
}

// With the default gap the own set lies at bytes 12 to 47 and the other camera's at 48 to 83, so
// the block must reach that far.
void read_interaction(Bytes terms, Camera own, sApsCalData& record, std::size_t gap) {
    record.ois_inter_b1 = single(f24, terms, 0);
    record.ois_inter_b2 = single(f24, terms, 3);
    read_interaction_set(terms.from(gap), own, record);
    read_interaction_set(terms.from(gap + interaction_set_length),
                         own == Camera::wide ? Camera::tele : Camera::wide, record);
}

// The tables must be decoded before the coil rule is applied, as from_revision_6 brings the
// ApsSectionFlags that can forbid the exchange.
void read_revision_6(Bytes block, Bytes image, const Module& module, CoilRule rule,
                     sApsCalData& record) {
    for (const Layout layout : std::initializer_list<Layout>{
             lens, from_revision_3, chart_conditions, from_revision_5, from_revision_6})
        decode(layout, block, record);
    decode(coil, block.from(coil_place), record);

    if (rule.in_image) {
        constexpr std::size_t polynomial_in_image = 0x4C8;
        // The inverse keeps its value from the block. Taking off the offset of row 1, which is 3,
        // puts the polynomial at 0x4C8 and the sensitivity at 0x4C5 + 15 = 0x4D4.
        decode(Layout(coil).subspan(1), image.from(polynomial_in_image - coil[1].offset), record);
    } else if (rule.may_be_exchanged && module.is({.build = 0x30, .plant = 2}) &&
               !(record.ApsSectionFlags & sApsCalData::noSensitivitySwap)) {
        std::swap(record.vcmSensitivityInverse, record.vcmSensitivity);
        record.vcmSensitivityHighPrecision = record.vcmSensitivity;
    }
}

} // namespace nvm::aps
