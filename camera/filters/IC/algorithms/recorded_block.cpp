/*
 * Brings a recorded host block into the present layout and takes from it what a replayed frame
 * needs. HostMetadataOffsetAdjust moves the sections to their present places and sizes;
 * HostMetadataUpdate then fills in fields that older versions lacked, writing at fixed offsets
 * within those sections. The other functions check that a buffer fits the recorded picture,
 * restore exposure and black level settings into the frame's metadata, and copy detector state
 * into the new frame's block. Sections are optional, so each access first tests whether one is
 * there.
 */
#include "camera/filters/IC/algorithms/recorded_block.h"

#include "camera/bases/command.h"
#include "camera/common/SysUtil.h"
#include "camera/filters/IC/algorithms/gains.h"
#include "camera/records/host/section_of_pulse.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_faces.h"

#include <cstring>
#include <optional>
#include <string_view>

namespace ic {

namespace {

struct BlockPlace {
    std::uint8_t section;
    // In bytes from the start of the section.
    std::uint16_t at;
};
/// Blocks up to a version get a value, or a copy of another field.
struct BlockUpgrade {
    // Inclusive: a block of exactly this version still gets the row.
    std::uint16_t lastVersion;
    BlockPlace to;
    std::uint8_t size;
    // Its low bytes are written first; fields longer than 4 bytes are filled up with zeros.
    std::uint32_t value = 0;
    // This section number means that there is no source and that `value` counts.
    BlockPlace from = {CISP_META_DATA_TOT, 0};
};

// Each row is tested on its own, so a block of version 260 gets the rows from 263 on. No row reads
// what another one writes, which leaves their order free. Sizes and offsets must stay within the
// present sections, as nothing checks them when they are applied.
constexpr auto block_upgrades = [] {
    constexpr std::uint8_t input = CISP_META_DATA_INPUT, output = CISP_META_DATA_OUTPUT,
                           ae = CISP_META_DATA_AE, awb = CISP_META_DATA_AWB,
                           raw = CISP_META_DATA_RAWPROC, lux = CISP_META_DATA_LUX_ADAPTIVE;
    // clang-format off
    return std::to_array<BlockUpgrade>({
        {  18, {awb,      76},  4, 1},              // lscModulationEnable
        {  18, {awb,      84},  4, 256},            // lscStrength
        {  23, {raw,     134},  6, 0, {raw, 88}},   // the gains of the noise model
        {  29, {ae,     1700},  4, 256},
        {  29, {raw,     140},  4, 256},            // ev0Ratio
        {  30, {raw,     144},  4},
        { 256, {input,   400},  2, 5},              // inputKind
        { 258, {input,   404},  4},                 // the window is the whole frame
        { 258, {input,   408},  4, 0, {input, 24}},
        { 258, {input,   412},  4, 0, {input, 24}},
        { 259, {raw,     148},  4, 256},            // nrLevelWord
        { 263, {raw,     152},  2, 0, {ae, 4}},     // gainAnalog
        { 263, {raw,     154},  2, 0, {ae, 8}},     // gainSensor
        { 282, {lux,     160},  2, 256},
        { 290, {raw,      80},  2},                 // blcOffsetAdjust
        { 294, {output, 4130},  4},                 // the crop is the whole output
        { 294, {output, 4134},  4, 0, {output, 4}},
        { 513, {output, 4138},  2, 0x101},          // chromaOffset
        { 773, {lux,     176},  8, 0, {ae, 28}},    // brightness and its target
        {2076, {raw,     312}, 16},                 // blackAverage
    });
    // clang-format on
}();

void upgrade_apply(const HostBlock& block, const BlockUpgrade& row) {
    const auto to = block.bytes(row.to.section), from = block.bytes(row.from.section);
    if (to.empty()) return;
    if (!from.empty()) {
        // Source and target can be in the same section, hence a move that allows for overlap.
        std::memmove(&to[row.to.at], &from[row.from.at], row.size);
    } else if (row.from.section == CISP_META_DATA_TOT) {
        // Reached only by rows without a source. If a row names a source section that the block
        // lacks, its target stays as it is.
        std::memset(&to[row.to.at], 0, row.size);
        std::memcpy(&to[row.to.at], &row.value, std::min<std::size_t>(row.size, sizeof(row.value)));
    }
}

std::uint16_t black_level_gain(const sCIspMetaDataSharedInput& input) {
    // Limited to 16 so that the shift below can't go negative.
    const std::uint32_t bits = std::min<std::uint32_t>(input.bitsPerPixel, 16);
    // The black level is scaled to 16 bits: 64 at 10 bits is 4096, leaves a range of 61439 and
    // gives gain 237. A range of 0xDEFF gives exactly 256.
    const std::uint32_t range = 0xFFFF - (input.blackLevel << (16 - bits));
    return static_cast<std::uint16_t>(range != 0 ? 0xDEFF00 / range : 0);
}

/// The tone tables' grid gets the border that it has now.
void tone_tables_upgrade(std::span<std::byte> tables) {
    constexpr std::size_t grid_at = 2, layout_at = 35334;
    std::uint16_t grid[2];
    std::memcpy(grid, &tables[grid_at], sizeof(grid));
    // Three more cells each way, then the bytes of a row at 66 per cell, rounded up to 64: a grid
    // 16 wide has 19 cells, 1254 bytes and a stride of 1280. The 261 is 3 * 66 + 63.
    const std::uint16_t layout[] = {0, std::uint16_t(grid[0] + 3), std::uint16_t(grid[1] + 3),
                                    std::uint16_t((grid[0] * 66 + 261) & ~63)};
    std::memcpy(&tables[layout_at], layout, sizeof(layout));
}

bool has_old_origin(std::uint16_t version, const sCIspMetaDataSharedInput& input) {
    constexpr std::uint16_t mended_during = 1047;
    // The field may be filled to its end without a terminator, so its length is bounded.
    const std::string_view build(input.fwVersion,
                                 strnlen(input.fwVersion, sizeof(input.fwVersion)));
    // Version 1047 alone doesn't tell which origin was used, so for that one the build decides.
    return version < mended_during || (version == mended_during && (build == "DEVEVID-14.64.00" ||
                                                                    build == "ROVAVUV-14.63.03"));
}

} // namespace

// Must run once per block: a second run would subtract the read-out's origin again.
void old_crops_repair(std::uint16_t version, sCIspMetaDataSharedInput& input) {
    if (!has_old_origin(version, input)) return;
    const sRect16 readOut = input.sensorReadOutCropRect;
    if (input.geometryKind == 0) {
        // From the sensor's origin to that of the read-out: a window at 108 with the read-out at
        // 100 ends up at 8.
        input.window.x -= readOut.x;
        input.window.y -= readOut.y;
        return;
    }
    // For other geometries the recorded crops are given up, and each becomes the whole read-out.
    input.window = input.rawDMASrcCropRect = input.fesCrop = {0, 0, readOut.width, readOut.height};
    input.windowOutput = {readOut.width, readOut.height};
}

// Answers null on success, else the reason. All checks come before the first write to `block`, so
// a refused block stays as it was. `layout` is a copy, and the sections enabled here don't reach
// the caller's.
const char* HostMetadataOffsetAdjust(std::span<std::byte> block, HostLayout layout,
                                     std::span<std::byte> scratch) {
    if (!HostBlock(block.data(), block.size())) return "the block has no header";
    // Sections move within the same memory, so they are read from this copy. `scratch` must be at
    // least as long as the block.
    std::ranges::copy(block, scratch.begin());
    sCIspMetaDataShared header;
    std::memcpy(&header, scratch.data(), sizeof(header));
    // A view into `header`, not a copy. Sections beyond those known here are left out.
    const auto offsets =
        std::span(header.offsets).first(std::min<std::size_t>(header.count, CISP_META_DATA_TOT));
    // A directory with fewer entries is shorter.
    const std::size_t directory_end = offsetof(sCIspMetaDataShared, offsets) + offsets.size_bytes();

    const auto has = [&](std::size_t section) {
        return section < offsets.size() && offsets[section] != 0;
    };
    if (const char* const lacking = lacking_section(has)) return lacking;
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        if (offsets[i] == 0) continue;
        // An offset may point neither into the directory nor past the end.
        if (offsets[i] < directory_end || offsets[i] >= block.size())
            return "a section lies outside the block";
        if (!layout.enable(i, true)) return "metaDataParam[i].size > 0";
    }
    // The new arrangement has to fit into the old block, since it is built in place.
    if (layout.size() > block.size()) return "size >= metadataOffsetTableMax";

