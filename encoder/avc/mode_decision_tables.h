#pragma once

#include <cstdint>

/// What the mode-decision hardware may choose from, as a session's options allow. Bit 0 of a word
/// enables its candidate.
struct H264ModeDecisionOptions {
    std::uint8_t restrictMotionVectors = 0; ///< the level limits the vectors of two macroblocks
    std::uint8_t disable_skip_mode = 0;
    std::uint8_t disable_intra_mode = 0;
    std::uint8_t enable_IPCM_in_IntraSlice = 0;
    std::uint32_t mode_8x8_transform = 2; ///< 0 never, 1 always, 2 free choice
    std::uint32_t MD_IntraOffset = 0;
};

struct H264ModeDecisionTables {
    enum PipeMode { I, P, B };
    enum IntraSize { Intra4x4, Intra8x8, Intra16x16 };

    static constexpr std::uint32_t kRows = 18;
    static constexpr std::uint32_t kCandidates = 25;
    static constexpr std::uint32_t kDefaultCandidate = 0x01000001;
    static constexpr std::uint32_t kQps = 52;

    std::uint32_t candidates[3][kRows][kCandidates]; ///< by PipeMode
    std::uint32_t perQp[kQps][2];
    std::uint32_t intraEnable[2][3]; ///< I slices and the others, by IntraSize

    void SetDefaultParameters();
    void build(const H264ModeDecisionOptions& options);

  private:
    void restrictMotionVectors();
};
