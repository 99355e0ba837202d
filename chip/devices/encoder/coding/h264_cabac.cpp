// The arithmetic code of H.264.

#include "chip/devices/encoder/coding/arithmetic_coder.h"
#include "chip/devices/encoder/coding/h264_contexts.h"
#include "chip/devices/encoder/coding/h264_writer.h"

#include <algorithm>
#include <cstdlib>

namespace chip::video {
namespace {

// Breaks each syntax element into bins for coder_ and picks their contexts from what is already
// coded: the neighbours left_ and above_, or earlier parts of the same element. A decoder makes
// the same choices from what it has read, so the order of the bins and their contexts are part of
// the format. begin_data must run before the first bin of a slice, since it loads the contexts.
class CabacWriter final : public H264Writer {
  public:
    explicit CabacWriter(const Settings& settings) : H264Writer(settings) {}

    std::uint32_t bins() const override { return coder_.bins(); }

  private:
    // The first context of each syntax element.
    enum : unsigned {
        i_type = 3,
        p_skip = 11,
        p_type = 14,
        p_intra_type = 17,
        b_skip = 24,
        b_type = 27,
        b_intra_type = 32,
        vector_x = 40,
        vector_y = 47,
        reference_index = 54,
        qp_delta = 60,
        chroma_prediction = 64,
        luma_pattern = 73,
        chroma_pattern = 77,
        coded_block = 85,
        significant = 105,
        last_significant = 166,
        level_size = 227,
    };

    void begin_data() override {
        using namespace h264_contexts;
        const auto begin = [this](Start start) {
            return ArithmeticCoder::initial(start.slope, start.intercept, settings_.qp);
        };
        // The contexts common to the slice kinds come first and those for this kind follow
        // directly, so the numbers in the enum index a single array.
        const auto rest = std::ranges::transform(common, contexts_.begin(), begin).out;
        std::ranges::transform(settings_.kind == SliceKind::i ? intra : inter, rest, begin);
        transform_size_ = begin(transform_size);
        // The arithmetic code starts on a byte boundary, and H.264 fills the gap with ones.
        out_.align(true);
    }

    void skip_flag(bool skipped) override {
        put((settings_.kind == SliceKind::p ? p_skip : b_skip) + coded_neighbours(), skipped);
    }

    void type() override {
        const bool intra = current_.unit.is_intra();
        if (settings_.kind == SliceKind::i) {
            put(i_type + coded_neighbours(), true);
            intra_type({i_type + 3, i_type + 4, i_type + 5, i_type + 6, i_type + 7});
        } else if (settings_.kind == SliceKind::p) {
            put(p_type, intra);
            if (intra) return intra_suffix(p_intra_type);
            // Three false bins are a 16x16 block predicted from list 0.
            put(p_type + 1, false);
            put(p_type + 2, false);
        } else {
            put(b_type + coded_neighbours(), true);
            put(b_type + 3, intra);
            // 1 0 0 predicts from list 0, 1 0 1 from list 1.
            if (!intra) return put(b_type + 5, !current_.unit.uses(0));
            put(b_type + 4, true);
            // With the bins before them, these make 1 1 1 1 0 1, the prefix of intra types in B
            // slices.
            for (const bool bin : {true, false, true})
                put(b_type + 5, bin);
            intra_suffix(b_intra_type);
        }
    }

    void intra_suffix(unsigned first) {
        put(first, true);
        intra_type({first + 1, first + 2, first + 2, first + 3, first + 3});
    }

    // The contexts are those of luma, of chroma twice, and of the two bits of the mode.
    void intra_type(const std::array<unsigned, 5>& contexts) {
        const bool pcm = current_.unit.mode == Prediction::pcm;
        // For PCM this ends the arithmetic code and aligns the output, so raw samples can follow.
        // The next bin starts a new code, with the contexts as they are.
        coder_.terminate(pcm);
        if (pcm) return;
        put(contexts[0], current_.luma_pattern() != 0);
        put(contexts[1], current_.chroma_pattern() != 0);
        if (current_.chroma_pattern() != 0) put(contexts[2], current_.chroma_pattern() == 2);
        // 1 0 is mode 2, DC prediction.
        put(contexts[3], true);
        put(contexts[4], false);
    }

    void chroma_mode() override { put(chroma_prediction, false); }

    void reference(int list) override {
        const auto is_far = [list](const Macroblock* neighbour) {
            return neighbour && neighbour->unit.uses(list) && neighbour->unit.index(list) > 0;
        };
        const unsigned index = current_.unit.index(list);
        // Index 2 gives true, true, false, the last two in contexts 58 and 59.
        for (unsigned i = 0; i <= index; ++i)
            put(reference_index + (i == 0   ? is_far(left_) + 2 * is_far(above_)
                                   : i == 1 ? 4
                                            : 5),
                i < index);
    }

