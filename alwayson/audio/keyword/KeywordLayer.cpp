#include "alwayson/audio/keyword/KeywordLayer.h"

#include "alwayson/audio/dsp/dsp.h"
#include "alwayson/audio/dsp/lanes.h"
#include "alwayson/audio/keyword/FrameStacker.h"
#include "alwayson/audio/keyword/quantised.h"
#include "arch/round_up.h"

#include <algorithm>
#include <numeric>

namespace nde {
namespace {

// --- activations ------------------------------------------------------------------------------

void sigmoid(float* v, int count) {
    const float one = 1;
    dsp_neg(v, 1, v, 1, count);
    dsp_exp(v, v, &count);
    dsp_add_scalar(v, 1, &one, v, 1, count);
    dsp_reciprocal(v, v, &count);
}

void log_softmax(float* v, int count) {
    constexpr int piece = 16;
    const float lowered = -*std::max_element(v, v + count);
    float sum = 0;
    for (int done = 0; done < count; done += piece) {
        float terms[piece] = {}, partial;
        const int used = std::min(piece, count - done);
        dsp_add_scalar(v + done, 1, &lowered, terms, 1, used);
        dsp_exp(terms, terms, &piece);
        dsp_sum(terms, 1, &partial, used);
        sum += partial;
    }
    const int one = 1;
    dsp_log(&sum, &sum, &one);
    const float offset = lowered - sum;
    dsp_add_scalar(v, 1, &offset, v, 1, count);
}

/// NaN passes.
void clip(float* v, int count) {
    const auto clipped = [](auto x) { return x <= 0 ? 0 : x > 1 ? 1 : x; };
    int i = 0;
#pragma GCC unroll 4
    for (; i + 4 <= count; i += 4)
        dsp::store(v + i, clipped(dsp::load(v + i)));
    for (; i < count; ++i)
        v[i] = clipped(v[i]);
}

// --- what comes before the activation ---------------------------------------------------------

/// Computes each output from its input and `Factors` numbers of its own.
template <unsigned Factors>
class ElementLayer : public KeywordLayer {
  protected:
    bool setup(Bytes data, Arena&) override {
        factors_ = view<float>(data, 0, Factors * inputs_);
        return inputs_ == outputs_ && (factors_ || Factors == 0);
    }
    ~ElementLayer() = default;
    const float* factors_ = nullptr;
};

class CopyLayer final : public ElementLayer<0> {
    void compute(const float* x, float* y) override { dsp::copy(y, x, inputs_); }
};

class BiasLayer final : public ElementLayer<1> {
    void compute(const float* x, float* y) override {
        std::transform(x, x + inputs_, factors_, y, std::plus{});
    }
};

class ScaleLayer final : public ElementLayer<1> {
    void compute(const float* x, float* y) override { dsp_mul(x, 1, factors_, 1, y, 1, inputs_); }
};

class ShiftAndScaleLayer final : public ElementLayer<2> {
    void compute(const float* x, float* y) override {
        const float* pair = factors_;
        const float* const end = x + inputs_;
#pragma GCC unroll 4
        for (; end - x >= 4; x += 4, y += 4, pair += 8) {
            const dsp::Lanes a = dsp::load(pair), b = dsp::load(pair + 4);
            dsp::store(y, (dsp::load(x) + __builtin_shufflevector(a, b, 0, 2, 4, 6)) *
                              __builtin_shufflevector(a, b, 1, 3, 5, 7));
        }
        for (; x != end; pair += 2)
            *y++ = (*x++ + pair[0]) * pair[1];
    }
};

class AffineLayer final : public KeywordLayer {
    bool setup(Bytes data, Arena&) override {
        weights_ = view<float>(data, 0, (inputs_ + 1) * outputs_);
        return weights_ != nullptr;
    }
    void compute(const float* x, float* y) override {
        std::copy_n(weights_ + inputs_ * outputs_, outputs_, y);
        dsp_sgemv(dsp_row_major, dsp_no_transpose, outputs_, inputs_, weights_, inputs_, x, 1, 1, 1,
                  y, 1);
    }
    const float* weights_ = nullptr; ///< and then the biases
};

/// The inputs, 0 to 1, become bytes. The product wants them signed, so they are lowered by 128, and
/// the biases raised by what that takes from each row.
class QuantisedLayer final : public KeywordLayer {
    using Wrapping = std::uint32_t __attribute__((vector_size(16)));

