// The variable-length codes of H.264.

#include "chip/devices/encoder/coding/h264_writer.h"

#include <algorithm>
#include <cstdlib>

namespace chip::video {
namespace {

// A code word is the value padded with leading zeros to the given bits: {1, 3} is 001.
struct Code {
    std::uint8_t value, bits;
};

// clang-format off
// By the number of levels and of trailing ones, for neighbours with few, some and many levels.
constexpr Code coeff_tokens[3][17][4] = {
    {{{1, 1}}, {{5, 6}, {1, 2}}, {{7, 8}, {4, 6}, {1, 3}},
     {{7, 9}, {6, 8}, {5, 7}, {3, 5}},         {{7, 10}, {6, 9}, {5, 8}, {3, 6}},
     {{7, 11}, {6, 10}, {5, 9}, {4, 7}},       {{15, 13}, {6, 11}, {5, 10}, {4, 8}},
     {{11, 13}, {14, 13}, {5, 11}, {4, 9}},    {{8, 13}, {10, 13}, {13, 13}, {4, 10}},
     {{15, 14}, {14, 14}, {9, 13}, {4, 11}},   {{11, 14}, {10, 14}, {13, 14}, {12, 13}},
     {{15, 15}, {14, 15}, {9, 14}, {12, 14}},  {{11, 15}, {10, 15}, {13, 15}, {8, 14}},
     {{15, 16}, {1, 15}, {9, 15}, {12, 15}},   {{11, 16}, {14, 16}, {13, 16}, {8, 15}},
     {{7, 16}, {10, 16}, {9, 16}, {12, 16}},   {{4, 16}, {6, 16}, {5, 16}, {8, 16}}},
    {{{3, 2}}, {{11, 6}, {2, 2}}, {{7, 6}, {7, 5}, {3, 3}},
     {{7, 7}, {10, 6}, {9, 6}, {5, 4}},        {{7, 8}, {6, 6}, {5, 6}, {4, 4}},
     {{4, 8}, {6, 7}, {5, 7}, {6, 5}},         {{7, 9}, {6, 8}, {5, 8}, {8, 6}},
     {{15, 11}, {6, 9}, {5, 9}, {4, 6}},       {{11, 11}, {14, 11}, {13, 11}, {4, 7}},
     {{15, 12}, {10, 11}, {9, 11}, {4, 9}},    {{11, 12}, {14, 12}, {13, 12}, {12, 11}},
     {{8, 12}, {10, 12}, {9, 12}, {8, 11}},    {{15, 13}, {14, 13}, {13, 13}, {12, 12}},
     {{11, 13}, {10, 13}, {9, 13}, {12, 13}},  {{7, 13}, {11, 14}, {6, 13}, {8, 13}},
     {{9, 14}, {8, 14}, {10, 14}, {1, 13}},    {{7, 14}, {6, 14}, {5, 14}, {4, 14}}},
    {{{15, 4}}, {{15, 6}, {14, 4}}, {{11, 6}, {15, 5}, {13, 4}},
     {{8, 6}, {12, 5}, {14, 5}, {12, 4}},      {{15, 7}, {10, 5}, {11, 5}, {11, 4}},
     {{11, 7}, {8, 5}, {9, 5}, {10, 4}},       {{9, 7}, {14, 6}, {13, 6}, {9, 4}},
     {{8, 7}, {10, 6}, {9, 6}, {8, 4}},        {{15, 8}, {14, 7}, {13, 7}, {13, 5}},
     {{11, 8}, {14, 8}, {10, 7}, {12, 6}},     {{15, 9}, {10, 8}, {13, 8}, {12, 7}},
     {{11, 9}, {14, 9}, {9, 8}, {12, 8}},      {{8, 9}, {10, 9}, {13, 9}, {8, 8}},
     {{13, 10}, {7, 9}, {9, 9}, {12, 9}},      {{9, 10}, {12, 10}, {11, 10}, {10, 10}},
     {{5, 10}, {8, 10}, {7, 10}, {6, 10}},     {{1, 10}, {4, 10}, {3, 10}, {2, 10}}}};

constexpr Code chroma_dc_tokens[5][4] = {
    {{1, 2}}, {{7, 6}, {1, 1}}, {{4, 6}, {6, 6}, {1, 3}},
    {{3, 6}, {3, 7}, {2, 7}, {5, 6}}, {{2, 6}, {3, 8}, {2, 8}, {0, 7}}};

// By the number of levels less one.
constexpr Code total_zeros[15][16] = {
    {{1, 1}, {3, 3}, {2, 3}, {3, 4}, {2, 4}, {3, 5}, {2, 5}, {3, 6},
     {2, 6}, {3, 7}, {2, 7}, {3, 8}, {2, 8}, {3, 9}, {2, 9}, {1, 9}},
    {{7, 3}, {6, 3}, {5, 3}, {4, 3}, {3, 3}, {5, 4}, {4, 4}, {3, 4},
     {2, 4}, {3, 5}, {2, 5}, {3, 6}, {2, 6}, {1, 6}, {0, 6}},
    {{5, 4}, {7, 3}, {6, 3}, {5, 3}, {4, 4}, {3, 4}, {4, 3}, {3, 3},
     {2, 4}, {3, 5}, {2, 5}, {1, 6}, {1, 5}, {0, 6}},
    {{3, 5}, {7, 3}, {5, 4}, {4, 4}, {6, 3}, {5, 3}, {4, 3}, {3, 4},
     {3, 3}, {2, 4}, {2, 5}, {1, 5}, {0, 5}},
    {{5, 4}, {4, 4}, {3, 4}, {7, 3}, {6, 3}, {5, 3}, {4, 3}, {3, 3},
     {2, 4}, {1, 5}, {1, 4}, {0, 5}},
    {{1, 6}, {1, 5}, {7, 3}, {6, 3}, {5, 3}, {4, 3}, {3, 3}, {2, 3}, {1, 4}, {1, 3}, {0, 6}},
    {{1, 6}, {1, 5}, {5, 3}, {4, 3}, {3, 3}, {3, 2}, {2, 3}, {1, 4}, {1, 3}, {0, 6}},
    {{1, 6}, {1, 4}, {1, 5}, {3, 3}, {3, 2}, {2, 2}, {2, 3}, {1, 3}, {0, 6}},
    {{1, 6}, {0, 6}, {1, 4}, {3, 2}, {2, 2}, {1, 3}, {1, 2}, {1, 5}},
    {{1, 5}, {0, 5}, {1, 3}, {3, 2}, {2, 2}, {1, 2}, {1, 4}},
    {{0, 4}, {1, 4}, {1, 3}, {2, 3}, {1, 1}, {3, 3}},
    {{0, 4}, {1, 4}, {1, 2}, {1, 1}, {1, 3}},
    {{0, 3}, {1, 3}, {1, 1}, {1, 2}},
    {{0, 2}, {1, 2}, {1, 1}},
    {{0, 1}, {1, 1}}};

// By the number of levels less one, then by the zeros. Each row is one shorter, as one more level
// leaves room for one zero fewer.
constexpr Code chroma_dc_total_zeros[3][4] = {
    {{1, 1}, {1, 2}, {1, 3}, {0, 3}}, {{1, 1}, {1, 2}, {0, 2}}, {{1, 1}, {0, 1}}};

// By the zeros that are left less one.
constexpr Code runs_before[7][15] = {
    {{1, 1}, {0, 1}},
    {{1, 1}, {1, 2}, {0, 2}},
    {{3, 2}, {2, 2}, {1, 2}, {0, 2}},
    {{3, 2}, {2, 2}, {1, 2}, {1, 3}, {0, 3}},
    {{3, 2}, {2, 2}, {3, 3}, {2, 3}, {1, 3}, {0, 3}},
    {{3, 2}, {0, 3}, {1, 3}, {3, 3}, {2, 3}, {5, 3}, {4, 3}},
    {{7, 3}, {6, 3}, {5, 3}, {4, 3}, {3, 3}, {2, 3}, {1, 3}, {1, 4},
     {1, 5}, {1, 6}, {1, 7}, {1, 8}, {1, 9}, {1, 10}, {1, 11}}};
// clang-format on

// The coded block patterns of inter macroblocks, in the order of their codes.
constexpr std::uint8_t inter_patterns[48] = {
    0,  16, 1,  2,  4,  8,  32, 3,  5,  10, 12, 15, 47, 7,  11, 13, 14, 6,  9,  31, 35, 37, 42, 44,
    33, 34, 36, 40, 39, 43, 45, 46, 17, 18, 20, 24, 19, 21, 26, 28, 23, 27, 29, 30, 22, 25, 38, 41};

// Writes syntax elements as separate code words, from tables, as Exp-Golomb numbers or as plain
// bits. The only state this class adds is the run of skipped macroblocks, which is written before
// the next coded one or at the end of the slice. A block's token depends on the level counts of
// its neighbours, so these must be known before block is called.
class CavlcWriter final : public H264Writer {
  public:
    explicit CavlcWriter(const Settings& settings) : H264Writer(settings) {}

