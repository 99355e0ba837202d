/*
 * Decides from one infrared picture whether the projector's probing pattern shows the expected
 * code word. The spot file is cut into lists, of which detect() picks one by pattern and
 * reference. For each position of the word, spots of several groups are followed to where the
 * disparity maps say they have moved, and their contrast is scored and added up. The sums are
 * compared with the code book, and a history for each probing type can rule out an emitter that
 * stays dark. Calibration and spot file come first; both are only pointed to, so their memory must
 * outlive their use.
 */
#include "camera/drivers/PDE/ProbingPatternDetection.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace {

/// The median of so many numbers, or none without any. Sorts them.
std::optional<double> median(std::span<double> values) {
    if (values.empty()) return std::nullopt;
    std::ranges::sort(values);
    const std::size_t middle = values.size() / 2;
    return values.size() % 2 != 0 ? values[middle] : (values[middle - 1] + values[middle]) / 2;
}

/// The camera's, without its black level, against a smooth spot of four by four pixels.
class Light {
  public:
    // A picture with 8 significant bits gets a unit of 4, one with 12 bits 0.25.
    explicit Light(const PPDImage& picture)
        : picture_(picture), unit_(std::ldexp(1.0, 10 - int(picture.significantBits))) {}

    double operator()(int x, int y) const {
        // An edge and a middle weight make 0.5, so a row of four sums to 1 and an even area keeps
        // its brightness.
        constexpr double edge = 0.08664410296466331, middle = 0.41335589703533665;
        constexpr double weights[] = {edge, middle, middle, edge};
        double sum = 0;
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 4; ++column) {
                // The patch reaches from one pixel before the place to two after it. Pixels
                // outside the picture add nothing, which darkens the result at the border.
                const int at_x = x - 1 + column, at_y = y - 1 + row;
                if (at_x < 0 || at_y < 0 || at_x >= int(picture_.rowLength()) ||
                    at_y >= int(picture_.height))
                    continue;
                sum += weights[row] * weights[column] * picture_.at(at_x, at_y);
            }
        return sum * unit_;
    }

  private:
    const PPDImage& picture_;
    double unit_; ///< black levels count in units of 10 bits
};

// The pieces nearly meet: at 0.92 the curve gives about -3.5, after the constant -3.4, and at
// 1.2734 both the curve and the line give nearly 5. In between it passes 0.5 at 1.0413. A contrast
// under 0.5 scores 0 and so speaks neither for a lit position nor for a dark one.
double score_of(double contrast) {
    if (contrast < 0.5) return 0;
    if (contrast < 0.92) return -3.4;
    if (contrast <= 1.2734) return 9 / (1 + std::exp(-23.66 * (contrast - 1.0413))) - 4;
    return contrast <= 2.5 ? 2 * contrast + 2.42 : 8;
}

/// The positions of the second kind come first in a group.
unsigned first_position(std::uint32_t probingType) {
    return probingType == 0 ? spots::positions : 0;
}

} // namespace

// --- what it is told -----------------------------------------------------------------------------

bool ProbingPatternDetection::setPceCalib(const void* calibration, std::size_t size) {
    if (size != sizeof(*calibration_)) return false;
    calibration_ = static_cast<const sCIspCmdChTarsaCalibration*>(calibration);
    return true;
}

bool ProbingPatternDetection::setSpotDB(const void* file, std::size_t size) {
    const bool loaded = read({static_cast<const std::byte*>(file), size});
    // read() stores lists as it goes, so a file that fails halfway would leave some behind.
    // Without references detect() answers NO_SPOTS.
    if (!loaded) lists_ = {}, references_ = 0;
    return loaded;
}