    // Gaps and the tails of sections that have grown read as zero afterwards. The header is left
    // out because it is rewritten at the end.
    std::ranges::fill(block.first(layout.size()).subspan(sizeof(header)), std::byte{});
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        if (offsets[i] == 0) continue;
        // The directory holds no sizes, so a section ends at the next higher offset, the block's
        // end or its present size, whichever comes first. With sections at 1000 and 1400 and a
        // present size of 600, 400 bytes are copied and 200 stay zero.
        std::size_t end = std::min(block.size(), std::size_t{offsets[i]} + layout[i].size);
        for (const std::size_t other : offsets)
            if (other > offsets[i]) end = std::min(end, other);
        std::memcpy(&block[layout[i].offset], &scratch[offsets[i]], end - offsets[i]);
    }
    // Comes after the loop, because it replaces the old offsets that `offsets` still looks at.
    layout.write_directory(header);
    std::memcpy(block.data(), &header, sizeof(header));
    return nullptr;
}

void HostMetadataUpdate(const HostBlock& block) {
    constexpr std::uint16_t last_without_black_gain = 782, last_without_tone_border = 805;
    auto* const input = block.section<sCIspMetaDataSharedInput>();
    auto* const raw = block.section<sCIspMetaDataSharedRawProc>();
    // Without both sections nothing is upgraded, not even the others.
    if (input == nullptr || raw == nullptr) return;
    const std::uint16_t version = block.header()->version;
    for (const BlockUpgrade& row : block_upgrades)
        if (version <= row.lastVersion) upgrade_apply(block, row);
    // Computed from the recorded bit depth and black level, so it can't be a constant in the
    // table.
    if (version <= last_without_black_gain) raw->blackLevelGain = black_level_gain(*input);
    if (const auto tables = block.bytes(CISP_META_DATA_LTM_LUTS);
        !tables.empty() && version <= last_without_tone_border)
        tone_tables_upgrade(tables);
    // These two sensors have no focus pixels.
    if (input->sensorId == 0x247 || input->sensorId == 0x237) raw->fpcEnabled = 0;
    old_crops_repair(version, *input);
}

