// The firmware meets its host, and takes over what that has prepared.

#include "graphics/test/host.h"

namespace graphics_test {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

struct Start : Graphics, testing::Test {};

TEST_F(Start, TellsOfItselfAndIsReady) {
    boot();
    EXPECT_THAT(log(), ElementsAre(StartsWith("GFX Wisp/Rassel FW cold booted! ("),
                                   "Q24 Firmware initializing"));
}

} // namespace
} // namespace graphics_test
