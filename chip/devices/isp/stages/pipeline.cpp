#include "chip/devices/isp/stages/pipeline.h"

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"
#include "chip/devices/isp/stages/tone_statistics.h"

namespace chip::isp {

namespace {

enum : std::uint32_t {
    bayer_block = 20,
    split_bands = 23,
    merge_bands = 24,
    colour_block = 25,
    main_scaler = 26
};

/// Luma and chroma.
struct Channels {
    std::uint32_t luma, chroma;
};
constexpr std::uint32_t bayer_output = 77, low_band_output = 115, low_band_input = 99;
constexpr Channels colour_outputs[] = {{141, 143}, {145, 146}};
constexpr Channels scaler_inputs[] = {{147, 149}, {151, 152}}, pyramid_input = {160, 161};
constexpr Channels scaler_outputs[2][2] = {{{154, 156}, {158, 159}}, {{162, 164}, {166, 167}}};
constexpr std::uint32_t first_level_output = 168, last_level_output = 175;

std::uint32_t address_of(const Job& job, std::uint32_t linear_channel) {
    return get(job.bank, dma::linear_address.in(map.channels[linear_channel].offset));
}

bool writes_pictures(const Job& job, std::uint32_t section) {
    return std::ranges::any_of(map.sections[section].channels, [&](std::uint32_t id) {
        return map.channels[id].writes && dma::layout_of(map.channels[id]) != nullptr &&
               job.is_enabled(id);
    });
}

} // namespace

// The second part of a job may end before the first, or after its bank has moved on.
void Pipeline::prepare(const Job& job, std::uint32_t section) {
    if (section == split_bands && job.is_enabled(low_band_output))
        first_parts_[address_of(job, low_band_output)] = std::make_shared<FrontHalf>(job);
}

void Pipeline::finish(const Job& job, std::uint32_t section) {
    if (section == colour_block && detail != Detail::none && gathers_tone_statistics(job)) {
        const std::shared_ptr<const FrontHalf> front = front_half(job);
        gather_tone_statistics(job, BackHalf(job, *front));
    }
    if (section == split_bands || !writes_pictures(job, section)) return;
    if (section == bayer_block) {
        if (job.is_enabled(bayer_output)) paint_raw(job, detail, bayer_output, RawStages(job));
    } else if (section == colour_block) {
        const Picture picture = developed(job);
        for (const auto [luma, chroma] : colour_outputs)
            paint(job, detail, luma, chroma, picture);
    } else {
        scale(job, section - main_scaler);
    }
}

std::shared_ptr<const FrontHalf> Pipeline::front_half(const Job& job) const {
    if (!job.sections[merge_bands]) return std::make_shared<FrontHalf>(job);
    const auto it = first_parts_.find(address_of(job, low_band_input));
    if (it == first_parts_.end())
        refuse("ISP section", merge_bands, "no job has split a picture into these bands");
    return it->second;
}

Picture Pipeline::developed(const Job& job) const {
    const std::shared_ptr<const FrontHalf> front = front_half(job);
    if (!job.sections[colour_block]) return [front](Point at) { return (*front)(at); };
    return [front, back = BackHalf(job, *front)](Point at) { return back(at); };
}

Picture Pipeline::scaler_input(const Job& job) const {
    if (job.source == DATA_SOURCE_VELMO_AUX_PROC_DMA)
        return picture_in_memory(job, pyramid_input.luma, pyramid_input.chroma);
    for (const auto [luma, chroma] : scaler_inputs)
        if (job.input() == luma) return picture_in_memory(job, luma, chroma);
    return developed(job);
}

void Pipeline::scale(const Job& job, std::size_t scaler) const {
    const back_end_scaler::BackEndScaler& registers = back_end_scaler::scalers[scaler];
    const Picture input = scaler_input(job);
    const Resampler resampler(job.bank, registers, true);
    const Picture scaled = [&](Point at) { return resampler(at, input); };
    for (const auto [luma, chroma] : scaler_outputs[scaler])
        paint(job, detail, luma, chroma, scaled);
    if (scaler == 0) return;

    // Each level of the pyramid shows all of the scaler's picture.
    const std::int32_t width = get(job.bank, registers.output_size.x);
    const std::int32_t height = get(job.bank, registers.output_size.y);
    for (std::uint32_t channel = first_level_output; channel <= last_level_output; ++channel) {
        if (!job.is_enabled(channel)) continue;
        const Plane plane = plane_of(job.bank, channel);
        const std::int32_t columns = plane.width >> map.channels[channel].is_chroma;
        const std::int32_t rows = plane.height;
        paint(job, detail, channel, no_channel, [&](Point at) {
            return scaled({at.x * width / columns, at.y * height / rows});
        });
    }
}

} // namespace chip::isp
