/*
 * Works out the address and value pairs that program coefficient cancellation, rounding offsets
 * and scaling lists for three hardware units; nothing here touches the hardware itself. A table of
 * block addresses drives the fills. The three member functions share no state and each fills its
 * own arrays completely, so they can run in any order. The cancellation settings are derived from
 * the session's options and then passed to the function that fills that table. The quantiser step
 * lookup stands apart from the tables.
 */
#include "encoder/avc/quantiser_registers.h"

#include "encoder/bits/zigzag.h"

#include <algorithm>

namespace {

using Write = H264QuantiserRegisters::Write;

/// Register blocks of a unit, in this order: rounding offsets, scaling lists of 4x4 and of 8x8
/// blocks, cancellation controls, costs of 4x4 and of 8x8 blocks.
struct Unit {
    std::uint32_t rounding;
    std::uint32_t scaling4x4;
    std::uint32_t scaling8x8;
    std::uint32_t costs4x4;
    std::uint32_t costs8x8;
};
constexpr Unit kIntraEstimation = {0x124A0EC, 0x124A100, 0x124A140, 0x124A248, 0x124A288};
constexpr Unit kLuma = {0x128A0A0, 0x128A0B4, 0x128A134, 0x128A34C, 0x128A38C};
constexpr Unit kChroma = {0x12AA0AC, 0x12AA0C0, 0x12AA1C0, 0x12AA5D8, 0x12AA618};
constexpr Unit kUnits[] = {kIntraEstimation, kLuma, kChroma};

/// Costs fall along the scan: `counts` coefficients of cost 3, then 2, then 1, the rest free.
std::uint32_t cost(std::uint32_t position, const std::uint32_t (&counts)[3]) {
    // `end` is the running total of the counts. With {1, 2, 3}, position 0 costs 3, positions 1
    // and 2 cost 2, positions 3 to 5 cost 1 and the rest nothing.
    for (std::uint32_t i = 0, end = 0; i < 3; ++i)
        if (position < (end += counts[i])) return 3 - i;
    return 0;
}

/// A scale beside its reciprocal, which spares the hardware the division.
std::uint32_t scaleWord(std::int16_t entry) {
    const std::uint32_t scale = std::uint16_t(entry);
    // A zero entry gets a zero reciprocal instead of a division by zero. An entry of 16 gives
    // 0x10000 / 16 = 0x1000, so its word is 0x10000010.
    const std::uint32_t reciprocal = scale == 0 ? 0 : 0x10000 / scale;
    return (scale | reciprocal << 16) & 0x3FFF00FF;
}

// `order[n]` names the source list and `blocks[n]` the register block it fills, so one source can
// feed several units.
template <std::uint32_t Size, std::size_t Lists, std::size_t Count>
void writeScalingLists(const std::int16_t (&lists)[6][Size * Size],
                       const std::uint8_t (&order)[Lists], const std::uint32_t (&blocks)[Lists],
                       std::array<Write, Count>& writes) {
    static_assert(Count == Lists * Size * Size);
    static constexpr auto kScan = zigzag<Size>();
    Write* next = writes.data();
    // The lists are read in scan order, while the registers run column by column: in a 4x4 list
    // the entry at x = 1, y = 0 goes 16 bytes into its block.
    for (std::size_t list = 0; list < Lists; ++list)
        for (std::uint32_t i = 0; i < kScan.size(); ++i)
            *next++ = {blocks[list] + 4 * (kScan[i].y + Size * kScan[i].x),
                       scaleWord(lists[order[list]][i])};
}

} // namespace

void H264QuantiserRegisters::InitCoeffCancelCostRegs(const Cancellation& cancel) {
    const std::uint32_t dc = cancel.dc, luma = cancel.luma, chroma = cancel.chroma;
    constexpr std::uint32_t k4x4 = 0x40000, k8x8 = 0x50000;
    const Write controls[] = {
        {0x124A240, k4x4},          {0x128A334, k4x4 | dc},     {0x128A338, k4x4 | dc},
        {0x128A33C, k4x4 | luma},   {0x12AA5C0, k4x4 | dc},     {0x12AA5C4, k4x4 | dc},
        {0x12AA5C8, k4x4 | chroma}, {0x124A244, k8x8},          {0x128A340, k8x8 | dc},
        {0x128A344, k8x8 | dc},     {0x128A348, k8x8 | luma},   {0x12AA5CC, k8x8 | dc},
        {0x12AA5D0, k8x8 | dc},     {0x12AA5D4, k8x8 | chroma},
    };
    // The costs go on where the controls end; 14 + 3 * 16 + 3 * 64 writes fill the array exactly.
    Write* next = std::ranges::copy(controls, coefficientCancellation.begin()).out;
    for (std::uint32_t i = 0; i < 16; ++i)
        for (const Unit& unit : kUnits)
            *next++ = {unit.costs4x4 + 4 * i, cost(i, {1, 2, 3})};
    // Wide costs reach position 27 (6 + 9 + 13 coefficients), the others position 23.
    for (std::uint32_t i = 0; i < 64; ++i)
        for (const Unit& unit : kUnits)
            *next++ = {unit.costs8x8 + 4 * i,
                       cancel.wideCosts ? cost(i, {6, 9, 13}) : cost(i, {4, 8, 12})};
}

