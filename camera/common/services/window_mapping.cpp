// The two axes don't depend on each other, so everything is written for one.

#include "camera/common/services/window_mapping.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace window_mapping {

namespace {

using Geometry = sProcWindowRectDatabase;

/// A rectangle's extent along one axis.
struct Span {
    // Fractions of a pixel are kept through all steps; `map` rounds once at the end.
    float start, length;

    Span moved(float by) const { return {start + by, length}; }
    Span scaled(float times, float over = 1) const {
        return {start * times / over, length * times / over};
    }
    /// Counted from `origin`. What lies before it is moved there, and keeps its length.
    Span from(float origin) const { return {start - origin > 0 ? start - origin : 0, length}; }
    // Moves the end and leaves the start, so a span that begins behind `end` gets a negative
    // length: {120, 50} cut at 100 has -20. `map` saturates such a length to 0.
    Span cut_at(float end) const { return {start, start + length <= end ? length : end - start}; }
};

/// A crop, and the size to which it is scaled.
struct Scaler {
    eProcWindowCrop crop;
    eProcWindowSize size;
};
constexpr Scaler fes = {PROC_WINDOW_CROP_FES, PROC_WINDOW_SIZE_FES};
constexpr Scaler bes0 = {PROC_WINDOW_CROP_BES0, PROC_WINDOW_SIZE_BES0};
constexpr Scaler bes1 = {PROC_WINDOW_CROP_BES1, PROC_WINDOW_SIZE_BES1};
constexpr Scaler aux0 = {PROC_WINDOW_CROP_AUX0, PROC_WINDOW_SIZE_AUX0};
constexpr Scaler aux1 = {PROC_WINDOW_CROP_AUX1, PROC_WINDOW_SIZE_AUX1};
constexpr Scaler algo = {PROC_WINDOW_CROP_ALGO, PROC_WINDOW_SIZE_ALGO};
constexpr Scaler vision0 = {PROC_WINDOW_CROP_VISION0, PROC_WINDOW_SIZE_VISION0};
constexpr Scaler vision1 = {PROC_WINDOW_CROP_VISION1, PROC_WINDOW_SIZE_VISION1};
constexpr Scaler vision2 = {PROC_WINDOW_CROP_VISION2, PROC_WINDOW_SIZE_VISION2};
constexpr Scaler depth = {PROC_WINDOW_CROP_DEPTH, PROC_WINDOW_SIZE_DEPTH};
// A marker, not an index: `to_crop` and `to_output` test for it before they look up a size.
constexpr eProcWindowSize not_scaled = PROC_WINDOW_SIZE_TOT;
constexpr Scaler ycc = {PROC_WINDOW_CROP_YCC, not_scaled};
constexpr Scaler unscaled = {PROC_WINDOW_CROP_UNSCALED, not_scaled};

/// A geometry seen along one axis.
struct Axis {
    const Geometry& geometry;
    bool vertical;

    // A float holds whole numbers exactly up to 2^24, far more than the pixels of usual pictures;
    // larger coordinates lose their low bits.
    Span of(const sBTRect& rect) const {
        return {static_cast<float>(vertical ? rect.y : rect.x),
                static_cast<float>(vertical ? rect.height : rect.width)};
    }
    Span crop(eProcWindowCrop which) const { return of(geometry.crops[which]); }
    float size(eProcWindowSize which) const {
        return static_cast<float>(vertical ? geometry.sizes[which].height
                                           : geometry.sizes[which].width);
    }
    /// By how much a preview's columns are fewer than the sensor's. A still has all.
    float halving() const { return geometry.fhsEnable && !vertical ? 2 : 1; }

    // Between the pixels of a scaler's output and those of its crop.
    Span to_crop(Span span, Scaler it) const {
        // With a crop of 2000 scaled to 1000, output pixel 50 is pixel 100 of the crop.
        // `to_output` is the inverse.
        return it.size == not_scaled ? span : span.scaled(crop(it.crop).length, size(it.size));
    }
    Span to_output(Span span, Scaler it) const {
        return it.size == not_scaled ? span : span.scaled(size(it.size), crop(it.crop).length);
    }
    /// One chip's front-end scaler only crops what is processed side by side.
    bool front_end_scales(bool sideBySide) const { return !sideBySide || geometry.chipIdNot9; }