/// The file may be in memory that others write: each number is read once.
bool ProbingPatternDetection::read(std::span<const std::byte> file) {
    lists_ = {};
    references_ = groupSize_ = 0;
    const auto take = [&file](auto& record) {
        if (file.size() < sizeof(record)) return false;
        std::memcpy(&record, file.data(), sizeof(record));
        file = file.subspan(sizeof(record));
        return true;
    };
    spots::SpotFile head;
    if (!take(head) || std::ranges::count(head.versions, head.version) == 0 ||
        head.patterns > spots::patterns_most)
        return false;
    for (unsigned i = 0; i < head.patterns; ++i) {
        spots::PatternHead pattern;
        if (!take(pattern) || pattern.pattern >= spots::patterns_most) return false;
        // The first pattern with references sets their number, and those after it must have as
        // many.
        if (references_ == 0) references_ = pattern.references;
        if (references_ > spots::references_most || references_ != pattern.references) return false;
        for (unsigned reference = 0; reference < references_; ++reference) {
            std::uint16_t count;
            if (!take(count)) return false;
            const std::size_t bytes = count * sizeof(spots::Spot);
            if (bytes > file.size()) return false;
            // The lists share one group size, from the first list that is long enough to give one.
            // Lists too short for it are caught in detect().
            if (groupSize_ == 0) groupSize_ = count / spots::groups;
            lists_[pattern.pattern][reference] = file.first(bytes);
            file = file.subspan(bytes);
        }
    }
    for (unsigned type = 0; type < expected_.size(); ++type) {
        constexpr std::uint32_t bits = (1 << spots::positions) - 1;
        // Type 0 has the lowest bits, the next type those above. A word outside the code book
        // could never match, so the file is refused.
        expected_[type] = head.expected >> (spots::positions * type) & bits;
        if (std::ranges::count(spots::code_book, expected_[type]) == 0) return false;
    }
    return true;
}

// --- one picture ---------------------------------------------------------------------------------

int ProbingPatternDetection::detect(const PPDImage& ir, const PCEDepthConfig* config,
                                    std::uint32_t patternType, std::uint32_t reference,
                                    std::uint32_t probingType, const PPDImage& dx,
                                    const PPDImage& dy, const FaceRoi& face) {
    if (reference >= references_ || patternType >= lists_.size() || calibration_ == nullptr)
        return NO_SPOTS;
    if (probingType >= spots::probing_types) return UNKNOWN_PROBING;
    list_ = lists_[patternType][reference];
    // The list must hold all groups in full, since spotOf() reads from it without a check.
    if (groupSize_ < spots::group_size_least ||
        list_.size() < sizeof(spots::Spot) * spots::groups * groupSize_)
        return NO_SPOTS;

    const bool dense = patternType >= 2;
    Frame frame = {ir, dx, dy, {}, spots::groups, dense ? 1 : 0.8, dense ? -72 : -60, 0};
    if (config != nullptr) {
        frame.scale = config->processingScale;
        frame.shiftX = config->defaultShiftX;
        frame.shiftY = config->defaultShiftY;
    }
    const auto real = [](double value) { return static_cast<float>(value); };
    const auto width = static_cast<double>(ir.width), height = static_cast<double>(ir.height);
    switch (face.kind) {
    case FaceRoi::NO_FACE: {
        constexpr float margin = 6;
        frame.region = {margin, margin, real(width - margin), real(height - margin)};
        break;
    }
    case FaceRoi::FACE: {
        // With the hair, the ears and the neck.
        const float left = std::max(real(face.left - 0.25 * face.width), 1.0f);
        const float top = std::max(real(face.top - 0.5 * face.height), 1.0f);
        const auto row = static_cast<double>(ir.rowLength());
        // A face at 100 that is 80 wide starts at 80 and ends at 100 + 1.25 * 80 = 200, so the
        // region is 120 wide unless the row ends before.
        frame.region = {left, top, real(std::min(face.left + 1.25 * face.width - left, row - left)),
                        real(std::min(face.top + 1.6 * face.height - top, height - top))};
        frame.spotLimit = 10;
        break;
    }
    default:
        frame.region = {face.left, face.top, face.width, face.height};
    }

    if (!measure(frame, probingType)) return NOT_FOUND;
    // If the word doesn't match, a dead emitter found only now gives it a second chance without
    // that position.
    const bool found = doesMatchCodeWord(probingType) ||
                       (tryDetectDeadEmitter(probingType) && doesMatchCodeWord(probingType));
    // Comes after the search, so a dead emitter is judged by earlier pictures alone. Pictures
    // without a match are remembered too, but not those that measure() gave up on.
    remember(histories_[probingType]);
    if (!found) return NOT_FOUND;
    constexpr double weak = -1.7;
    auto sorted = measurement_;
    std::ranges::sort(sorted);
    return (sorted[7] + sorted[8]) / 2 < weak ? WEAK : FOUND;
}