void H264QuantiserRegisters::SetRoundingOffsetRegs(std::uint32_t mode) {
    // In 1/1024 of a quantiser step, for I slices and for the others, with a higher one for each.
    struct Offsets {
        std::uint32_t intra, inter, highIntra, highInter;
    };
    constexpr Offsets kModes[] = {
        {682, 342, 682, 342}, {1024, 1024, 1024, 1024}, {682, 342, 853, 342}, {682, 342, 853, 819}};
    constexpr std::uint32_t kLossless = 7;
    constexpr std::uint32_t kWordsPerUnit = 5, kPlainWords = 3;

    // A mode outside the table falls back to mode 0, apart from the lossless one, which gets its
    // own offsets next.
    Offsets offsets = kModes[mode < std::size(kModes) ? mode : 0];
    if (mode == kLossless) offsets = {1024, 0, 853, 0};
    for (std::uint32_t i = 0; i < roundingI.size(); ++i) {
        // i = 7 is word 2 of the luma unit, at 0x128A0A0 + 8. The lower half has the normal
        // offset; the upper half takes the high one in words 3 and 4, and in all five when
        // lossless.
        const std::uint32_t word = i % kWordsPerUnit;
        const std::uint32_t address = kUnits[i / kWordsPerUnit].rounding + 4 * word;
        const bool plain = word < kPlainWords && mode != kLossless;
        roundingI[i] = {address, (plain ? offsets.intra : offsets.highIntra) << 16 | offsets.intra};
        roundingOthers[i] = {address,
                             (plain ? offsets.inter : offsets.highInter) << 16 | offsets.inter};
    }
}

void H264QuantiserRegisters::InitScalingListRegs(const H264_SEQUENCE_HEADER_PARAMS& sps) {
    // Intra Y; intra and inter Y; intra Cb, inter Cb, intra Cr, inter Cr.
    constexpr std::uint32_t k4x4 = 0x40, k8x8 = 0x100; // bytes of a list
    // The 4x4 lists come as intra Y, Cb, Cr, then inter Y, Cb, Cr, so the chroma picks jump
    // between the halves. The 8x8 lists already alternate intra and inter.
    writeScalingLists<4>(sps.ScalingList4x4, {0, 0, 3, 1, 4, 2, 5},
                         {kIntraEstimation.scaling4x4, kLuma.scaling4x4, kLuma.scaling4x4 + k4x4,
                          kChroma.scaling4x4, kChroma.scaling4x4 + k4x4,
                          kChroma.scaling4x4 + 2 * k4x4, kChroma.scaling4x4 + 3 * k4x4},
                         scaling4x4);
    writeScalingLists<8>(sps.ScalingList8x8, {0, 0, 1, 2, 3, 4, 5},
                         {kIntraEstimation.scaling8x8, kLuma.scaling8x8, kLuma.scaling8x8 + k8x8,
                          kChroma.scaling8x8, kChroma.scaling8x8 + k8x8,
                          kChroma.scaling8x8 + 2 * k8x8, kChroma.scaling8x8 + 3 * k8x8},
                         scaling8x8);
}

H264QuantiserRegisters::Cancellation cancellation(std::uint32_t skip_mode,
                                                  std::uint32_t skip_coeff_cancel,
                                                  std::uint32_t qcoeff_cancel, bool wideCosts) {
    H264QuantiserRegisters::Cancellation cancel{};
    cancel.dc = qcoeff_cancel != 0;
    cancel.wideCosts = wideCosts;
    // Wide costs also leave luma and chroma to the skip mode, whatever skip_coeff_cancel says.
    // Otherwise bit 0 is luma and bit 1 chroma, so 2 cancels chroma alone.
    if (wideCosts || skip_coeff_cancel == 0xFFFF) {
        cancel.luma = cancel.chroma = (skip_mode & 3) == 0;
    } else {
        cancel.luma = skip_coeff_cancel & 1;
        cancel.chroma = skip_coeff_cancel >> 1 & 1;
    }
    return cancel;
}

std::uint32_t nQuant(std::uint32_t qp) {
    constexpr std::uint8_t kSteps[] = {1,  1,  1,  1,  2,  2,  2,  2,  3,  3,  3,  4,  4,  4,
                                       5,  6,  6,  7,  8,  9,  10, 11, 13, 14, 16, 18, 20, 23,
                                       25, 29, 32, 36, 40, 45, 51, 57, 64, 72, 81, 91};
    // The clamp keeps the index within the 40 entries. QP 26 reads entry 14, a step of 5; the step
    // doubles about every six QP.
    return kSteps[std::clamp(qp, 12u, 51u) - 12];
}
