#pragma once
// The register tables that load a mode.
//
// PLACEHOLDER: the vendor's tables are not at hand. These are made from the mode's own record,
// which gives geometry, timing and clocks. The rest of each table, the analogue tuning, is filler:
// zeros for registers without a meaning, so that loading a mode takes as long as it would.

#include "camera/common/HeapArray.h"
#include "camera/drivers/SENSOR/family/modes.h"
#include "camera/drivers/SENSOR/family/script.h"

namespace imx {

/// Pairs of register and value, as CImageSensor::sendSensorConfig takes them.
struct PairList {
    const unsigned short* pairs = nullptr;
    std::size_t count = 0;
};

class RegisterList {
  public:
    /// Makes `count` pairs of filler, which add() replaces from the front.
    explicit RegisterList(std::size_t count);
    /// PLACEHOLDER for a signed list: stand-ins for that many registers.
    RegisterList(unsigned first, std::size_t count);

    RegisterList& add(Script writes);
    /// Behind the filler.
    RegisterList& end_with(Script writes);
    /// The PLL's settings for that many pixels a second, from an input clock of 12 MHz.
    RegisterList& add_pixel_clock(std::uint32_t hz);

    std::size_t count() const { return count_; }
    const unsigned short* pairs() const { return pairs_.get(); }
    operator PairList() const { return {pairs(), count_}; }

  private:
    void put(std::size_t& place, Script writes);

    HeapArray<unsigned short> pairs_;
    std::size_t count_;
    std::size_t added_ = 0;
};

/// The exposure with which a mode starts, in lines; any frame is longer.
inline constexpr unsigned initial_exposure = 1000;

} // namespace imx

/// The tables of one kind of module and silicon: a common one, then one for the mode.
struct sSensorRegCfgPtrs {
    const imx::ModeTable* table;
    std::uint16_t commonCount;
    std::array<std::uint16_t, 10> modeCounts; ///< by register set; 0: there is none

    static constexpr sSensorRegCfgPtrs alike(const imx::ModeTable& table, std::uint16_t common,
                                             std::size_t sets, std::uint16_t each) {
        sSensorRegCfgPtrs result = {&table, common, {}};
        for (std::size_t set = 0; set < sets; ++set)
            result.modeCounts[set] = each;
        return result;
    }
    constexpr bool has(std::size_t set) const {
        return set < modeCounts.size() && modeCounts[set] != 0;
    }
};