  private:
    void begin_data() override { skipped_ = 0; }

    void skip_flag(bool skipped) override {
        // The run goes before every coded macroblock, even when it is 0. Skip, skip, coded writes
        // 2, and another coded one right after writes 0.
        if (!skipped) out_.put_golomb(skipped_);
        skipped_ = skipped ? skipped_ + 1 : 0;
    }

    void type() override {
        constexpr unsigned first_intra[] = {5, 23, 0}; // by SliceKind
        constexpr unsigned intra_16x16_dc = 3, pcm = 25;
        const Prediction& unit = current_.unit;
        if (!unit.is_intra())
            return out_.put_golomb(settings_.kind == SliceKind::p ? 0 : unit.uses(0) ? 1 : 2);
        const unsigned first = first_intra[static_cast<int>(settings_.kind)];
        if (unit.mode == Prediction::intra)
            return out_.put_golomb(first + intra_16x16_dc + 4 * current_.chroma_pattern() +
                                   (current_.luma_pattern() ? 12 : 0));
        out_.put_golomb(first + pcm);
        out_.align();
    }

    void chroma_mode() override { out_.put_golomb(0); }

    void reference(int list) override {
        const unsigned index = current_.unit.index(list);
        // With two references one bit is enough, and H.264 sends it inverted: index 0 is 1 and
        // index 1 is 0.
        if (settings_.references[list] == 2) return out_.put(index == 0, 1);
        out_.put_golomb(index);
    }

