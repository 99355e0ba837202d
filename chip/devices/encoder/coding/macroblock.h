#pragma once
// What both coders work on: 16 by 16 samples of luma with their chroma, and the symbols that stand
// for them on the way from the pipe to the entropy coder.

#include <array>
#include <cstdint>
#include <span>

namespace chip::video {

enum class SliceKind : std::uint8_t { p, b, i };

/// Luma, Cb and Cr, each line by line.
struct Samples {
    static constexpr int planes = 3;
    static constexpr int side(int plane) { return plane == 0 ? 16 : 8; }
    static constexpr int start(int plane) { return plane == 0 ? 0 : 192 + 64 * plane; }

    std::uint8_t& at(int plane, int x, int y) { return all[start(plane) + side(plane) * y + x]; }
    const std::uint8_t& at(int plane, int x, int y) const {
        return all[start(plane) + side(plane) * y + x];
    }
    bool operator==(const Samples&) const = default;

    std::array<std::uint8_t, 384> all;
};

struct Prediction {
    enum Mode : std::uint8_t { intra, pcm, skip, inter };
    static constexpr std::uint8_t unused = 0xF;

    bool is_intra() const { return mode == intra || mode == pcm; }
    unsigned index(int list) const { return list == 0 ? l0 : l1; }
    bool uses(int list) const { return !is_intra() && index(list) != unused; }

    Mode mode = intra;
    std::uint8_t l0 : 4 = unused; ///< indices of the references
    std::uint8_t l1 : 4 = unused;
};

struct Symbols {
    /// A dependent segment has a header of its own, but goes on with the slice before it.
    enum Begins : std::uint8_t { nothing, segment, slice };

    Begins begins = nothing;
    std::uint8_t ends = false;         ///< the slice or segment
    std::array<Prediction, 4> units{}; ///< of 8 by 8; H.264 has only the first, for all
    std::array<std::int16_t, 384> levels{};
};

/// Sums over the prediction units of a run. Skipped units count as inter, too.
struct Statistics {
    std::uint32_t intra = 0, inter = 0, skipped = 0;
    std::uint32_t intra_satd = 0, inter_satd = 0, skipped_satd = 0; ///< of the chosen modes
    std::uint32_t best_intra_satd = 0, best_inter_satd = 0;         ///< chosen or not

    void count(bool is_intra, bool is_skipped, std::uint32_t satd);
};

/// Which picture a reference is, and how its samples are weighted.
struct Reference {
    int list = 0;
    int index = 0;
    std::array<int, Samples::planes> weight{1, 1, 1};
    std::array<int, Samples::planes> offset{};
};

/// The mean of two references with their weights, which count in units of 2 to the power of -shift.
Samples mix(const Samples& a, const Reference& of_a, const Samples& b, const Reference& of_b,
            const std::array<int, Samples::planes>& shifts);

/// What a macroblock may be predicted from. Neighbours in other slices are null.
struct Surroundings {
    const Samples* left;
    const Samples* above;
    std::span<const Samples* const> references; ///< at the same place, in the coder's order
};

/// Chooses the prediction, quantises the rest, and reconstructs as a decoder will.
class MacroblockCoder {
  public:
    virtual ~MacroblockCoder() = default;
    virtual void code(const Samples& source, const Surroundings& around, Symbols& symbols,
                      Samples& reconstruction, Statistics& statistics) const = 0;
};

inline std::uint8_t clip_sample(int value) {
    return static_cast<std::uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value);
}

/// In place, without scaling.
void hadamard(std::array<int, 16>& block);
/// The sum of transformed differences in a square of luma, whose side is a multiple of 4.
std::uint32_t satd(const Samples& a, const Samples& b, int x, int y, int side);
/// The variance a luma sample.
std::uint32_t variance(const Samples& samples);
bool any(std::span<const std::int16_t> levels);

} // namespace chip::video
