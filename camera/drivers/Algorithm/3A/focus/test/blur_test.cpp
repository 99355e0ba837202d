// Focus by blur, on what the real measurement makes of pictures with noise.

#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/filters/Algorithm/BlurM/BlurM.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>

namespace aaa::test {
namespace {

/// How the frame is taken. Below a threshold of 1, all noise counts as edges.
struct Light {
    // Only tells the cases apart in failure messages.
    const char* name;
    float noise; ///< in grey levels
    // The middle tiles are measured with the first threshold, and the tiles of a tap or a face
    // with the second.
    float middleThreshold, windowThreshold;
};
constexpr Light lights[] = {{"daylight", 0.2f, 14, 0.5f},
                            {"a room", 0.5f, 4, 0.5f},
                            {"the dark", 1.5f, 0.4f, 0.4f},
                            {"a camera with one threshold", 0.5f, 14, 8}};

/// An ellipse, in shares of a tile.
struct Spot {
    // Width and height are half axes from the centre, so 2 by 2 covers the whole tile and beyond.
    // Brightness is in grey levels, on a background of 120.
    float x, y, width, height, brightness;
};

/// What a tile shows: spots, which cover each other. Out of focus their borders are soft.
class Picture {
  public:
    // In pixels, and also the stride of the image.
    static constexpr int side = 64;
    using Scores = std::array<float, AF_BLUR_MEASURES>;

    explicit Picture(std::vector<Spot> spots) : spots_(std::move(spots)) {}

    /// With one of a few grains at random.
    Scores Measure(int defocus, const Light& light, float threshold, int size, u32 chance);

  private:
    using Pixels = std::array<float, side * side>;
    // The reference stays good when further positions are added, since a std::map never moves its
    // entries.
    const Pixels& At(int defocus);

