/*
 * Computes finished pixels on demand: each call pulls one pixel out of the front half and sends it
 * through the matrices, gammas, tone mapping, gains and colour look-up in turn. Settings are read
 * from the job's bank at construction, where sizes and the split of bands are also checked against
 * the front half. Tone mapping and the look-up both interpolate in fixed point with 16 fraction
 * bits, between grid cells and between the nodes of a cube. The statistics can tap the same chain
 * before tone mapping and before the last gamma.
 */
#include "chip/devices/isp/stages/back_half.h"

#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/records/pipeline/tone_tables.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

namespace {

constexpr std::uint32_t tone_grid_channel = 133, high_pass_grid_channel = 138;

} // namespace

// --- tone mapping --------------------------------------------------------------------------------

ToneMapping::ToneMapping(const Job& job)
    : area_(job.bank, colour::tone::bypass, colour::tone::region),
      gain_(get(job.bank, colour::tone::linear_filter)),
      luma_shift_(get(job.bank, colour::tone::luma_shift)),
      global_(job.bank, get(job.bank, colour::tone::global_curve_on),
              colour::tone::global_curve_table) {
    namespace tone = colour::tone;
    const Bank& bank = job.bank;
    // Read before the early return, because luma_of() is public and needs its weights even where
    // no local curves are in use.
    get_row(bank, tone::average_weights, weights_.data(), 3);
    // Without a grid, operator() applies only gain_, and the global curve has no effect either.
    if (area_.is_empty() || !get(bank, tone::local_curves_on)) return;
    grid_.emplace(job.reader(tone_grid_channel));
    // The size of a cell also records whether it has a matrix: operator() compares it with
    // LTM_CCM_CELL_ENTRIES. It stays 0 without a grid, so local_matrices() isn't reached then.
    cell_entries_ =
        get(bank, tone::local_matrices_on) != 0 ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES;
    grid_start_[0] = get(bank, tone::grid_offset_x);
    grid_start_[1] = get(bank, tone::grid_offset_y);
    grid_step_[0] = get(bank, tone::grid_step_x);
    grid_step_[1] = get(bank, tone::grid_step_y);
}

std::int32_t ToneMapping::between_cells(Point at, auto of_cell) const {
    const auto place = [&](std::size_t axis, std::int32_t pixel) {
        // A place in the grid has 16 fraction bits, and the step has 16 more. With a step of
        // 0x1000000, pixel 128 of the area moves 0x8000, half a cell; from a start of 0x8000 that
        // is 0x10000, exactly cell 1.
        return std::max<std::int64_t>(grid_start_[axis] + (pixel * grid_step_[axis] >> 16), 0);
    };
    const std::int64_t x = place(0, at.x - area_.start().x), y = place(1, at.y - area_.start().y);
    const Plane& plane = grid_->plane();
    const auto cell = [&](std::int64_t column, std::int64_t row) {
        // The plane's width counts entries, not cells. Columns beyond the last whole cell take
        // that cell again, so the right-hand neighbour of the last column exists.
        const std::int64_t last = std::max<std::int64_t>(plane.width / cell_entries_ - 1, 0);
        const std::int64_t first =
            std::min(column - plane.offset_x / cell_entries_, last) * cell_entries_;
        return of_cell(
            [&](std::int32_t entry) { return grid_->get(first + entry, row - plane.offset_y); });
    };
    const auto across = [&](std::int64_t row) {
        return blend(cell(x >> 16, row), cell((x >> 16) + 1, row), x & 0xFFFF);
    };
    // Two blends across, one in each row of cells, and then one down between their results.
    return blend(across(y >> 16), across((y >> 16) + 1), y & 0xFFFF);
}

std::int32_t ToneMapping::local_curves(Point at, std::int32_t luma) const {
    // Even the largest luma, 0xFFFF, stays just short of the last entry, so the entry after the
    // knot is still part of this cell's curve.
    const std::int32_t knot = std::clamp(luma, 0, 0xFFFF) * (LTM_CURVE_ENTRIES - 1);
    return between_cells(at, [knot](auto entry) {
        return blend(entry(knot >> 16), entry((knot >> 16) + 1), knot & 0xFFFF);
    });
}

// A cell has each coefficient three times, in one's complement; the model takes the middle one.
Pixel ToneMapping::local_matrices(Point at, Pixel in) const {
    Pixel out;
    for (std::int32_t row = 0; row < 3; ++row) {
        std::int64_t sum = 0;
        for (std::int32_t column = 0; column < 3; ++column)
            sum += std::int64_t{in[column]} * between_cells(at, [&](auto entry) -> std::int32_t {
                       // The matrix lies behind the curve. Row 1, column 2 is coefficient 5, whose
                       // middle copy is 3 * 5 + 1 = 16 entries after the curve's end.
                       const std::uint16_t bits =
                           entry(LTM_CURVE_ENTRIES + 3 * (3 * row + column) + 1);
                       // 0xFFFE becomes -1 and 0xFFFF becomes 0. This is done for each cell before
                       // blending, as raw bits of different signs would blend to nonsense.
                       return bits < 0x8000 ? bits : bits - 0xFFFF;
                   });
        out[row] = static_cast<std::int32_t>(std::clamp<std::int64_t>(sum >> 12, -0x10000, 0xFFFF));
    }
    return out;
}

std::int32_t ToneMapping::luma_of(Pixel in) const {
    std::int64_t sum = 0;
    for (std::size_t n = 0; n < in.size(); ++n)
        sum += std::int64_t{in[n]} * weights_[n];
    // At least 1, because operator() divides by the luma.
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(sum >> luma_shift_, 1, 0xFFFF));
}

