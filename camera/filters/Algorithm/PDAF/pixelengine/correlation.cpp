// The profiles of both pictures of a pair are shifted against each other by up to eight samples.

#include "camera/filters/Algorithm/PDAF/pixelengine/correlation.h"
#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/vectors.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>

namespace PDAF::PixelEngine {
namespace {

// Slot i stands for a shift of shiftMin + i samples. The centre slot is the unshifted one if
// shiftMin is -8.
constexpr int slots = 16, centre_slot = 8;

/// The scratch memory of one profile.
struct Profile {
    // The order of the pointers is the order of the context's buffers. The memory stays the
    // context's, and each profile overwrites the one before.
    explicit Profile(Context& context) {
        std::uint16_t** const to[] = {&a, &b, &saturated, &upsampledA, &upsampledB};
        for (int i = 0; i < 5; ++i) {
            const BufferDescr& buffer = context.buffers[i];
            // Compares the size with what is left behind the offset, so that no sum of the two can
            // overflow.
            PELLUM_CHECK_TEXT(ASSERT, "offset <= sizeof(pContext->mem)",
                              buffer.offset <= sizeof(context.mem) &&
                                  buffer.size <= sizeof(context.mem) - buffer.offset);
            *to[i] = reinterpret_cast<std::uint16_t*>(context.mem + buffer.offset);
        }
    }
    std::uint16_t *a, *b, *saturated, *upsampledA, *upsampledB;
};

/// The pixels of eight cells, as they are added up: with 10 bits each.
struct Terms {
    // 64 values of 10 bits fit a lane, as 64 * 1023 = 65472; more could overflow it.
    Words a = {}, b = {}, saturated = {};

    void operator+=(const Terms& it) {
        a += it.a;
        b += it.b;
        saturated += it.saturated;
    }
};

class Reader {
  public:
    // Pixels with 16 bits lose 6 and those with 12 lose 2, so both end with 10. The level is given
    // for 16 bits and is cut to 12 where the pixels have no more; it is compared with the pixels
    // before they are shifted.
    Reader(const Context& context, const Rows& rows, const Decoder& decoder)
        : decoder_(decoder), shift_(rows.has_fpc() ? 6 : 2),
          level_(static_cast<std::uint16_t>(std::min(context.params.saturationLevel, 65535u) >>
                                            (rows.has_fpc() ? 0 : 4))) {}

    /// Hands over eight at a time, from the place `at` on; zeros follow the last.
    template <typename Take>
    void read(const Row& row, int from, int end, Take&& take) const {
        Pixels pixels;
        for (int first = from; first < end; first += RUN) {
            const int count = std::min(RUN, end - first);
            decoder_.pixels(row, first, count, pixels);
            // The last vector may reach beyond the count, where the decoder has put zeros. They
            // add nothing to a sum and never lie above the level.
            for (int i = 0; i < count; i += LANES) {
                const Words phase = load(pixels.phase + i), mean = load(pixels.mean + i);
                take(first + i - from, Terms{phase >> shift_, mean >> shift_,
                                             Words((phase > level_) | (mean > level_)) & 1});
            }
        }
    }

