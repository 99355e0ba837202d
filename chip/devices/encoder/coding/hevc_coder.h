#pragma once

#include "chip/devices/encoder/coding/macroblock.h"

#include <vector>

namespace chip::video {

int hevc_chroma_qp(int qp);

/// Four H.265 coding units of 8 by 8: intra DC, or from one or two references without motion.
/// These depend only on what lies left of them and above, so that they can be made macroblock by
/// macroblock, whatever the order in which they are written.
class HevcCoder final : public MacroblockCoder {
  public:
    using Weights = std::array<std::uint8_t, 64>; ///< line by line, none of them 0

    struct Settings {
        int qp = 26;
        std::array<int, 2> chroma_qp_offsets{};
        bool intra = true; ///< where there are references
        /// Intra, inter; luma, and chroma with 16 entries.
        std::array<std::array<Weights, 2>, 2> scaling{};
        std::vector<Reference> references{};
        std::array<int, Samples::planes> weight_shifts{};
    };

    explicit HevcCoder(const Settings& settings);

    void code(const Samples& source, const Surroundings& around, Symbols& symbols,
              Samples& reconstruction, Statistics& statistics) const override;

    /// Where a unit's levels lie, line by line.
    static constexpr std::size_t first_level(int unit, int plane) {
        return Samples::start(plane) + unit * level_count(plane);
    }
    static constexpr std::size_t level_count(int plane) { return plane == 0 ? 64 : 16; }

  private:
    static constexpr std::size_t none = ~std::size_t{0};

    struct Candidate {
        Prediction prediction;
        std::size_t first, second; ///< references
    };
    struct Quantiser {
        std::array<int, 64> factors, scales;
        int shift, rounding;
    };

    Samples predict(const Candidate& candidate, const Surroundings& around) const;
    /// `picture` comes as the prediction and leaves as the reconstruction.
    template <int side>
    void code_block(int unit, int plane, const Samples& source, Samples& picture,
                    Symbols& symbols) const;

    Settings settings_;
    std::vector<Candidate> candidates_;
    Quantiser quantisers_[2][Samples::planes];
};

} // namespace chip::video
