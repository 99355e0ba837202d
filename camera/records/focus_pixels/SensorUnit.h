#pragma once
// What the factory has measured of one module's focus pixels.

#include <cstddef>
#include <cstdint>

namespace PDAF {

struct SensorDescr;

/// The neighbour from which light leaks into a focus pixel.
enum XtalkDirection : std::uint32_t { ABOVE, LEFT, RIGHT, BELOW };
inline constexpr int XTALK_DIRECTIONS = 4;

/// Maps that span the whole sensor, row by row. One that the module doesn't have is all zeros.
struct SensorUnit {
    struct {
        std::int16_t gain[4][17][17];   ///< for each PixelType
        std::int16_t xtalk[4][4][9][9]; ///< for each PixelType and XtalkDirection
    } nvm;
    std::int16_t scratch[17][17];

    /// Unpacks the two blocks of the module's memory. False: one of them is missing or too short,
    /// and `unit` is all zeros.
    static bool Decode(const SensorDescr& descr, const std::uint8_t* gainData,
                       std::uint32_t gainSize, const std::uint8_t* xtalkData,
                       std::uint32_t xtalkSize, SensorUnit& unit);
    void log(std::size_t channel) const;
};
static_assert(sizeof(SensorUnit) == 5482);

} // namespace PDAF
