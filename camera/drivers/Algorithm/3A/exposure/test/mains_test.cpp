// Which mains the flicker detector finds, and that it never leaves the right ones: in films of any
// rate, by slow and quick sensors, of still pictures and from the hand, under lamps and daylight.

#include "camera/drivers/Algorithm/3A/exposure/CFlickerDetection.h"

#include <gmock/gmock.h>
#include <numbers>
#include <random>

using namespace aaa;

namespace {

constexpr double circle = 2 * std::numbers::pi;

struct Light {
    u32 mains; ///< 0: daylight
    double swing;
};

/// Seen through a sensor's rows, from top to bottom.
class Picture {
  public:
    enum Kind { wall, things, stripes };

    /// Stripes are as wide as the bands that the detector looks for.
    Picture(Kind kind, double stripeCount) {
        std::minstd_rand random(5);
        std::array<double, 12> sizes, places;
        for (std::size_t i = 0; i < sizes.size(); ++i) {
            sizes[i] = double(random() % 1000) / 1000 / double(i + 1);
            places[i] = double(random() % 1000) / 1000;
        }
        for (std::size_t step = 0; step < steps_.size(); ++step) {
            const double y = double(step) / height - 0.1;
            double& shown = steps_[step] = 1;
            if (kind == stripes) shown += 0.3 * std::sin(circle * stripeCount * y);
            for (std::size_t i = 0; kind == things && i < sizes.size(); ++i)
                shown += 0.4 * sizes[i] * std::sin(circle * (double(i + 1) * y + places[i]));
        }
    }
    double At(double y) const {
        const double step = (y + 0.1) * height;
        const std::size_t above = std::size_t(step);
        return std::lerp(steps_[above], steps_[above + 1], step - double(above));
    }

  private:
    static constexpr int height = 320;
    std::array<double, height * 6 / 5> steps_;
};

struct Film {
    u32 rate, readoutUs;
    Light light;
    Picture::Kind kind;
    double sway; ///< of the picture's height
};

struct Outcome {
    int found = 0;       ///< the frame, counted from 1, in which the answer is right
    bool leaves = false; ///< the right mains, or in daylight the assumed ones
};

/// `begun` is what the detector has been told; 0: nothing.
Outcome Watch(const Film& film, u32 begun, int frames) {
    constexpr u32 lines = 2400, rowCount = 32;
    const u32 looksFor = begun == 50 ? 120 : 100;
    const Picture picture(film.kind, looksFor * film.readoutUs * 1e-6);
    CFlickerDetection detector("flicker", nullptr, CAE_ANTI_FLICKER_60HZ, 7);
    detector.Config(1'000'000'000, film.readoutUs * 1000 / lines);
    if (begun != 0) {
        u32 rows[rowCount] = {};
        detector.Process(rows, lines, {}, begun);
    }
    std::minstd_rand noise;
    Outcome outcome;
    u32 answer = begun != 0 ? begun : 60;
    for (int frame = 1; frame <= frames; ++frame) {
        const double time = double(frame) / film.rate;
        // A few lines short, as sensors make it.
        const double exposure = 0.5 / answer - 5e-6;
        const double pulse = circle * 2 * film.light.mains * 1.0003; // mains are never exact
        const double half = pulse * exposure / 2;
        const double swing = half != 0 ? film.light.swing * std::sin(half) / half : 0;
        const double shift =
            film.sway * (0.7 * std::sin(circle * 0.7 * time) + 0.3 * std::sin(circle * 2.3 * time));
        u32 rows[rowCount];
        for (u32 row = 0; row < rowCount; ++row) {
            const double y = (row + 0.5) / rowCount;
            const double lamps = 1 + swing * std::cos(pulse * (time + y * film.readoutUs * 1e-6));
            rows[row] = u32(100'000 * picture.At(y + shift) * lamps) + noise() % 60;
        }
        sAEMetaData meta = {};
        meta.integrationTimeUs = u32(exposure * 1e6);
        const u32 before =
            std::exchange(answer, detector.Process(rows, lines, meta, 0, 1'000'000 / film.rate));
        const u32 right = film.light.mains != 0 ? film.light.mains : before;
        const bool guesses = begun == 0 && frame == 1;
        outcome.leaves |= before == right && answer != right && !guesses;
        if (outcome.found == 0 && answer == right) outcome.found = frame;
    }
    return outcome;
}

} // namespace

TEST(Mains, AreFoundAndNeverLeft) {
    constexpr Light lights[] = {{0, 0}, {50, 0.05}, {50, 0.2}, {60, 0.05}, {60, 0.2}};
    constexpr std::pair<Picture::Kind, double> pictures[] = {
        {Picture::wall, 0},       {Picture::things, 0},  {Picture::things, 0.01},
        {Picture::things, 0.03},  {Picture::stripes, 0}, {Picture::stripes, 0.01},
        {Picture::stripes, 0.03},
    };
    for (const u32 rate : {24, 25, 30, 50, 60})
        for (const u32 readoutUs : {10'000, 15'000, 22'000, 30'000})
            for (const Light light : lights)
                for (const auto& [kind, sway] : pictures)
                    for (const u32 begun : {0, 50, 60}) {
                        if (readoutUs * rate > 1'000'000) continue;
                        const Film film = {rate, readoutUs, light, kind, sway};
                        const Outcome outcome = Watch(film, begun, 120);
                        SCOPED_TRACE(testing::Message()
                                     << rate << " frames a second, read in " << readoutUs << ", "
                                     << light.mains << " Hz by " << light.swing << ", picture "
                                     << kind << " sways by " << sway << ", begun with " << begun);
                        EXPECT_FALSE(outcome.leaves);
                        // Bands that stand still can't be told from the picture. From the hand,
                        // weak ones can't either.
                        const bool stand = begun != 0 && 2 * light.mains % rate == 0;
                        if (stand || sway > 0.01 || (sway > 0 && light.swing < 0.1)) continue;
                        EXPECT_THAT(outcome.found, testing::AllOf(testing::Ge(1),
                                                                  testing::Le(sway > 0 ? 90 : 30)));
                    }
}
