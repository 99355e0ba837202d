// Collects the focus pixels of a region.

#include "camera/filters/Algorithm/PDAF/isp/dma.h"
#include "camera/filters/Algorithm/PDAF/isp/rounding.h"
#include "camera/filters/Algorithm/PDAF/isp/words.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/focus_pixels/curve.h"
#include "camera/records/focus_pixels/settings.h"
#include "pellum/check.h"

namespace PDAF::ISP {
namespace {

/// Whole cells, with places in the read-out window. Without patterns it is empty.
struct Region {
    int startX = 0, startY = 0, endX = 0, endY = 0;
    FocusLayout layout = {};
};

/// Cuts a side to its largest length, around its middle.
void limit(int& from, int& to, int most, int gridStart, int spacing) {
    // A limit of 0 leaves the side as it is. Otherwise the centred start moves down to a grid
    // line, so 0 to 144 cut to 64 with a spacing of 16 centres at 40, starts at 32 and ends at 96.
    // The new end lies on a grid line only if the limit is a multiple of the spacing, which the
    // caller checks.
    if (most == 0 || to - from <= most) return;
    from = ((to - most + from) / 2 - gridStart) / spacing * spacing + gridStart;
    to = from + most;
}

Region ComputeAFERegion(const SensorDescr& descr, const AFE::Input& input, bool useRoi,
                        int sizeMaxX, int sizeMaxY) {
    const int borderX = input.borderX, borderY = input.borderY;
    const Grid& focusGrid = descr.focusGrid;
    // Up to the crop of the layout, places are counted as in the descriptor's grid, and the ends
    // lie one past the last pixel. The window's start is taken off afterwards.
    int x0 = input.startX + borderX, x1 = input.startX + input.sizeX - borderX;
    int y0 = input.startY + borderY, y1 = input.startY + input.sizeY - borderY;
    if (useRoi) {
        const Rect& roi = input.roi;
        x0 = std::max(x0, roi.start.x);
        y0 = std::max(y0, roi.start.y);
        // A roi size of 0 or less leaves this end at the window's border, though the roi's start
        // still counts.
        if (roi.size.x > 0) x1 = std::min(x1, roi.end().x);
        if (roi.size.y > 0) y1 = std::min(y1, roi.end().y);
    }
    // Snapping comes before the limits, because these move a start down to a grid line and would
    // pass below a start that isn't on one.
    if (Grid::SnapRect(focusGrid, x0, y0, x1, y1)) return {};
    PELLUM_CHECK(ASSERT, sizeMaxX % focusGrid.spacingX == 0);
    PELLUM_CHECK(ASSERT, sizeMaxY % focusGrid.spacingY == 0);
    limit(x0, x1, sizeMaxX, focusGrid.startX, focusGrid.spacingX);
    limit(y0, y1, sizeMaxY, focusGrid.startY, focusGrid.spacingY);

    // From here on, places count from the window's start, while the crop below still needs the
    // unshifted ones.
    Region it = {x0 - input.startX, y0 - input.startY, x1 - input.startX, y1 - input.startY};
    FocusLayout::Crop(descr.focusLayout, x0, y0, x1, y1, it.layout);
    FocusLayout::Sort(it.layout);
    const auto& [startX, startY, endX, endY, layout] = it;
    PELLUM_CHECK(ASSERT, startX >= 0 + borderX);
    PELLUM_CHECK(ASSERT, startY >= 0 + borderY);
    PELLUM_CHECK(ASSERT, endX <= input.sizeX - borderX);
    PELLUM_CHECK(ASSERT, endY <= input.sizeY - borderY);
    PELLUM_CHECK(ASSERT, (startX & 1) == 0);
    PELLUM_CHECK(ASSERT, (endX & 1) == 0);
    for (int i = 0; i < layout.count; ++i) {
        // The pattern starts are taken as counted from the region. Adding the region's start makes
        // them count from the window, as VerticalRegion and the DMA description use them.
        it.layout.patterns[i].grid.startX += startX;
        it.layout.patterns[i].grid.startY += startY;
    }
    return it;
}

/// Which pairs there are.
struct Pairs {
    bool horizontal = false, vertical = false;

    // Types up to H1 are horizontal and those after it up to V1 vertical. An empty layout leaves
    // both flags false.
    explicit Pairs(const FocusLayout& layout) {
        for (const FocusPattern& pattern : layout) {
            PELLUM_CHECK_TEXT(ASSERT, "false", pattern.pixelType <= V1);
            (pattern.pixelType <= H1 ? horizontal : vertical) = true;
        }
    }
    bool has(PixelType type) const { return type <= H1 ? horizontal : vertical; }
    bool any() const { return horizontal || vertical; }
};

/// Where the vertical pairs lie, with the rows that the block needs around them.
struct VerticalRegion {
    int vStartX = 0, vStartY = 0, vEndX = 0, vEndY = 0, vIntX = 0;

