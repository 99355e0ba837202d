#include "camera/test/histories/orders.h"

namespace camera::test {

namespace {

constexpr const char *held = "with it", *any = "";

constexpr Explained effects[] = {
    {"AE_SPEED_SET", held, "a speed of 0 holds the exposure"},
    {"COLOR_LSC_STOP", held, "corners are darker"},
};

} // namespace

std::span<const Explained> explained_effects() { return effects; }

} // namespace camera::test