    // Painted in this order, so a later spot hides an earlier one.
    std::vector<Spot> spots_;
    std::map<int, Pixels> pixels_;
    // The key holds all that changes a result for these spots: defocus, noise, threshold, size and
    // grain. Another input to Measure() must join it, or stale scores come back.
    std::map<std::tuple<int, float, float, int, u32>, Scores> scores_;
};

// Paints the spots over an even grey, once for each defocus. The blur is worked out for each
// spot's border instead of filtering the finished picture.
const Picture::Pixels& Picture::At(int defocus) {
    constexpr float pixels_a_code = 0.031f; // of an aperture of 2 mm
    const auto [found, is_new] = pixels_.try_emplace(defocus);
    Pixels& pixels = found->second;
    if (!is_new) return pixels;
    pixels.fill(120);
    // The width of a soft border in pixels: 1 when sharp, and about 3.3 at 100 codes, from
    // hypot(1, 3.1).
    const float soft = std::hypot(1.0f, pixels_a_code * float(defocus));
    for (const Spot& spot : spots_) {
        const float width = spot.width * side, height = spot.height * side;
        // A spot narrower than the blur also loses contrast: with a radius of 1 pixel and a border
        // of 3.3, about 0.6 of it is left.
        const float radius = std::min(width, height), faint = std::min(2 * radius / soft, 1.0f);
        const auto from = [&](float centre, float extent) {
            return std::max(int(centre * side - extent - soft), 0);
        };
        // The loops stop before this value, hence the 1 added after the fraction is cut off. Both
        // bounds are clamped, because spots may reach past the tile.
        const auto to = [&](float centre, float extent) {
            return std::min(int(centre * side + extent + soft) + 1, side);
        };
        for (int y = from(spot.y, height); y < to(spot.y, height); ++y)
            for (int x = from(spot.x, width); x < to(spot.x, width); ++x) {
                // 0 at the centre and 1 on the border, whatever the shape of the ellipse.
                const float away = std::hypot((float(x) - spot.x * side) / width,
                                              (float(y) - spot.y * side) / height);
                float& pixel = pixels[std::size_t(y * side + x)];
                // For a round spot, (1 - away) * radius is the distance inside the border in
                // pixels. The weight is therefore one half on the border itself, and runs from 0
                // to 1 across the soft width.
                pixel += (spot.brightness - pixel) * faint *
                         std::clamp((1 - away) * radius / soft + 0.5f, 0.0f, 1.0f);
            }
    }
    return pixels;
}

// Adds grain to the picture and runs the real measurement on it as a single tile. Each result is
// kept, so that the many steps of the searches cost one measurement for each distinct key.
Picture::Scores Picture::Measure(int defocus, const Light& light, float threshold, int size,
                                 u32 chance) {
    constexpr u32 grains = 6;
    // Any chance is folded to one of six seeds, 1 to 6, which bounds the number of results kept.
    const u32 seed = 1 + chance % grains;
    const auto [found, is_new] = scores_.try_emplace({defocus, light.noise, threshold, size, seed});
    if (!is_new) return found->second;

    // One context serves all pictures, so whatever differs between calls must be set again below.
    static const auto context = std::make_unique<BlurM::Context>();
    context->version = BlurM::context_version;
    context->inputs[0].stride = side;
    sBlurMLevel& level = context->frame.levels[0];
    level.enable[0] = 1;
    level.tileNumX[0] = level.tileNumY[0] = 1;
    // The stride stays 64 when the size is 32, so a smaller tile sees a part of the same picture
    // at the same scale.
    level.tileWidth[0] = level.tileHeight[0] = size;
    level.blurTh[0] = threshold;

    // The generator has its default seed, so the noise is the same in each run of the program.
    static const std::vector<float> noise = [] {
        std::vector<float> values(8 * side * side);
        std::minstd_rand random;
        std::normal_distribution<float> normal;
        std::ranges::generate(values, [&] { return normal(random); });
        return values;
    }();
    // The start differs with the grain and the defocus. It stays below 32768 - 4096 = 28672, so
    // the 4096 values read from it lie within the table.
    const float* grain = &noise[(seed * 1009 + u32(defocus) * 53) % (noise.size() - side * side)];
    unsigned char image[side * side];
    std::ranges::transform(At(defocus), image, [&](float pixel) {
        // Adding 0.5 rounds to the nearest level, and the clamp keeps the value within what an
        // unsigned char can hold.
        return (unsigned char)std::clamp(pixel + light.noise * *grain++ + 0.5f, 0.0f, 255.0f);
    });
    // Only the first level gets an image; the other pointers are null.
    const unsigned char* inputs[BLURM_LEVELS] = {image};
    BlurM::Process(context.get(), inputs);
    const sBlurMTileScores& tile = context->tiles[0];
    // Fills the entry made above. show() unpacks the four values in this same order.
    return found->second = {tile.sharpnessL1[0], tile.sharpnessL2[0], tile.blurConf[0],
                            tile.blurExtent[0]};
}

enum Kind { blank, leaves, pale, face };

// The same kind and seed give the same spots. A blank tile gets none, which leaves the even
// background.
std::vector<Spot> spots_of(Kind kind, u32 seed) {
    std::minstd_rand random(seed * 7919 + 1);
    random.discard(9);
    std::uniform_real_distribution<float> chance;
    std::vector<Spot> spots;
    if (kind == face) {
        const float x = 0.45f + 0.1f * chance(random), y = 0.45f + 0.1f * chance(random);
        const float size = 0.8f + 0.4f * chance(random);
        // The skin: with half axes of two tiles it fills the tile evenly, and so adds no edge. It
        // must come first, or it would hide the rest.
        spots = {{x, y, 2, 2, 150}};
        // Places and scales each part with the face, so that its proportions hold at any size.
        const auto add = [&](float right, float below, float width, float height, float value) {
            spots.push_back(
                {x + size * right, y + size * below, size * width, size * height, value});
        };
        // For each eye a bright spot, a dark one painted over its middle, and a dark bar above.
        for (const float eye : {-0.2f, 0.2f}) {
            add(eye, -0.1f, 0.09f, 0.04f, 190);
            add(eye, -0.1f, 0.035f, 0.04f, 50);
            add(eye, -0.2f, 0.13f, 0.022f, 75);
        }
        add(0, 0.26f, 0.16f, 0.045f, 100);
        return spots;
    }
    for (int i = 0; kind != blank && i < 150; ++i) {
        // Many small spots and a few large ones: a draw of 1 gives 0.03 of a tile, 0.1 gives about
        // 0.12, and below about 0.02 the cap of 0.3 holds. The small addend keeps pow() from a
        // base of 0.
        const float radius = std::min(0.03f * std::pow(chance(random) + 1e-4f, -0.6f), 0.3f);
        // Brightness spans 108 to 132 for a pale thing and 80 to 160 for leaves.
        const float contrast = kind == pale ? 24 : 80;
        // Braces evaluate from left to right, which fixes the order of the draws.
        spots.push_back({chance(random), chance(random), radius, radius,
                         120 + contrast * (chance(random) - 0.5f)});
    }
    return spots;
}

struct Thing {
    Kind kind = blank;
    int position = 0; ///< of the lens, at which it is sharp