    // Relies on the sorted layout: the first vertical pattern gives the start, and later ones must
    // begin on a lower row with the same first column and spacing.
    VerticalRegion(const Region& region, const AFE::Input& input) {
        constexpr int margin = 17;
        bool first = true;
        for (const FocusPattern& pattern : region.layout) {
            if (pattern.pixelType <= H1) continue;
            const Grid& grid = pattern.grid;
            const int lastY = grid.startY + (grid.countY - 1) * grid.spacingY;
            if (first) {
                vStartX = grid.startX;
                vStartY = grid.startY;
                vIntX = grid.spacingX;
            } else {
                PELLUM_CHECK(ASSERT, vStartY < pattern.grid.startY);
                PELLUM_CHECK(ASSERT, vStartX == pattern.grid.startX);
                PELLUM_CHECK(ASSERT, vIntX == pattern.grid.spacingX);
            }
            // The end comes from the pattern that reaches furthest down, which need not be the
            // last one. Rows are compared without the margin, so it is added only after the loop.
            if (first || lastY > vEndY) {
                vEndY = lastY;
                vEndX = grid.startX + (grid.countX - 1) * grid.spacingX;
            }
            first = false;
        }
        // Pairs on rows 40 to 88 give 23 to 105. A pair at the smallest border, row 17, still
        // gives 0, which is why Gen asks for borders of at least 17.
        vStartY -= margin;
        vEndY += margin;
        PELLUM_CHECK(ASSERT, vStartX >= 1);
        PELLUM_CHECK(ASSERT, vStartY >= 0);
        PELLUM_CHECK(ASSERT, vEndX < input.sizeX - 1);
        PELLUM_CHECK(ASSERT, vEndY < input.sizeY);
        PELLUM_CHECK(ASSERT, vIntX > 0);
    }
    VerticalRegion() = default;
};

/// Moves a coordinate down to a multiple, which must be near.
#define ALIGN_DOWN(word, multiple)                                                                 \
    PELLUM_CHECK_TEXT(ASSERT, "this->" #word ".X % input.alignMultipleX <= 3",                     \
                      (word & 0x1FFF) % multiple <= 3);                                            \
    set_bits(word, 0, 13, (word & 0x1FFF) / multiple * multiple)

} // namespace

// Fills the block's registers and the description of its output. The region comes first, since the
// control flags, the vertical region, the byte count and the description all derive from its
// layout. The noise table needs at least 65 entries.
void AFE::Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable) {
    PELLUM_CHECK(PRE, (input.startX % 2) == 0);
    PELLUM_CHECK(PRE, (input.startY % 2) == 0);
    PELLUM_CHECK(PRE, (input.sizeX % 2) == 0);
    PELLUM_CHECK(PRE, (input.sizeY % 2) == 0);
    PELLUM_CHECK(PRE, input.borderX >= 17);
    PELLUM_CHECK(PRE, input.borderY >= 17);
    const SensorDescr& descr = *sensor.pDescr;
    PELLUM_CHECK_TEXT(ASSERT, "false", descr.arrangement <= 3);
    const bool touching = descr.arrangement == 2, alternative = input.afeMode != 0;
    const bool unbinned = input.binningX == 1 && input.binningY == 1;

    // With any binning both regions stay empty. This one ignores the roi, the size limits and the
    // enable flag, and goes only into the description.
    const Region whole = unbinned ? ComputeAFERegion(descr, input, false, 0, 0) : Region{};
    const auto& most = descr.focusTuning.afeTuning[alternative];
    const Region region = unbinned && input.enable && Pairs(descr.focusLayout).any()
                              ? ComputeAFERegion(descr, input, true, most.sizeMaxX, most.sizeMaxY)
                              : Region{};
    const Pairs used(region.layout);
    // Horizontal pairs alone, without touching or the alternative mode, give 1 + 16 = 17. With
    // everything set it is 95.
    set_bits(control, 0, 7,
             (used.horizontal ? 1u : 0u) | (used.vertical ? 2u : 0u) | (touching ? 12u : 0u) | 16u |
                 (alternative ? 64u : 0u));
    set_pair(AFERegionStart, 13, region.startX, region.startY);
    set_pair(AFERegionEnd, 13, region.endX, region.endY);
    // Only the registers are aligned; the description keeps the region's own places. With a
    // multiple of 4, 130 becomes 128. The macro expands to more than one statement, so the braces
    // have to stay.
    if (input.alignMultipleX != 0) {
        ALIGN_DOWN(AFERegionStart, input.alignMultipleX);
        ALIGN_DOWN(AFERegionEnd, input.alignMultipleX);
    }
    const VerticalRegion vertical =
        used.vertical ? VerticalRegion(region, input) : VerticalRegion();
    set_pair(verticalStart, 13, vertical.vStartX, vertical.vStartY);
    set_pair(verticalEnd, 13, vertical.vEndX, vertical.vEndY);
    set_bits(verticalSpacing, 0, 13, static_cast<std::uint32_t>(vertical.vIntX));

    // The gain has 12 fraction bits and is capped at 1, so levels can't grow beyond their 12 bits.
    // A black level of 1024 becomes 64, and at full gain 4092 gives 4028.
    const int gain = std::min<int>(input.gain, 4096), black = input.blackLevel >> 4;
    const auto saturation = [&](int level) {
        return static_cast<std::uint32_t>((gain * (level - black) + 2048) >> 12);
    };
    set_bits(saturationLevels[0], 0, 12, 1);
    set_bits(saturationLevels[0], 16, 12, saturation(4092));
    set_bits(saturationLevels[1], 0, 12, saturation(4088));

    const float* const conversion = descr.defocusConversion;
    // This amounts to -16 times the value, kept to a signed byte: 2 gives -32. With touching
    // pixels, c uses a value smaller by 1, here -16.
    const auto offset = [](float value) { return rounded_within(-0.25f * value * 64, -128, 127); };
    const int c = offset(conversion[0] - (touching ? 1.0f : 0.0f)), c2 = offset(conversion[0]);
    const int d = rounded_within(conversion[1] * 0.5847953f * 64, 0, 255);
    // Two equal runs of eight: two of c, two of c2 if touching or else c, then four of d.
    for (int i = 0; i < 16; ++i)
        set_bits(defocus[i], 0, 8,
                 static_cast<std::uint32_t>(i % 8 >= 4               ? d
                                            : i % 8 >= 2 && touching ? c2
                                                                     : c));

    const std::uint32_t base = std::max(noiseTable[0], 1u);
    set_bits(fixedWeight, 0, 9, 128);
    // The reciprocal has 16 fraction bits, so a noise of 4 gives 16384. For 1 it would be 65536,
    // one too many for the field, and 0 can't be divided by; both get the largest value.
    set_bits(noiseScale, 0, 16, noiseTable[0] >= 2 ? 65536 / noiseTable[0] : 65535);
    set_bits(fixedStep, 0, 8, 16);
    constexpr LinearPoint thresholds[] = {{0, 2.0f}, {5, 1.9f}, {10, 1.8f}, {15, 1.5f}};
    // The threshold has 4 fraction bits. A strength of 0 gives 2.0, stored as 32, and one of 10
    // reaches the last point, 1.5, stored as 24.
    const float level = 1.5f * static_cast<float>(input.strengthLevel);
    set_bits(threshold, 0, 8,
             touching ? 29u
                      : static_cast<std::uint32_t>(rounded_within(
                            16 * LinearInterp(thresholds, std::size(thresholds), level), 0, 255)));
    // Each entry is the first noise value divided by this one, with 16 fraction bits: 4 against 16
    // gives 16384. Values not above the base would reach 1 and overflow the field. The shift is
    // done in 64 bits because a large base wouldn't fit in 32.
    for (int i = 0; i < 65; ++i)
        set_bits(noiseNorm[i], 0, 16,
                 noiseTable[i] > base
                     ? static_cast<std::uint32_t>((std::uint64_t{base} << 16) / noiseTable[i])
                     : 65535);

    std::uint32_t count = 0;
    for (const auto& [type, grid] : region.layout)
        if (used.has(type)) count += static_cast<std::uint32_t>(grid.countX * grid.countY);
    dmaByteSize = 0;
    // Rounds up to whole alignment units: 2410 bytes with an alignment of 64 become 2432. No
    // pixels give 0, and an alignment of 0 turns the output off before it could divide.
    if (input.dmaEnable && input.dmaByteAlign != 0)
        dmaByteSize = (input.dmaBytesPerPixel * count + input.dmaByteAlign - 1) /
                      input.dmaByteAlign * input.dmaByteAlign;
    PELLUM_CHECK(ASSERT, dmaByteSize / 4 < +(1 << 26));

    // Starts by clearing the description. The region's seven values fill places 3 to 9, the whole
    // region 10 to 13, and the patterns follow from 14 with seven values each. Without output only
    // 10 to 13 are written.
    HalfWords to(dmaDescription);
    if (dmaByteSize != 0)
        to.at(3).put({alternative ? 9 : 17, region.startX, region.startY, region.endX, region.endY,
                      descr.focusGrid.spacingX, descr.focusGrid.spacingY});
    to.at(10).put({whole.startX, whole.startY, whole.endX, whole.endY});
    if (dmaByteSize != 0) to.put(region.layout);
    const int places[] = {input.startX, input.startY,   input.sizeX,
                          input.sizeY,  input.binningX, input.binningY};
    std::copy_n(places, 6, window);
}

#undef ALIGN_DOWN

} // namespace PDAF::ISP