    void zero_vector() override {
        put(vector_x, false);
        put(vector_y, false);
    }

    void pattern() override {
        const auto is_empty = [](const Macroblock* macroblock, unsigned quarter) {
            return macroblock && !(macroblock->pattern >> quarter & 1);
        };
        // Flipping bit 0 or bit 1 of a quarter gives its horizontal or vertical neighbour. For
        // quarter 2 the left one is quarter 3 of left_ and the upper one is quarter 0 of this
        // macroblock. A missing neighbour counts as not empty.
        for (unsigned quarter = 0; quarter < 4; ++quarter)
            put(luma_pattern + is_empty(quarter & 1 ? &current_ : left_, quarter ^ 1) +
                    2 * is_empty(quarter & 2 ? &current_ : above_, quarter ^ 2),
                !is_empty(&current_, quarter));
        // The second bin is sent only if the first is true: patterns 0, 1 and 2 give 0, 1 0 and 1
        // 1.
        for (unsigned bin = 0; bin < 2 && bin <= current_.chroma_pattern(); ++bin) {
            const auto exceeds = [bin](const Macroblock* macroblock) {
                return macroblock && macroblock->chroma_pattern() > bin;
            };
            put(chroma_pattern + 4 * bin + exceeds(left_) + 2 * exceeds(above_),
                exceeds(&current_));
        }
    }

    // The flag is never true here, so no neighbour can select another context and one is enough.
    void no_8x8_transform() override { coder_.put(transform_size_, false); }
    void same_qp() override { put(qp_delta, false); }
    void end_macroblock(bool ends_slice) override { coder_.terminate(ends_slice); }

    void block(Category category, std::span<const std::int16_t> levels, int left,
               int above) override {
        const auto is_coded = [this](int count) {
            return count == absent ? current_.unit.is_intra() : count > 0;
        };
        std::size_t end = levels.size();
        while (end > 0 && levels[end - 1] == 0)
            --end;
        put(coded_block + 4 * category + is_coded(left) + 2 * is_coded(above), end > 0);

        constexpr unsigned first_position[] = {0, 15, 29, 44, 47}; // by Category
        // The last position has no flags: if no earlier level was marked as the last, this one
        // must be nonzero. In a block of 16 with levels at 0 and 15, positions 0 to 14 are flagged
        // and 15 is implied.
        for (unsigned i = 0; i < std::min(end, levels.size() - 1); ++i) {
            const unsigned position = first_position[category] + i;
            put(significant + position, levels[i] != 0);
            if (levels[i] != 0) put(last_significant + position, i + 1 == end);
        }
        sizes(category, levels.first(end));
    }

    void sizes(Category category, std::span<const std::int16_t> levels) {
        constexpr unsigned first_size[] = {0, 10, 20, 30, 39}; // by Category
        constexpr unsigned longest_prefix = 14;
        const unsigned first = level_size + first_size[category];
        unsigned ones = 0, larger = 0;
        // Sizes go from the last level back, and the contexts follow the counts of ones and larger
        // levels already written.
        for (std::size_t i = levels.size(); i-- > 0;) {
            if (levels[i] == 0) continue;
            const unsigned rest = std::abs(levels[i]) - 1;
            put(first + (larger > 0 ? 0 : std::min(ones + 1, 4u)), rest > 0);
            // Chroma DC has only 9 contexts, 30 to 38, so its cap is 3; with 4 it would run into
            // those of the next category.
            for (unsigned bin = 1; bin <= rest && bin < longest_prefix; ++bin)
                put(first + 5 + std::min(larger, category == chroma_dc ? 3u : 4u), bin < rest);
            // Level -20 has rest 19: 14 true bins without a closing false, then 5 as 1 1 0 1 0,
            // then sign 1.
            if (rest >= longest_prefix) coder_.bypass_golomb(rest - longest_prefix, 0);
            coder_.bypass(levels[i] < 0);
            ++(rest > 0 ? larger : ones);
        }
    }

    unsigned coded_neighbours() const {
        return (left_ && left_->unit.mode != Prediction::skip) +
               (above_ && above_->unit.mode != Prediction::skip);
    }
    void put(unsigned context, bool bin) { coder_.put(contexts_[context], bin); }

    ArithmeticCoder coder_{out_};
    std::array<ArithmeticCoder::Context, h264_contexts::count> contexts_{};
    ArithmeticCoder::Context transform_size_ = 0;
};

} // namespace

std::unique_ptr<H264Writer> create_cabac_writer(const H264Writer::Settings& settings) {
    return std::make_unique<CabacWriter>(settings);
}

} // namespace chip::video
