#include "alwayson/audio/keyword/KeywordDecoder.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace nde {
namespace {

/// The entries of a model's states. Empty when the section has no such model.
Bytes find_model(Bytes section, std::uint32_t index) {
    std::uint32_t models, states;
    if (!read(section, 0, models) || index >= models) return {};
    for (std::uint64_t at = 4; read(section, at, states); --index) {
        const std::uint64_t size = std::uint64_t{states} * sizeof(StateEntry);
        if (index == 0) return part(section, at + 4, size).value_or(Bytes{});
        at += 4 + size;
    }
    return {};
}

} // namespace

bool KeywordDecoder::setup(const ModelParameters& model, Bytes network, Bytes keywords,
                           const Input& input, Arena& arena) {
    skip_ = model.frameSkip;
    earlyState_ = model.earlyState;
    return network_.setup(network, arena) && arena.take(outputs_, network_.shape().outputs) &&
           setupStates(model, keywords, input.framesPerSecond, arena) &&
           earlyState_ < states_.size() && setupInput(input, arena);
}

bool KeywordDecoder::setupStates(const ModelParameters& model, Bytes keywords,
                                 float framesPerSecond, Arena& arena) {
    const auto fill = [&](State& state, const StateEntry& entry) {
        if (entry.output >= outputs_.size() || !(entry.duration >= 1)) return false;
        const float stay = static_cast<float>(1 - 1.0 / entry.duration);
        state = {static_cast<std::int32_t>(entry.output), std::log(stay), std::log(1 - stay), {}};
        return true;
    };
    const Bytes keyword = find_model(keywords, model.keywordModel);
    const std::size_t count = keyword.size() / sizeof(StateEntry);
    if (count == 0 || !arena.take(states_, count + 2)) return false;
    StateEntry entry{};
    if (model.fillerModel >= 0 && !read(find_model(keywords, model.fillerModel), 0, entry))
        return false;
    if (!fill(states_[0], {entry.output, framesPerSecond * model.fillerSeconds})) return false;
    if (model.fillerModel < 0) states_[0].output = -1;
    for (std::size_t i = 0; i < count; ++i)
        if (!read(keyword, i * sizeof entry, entry) || !fill(states_[i + 1], entry)) return false;
    return true;
}

bool KeywordDecoder::setupInput(const Input& input, Arena& arena) {
    const NetworkHeader& shape = network_.shape();
    if (shape.stackedFrames < 2) return shape.inputs <= input.dimension;
    const std::uint64_t elements = shape.elementsPerFrame ? shape.elementsPerFrame : input.cepstra;
    return elements <= input.dimension &&
           stacker_.setup({shape.stackedFrames, static_cast<std::uint32_t>(elements), true},
                          arena) &&
           arena.take(stacked_, stacker_.outputSize()) && shape.inputs <= stacked_.size();
}

void KeywordDecoder::reset() {
    toSkip_ = frameIndex_ = framesSeen_ = 0;
    for (State& state : states_)
        state.path = {std::numeric_limits<float>::lowest(), 0};
    states_[0].path.score = 0;
    stacker_.reset();
    network_.resetState();
}

void KeywordDecoder::step(const float* frame) {
    ++framesSeen_;
    if (!stacked_.empty() && !stacker_.push(frame)) return;
    if (toSkip_ > 0) {
        --toSkip_;
        return;
    }
    toSkip_ = skip_;
    frameIndex_ += skip_ + 1;
    if (!stacked_.empty()) {
        stacker_.output(stacked_.data());
        frame = stacked_.data();
    }
    network_.forward(frame, outputs_.data());
    advance();
}

void KeywordDecoder::advance() {
    const auto leaving = [](const State& state) {
        return Path{state.path.score + state.move, state.path.start};
    };
    const std::size_t last = states_.size() - 2;
    for (std::size_t i = last; i > 0; --i) {
        State& state = states_[i];
        const Path entering = leaving(states_[i - 1]);
        state.path.score += state.stay;
        if (!(state.path.score > entering.score)) state.path = entering;
        state.path.score += outputs_[state.output];
    }
    State& filler = states_[0];
    const float score = filler.output < 0 ? std::ranges::max(outputs_) : outputs_[filler.output];
    filler.path = {score + (filler.path.score + filler.stay), frameIndex_};
    states_.back().path = leaving(states_[last]);

    const float reference = leaving(filler).score;
    for (State& state : states_)
        state.path.score -= reference;
}

} // namespace nde