/// False: a position has no spot that can be seen.
bool ProbingPatternDetection::measure(const Frame& frame, std::uint32_t probingType) {
    measurement_.fill(std::nan(""));
    const unsigned first = first_position(probingType);
    for (unsigned position = 0; position < spots::positions; ++position) {
        double sum = 0;
        bool any = false;
        for (unsigned group = 0, measured = 0; group < spots::groups && measured < frame.spotLimit;
             ++group) {
            const std::optional<double> contrast =
                contrastOf(frame, spotOf(first + position, group));
            // A spot that can't be followed doesn't use up the limit, so a later group takes its
            // place.
            if (!contrast) continue;
            ++measured;
            // This also drops a NaN, which zero divided by zero gives when spot and ring are both
            // at the black level. The spot still counts as measured.
            if (!(*contrast > 0)) continue;
            sum += score_of(*contrast);
            any = true;
        }
        // The sum can be 0 although spots were seen, so the flag has to tell.
        if (!any) return false;
        measurement_[position] = sum;
    }
    return true;
}

// Groups lie one after the other: with a group size of 40, position 3 of group 2 is record 3 + 2 *
// 40 = 83. The copy is needed because a record may not be aligned.
spots::Spot ProbingPatternDetection::spotOf(unsigned position, unsigned group) const {
    spots::Spot spot;
    std::memcpy(&spot, list_.data() + sizeof(spot) * (position + group * groupSize_), sizeof(spot));
    return spot;
}

/// How bright a spot is, against a ring about it. None: it isn't in the region, or out of reach.
std::optional<double> ProbingPatternDetection::contrastOf(const Frame& frame,
                                                          const spots::Spot& spot) const {
    // Places are in 1/32 pixel. The first test lets a spot lie 120 pixels beside the region and 15
    // above or below it, because it hasn't been moved yet. The second, after the displacement,
    // allows no margin.
    constexpr float unit = 32, reach_x = 120 * unit, reach_y = 15 * unit;
    constexpr auto whole = arch::saturate<std::int32_t, float>;
    const auto& [left, top, width, height] = frame.region;
    const float padded = (left + float(calibration_->projectorPadLeft)) * unit;
    if (spot.x == spot.absent || spot.x < whole(padded - reach_x) ||
        spot.x > whole(width * unit + padded + reach_x) || spot.y < whole(top * unit - reach_y) ||
        spot.y > whole(top * unit + height * unit + reach_y))
        return std::nullopt;

    const double u = spot.x / double{unit}, v = spot.y / double{unit};
    const std::optional<Displacement> moved = displacementOf(frame, u, v);
    if (!moved || !isPlausible(u, v, moved->x)) return std::nullopt;
    const auto x = arch::saturate<std::int32_t>(spot.x + unit * moved->x);
    const auto y = arch::saturate<std::int32_t>(spot.y + unit * moved->y);
    if (x < whole(unit * left) || x > whole(unit * left + unit * width) || y < whole(unit * top) ||
        y > whole(unit * top + unit * height))
        return std::nullopt;

    constexpr double black = 50;
    constexpr int near = 1, ring = 4;
    const int column = static_cast<int>(std::lround(x / double{unit}));
    const int row = static_cast<int>(std::lround(y / double{unit}));
    const Light light(frame.ir);
    double signal = 0;
    for (int dy = -near; dy <= near; ++dy)
        for (int dx = -near; dx <= near; ++dx)
            signal += light(column + dx, row + dy) / 9;
    // The border of a square of 9 by 9 has 81 - 49 = 32 pixels, so the array is filled exactly and
    // the median exists.
    std::array<double, 8 * ring> around;
    std::size_t count = 0;
    for (int dy = -ring; dy <= ring; ++dy)
        for (int dx = -ring; dx <= ring; ++dx)
            if (std::max(std::abs(dx), std::abs(dy)) == ring)
                around[count++] = light(std::max(column + dx, 0), std::max(row + dy, 0));
    // A spot of 150 in a ring of 100 gives (150 - 50) / (100 - 50) = 2, which scores 6.42.
    return (signal - black) / (*median(around) - black);
}

