// The warp, and the buffers from which its core learns where each tile's pixels come from.

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "rtxc/arm.h"

namespace bes = isp::back_end_scaler;

namespace {

// Both the grid's tiles and the strips are measured in this unit, so a change here alters the
// headers and the reach of the corner points together.
constexpr std::uint32_t warp_tile = 32; ///< pixels
// Rounds up to whole tiles: 1920 pixels give 60 and 1921 give 61. The caller must pass at least 1,
// since 0 - 1 wraps round to a huge count.
constexpr std::uint32_t tiles_over(std::uint32_t pixels) { return ((pixels - 1) / warp_tile) + 1; }

// Eight bytes without padding, so two words at the front of both kinds of buffer. The tile counts
// have eight bits: 255 tiles, or 8160 pixels, is the most that survives the casts.
struct WarpHeader {
    std::uint16_t kind;
    std::uint8_t columns, rows;
    std::uint8_t stripColumns, stripRows;
    std::uint8_t parameters[2];
};

/// For a lens's distortion.
struct GdcBuffer {
    WarpHeader header;
    std::int32_t centreX, centreY;
    std::uint16_t spacing;
    std::uint8_t radiusScale, shift;
    std::int16_t offsets[256];
    // Top left, top right, bottom left, bottom right, each as x then y.
    std::uint32_t corners[4][2]; ///< 4 fraction bits
};
// 8 bytes of header, 8 of centre, 4 of spacing, scale and shift, 512 of offsets and 32 of corners.
// The struct is copied out as raw bytes, so a new field or padding would move what follows it.
static_assert(sizeof(GdcBuffer) == 564);

// One counter for all instances, running 0 to 3. SetWarperM3DmaBuffer steps it and
// BesMatrix3x1Multiply reads it.
std::uint32_t effect_phase = 0; ///< of the effects that let the picture pulse

} // namespace

// Sets the tap counts for any accepted scaler, but line, mode and grid settings for scaler 0
// alone. Returns the configuration word read back after the writes, or 0 if IsScaler refuses the
// selector.
std::uint32_t CISPBESProcDrvFiske::SetupWarpConfig(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t VertNumTap, std::uint32_t LineConfig, std::uint32_t, std::uint32_t, std::uint32_t scalerSel, std::uint32_t warperMode, std::uint32_t gridOffset, std::uint32_t gridMode, std::uint32_t gridDmaSize) {
    PELLUM_CHECK_TEXT(ASSERT, "VertNumTap <= QISP_BESPROCWARP_CONFIG_VERTNUMTAPSCHROMA_TAPS9", VertNumTap <= 7);
    PELLUM_MESSAGE(debugLevel_, "VertNumTap = %d, LineConfig = %d, warperMode = %d, gridOffset = %d, gridMode = %d, gridDmaSize = %d\n", VertNumTap, LineConfig, warperMode, gridOffset, gridMode, gridDmaSize);
    if (!IsScaler(scalerSel, __func__)) return 0;
    if (scalerSel == 0) {
        using namespace bes::warp;
        PELLUM_CHECK_TEXT(ASSERT, "LineConfig <= QISP_BESPROCWARP_CONFIG_LINECONFIG_QUARTER", LineConfig <= 3);
        PELLUM_CHECK_TEXT(ASSERT, "warperMode <= QISP_BESPROCWARP_CONFIG_MODE_STREAM", warperMode <= 1);
        PELLUM_CHECK_TEXT(ASSERT, "gridMode <= QISP_BESPROCMESH_CONFIG_GRIDMODE_CPU", gridMode <= 3);
        PELLUM_CHECK_TEXT(ASSERT, "gridDmaSize <= QISP_BESPROCMESH_CONFIG_GRIDDMASIZE_WORD", gridDmaSize <= 1);
        set(regs_, line_config(LineConfig), streaming(warperMode), grid_mode(gridMode), grid_in_words(gridDmaSize));
    }
    // The selector serves as an index only after IsScaler has accepted it.
    const bes::BackEndScaler& it = bes::scalers[scalerSel];
    set(regs_, it.luma_taps(VertNumTap), it.chroma_taps(VertNumTap));
    const std::uint32_t word = get(regs_, it.config);
    PELLUM_MESSAGE(debugLevel_, scalerSel == 0 ? "SetupWarpConfig(): Bes rSclConfig = 0x%x.\n" : "SetupWarpConfig(): AuxScl rSclConfig = 0x%x.\n", word);
    return word;
}

