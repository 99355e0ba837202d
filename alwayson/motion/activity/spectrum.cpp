/*
 * Turns 256 acceleration samples into a magnitude spectrum for each axis and one for their sum,
 * and thins a window out to half its rate. The spectra live in the object and are overwritten by
 * the next call. Decimation uses none of that state and only feeds one window from another.
 */
#include "alwayson/motion/activity/spectrum.h"

#include "alwayson/audio/dsp/dsp.h"

VQSpectrumTransform::VQSpectrumTransform() {
    for (std::size_t i = 0; i < fHamming.size(); ++i)
        fHamming[i] = 0.54f - 0.46f * std::cos(static_cast<float>(i) * (2 * vq::pi / 255));
}

const VQSpectra& VQSpectrumTransform::spectrum(const VQWindowSet& source, bool windowed) {
    fSpectra.sum = {};
    for (std::size_t axis = 0; axis < 3; ++axis) {
        fInput = {};
        for (std::size_t i = 0; i < source.size(); ++i)
            fInput[i] = source[i][axis] * (windowed ? fHamming[i] : 1);
        dsp_fft256_real(fInput.data(), fOutput.data());
        VQSpectrum& bins = fSpectra.axes[axis];
        // The constant part is dropped, since steady gravity would show there.
        bins[0] = 0;
        for (std::size_t bin = 1; bin < bins.size(); ++bin) {
            bins[bin] =
                std::sqrt(vq::square(fOutput[2 * bin]) + vq::square(fOutput[2 * bin + 1])) / 32;
            fSpectra.sum[bin] += bins[bin];
        }
    }
    return fSpectra;
}

void VQSpectrumTransform::decimate(const VQWindowSet& source, std::size_t count,
                                   VQWindowSet& half) {
    // A half-band low-pass of 41 taps. The centre's is a half, and the even ones around it are 0.
    constexpr std::size_t reach = 20;
    constexpr float odd_taps[] = {0.31654f,   -0.10088f,  0.05526f,    -0.034322f, 0.022012f,
                                  -0.013983f, 0.0085521f, -0.0048923f, 0.0025077f, -0.0010509f};
    // An even count keeps the steps of two in rhythm between calls: in a full window, 4 takes 252
    // and 254.
    for (std::size_t last = source.size() - count; last < source.size(); last += 2) {
        if (last < 2 * reach) { // the very first samples
            half.push(source[last]);
            continue;
        }
        const std::size_t centre = last - reach;
        VQVector sum = source[centre] * 0.5f;
        // For a `last` of 254 this reads from 215 to 253 around 234. All the taps add up to
        // 0.9995, so a constant passes almost unchanged.
        for (std::size_t k = 0; k < std::size(odd_taps); ++k)
            sum = mad(source[centre - 2 * k - 1] + source[centre + 2 * k + 1], odd_taps[k], sum);
        half.push(sum);
    }
    half.time = source.time;
}