/// Where the engine has found what the reference shows there, in pixels of the infrared picture.
std::optional<ProbingPatternDetection::Displacement>
ProbingPatternDetection::displacementOf(const Frame& frame, double u, double v) const {
    constexpr int reach = 2;
    // The maps have half the resolution of the picture that is processed.
    const auto cell = [&](double at) { return (at + 0.5) * frame.scale * 0.5 - 3.5; };
    const double a = cell(u), b = cell(v);
    // A NaN fails this as well, and the casts below get no negative number.
    if (!(a > 1 && b > 1)) return std::nullopt;
    const auto column = static_cast<std::size_t>(std::round(a)),
               row = static_cast<std::size_t>(std::round(b));
    for (const PPDImage* const map : {&frame.dx, &frame.dy})
        if (column + 1 >= map->width || row + 1 >= map->height) return std::nullopt;

    const auto typical = [&](const PPDImage& map, auto&& value_of) {
        std::array<double, (2 * reach + 1) * (2 * reach + 1)> values;
        std::size_t count = 0;
        // The numbers are unsigned, and 1 - 2 would wrap. Taking off at most the row itself makes
        // the window of five by five start at 0 instead.
        for (std::size_t y = row - std::min<std::size_t>(row, reach);
             y <= std::min(row + reach, map.height - 1); ++y)
            for (std::size_t x = column - std::min<std::size_t>(column, reach);
                 x <= std::min(column + reach, map.width - 1); ++x)
                if (const std::optional<int> value = value_of(map.at(x, y)))
                    values[count++] = *value;
        return median(std::span(values).first(count));
    };
    const auto dx = typical(frame.dx, [](int pixel) -> std::optional<int> {
        constexpr int most = 510;
        // Values from 511 * 32 = 16352 on are left out of the median.
        if (pixel >> 5 > most) return std::nullopt;
        return pixel;
    });
    const auto dy = typical(frame.dy, [](int pixel) -> std::optional<int> {
        constexpr int range = 0x2000;
        // Only the low 13 bits count, and what is above 4096 is negative: 8191 becomes -1, or 1/32
        // pixel back.
        pixel &= range - 1;
        return pixel <= range / 2 ? pixel : pixel - range;
    });
    if (!dx || !dy) return std::nullopt;
    // A median of 1920 with a shift of -72 and a scale of 1 gives 60 - 72 - 0.5 = -12.5 pixels.
    constexpr double bias = 0.5;
    return Displacement{(*dx / 32 + frame.shiftX - bias) / frame.scale,
                        (*dy / 32 + frame.shiftY - bias) / frame.scale};
}