    void zero_vector() override { out_.put(0b11, 2); }
    void pattern() override {
        // The code is the place in the table, so the pattern must be below 48: pattern 15 is at
        // place 11. Intra macroblocks carry theirs in the type instead.
        out_.put_golomb(std::ranges::find(inter_patterns, current_.pattern) - inter_patterns);
    }
    void no_8x8_transform() override { out_.put(0, 1); }
    void same_qp() override { out_.put_golomb(0); }

    void end_macroblock(bool ends_slice) override {
        if (!ends_slice) return;
        // Skipped macroblocks at the end have no coded one after them to write their run.
        if (skipped_ > 0) out_.put_golomb(skipped_);
        out_.put(1, 1);
        out_.align();
    }

    void block(Category category, std::span<const std::int16_t> levels, int left,
               int above) override {
        // From the end of the scan to its beginning.
        std::array<int, 16> positions;
        int count = 0, ones = 0;
        for (int i = static_cast<int>(levels.size()); i-- > 0;) {
            if (levels[i] == 0) continue;
            // Only an unbroken run of 1 or -1 from the end of the scan counts, up to three; ones
            // == count stops it at the first larger level. For 4, 0, -2, 1, 0, 0, -1 and then
            // zeros, count is 4, ones is 2 and positions starts 6, 3, 2, 0.
            if (ones == count && ones < 3 && std::abs(levels[i]) == 1) ++ones;
            positions[count++] = i;
        }
        put(token(category, count, ones, left, above));
        if (count == 0) return;

        for (int i = 0; i < ones; ++i)
            out_.put(levels[positions[i]] < 0, 1);
        unsigned suffix = count > 10 && ones < 3;
        for (int i = ones; i < count; ++i) {
            // Even codes are positive levels, odd ones negative. In the example -2 comes first and
            // gives 2 + 1 - 2 = 1, then 4 gives 6.
            const int value = levels[positions[i]], size = std::abs(value);
            // Behind fewer than three trailing ones, a level can't be one itself.
            put_level(2 * (size - 1) + (value < 0) - (i == ones && ones < 3 ? 2 : 0), suffix);
            suffix = std::max(suffix, 1u);
            // The suffix grows at sizes above 3, 6, 12, 24 and 48, up to 6 bits. As it was just
            // raised to at least 1, a first level of 4 can take it from 0 straight to 2.
            if (size > 3 << (suffix - 1) && suffix < 6) ++suffix;
        }

        // A full block has no zeros, and the tables have no row for it.
        if (count == static_cast<int>(levels.size())) return;
        int zeros = positions[0] + 1 - count;
        put(category == chroma_dc ? chroma_dc_total_zeros[count - 1][zeros]
                                  : total_zeros[count - 1][zeros]);
        // Each gap is written until no zeros are left; those before the first level are implied.
        // The example has 3 zeros and writes 2 with 3 left, 0 with 1 left and 1 with 1 left.
        for (int i = 1; i < count && zeros > 0; ++i) {
            const int run = positions[i - 1] - positions[i] - 1;
            put(runs_before[std::min(zeros, 7) - 1][run]);
            zeros -= run;
        }
    }