    // Scales first, since the crop's start is counted in input pixels: if that crop starts at 100,
    // output 50 becomes 100 and then 200.
    Span up(Span span, Scaler it) const { return to_crop(span, it).moved(crop(it.crop).start); }
    Span down(Span span, Scaler it, bool clip) const {
        // The reverse order of `up`: 200 - 100 = 100, then 50. Clipping comes before scaling
        // because the crop's length is in input pixels too.
        const Span inside = span.from(crop(it.crop).start);
        return to_output(clip ? inside.cut_at(crop(it.crop).length) : inside, it);
    }
};

// --- behind the front-end scaler -----------------------------------------------------------------

/// What a step depends on; it is taken when all of its conditions hold.
enum Condition : std::uint8_t {
    // Set for each geometry, so that a step without a special condition still has a bit to ask
    // for; 0 is left to mean that there is no step.
    always = 1,
    cascaded = 2,
    from_bes0 = 4,
    depth_behind = 8,
    depth_beside = 16,
    depth_not_beside = 32,
};

unsigned conditions_of(const Geometry& it) {
    // Exactly one of `depth_beside` and `depth_not_beside` is set, and `depth_behind` comes with
    // the latter.
    return always | (it.auxSclCascadeEnable ? cascaded : 0) |
           (it.visionPipe0Config == VISION_PIPE0_FROM_BES0 ? from_bes0 : 0) |
           (it.pdeConfig == PDE_BEHIND_VISION0 ? depth_behind : 0) |
           (it.pdeConfig == PDE_BESIDE_VISION0 ? depth_beside : depth_not_beside);
}

struct Step {
    Scaler scaler = {};
    unsigned needs = 0; ///< 0: no step
    bool clips = false; ///< on the way down

    // A step that needs `from_bes0 | depth_behind`, 12, isn't taken under conditions 37 (1 + 4 +
    // 32), as bit 8 is missing; under 45 it is.
    bool taken(unsigned conditions) const { return needs != 0 && (needs & ~conditions) == 0; }
};
constexpr Step via(Scaler scaler, unsigned needs = always) { return {scaler, needs, true}; }
constexpr Step unclipped(Scaler scaler, unsigned needs = always) { return {scaler, needs, false}; }

/// From a domain up to the front-end scaler's output, and from there down to it.
struct Path {
    // Both lists are in the order of execution: `up` starts at the domain itself, `down` at the
    // front-end scaler. Entries left out have `needs` 0 and are skipped. The rows are indexed by
    // domain, so they have to follow the order of the enumeration, including the empty one.
    Step up[3], down[5];
};

// clang-format off
constexpr Path paths[DOMAIN_TOT - DOMAIN_BES0] = {
    /* BES0 */     {{via(bes0)}, {via(bes0)}},
    /* BES1 */     {{via(bes1), via(bes0, cascaded)}, {via(bes0, cascaded), via(bes1)}},
    /* AUX0 */     {{via(aux0)}, {via(aux0)}},
    /* YCC */      {{via(ycc)}, {via(ycc)}},
    /* UNSCALED */ {{via(unscaled)}, {via(unscaled)}},
    /* AUX1 */     {{via(aux1)}, {via(aux1)}},
    /* ALGO */     {{via(algo)}, {via(algo)}},
    /* VISION0 */  {{via(vision0), via(bes0, from_bes0 | depth_behind)},
                    {via(bes0, from_bes0 | depth_behind), via(vision0)}},
    /* DEPTH */    {{via(depth), via(vision0, depth_not_beside), via(bes0, from_bes0)},
                    {via(bes0, from_bes0), via(vision0, depth_not_beside), unclipped(depth)}},
    /* INVALID */  {},
    // The last two go down through VISION0 but not up, so a round trip needn't come back.
    /* VISION1 */  {{via(vision1), via(bes0, from_bes0)},
                    {via(bes0, from_bes0), unclipped(vision0, depth_not_beside), unclipped(vision1)}},
    /* VISION2 */  {{via(vision2), via(vision1), via(bes0, from_bes0)},
                    {unclipped(bes0, from_bes0 | depth_beside), via(bes0, from_bes0 | depth_not_beside),
                     via(vision0, depth_not_beside), unclipped(vision1), unclipped(vision2)}},
};
// clang-format on

// --- the whole way -------------------------------------------------------------------------------

class Way {
  public:
    // Settles here all that differs between a still and a preview, so that `up` and `down` needn't
    // ask again. A still starts from the ISP's input crop, isn't halved and has its own flags for
    // side by side and for the front-end scaler.
    Way(const Axis& axis, bool still)
        : axis_(axis), conditions_(conditions_of(axis.geometry)),
          sensor_(axis.crop(PROC_WINDOW_CROP_SENSOR).start),
          base_((still ? axis.of(axis.geometry.ispInputCrop) : axis.crop(PROC_WINDOW_CROP_BASE))
                    .start),
          halving_(still ? 1 : axis.halving()),
          sideBySide_(still ? axis.geometry.sbsStillEnable : axis.geometry.sbsEnable),
          crops_(axis.geometry.fsclEnable[still]),
          scales_(crops_ && axis.front_end_scales(sideBySide_)) {}

