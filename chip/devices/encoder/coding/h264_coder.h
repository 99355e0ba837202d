#pragma once

#include "chip/devices/encoder/coding/macroblock.h"

#include <vector>

namespace chip::video {

int h264_chroma_qp(int qp);

/// H.264 macroblocks: intra 16x16 DC, I_PCM, 16x16 from one reference without motion, and P skip.
///
/// Their levels lie in blocks of 16 in coding order, each in the order of its scan. Where DC levels
/// are coded apart, the n-th of them stands first in the n-th block. I_PCM has its samples there.
class H264Coder final : public MacroblockCoder {
  public:
    using Weights = std::array<std::uint8_t, 16>; ///< line by line, none of them 0

    struct Settings {
        SliceKind kind = SliceKind::i;
        int qp = 26;
        std::array<int, 2> chroma_qp_offsets{};
        bool intra = true; ///< without it, I slices are I_PCM
        bool skip = true;
        std::array<std::array<Weights, Samples::planes>, 2> scaling{}; ///< intra, inter
        std::vector<Reference> references{};
        std::array<int, Samples::planes> weight_shifts{};
    };

    explicit H264Coder(const Settings& settings);

    void code(const Samples& source, const Surroundings& around, Symbols& symbols,
              Samples& reconstruction, Statistics& statistics) const override;

    /// Where the n-th block of a plane lies, in blocks.
    static constexpr int block_x(int n) { return (n & 1) | (n >> 1 & 2); }
    static constexpr int block_y(int n) { return (n >> 1 & 1) | (n >> 2 & 2); }

  private:
    using Block = std::array<int, 16>;

    class Quantiser {
      public:
        Quantiser() = default;
        Quantiser(int qp, const Weights& weights, bool intra);

        std::int16_t level(int coefficient, int position, int extra_shift = 0) const;
        int coefficient(int level, int position, int shift = 4) const;
        int chroma_dc(int level) const { return level * scales_[0] * (1 << octave_) >> 5; }

      private:
        Block factors_{}, scales_{};
        int octave_ = 0;
        int rounding_ = 0;
    };

    /// `picture` comes as the prediction and leaves as the reconstruction.
    void code_plane(int plane, bool intra, const Samples& source, Samples& picture,
                    std::int16_t* levels) const;
    static void code_luma_dc(const Quantiser& quantiser, std::span<Block> blocks,
                             std::int16_t* levels);
    static void code_chroma_dc(const Quantiser& quantiser, std::span<Block> blocks,
                               std::int16_t* levels);

    Settings settings_;
    Quantiser quantisers_[2][Samples::planes];
};

} // namespace chip::video
