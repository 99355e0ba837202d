// The short values of pi, the 257 in the bin positions and the two odd bins of the spectrum are
// what trained models have seen. Making them exact would change the features under those models.

#include "alwayson/audio/keyword/FrontEnd.h"

#include "alwayson/audio/dsp/dsp.h"
#include "alwayson/audio/dsp/lanes.h"
#include "arch/round_up.h"

#include <algorithm>
#include <cmath>

namespace nde {
namespace {

float mel_of(float hertz) { return 2595 * std::log10(static_cast<float>(1 + hertz / 700.0)); }
float hertz_of(float mel) { return (std::pow(10.0f, mel / 2595) - 1) * 700; }

/// 0 for a time that no counter holds.
std::uint32_t samples_in(float hundreds_of_ns, std::uint32_t sampleRate) {
    const double samples = static_cast<double>(hundreds_of_ns) * sampleRate / 1e7;
    return samples >= 1 && samples < 0x1p31 ? static_cast<std::uint32_t>(samples) : 0;
}

/// The kernels are fastest on whole vectors: weights are padded with zeros.
constexpr std::size_t padded(std::size_t count) { return arch::round_up(count, 4); }

} // namespace

bool FrontEnd::setup(const FrontEndParameters& parameters, std::uint32_t sampleRate, Arena& arena) {
    parameters_ = parameters;
    shift_ = samples_in(parameters.frameShift, sampleRate);
    const std::uint32_t length = samples_in(parameters.frameLength, sampleRate);
    const std::uint64_t dimension =
        parameters.useLogMel ? parameters.numFilters : parameters.cepstra();
    if (parameters.unsupportedOption || parameters.contextFrames) return false;
    if (shift_ == 0 || length <= points / 2 || length > points) return false;
    if (parameters.numFilters == 0 || dimension == 0) return false;
    if (parameters.includeC0 && !parameters.keepC0First && parameters.cepstra() > dimension)
        return false;

    return arena.take(carry_, length + 1) && arena.take(frame_, points) &&
           arena.take(spectrum_, points + 1) &&
           arena.take(energies_, padded(parameters.numFilters)) &&
           arena.take(features_, dimension) && buildWindow(length, arena) &&
           buildFilterBank(static_cast<float>(sampleRate) / 2, arena) &&
           (parameters.useLogMel || buildCosineTransform(arena));
}

bool FrontEnd::buildWindow(std::uint32_t length, Arena& arena) {
    if (!arena.take(window_, length)) return false;
    for (std::uint32_t i = 0; i < length; ++i) {
        const float cosine = std::cos(static_cast<float>(6.28318 * i / (length - 1)));
        window_[i] = parameters_.hammingWindow ? static_cast<float>(0.54 - 0.46 * cosine) : 1;
    }
    return true;
}

bool FrontEnd::buildFilterBank(float nyquist, Arena& arena) {
    const FrontEndParameters& p = parameters_;
    if (p.highFreq > nyquist + 1 || !arena.take(filters_, p.numFilters)) return false;
    const float low = p.lowFreq < 0 ? 0 : mel_of(p.lowFreq);
    const float high = mel_of(p.highFreq < 0 ? nyquist : std::min(p.highFreq, nyquist));
    const float step = static_cast<float>(static_cast<double>(high - low) / (p.numFilters + 1.0));
    const auto position = [&](std::uint32_t point) {
        return p.warpFactor * hertz_of(low + static_cast<float>(point) * step) / nyquist * bins;
    };
    const float leastHalf = p.minHalfWidth / nyquist * bins;
    for (std::uint32_t i = 0; i < p.numFilters; ++i) {
        const float centre = position(i + 1);
        if (!buildFilter(filters_[i], std::min(position(i), centre - leastHalf), centre,
                         std::max(position(i + 2), centre + leastHalf), arena))
            return false;
    }
    return true;
}

bool FrontEnd::buildFilter(Filter& filter, float left, float centre, float right, Arena& arena) {
    constexpr float farthest = 0x1p20;
    if (!(left > -farthest && left < centre && centre < right && right < farthest)) return false;
    const long first = std::clamp<long>(std::lrint(left), 0, bins);
    const long end = std::clamp<long>(std::lrint(right) + 1, first, bins);
    filter.start = static_cast<std::uint32_t>(first);
    if (!arena.take(filter.weights, padded(end - first))) return false;
    for (long bin = first; bin < end; ++bin) {
        const float at = static_cast<float>(bin);
        const float weight =
            at < centre ? (at - left) / (centre - left) : (right - at) / (right - centre);
        filter.weights[bin - first] = std::max(weight, 0.0f);
    }
    return true;
}

bool FrontEnd::buildCosineTransform(Arena& arena) {
    const std::uint32_t filters = parameters_.numFilters, length = parameters_.cepLifter;
    if (!arena.take(cosines_, features_.size() * energies_.size()) ||
        !arena.take(lifter_, features_.size()))
        return false;
    const float scale = std::sqrt(2 / static_cast<float>(filters));
    for (std::size_t j = 0; j < features_.size(); ++j) {
        for (std::uint32_t k = 0; k < filters; ++k)
            cosines_[j * energies_.size() + k] =
                scale * std::cos(static_cast<float>(3.14159 / filters * j * (k + 0.5)));
        lifter_[j] = length == 0 ? 1 : 1 + length / 2.0 * std::sin(3.14159 * j / length);
    }
    lifter_[0] = 1.4144271226587684 / std::sqrt(2.0);
    return true;
}

bool FrontEnd::feed(std::span<const std::int16_t> samples) {
    bool completed = false;
    while (!samples.empty()) {
        const std::size_t skipped = std::min<std::size_t>(toSkip_, samples.size());
        toSkip_ -= skipped;
        const std::size_t taken = std::min(carry_.size() - carried_, samples.size() - skipped);
        dsp::copy(&carry_[carried_], samples.data() + skipped, taken);
        carried_ += taken;
        samples = samples.subspan(skipped + taken);
        if (carried_ < carry_.size()) break;

        computeSpectrum();
        computeFeatures();
        completed = true;
        const std::uint32_t dropped = std::min(shift_, carried_);
        toSkip_ = shift_ - dropped;
        carried_ -= dropped;
        dsp::copy(carry_.data(), carry_.data() + dropped, carried_);
    }
    return completed;
}

void FrontEnd::computeSpectrum() {
    const std::size_t length = window_.size();
    float* const x = spectrum_.data();
    float* const y = frame_.data(); // stays 0 behind the frame's length
    const float one = 1, quarter = 0.25f, emphasis = -parameters_.preEmphasis;
    dsp_int16_to_float(carry_.data(), 1, x, 1, length + 1);
    dsp_scaled_sum(x + 1, 1, &one, x, 1, &emphasis, y, 1, length);
    if (parameters_.removeDC) {
        float mean;
        dsp_mean(y, 1, &mean, length);
        mean = -mean;
        dsp_add_scalar(y, 1, &mean, y, 1, length);
    }
    dsp_mul(y, 1, window_.data(), 1, y, 1, length);

    dsp_fft512_real(y, x);
    const float nyquist = x[1];
    x[points / 2] = 0;
    dsp_complex_mag_squared(x, 1, x, 1, points / 2);
    x[points / 2] = nyquist * nyquist;
    dsp_scale_offset(x, 1, &quarter, &one, x, 1, bins);
    const int count = bins;
    if (!parameters_.usePower) dsp_sqrt(x, x, &count);
}

void FrontEnd::computeFeatures() {
    float* const energies = parameters_.useLogMel ? features_.data() : energies_.data();
    const int count = static_cast<int>(filters_.size());
    for (int i = 0; i < count; ++i) {
        const auto& [start, weights] = filters_[i];
        dsp_dot(&spectrum_[start], 1, weights.data(), 1, &energies[i], weights.size());
    }
    const float floor = parameters_.floorA * parameters_.floorB;
    dsp_add_scalar(energies, 1, &floor, energies, 1, count);
    dsp_log(energies, energies, &count);

    if (!parameters_.useLogMel) {
        const int row = static_cast<int>(energies_.size());
        std::ranges::fill(features_, 0);
        dsp_sgemv(dsp_row_major, dsp_no_transpose, static_cast<int>(features_.size()), row,
                  cosines_.data(), row, energies, 1, 1, 1, features_.data(), 1);
        dsp_mul(features_.data(), 1, lifter_.data(), 1, features_.data(), 1, features_.size());
    }
    if (!parameters_.includeC0 || parameters_.keepC0First) return;
    const float c0 = features_[0];
    *dsp::copy(features_.data(), features_.data() + 1, parameters_.numCeps) = c0;
}

} // namespace nde