Pixel ToneMapping::operator()(Point at, Pixel in) const {
    if (!area_.contains(at)) return in;
    std::int64_t gain = gain_;
    if (grid_) {
        const std::int32_t luma = luma_of(in);
        // The gain is the ratio of the mapped luma to the old one, so all three components keep
        // their proportions. With gain_ 4096, luma 1000 and a mapped luma of 2000 it becomes 8192,
        // and a value of 500 turns into 1000.
        gain = gain * global_(local_curves(at, luma), 0) / luma;
    }
    for (std::int32_t& value : in)
        value = static_cast<std::int32_t>(
            std::clamp<std::int64_t>(value * gain >> 12, -0x10000, 0xFFFF));
    return cell_entries_ == LTM_CCM_CELL_ENTRIES ? local_matrices(at, in) : in;
}

// --- the colour look-up --------------------------------------------------------------------------

ColourLookUp::ColourLookUp(Bank& bank)
    : on_(!get(bank, colour::look_up::bypass)), gamma_(bank, on_, colour::look_up::gamma_table) {
    get_row(bank, colour::look_up::first_offset, first_.data(), 3);
    get_row(bank, colour::look_up::second_offset, second_.data(), 3);
    for (std::uint32_t n = 0; n < 3; ++n)
        nodes_[n] = bank.table(colour::look_up::table, n);
}

Pixel ColourLookUp::operator()(Pixel in) const {
    if (!on_) return in;
    std::uint32_t index[3];
    std::int32_t fraction[3];
    for (std::size_t n = 0; n < in.size(); ++n) {
        // A full 0xFFFF still lands in the last interval, so index + 1 is a valid node on each
        // axis. If the side were 17, 0x8800 would give 0x88000: index 8, fraction one half.
        const std::int32_t place =
            std::clamp(gamma_(in[n] + first_[n], n), 0, 0xFFFF) * (colour::look_up::side - 1);
        index[n] = place >> 16;
        fraction[n] = place & 0xFFFF;
    }
    Pixel out;
    for (std::size_t n = 0; n < out.size(); ++n) {
        const auto blue = [&](std::uint32_t r, std::uint32_t g) {
            // Neighbours in blue are adjacent in memory, so one look-up serves both ends. Each
            // output component takes four blends in blue, two in green and one in red.
            const std::uint32_t* const it = &nodes_[n][colour::look_up::node(r, g, index[2])];
            return blend(it[0] & 0xFFFF, it[1] & 0xFFFF, fraction[2]);
        };
        const auto green = [&](std::uint32_t r) {
            return blend(blue(r, index[1]), blue(r, index[1] + 1), fraction[1]);
        };
        out[n] = blend(green(index[0]), green(index[0] + 1), fraction[0]) + second_[n];
    }
    return out;
}

// --- the two blocks ------------------------------------------------------------------------------

BackHalf::BackHalf(const Job& job, const FrontHalf& front)
    : front_(front), merges_(!get(job.bank, colour::merge::bypass)),
      to_rgb_(job.bank, noise::to_rgb), to_ycc_(job.bank, noise::to_ycc),
      back_to_rgb_(job.bank, noise::back_to_rgb),
      noise_correction_(job.bank, noise::colour_correction),
      correction_(job.bank, colour::correction), output_(job.bank, colour::to_ycc),
      first_gamma_(job.bank, noise::first_gamma), second_gamma_(job.bank, noise::second_gamma),
      gamma_(job.bank, colour::gamma), tone_(job), first_gain_(job.bank, colour::first_gain),
      second_gain_(job.bank, colour::second_gain), look_up_(job.bank) {
    // merges_ also serves as a shift of 0 or 1 on sizes and coordinates, which fits the front half
    // only if both agree about the split.
    if (merges_ != front.is_split())
        refuse("ISP section", colour::section.id, "bands are split and not merged, or the reverse");
    const Point inner = {front.size().x >> merges_, front.size().y >> merges_};
    check_size(noise::section.id, get(job.bank, noise::source_size), inner);
    check_size(colour::section.id, get(job.bank, colour::source_size), inner);
    if (merges_ && get(job.bank, colour::high_pass::on)) job.require(high_pass_grid_channel);
}

// Static, so that the size can be asked for before there is a BackHalf. A merge has an output size
// of its own; without it the colour block puts out what it takes in.
Point BackHalf::size(const Bank& bank) {
    return get(bank,
               get(bank, colour::merge::bypass) ? colour::source_size : colour::merge::output_size);
}

// The merge gives back the detail that the split has taken, so the pixel comes from the full
// picture. The stages between the two see it at half its coordinates.
[[gnu::flatten]] Pixel BackHalf::operator()(Point full) const {
    // With a merge, full (7, 5) gives (3, 2): the stages test their areas against (3, 2), while
    // the front half is asked for (7, 5).
    const Point at = {full.x >> merges_, full.y >> merges_};
    return output_(at, gamma_(before_gamma(at, tone_input(at, full))));
}

Pixel BackHalf::tone_input(Point at, Point full) const {
    const Pixel it = first_gamma_(to_rgb_(at, front_(full)));
    return noise_correction_(at, second_gamma_(back_to_rgb_(at, to_ycc_(at, it))));
}

// Takes the tone input as an argument, so a caller that already has it needn't run the front half
// again. The order, from the inside out, is tone mapping, first gain, correction, look-up and
// second gain.
Pixel BackHalf::before_gamma(Point at, Pixel tone_input) const {
    return second_gain_(at, look_up_(correction_(at, first_gain_(at, tone_(at, tone_input)))));
}

} // namespace chip::isp