bool holds_frame(const void* data, std::size_t stride, std::size_t size,
                 const sCIspMetaDataSharedInput& input, std::uint32_t format) {
    constexpr std::size_t alignment = 64, colour_bytes = 2;
    // The bytes of one line: for raw formats asked for as a picture of height 1, else two per
    // pixel.
    const std::uint64_t row =
        is_bayer(format) ? RawImageBufferSizeGet(input.size.width, 1, eFEPixelFormat{format},
                                                 eFEPixelPackType{input.packType})
                         : input.size.width * colour_bytes;
    // The stride is bounded before it is multiplied. Or-ing address and stride tests both for 64
    // at once: a colour line of 1000 pixels has 2000 bytes and needs a stride of at least 2048.
    return row != 0 && input.size.height != 0 && row <= stride && stride <= 0xFFFF &&
           stride * input.size.height <= size &&
           (reinterpret_cast<std::uintptr_t>(data) | stride) % alignment == 0;
}

std::uint16_t without_range_gain(std::uint64_t gain, std::uint32_t rangeGain) {
    // Rounds up, so that multiplying the range gain back in doesn't lose a step: 300 with range
    // gain 280 gives 275, and 275 * 280 / 256 is 300 again, where 274 would give 299. A range gain
    // of 0 gives 0.
    return gain16(quotient(gain * 256 + rangeGain - 1, rangeGain));
}

void replayed_settings_restore(const HostBlock& block, sMetaData& meta) {
    constexpr std::uint16_t last_without_gain_factor = 2331;
    constexpr std::int32_t plausible = 128;
    sAEMetaData& ae = meta.ae;
    const std::uint32_t range = meta.blackLevelRangeGain;
    if (const auto* const host = block.section<sCIspMetaDataSharedAE>()) {
        ae.flickerFreq = host->flickerFreq;
        const bool factor = block.header()->version > last_without_gain_factor;
        // Also keeps the division below from meeting a zero. The factor is the frame's own, not
        // the recorded one.
        if (!factor || ae.gainFactor32 == 0) ae.gainFactor32 = unity;
        // Newer blocks hold the gain with the factor in it: 1024 with a factor of 512 is 512
        // before the range gain is taken out.
        ae.gainDigi = without_range_gain(
            factor ? std::uint64_t{host->gainDigi32} * 256 / ae.gainFactor32 : host->gainDigi,
            range);
        ae.sifrTimeUs = host->sifrTime;
        ae.sifrAG = host->sifrGainAnalog;
        ae.sifrSensorDigitalGain = host->sifrGainSensor;
        ae.sifrDG = host->sifrGainDigi;
        ae.strobePattern = host->strobePattern;
        // -1 marks a frame without face light.
        ae.irMarker = host->faceLight != 0 ? host->irValueA : -1;
    }
    if (const auto* const projector = block.section<sCIspMetaDataSharedProjector>())
        ae.strobeSubMode = projector->variant;
    if (const auto* const raw = block.section<sCIspMetaDataSharedRawProc>()) {
        // The first average isn't restored but serves as the fallback below, so the caller must
        // have filled it before.
        std::int32_t* const sets[] = {meta.blc.average[1], meta.blc.latest[0], meta.blc.latest[1]};
        for (std::size_t set = 0; set < std::size(sets); ++set)
            for (std::size_t colour = 0; colour < 4; ++colour) {
                const std::int32_t it = raw->blackOthers[set][colour];
                // Values outside -128 to 128 give way to the frame's average of the same colour: a
                // recorded 200 is dropped, 128 is kept.
                sets[set][colour] =
                    it >= -plausible && it <= plausible ? it : meta.blc.average[0][colour];
            }
    }
    // Stands after the exposure section because it overrides the same fields when the second
    // exposure was configured.
    if (const auto* const sifr = block.section<sCIspMetaDataSharedSifr>();
        sifr && sifr->configured) {
        ae.sifrTimeUs = sifr->exposure;
        ae.sifrAG = sifr->gainAnalog;
        ae.sifrSensorDigitalGain = sifr->gainSensor;
        ae.sifrDG = without_range_gain(sifr->gainDigi32, range);
        meta.hr.gain = sifr->ratio;
    }
}