    // Brings a span to sensor pixels. The domains are numbered from the sensor inwards, so each
    // comparison asks whether the span's domain lies behind that stage, and the stages are undone
    // from the innermost out. From `DOMAIN_FHS`, with halving 2, sensor crop at 100 and base at
    // 20, a start of 10 becomes 10 * 2 + 100 + 20 = 140. Nothing is clipped on this way.
    Span up(Span span, eProcWindowDomain from) const {
        if (from >= DOMAIN_BES0)
            for (const Step& step : paths[from - DOMAIN_BES0].up)
                if (step.taken(conditions_)) span = axis_.up(span, step.scaler);
        // Concerns a span given in this very domain; those behind the BES0 stage branch off before
        // it. Both axes double.
        if (from == DOMAIN_SBS && sideBySide_) span = span.scaled(2);
        if (from >= DOMAIN_SBS && scales_) span = axis_.to_crop(span, fes);
        // Separate from the scaling, as a scaler that only crops still shifts the origin.
        if (from >= DOMAIN_SBS && crops_) span = span.moved(axis_.crop(fes.crop).start);
        if (from >= DOMAIN_FHS) span = span.scaled(halving_);
        if (from >= DOMAIN_SENSOR_CROP) span = span.moved(sensor_);
        return from >= DOMAIN_BASE ? span.moved(base_) : span;
    }

    Span down(Span span, eProcWindowDomain to) const {
        // Returns before anything is moved, so a position outside the sensor crop survives.
        if (to == DOMAIN_SENSOR) return span;
        // Subtracts both starts at once, so that the limit at 0 applies to the sum: with 100 and
        // 20, a start of 110 gives 0 and not -10.
        span = span.from(to >= DOMAIN_BASE ? sensor_ + base_ : sensor_);
        if (to >= DOMAIN_FHS) span = span.scaled(1, halving_);
        // Done in the scaler's input pixels, hence before scaling. For a crop at 100 with length
        // 120, the span {50, 200} becomes {0, 200} and then {0, 120}.
        if (to >= DOMAIN_SBS && crops_)
            span = span.from(axis_.crop(fes.crop).start).cut_at(axis_.crop(fes.crop).length);
        if (to >= DOMAIN_SBS && scales_) span = axis_.to_output(span, fes);
        if (to == DOMAIN_SBS && sideBySide_) span = span.scaled(0.5f);
        if (to >= DOMAIN_BES0)
            for (const Step& step : paths[to - DOMAIN_BES0].down)
                if (step.taken(conditions_)) span = axis_.down(span, step.scaler, step.clips);
        return span;
    }

  private:
    const Axis axis_;
    const unsigned conditions_;
    const float sensor_, base_; ///< where these two crops begin
    const float halving_;
    const bool sideBySide_;
    // These have to stay in this order and behind `sideBySide_`: members are initialised as
    // declared, and `scales_` reads both.
    const bool crops_, scales_; ///< what the front-end scaler does
};

// --- crops in the sensor's frame -----------------------------------------------------------------

/// For the crops behind the front-end scaler.
Span in_front_end_output(const Axis& axis, eProcWindowCrop which) {
    const Geometry& geometry = axis.geometry;
    // Any setting other than `VISION_PIPE0_FROM_FES` counts here, while `conditions_of` looks for
    // `VISION_PIPE0_FROM_BES0`.
    const bool behindBes0 = geometry.visionPipe0Config != VISION_PIPE0_FROM_FES;
    const bool beside = geometry.pdeConfig == PDE_BESIDE_VISION0;
    const Span crop = axis.crop(which);
    switch (which) {
    case PROC_WINDOW_CROP_BES1:
        return geometry.auxSclCascadeEnable ? axis.to_crop(crop, bes0) : crop;
    case PROC_WINDOW_CROP_BES0_INNER:
        return axis.to_crop(crop, bes0);
    case PROC_WINDOW_CROP_VISION0:
        return behindBes0 && !beside ? axis.up(crop, bes0) : crop;
    case PROC_WINDOW_CROP_DEPTH: {
        // Beside VISION0 the depth crop skips that scaler; otherwise it is nested in VISION0's
        // output. Either way BES0 may come on top.
        const Span outer = beside ? crop : axis.up(crop, vision0);
        return behindBes0 ? axis.up(outer, bes0) : outer;
    }
    default:
        // The remaining crops are already counted in the front-end scaler's output.
        return crop;
    }
}

// Like `Way::up` for a crop of the geometry itself, always with the preview's settings. It relies
// on the crops being numbered from the sensor inwards. A front-end crop at 100 with halving 2,
// base at 50 and sensor crop at 30 starts at 280; on a sensor 4000 wide that is 0.07.
Span normalised_crop(const Axis& axis, eProcWindowCrop which) {
    Span span = axis.crop(which);
    if (which > PROC_WINDOW_CROP_FES) {
        span = in_front_end_output(axis, which);
        // If the scaler only crops, its output pixels are as large as its input pixels, and adding
        // the start is enough.
        span = axis.front_end_scales(axis.geometry.sbsEnable)
                   ? axis.up(span, fes)
                   : span.moved(axis.crop(fes.crop).start);
    }
    if (which >= PROC_WINDOW_CROP_FES)
        span = span.scaled(axis.halving()).moved(axis.crop(PROC_WINDOW_CROP_BASE).start);
    if (which >= PROC_WINDOW_CROP_BASE) span = span.moved(axis.crop(PROC_WINDOW_CROP_SENSOR).start);
    return span.scaled(1, axis.size(PROC_WINDOW_SIZE_SENSOR));
}

template <typename Function>
sFloatRect on_both_axes(const Geometry& geometry, Function function) {
    // Runs the same function once for each axis, then turns two spans into a rectangle: starts
    // become x and y, lengths width and height.
    const Span x = function(Axis{geometry, false}), y = function(Axis{geometry, true});
    return {x.start, y.start, x.length, y.length};
}

} // namespace