// Only keeps the flag and touches no register. SetGDCM3Buffer checks it, so this call has to come
// first.
void CISPBESProcDrvFiske::EnableGDC(bool enable, std::uint8_t scalerSel) { PELLUM_CHECK(ASSERT, scalerSel == 0); gdcEn = enable; }

// Fills a GdcBuffer on the stack, copies it out whole and reports its length of 141 words through
// pCfgSize.
void CISPBESProcDrvFiske::SetGDCM3Buffer(std::int32_t* pWarpM3DmaBuffer, std::uint32_t totalSizeInWord, std::uint32_t* pCfgSize, std::int32_t centreX, std::int32_t centreY, std::uint8_t radiusScale, const std::int16_t* offsetLUT, sBTRect rect, std::uint32_t outWidth, std::uint32_t outHeight) {
    constexpr std::uint32_t IOP_LCM_CACHE_LINE_SIZE = 64, cfgSize = sizeof(GdcBuffer);
    PELLUM_CHECK(PRE, gdcEn == true);
    PELLUM_CHECK(PRE, pWarpM3DmaBuffer != nullptr);
    PELLUM_CHECK(PRE, offsetLUT != nullptr);
    PELLUM_CHECK_TEXT(PRE, "(totalSizeInWord*4) % IOP_LCM_CACHE_LINE_SIZE == 0", totalSizeInWord * 4 % IOP_LCM_CACHE_LINE_SIZE == 0);
    PELLUM_MESSAGE(debugLevel_, "out (%d %d)", outWidth, outHeight);
    // Together with the whole cache lines asked for above, this makes 144 words (576 bytes) the
    // smallest total that passes for the 564 bytes.
    PELLUM_CHECK(ASSERT, cfgSize < totalSizeInWord * 4);

    // The grid's last tiles reach beyond the output.
    const std::uint32_t columns = tiles_over(outWidth), rows = tiles_over(outHeight);
    const auto fixed = [](double value) { return arch::saturate<std::uint32_t>(16 * value); };
    // The leading 1.0 keeps the product and the division in double, so nothing is cut off or
    // overflows as an integer.
    const std::uint32_t x0 = fixed(rect.x), x1 = fixed(rect.x + 1.0 * rect.width * columns * warp_tile / outWidth);
    // With y 0, height 1080 and outHeight 1080 there are 34 rows, or 1088 lines, so y1 is 1088 *
    // 16 = 17408.
    const std::uint32_t y0 = fixed(rect.y), y1 = fixed(rect.y + 1.0 * rect.height * rows * warp_tile / outHeight);
    // The strip counts repeat the grid's, which makes the whole grid a single strip.
    GdcBuffer it = {{6, std::uint8_t(columns), std::uint8_t(rows), std::uint8_t(columns), std::uint8_t(rows), {}}, centreX, centreY, 0x0808, radiusScale, 12, {}, {{x0, y0}, {x1, y0}, {x0, y1}, {x1, y1}}};
    // Reads 256 entries whatever the caller's table holds, so offsetLUT must have that many.
    std::copy_n(offsetLUT, std::size(it.offsets), it.offsets);
    std::memcpy(pWarpM3DmaBuffer, &it, cfgSize);
    WriteBackDataCacheRange(pWarpM3DmaBuffer, cfgSize);
    *pCfgSize = cfgSize / 4;
}

