/*
 * Scales a picture down by 4, one macroblock row per step, counts the scaled levels and, for
 * H.265, finds where each scaled macroblock lies in up to two references. start() reads the
 * registers into a Run; each step() handles a row and arms the next, until the last row or a fault
 * leads to finish(), which writes the results and drops the Run. The histogram and the vector
 * counts live outside the Run, so that runs over parts of one picture add up; a run from row 0
 * clears them.
 */
#include "chip/devices/encoder/search.h"

#include <algorithm>
#include <cstdlib>

namespace chip::video {
namespace {

constexpr int search_reach = 8; // in scaled samples

// Where a scaled macroblock's line lies within its row of blocks of 16 by 16.
std::size_t scaled_place(std::uint32_t column, std::uint32_t line) {
    return column / 4 * 256 + line % 16 * 16 + column % 4 * 4;
}
std::uint32_t scaled_blocks(std::uint32_t macroblocks) { return (macroblocks + 3) / 4; }

} // namespace

void Search::start(unsigned context) {
    const std::uint32_t size = fabric_[reg::common::lrmePictureSize];
    const std::uint32_t rows = fabric_[reg::lrme::rows];
    Run& run = run_.emplace(Run{.context = context,
                                .width = reg::size::width.of(size),
                                .height = reg::size::height.of(size),
                                .first_row = fabric_[reg::lrme::startRow]});
    run.row = run.first_row;
    // Zero rows means down to the bottom; a count beyond the picture is cut to its height.
    run.end_row = rows ? std::min(run.first_row + rows, run.height) : run.height;
    // A fault doesn't stop the start: the step is still armed, so that finish() reports it with
    // the usual interrupt.
    run.fault.require(run.width > 0 && run.row < run.end_row, reg::common::lrmePictureSize);
    run.source = Plane::source(fabric_, reg::dma::lrmeSource, 1, run.fault);
    run.scaled = Plane::plain(fabric_, reg::dma::lrmeScaled);
    if (run.first_row == 0) {
        histogram_ = {};
        vectors_ = {};
    }
    if (reg::lrme::hevc.of(fabric_[reg::lrme::mode]))
        for (const unsigned slot : {0, 1})
            load_reference(slot);
    step_after(ticks_per_macroblock * run.width / 4);
}

void Search::reset() {
    run_.reset();
    sleep();
}

void Search::load_reference(unsigned slot) {
    Run& run = *run_;
    const Plane plane = Plane::plain(fabric_, reg::dma::lrmeReference[slot]);
    if (!reg::reference::active.of(fabric_[reg::lrme::references[slot]]) || plane.address == 0)
        return;
    std::vector<std::uint8_t>& lines = run.references[slot];
    // Puts the blocks into raster order, 4 * width samples a line, as find() indexes them. A fault
    // leaves a partial copy, but step() then skips the search.
    for (std::uint32_t y = 0; y < 4 * run.height; ++y) {
        const auto blocks = plane.line(y / 16, 256 * scaled_blocks(run.width), run.fault);
        if (run.fault) return;
        for (std::uint32_t column = 0; column < run.width; ++column)
            std::copy_n(&blocks[scaled_place(column, y)], 4, std::back_inserter(lines));
    }
}

void Search::step() {
    if (!run_->fault) scale_row();
    if (run_->fault || ++run_->row == run_->end_row) return finish();
    step_after(ticks_per_macroblock * run_->width / 4);
}

void Search::scale_row() {
    Run& run = *run_;
    std::vector<std::array<std::uint16_t, 16>> sums(run.width);
    for (std::uint32_t y = 0; y < 16; ++y) {
        const auto line = run.source.line(16 * run.row + y, 16 * run.width, run.fault);
        // Sixteen samples of 255 make 4080, so a 16-bit sum has room, and with the rounding 4088 /
        // 16 is still 255.
        for (std::size_t x = 0; x < line.size(); x += 4)
            sums[x / 16][y / 4 * 4 + x / 4 % 4] +=
                line[x] + line[x + 1] + line[x + 2] + line[x + 3];
    }
    std::span<std::uint8_t> scaled;
    // The plane's address belongs to the run's first row of blocks: in a run from row 4, row 9
    // goes to 9 / 4 - 4 / 4 = 1.
    if (run.scaled.is_on && run.scaled.address != 0)
        scaled = run.scaled.line(run.row / 4 - run.first_row / 4, 256 * scaled_blocks(run.width),
                                 run.fault);
    // Nothing is counted before this point, so a failing row leaves the histogram and the vectors
    // as they were.
    if (run.fault) return;

    for (std::uint32_t column = 0; column < run.width; ++column) {
        Block block;
        for (std::size_t i = 0; i < block.size(); ++i)
            ++histogram_[block[i] = static_cast<std::uint8_t>((sums[column][i] + 8) / 16)];
        for (std::uint32_t y = 0; y < 4 && !scaled.empty(); ++y)
            std::copy_n(&block[4 * y], 4, &scaled[scaled_place(column, 4 * run.row + y)]);
        for (const unsigned slot : {0, 1})
            if (!run.references[slot].empty()) ++vectors_[slot][find(block, column, slot)];
    }
}

Search::Vector Search::find(const Block& block, std::uint32_t column, unsigned slot) const {
    const int width = 4 * run_->width, height = 4 * run_->height;
    const int home_x = 4 * column, home_y = 4 * run_->row;
    Vector best{0, 0};
    int least = 1 << 30;
    const auto consider = [&](int x, int y) {
        // Of equal matches the nearest wins.
        int cost = std::abs(x - home_x) + std::abs(y - home_y);
        const std::uint8_t* there = &run_->references[slot][y * width + x];
        // A level of difference costs 32, more than the greatest distance of 8 + 8, so distance
        // decides only between equal differences. Reaching the least cost so far ends the sum
        // early.
        for (int i = 0; i < 16 && cost < least; ++i)
            cost += 4 * search_reach * std::abs(block[i] - there[i / 4 * width + i % 4]);
        if (cost >= least) return;
        least = cost;
        best = {x - home_x, y - home_y};
    };
    consider(home_x, home_y);
    for (int y = std::max(home_y - search_reach, 0);
         y <= std::min(home_y + search_reach, height - 4); ++y)
        for (int x = std::max(home_x - search_reach, 0);
             x <= std::min(home_x + search_reach, width - 4); ++x)
            consider(x, y);
    return best;
}

void Search::finish() {
    const Run& run = *run_;
    const bool is_last = run.end_row == run.height;
    // The scaled picture is padded to whole blocks, and the padding counts as level 0: 6 by 7
    // macroblocks give 2 * 2 * 256 - 16 * 42 = 352.
    if (is_last)
        histogram_[0] += 256 * scaled_blocks(run.width) * scaled_blocks(run.height) -
                         16 * run.width * run.height;
    for (std::uint32_t bin = 0; bin < histogram_.size(); ++bin)
        fabric_[reg::lrme::histogram[bin]] = histogram_[bin] & 0xFFFFF;
    for (const unsigned slot : {0, 1})
        report_vectors(slot);

    fabric_[reg::dma::lrmeProgress] =
        reg::dma::source::lastRow((is_last ? 4 * scaled_blocks(run.height) : run.end_row) - 1);
    fabric_.search_faults[run.context] = run.fault;
    fabric_[reg::common::interruptStatus] |= reg::common::done::lrme;
    run_.reset();
}

void Search::report_vectors(unsigned slot) {
    using namespace reg::lrme;
    std::vector<std::pair<Vector, std::uint32_t>> found(vectors_[slot].begin(),
                                                        vectors_[slot].end());
    std::ranges::sort(found, [](const auto& a, const auto& b) {
        return a.second != b.second ? a.second > b.second : a.first < b.first;
    });
    std::uint32_t x = 0, y = 0, blocks = 0;
    fabric_.clear(candidates[slot]);
    for (std::uint32_t i = 0; const auto& [vector, count] : found) {
        // Unsigned products and sums wrap, which leaves negative totals in two's complement. The
        // sums also take in vectors for which no candidate register is left.
        x += vector.first * count;
        y += vector.second * count;
        blocks += count;
        if (i < candidates[slot].count)
            fabric_[candidates[slot][i++]] =
                candidateX(vector.first) | candidateY(vector.second) | candidateCount(count);
    }
    fabric_[sumX[slot]] = sumXBits(x);
    fabric_[sumY[slot]] = sumYBits(y);
    fabric_[vectors[slot]] = vectorsBits(blocks);
}

} // namespace chip::video