// Goes by way of the sensor's frame, so each domain needs one way up and one way down instead of a
// formula for each pair. Because the way down clips, mapping to the same domain can still change a
// rectangle.
sBTRect map(const Geometry& geometry, eProcWindowDomain from, eProcWindowDomain to,
            const sBTRect& rect, bool stillPath) {
    const sFloatRect it = on_both_axes(geometry, [&](const Axis& axis) {
        const Way way(axis, stillPath);
        return way.down(way.up(axis.of(rect), from), to);
    });
    // Saturates because converting a float outside the integer's range is undefined. Start and
    // length are rounded apart, so the far edge can be off by one: 10.4 and 5.4 give 10 and 5,
    // though the edge is at 15.8.
    return {arch::saturate<std::int32_t>(std::round(it.x)),
            arch::saturate<std::int32_t>(std::round(it.y)),
            arch::saturate<std::uint32_t>(std::round(it.width)),
            arch::saturate<std::uint32_t>(std::round(it.height))};
}

// `rect` has to be in sensor pixels already; no crop is added.
sFloatRect normalised(const Geometry& geometry, const sBTRect& rect) {
    return on_both_axes(geometry, [&](const Axis& axis) {
        return axis.of(rect).scaled(1, axis.size(PROC_WINDOW_SIZE_SENSOR));
    });
}

void normalise_crops(Geometry& geometry, std::uint32_t cropMask) {
    // `in_front_end_output` has no case for these two, so they are left out even when asked for.
    // Crops that aren't selected keep their former values.
    cropMask &= ~(1u << PROC_WINDOW_CROP_VISION1 | 1u << PROC_WINDOW_CROP_VISION2);
    for (std::uint32_t k = 0; k < PROC_WINDOW_CROP_TOT; ++k)
        if ((cropMask >> k & 1) != 0)
            geometry.normCrops[k] = on_both_axes(geometry, [k](const Axis& axis) {
                return normalised_crop(axis, eProcWindowCrop{k});
            });
}

// Takes a rectangle in thousandths of the whole picture to thousandths of its central part,
// `fraction` of each side. With 0.5 the border is 0.25, so x = 250 and width = 500 become 0 and
// 1000. A fraction above 1 makes the border negative and the rectangle smaller.
sCIspRectNormalized into_view(float fraction, const sCIspRectNormalized& rect) {
    constexpr float whole = 1000;
    const float border = (1 - fraction) * 0.5f;
    const float left = (rect.x / whole - border) / fraction,
                right = left + rect.width / whole / fraction;
    const float top = (rect.y / whole - border) / fraction,
                bottom = top + rect.height / whole / fraction;
    // A rectangle wholly outside gives all zeros; one that just touches the edge passes and ends
    // up with no width or height.
    if (right < 0 || bottom < 0 || left > 1 || top > 1) return {};
    const float x = std::max(left, 0.0f), y = std::max(top, 0.0f);
    const auto thousandths = [](float value) {
        return arch::saturate<std::uint16_t>(value * whole);
    };
    // Measures from the clipped start, so what lies outside is lost, not shifted: at fraction 0.5,
    // x = 0 and width = 500 run from -0.5 to 0.5 and give 0 and 500.
    return {thousandths(x), thousandths(y), thousandths(std::min(right, 1.0f) - x),
            thousandths(std::min(bottom, 1.0f) - y)};
}

} // namespace window_mapping