  private:
    const Decoder& decoder_;
    const int shift_;
    const std::uint16_t level_;
};

/// Along a group of rows of horizontal pairs. Where both pixels lie in a cell, the first is taken.
int sum_rows(const Rows& rows, const Reader& reader, int firstRow, int count, Profile& to) {
    int phase = 0;
    for (int y = firstRow; y < firstRow + count; ++y) {
        // A cell may have a row of vertical pairs, too; if that is its first, the next one is
        // taken.
        const int index = y * rows.rowsPerCell + (rows.is_vertical(y * rows.rowsPerCell) ? 1 : 0);
        int before = 0;
        for (int input = 0; input < 2; ++input) {
            const Row row = rows.row(index, input);
            // The second input goes on where the first ends, so the phase is that of the first
            // input with records. One phase is returned for the whole group, that of its last row:
            // the rows of a group have to agree in it.
            if (before == 0) phase = row.phase;
            reader.read(row, 0, row.records, [&](int at, const Terms& terms) {
                // Whole vectors are added and not stored, so the zeros behind the first input
                // don't harm the places where the second one begins.
                if (rows.recordsPerCell == 1) {
                    // The buffers go on behind the profile.
                    add(to.a + before + at, terms.a);
                    add(to.b + before + at, terms.b);
                    add(to.saturated + before + at, terms.saturated);
                } else {
                    for (int i = 0; i < LANES; i += 2) {
                        // Every other lane is taken: at = 8 and i = 2 give place 5.
                        const int place = before + (at + i) / 2;
                        to.a[place] += terms.a[i];
                        to.b[place] += terms.b[i];
                        to.saturated[place] += terms.saturated[i];
                    }
                }
            });
            before += row.records / rows.recordsPerCell;
        }
    }
    return phase;
}

/// Down a group of columns of vertical pairs.
int sum_columns(const Rows& rows, const Reader& reader, int firstColumn, int count, int height,
                Profile& to) {
    int phase = 0;
    for (int y = 0; y < height; ++y) {
        Terms sum;
        // Of each two rows the one with vertical pairs. The columns may come in several parts,
        // which all go into one sum.
        rows.visit(2 * y + (rows.is_vertical(2 * y) ? 0 : 1), firstColumn, count,
                   [&](const Row& row, int from, int end) {
                       if (y == 0) phase = row.phase;
                       reader.read(row, from, end, [&](int, const Terms& terms) { sum += terms; });
                   });
        // Assigned, where sum_rows adds to what is there: each place of this profile is finished
        // within one turn of the loop.
        to.a[y] = total(sum.a);
        to.b[y] = total(sum.b);
        to.saturated[y] = total(sum.saturated);
    }
    return phase;
}

/// Means instead of sums; and instead of the pair's mean its other pixel.
void normalise(const Params& params, int rows, int phase, bool turns, std::uint32_t size,
               Profile& to) {
    // The same factor serves both sums and brings a mean from 10 bits to 12. rows must not be 0,
    // and above 128 the factor would be 0.
    const std::uint32_t k = 128 / static_cast<std::uint32_t>(rows);
    const std::uint32_t limit = params.saturationCheck != 0 ? params.saturationCount : 65535;
    for (std::uint32_t i = 0; i < size; ++i) {
        // both is twice the pair's mean, so taking one pixel away leaves the other. Four cells
        // give k = 32: a sum of 400 is own = 400, a sum of 440 for the means is both = 880, and
        // other is 480. The maximum keeps rounding from pushing it below 0.
        const std::uint32_t own = to.a[i] * k >> 5, both = (to.b[i] * k >> 4) & ~1u;
        const std::uint32_t other = std::max(own, both) - own;
        // Sorts the pixels by picture: the profile a gets the first of each pair, whichever of the
        // two the cell itself has recorded. Where the layout alternates, so does this choice from
        // sample to sample.
        const bool second = ((static_cast<std::uint32_t>(phase) + (turns ? i : 0)) & 1) != 0;
        // Too many saturated cells spoil the sample in both pictures. With the check off, the
        // limit is 65535.
        const bool valid = to.saturated[i] < limit;
        to.a[i] = static_cast<std::uint16_t>(!valid ? invalid : second ? other : own);
        to.b[i] = static_cast<std::uint16_t>(!valid ? invalid : second ? own : other);
    }
}

/// Eight samples at a time: both buffers go on behind the profile.
void upsample_by_4(const std::uint16_t* from, std::uint32_t size, std::uint16_t* to) {
    *to++ = from[0];
    // The first sample is copied and each further one makes four, so size samples become 4 * (size
    // - 1) + 1. Between 100 and 200 come 125, 150 and 175.
    for (std::uint32_t i = 1; i < size; i += LANES, to += 4 * LANES) {
        const Words a = load(from + i - 1), b = load(from + i);
        // All ones where a neighbour is invalid, so the three samples in between become 65535 and
        // no mean is built with the marker. The sample b itself is passed on as it is.
        const Words spoilt = Words((a == std::uint16_t{invalid}) | (b == std::uint16_t{invalid}));
        const Words middle = (a + b + 1) >> 1;
        store_in_turn(to, {((middle + a + 1) >> 1) | spoilt, middle | spoilt,
                           ((middle + b + 1) >> 1) | spoilt, b});
    }
}

void upsample(const std::uint16_t* from, std::uint32_t size, std::uint32_t factor,
              std::uint16_t* to) {
    PELLUM_CHECK_TEXT(ASSERT, "false", factor == 1 || factor == 2 || factor == 4);
    if (factor == 4) return upsample_by_4(from, size, to);
    *to++ = from[0];
    for (std::uint32_t i = 1; i < size; ++i) {
        const std::uint32_t a = from[i - 1], b = from[i];
        if (factor == 2)
            *to++ = static_cast<std::uint16_t>(a == invalid || b == invalid ? invalid
                                                                            : (a + b + 1) >> 1);
        *to++ = static_cast<std::uint16_t>(b);
    }
}

void correlate_profile(const Context& context, const Geometry::Correlation& corr,
                       const Profile& profile, CorrelationRecord* to) {
    const Params& params = context.params;
    PELLUM_CHECK(ASSERT, params.shiftMin < 0);
    PELLUM_CHECK(ASSERT, params.shiftMax > 0);
    auto* const sums = context.engineImpl == 1 ? sum_chunk_vector : sum_chunk;
    std::uint32_t from = corr.chunkStart;
    for (std::uint32_t c = 0; c < corr.chunkCount; ++c) {
        // Chunk ends lie at multiples of chunkSize, counted from the start of the profile, so
        // chunkStart shortens the first one.
        const std::uint32_t next = std::min((c + 1) * corr.chunkSize, corr.chunkEnd);
        to[c] = {};
        // Whole groups of eight only, and 0 for an empty chunk. With a size of 100 and a start of
        // 12 the first chunk has 88 samples; the second has 96, and its last four are left out.
        to[c].n = next > from ? (next - from) & ~7u : 0;
        // The second picture begins shiftMin samples earlier, which is negative. chunkStart has to
        // be at least as large as that distance, or the reading would begin before the buffer.
        sums(profile.upsampledA + from, profile.upsampledB + from + params.shiftMin, to[c].n, slots,
             to[c].sums);
        from = next;
    }
}

struct Match {
    float shift = 0, confidence = 0; ///< rejected
};

/// Where the two pictures are most alike, between the samples.
Match EvaluateCorrelation(const Params& params, const CorrelationRecord& record) {
    double rho[slots];
    const double n = record.n;
    for (int i = 0; i < slots; ++i) {
        // The correlation coefficient from plain sums: the covariance over the root of both
        // variances, all times n squared. A variance that rounding has made negative gives 0. A
        // flat picture has a root of 0, and the divisor 1 takes its place.
        const auto& [a, aa, b, ab, bb] = record.sums[i];
        const double va = n * aa - double{a} * a, vb = n * bb - double{b} * b;
        const double root = va < 0 || vb < 0 ? 0 : std::sqrt(va) * std::sqrt(vb);
        rho[i] = va < 0 || vb < 0 ? 0 : (n * ab - double{a} * b) / (root == 0 ? 1 : root);
    }
    // The slots in use must not exceed the 16 there are, so shiftMax - shiftMin may be 15 at most.
    // From -8 to 7 the centre is slot 8.
    const int last = params.shiftMax - params.shiftMin, centre = (last + 1) / 2;
    const int p = static_cast<int>(std::max_element(rho, rho + last + 1) - rho);
    const double most = rho[p], least = *std::min_element(rho, rho + last + 1);
    // Without a clear rise over the least value there is no peak. An empty record has 0 in all
    // slots and ends here for any positive minRange.
    if (most - least < params.minRange) return {};

    if (params.ambiguityCheck != 0) {
        // Looks for a second peak on the other side of the centre: for p = 5 among slots 9 to 13.
        // A slot is a peak if neither neighbour exceeds it by the tolerance or more. The match is
        // rejected if the best of them comes too close to the highest value.
        if (p != 0 && p != centre_slot && p != slots - 1) {
            double best = -1;
            const auto [from, to] = p < centre_slot ? std::pair(9, 13) : std::pair(1, 6);
            for (int j = from; j <= to; ++j) {
                const double above = rho[j] + params.peakTolerance;
                if (rho[j] > best && rho[j - 1] < above && rho[j + 1] < above) best = rho[j];
            }
            if (most - best < params.ambiguityMargin) return {};
        }
        const auto flat = [&](int j) { return most < rho[j] + params.flatTolerance; };
        // A plateau of four slots or more has no position that could be relied on: both neighbours
        // are about as high as the peak, and so is one of the slots next to them.
        if (p >= 2 && p < last - 1 && flat(p - 1) && flat(p + 1) && (flat(p - 2) || flat(p + 2)))
            return {};
    }

    double vertex = p;
    // A parabola through the peak and its neighbours gives the place between samples. Values of
    // 0.5, 0.9 and 0.7 have a curvature of -0.6, and the vertex moves by -0.2 / -1.2 = 0.17
    // towards the higher neighbour. At the ends a neighbour is missing, and the slot itself is
    // taken.
    if (p > 0 && p < last) {
        const double before = rho[p - 1], after = rho[p + 1];
        const double curvature = before - 2 * most + after;
        if (curvature != 0) vertex = p + (before - after) / (2 * curvature);
    }
    // The result is twice the distance from the centre, with the sign turned; correlate_tile
    // halves it again through its sampling.
    return {static_cast<float>(-2 * (vertex - centre)),
            static_cast<float>(std::clamp(most, 0.0, 1.0))};
}

/// How far the pictures vary beyond their noise.
std::uint32_t contrast(const Params& params, const CorrelationRecord& record, float gain) {
    const auto& [a, aa, b, ab, bb] = record.sums[centre_slot];
    const double n = record.n == 0 ? 1 : record.n, q = params.noiseVariance;
    const auto part = [&](double sum, double squares) {
        // The variance over noiseVariance times the mean, since the noise is taken to grow with
        // the brightness. With n = 8, a sum of 800, squares of 84,000 and q = 0.5 it is 4,000 /
        // 400 = 10.
        const double mean = sum / n, divisor = q * n * mean;
        return (squares - mean * mean * n) / (divisor == 0 ? 1 : divisor);
    };
    return arch::saturate<std::uint32_t>((part(a, aa) + part(b, bb)) * gain);
}

/// Adds the sums of all places up, and the contrasts.
void pool(CorrelationRecord& to, const CorrelationRecord& from) {
    using Floats = float __attribute__((vector_size(16)));
    // The sums are treated as one run of 80 floats, so the record has to keep them side by side
    // without gaps. A new term would change this number and the check below.
    constexpr std::size_t floats = slots * 5, lanes = 4;
    auto* const sum = &to.sums[0].a;
    const auto* const term = &from.sums[0].a;
    static_assert(floats % lanes == 0);
    for (std::size_t i = 0; i < floats; i += lanes) {
        Floats a, b;
        std::memcpy(&a, sum + i, sizeof(a));
        std::memcpy(&b, term + i, sizeof(b));
        a += b;
        std::memcpy(sum + i, &a, sizeof(a));
    }
    // Sums and n grow together, so a correlation computed afterwards is that of all samples, not a
    // mean of coefficients. shift, confidence and valid are not pooled.
    to.n += from.n;
    to.contrast = static_cast<std::uint32_t>(
        std::min<std::uint64_t>(std::uint64_t{to.contrast} + from.contrast, 0xFFFFFFFF));
}

/// Every chunk that lies in a tile.
template <typename Visitor>
void visit_chunks(Context& context, int directions, int tx, int ty, Visitor&& visitor) {
    for (int k = 0; k < directions; ++k) {
        const Geometry::Correlation& corr = context.geometry.corr[k];
        // Horizontal profiles run along x and vertical ones along y, so tile column and row change
        // roles. A tile beyond the last chunk has none in that direction.
        const auto along = static_cast<std::uint32_t>(k == 0 ? tx : ty),
                   across = static_cast<std::uint32_t>(k == 0 ? ty : tx);
        if (along >= corr.chunkCount) continue;
        const std::uint32_t end = std::min((across + 1) * corr.groupCount, corr.profileCount);
        // Each tile has groupCount profiles across it, the last perhaps fewer. With 2 of them and
        // 10 chunks each, tile x = 3, y = 1 has the horizontal records 23 and 33.
        for (std::uint32_t q = across * corr.groupCount; q < end; ++q)
            visitor(context.corrRecords[k][q * corr.chunkCount + along]);
    }
}

/// Adds a tile's chunks up in the first of them: its neighbours want them, too.
void pool_tile(Context& context, int directions, int tx, int ty) {
    const Params& params = context.params;
    CorrelationRecord* sum = nullptr;
    visit_chunks(context, directions, tx, ty, [&](CorrelationRecord& chunk) {
        // A contrast is computed from a chunk's own sums, so this has to happen before anything is
        // added to it. It replaces the one from the validation, which has another gain.
        const bool counts = params.chunkValidation == 0 || chunk.valid != 0;
        if (counts)
            chunk.contrast = contrast(params, chunk, static_cast<float>(params.contrastGain));
        if (sum == nullptr) {
            sum = &chunk;
            // A first chunk that doesn't count is emptied but still takes the sum, as
            // correlate_tile looks for it there. Running this twice for a tile would add its
            // chunks twice.
            if (!counts) chunk = {};
        } else if (counts) {
            pool(*sum, chunk);
        }
    });
}

/// What the pooled tiles around it say.
void correlate_tile(Context& context, int directions, int tx, int ty, Measure& result) {
    const Params& params = context.params;
    const Geometry& geometry = context.geometry;
    // A neighbourhood of 3 reaches one tile to each side, and 1 means just the tile itself. At the
    // edges the window is cut off.
    const int reach = params.neighbourhood / 2;
    CorrelationRecord all = {};
    for (int y = std::max(ty - reach, 0); y <= std::min(ty + reach, geometry.tile.countY - 1); ++y)
        for (int x = std::max(tx - reach, 0); x <= std::min(tx + reach, geometry.tile.countX - 1);
             ++x) {
            const CorrelationRecord* sum = nullptr;
            visit_chunks(context, directions, x, y, [&](const CorrelationRecord& chunk) {
                // The first chunk visited holds the tile's sum; this relies on pool_tile visiting
                // in the same order. The others hold only their own part and would count twice.
                if (sum == nullptr) sum = &chunk;
            });
            if (sum != nullptr && sum->n != 0) pool(all, *sum);
        }
    const auto [shift, confidence] = EvaluateCorrelation(params, all);
    const float range = 1 - params.minConfidence;
    // The contrast needed falls in a straight line as confidence rises from its minimum to 1. With
    // a minimum of 0.5 and contrasts of 100 and 20, a confidence of 0.75 gives a relief of 0.25 *
    // 80 / 0.5 = 40, so more than 60 is needed.
    const float relief = std::floor((confidence - params.minConfidence) *
                                    (static_cast<float>(params.contrastAtMinConfidence) -
                                     static_cast<float>(params.contrastAtFullConfidence)) /
                                    (range == 0 ? 1 : range));
    const bool valid = confidence > params.minConfidence &&
                       static_cast<float>(all.contrast) >
                           static_cast<float>(params.contrastAtMinConfidence) - relief;
    // One sample's distance, halved because the shift comes doubled: 1 for an upsampling by 4, 2
    // for one by 2. The first direction speaks for both.
    const auto sampling = static_cast<float>(8 / geometry.corr[0].profileUpsampling / 2);
    // Here count is the correlation in thousandths, while the field confidence takes the contrast,
    // or 0 if the tile isn't valid. The defocus is written in both cases, so readers have to look
    // at the flags.
    result.count = static_cast<std::uint32_t>(confidence * 1000);
    result.confidence = valid ? all.contrast : 0;
    result.defocus =
        context.defocusScale * context.shiftGain * (shift * sampling - context.shiftOffset);
    result.flags = FROM_CORRELATION | (valid ? VALID : LOW_CONFIDENCE);
}

} // namespace

// Works in passes that build on each other: profiles to chunk records, the validation of single
// chunks, the sums of tiles, and last the measures from neighbouring tiles. The memory of the
// profiles is used again for each one, so its records must be complete before the next begins.
void correlate(const Rows& rows, const Decoder& decoder, Context& context) {
    const Geometry& geometry = context.geometry;
    const Reader reader(context, rows, decoder);
    Profile profile(context);
    const bool crosses = geometry.type == PAIRS_CROSS || geometry.type == PAIRS_CROSS_LOW;
    const int directions = crosses ? 2 : 1;
    for (int k = 0; k < directions; ++k) {
        const Geometry::Correlation& geometryCorr = geometry.corr[k];
        if (k == 0)
            PELLUM_CHECK_TEXT(ASSERT,
                              "pContext->geometry.roi.cellCountX == geometryCorr.profileSize",
                              geometry.roi.cellCountX == geometryCorr.profileSize);
        else
            PELLUM_CHECK_TEXT(ASSERT,
                              "pContext->geometry.roi.cellCountY == geometryCorr.profileSize",
                              geometry.roi.cellCountY == geometryCorr.profileSize);
        const std::uint32_t size = geometryCorr.profileSize,
                            across = k == 0 ? geometry.roi.cellCountY : geometry.roi.cellCountX;
        std::uint32_t first = 0;
        for (std::uint32_t p = 0; p < geometryCorr.profileCount; ++p) {
            // Group sizes repeat from tile to tile, and the last group is cut off at the edge. A
            // count of 0 would later be a divisor in normalise.
            const std::uint32_t count =
                std::min(geometryCorr.groupRows[p % geometryCorr.groupCount], across - first);
            if (k == 0)
                PELLUM_CHECK_TEXT(ASSERT, "pixelInRow != 0", count != 0);
            else
                PELLUM_CHECK_TEXT(ASSERT, "pixelInCol != 0", count != 0);
            // sum_rows adds to the buffers, so they must not keep anything of the profile before.
            for (std::uint16_t* const buffer : {profile.a, profile.b, profile.saturated})
                std::fill_n(buffer, size, std::uint16_t{0});
            const int start = static_cast<int>(first), length = static_cast<int>(count);
            const int phase =
                k == 0 ? sum_rows(rows, reader, start, length, profile)
                       : sum_columns(rows, reader, start, length, static_cast<int>(size), profile);
            first += count;
            normalise(context.params, length, phase, geometry.type != PAIRS_TOUCH, size, profile);
            upsample(profile.a, size, geometryCorr.profileUpsampling, profile.upsampledA);
            upsample(profile.b, size, geometryCorr.profileUpsampling, profile.upsampledB);
            correlate_profile(context, geometryCorr, profile,
                              context.corrRecords[k] + p * geometryCorr.chunkCount);
        }
    }

    Params& params = context.params;
    if (params.chunkValidation != 0)
        for (int k = 0; k < directions; ++k) {
            const Geometry::Correlation& corr = geometry.corr[k];
            for (std::uint32_t i = 0; i < corr.profileCount * corr.chunkCount; ++i) {
                // Each chunk is judged by itself, from its own sums. pool_tile reads only valid
                // here, so this has to be done before any sums are pooled.
                CorrelationRecord& record = context.corrRecords[k][i];
                record.contrast = contrast(params, record, 65536);
                const auto [shift, confidence] = EvaluateCorrelation(params, record);
                record.shift = shift;
                record.confidence = confidence;
                record.valid = confidence >= params.minChunkConfidence &&
                               record.contrast >= params.minChunkContrast;
            }
        }
    // Has to stay behind the validation, where single chunks still use the check, and before the
    // tiles are evaluated.
    params.ambiguityCheck = 0; // what is pooled has been looked at

    if (crosses) {
        const std::uint32_t SamplingH = 8 / geometry.corr[0].profileUpsampling;
        const std::uint32_t SamplingV =
            (geometry.type == PAIRS_CROSS ? 8 : 4) / geometry.corr[1].profileUpsampling;
        // Both directions are added up slot by slot in one record, which only works if a slot
        // means the same distance in both. In a low cross, upsampling by 4 and by 2 gives 8 / 4
        // and 4 / 2, both 2.
        PELLUM_CHECK(ASSERT, SamplingH == SamplingV);
    }
    const int columns = geometry.tile.countX, tiles = geometry.tiles();
    // A loop of its own, since each tile afterwards reads the sums of neighbours that come later
    // in the order.
    for (int t = 0; t < tiles; ++t)
        pool_tile(context, directions, t % columns, t / columns);
    for (int t = 0; t < tiles; ++t)
        correlate_tile(context, directions, t % columns, t / columns,
                       context.output.tiles[t].measures[1]);
}

} // namespace PDAF::PixelEngine
