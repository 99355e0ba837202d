/*
 * Estimates from the thumbnail how bright a body is that may stand as a dark silhouette.
 * MapBodyRectToThunmbnail() brings a rectangle from the depth picture into fractions of the
 * thumbnail, the unit in which estimateBodyAve() needs both rectangles of its region. The estimate
 * cuts these into zones, turns the zones into boxes of samples and tests how dark they are. Then
 * it trims the far half to its dark core, and the share of dark samples there decides the weight
 * of the result. Where a test fails, the answer is an empty BodyLight.
 */
#include "camera/drivers/Algorithm/3A/exposure/body.h"

namespace aaa::exposure {

namespace {

/// A stretch along one axis, in fractions of the thumbnail.
struct Stretch {
    float from, to;
    float middle() const { return (from + to) / 2; }
};
struct Zone {
    Stretch rows, columns;
};

/// Samples, with the last ones.
struct Box {
    // Both ends belong to the box, so one whose last sample comes before its first is empty, and
    // Count() finds nothing in it.
    int top, bottom, left, right;

    // Rounds outwards, with the sample at the far edge included: 0.25 to 0.75 of 24 rows gives 6
    // to 18.
    static Box Around(const Zone& zone) {
        const auto first = [](Stretch s, int count) { return Index(s.from * count, count); };
        const auto last = [](Stretch s, int count) {
            return std::min(count - Index((1 - s.to) * count, count), count - 1);
        };
        return {first(zone.rows, Thumbnail::rows), last(zone.rows, Thumbnail::rows),
                first(zone.columns, Thumbnail::columns), last(zone.columns, Thumbnail::columns)};
    }
    // Leaves out the samples at the edges: the same zone gives 7 to 17, and a narrow one can come
    // out empty.
    static Box Inside(const Zone& zone) {
        const auto first = [](Stretch s, int count) { return Index(s.from * count + 1, count); };
        const auto last = [](Stretch s, int count) { return Index(s.to * count - 1, count - 1); };
        return {first(zone.rows, Thumbnail::rows), last(zone.rows, Thumbnail::rows),
                first(zone.columns, Thumbnail::columns), last(zone.columns, Thumbnail::columns)};
    }

  private:
    static int Index(float place, int most) { return std::clamp(saturate<int>(place), 0, most); }
};

struct Tally {
    s32 count = 0, sum = 0, dark = 0, darkSum = 0;
    s32 mean() const { return quotient(sum, count); }
};

/// Along the body: what of the first rectangle lies beyond the second, the rest of it, and its far
/// half.
struct Zones {
    Zone beyond, person, far;
};
Zones zones_of(const BodyRegion& region) {
    const auto zone = [](const sFloatRect& rect) {
        return Zone{{rect.y, rect.y + rect.height}, {rect.x, rect.x + rect.width}};
    };
    const Zone a = zone(region.rectA), b = zone(region.rectB);
    // Orientations 1 and 3 are 0 and 2 with rows and columns exchanged.
    const bool sideways = region.orientation != 0 && region.orientation != 2;
    const Stretch outer = sideways ? a.columns : a.rows, inner = sideways ? b.columns : b.rows;
    const auto along = [&](Stretch stretch, const Zone& across) {
        return sideways ? Zone{across.rows, stretch} : Zone{stretch, across.columns};
    };
    // With rows 0.2 to 1 in the first rectangle and 0.7 to 0.9 in the second, orientation 0 has
    // `beyond` at 0.9 to 1, `person` at 0.2 to 0.9 and `far` at 0.2 to 0.6.
    if (region.orientation < 2)
        return {along({inner.to, outer.to}, b), along({outer.from, inner.to}, a),
                along({outer.from, outer.middle()}, b)};
    return {along({outer.from, inner.from}, b), along({inner.from, outer.to}, a),
            along({outer.middle(), outer.to}, b)};
}

class Silhouette {
  public:
    explicit Silhouette(const Thumbnail& picture) : picture_(picture) {
        s32 least = 0xffff, most = 0;
        for (int row = 0; row < Thumbnail::rows; ++row)
            for (int column = 0; column < Thumbnail::rows; ++column) {
                least = std::min<s32>(least, picture.at(row, column));
                most = std::max<s32>(most, picture.at(row, column));
            }
        // A quarter of the way from the least luma to the greatest: 1000 and 9000 give 3000.
        darkBelow_ = (3 * least + most) / 4;
    }

    Tally Count(Box box) const {
        Tally tally;
        for (int row = box.top; row <= box.bottom; ++row)
            for (int column = box.left; column <= box.right; ++column) {
                const s32 luma = picture_.at(row, column);
                ++tally.count;
                tally.sum += luma;
                tally.dark += luma < darkBelow_;
                tally.darkSum += luma < darkBelow_ ? luma : 0;
            }
        return tally;
    }

