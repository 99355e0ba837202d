/*
 * Picks from a set of gain profiles the one that leaves two colour ratios of a thumbnail most
 * even, and multiplies the shading gains of two colours by its maps. The grid has to be set before
 * the thumbnail's geometry, and both before TakeThumbnail, which starts a search. Each call of
 * ApplyALS2 then counts as a frame: Adapt glides the gains and carries the search on, and Apply
 * multiplies. Outside fast mode the smoothed maps follow the targets slowly; in fast mode the
 * targets are used directly. A profile index of -1 stands for none.
 */
#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS2.h"

#include "camera/records/channels.h"

#include <cmath>
#include <functional>
#include <memory>
#include <numeric>
#include <utility>

namespace {

using ProfileSetRecord = sCIspCmdChAls2ProfileSet;

/// Placeholder: no module has been measured, so every profile leaves the gains as they are.
void make_built_in(std::uint32_t channel, ProfileSetRecord& set) {
    std::construct_at(&set);
    set.brightLevel = 10000;
    set.brightLevelHold = 6000;
    set.dimGain = 1024;
    set.profileCount = set.plainCount = set.dim.count = ALS2_MAX_PROFILES;
    set.bright = {2, {1, 2}};
    std::iota(std::begin(set.dim.profiles), std::end(set.dim.profiles), 0);
    // 32768 is a gain of 1, as Apply scales the maps by 2 to the power of -15.
    for (sALSDecomp& colour : set.colours)
        std::ranges::fill(colour.means, 32768);
    // Spreads the positions evenly from 0 to exactly `end`, rounding up: with 16 steps to 968 the
    // second would be 61, for 60.5. Returns how many there are.
    const auto space = [](std::span<std::uint16_t> positions, std::uint32_t end) {
        const std::size_t steps = positions.size() - 1;
        for (std::size_t i = 0; i <= steps; ++i)
            positions[i] = std::uint16_t((i * end + steps - 1) / steps);
        return std::uint16_t(positions.size());
    };
    set.gridWidth = space(set.gridX, channel == WIDE_CAM_CH ? 4095 : 1376);
    set.gridHeight = space(set.gridY, channel == WIDE_CAM_CH ? 3023 : 968);
}

/// Where the middles of a thumbnail's blocks lie on the sensor.
lsc::Axis block_centres(std::uint32_t origin, std::uint32_t length, std::uint32_t block,
                        std::uint32_t scale, std::uint8_t shift) {
    // An empty axis stands for a geometry that can't be used; prepareThumbnailGainMaps refuses it
    // by its count of 0.
    if (block == 0 || shift >= 32 || scale >> shift == 0) return {};
    // After the shift 65536 is a scale of 1. Blocks of 16 at a scale of 16384, a quarter, are 64
    // apart on the sensor, and the first centre lies 32 after the origin.
    const std::uint32_t step = std::min((block << 16) / (scale >> shift), 0xFFFFu);
    return {origin + step / 2, step, length / block};
}

} // namespace

CAdaptiveLS2::CAdaptiveLS2() {
    for (auto& map : targets_.gains)
        std::ranges::fill(map, unit_gain);
    for (auto& map : smoothed_)
        std::ranges::fill(map, unit_gain);
    std::ranges::fill(history_, -1);
    make_built_in(0, set_);
}

// --- profiles and grids --------------------------------------------------------------------------