    Code token(Category category, int count, int ones, int left, int above) const {
        if (category == chroma_dc) return chroma_dc_tokens[count][ones];
        if (category == luma_dc) { // it has the neighbours of the first block
            // Blocks count row by row, so 3 ends the top row of the left macroblock and 12 begins
            // the bottom row of the upper one.
            left = left_ ? left_->counts[0][3] : absent;
            above = above_ ? above_->counts[0][12] : absent;
        }
        // The mean of both counts, rounded up, or the one that is there, or 0; the max needs
        // absent to be negative. Counts 3 and 6 give 5, which selects the third table.
        const int expected =
            left != absent && above != absent ? (left + above + 1) / 2 : std::max({left, above, 0});
        if (expected < 8) return coeff_tokens[std::min(expected / 2, 2)][count][ones];
        // Six fixed bits: 5 levels with 2 ones give 18. The value 3 is free for an empty block,
        // since a single level can't have three ones.
        return {static_cast<std::uint8_t>(count == 0 ? 3 : 4 * (count - 1) + ones), 6};
    }

    void put_level(unsigned code, unsigned suffix) {
        const auto put_parts = [this](unsigned prefix, unsigned rest, unsigned rest_bits) {
            out_.put(1, prefix + 1);
            out_.put(rest, rest_bits);
        };
        const unsigned escape = suffix == 0 ? 30 : 15 << suffix;
        // The escape has 12 bits for the rest, so code - escape must stay below 4096.
        if (code >= escape) return put_parts(15, code - escape, 12);
        // Without a suffix, prefix 14 covers codes 14 to 29: code 20 is prefix 14, then 6 in 4
        // bits.
        if (suffix == 0 && code >= 14) return put_parts(14, code - 14, 4);
        // BitWriter keeps only the low suffix bits of code: code 6 with suffix 1 is prefix 3 and a
        // 0, so 00010.
        put_parts(code >> suffix, code, suffix);
    }

    void put(Code code) { out_.put(code.value, code.bits); }

    unsigned skipped_ = 0;
};

} // namespace

std::unique_ptr<H264Writer> create_cavlc_writer(const H264Writer::Settings& settings) {
    return std::make_unique<CavlcWriter>(settings);
}

} // namespace chip::video
