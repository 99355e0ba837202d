/*
 * Converts phase detection's regions, tiles, histograms and scene results into the compact words
 * of the debug records. Floating-point values become fixed-point numbers, and enumerators go
 * through code_of(), so the recorded codes don't depend on the internal numbering. Values too
 * large for a field are held at a limit instead of spilling into the neighbouring bits. The fields
 * of a word are placed in the order of the add() calls, so reordering those calls changes the
 * format.
 */
#include "camera/filters/Algorithm/PDAF/debug/words.h"

namespace PDAF::Debug {
namespace {

void pack_bins(const Histogram& from, std::uint32_t (&to)[Histogram::NBINS]) {
    for (int i = 0; i < Histogram::NBINS; ++i) {
        const Histogram::Bin& bin = from.bins[i];
        const auto quarters = [&](int which) {
            // Two fraction bits: 2.5 is stored as 10. Twelve bits end at 4095, which stands for
            // 1023.75.
            return arch::saturate<std::uint32_t>(bin.value[which] * 4 + 0.5f);
        };
        // Confidence is stored in units of 256, rounded up so that a small one doesn't vanish: 1
        // and 256 give 1, 257 gives 2. The 64-bit addend keeps a saturated confidence from
        // wrapping to zero.
        to[i] =
            Fields<std::uint32_t>()
                .add(8, (arch::saturate<std::uint32_t>(bin.confidence) + std::uint64_t{255}) >> 8)
                .add(12, quarters(0))
                .add(12, quarters(1));
    }
}

} // namespace

// Objects get 2 plus their category, and a type without a code gets 15, the largest value of the
// four-bit fields that hold it.
std::uint8_t code_of(RoiType type) {
    switch (type) {
    case RoiType::DEFAULT:
        return 0;
    case RoiType::TAP:
        return 1;
    case RoiType::HUMAN_FACE:
    case RoiType::HUMAN:
    case RoiType::PET:
    case RoiType::SALIENCY:
        return static_cast<std::uint8_t>(2 + category_of(type));
    default:
        return 15;
    }
}

// The table is indexed by the internal value, so status 2 is recorded as 4. A value beyond the
// table becomes 0, the same code as status 0.
std::uint8_t code_of(Status status) {
    constexpr std::uint8_t codes[] = {0, 1, 4, 2, 3};
    const auto index = static_cast<std::size_t>(status);
    return index < std::size(codes) ? codes[index] : 0;
}

std::uint8_t code_of(FocusMethod method) {
    constexpr std::uint8_t codes[] = {0, 3, 1, 2};
    const auto index = static_cast<std::size_t>(method);
    return index < std::size(codes) ? codes[index] : 0;
}

PackedRect::PackedRect(const Rect& rect)
    : x(limited<std::int16_t>(rect.start.x)), width(limited<std::int16_t>(rect.size.x)),
      y(limited<std::int16_t>(rect.start.y)), height(limited<std::int16_t>(rect.size.y)) {}

// A weight of 1 is stored as 128, and the byte ends at 255, just below 2. The code takes four
// bits, which puts the valid flag in bit 4.
PackedRoi::PackedRoi(const ROIManager::TrackedRoi& roi)
    : rect(roi.rect), trackCount(limited<std::uint16_t>(roi.trackCount)),
      weight(arch::saturate<std::uint8_t>(roi.weight * 128 + 0.5f)),
      type(Fields<std::uint8_t>().add(4, code_of(roi.type)).add(1, roi.valid)) {}

// Measure 0 stores its count in eighths, rounded up, so 9 gives 2; the others scale by 256/1000,
// so 1000 gives 256 before the limit. Defocus has three fraction bits and covers -256 to 255.875.
// Confidence is in units of 32, rounded up, so that only zero reads as zero.
std::uint32_t pack_measure(const PixelEngine::Measure& it, int measure, std::uint32_t mostCounts) {
    const std::uint64_t count = measure == 0 ? (std::uint64_t{it.count} + 7) >> 3
                                             : (std::uint64_t{it.count} * 256 + 500) / 1000;
    return Fields<std::uint32_t>()
        .add_signed(12, nearest<std::int32_t>(it.defocus * 8))
        .add(11, (std::uint64_t{it.confidence} + 31) >> 5)
        .add(9, std::min<std::uint64_t>(count, mostCounts));
}

PackedTile::PackedTile(const PDAF::Region::Tile& tile, int which)
    : measure(pack_measure(tile.measures[which], which, 511)), flags(tile.measures[which].flags),
      weight(tile.weight8) {}

// With `typeBit` 4, an active TAP region gives 0x11. Eight columns of 160 pixels give 8 + (160 <<
// 6) = 10248. The sizes pass through limited() first because a negative one, converted to
// unsigned, would otherwise fill its field instead of becoming 0.
PackedRegion::PackedRegion(const PDAF::Region& region, int typeBit)
    : type(static_cast<std::uint16_t>(region.active | code_of(region.roiType) << typeBit)),
      rect(region.sensorRect), tiling{Fields<std::uint16_t>()
                                          .add(6, limited<std::uint16_t>(region.tileCount.x))
                                          .add(10, limited<std::uint16_t>(region.tileSize.x)),
                                      Fields<std::uint16_t>()
                                          .add(6, limited<std::uint16_t>(region.tileCount.y))
                                          .add(10, limited<std::uint16_t>(region.tileSize.y))} {}

void PackedScene::pack(const SceneInfo& info, int flareShift, std::uint16_t mostWeight) {
    pack_bins(info.all.combined, combined);
    pack_bins(info.all.accumulated, accumulated);
    const SceneDefocus& found = info.defocus;
    objectWeight =
        std::min(arch::saturate<std::uint16_t>(info.objectWeight * 256 + 0.5f), mostWeight);
    result = Fields<std::uint8_t>()
                 .add(4, code_of(found.roiType))
                 .add(4, found.flareLevel >> flareShift);
    // The members of PackedScene have no initial values, so this method has to write them all,
    // even the unused byte.
    reserved = 0;
    total = limited<std::uint16_t>(found.total);
    totalValid = limited<std::uint16_t>(found.totalValid);
    totalConf = limited<std::uint16_t>(found.totalConf);
    int i = 0;
    // The order sets the places in both arrays: primary, secondary, chosen. A percentile of 0.5 is
    // stored as 256. The index moves on with the second assignment, so that one must stay last.
    for (const SceneDefocus* const it : {&info.primaryDefocus, &info.secondaryDefocus, &found}) {
        percentile[i] = arch::saturate<std::uint16_t>(it->percentile * 512 + 0.5f);
        defocus[i++] = arch::saturate<std::int16_t>(it->defocus * 64 + 0.5f);
    }
}

} // namespace PDAF::Debug
