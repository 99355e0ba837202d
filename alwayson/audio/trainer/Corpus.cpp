/*
 * Gathers feature frames from recordings, one label to each, and hands them out as network inputs.
 * A frame is cepstra floats in a row in features and one entry in labels, and the ranges count in
 * frames. normalise must come after the last add or append, since it scales everything in place
 * with one mean and deviation per coefficient.
 */
#include "alwayson/audio/trainer/Corpus.h"

#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/keyword/MeanNormaliser.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace trainer {
namespace {

constexpr std::size_t shift = 160, frame_middle = 200; ///< samples

} // namespace

void Corpus::add(const Take& take, Said said) {
    Blob memory(BlobDescription::buffer_size);
    nde::Arena arena(memory);
    nde::FrontEnd stage;
    nde::MeanNormaliser normaliser;
    nde::FrontEndParameters parameters = front_end;
    parameters.warpFactor = take.throat;
    if (!stage.setup(parameters, sample_rate, arena) ||
        !normaliser.setup(normalisation, cepstra, arena))
        throw std::runtime_error("no front end");
    const std::size_t first = labels.size();
    for (std::size_t at = 0; at + shift <= take.samples.size(); at += shift)
        if (stage.feed({&take.samples[at], shift})) {
            const std::span<const float> frame = normaliser.normalise(stage.features());
            features.insert(features.end(), frame.begin(), frame.end());
        }
    labels.resize(features.size() / cepstra, filler);
    takes.push_back({{first, labels.size()}, said});
    if (take.start == take.end) return;

    // Frame n is centred on sample 200 + 160n, and this picks the nearest: sample 1640 gives 1520
    // / 160, so frame 9. The arithmetic is unsigned, so a position must be at least 120.
    const auto frame = [&](std::size_t at) {
        return first + (at - frame_middle + shift / 2) / shift;
    };
    const Range range{frame(take.start), frame(take.end)};
    // Each state gets an equal share: in a phrase of 60 frames, frame 7 falls to state 7 * 12 / 60
    // = 1.
    for (std::size_t i = range.first; i < range.end; ++i)
        labels[i] = (i - range.first) * states / (range.end - range.first);
    phrases.push_back(range);
}

void Corpus::append(const Corpus& more) {
    // The offset is captured before labels grows below, or the ranges would point too far.
    const auto moved = [before = labels.size()](const Range& range) {
        return Range{before + range.first, before + range.end};
    };
    for (const Range& range : more.phrases)
        phrases.push_back(moved(range));
    for (const Heard& take : more.takes)
        takes.push_back({moved(take.frames), take.said});
    features.insert(features.end(), more.features.begin(), more.features.end());
    labels.insert(labels.end(), more.labels.begin(), more.labels.end());
}

void Corpus::normalise() {
    for (std::size_t c = 0; c < cepstra; ++c) {
        double sum = 0, squares = 0;
        for (std::size_t i = c; i < features.size(); i += cepstra)
            sum += features[i], squares += features[i] * features[i];
        mean[c] = sum / labels.size();
        deviation[c] = std::sqrt(squares / labels.size() - mean[c] * mean[c]);
        for (std::size_t i = c; i < features.size(); i += cepstra)
            features[i] =
                std::clamp((features[i] - mean[c]) / deviation[c], -input_span / 2, input_span / 2);
    }
}

Input Corpus::around(std::size_t frame) const {
    Input x;
    // Begins 12 frames back and ends 12 ahead, so that many must exist on both sides.
    const float* from = &features[(frame - stacked / 2) * cepstra];
    for (auto to = x.begin(); to != x.end(); from += stride * cepstra)
        to = std::copy_n(from, cepstra, to);
    return x;
}

std::vector<nde::StateEntry> Corpus::keyword() const {
    std::vector<nde::StateEntry> keyword;
    for (std::uint32_t s = 0; s < states; ++s) {
        const float frames = std::ranges::count(labels, s);
        // 600 frames of a state in 40 phrases make 15 for each, or 5 steps of 3 frames. There must
        // be a phrase to divide by.
        keyword.push_back({s, frames / phrases.size() / (frame_skip + 1)});
    }
    return keyword;
}

} // namespace trainer
