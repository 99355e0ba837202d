// Gains that make focus pixels look like the others.

#include "camera/filters/Algorithm/PDAF/isp/words.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/focus_pixels/settings.h"
#include "pellum/check.h"

#include <iterator>

namespace PDAF::ISP {
namespace {

// Turns calibrated gains into a table of four banks of 17 by 17 points, and describes where the
// patterns of focus pixels lie. Gen() crops the sensor's layout to the window, assign() settles
// which bank each pattern uses, and then the grids are binned and sorted. The slots carry what
// each bank holds from assign() to gain_now(), which adapts a point's gain to focus distance, lens
// shift and the share in a binned pixel.
constexpr int points = 17 * 17, none = -1;

/// One gain bank: a type of pixel, and its share of the binned pixel that it is part of.
struct Slot {
    // den is the share of the bin's other pixels, not the total: 2 by 2 binning gives 1 and 3, no
    // binning 1 and 0.
    int type = none, num = 0, den = 0;
    bool operator==(const Slot&) const = default;
};

/// A sensor that bins with weights gives each focus pixel a share that depends on its place.
/// Pixels of one type with two shares take the bank of the other pair's, too.
int choose(const Slot (&slots)[4], const Slot& content) {
    constexpr int partner[] = {2, 3, 0, 1};
    int selected = none;
    // The type's own bank comes last, so it wins when both can be taken.
    for (const int slot : {partner[content.type], content.type})
        if (slots[slot].type == none || slots[slot] == content) selected = slot;
    // Fails when both banks already hold something else, as with a third share of one type.
    PELLUM_CHECK(ASSERT, selected != -1);
    return selected;
}

void assign(const PDP::Input& input, FocusLayout& layout, Slot (&slots)[4]) {
    for (int i = 0; i < layout.count; ++i) {
        auto& [type, grid] = layout.patterns[i];
        if (input.weightedBinning == 0) {
            slots[type] = {int(type), 1, input.binningX * input.binningY - 1};
            continue;
        }
        PELLUM_CHECK(ASSERT, input.binningX == 2);
        PELLUM_CHECK(ASSERT, input.binningY == 2);
        // Starts of 0 and 3 within four pixels weigh 3, those of 1 and 2 weigh 1, so a share is 9,
        // 3 or 1 of 16.
        const auto outer = [](int start) { return (start % 4) % 3 == 0; };
        const int share = (outer(grid.startX) ? 3 : 1) * (outer(grid.startY) ? 3 : 1);
        const Slot content = {int(type), share, 16 - share};
        const int selected = choose(slots, content);
        slots[selected] = content;
        // From here on the pattern's type is a bank number. The type that picks the calibration
        // survives only in the slot.
        type = static_cast<PixelType>(selected);
    }
}

/// Counts a map's points row by row.
std::int64_t at(const std::int16_t (&map)[17][17], int point) {
    const std::int16_t* const values = map[0];
    return values[point];
}

/// A calibrated gain, with 10 fraction bits, as the block wants it now: with 8.
std::uint32_t gain_now(const PDP::Input& input, const Slot& slot, const FocusModel& model,
                       int point, int gain) {
    // Both distances are divisors, so if either is zero the gain stays as calibrated.
    if (input.applyFocus && model.lensRef != 0 && input.focusDistance != 0) {
        const int off =
            std::clamp((1 << 19) / input.focusDistance - (1 << 19) / model.lensRef, -32768, 32767);
        const int change = 2 * off * at(model.lensGain, point) >> 16;
        // This change counts 32768ths of the gain, the one for the lens shift below 65536ths. Here
        // 3277 takes 102 off 1024.
        gain -= gain * std::int64_t{change} * 2 >> 16;
    }
    if (input.applyOis) {
        const int change = (2 * input.oisShiftY * at(model.oisY, point) >> 16) +
                           (2 * input.oisShiftX * at(model.oisX, point) >> 16);
        gain -= gain * std::int64_t{change} >> 16;
    }
    // Only the focus pixel's share needs the gain, so the whole bin needs less. 2048 with shares 1
    // and 3 gives 4 * 1024 * 2048 / (3 * 2048 + 1024) = 1170, or 293 with 8 fraction bits.
    if (slot.den != 0 || slot.num != 1) {
        const int divisor = slot.den * gain + slot.num * 1024;
        const std::int64_t whole = std::int64_t{slot.num + slot.den} * 1024 * gain;
        gain = divisor == 0 ? 0 : static_cast<int>(whole / divisor);
    }
    // Two gains share a table entry, so one beyond 10 bits would spill into its neighbour.
    return static_cast<std::uint32_t>(std::clamp((gain + 2) >> 2, 0, 1023));
}

} // namespace

void PDP::Gen(const Sensor& sensor, const Input& input) {
    PELLUM_CHECK(PRE, (input.startX % 2) == 0);
    PELLUM_CHECK(PRE, (input.startY % 2) == 0);
    PELLUM_CHECK(PRE, (input.sizeX % 2) == 0);
    PELLUM_CHECK(PRE, (input.sizeY % 2) == 0);
    const SensorDescr& descr = *sensor.pDescr;
    FocusLayout layout;
    FocusLayout::Crop(descr.focusLayout, input.startX, input.startY, input.startX + input.sizeX,
                      input.startY + input.sizeY, layout);

    const bool binned = input.forceBinnedMode || input.binningX >= 2 || input.binningY >= 2;
    set_bits(control, 0, 1, !input.enable);
    set_bits(control, 2, 2, binned ? 2 : 1);
    // A negative level in 17-bit two's complement: 64 becomes 0x1FFC0.
    set_bits(blackLevelIn, 0, 17, static_cast<std::uint32_t>(-input.blackLevel));
    set_bits(blackLevelOut, 0, 17, static_cast<std::uint32_t>(input.blackLevel));
    set_bits(auxOffset, 0, 17, 0);
    set_bits(auxMax, 0, 16, 0xFFFF);

    Slot slots[4];
    assign(input, layout, slots);
    // Binning must follow assign(), which reads the shares from the unbinned starts.
    for (auto& [type, grid] : layout.patterns)
        grid = Grid::Bin(grid, input.binningX, input.binningY);
    FocusLayout::Sort(layout);

    // Each entry has two gains. The horizontal pair's banks also hold each other's.
    std::fill_n(gainTable, std::size(gainTable), 0u);
    constexpr int upper[] = {1, 0, 2, 3};
    for (int s = 0; s < 4; ++s) {
        if (slots[s].type == none) continue;
        // Looked up by the slot's type, not by s, since a bank can hold pixels of its partner's
        // type.
        const FocusModel& model = descr.focusModel[slots[s].type];
        const std::int16_t* const gains = sensor.pUnit->nvm.gain[slots[s].type][0];
        for (int k = 0; k < points; ++k) {
            const std::uint32_t gain = gain_now(input, slots[s], model, k, gains[k]);
            // Banks 0 and 1 write into each other's entries, so the halves are ORed in, which
            // relies on the zero fill above.
            gainTable[points * s + k] |= gain;
            gainTable[points * upper[s] + k] |= gain << 10;
        }
    }
    set_bits(auxLimit, 0, 16, 0xFFFE);
    set_pair(auxPair, 10, 0, 0);

    for (int i = 0; i < FocusLayout::capacity; ++i) {
        if (i >= layout.count) {
            // Whole words are cleared, since set_bits() would keep old bits when a record is
            // filled again.
            patternConfig[i] = patternStart[i] = patternCount[i] = 0;
            continue;
        }
        const auto& [slot, grid] = layout.patterns[i];
        set_bits(patternConfig[i], 0, 3, 1u | slot << 1);
        set_bits(patternConfig[i], 4, 12, static_cast<std::uint32_t>(grid.spacingX));
        set_bits(patternConfig[i], 16, 13, static_cast<std::uint32_t>(grid.spacingY));
        set_pair(patternStart[i], 13, grid.startX, grid.startY);
        set_pair(patternCount[i], 11, grid.countX, grid.countY);
    }

    // The gain table spans the sensor in 16 cells each way.
    const auto cells = [](std::int64_t length, int sensorSize) {
        const int cell = (sensorSize + 15) / 16;
        return cell == 0 ? 0u : static_cast<std::uint32_t>(length / cell);
    };
    // Steps have 27 fraction bits and starts 11: a start of 8 with cells of 264 gives 8 * 2048 /
    // 264 = 62.
    set_bits(gridStepX, 0, 26, cells(std::int64_t{input.binningX} << 27, descr.sizeX));
    set_bits(gridStepY, 0, 26, cells(std::int64_t{input.binningY} << 27, descr.sizeY));
    gridStart = (cells(std::int64_t{input.startX} << 11, descr.sizeX) & 0xFFFF) |
                cells(std::int64_t{input.startY} << 11, descr.sizeY) << 16;
}

} // namespace PDAF::ISP
