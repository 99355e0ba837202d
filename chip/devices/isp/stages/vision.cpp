/*
 * Produces the pictures of the vision pipes and the CV pipes and fills their measurement
 * registers. A vision pipe is built as a chain of functions from point to pixel, which
 * `finish_vision_pipe` paints into memory. A CV pipe reads luma and chroma from memory and writes
 * its converted rows directly. Both then call `measure`, which reads the output back, so writing
 * has to come first.
 */
#include "chip/devices/isp/stages/vision.h"

#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/records/pixel_formats.h"
#include "chip/devices/isp/stages/interpolation.h"

#include <utility>

namespace chip::isp {

namespace {

/// Measures the samples in a window whose values lie in a range.
struct Measuring {
    bool on;
    Pair start, size, valid;
    vision::Measured results;
    std::uint32_t bits = 16; ///< of a sample: the unit sees no more
};

// Finds count, range, sum and sum of squares for one component of what the channel wrote. Switched
// off, it leaves the result registers alone. Switched on with a channel that moves nothing, or a
// component the output lacks, it stores an empty result: count and sums 0, least 0xFFFF, most 0.
void measure(const Job& job, std::uint32_t channel, std::uint32_t base, const Measuring& it,
             std::uint32_t component, std::uint32_t components) {
    if (!it.on) return;
    // With four components the first sample of a pixel is the opaque one, so the colours start one
    // further on.
    const std::uint32_t alpha = components == 4;
    std::uint32_t count = 0, least = 0xFFFF, most = 0;
    std::uint64_t sum = 0, squares = 0;
    if (job.moves(channel) && component < components) {
        const PixelReader written = job.reader(channel);
        const Plane& plane = written.plane();
        const Point start = get(job.bank, it.start.in(base)),
                    size = get(job.bank, it.size.in(base));
        const Point valid = get(job.bank, it.valid[component].in(base));
        // The plane's width counts samples, the window's counts pixels; hence the division. A
        // window that reaches over the plane is cut.
        const std::int32_t right =
            std::min<std::int32_t>(start.x + size.x, plane.width / components);
        const std::int32_t bottom = std::min<std::int32_t>(start.y + size.y, plane.height);
        // Brings 16-bit samples down to the smaller of the plane's and the unit's depth, the scale
        // on which the limits are compared and results given. For a plane of 8 bits, 0xAB00
        // becomes 0xAB.
        const std::uint32_t shift = 16 - std::min(plane.bits, it.bits);
        for (std::int32_t y = start.y; y < bottom; ++y)
            for (std::int32_t x = start.x; x < right; ++x) {
                const std::uint32_t value =
                    written.get(x * components + alpha + component, y) >> shift;
                if (std::cmp_less(value, valid.x) || std::cmp_greater(value, valid.y)) continue;
                ++count;
                least = std::min(least, value);
                most = std::max(most, value);
                sum += value;
                // The square of 0xFFFF still fits in 32 bits, so the product can't overflow before
                // it is added to the 64-bit sum.
                squares += value * value;
            }
    }
    // Each result has one register per component, four bytes apart; the 64-bit sums are split over
    // a low and a high one.
    const std::uint32_t at = base + 4 * component;
    const auto low = [](std::uint64_t value) { return static_cast<std::uint32_t>(value); };
    set(job.bank, it.results.count.in(at)(count), it.results.range.in(at)(least, most),
        it.results.sum_low.in(at)(low(sum)), it.results.sum_high.in(at)(low(sum >> 32)),
        it.results.squares_low.in(at)(low(squares)),
        it.results.squares_high.in(at)(low(squares >> 32)));
}

/// Each quad of the mosaic becomes a pixel.
Picture luma_of_quads(const Bank& bank, std::uint32_t base, Picture mosaic) {
    // Finds red within the quad: a selector of 0 puts it at the top right, 1 at the top left, 2 at
    // the bottom right, 3 at the bottom left.
    const std::uint32_t first = get(bank, vision::input_select.in(base));
    const Point red = {(first & 1) == 0, (first & 2) != 0};
    Triple weights;
    for (std::size_t colour = 0; colour < weights.size(); ++colour)
        weights[colour] = get(bank, vision::luma_weights[colour].in(base));
    // `site` counts from red, so (1, 0) and (0, 1) are the greens and (1, 1) is blue, wherever red
    // lies. Clearing the lowest bit of the coordinates gives all four pixels of a quad the same
    // luma.
    return [=](Point at) -> Pixel {
        const auto site = [&](std::int32_t right, std::int32_t down) {
            return mosaic({(at.x & ~1) + (red.x ^ right), (at.y & ~1) + (red.y ^ down)})[0];
        };
        // The greens share one weight, and weights that add up to 16 keep the level. With 4, 8 and
        // 4, red and blue of 100 and greens of 200 give 2400 / 16 = 150.
        return {(weights[0] * site(0, 0) + weights[1] * (site(1, 0) + site(0, 1)) / 2 +
                 weights[2] * site(1, 1)) /
                16};
    };
}

} // namespace

// --- the vision pipes ----------------------------------------------------------------------------

Picture vision_pipe_picture(const Bank& bank, int unit, Picture input) {
    const std::uint32_t base = vision::pipe_bases[unit], resizer = base + vision::resizer_stage;
    const auto field = [&](auto it) { return static_cast<std::int32_t>(get(bank, it.in(base))); };
    const bool halves = field(vision::down_size) == 1;
    if (halves && field(vision::pixel_type) == 0) input = luma_of_quads(bank, base, input);
    // Halving adds one to both shifts, so that output points still count quads. With a horizontal
    // subsampling of 1 and halving, x = 10 reads from 40 plus the offset.
    const Point shift = {field(vision::subsample_x) + field(vision::subsample_wide) + halves,
                         field(vision::subsample_y) + halves};
    const Point offset = {field(vision::subsample_offset_x), field(vision::subsample_offset_y)};
    const Picture subsampled = [=](Point at) {
        return input({(at.x << shift.x) + offset.x, (at.y << shift.y) + offset.y});
    };
    if (get(bank, vision::resizer::bypass.in(resizer))) return subsampled;

    // Widened to 64 bits before shifting and multiplying. Places for `interpolate` have 16
    // fraction bits: a start of 8 is one pixel, and so is a step of 65536.
    const auto wide = [&](Field<> it) { return std::int64_t{get(bank, it.in(resizer))}; };
    return
        [subsampled, size = get(bank, vision::resizer::source_size.in(resizer)),
         left = wide(vision::resizer::start_x) << 13, top = wide(vision::resizer::start_y) << 13,
         across = wide(vision::resizer::step_x), down = wide(vision::resizer::step_y)](Point at) {
            return interpolate(subsampled, size, left + at.x * across, top + at.y * down);
        };
}

void finish_vision_pipe(const Job& job, Detail detail, int unit, const Picture& picture) {
    namespace extremes = vision::extremes;
    const std::uint32_t base = vision::pipe_bases[unit], output = vision::pipe_output(unit);
    if (job.moves(output)) paint(job, detail, output, no_channel, picture);
    // Runs even if nothing was painted, so that enabled registers get an empty result and not the
    // last job's numbers. The limit of 12 bits holds for deeper planes too.
    measure(job, output, base,
            {get(job.bank, extremes::on.in(base)), extremes::start, extremes::size, extremes::valid,
             extremes::measured, 12},
            0, 1);
}

// --- the CV pipes --------------------------------------------------------------------------------

namespace {

/// The stage has no region here: it converts all pixels.
std::function<Pixel(Pixel)> cv_conversion(const Bank& bank, std::uint32_t base) {
    const MatrixStage& stage = vision::cv::conversion;
    // The bypass skips the offsets and the clipping along with the matrix.
    if (get(bank, stage.bypass.in(base))) return [](Pixel it) { return it; };
    Triple first, second, least, most;
    std::array<std::int64_t, 9> matrix;
    get_row(bank, stage.first_offset.in(base), first.data(), 3);
    get_row(bank, stage.second_offset.in(base), second.data(), 3);
    get_row(bank, stage.clip_min.in(base), least.data(), 3);
    get_row(bank, stage.clip_max.in(base), most.data(), 3);
    get_row(bank, stage.coefficients.in(base), matrix.data(), 9);
    return [=](Pixel in) {
        Pixel out;
        for (std::size_t row = 0; row < out.size(); ++row) {
            // Half a unit up front makes the shift by 12 round instead of cutting. A coefficient
            // of 4096 is a factor of one.
            std::int64_t sum = unit_gain / 2;
            for (std::size_t n = 0; n < in.size(); ++n)
                sum += matrix[3 * row + n] * (in[n] + first[n]);
            const auto value = static_cast<std::int32_t>(sum >> 12) + second[row];
            // Unlike `std::clamp`, this order is defined even when the registers hold a minimum
            // above the maximum; the maximum then wins.
            out[row] = std::min(std::max(value, least[row]), most[row]);
        }
        return out;
    };
}

/// Answers the samples of a pixel.
std::uint32_t write_cv_output(const Job& job, int unit) {
    namespace cv = vision::cv;
    const std::uint32_t base = vision::cv_bases[unit], luma = cv::first_channel(unit);
    const Picture input = picture_in_memory(job, luma, luma + 1);
    const Point size = get(job.bank, cv::input_size.in(base));
    const auto convert = cv_conversion(job.bank, base);
    const Point starts[] = {get(job.bank, cv::start[0].in(base)),
                            get(job.bank, cv::start[1].in(base))};
    const Point steps[] = {get(job.bank, cv::step[0].in(base)),
                           get(job.bank, cv::step[1].in(base))};
    // Chroma counts its own samples, each of two pixels.
    const auto sample = [&](std::int64_t x, std::int64_t y, std::size_t chroma) {
        // Starts have 3 fraction bits and steps 14, so a step of 16384 is one sample. For chroma
        // the place is doubled to count pixels: x = 10 with that step lands on pixel 20.
        return interpolate(input, size,
                           ((starts[chroma].x << 13) + 4 * x * steps[chroma].x) << chroma,
                           ((starts[chroma].y << 13) + 4 * y * steps[chroma].y) << chroma);
    };

    PixelWriter writer = job.writer(luma + 2);
    const Plane& plane = writer.plane();
    const std::uint32_t samples =
        plane.format == DMA_PIXEL_FORMAT_ARGB8888 || plane.format == DMA_PIXEL_FORMAT_ARGB16 ? 4
                                                                                             : 1;
    // Filled with 0xFFFF once; the loop skips the first sample of each group of four, which
    // therefore stays opaque in every row.
    std::vector<std::uint16_t> row(plane.width, 0xFFFF);
    for (std::uint32_t y = plane.top; y < plane.bottom; ++y) {
        for (std::uint32_t x = 0; x < plane.width / samples; ++x) {
            const Pixel colour = sample(x, y, 1);
            const Pixel it = convert({sample(x, y, 0)[0], colour[1], colour[2]});
            // Adds half a step of the plane's depth, so that keeping only the upper bits rounds.
            // For 8 bits that is 0x80: 0x12C0 becomes 0x1340, and its upper byte 0x13 is the
            // nearer one.
            for (std::uint32_t n = 0; n < std::min(samples, 3u); ++n)
                row[x * samples + (samples == 4) + n] = static_cast<std::uint16_t>(
                    std::clamp(it[n] + (0x8000 >> plane.bits), 0, 0xFFFF));
        }
        writer.put_row(y, row);
    }
    return samples;
}

} // namespace

void finish_cv_pipe(const Job& job, int unit) {
    namespace cv = vision::cv;
    const std::uint32_t base = vision::cv_bases[unit], luma = cv::first_channel(unit);
    // Returns before measuring, so the result registers keep their values if luma or output
    // doesn't move. The channel between them, chroma, isn't tested here.
    if (!job.moves(luma) || !job.moves(luma + 2)) return;
    const std::uint32_t samples = write_cv_output(job, unit);
    // All three components are measured even if the output has only the first; the other two then
    // get empty results.
    for (std::uint32_t component = 0; component < 3; ++component)
        measure(job, luma + 2, base,
                {get(job.bank, cv::extremes_on.in(base)), cv::extremes_start, cv::extremes_size,
                 cv::extremes_valid, cv::measured},
                component, samples);
}

} // namespace chip::isp
