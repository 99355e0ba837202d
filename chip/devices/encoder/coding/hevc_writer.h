#pragma once

#include "chip/devices/encoder/coding/arithmetic_coder.h"
#include "chip/devices/encoder/coding/hevc_contexts.h"
#include "chip/devices/encoder/coding/macroblock.h"

namespace chip::video {

/// Writes H.265 slice data in coding tree blocks of 32, each row as a wavefront substream. Tools
/// that the parameter sets allow and the coder doesn't have are written as off.
class HevcWriter {
  public:
    using Contexts = std::array<ArithmeticCoder::Context, hevc_contexts::count>;

    struct Settings {
        unsigned width = 1; ///< in macroblocks
        SliceKind kind = SliceKind::i;
        int qp = 26;
        std::array<unsigned, 2> references{}; ///< active in each list
        bool cabac_init = false, mvd_l1_zero = false;
        bool sao_luma = false, sao_chroma = false;
        bool pcm = false, transform_skip = false, transquant_bypass = false;
        bool qp_delta = false;
        unsigned qp_delta_depth = 0;
        bool intra_transform_splits = false, inter_transform_splits = false;
    };

    explicit HevcWriter(const Settings& settings);

    /// Two rows of macroblocks, one behind the other; the picture's last may come alone. Segments
    /// begin with the first macroblock and end with the last.
    Bytes write_row(std::span<const Symbols> macroblocks);

    /// What the next row begins with, unless it begins a slice.
    Contexts& wavefront() { return wavefront_; }
    std::uint32_t bits() const { return out_.bits(); }
    std::uint32_t residual_bits() const { return residual_bits_; }

  private:
    struct Position {
        int x, y;
    };

    void start_contexts();
    void tree_block(std::span<const Symbols> macroblocks, unsigned x, bool has_above);
    void coding_unit(const Symbols& symbols, int unit);
    void prediction_unit(const Prediction& prediction);
    void transform_unit(const Symbols& symbols, int unit);

    // In hevc_residual.cpp.
    void residual(std::span<const std::int16_t> levels, bool is_luma);
    void last_position(Position last, bool is_luma);
    void sizes(std::span<const int> levels, bool is_luma, unsigned set, bool& had_large);
    void remainder(unsigned value, unsigned rice);

    void put(unsigned context, bool bin) { coder_.put(contexts_[context], bin); }

    const Settings settings_;
    BitWriter out_;
    ArithmeticCoder coder_{out_};
    Contexts contexts_{}, wavefront_{};
    bool owes_qp_delta_ = false;
    std::uint32_t residual_bits_ = 0;
};

} // namespace chip::video
