// The records as text, for whoever debugs a module.

#include "camera/records/focus_pixels/SensorDescr.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>
#include <span>

namespace PDAF {
namespace {

// Writes a sensor's record and a module's decoded maps to the log, one short line at a time. Both
// log methods start a fresh Line for each statement: the constructor puts the channel and kind in
// front, add and values append to the buffer, and the destructor prints the whole. The name tables
// are indexed by enumerator, so their order has to follow that of the enumerators.
constexpr const char* type_names[] = {"H0", "H1", "V0", "V1"};
constexpr const char* direction_names[] = {"ABOVE", "LEFT", "RIGHT", "BELOW"};

/// One line, which begins with the channel and the record's kind.
class Line {
  public:
    Line(std::size_t channel, const char* tag) { add("CH%zu %-11s ", channel, tag); }
    ~Line() { CLogger::Print("%s\n", text_); }

    template <typename... Arguments>
    Line& add(const char* format, Arguments... arguments) {
        used_ += std::snprintf(text_ + used_, sizeof(text_) - used_, format, arguments...);
        return *this;
    }
    void values(const char* format, std::span<const std::int16_t> values) {
        for (const std::int16_t value : values)
            add(format, value);
    }

  private:
    // The longest rows fit: 17 gains of up to four digits make 16 + 3 + 17 * 5 = 104 characters on
    // a one-digit channel.
    char text_[192];
    std::size_t used_ = 0;
};

} // namespace

void SensorDescr::log(std::size_t channel) const {
    constexpr const char* names[] = {
        "ModB_IMX343_1x1HVC", "ModA_IMX353_2x1HHC",      "ModD_VD56G0_1x1HV", "ModE_IMX403_1x1HVD",
        "ModC_IMX405_2x1HHC", "ModA_IMX353_2x1HHC_Esko", "ModF_IMX503_1x1HVD"};
    // The Line is returned without a copy, so its destructor runs once for each call and prints
    // when the calling statement ends.
    const auto line = [channel] { return Line(channel, "SENSORDESCR"); };
    line().add("id: %s", id < SENSOR_IDS ? names[id] : "UNKNOWN");
    line().add("sizeX: %5d", sizeX);
    line().add("sizeY: %5d", sizeY);
    line().add("focusLayout:");
    for (int k = 0; k < focusLayout.count; ++k) {
        const auto& [type, grid] = focusLayout.patterns[k];
        // Has to come before the line that reads type_names[type], which has entries only below
        // PIXEL_TYPES.
        PELLUM_CHECK_TEXT(ASSERT, "false", type < PIXEL_TYPES);
        line().add("%02d: [%s] @ (%4d, %4d), %4d x %4d, [%2d, %2d]", k, type_names[type],
                   grid.startX, grid.startY, grid.countX, grid.countY, grid.spacingX,
                   grid.spacingY);
    }
    line().add("focusGrid: (%4d, %4d), %4d x %4d, [%2d, %2d]", focusGrid.startX, focusGrid.startY,
               focusGrid.countX, focusGrid.countY, focusGrid.spacingX, focusGrid.spacingY);
    for (int type = 0; type < PIXEL_TYPES; ++type)
        for (const bool vertical : {false, true}) {
            line().add("focusModel.ois%s[%s]:", vertical ? "Y" : "X", type_names[type]);
            const FocusModel& model = focusModel[type];
            for (int r = 0; r < 17; ++r) {
                const std::span<const std::int16_t> row = (vertical ? model.oisY : model.oisX)[r];
                // Twelve values go on the numbered line, the rest of the row on one marked with
                // dashes; a row needs at least twelve.
                line().add("%02d: ", r).values(" %+6d", row.first(12));
                line().add("--: ").values(" %+6d", row.subspan(12));
            }
        }
}

void SensorUnit::log(std::size_t channel) const {
    const auto line = [channel] { return Line(channel, "SENSORUNIT"); };
    // Takes maps of either size, as the row count comes from the map itself: 17 rows of gains, 9
    // of crosstalk.
    const auto rows = [&](const auto& map, const char* format) {
        int r = 0;
        for (const auto& row : map)
            line().add("%02d:", r++).values(format, row);
    };
    for (int type = 0; type < PIXEL_TYPES; ++type) {
        line().add("nvm.gain[%s]:", type_names[type]);
        rows(nvm.gain[type], " %4d");
    }
    for (int type = 0; type < PIXEL_TYPES; ++type)
        for (int direction = 0; direction < XTALK_DIRECTIONS; ++direction) {
            line().add("nvm.xtalk[%s][%s]:", type_names[type], direction_names[direction]);
            rows(nvm.xtalk[type][direction], " %+4d");
        }
}

} // namespace PDAF
