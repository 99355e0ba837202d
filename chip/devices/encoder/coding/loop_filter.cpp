/*
 * Deblocks a whole coded picture in place, by the rules of H.264 or of H.265. Either entry point
 * copies the macroblocks into continuous Planes, walks the edges of the block grid, and stores the
 * result back at the end. For each edge the FilterBlocks on its two sides decide whether and how
 * strongly to smooth, and QP and offsets give the thresholds. The arithmetic works on Line, which
 * hides whether an edge is upright or level. Samples change as the walk goes on, so the order of
 * edges has to match a decoder's.
 */
#include "chip/devices/encoder/coding/loop_filter.h"

#include "chip/devices/encoder/coding/h264_coder.h"
#include "chip/devices/encoder/coding/hevc_coder.h"

#include <algorithm>
#include <cstdlib>

namespace chip::video {
namespace {

/// A picture's planes, each line in one piece.
class Planes {
  public:
    // The picture needs at least one row, and all rows the length of the first, which sets the
    // stride. The rows are kept by reference and must outlive this object.
    explicit Planes(std::vector<Row>& rows) : rows_(rows) {
        for (int plane = 0; plane < Samples::planes; ++plane)
            samples_[plane].resize(rows.size() * Samples::side(plane) * stride(plane));
        for_each_line([](std::uint8_t* coded, std::uint8_t* here, int side) {
            std::copy_n(coded, side, here);
        });
    }
    // Until this is called, the picture keeps its unfiltered samples.
    void store() {
        for_each_line([](std::uint8_t* coded, std::uint8_t* here, int side) {
            std::copy_n(here, side, coded);
        });
    }

    std::ptrdiff_t stride(int plane) const {
        return static_cast<std::ptrdiff_t>(rows_[0].size()) * Samples::side(plane);
    }
    std::uint8_t* at(int plane, int x, int y) { return &samples_[plane][y * stride(plane) + x]; }

  private:
    template <typename Copy>
    void for_each_line(Copy copy) {
        for (int y = 0; Row & row : rows_) {
            for (int x = 0; Samples & coded : row) {
                for (int plane = 0; plane < Samples::planes; ++plane)
                    for (int side = Samples::side(plane), line = 0; line < side; ++line)
                        copy(&coded.at(plane, 0, line), at(plane, x * side, y * side + line), side);
                ++x;
            }
            ++y;
        }
    }

    std::vector<Row>& rows_;
    std::array<std::vector<std::uint8_t>, Samples::planes> samples_;
};

/// The samples on both sides of an edge: p(0) and q(0) touch it.
struct Line {
    // p(0) is one step before `first`, and higher indices go further away. `across` is 1 for
    // upright edges and the stride for level ones.
    std::uint8_t& p(int i) const { return first[-(i + 1) * across]; }
    std::uint8_t& q(int i) const { return first[i * across]; }

