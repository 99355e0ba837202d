/*
 * Ties the blocks of a job together. Pictures are passed along as functions of a point, composed
 * from those of earlier blocks, and pixels are worked out when paint() asks for them. Two things
 * last between calls: the raw stages, which finish_bayer() leaves for front_half(), and the first
 * parts of split pictures, which prepare() files under the address of their low band until a job
 * that merges the same band looks them up.
 */
#include "chip/devices/isp/stages/pipeline.h"

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/blocks/configuration.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"
#include "chip/devices/isp/stages/tone_statistics.h"
#include "chip/devices/isp/stages/vision.h"
#include "chip/devices/isp/stages/warp.h"

namespace chip::isp {

namespace {

// The order matters: finish() takes sections from first_vision_pipe up as vision, and
// finish_vision() does likewise with first_cv_pipe. A unit's number is its section's distance from
// the first of its kind.
enum : std::uint32_t {
    bayer_block = 20,
    split_bands = 23,
    merge_bands = 24,
    colour_block = 25,
    main_scaler = 26,
    first_vision_pipe = 29,
    key_detector = 31,
    first_cv_pipe = 34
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

// Spares composing a picture that nothing would ask for. Channels for which there is no layout
// don't count, nor do disabled ones.
bool writes_pictures(const Job& job, std::uint32_t section) {
    return std::ranges::any_of(map.sections[section].channels, [&](std::uint32_t id) {
        return map.channels[id].writes && dma::layout_of(map.channels[id]) != nullptr &&
               job.is_enabled(id);
    });
}

} // namespace

// The second part of a job may end before the first, or after its bank has moved on.
void Pipeline::prepare(const Job& job, std::uint32_t section) {
    // Both parts are built here, while the bank has this job's registers. A later split into the
    // same address takes the entry over; whoever still holds the old one keeps it alive.
    if (section == split_bands && job.is_enabled(low_band_output))
        first_parts_[address_of(job, low_band_output)] = std::make_shared<FrontHalf>(
            job, std::make_shared<RawStages>(job, shows_focus_pixels), detail);
}

void Pipeline::finish(const Job& job, std::uint32_t section) {
    if (section >= first_vision_pipe) return finish_vision(job, section);
    if (section == bayer_block) return finish_bayer(job);
    // Statistics are gathered even where the section writes no picture, so this comes before the
    // return below.
    if (section == colour_block && detail != Detail::none && gathers_tone_statistics(job)) {
        const std::shared_ptr<const FrontHalf> front = front_half(job);
        gather_tone_statistics(job, BackHalf(job, *front));
    }
    if (section == split_bands || !writes_pictures(job, section)) return;
    if (section == colour_block) {
        const Picture picture = developed(job);
        for (const auto [luma, chroma] : colour_outputs)
            paint(job, detail, luma, chroma, picture);
    } else {
        scale(job, section - main_scaler);
    }
}

void Pipeline::finish_bayer(const Job& job) {
    // A job that splits may have had its raw stages built in prepare(), and they are used again.
    // Otherwise they are built here.
    const auto it = job.sections[split_bands] && job.is_enabled(low_band_output)
                        ? first_parts_.find(address_of(job, low_band_output))
                        : first_parts_.end();
    raw_ = it != first_parts_.end() ? it->second->raw()
                                    : std::make_shared<RawStages>(job, shows_focus_pixels);
    // Focus pixels are collected without any detail too, unlike defects and the raw picture.
    raw_->collect_focus_pixels(job);
    if (detail == Detail::none) return;
    raw_->report_defects(job);
    if (job.is_enabled(bayer_output))
        paint_raw(job, detail, bayer_output, [this](Point at) { return (*raw_)(at); });
}

std::shared_ptr<const FrontHalf> Pipeline::front_half(const Job& job) const {
    // Without a merge the raw stages come from finish_bayer(), which has to have run first.
    if (!job.sections[merge_bands]) return std::make_shared<FrontHalf>(job, raw_, detail);
    const auto it = first_parts_.find(address_of(job, low_band_input));
    if (it == first_parts_.end())
        refuse("ISP section", merge_bands, "no job has split a picture into these bands");
    return it->second;
}

Picture Pipeline::developed(const Job& job) const {
    const std::shared_ptr<const FrontHalf> front = front_half(job);
    if (!job.sections[colour_block]) return [front](Point at) { return (*front)(at); };
    // The lambda holds the front half as well, so that it lives as long as the picture built on
    // it.
    return [front, back = BackHalf(job, *front)](Point at) { return back(at); };
}

Picture Pipeline::scaler_input(const Job& job) const {
    if (job.source == DATA_SOURCE_VELMO_AUX_PROC_DMA)
        return picture_in_memory(job, pyramid_input.luma, pyramid_input.chroma);
    // If the job reads neither pair from memory, the scaler takes what the blocks before it make.
    for (const auto [luma, chroma] : scaler_inputs)
        if (job.input() == luma) return picture_in_memory(job, luma, chroma);
    return developed(job);
}

Picture Pipeline::scaled(const Job& job, std::size_t scaler) const {
    const back_end_scaler::BackEndScaler& registers = back_end_scaler::scalers[scaler];
    // Just the first scaler depends on the core, and just it can warp. A warp takes the place of
    // the resampling below.
    if (scaler == 0 && !warp_core_.runs())
        refuse("ISP section", main_scaler, "its core isn't loaded and released");
    const Picture input = scaler_input(job);
    if (const std::optional<Picture> it = scaler == 0 ? warped(job, input) : std::nullopt)
        return *it;
    const Point size = get(job.bank, registers.source_size);
    if (job.sections[colour_block])
        check_size(main_scaler + scaler, size, BackHalf::size(job.bank));
    return [input, resampler = Resampler(job.bank, registers, true, size, detail)](Point at) {
        return resampler(at, input);
    };
}

void Pipeline::scale(const Job& job, std::size_t scaler) const {
    const back_end_scaler::BackEndScaler& registers = back_end_scaler::scalers[scaler];
    const Point size = get(job.bank, registers.output_size);
    // The pyramid behind the second scaler looks at many of its pixels again.
    KnownPixels known(scaler == 0 ? Point{} : size);
    // scaled() runs once, when the lambda is made. The known pixels are held by reference, so the
    // picture must not leave this function.
    const Picture picture = [&known, pixel = scaled(job, scaler)](Point at) {
        return known(at, pixel);
    };
    // The host says how much room a warp's compressed output has: without enough, it is lost.
    const auto with_room = [&](std::uint32_t channel) {
        const bool from_memory =
            job.input() == scaler_inputs[0].luma || job.input() == scaler_inputs[1].luma;
        return from_memory && !job.moves(channel) ? no_channel : channel;
    };
    for (const auto [luma, chroma] : scaler_outputs[scaler])
        paint(job, detail, with_room(luma), with_room(chroma), picture);
    if (scaler == 0) return;

    // Each level of the pyramid shows all of the scaler's picture.
    for (std::uint32_t channel = first_level_output; channel <= last_level_output; ++channel) {
        if (!job.is_enabled(channel)) continue;
        const Plane plane = plane_of(job.bank, channel);
        const std::int32_t columns = plane.width >> map.channels[channel].is_chroma;
        const std::int32_t rows = plane.height;
        // Channels are painted one by one, chroma too, each in the place of luma. For a scaler's
        // picture 1920 pixels wide and a level of 240, column 30 takes pixel 240. A level without
        // columns or rows asks for no pixel, so nothing is divided by zero.
        paint(job, detail, channel, no_channel, [&](Point at) {
            return picture({at.x * size.x / columns, at.y * size.y / rows});
        });
    }
}

// --- the vision blocks ---------------------------------------------------------------------------

Picture Pipeline::vision_output(const Job& job, int unit) const {
    constexpr std::uint32_t first_select = 18, from_colour = 16, from_main_scaler = 18;
    const std::uint32_t select = job.bank.read(configuration::pipe_selects[first_select + unit]);
    // The selection counts if the colour block or the main scaler belongs to the job. Otherwise
    // the pipe reads its input from memory, whatever the register says.
    const bool in_pipeline = job.sections[colour_block] || job.sections[main_scaler];
    return vision_pipe_picture(job.bank, unit,
                               in_pipeline && select == from_colour ? developed(job)
                               : in_pipeline && select == from_main_scaler
                                   ? scaled(job, 0)
                                   : picture_in_memory(job, job.input(), no_channel));
}

void Pipeline::finish_vision(const Job& job, std::uint32_t section) const {
    if (section >= first_cv_pipe) return finish_cv_pipe(job, section - first_cv_pipe);
    // The detector is fed either from memory or by the first vision pipe, whose picture is
    // composed anew here.
    if (section == key_detector)
        return finish_key_points(job, detail,
                                 job.input() == vision::key::input
                                     ? picture_in_memory(job, job.input(), no_channel)
                                     : vision_output(job, 0));
    const int unit = section - first_vision_pipe;
    finish_vision_pipe(job, detail, unit, vision_output(job, unit));
}

} // namespace chip::isp
