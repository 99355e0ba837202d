// The GPU doesn't get on.

#include "graphics/core/events.h"
#include "graphics/test/host.h"
#include "graphics/work/scheduler.h"

namespace graphics_test {
namespace {

using testing::Contains;
using testing::Not;
using testing::StartsWith;

struct Recovery : Graphics, testing::Test {};

TEST_F(Recovery, AnUnexpectedRequestorIsLogged) {
    area->keep_on = 1;
    boot();
    kick();
    run_for(1000);
    gpu.page_fault(6, 0);
    ASSERT_TRUE(host.acknowledge_reset());
    EXPECT_EQ(status->fault_valid, 0u);
    EXPECT_THAT(log(), Contains("Unexpected page fault requestor (6)"));
}

} // namespace
} // namespace graphics_test