bool CAdaptiveLS2::IsValid(const ProfileSetRecord& set) {
    // Positions must rise strictly: 0, 100, 100 is refused. The count is checked first, so that
    // only entries within the array are read.
    const auto rises = [](std::span<const std::uint16_t> positions, std::size_t count) {
        if (count < 2 || count > positions.size()) return false;
        positions = positions.first(count);
        return std::ranges::adjacent_find(positions, std::greater_equal{}) == positions.end();
    };
    const auto names_profiles = [&](const ProfileSetRecord::List& list) {
        return list.count <= ALS2_MAX_PROFILES &&
               std::all_of(list.profiles, list.profiles + list.count,
                           [&](std::uint16_t profile) { return profile < set.profileCount; });
    };
    // Outside the two lists the candidates are simply the first plainCount profiles, so there
    // can't be more of those than profiles.
    return set.profileCount <= ALS2_MAX_PROFILES && set.plainCount <= set.profileCount &&
           names_profiles(set.bright) && names_profiles(set.dim) &&
           rises(set.gridX, set.gridWidth) && rises(set.gridY, set.gridHeight);
}

bool CAdaptiveLS2::ProfileSet(const ProfileSetRecord& set) {
    if (!IsValid(set)) return false;
    // Has to come before set_ is replaced, since the maps are calculated from set_. ForgetProfiles
    // then sets both indices to -1, and Load leaves the maps alone until a new choice.
    Load(targets_, chosen_); // they stay until one of the new profiles has been chosen
    set_ = set;
    // From now on SetCameraChannel no longer puts the built-in set in place of this one.
    hostSet_ = true;
    ForgetProfiles();
    return true;
}

void CAdaptiveLS2::SetCameraChannel(std::uint32_t channel, const sLSCChannel& grid) {
    // The grid counts its intervals in pairs of pixels, the profile set and the thumbnail in
    // single ones.
    const lsc::Axis x = {0, 2u * grid.gridIntervalX, grid.gridCountX};
    const lsc::Axis y = {0, 2u * grid.gridIntervalY, grid.gridCountY};
    // A host may send its grids before each stream. What was found for them still holds.
    if (gridX_ == x && gridY_ == y) return;
    // Compared before the axes are overwritten. The smoothed gains are stored by node, so they can
    // glide on from where they are only if the counts stay the same.
    const bool sameNodes = gridX_.count == x.count && gridY_.count == y.count;
    gridX_ = x;
    gridY_ = y;
    if (!hostSet_) make_built_in(channel, set_);
    if (!sameNodes)
        for (auto& map : smoothed_)
            std::ranges::fill(map, unit_gain);
    for (auto& map : targets_.gains)
        std::ranges::fill(map, unit_gain);
    ForgetProfiles();
}

/// The search begins anew; the targets are nobody's.
void CAdaptiveLS2::ForgetProfiles() {
    // With the indices at -1 the next choice is calculated even if it has the same number as
    // before. The history and statisticsValid_ stay, so gains go on being applied meanwhile.
    chosen_ = targets_.profile = replayed_.profile = -1;
    search_ = Search::waiting;
    PrepareResamplers();
}

void CAdaptiveLS2::PrepareResamplers() {
    const std::span setX(set_.gridX, set_.gridWidth), setY(set_.gridY, set_.gridHeight);
    setToGrid_.Prepare(setX, setY, gridX_, gridY_);
    setToThumbnail_.Prepare(setX, setY, blocksX_, blocksY_);
    gridToThumbnail_.Prepare(gridX_, gridY_, blocksX_, blocksY_);
    // The profiles' maps at the thumbnail's blocks depend on the set and on both axes, so each is
    // made anew when Score next needs it.
    thumbnailGainsMade_ = 0;
}

bool CAdaptiveLS2::prepareThumbnailGainMaps(const ThumbnailGeometry& it) {
    if (thumbnail_ == it) return true;
    const lsc::Axis x = block_centres(it.originX, it.width, it.blockWidth, it.scaleX, it.shiftX);
    const lsc::Axis y = block_centres(it.originY, it.height, it.blockHeight, it.scaleY, it.shiftY);
    // Needs a grid, and at most 32 by 24 blocks. A refused geometry isn't stored, so the old one
    // stays in use.
    if (gridX_.count == 0 || x.count == 0 || x.count > 32 || y.count == 0 || y.count > 24)
        return false;
    // A search under way has its ratios by the old blocks.
    if (x != blocksX_ || y != blocksY_) {
        search_ = Search::waiting;
        for (Ratios& ratios : ratios_)
            ratios.evenCount = 0;
    }
    thumbnail_ = it;
    blocksX_ = x;
    blocksY_ = y;
    PrepareResamplers();
    return true;
}