    std::uint8_t* first; ///< q(0)
    std::ptrdiff_t across;
};

// --- H.264 ---------------------------------------------------------------------------------------

/// For QPs from 16 on.
constexpr std::uint8_t h264_alphas[] = {4,  4,  5,   6,   7,   8,   9,   10,  12,  13,  15,  17,
                                        20, 22, 25,  28,  32,  36,  40,  45,  50,  56,  63,  71,
                                        80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr std::uint8_t h264_betas[] = {2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  6,  6,
                                       7,  7,  8,  8,  9,  9,  10, 10, 11, 11, 12, 12,
                                       13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
/// By how much a sample may change, for edges of strength 1 to 3.
constexpr std::uint8_t h264_limits[][3] = {
    {0, 0, 0},   {0, 0, 1},   {0, 0, 1},   {0, 0, 1},    {0, 0, 1},    {0, 1, 1},
    {0, 1, 1},   {1, 1, 1},   {1, 1, 1},   {1, 1, 1},    {1, 1, 1},    {1, 1, 2},
    {1, 1, 2},   {1, 1, 2},   {1, 1, 2},   {1, 2, 3},    {1, 2, 3},    {2, 2, 3},
    {2, 2, 4},   {2, 3, 4},   {2, 3, 4},   {3, 3, 5},    {3, 4, 6},    {3, 4, 6},
    {4, 5, 7},   {4, 5, 8},   {4, 6, 9},   {5, 7, 10},   {6, 8, 11},   {6, 8, 13},
    {7, 10, 14}, {8, 11, 16}, {9, 12, 18}, {10, 13, 20}, {11, 15, 23}, {13, 17, 25}};

class H264Filter {
  public:
    // Strength must be 1 to 4, as 0 would index before the limits. At QP 26 without offsets a and
    // b are 10, so alpha_ is 15, beta_ is 6 and limit_ is 1 for strengths 1 to 3.
    H264Filter(int qp, int strength, const FilterSettings& settings) : strength_(strength) {
        constexpr int first_qp = 16, last = std::size(h264_alphas) - 1;
        const int a = std::min(qp + settings.strength_offset - first_qp, last);
        const int b = std::min(qp + settings.threshold_offset - first_qp, last);
        // Below the tables alpha_ and beta_ stay 0, and then smooth returns at its first test,
        // since no difference is less than 0.
        if (a < 0 || b < 0) return;
        alpha_ = h264_alphas[a];
        beta_ = h264_betas[b];
        if (strength < strongest) limit_ = h264_limits[a][strength - 1];
    }

    void smooth(const Line& line, bool is_luma) const {
        const int p0 = line.p(0), p1 = line.p(1), q0 = line.q(0), q1 = line.q(1);
        // Steps this large are taken for the picture's own content and kept.
        if (std::abs(p0 - q0) >= alpha_ || std::abs(p1 - p0) >= beta_ || std::abs(q1 - q0) >= beta_)
            return;
        // The third sample is looked at for luma only; in chroma just the sample next to the edge
        // changes on each side.
        const bool smooths_p = is_luma && std::abs(line.p(2) - p0) < beta_;
        const bool smooths_q = is_luma && std::abs(line.q(2) - q0) < beta_;
        if (strength_ == strongest) {
            const bool is_flat = std::abs(p0 - q0) < (alpha_ >> 2) + 2;
            // The line is turned round, so that q(i) of the new one is p(i) of the old and one
            // function serves both sides. The second call gets p0 and p1 as read before, since the
            // first has changed the samples.
            replace({&line.p(0), -line.across}, q0, q1, smooths_p && is_flat);
            replace(line, p0, p1, smooths_q && is_flat);
            return;
        }
        // Each smooth side lets the middle move by one more. With limit_ 1, both sides smooth and
        // a step from a flat 100 to a flat 108, the limit is 3 and the change (32 - 8 + 4) >> 3 =
        // 3, which gives 103 and 105.
        const int limit = is_luma ? limit_ + smooths_p + smooths_q : limit_ + 1;
        const int change = std::clamp((4 * (q0 - p0) + p1 - q1 + 4) >> 3, -limit, limit);
        const int middle = (p0 + q0 + 1) >> 1;
        // No clip to the sample range is needed: p(1) moves towards the mean of p(2) and the
        // middle, and never beyond it.
        if (smooths_p) line.p(1) += std::clamp((line.p(2) + middle - 2 * p1) >> 1, -limit_, limit_);
        if (smooths_q) line.q(1) += std::clamp((line.q(2) + middle - 2 * q1) >> 1, -limit_, limit_);
        line.p(0) = clip_sample(p0 + change);
        line.q(0) = clip_sample(q0 - change);
    }

    static constexpr int strongest = 4;

  private:
    /// The q side's samples. Those of the other side may have changed.
    static void replace(const Line& line, int p0, int p1, bool three) {
        const int q0 = line.q(0), q1 = line.q(1);
        // Without a flat neighbourhood only the sample at the edge is replaced, from its own side
        // and p1.
        if (!three) {
            line.q(0) = static_cast<std::uint8_t>((2 * q1 + q0 + p1 + 2) >> 2);
            return;
        }
        const int q2 = line.q(2), q3 = line.q(3);
        line.q(0) = static_cast<std::uint8_t>((p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3);
        line.q(1) = static_cast<std::uint8_t>((p0 + q0 + q1 + q2 + 2) >> 2);
        line.q(2) = static_cast<std::uint8_t>((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
    }

    int strength_, alpha_ = 0, beta_ = 0, limit_ = 0;
};

// --- H.265 ---------------------------------------------------------------------------------------

/// For QPs from 18 on.
constexpr std::uint8_t hevc_limits[] = {1, 1, 1, 1,  1,  1,  1,  1,  1,  2,  2,  2,
                                        2, 3, 3, 3,  3,  4,  4,  4,  5,  5,  6,  6,
                                        7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

int hevc_limit(int qp, int strength, const FilterSettings& settings) {
    // Strength 2 counts as two QPs more. QP 26 at strength 2 without offset gives 28 - 18 = 10,
    // and so a limit of 2. The cap of 53 is the table's last entry.
    const int at = std::min(qp + 2 * (strength - 1) + settings.strength_offset, 53) - 18;
    return at < 0 ? 0 : hevc_limits[at];
}

int hevc_threshold(int qp, const FilterSettings& settings) {
    const int at = std::min(qp + settings.threshold_offset, 51);
    // Grows by one per QP up to 28 and by two after that: 26 gives 16, 28 gives 18, 29 gives 20
    // and 51 gives 64.
    return at < 16 ? 0 : at < 29 ? at - 10 : 2 * at - 38;
}

// Zero for a flat run and for an even slope: 10, 20, 30 gives |10 - 40 + 30| = 0. Only a change of
// slope counts.
int bend(int a, int b, int c) { return std::abs(a - 2 * b + c); }

/// Four lines, the next `along` from the one before.
void smooth_hevc_luma(const Line& first, std::ptrdiff_t along, int threshold, int limit) {
    std::array<Line, 4> lines;
    for (int i = 0; i < 4; ++i)
        lines[i] = {first.first + i * along, first.across};
    const auto bend_p = [&](int i) { return bend(lines[i].p(2), lines[i].p(1), lines[i].p(0)); };
    const auto bend_q = [&](int i) { return bend(lines[i].q(2), lines[i].q(1), lines[i].q(0)); };
    // The outer two lines decide for all four. This has to be settled before the loop below, as
    // the lambdas read the samples themselves. A threshold of 0 turns the filter off, since the
    // sum is at least 0.
    const int p = bend_p(0) + bend_p(3), q = bend_q(0) + bend_q(3);
    if (p + q >= threshold) return;

    // For the strong filter both outer lines must bend little, stay level over four samples on
    // each side, and have a step that is small for the limit.
    const auto is_flat = [&](int i) {
        const Line& line = lines[i];
        return 2 * (bend_p(i) + bend_q(i)) < threshold >> 2 &&
               std::abs(line.p(3) - line.p(0)) + std::abs(line.q(0) - line.q(3)) < threshold >> 3 &&
               std::abs(line.p(0) - line.q(0)) < (5 * limit + 1) >> 1;
    };
    const bool strong = is_flat(0) && is_flat(3);
    const int side_threshold = (threshold + (threshold >> 1)) >> 3;
    for (const Line& line : lines) {
        const int p0 = line.p(0), p1 = line.p(1), p2 = line.p(2), p3 = line.p(3);
        const int q0 = line.q(0), q1 = line.q(1), q2 = line.q(2), q3 = line.q(3);
        // Each sample is set once, so it still holds its old value when the bounds around it are
        // taken.
        const auto set = [limit](std::uint8_t& sample, int wanted) {
            sample = clip_sample(std::clamp(wanted, sample - 2 * limit, sample + 2 * limit));
        };
        if (strong) {
            set(line.p(0), (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
            set(line.p(1), (p2 + p1 + p0 + q0 + 2) >> 2);
            set(line.p(2), (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
            set(line.q(0), (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3);
            set(line.q(1), (p0 + q0 + q1 + q2 + 2) >> 2);
            set(line.q(2), (p0 + q0 + q1 + 3 * q2 + 2 * q3 + 4) >> 3);
            continue;
        }
        // From a flat 100 to a flat 108 this is (72 - 24 + 8) >> 4 = 3. A limit of 2 cuts it to 2,
        // which gives 102 and 106.
        int change = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4;
        // A step this large is left alone, in this line only.
        if (std::abs(change) >= 10 * limit) continue;
        change = std::clamp(change, -limit, limit);
        line.p(0) = clip_sample(p0 + change);
        line.q(0) = clip_sample(q0 - change);
        const int half = limit >> 1;
        // The second sample moves only on a side that is itself smooth, by at most half the limit.
        // For a threshold of 42 the bends of that side must stay below (42 + 21) >> 3 = 7.
        if (p < side_threshold)
            line.p(1) = clip_sample(
                p1 + std::clamp((((p2 + p0 + 1) >> 1) - p1 + change) >> 1, -half, half));
        if (q < side_threshold)
            line.q(1) = clip_sample(
                q1 + std::clamp((((q2 + q0 + 1) >> 1) - q1 - change) >> 1, -half, half));
    }
}

void smooth_hevc_chroma(const Line& line, int limit) {
    const int p0 = line.p(0), q0 = line.q(0);
    // There is no test of the content here; only the limit holds the change back, and a limit of 0
    // leaves the samples as they are.
    const int change = std::clamp((4 * (q0 - p0) + line.p(1) - line.q(1) + 4) >> 3, -limit, limit);
    line.p(0) = clip_sample(p0 + change);
    line.q(0) = clip_sample(q0 - change);
}

} // namespace

void filter_h264(std::vector<Row>& picture, std::span<const FilterBlock> blocks,
                 const FilterSettings& settings) {
    Planes planes(picture);
    const int width = static_cast<int>(picture[0].size()),
              height = static_cast<int>(picture.size());
    // Places are in units of 4 samples of luma.
    const auto block_at = [&](int x, int y) -> const FilterBlock& {
        // Blocks cover 2 by 2 of these units and 2 * width of them make a line. With a width of
        // 10, x = 5 and y = 3 give 1 * 20 + 2 = 22.
        return blocks[y / 2 * 2 * width + x / 2];
    };
    const auto has_levels = [&](int x, int y) {
        return block_at(x, y).levels >> (y % 2 * 2 + x % 2) & 1;
    };
    const auto qp_of = [&](const FilterBlock& block, int plane) {
        // PCM samples count as QP 0, which weakens the filter at their edges once the two sides
        // are averaged.
        const int qp = block.mode == Prediction::pcm ? 0 : settings.qp;
        return plane == 0 ? qp : h264_chroma_qp(qp + settings.chroma_qp_offsets[plane - 1]);
    };

    const auto smooth = [&](int x, int y, bool upright) {
        const int before_x = x - upright, before_y = y - !upright;
        const FilterBlock &p = block_at(before_x, before_y), &q = block_at(x, y);
        const bool is_outer = (upright ? x : y) % 4 == 0;
        if (p.slice != q.slice && !settings.across_slices) return;
        // With intra on either side it is 4 at the border of a macroblock and 3 inside. Otherwise
        // levels on either side give 2, different references 1, and equal ones 0, which ends here.
        const int strength = p.is_intra() || q.is_intra() ? H264Filter::strongest - !is_outer
                             : has_levels(before_x, before_y) || has_levels(x, y)
                                 ? 2
                                 : p.references != q.references;
        if (strength == 0) return;
        // Chroma has half the resolution, so its edges 4 samples apart fall on every second luma
        // edge.
        const bool has_chroma = (upright ? x : y) % 2 == 0;
        for (int plane = 0; plane < (has_chroma ? Samples::planes : 1); ++plane) {
            const H264Filter filter((qp_of(p, plane) + qp_of(q, plane) + 1) / 2, strength,
                                    settings);
            const int size = plane == 0 ? 4 : 2;
            const std::ptrdiff_t stride = planes.stride(plane);
            std::uint8_t* const first = planes.at(plane, size * x, size * y);
            for (int i = 0; i < size; ++i)
                filter.smooth(upright ? Line{first + i * stride, 1} : Line{first + i, stride},
                              plane == 0);
        }
    };
    // Macroblock by macroblock, upright edges before level ones and from left to right or top to
    // bottom. Neighbouring edges reach into the same samples, so another order would give other
    // results.
    for (int row = 0; row < 4 * height; row += 4)
        for (int column = 0; column < 4 * width; column += 4)
            for (const bool upright : {true, false})
                for (int edge = 0; edge < 4; ++edge)
                    for (int part = 0; part < 4; ++part) {
                        const int x = column + (upright ? edge : part);
                        const int y = row + (upright ? part : edge);
                        // The picture's own border has nothing on its other side, and block_at
                        // would read outside `blocks`.
                        if ((upright ? x : y) > 0) smooth(x, y, upright);
                    }
    planes.store();
}

void filter_hevc(std::vector<Row>& picture, std::span<const FilterBlock> blocks,
                 const FilterSettings& settings) {
    Planes planes(picture);
    const int width = 2 * static_cast<int>(picture[0].size());
    const int height = 2 * static_cast<int>(picture.size());
    const int threshold = hevc_threshold(settings.qp, settings);

    const auto smooth = [&](int x, int y, bool upright) {
        const FilterBlock& p = blocks[(y - !upright) * width + x - upright];
        const FilterBlock& q = blocks[y * width + x];
        if (p.slice != q.slice && !settings.across_slices) return;
        const bool is_intra = p.is_intra() || q.is_intra();
        // Inter blocks without levels and with the same references meet without a visible seam, so
        // the edge is skipped.
        if (!is_intra && !p.levels && !q.levels && p.references == q.references) return;
        const int strength = 1 + is_intra;
        const auto line_at = [&](int plane, int i) {
            const int side = plane == 0 ? 8 : 4;
            std::uint8_t* const first = planes.at(plane, side * x, side * y);
            const std::ptrdiff_t stride = planes.stride(plane);
            return upright ? Line{first + i * stride, 1} : Line{first + i, stride};
        };
        // The 8 lines of an edge are judged in two halves, each by its own outer lines.
        for (const int half : {0, 4})
            smooth_hevc_luma(line_at(0, half), upright ? planes.stride(0) : 1, threshold,
                             hevc_limit(settings.qp, strength, settings));
        // Chroma is smoothed only next to intra blocks, and on a grid of 8 of its own samples,
        // which is every second edge here.
        if (!is_intra || (upright ? x : y) % 2 != 0) return;
        for (const int plane : {1, 2})
            for (int i = 0; i < 4; ++i)
                smooth_hevc_chroma(
                    line_at(plane, i),
                    hevc_limit(hevc_chroma_qp(settings.qp + settings.chroma_qp_offsets[plane - 1]),
                               strength, settings));
    };
    // All upright edges of the picture come before the first level one. Within a pass the order is
    // free: edges are 8 samples apart, and at most 4 on each side are read. Starting at 1 across
    // the edge leaves out the picture's border.
    for (const bool upright : {true, false})
        for (int y = !upright; y < height; ++y)
            for (int x = upright; x < width; ++x)
                smooth(x, y, upright);
    planes.store();
}

} // namespace chip::video