    /// Without the outer rows and columns that have at most half their share of dark samples.
    Box Trimmed(const Box whole, s32 dark) const {
        // 60 dark samples in 10 rows are 6 a row, so outer rows with 3 or fewer go. Without any
        // dark samples the limit is 0 and every row goes, which leaves an empty box.
        const s32 perRow = quotient(dark, whole.bottom - whole.top + 1) / 2;
        const s32 perColumn = quotient(dark, whole.right - whole.left + 1) / 2;
        const auto lightRow = [&](int y) {
            return Count({y, y, whole.left, whole.right}).dark <= perRow;
        };
        // Columns are counted over the whole height, not the trimmed one, so it doesn't matter
        // that the rows go first.
        const auto lightColumn = [&](int x) {
            return Count({whole.top, whole.bottom, x, x}).dark <= perColumn;
        };
        Box box = whole;
        while (box.top <= box.bottom && lightRow(box.top))
            ++box.top;
        while (box.top <= box.bottom && lightRow(box.bottom))
            --box.bottom;
        while (box.left <= box.right && lightColumn(box.left))
            ++box.left;
        while (box.left <= box.right && lightColumn(box.right))
            --box.right;
        return box;
    }

  private:
    const Thumbnail& picture_;
    s32 darkBelow_;
};

} // namespace

sFloatRect MapBodyRectToThunmbnail(const sFloatRect& rect, u32 frame, const sMetaData& meta,
                                   const StatsView& stats, const Services& services) {
    const sRectSize size = services.output_size(meta.channel, PROC_WINDOW_SIZE_DEPTH, frame);
    const float width = float(size.width), height = float(size.height);
    const sBTRect seen = {saturate<s16>(rect.x * width), saturate<s16>(rect.y * height),
                          saturate<u16>(rect.width * width), saturate<u16>(rect.height * height)};
    const sBTRect raw = services.map(meta.channel, DOMAIN_DEPTH, DOMAIN_SENSOR, seen, frame);
    sBTRect crop = services.crop(meta.channel, PROC_WINDOW_CROP_SENSOR, frame);
    if (!meta.onTheFlyStats) {
        const sBTRect inner = services.crop(meta.channel, PROC_WINDOW_CROP_BASE, frame);
        // The base crop lies within the sensor crop, so the offsets add up while the size is the
        // inner one.
        crop = {crop.x + inner.x, crop.y + inner.y, inner.width, inner.height};
    }

    const auto fraction = [](s64 pixel, u32 cropSize, u32 scale, s64 origin, s64 length) {
        // The scale has 16 fraction bits. With a crop 4000 wide, a scale of 0x4000 and a thumbnail
        // 800 wide that starts at 100, pixel 2000 becomes 500 and then 0.5.
        const s64 scaled = std::clamp<s64>(pixel, 0, limit16(cropSize)) * scale >> 16;
        return quotient(float(std::clamp<s64>(scaled - origin, 0, length)), float(length));
    };
    const StatsView::Header& head = stats.header();
    const auto across = [&](s64 x) {
        return fraction(x - crop.x, crop.width, stats.scale_x(), head.thumbnailStartX,
                        head.thumbnailSize.width);
    };
    const auto down = [&](s64 y) {
        return fraction(y - crop.y, crop.height, stats.scale_y(), head.thumbnailStartY,
                        head.thumbnailSize.height);
    };
    const float left = across(raw.x), top = down(raw.y);
    // Both edges are clipped before they are subtracted, so a rectangle partly outside loses just
    // that part, and one wholly outside has no size.
    return {left, top, across(s64{raw.x} + raw.width) - left, down(s64{raw.y} + raw.height) - top};
}

BodyLight estimateBodyAve(const Thumbnail& picture, const BodyRegion& region) {
    if (!picture || region.count == 0 || !region.valid) return {};
    const Silhouette silhouette(picture);
    const Zones zones = zones_of(region);
    const Tally beyond = silhouette.Count(Box::Inside(zones.beyond));
    const Tally person = silhouette.Count(Box::Around(zones.person));
    const Tally far = silhouette.Count(Box::Around(zones.far));
    // Nine tenths of the samples beyond have to be dark, say 18 of 20, and the far half darker on
    // average than the person's zone. An empty zone beyond passes the first test.
    if (beyond.dark * 10 < beyond.count * 9 || far.mean() >= person.mean()) return {};

    // Light samples count only inside the box's border.
    const Box box = silhouette.Trimmed(Box::Around(zones.far), far.dark);
    const Tally all = silhouette.Count(box);
    const Tally inner =
        silhouette.Count({box.top + 1, box.bottom - 1, box.left + 1, box.right - 1});
    const s32 count = all.dark + inner.count - inner.dark;
    // Also catches a box trimmed to nothing, so all.count can't be 0 in the division below.
    if (count == 0) return {};
    const s32 mean = (all.darkSum + inner.sum - inner.darkSum) / count;

    // How sure it is to be a silhouette, in per cent: from half dark to three quarters.
    const s32 level = std::clamp(400 * all.dark / count - 200, 0, 100);
    // With 60 dark samples of 100 the level is 40. The lower it is, the more the untrimmed far
    // half decides: means of 1000 and 2000 then give 1600.
    const s32 luma = (level * mean + (100 - level) * far.mean()) / 100;
    const float weight = float(level) * (region.rectA.width * region.rectA.height / 12) / 100;
    // The product is cut to a whole number before the weight is divided out again, so a small
    // weight with a low luma ends as no light at all: 0.001 times 640 does.
    const s32 tileLuma = saturate<s32>(quotient(std::trunc(weight * float(luma)), weight * 64));
    return tileLuma > 0 ? BodyLight{tileLuma, weight} : BodyLight{};
}

} // namespace aaa::exposure