/// Whether a dot that has moved so far lies where faces are.
bool ProbingPatternDetection::isPlausible(double u, double v, double dx) const {
    constexpr double nearest = 100, farthest = 850; ///< millimetres
    const sCIspCmdChTarsaCalibration& it = *calibration_;
    const auto& n = it.referenceNormal;
    const auto& t = it.referenceCameraT;
    const auto& R = it.projectorR;
    const double x = it.ir.pixelSize * u - it.projector.ppx;
    const double y = it.ir.pixelSize * v - it.projector.ppy;
    // Stretches the ray through (x, y, efl) until it meets the reference plane.
    const double s = it.referenceDistance / (it.projector.efl * n[2] + n[0] * x + n[1] * y);
    // From the projector to the place on the wall of the reference, in the projector's axes.
    const double place[] = {s * x - t[0], s * y - t[1], s * it.projector.efl - t[2]};
    const double across = R[0] * place[0] + R[1] * place[1] + R[2] * place[2];
    const double ahead = R[6] * place[0] + R[7] * place[1] + R[8] * place[2];
    const double seen = it.ir.pixelSize * (u + dx + it.projectorPadLeft) - it.ir.ppx;
    // The depth along the camera's axis at which the projector's ray crosses the plane seen
    // through that column. Parallel ones divide by zero, and the infinity or NaN then fails the
    // range below.
    const double distance = it.ir.efl * (it.projectorT[0] * ahead - it.projectorT[2] * across) /
                            (seen * ahead - it.ir.efl * across);
    return distance >= nearest && distance <= farthest;
}

// --- words ---------------------------------------------------------------------------------------

/// Whether they are like the expected word, and like no other one as much.
bool ProbingPatternDetection::doesMatchCodeWord(std::uint32_t probingType) const {
    const std::optional<unsigned> dead = histories_[probingType].deadPosition;
    double best = -HUGE_VAL, second = -HUGE_VAL;
    std::uint32_t word = 0;
    for (const std::uint32_t candidate : spots::code_book) {
        // Lit positions add their sum and dark ones take it off. A dead one is skipped; without
        // any, the comparison with the empty optional is true for all positions.
        double likeness = 0;
        for (unsigned k = 0; k < spots::positions; ++k)
            if (k != dead)
                likeness += spots::is_lit(candidate, k) ? measurement_[k] : -measurement_[k];
        if (likeness > best) {
            second = std::exchange(best, likeness);
            word = candidate;
        } else if (likeness > second) {
            second = likeness;
        }
    }
    // Words that tie for the best, as two do that differ only at the dead position, leave a
    // difference of 0 and count as no match.
    return best - second > 0 && word == expected_[probingType];
}

/// An emitter that should shine, and has been among the darker ones for a while, doesn't count any
/// more.
bool ProbingPatternDetection::tryDetectDeadEmitter(std::uint32_t probingType) {
    History& history = histories_[probingType];
    // A position already marked dead was left out of the comparison before, so trying again would
    // change nothing.
    if (history.deadPosition || history.count < history_needed) return false;
    std::array<double, spots::positions> means = {};
    for (unsigned back = history_needed; back > 0; --back) {
        // Runs from the oldest entry needed to the newest, just before next. Adding the size keeps
        // the difference from going below zero: with a size of 10, next at 2 and back at 3 it
        // gives entry 9.
        const auto& entry = history.entries[(history.next + history_size - back) % history_size];
        for (unsigned k = 0; k < means.size(); ++k)
            means[k] += entry[k] / double{history_needed};
    }
    // median() sorts what it gets, and means must stay in the order of the positions.
    auto sorted = means;
    const double usual = *median(sorted);
    // The first lit position below the median is taken, even if a later one is darker.
    for (unsigned k = 0; k < means.size(); ++k)
        if (spots::is_lit(expected_[probingType], k) && means[k] < usual) {
            history.deadPosition = k;
            return true;
        }
    return false;
}

// Once the ring is full, the oldest entry is overwritten and count stays at history_size.
void ProbingPatternDetection::remember(History& history) const {
    std::ranges::transform(measurement_, history.entries[history.next].begin(),
                           [](double it) { return static_cast<float>(it); });
    history.next = (history.next + 1) % history_size;
    history.count = std::min(history.count + 1, history_size);
}
