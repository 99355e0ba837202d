// What the factory has measured of a sensor's focus pixels: two blocks without revision or
// checksum.

#include "chip/devices/calibration/blocks.h"

namespace chip::calibration {

namespace {

/// Puts numbers of a few bits one behind the other, the highest bit first.
class BitPen {
  public:
    explicit BitPen(const Sheet& block) : block_(block) {}
    void put(int value, unsigned bits) {
        // Bits are only ever set, so the block must be zero beforehand. A first value of 13 bits
        // fills byte 0 and the upper five bits of byte 1, and the next one starts right there.
        // Bits of the value above the given width are dropped.
        for (unsigned bit = bits; bit-- > 0; ++place_)
            if (value >> bit & 1)
                block_[place_ / 8] |= static_cast<std::uint8_t>(0x80 >> place_ % 8);
    }

  private:
    // Only a reference, so the sheet has to outlive the pen.
    const Sheet& block_;
    std::size_t place_ = 0;
};

using FocusKind = FocusPixelTables::Kind;
using FocusSide = FocusPixelTables::Side;

/// The blocks of one family of modules.
struct FocusPixelLayout {
    // Distance from the gains to the second block. 312 bytes hold 192 gains of 13 bits, 96 for
    // each of two kinds; 576 hold 384 of 12 bits, 96 for each of four.
    std::size_t gain_bytes;
    unsigned gain_bits, crosstalk_bits, crosstalk_points;
    /// Kinds whose gains alternate.
    std::vector<std::array<FocusKind, 2>> gains;
    // The order of the list and of its sides is the order in the image.
    struct Map {
        FocusKind kind;
        std::array<FocusSide, 4> order;
    };
    std::vector<Map> crosstalk;
};

FocusPixelLayout layout_of(FocusPixelTables::Pairs pairs) {
    using enum FocusPixelTables::Kind;
    using enum FocusPixelTables::Side;
    if (pairs == FocusPixelTables::across)
        return {
            .gain_bytes = 312,
            .gain_bits = 13,
            .crosstalk_bits = 8,
            .crosstalk_points = 48,
            .gains = {{h1, h0}},
            .crosstalk = {{h0, {right, left, above, below}}, {h1, {left, right, above, below}}}};
    return {.gain_bytes = 576,
            .gain_bits = 12,
            .crosstalk_bits = 5,
            .crosstalk_points = 12,
            .gains = {{h0, h1}, {v0, v1}},
            .crosstalk = {{h1, {right, left, above, below}},
                          {h0, {right, left, above, below}},
                          {v1, {left, right, above, below}},
                          {v0, {left, right, above, below}}}};
}

} // namespace

void write_focus_pixels(const Sheet& image, const FocusPixelPlaces& places,
                        const FocusPixelTables& tables) {
    const FocusPixelLayout layout = layout_of(tables.pairs);
    const std::size_t gains_at = places.at + places.head, second_at = gains_at + layout.gain_bytes;
    // Both pointers lead to a block's head, not to its data. With the first block at 1000, heads
    // of 8 bytes and 312 bytes of gains, the gains start at 1008, the second pointer is 1320 and
    // the crosstalk starts at 1328.
    image.set(places.gain_pointer, u16, static_cast<double>(places.at));
    image.set(places.crosstalk_pointer, u16, static_cast<double>(second_at));

    // Named because the pens keep references to them.
    const Sheet gain_block = image.from(gains_at),
                crosstalk_block = image.from(second_at + places.head);
    BitPen gains(gain_block), crosstalk(crosstalk_block);
    // Writes h1's point 0, h0's point 0, h1's point 1 and so on for the first layout. The first
    // kind's size sets the count, so the second needs as many points.
    for (const auto [first, second] : layout.gains)
        for (std::size_t point = 0; point < tables.gains[first].size(); ++point)
            for (const FocusKind kind : {first, second})
                gains.put(tables.gains[kind][point], layout.gain_bits);
    // Nothing is aligned between sides or kinds: 12 points of 5 bits take 60 bits, so the next
    // side starts in the middle of a byte.
    for (const auto& [kind, order] : layout.crosstalk)
        for (const FocusSide side : order)
            for (unsigned point = 0; point < layout.crosstalk_points; ++point)
                crosstalk.put(tables.crosstalk[kind][side][point], layout.crosstalk_bits);
}

} // namespace chip::calibration
