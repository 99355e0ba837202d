// Random geometry and noise models, nonsense included, on either processor: the digests must agree.

#include "arch/saturate.h"
#include "camera/common/services/noise_tables.h"
#include "camera/common/services/window_mapping.h"

#include <cstdio>

namespace {

// A fixed start gives the same sequence in each run, which is what makes the digests of two
// processors comparable.
std::uint64_t state = 1;
// Never reset, so the noise digest also depends on the geometry before it.
std::uint32_t digest = 0;

std::uint32_t below(std::uint64_t limit) {
    // A linear congruential generator modulo 2^64. The result comes from the upper half because
    // the low bits of such a generator repeat after short periods. `limit` has 64 bits so that it
    // can be 2^32, and it mustn't be 0.
    state = state * 6364136223846793005u + 1442695040888963407u;
    return static_cast<std::uint32_t>((state >> 32) % limit);
}
bool flag() { return below(2) != 0; }
/// Mostly below `usual`; now and then 0, or anything.
std::uint32_t value(std::uint32_t usual) {
    // Of 40 kinds, one gives 0 without a second draw, one gives any 32-bit number and the other 38
    // stay below `usual`.
    const std::uint32_t kind = below(40);
    return kind == 0 ? 0 : below(kind == 1 ? 1ull << 32 : usual);
}
// Keeps the low 16 bits, so a rare large value can turn into any half word.
std::uint16_t half(std::uint32_t usual) { return static_cast<std::uint16_t>(value(usual)); }
sBTRect rect() {
    // Elements in braces are evaluated from left to right, so the draws have the same order with
    // any compiler. Values from 2^31 up become negative coordinates.
    return {static_cast<std::int32_t>(value(300)), static_cast<std::int32_t>(value(300)),
            value(4000), value(3000)};
}
eProcWindowDomain domain() {
    // Draws from one number fewer and steps over `DOMAIN_INVALID`: numbers from it upwards move up
    // by one.
    const std::uint32_t number = below(DOMAIN_TOT - 1);
    return eProcWindowDomain{number + (number >= DOMAIN_INVALID)};
}

void take(auto... values) {
    ((digest = (digest ^ static_cast<std::uint32_t>(values)) * 16777619u), ...);
}

void random_geometry() {
    sProcWindowRectDatabase it = {0,
                                  {},
                                  {},
                                  {},
                                  eVisionPipe0Config{below(3)},
                                  ePDEPipelineConfig{below(3)},
                                  flag(),
                                  flag(),
                                  flag(),
                                  flag(),
                                  {flag(), flag()},
                                  rect(),
                                  flag()};
    for (sBTRect& crop : it.crops)
        crop = rect();
    for (sRectSize& size : it.sizes)
        size = {value(4000), value(3000)};
    const eProcWindowDomain from = domain(), to = domain();
    // Drawn before the call, because arguments may be evaluated in any order and `rect()` draws
    // too.
    const bool still = flag();
    const sBTRect out = window_mapping::map(it, from, to, rect(), still);
    take(out.x, out.y, out.width, out.height);

    window_mapping::normalise_crops(it, ~0u);
    // 20 fractional bits of each number enter the digest. Zero sizes can make a crop infinite, and
    // a plain cast of that to an integer would be undefined.
    for (const sFloatRect& crop : it.normCrops)
        take(arch::saturate<std::int32_t>(crop.x * 0x1p20f),
             arch::saturate<std::int32_t>(crop.height * 0x1p20f));
    const float fraction = static_cast<float>(value(1200)) / 1000;
    const sCIspRectNormalized view =
        window_mapping::into_view(fraction, {half(1000), half(1000), half(1000), half(1000)});
    take(view.x, view.y, view.width, view.height);
}

void random_noise() {
    const sSensorNoiseModel model = {{0, value(1 << 17), value(1 << 18), value(1 << 18)}};
    static noise::GainTables tables;
    noise::fill_gain_tables(tables, model);
    const noise::Request request = {
        flag(), false,      flag(),     flag(), false,
        0,      half(6000), half(1024), 0,      flag() ? noise::unit_gain : half(8000)};
    // Levels up to 1099 go past 1024, where the curve ends.
    const std::uint16_t levels[] = {0, half(64), half(1100), half(1100)};
    std::uint32_t out[4];
    noise::resample(noise::deviations(request, model, tables, flag()), levels, out);
    take(out[0], out[1], out[2], out[3]);
}

} // namespace

// Geometry has to run first: both loops share the generator, so swapping them would change both
// digests.
int main() {
    for (int round = 0; round < 20'000; ++round)
        random_geometry();
    std::printf("geometry %08x\n", static_cast<unsigned>(digest));
    for (int round = 0; round < 10'000; ++round)
        random_noise();
    std::printf("noise    %08x\n", static_cast<unsigned>(digest));
    return 0;
}