// A profile is a mean plus two basis maps, each weighted by the profile's own coefficient. The sum
// is worked out at the set's nodes, and the resampler carries it over to the grid or to the
// thumbnail's blocks.
void CAdaptiveLS2::calcGainMap(std::size_t profile, std::size_t colour, const lsc::Resampler& to,
                               std::uint16_t* out) const {
    __extension__ using Wide = __int128;
    const sALSDecomp& it = set_.colours[colour];
    const std::int64_t offset = std::int64_t{it.offset} * 65536, scale = it.scale,
                       mean = it.means[profile];
    const std::int64_t first = std::int64_t{it.coefficients[0][profile]} * it.coefficientScale;
    const std::int64_t second = std::int64_t{it.coefficients[1][profile]} * it.coefficientScale;
    to.Run(
        [&](std::size_t i) {
            // The products need 128 bits. Adding 1 << 46, half of the last bit kept, rounds to the
            // nearest before the shift by 47.
            const Wide sum = Wide{offset + it.basis[0][i] * scale} * first +
                             Wide{offset + it.basis[1][i] * scale} * second;
            return float(
                std::clamp<std::int64_t>(mean + std::int64_t((sum + (1ll << 46)) >> 47), 0, 65535));
        },
        out);
}

void CAdaptiveLS2::Load(GainMaps& maps, std::int16_t profile) const {
    // Does nothing if the maps already hold this profile. An index of -1 gets no further than
    // this, because chosen_ and the targets' index go back to -1 together.
    if (std::exchange(maps.profile, profile) == profile) return;
    for (std::size_t colour = 0; colour < colours; ++colour)
        calcGainMap(std::size_t(profile), colour, setToGrid_, maps.gains[colour]);
}

// --- the thumbnail -------------------------------------------------------------------------------

void CAdaptiveLS2::getInvThumbMap(std::size_t colour, float* out) const {
    // Gives the gains now in use at each block, not their inverse; TakeThumbnail does the
    // dividing.
    if (fastMode_)
        gridToThumbnail_.Run([&](std::size_t i) { return float(targets_.gains[colour][i]); }, out);
    else
        gridToThumbnail_.Run([&](std::size_t i) { return smoothed_[colour][i]; }, out);
}

/// In fast mode a choice changes the gains at once, while frames with the old ones are still on
/// their way. Searches by those choose wrongly, each in its turn, and the corners flicker.
bool CAdaptiveLS2::WaitsForThumbnail() const {
    constexpr std::uint32_t enough = 8; // a channel has fewer records
    // historyFrames_[1] is the frame of the last change: after a choice at frame 100, thumbnails
    // are wanted again from frame 108.
    const bool settles = fastMode_ && chosen_ >= 0 && frames_ - historyFrames_[1] < enough;
    return search_ == Search::waiting && !settles;
}

