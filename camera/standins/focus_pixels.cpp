// Until there is phase detection, no sensor has focus pixels.

#include "camera/filters/Algorithm/PDAF/config/SensorDescr.h"
#include "camera/records/focus_pixel_settings.h"

#include <algorithm>
#include <iterator>

namespace PDAF {

const SensorDescr* SensorDescr::Get(SensorID id) {
    constexpr Grid no_cells = {0, 0, 0, 0, 8, 8};
    static constexpr SensorDescr known[] = {{ModB_IMX343_1x1HVC, 4224, 3024, no_cells, 0, {}},
                                            {ModA_IMX353_2x1HHC, 4224, 3024, no_cells, 0, {}}};
    return id < std::size(known) ? &known[id] : nullptr;
}

void SensorUnit::Decode(const SensorDescr&, const std::uint8_t*, std::uint32_t, const std::uint8_t*,
                        std::uint32_t, SensorUnit& unit) {
    std::ranges::fill(unit.maps, 0);
}

void ISP::PDP::Gen(const Sensor&, const Input&) {
    *this = {};
    control = 1;
}

void ISP::PDC::Gen(const Sensor&, const Input&) { *this = {}; }

} // namespace PDAF