void checkpoints_copy(const HostBlock& recorded, const HostBlock& frame, int debugLevel) {
    enum : std::uint8_t { input = 0, ae = 2, raw = 7, projector = 28, faces = 35, attention = 40 };
    // clang-format off
    static constexpr struct { std::uint8_t section; std::uint16_t at, size; } carried[] = {
        {projector, 0, 84},
        {44, 28, 16}, {44, 56, 18},
        {faces, 9252, 8}, {faces, 9272, 8}, {faces, 9288, 12}, {faces, 9008, 244},
        {attention, 764, 208},
        {raw, 292, 20},
        {CISP_META_DATA_SIFR, 28, 8},
        {input, 504, 4}, {input, 516, 28}, {input, 592, 4}, {input, 608, 4}, {input, 636, 4},
        {input, 664, 12}, {input, 684, 12}, {input, 749, 1}, {input, 756, 1},
        {ae, 5224, 2},
    };
    // clang-format on
    struct Sections {
        std::span<const std::byte> from;
        std::span<std::byte> to;
    };
    // A detector's checkpoint is of use only to the version that has made it. The new section
    // doesn't name one yet: its detector has still to see the frame. The host can move sections at
    // any time, so who has found a pair uses that.
    const auto pair_of = [&](std::size_t section) -> std::optional<Sections> {
        const Sections it = {recorded.bytes(section), frame.bytes(section)};
        // 0 means that the section's version isn't compared; only the two detectors have one to
        // match.
        const std::uint16_t version = section == faces ? sCIspMetaDataSharedFD::thisVersion
                                      : section == attention
                                          ? sCIspMetaDataSharedAttention::thisVersion
                                          : 0;
        // The version is read from the first two bytes of the recorded section.
        if (it.from.empty() || it.to.empty() ||
            (version != 0 && camera::load<std::uint16_t>(&it.from[0]) != version))
            return std::nullopt;
        return it;
    };
    if (const auto it = pair_of(faces))
        PELLUM_MESSAGE(debugLevel, "FD Replay: Load ts %llu UUID %llu AlgoCheckpoint",
                       camera::load<unsigned long long>(&it->from[9252]),
                       camera::load<unsigned long long>(&it->from[9272]));
    if (pair_of(attention)) PELLUM_MESSAGE(debugLevel, "FD Replay: Load AD Checkpoint");
    // Offsets are the same on both sides, so both blocks must have the present layout. A section
    // that either side lacks is skipped without affecting the rest.
    for (const auto& [section, at, size] : carried)
        if (const auto it = pair_of(section)) std::memcpy(&it->to[at], &it->from[at], size);

    constexpr std::size_t flash_word_at = 3064;
    const auto* const lit = recorded.section<sCIspMetaDataSharedInput>();
    const auto exposure = pair_of(ae);
    if (lit == nullptr || !exposure) return;
    // Without an active strobe a zero is written, so that the frame doesn't keep a word of its
    // own.
    const auto word =
        lit->strobeActive ? camera::load<std::uint32_t>(&exposure->from[flash_word_at]) : 0;
    std::memcpy(&exposure->to[flash_word_at], &word, sizeof(word));
}

} // namespace ic