    bool setup(Bytes data, Arena& arena) override {
        row_ = arch::round_up(inputs_, quantised_row_unit);
        weights_ = view<std::int8_t>(data, 0, (row_ + 4) * outputs_ + sizeof scale_);
        if (!weights_ || !arena.take(biases_, arch::round_up(outputs_, 4))) return false;
        read(data, data.size() - sizeof scale_, scale_);
        scale_ = static_cast<float>(scale_ / 255.0);
        for (std::uint32_t r = 0; r < outputs_; ++r) {
            read(data, row_ * outputs_ + 4 * r, biases_[r]);
            biases_[r] += 128 * std::accumulate(weights_ + r * row_, weights_ + (r + 1) * row_, 0);
        }
        return true;
    }
    void compute(const float* x, float* y) override {
        auto* const bytes = static_cast<std::int8_t*>(__builtin_alloca(row_));
        quantise(x, inputs_, bytes, row_);
        for (std::uint32_t first = 0; first < outputs_; first += 4) {
            const std::uint32_t rows = std::min(outputs_ - first, 4u);
            const dsp::IntLanes sums = row_products(weights_ + first * row_, rows, bytes, row_);
            const auto biased =
                dsp::IntLanes(Wrapping(sums) + dsp::load<Wrapping>(&biases_[first]));
            const dsp::Lanes results = scale_ * __builtin_convertvector(biased, dsp::Lanes);
            if (rows == 4)
                dsp::store(y + first, results);
            else
                std::memcpy(y + first, &results, rows * sizeof(float));
        }
    }
    const std::int8_t* weights_ = nullptr;
    std::span<std::uint32_t> biases_; ///< unsigned, as the sums may wrap
    std::uint32_t row_ = 0;
    float scale_ = 0;
};

/// All groups of inputs share one small matrix.
class GroupedAffineLayer final : public KeywordLayer {
    bool setup(Bytes data, Arena&) override {
        if (data.size() < 4 || !read(data, data.size() - 4, groups_)) return false;
        if (groups_ == 0 || groups_ > inputs_ || outputs_ % groups_ != 0) return false;
        weights_ = view<float>(data, 0, (inputs_ / groups_ + 1) * (outputs_ / groups_) + 1);
        return weights_ != nullptr;
    }
    void compute(const float* x, float* y) override {
        const std::uint32_t columns = inputs_ / groups_, rows = outputs_ / groups_;
        for (std::uint32_t group = 0; group < groups_; ++group, x += columns)
            for (std::uint32_t j = 0; j < rows; ++j)
                *y++ = std::inner_product(x, x + columns, weights_ + j * columns, 0.0f) +
                       weights_[rows * columns + j];
    }
    const float* weights_ = nullptr; ///< and then the biases
    std::uint32_t groups_ = 0;
};

class GatherLayer final : public KeywordLayer {
    struct Run {
        std::uint32_t offset, count;
    };
    bool setup(Bytes data, Arena& arena) override {
        std::size_t count = 0;
        std::uint64_t gathered = 0;
        for (Run run;; ++count, gathered += run.count) {
            if (!read(data, count * sizeof run, run)) return false;
            if (run.count == 0) break;
            if (std::uint64_t{run.offset} + run.count > inputs_) return false;
        }
        if (gathered != outputs_ || !arena.take(runs_, count)) return false;
        std::memcpy(runs_.data(), data.data(), runs_.size_bytes());
        return true;
    }
    void compute(const float* x, float* y) override {
        for (const Run& run : runs_)
            y = std::copy_n(x + run.offset, run.count, y);
    }
    std::span<Run> runs_;
};

class StackingLayer final : public KeywordLayer {
    bool setup(Bytes data, Arena& arena) override {
        FrameStacker::Shape shape{outputs_ / inputs_, inputs_, false};
        return outputs_ % inputs_ == 0 && read(data, 0, shape.skipNewest) &&
               read(data, 4, shape.gap) && stacker_.setup(shape, arena);
    }
    void compute(const float* x, float* y) override {
        stacker_.push(x);
        stacker_.output(y);
    }
    void resetState() override { stacker_.reset(); }
    FrameStacker stacker_;
};

template <typename Layer>
KeywordLayer* make(Arena& arena) {
    return arena.make<Layer>();
}

struct KindRow {
    LayerKind kind;
    KeywordLayer* (*make)(Arena&);
    KeywordLayer::Activation activation = nullptr;
};
constexpr KindRow kinds[] = {
    {LayerKind::affine, make<AffineLayer>},
    {LayerKind::affine_sigmoid, make<AffineLayer>, sigmoid},
    {LayerKind::affine_log_softmax, make<AffineLayer>, log_softmax},
    {LayerKind::quantised, make<QuantisedLayer>},
    {LayerKind::quantised_sigmoid, make<QuantisedLayer>, sigmoid},
    {LayerKind::quantised_log_softmax, make<QuantisedLayer>, log_softmax},
    {LayerKind::shift_and_scale, make<ShiftAndScaleLayer>},
    {LayerKind::bias, make<BiasLayer>},
    {LayerKind::scale, make<ScaleLayer>},
    {LayerKind::clip, make<CopyLayer>, clip},
    {LayerKind::sigmoid, make<CopyLayer>, sigmoid},
    {LayerKind::stacking, make<StackingLayer>},
    {LayerKind::grouped_affine, make<GroupedAffineLayer>},
    {LayerKind::gather, make<GatherLayer>},
};

} // namespace

KeywordLayer* KeywordLayer::create(LayerKind kind, std::uint32_t inputs, std::uint32_t outputs,
                                   Bytes data, Arena& arena) {
    const auto row = std::ranges::find(kinds, kind, &KindRow::kind);
    KeywordLayer* const layer = row == std::end(kinds) ? nullptr : row->make(arena);
    if (!layer) return nullptr;
    layer->inputs_ = inputs;
    layer->outputs_ = outputs;
    layer->activation_ = row->activation;
    return layer->setup(data, arena) ? layer : nullptr;
}

} // namespace nde
