#include "alwayson/audio/keyword/KeywordNetwork.h"

#include "arch/round_up.h"

#include <algorithm>

namespace nde {

bool KeywordNetwork::setup(Bytes section, Arena& arena) {
    const auto fits = [](std::uint32_t dimension) {
        return dimension >= 1 && dimension <= largest_dimension;
    };
    if (!read(section, 0, header_) || !fits(header_.inputs)) return false;
    if (header_.layers == 0 || !arena.take(layers_, header_.layers)) return false;
    const std::uint64_t table = sizeof header_ + arch::round_up(header_.commentLength, 4);
    const std::uint64_t dataArea = table + layers_.size() * sizeof(LayerEntry);

    std::uint32_t dimension = largest_ = header_.inputs;
    for (std::size_t i = 0; i < layers_.size(); ++i) {
        LayerEntry entry;
        if (!read(section, table + i * sizeof entry, entry) || !fits(entry.outputs)) return false;
        const auto data = part(section, dataArea + entry.offset, entry.length);
        if (!data) return false;
        layers_[i] = KeywordLayer::create(entry.kind, dimension, entry.outputs, *data, arena);
        if (!layers_[i]) return false;
        dimension = entry.outputs;
        largest_ = std::max(largest_, dimension);
    }
    return dimension == header_.outputs;
}

void KeywordNetwork::forward(const float* input, float* output) {
    float* next = static_cast<float*>(__builtin_alloca(2 * largest_ * sizeof(float)));
    float* other = next + largest_;
    for (KeywordLayer* layer : layers_.first(layers_.size() - 1)) {
        layer->forward(input, next);
        input = next;
        std::swap(next, other);
    }
    layers_.back()->forward(input, output);
}

void KeywordNetwork::resetState() {
    for (KeywordLayer* layer : layers_)
        layer->resetState();
}

} // namespace nde