// Writes the header, then two points of three words for each strip edge. Four strips have five
// edges, so they take 5 * 6 + 2 = 32 words.
void CISPBESProcDrvFiske::SetWarperM3DmaBuffer(const float (*matrices)[9], std::uint32_t stCount, std::uint32_t stStep, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth, std::uint32_t outHeight, std::uint32_t byte6, std::uint32_t byte7, std::uint32_t word0, std::int32_t* buffer, std::uint32_t totalSizeInWord, std::uint32_t* actualSizeInWord) {
    PELLUM_MESSAGE(debugLevel_, "st_count = %d, st_step = %d\n", stCount, stStep);
    PELLUM_MESSAGE(debugLevel_, "inW = %d, inH = %d, outW = %d, outH = %d\n", inWidth, inHeight, outWidth, outHeight);
    *actualSizeInWord = 0;
    // Without strips there is no matrix to use, and stCount - 1 below would wrap. The buffer stays
    // untouched and the size reads 0.
    if (stCount == 0) return;
    // 64 bits keep (vCount + 1) * 6 from wrapping in the size check.
    const std::uint64_t vCount = stCount;
    PELLUM_MESSAGE(debugLevel_, "vStep1 = %d, vStep = %d, vCount = %d\n", stStep / warp_tile, stStep, stCount);
    PELLUM_CHECK_TEXT(ASSERT, "totalSizeInWord >= (vCount+1)*6+2", totalSizeInWord >= (vCount + 1) * 6 + 2);

    const std::uint32_t columns = tiles_over(outWidth);
    // stStep needs to be a multiple of 32: the divisions drop a remainder, while the edges below
    // use stStep itself. 17 strips of 64 lines give 34 rows, 2 to a strip.
    const WarpHeader header = {std::uint16_t(word0), std::uint8_t(columns), std::uint8_t(stCount * stStep / warp_tile), std::uint8_t(columns), std::uint8_t(stStep / warp_tile), {std::uint8_t(byte6), std::uint8_t(byte7)}};
    std::memcpy(buffer, &header, sizeof(header));
    std::int32_t* next = buffer + sizeof(header) / 4;
    // Stepped once per buffer and before any point, so all its points share one phase.
    if (Effect == 1 || Effect == 2) effect_phase = (effect_phase + 1) % 4;
    // Each strip's top edge, and the last one's bottom.
    for (std::uint32_t edge = 0; edge <= stCount; ++edge)
        for (const std::uint32_t x : {0u, columns * warp_tile}) {
            const float point[] = {static_cast<float>(x), static_cast<float>(edge * stStep), 1};
            // An x of 100.5 is stored as 1608, and a w of 1.25 as 16384.
            float out[3];
            // There is one more edge than matrices, so the last strip's matrix also serves its
            // bottom: with 4 strips, edge 4 uses matrix 3.
            BesMatrix3x1Multiply(matrices[std::min(edge, stCount - 1)], point, out, inWidth, inHeight, outWidth, outHeight);
            // x and y have 4 fraction bits; w has 16, and 1 taken off.
            for (const float value : {out[0] * 16, out[1] * 16, (out[2] - 1) * 65536})
                *next++ = arch::saturate<std::int32_t>(value);
        }
    *actualSizeInWord = static_cast<std::uint32_t>(next - buffer);
    // Must follow the last point, or the core could read stale memory.
    WriteBackDataCacheRange(buffer, 4 * *actualSizeInWord);
    PELLUM_MESSAGE(debugLevel_, "actualSizeInWord = %d\n", *actualSizeInWord);
    PELLUM_MESSAGE(debugLevel_, "pWarpM3DmaBuffer addr = %p\n", buffer);
}

// Takes hold at the next SetWarperM3DmaBuffer and leaves the phase where it was.
void CISPBESProcDrvFiske::SetEffect(std::uint32_t effect) { Effect = effect; }

// Multiplies a matrix stored row by row with v, then lets the effect replace w. out must not
// overlap v or m, which are still read after out[0] is written.
void CISPBESProcDrvFiske::BesMatrix3x1Multiply(const float* m, const float* v, float* out, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth, std::uint32_t outHeight) const {
    for (int row = 0; row < 3; ++row)
        out[row] = m[3 * row] * v[0] + m[3 * row + 1] * v[1] + m[3 * row + 2] * v[2];
    PELLUM_MESSAGE(debugLevel_, "Effect = %d \n", Effect);
    const auto phase = static_cast<float>(effect_phase);
    // Gives w of 1, 1.25, 1.5 or 1.75, whatever the matrix said.
    if (Effect == 1) out[2] = phase * 0.25f + 1;
    if (Effect != 2) return;

    // A smaller w reaches further into the input, which must have the room.
    constexpr float lower = 0.2f;
    constexpr double room = 1.0 / lower;
    const double across = 1.0 * inWidth / outWidth, down = 1.0 * inHeight / outHeight;
    // Both axes must shrink by about five or more. If either falls short, w stays as the matrix
    // gave it and both ratios are logged.
    if (across > room && down > room) {
        // Phases 0 to 3 give 0.2, 0.275, 0.35 and 0.425.
        out[2] = phase * 0.3f * 0.25f + lower;
        return;
    }
    PELLUM_MESSAGE(debugLevel_, "width = %d, outWidth = %d, width/outWidth = %f is less than 1.0/lower = %f, or\n", inWidth, outWidth, across, room);
    PELLUM_MESSAGE(debugLevel_, "height = %d, outHeight = %d, height/outHeight = %f is less than 1.0/lower = %f\n", inHeight, outHeight, down, room);
}
