/*
 * Works out which candidates the H.264 mode decision may use, as enable bits in tables. The
 * defaults have to be set first, because build changes bit 0 of the candidate words and keeps
 * their other bits, as it keeps the low four bits of the lambda words. The intra enables are
 * refilled on each build.
 */
#include "encoder/avc/mode_decision_tables.h"

#include "encoder/print.h"

#include <algorithm>

namespace {

/// Candidates of a row that keep within the vectors of two macroblocks; bit j is word j.
struct Restriction {
    // An entry covers the rows after the previous entry's lastRow up to its own: {3, 0xC0001F,
    // ...} serves rows 2 and 3 and leaves P words 0 to 4, 22 and 23 enabled. Row 17 lies beyond
    // the last entry and isn't restricted.
    std::uint32_t lastRow, p, b;
};
constexpr Restriction kRestrictions[] = {
    {0, 0x1, 0x1},
    {1, 0x7, 0x207},
    {3, 0xC0001F, 0xC10E1F},
    {7, 0x1C0003F, 0x1C71E3F},
    {15, 0x1C000FF, 0x1FF7EFF},
    {16, 0x1C001FF, 0x1FFFFFF},
};

void disable(std::uint32_t& word) { word &= ~1u; }

} // namespace

void H264ModeDecisionTables::SetDefaultParameters() {
    *this = {};
    for (auto& table : candidates)
        for (auto& row : table)
            std::ranges::fill(row, kDefaultCandidate);
}

void H264ModeDecisionTables::build(const H264ModeDecisionOptions& options) {
    constexpr std::uint32_t kSkip = 1, kIntra = 0;     // candidate words
    constexpr std::uint32_t kBackward = 9, kLast = 21; // those that need a second list
    constexpr std::uint32_t kLambda = 256;

    // This must come first: it sets bits as well as clearing them, and would enable skip and intra
    // again after the loop.
    if (options.restrictMotionVectors) restrictMotionVectors();
    for (std::uint32_t row = 0; row < kRows; ++row) {
        std::for_each(candidates[I][row] + 1, candidates[I][row] + kCandidates, disable);
        std::for_each(candidates[P][row] + kBackward, candidates[P][row] + kLast + 1, disable);
        for (const PipeMode mode : {P, B}) {
            if (options.disable_skip_mode) disable(candidates[mode][row][kSkip]);
            if (options.disable_intra_mode) disable(candidates[mode][row][kIntra]);
        }
    }

    for (auto& triple : intraEnable)
        std::ranges::fill(triple, 1u);
    for (auto& [offset, lambda] : perQp) {
        // Keeps twelve bits above four empty ones: 0x1234 becomes 0x2340.
        offset = (options.MD_IntraOffset & 0xFFF) << 4;
        lambda = kLambda << 16 | (lambda & 0xF);
        if (options.enable_IPCM_in_IntraSlice) {
            encoderPrint("Disabling Intra Modes!!!!!!!!!!!!!\n");
            std::ranges::for_each(intraEnable[0], disable);
        }
    }
    for (auto& triple : intraEnable) {
        if (options.mode_8x8_transform == 0) disable(triple[Intra8x8]);
        if (options.mode_8x8_transform == 1) {
            disable(triple[Intra4x4]);
            disable(triple[Intra16x16]);
        }
    }
}

void H264ModeDecisionTables::restrictMotionVectors() {
    std::uint32_t row = 0;
    for (const auto& [lastRow, p, b] : kRestrictions)
        for (; row <= lastRow; ++row)
            for (std::uint32_t word = 0; word < kCandidates; ++word) {
                candidates[P][row][word] = (candidates[P][row][word] & ~1u) | (p >> word & 1);
                candidates[B][row][word] = (candidates[B][row][word] & ~1u) | (b >> word & 1);
            }
}
