// Prints digests of the detector's figures over a made-up day, for each level of calibration. They
// have to be the same on both processors.

#include "alwayson/proximity/detector/QuentiDetector.h"

#include <bit>
#include <cstdio>

int main(int, char**) {
    std::uint32_t seed = 1;
    const auto below = [&](std::uint32_t bound) {
        // Unsigned arithmetic wraps at 32 bits, so the sequence is the same everywhere. The seed
        // isn't reset between levels, which means that each level sees other figures.
        seed = seed * 1664525 + 1013904223;
        return static_cast<float>((seed >> 8) % bound);
    };
    for (const std::uint8_t level : {1, 2, 3}) {
        QuentiDetector detector;
        detector.filterEnabled = true;
        detector.reload({.bright_total = 14000, .bright_signal = 200, .weight = 1, .level = level});
        QuentiDetector::Scan scan{.weight = 9};
        std::uint32_t digest = 0, near = 0;
        float object = 0;
        for (int i = 0; i < 20'000; ++i) {
            // Every 50 scans the object changes, and below(2) makes it 0, that is absent, about
            // half the time.
            if (i % 50 == 0) object = below(2) * below(4000), scan.distance = below(120);
            if (i % 300 == 0)
                scan.ambient = below(2) * below(9000), detector.restartRequested = true;
            scan.time += 16'667;
            scan.signal = 12 + below(200) / 100 + object;
            scan.total = scan.signal + scan.ambient;
            scan.wholeAmbient = scan.ambient * scan.weight;
            // The detector's last answer shapes its next input, as it would with the service, so
            // one differing result spreads through the rest of the digest.
            scan.alternateTiming = !detector.result.wantsNormalTiming;
            scan.spreadOverride = detector.result.noisy;
            detector.detect(scan);
            near += detector.result.near;
            // The cast compiles only while the record is exactly 31 words long. Multiplying before
            // adding makes the digest depend on the order of the words.
            for (const auto word : std::bit_cast<std::array<std::uint32_t, 31>>(detector.record()))
                digest = digest * 31 + word;
        }
        std::printf("level %u: near in %u scans, digest %08x\n", level, static_cast<unsigned>(near),
                    static_cast<unsigned>(digest));
    }
    return 0;
}