// Meant for when WaitsForThumbnail agrees: it overwrites the ratios that a search under way still
// reads, and starts that search over.
void CAdaptiveLS2::TakeThumbnail(std::span<const std::uint16_t> samples, std::size_t pixelStride,
                                 std::uint32_t level, std::uint16_t gain) {
    constexpr std::size_t enough = 20;
    constexpr float lowest = 0.6f, highest = 1.5f, tolerance = 0.1f;
    if (pixelStride < 3) return;
    const std::size_t pixels =
        std::min(samples.size() / pixelStride, blocksX_.count * blocksY_.count);
    Load(targets_, chosen_);

    double sums[colours] = {};
    std::size_t counts[colours] = {};
    for (std::size_t colour = 0; colour < colours; ++colour) {
        float* const values = ratios_[colour].values;
        getInvThumbMap(colour, values);
        for (std::size_t i = 0; i < pixels; ++i) {
            const std::uint16_t* const pixel = &samples[i * pixelStride];
            // values[i] comes in as the gain at the block and leaves as the ratio without it: 9000
            // to 10000 under a gain of 1.125 gives 0.8. The lower bound of 1 keeps a black block
            // from dividing by 0.
            values[i] = float(double(pixel[2 * colour]) / std::max<int>(pixel[1], 1) /
                              (double{values[i]} / unit_gain));
            // Written as a negation so that a ratio that is not a number is left out too.
            if (!(values[i] > lowest && values[i] < highest)) continue;
            sums[colour] += values[i];
            ++counts[colour];
        }
    }
    bool usable = true;
    for (std::size_t colour = 0; colour < colours; ++colour) {
        Ratios& it = ratios_[colour];
        // With too few plausible blocks in either colour, both keep their mean from an earlier
        // thumbnail.
        if (counts[0] >= enough && counts[1] >= enough)
            it.mean = float(sums[colour] / double(counts[colour]));
        // Only blocks within 0.1 of the mean are scored. Strongly coloured things fall out, as
        // their differences say little about the shading.
        it.evenCount = 0;
        for (std::uint16_t i = 0; i < pixels; ++i)
            if (it.values[i] > it.mean - tolerance && it.values[i] < it.mean + tolerance)
                it.even[it.evenCount++] = i;
        usable = usable && it.evenCount >= enough;
    }
    if (!usable) return;
    search_ = Search::scoring;
    position_ = 0;
    // Nothing here takes this back: from the first usable thumbnail on, ApplyALS2 changes the
    // gains.
    statisticsValid_ = true;
    level_ = level;
    gain_ = gain;
}

// --- the search ----------------------------------------------------------------------------------

/// The variance that the profile would leave; 0 for that of a lamp far from the light.
double CAdaptiveLS2::Score(std::size_t profile) {
    constexpr float farthest_squared = 16;
    const float x = searchLight_.x - float(set_.chromaticity[0][profile]) * 0x1p-27f;
    const float y = searchLight_.y - float(set_.chromaticity[1][profile]) * 0x1p-27f;
    const bool known = searchLight_.x != 0 && searchLight_.y != 0 && !searchLight_.is_unknown();
    // Lamps 4 or more away from the light are passed over, in the units of ApplyALS2's
    // coordinates. The bright group and an unknown light are spared this test.
    if (group_ != Group::bright && known && x * x + y * y >= farthest_squared) return 0;

    // One bit for each profile tells whether its maps at the blocks exist already, so later
    // searches reuse them.
    const bool made = thumbnailGainsMade_ >> profile & 1;
    thumbnailGainsMade_ |= 1ull << profile;
    double score = 0;
    for (std::size_t colour = 0; colour < colours; ++colour) {
        std::uint16_t* const gains = thumbnailGains_[profile][colour];
        if (!made) calcGainMap(profile, colour, setToThumbnail_, gains);
        const Ratios& it = ratios_[colour];
        double sum = 0, squares = 0;
        for (const std::uint16_t i : std::span(it.even, it.evenCount)) {
            const double value = it.values[i] * gains[i];
            sum += value;
            squares += value * value;
        }
        const auto n = double(it.evenCount);
        // The sample variance: products of 1, 2 and 3 have a sum of 6 and squares of 14, which
        // gives (14 - 36 / 3) / 2 = 1. Both colours add to one score.
        if (n >= 2) score += (squares - sum * sum / n) / (n - 1);
    }
    // A perfect match must not pass for one that wasn't scored.
    return std::max(score, 1e-9);
}

