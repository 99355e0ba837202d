// Counts the instructions of one run over 8 x 6 tiles, with their correlation.

#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/test/Pairs.h"

#include <cstdio>

using namespace PDAF;
using namespace PDAF::test;

int main() {
    // The aim is 3.3 million, a tenth of a frame at 30 a second.
    constexpr unsigned long long limit = 3'900'000;
    const SensorDescr& descr = SENSORDESCR_ModB_IMX343_1X1HVC;
    const Rect part = {{1218, 818}, {8 * 160, 6 * 160}};
    const auto waves = [](double x, double y) {
        return 2048 + 400 * std::sin(x / 9) * std::cos(y / 7) + 100 * std::sin((x + y) / 13);
    };
    const Slice slice = expose(descr, part, part, 3, waves);
    bool good = true;
    std::printf("%-40s %12s %12s\n", "", "instructions", "limit");
    for (const bool vectors : {false, true}) {
        const Measurement tiles = prepare(descr, {&slice, 1}, part, {.vectors = vectors});
        const unsigned long long count = aaa::test::instructions_of(
            [&] { Process_x2(slice.fpc.data(), slice.afe.data(), &tiles.update->context); });
        std::printf("%-40s %12llu", vectors ? "48 tiles with vectors" : "48 tiles in plain code",
                    count);
        if (vectors) {
            std::printf(" %12llu", limit);
            good = count <= limit;
        }
        std::printf("\n");
    }
    return good ? 0 : 1;
}