    // Turns the distance of the lens from the sharp position into a defocus, and measures the
    // picture that belongs to the kind, object and tile.
    Picture::Scores Measure(u16 lens, const Light& light, eBlurMObject object, u32 tile,
                            u32 chance) const {
        static std::map<std::pair<Kind, u32>, std::unique_ptr<Picture>> pictures;
        // Three pictures for each object, used in turn: tile 4 shows the same as tile 1. All blank
        // tiles share one.
        const u32 seed = kind == blank ? 0 : 10 * object + tile % 3;
        auto& picture = pictures[{kind, seed}];
        if (!picture) picture = std::make_unique<Picture>(spots_of(kind, seed));
        // Distances are rounded down to a multiple of 4, so that results can be reused: the lens
        // at 90 and a thing at 12 give 78, measured as 76. A blank tile looks alike at each
        // distance and takes 0.
        return picture->Measure(kind == blank ? 0 : std::abs(lens - position) / 4 * 4, light,
                                object == BLURM_DEFAULT ? light.middleThreshold
                                                        : light.windowThreshold,
                                object == BLURM_TTF ? Picture::side / 2 : Picture::side, chance);
    }
};

// What the tiles show, and which object the focus is to follow.
struct View {
    const char* name;
    eBlurMObject followed;
    Thing subject;
    u32 tiles; ///< that show it. The rest of what is followed is blank.
    // Shown by the tiles of BLURM_DEFAULT, unless that is itself the object followed.
    Thing middle = {};
};
// Where the subject is left blank, nothing in the followed tiles can be focused on, and the tests
// expect the middle to be sharp instead.
constexpr View views[] = {
    {"a landscape", BLURM_DEFAULT, {leaves, 12}, 15},
    {"a thing before a wall", BLURM_DEFAULT, {leaves, 110}, 4},
    {"a pale thing before a wall", BLURM_DEFAULT, {pale, 180}, 4},
    {"a tap on a thing before a landscape", BLURM_TTF, {leaves, 110}, 16, {leaves, 12}},
    {"a tap on a small thing", BLURM_TTF, {leaves, 190}, 5, {leaves, 40}},
    {"a tap on a pale thing", BLURM_TTF, {pale, 50}, 16, {leaves, 120}},
    {"a tap on a thing beside a wall", BLURM_TTF, {leaves, 60}, 16},
    {"a tap on a wall", BLURM_TTF, {}, 16, {leaves, 150}},
    {"a face before a landscape", BLURM_FD, {face, 110}, 1, {leaves, 12}},
    {"a face behind a thing", BLURM_FD, {face, 50}, 1, {leaves, 120}},
    {"a face beside a wall", BLURM_FD, {face, 170}, 1},
    {"a face in the shade", BLURM_FD, {}, 1, {leaves, 100}},
    {"a face far away", BLURM_FD, {face, 6}, 1},
};

// Fills the tile scores as the measurement would for the lens position noted in the frame, with a
// random grain for each tile.
void show(sBlurMOutput& blur, const View& view, const Light& light, std::minstd_rand& random) {
    const u16 lens = blur.frame.lensPosition;
    const auto fill = [&](eBlurMObject object, u32 count, auto thing_of) {
        for (u32 i = 0; i < count; ++i) {
            const Thing& thing = thing_of(i);
            sBlurMTileScores& tile = blur.tiles[i];
            // The order must match the array from Picture::Measure(). tuple_cat turns that array
            // into a tuple to assign from.
            std::tie(tile.sharpnessL1[object], tile.sharpnessL2[object], tile.blurConf[object],
                     tile.blurExtent[object]) =
                std::tuple_cat(thing.Measure(lens, light, object, i, u32(random())));
        }
    };
    constexpr Thing wall;
    // The middle goes first: when BLURM_DEFAULT is followed, the next call overwrites it with the
    // subject.
    fill(BLURM_DEFAULT, 15, [&](u32) { return view.middle; });
    fill(view.followed,
         view.followed == BLURM_FD    ? 1
         : view.followed == BLURM_TTF ? 16
                                      : 15,
         [&](u32 tile) { return tile < view.tiles ? view.subject : wall; });
}

// Runs 13 views in 4 lights, 3 ways from 3 starts each. One rig serves all nine runs of a view and
// light, so later runs also begin with what earlier ones left behind.
TEST(BlurFocus, WhateverIsFollowedIsSharpInEachLight) {
    std::minstd_rand random;
    for (const View& view : views)
        for (const Light& light : lights) {
            FocusRig rig({.newStats = true,
                          .adaptiveSearch = true,
                          .jitterEnable = true,
                          .blurMMode = true});
            rig.UseEarlyOut();
            rig.scene.UseBlurObject(BLURM_DEFAULT);
            rig.scene.UseBlurObject(view.followed);
            // Wraps the work of a frame: the scores must be in place before the core looks at
            // them.
            rig.around = [&](const auto& work) {
                show(rig.scene.blur, view, light, random);
                work();
            };
            const Thing& sharp = view.subject.kind == blank ? view.middle : view.subject;
            const std::pair<const char*, std::function<int()>> ways[] = {
                {"searched", [&] { return rig.Search(); }},
                {"under a flash", [&] { return rig.Search(true); }},
                {"filmed", [&] { return rig.Track(); }}};
            for (const auto& [way, focus] : ways)
                for (const u16 start : {20, 90, 230}) {
                    rig.MoveTo(start);
                    // A result within 20 codes of the sharp position passes.
                    EXPECT_NEAR(focus(), sharp.position, 20)
                        << view.name << " in " << light.name << ", " << way << " from " << start;
                }
        }
}

/// The measurement learns of a tap from the results of the frames behind it, so that a search
/// begins with what was measured before: no tap, or the last one, which that has left sharp.
TEST(BlurFocus, ATapIsFollowedThoughItsResultsComeLate) {
    std::minstd_rand random;
    // Each check has a rig of its own, so nothing measured in another one can help.
    const auto check = [&](const View& view, const Light& light, bool again, u16 start) {
        FocusRig rig(
            {.newStats = true, .adaptiveSearch = true, .jitterEnable = true, .blurMMode = true});
        rig.UseEarlyOut();
        rig.scene.UseBlurObject(BLURM_DEFAULT);
        if (again) rig.scene.UseBlurObject(BLURM_TTF);
        rig.MoveTo(start);
        // The older results show leaves that are sharp where the lens already stands, which tempts
        // the search to stay there.
        View before = view;
        before.subject = {leaves, start};
        // The first two frames show the old scene. The third finds 0 here, switches to the tap and
        // shows the new one; after that the count stays negative.
        int late = 2;
        rig.around = [&](const auto& work) {
            if (late-- == 0) {
                rig.scene.UseBlurObject(BLURM_TTF);
                // Both edges move alike: the window keeps its width but lies elsewhere than that
                // of an earlier tap.
                rig.scene.blur.frame.levels[1].x0[BLURM_TTF] += 200;
                rig.scene.blur.frame.levels[1].x1[BLURM_TTF] += 200;
            }
            show(rig.scene.blur, late >= 0 ? before : view, light, random);
            work();
        };
        const Thing& sharp = view.subject.kind == blank ? view.middle : view.subject;
        EXPECT_NEAR(rig.Search(), sharp.position, 20)
            << view.name << " in " << light.name << (again ? ", again" : "") << " from " << start;
    };
    // Only the five views with a tap take part, which makes 200 searches.
    for (const View& view : views)
        for (const Light& light : lights)
            for (const u16 start : {20, 60, 100, 150, 230})
                for (const bool again : {false, true})
                    if (view.followed == BLURM_TTF) check(view, light, again, start);
}

} // namespace
} // namespace aaa::test