std::optional<std::int16_t> CAdaptiveLS2::determineALSprofile() {
    constexpr std::size_t batch = 3;
    if (search_ != Search::scoring) return {};
    const ProfileSetRecord::List& list = group_ == Group::bright ? set_.bright : set_.dim;
    const std::size_t count = group_ == Group::plain ? set_.plainCount : list.count;
    const auto candidate = [&](std::size_t i) {
        return group_ == Group::plain ? i : list.profiles[i];
    };

    // In the steady phase 12 candidates take four calls, with position_ and scores_ carried from
    // frame to frame. The first search and fast mode score all of them in one call.
    const bool paced = phase_ == Phase::steady && !fastMode_;
    for (const std::size_t end = paced ? std::min(position_ + batch, count) : count;
         position_ < end; ++position_)
        scores_[position_] = Score(candidate(position_));
    if (position_ < count) return {};

    search_ = Search::waiting;
    std::optional<std::size_t> best;
    // A score of 0 marks a candidate passed over. Of equal scores the earlier candidate wins.
    for (std::size_t i = 0; i < count; ++i)
        if (scores_[i] != 0 && (!best || scores_[i] < scores_[*best])) best = i;
    if (best) return std::int16_t(candidate(*best));
    // Every lamp was too far away, or the list is empty: the present profile stays, and Choose may
    // still change the group.
    if (chosen_ >= 0) return chosen_;
    // Only a choice changes the group, and this one has none to offer.
    group_ = Group::plain;
    return {};
}

void CAdaptiveLS2::Choose(std::int16_t profile) {
    // Between the two levels the group stays as it is, unless the gain calls for dim. With the
    // built-in 10000 and 6000, a bright scene that falls to 8000 at a low gain remains bright, so
    // the group doesn't flip at a single threshold.
    if (level_ >= set_.brightLevel)
        group_ = Group::bright;
    else if (gain_ > set_.dimGain)
        group_ = Group::dim;
    else if (level_ < set_.brightLevelHold)
        group_ = Group::plain;
    if (profile == chosen_) return;
    // The first entry is the present, the second the change that led to it.
    std::shift_right(history_ + 1, std::end(history_), 1);
    // Moves in step with the history, dropping the oldest entry. Entry 0 isn't kept here, as
    // getALS2state takes the present frame for it.
    std::shift_right(historyFrames_ + 1, std::end(historyFrames_), 1);
    chosen_ = history_[0] = history_[1] = profile;
    historyFrames_[1] = frames_;
}

sALS2state CAdaptiveLS2::getALS2state() const {
    sALS2state state = {{}, {}, method_};
    std::ranges::copy(history_, state.history);
    // Counted from the oldest entry, so larger is newer: at frame 500, with changes at 480 and,
    // the oldest, 400, the values are 100, 80 and 0.
    for (std::size_t i = 0; i < history_size; ++i)
        state.ages[i] =
            std::int16_t((i == 0 ? frames_ : historyFrames_[i]) - historyFrames_[history_size - 1]);
    return state;
}

// --- the gains -----------------------------------------------------------------------------------

void CAdaptiveLS2::Glide(Chromaticity light) {
    constexpr float light_rate = 32 / 256.0f, gain_rate = 8 / 256.0f;
    // Starts at the light itself, so that the first search isn't judged by a colour still on its
    // way.
    if (phase_ == Phase::fresh || smoothedLight_.is_unknown()) smoothedLight_ = light;
    smoothedLight_.x += (light.x - smoothedLight_.x) * light_rate;
    smoothedLight_.y += (light.y - smoothedLight_.y) * light_rate;
    // The gains don't move, and no frames are counted, until the first search has ended in Adapt.
    if (phase_ != Phase::steady) {
        phase_ = Phase::first_search;
        return;
    }
    Load(targets_, chosen_);
    const std::size_t nodes = gridX_.count * gridY_.count;
    // Each frame covers 1/32 of what is left: from 32768 towards 36864 the first step is 128.
    for (std::size_t colour = 0; colour < colours; ++colour)
        for (std::size_t i = 0; i < nodes; ++i)
            smoothed_[colour][i] += gain_rate * (targets_.gains[colour][i] - smoothed_[colour][i]);
    ++frames_;
}

