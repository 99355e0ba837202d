/*
 * Works out the distance between the lens's zero and the plane of the sensor by subtracting a
 * measured lens height from the image distance that belongs to it. Which record supplies the pair
 * depends on the version, the build and the option bit; the chart's case also overwrites both
 * focal lengths.
 */
#include "camera/drivers/FOCUS/position/older_focus.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/optics.h"

#include <algorithm>

namespace focus {

namespace {

constexpr std::uint8_t versions_with_a_chart[] = {10, 12, 22};

int offset_of(double image, float height) {
    // Millimetres of image less µm of height: 4.008 mm at 108 µm gives 3900 µm, stored as 998400.
    return arch::saturate<int>((1000 * image - height) * um);
}

/// Takes a lens that has the image of a chart there.
int focal_length(double image, double chart) {
    return image > 0 && chart > 0 ? arch::saturate<int>(q16 / (1 / image + 1 / chart)) : 0;
}

} // namespace

InfinityFocus infinity_focus(sApsCalData& data, const PositionModel& difference,
                             const TwoSensorModel& tables) {
    const bool byDifference = counts_difference(data);
    const auto by_tables = [&](float temperature) {
        return tables
            .Factory(
                {static_cast<float>(data.aps_W_ADC_PFL), static_cast<float>(data.aps_E_ADC_PFL)},
                temperature)
            .height;
    };
    const auto found = [&](int offset) {
        return byDifference ? InfinityFocus{data.EFL, offset, data.EFL_Temp_Delta}
                            : InfinityFocus{data.aps_EFL, offset, data.aps_EFL_Model_T};
    };

    const double image = byDifference ? data.SingleModulePFL : data.unnamed236[0];
    if (std::ranges::count(versions_with_a_chart, data.ProjectVersion) != 0 && image > 0) {
        // Both must be written before found runs, which reads the focal length from data; one
        // without an image or a chart distance becomes 0.
        data.EFL = focal_length(data.SingleModulePFL, data.PFL_chart_distance);
        data.aps_EFL = focal_length(data.unnamed236[0], data.ApsAuxFloat);
        const auto counts = static_cast<std::int16_t>(data.PFL_raw);
        return found(offset_of(image, byDifference
                                          ? difference.FactoryHeight(counts, data.PFL_Temp_Delta)
                                          : by_tables(data.aps_PFL_T)));
    }

    const double focal =
        (data.aps_EFL != 0 ? data.aps_EFL : difference.ModuleRow().focalLength * q16) / q16;
    // The image of infinity, which some modules tell.
    const double infinity = data.unnamed236[1] > 0 ? data.unnamed236[1] / q16 : focal;
    // Builds from 0x40 take the height from the tables, 0x30 has it ready, and the others average
    // over the charts.
    if (data.CameraBuild >= 0x40) return found(offset_of(infinity, by_tables(data.aps_PFL_temp)));
    if (data.CameraBuild == 0x30) return found(offset_of(infinity, data.PFL_zEstimate));
    return found(offset_by_charts(data, focal, std::size(data.AFCalDistance)));
}

} // namespace focus
