#pragma once
// How much of the lens's loss of light is made up for: less in the dark, where that would raise the
// noise in the corners.

#include "camera/records/pipeline/shading_grid.h"
#include "camera/records/tuning.h"

enum eLSModulationMode : std::uint32_t { LS_MODULATION_BY_TABLES, LS_MODULATION_BUILT_IN };

/// What the shading needs of a frame. The defaults are those of a bright scene.
struct sLsConfigMeta {
    std::uint16_t gains[3] = {256, 256, 256};
    std::uint16_t lux = 1000;
    std::uint32_t brightness = 180;
    std::uint16_t awbStable = 1;
    bool bracketingCapture = false;
    bool first = false; ///< of its stream
    sBTRect crop = {};
};

namespace lsc {

class Modulation {
  public:
    static constexpr std::uint32_t bright = 110; ///< and anything above counts as this

    /// False, and nothing changes: a table has too few or too many entries. The second may be null.
    bool SetTables(const sLSCModulationTable& table, const sLSCLuxModulationTable* luxTable);
    /// Moves the state's brightness and strengths on by a frame; a replay keeps those that it has.
    /// False: nothing modulates, or the host has set the strength.
    bool Step(const sLsConfigMeta& frame, bool replay, eLSModulationMode mode, bool print,
              sLSCState& state);

    bool enabled = true, suspended = false;
    bool manual = false;
    std::uint32_t manualStrength = LSC_FULL_STRENGTH;

  private:
    std::uint32_t Follow(const sLsConfigMeta& frame, std::uint32_t before, sLSCState& state) const;

    sLSCModulationTable table_ = {2, 128, {bright, 0}, {LSC_FULL_STRENGTH, LSC_FULL_STRENGTH}};
    sLSCLuxModulationTable luxTable_ = {};
    std::uint8_t bracketHold_ = 0; ///< frames, from that of the bracket on
};

} // namespace lsc