void CAdaptiveLS2::Apply(sLensShadingProfile& profile, const auto& maps, bool normalised) const {
    const std::size_t rows = profile.layout.rows, columns = profile.layout.columns,
                      width = gridX_.count;
    // The maps are laid out by the grid, so a profile with other rows or more columns is left
    // unchanged.
    if (rows != gridY_.count || columns > width) return;
    const int halved = columns < width;
    // Normalised gains lie between 0 and the unit gain, others from the unit gain up.
    const float least = normalised ? 0 : LSC_UNIT_GAIN, most = normalised ? LSC_UNIT_GAIN : 65535;
    const std::size_t adapted = columns >> halfShift_;
    for (std::size_t colour = 0; colour < colours; ++colour)
        for (std::size_t row = 0; row < rows; ++row) {
            std::uint16_t* const gains = &profile.gains[LS_PLANE_R + colour][row * columns];
            const auto* const map = &maps[colour][row * width];
            for (std::size_t i = 0; i < adapted; ++i) {
                // In a halved profile column 5 reads node 10, capped at the row's last. A map
                // value of 36864 turns a gain of 20000 into 22500; the added half rounds to the
                // nearest.
                const float gain =
                    float(map[std::min(i << halved, width - 1)]) * gains[i] * 0x1p-15f + 0.5f;
                // Where little of the light is made up for, a colour may need less than 1.
                const auto lowest = std::min<float>(least, gains[i]);
                gains[i] = std::uint16_t(std::fmin(std::fmax(gain, lowest), most));
            }
        }
}

void CAdaptiveLS2::ApplyCurrent(sLensShadingProfile& profile, bool normalised) {
    if (!fastMode_) return Apply(profile, smoothed_, normalised);
    // A profile chosen in this very frame is calculated here, so in fast mode it takes effect at
    // once.
    Load(targets_, chosen_);
    Apply(profile, targets_.gains, normalised);
}

void CAdaptiveLS2::ApplyALS2(std::uint32_t x, std::uint32_t y, sLensShadingProfile& profile,
                             bool normalised) {
    if (!enabled_) return;
    const auto coordinate = [](std::uint32_t it) { return std::min(float(it) / 4096, 64.0f); };
    // Suspended, the gains stay where they are.
    if (!suspended_) Adapt({coordinate(x), coordinate(y)});
    if (statisticsValid_) ApplyCurrent(profile, normalised);
}

void CAdaptiveLS2::Adapt(Chromaticity light) {
    // Comes before the search, so outside fast mode a new choice starts to move the gains in the
    // next frame.
    Glide(light);
    if (!statisticsValid_) return;

    if (phase_ == Phase::first_search) searchLight_ = smoothedLight_;
    const std::optional<std::int16_t> best = determineALSprofile();
    phase_ = Phase::steady;
    // The light changes only between searches, so that all candidates of one search are measured
    // against the same light, however many frames it takes.
    if (search_ == Search::waiting) searchLight_ = smoothedLight_;
    if (best) Choose(*best);
}

void CAdaptiveLS2::ApplyALS2BaseProfile(sLensShadingProfile& profile) {
    // Neither glides nor searches, and doesn't wait for a thumbnail: before any choice the maps
    // are still at unit gain.
    if (enabled_) ApplyCurrent(profile, false);
}

void CAdaptiveLS2::ReplayALS2(std::int16_t index, sLensShadingProfile& profile, bool normalised) {
    if (!enabled_ || index < 0 || index >= set_.profileCount) return;
    // Has maps of its own, so the targets, the choice and the glide aren't disturbed.
    Load(replayed_, index);
    Apply(profile, replayed_.gains, normalised);
}
