/*
 * Produces the luma images that enabled vision pipes write for a frame routed to them. For such a
 * pipe resize_for_vision() opens a writer on the output's plane, and write_vision_output() turns
 * the crop and the resizer's registers into one VisionAxis across and one down. Each output pixel
 * takes a quad of the scene at the place these give, and its weighted colours go out with its row.
 * The done interrupt is raised after the last row.
 */
#include "chip/devices/front_end/vision_pipe.h"

#include "camera/IspEngine/registers/blocks/vision.h"
#include "chip/devices/scene/shot.h"

namespace chip {

namespace {

namespace vision = ::isp::vision;
constexpr unsigned to_first_vision_pipe = 570;

/// From the output's pixels to the sensor's, along one axis.
struct VisionAxis {
    float start = 0, step = 1;
    float at(std::uint32_t pixel) const {
        // Half a pixel leads to the centre: with start 0 and step 2, pixel 3 lies at 7.
        return start + step * (static_cast<float>(pixel) + 0.5f);
    }
};

void write_vision_output(isp::PixelWriter& writer, const isp::Bank& bank, std::uint32_t base,
                         const Scene& scene, const SensorInterface::Passage& passage) {
    const std::uint32_t resizer = base + vision::resizer_stage;
    const bool resizes = !get(bank, vision::resizer::bypass.in(resizer));
    const auto axis = [&](std::uint32_t origin, isp::Field<> input, isp::Field<> source,
                          isp::Field<> start, isp::Field<> step) {
        if (!resizes) return VisionAxis{static_cast<float>(origin)};
        // Both sizes are integers, so the ratio is cut to a whole number: 1920 over 960 gives 2.
        // The 1 keeps a source size of zero from being divided by.
        const float subsampling =
            get(bank, input.in(base)) / std::max(get(bank, source.in(resizer)), 1u);
        // The start counts in eighths and the step in 65536ths: with a subsampling of 2, a step of
        // 98304 moves on by 3 sensor pixels.
        return VisionAxis{origin + subsampling * get(bank, start.in(resizer)) / 8,
                          subsampling * get(bank, step.in(resizer)) / 65536};
    };
    const VisionAxis across =
        axis(passage.crop.x, vision::input_size.x, vision::resizer::source_size.x,
             vision::resizer::start_x, vision::resizer::step_x);
    const VisionAxis down =
        axis(passage.crop.y, vision::input_size.y, vision::resizer::source_size.y,
             vision::resizer::start_y, vision::resizer::step_y);

    // Without weights the sensor has no colours.
    std::uint32_t weights[3];
    for (std::size_t colour = 0; colour < 3; ++colour)
        weights[colour] = get(bank, vision::luma_weights[colour].in(base));
    if (weights[0] + weights[1] + weights[2] == 0) weights[1] = 16;

    Shot shot(scene, passage.frame, std::max(across.step, 1.0f));
    std::vector<std::uint16_t> row(writer.plane().right);
    for (std::uint32_t y = writer.plane().top; y < writer.plane().bottom; ++y) {
        for (std::uint32_t x = 0; x < row.size(); ++x) {
            const auto [red, green, other_green, blue] = shot.quad(across.at(x), down.at(y));
            const std::uint32_t luma =
                weights[0] * red + weights[1] * (green + other_green) / 2 + weights[2] * blue;
            // Weights that add up to 16 cancel the shift by 4. A full quad of 10 bits gives 1023
            // times 16, or 16368, which goes up by 6 bits and down by 4 to 65472. Heavier weights
            // can pass 16 bits, hence the limit.
            row[x] = static_cast<std::uint16_t>(
                std::min(luma << (16 - passage.frame.bits) >> 4, 0xFFFFu));
        }
        writer.put_row(y, row);
    }
}

} // namespace

void resize_for_vision(Coprocessor& coprocessor, IspConfig& config, const isp::Bank& bank,
                       const Scene& scene, const SensorInterface::Passage& passage) {
    for (const int unit : {0, 1}) {
        const std::uint32_t output = vision::pipe_output(unit);
        if (!passage.route.to(to_first_vision_pipe + unit) || !isp::is_enabled(bank, output))
            continue;
        isp::PixelWriter writer(coprocessor, isp::plane_of(bank, output));
        write_vision_output(writer, bank, vision::pipe_bases[unit], scene, passage);
        config.raise(vision::interrupt_source, vision::output_done);
    }
}

} // namespace chip
