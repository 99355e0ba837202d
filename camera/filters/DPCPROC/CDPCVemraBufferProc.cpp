// A frame's settings for the first generation of the block.

#include "camera/filters/DPCPROC/CDPCVemra.h"
#include "camera/numerics/curves.h"

void CDPCVemra::DpcBufferProcessor(const sRawProcDPCStats& stats, const HeldBuffer& outBuff) {
    auto& params = Begin<sRawProcDPCParams>(stats, outBuff);
    sRawProcDPCSettings& settings = params.dpcSettings;
    params.knob = Lux2Knob(stats.frame.lux);
    Gain2Thresholds(stats.frame.gainAnalog, settings);
    std::ranges::copy(dpc::old_kernels_for(stats, kernels_), settings.kernels);
    SetConfiguration(settings);
    ApplyOverrides(settings);
}

std::uint8_t CDPCVemra::Lux2Knob(std::uint16_t lux) const {
    const std::size_t count =
        std::min<std::size_t>(lux2Knob_.kNumEntries, std::size(lux2Knob_.lux));
    PELLUM_CHECK_TEXT(PRE, "m_pLux2KnobTable->entry.kNumEntries > 0", count > 0);
    return camera::look_up(lux2Knob_.lux, lux2Knob_.knob, count, lux);
}

void CDPCVemra::Gain2Thresholds(std::uint16_t gain, sRawProcDPCSettings& settings) const {
    gain = std::clamp(gain, gainPoints[0], gainPoints[3]);
    const auto high = std::lower_bound(gainPoints + 1, gainPoints + 3, gain) - gainPoints;
    const u32 w = ((gainPoints[high] - gain) << 8) / (gainPoints[high] - gainPoints[high - 1]);
    for (std::size_t level = 0; level < std::size(noise_[0]); ++level) {
        const u32 noise =
            ((256 - w) * noise_[high][level] + w * noise_[high - 1][level] + 128) >> 8;
        for (int kind = 0; const u32 value : {noise, 1536u, (noise * 320 + 128) >> 8, 3072u}) {
            for (auto& of_colour : settings.thresholds[kind])
                of_colour[level] = static_cast<std::uint16_t>(std::min<u32>(value, UINT16_MAX));
            ++kind;
        }
    }
}

void CDPCVemra::SetConfiguration(sRawProcDPCSettings& settings) const {
    std::ranges::fill(settings.maxima[0], 5);
    std::ranges::fill(settings.maxima[2], 7);
    std::ranges::fill(settings.limits, UINT16_MAX);
    settings.control = (settings.count != 0 ? 0xC3E : 0xC38) | (correctionMode_ ? 0x200 : 0);
}

void CDPCVemra::ApplyOverrides(sRawProcDPCSettings& settings) const {
    if (control_.on) settings.control = control_.value;
    if (maxDynCount_.on) settings.maxDynCount = maxDynCount_.value;
    for (int colour = 0; colour < 4; ++colour) {
        for (std::size_t kind = 0; kind < std::size(thresholds_); ++kind)
            if (thresholds_[kind].mask >> colour & 1)
                std::ranges::copy(thresholds_[kind].values, settings.thresholds[kind][colour]);
        for (std::size_t kind = 0; kind < std::size(maxima_); ++kind)
            if (maxima_[kind].mask >> colour & 1)
                settings.maxima[kind][colour] = maxima_[kind].values[colour];
    }
}
