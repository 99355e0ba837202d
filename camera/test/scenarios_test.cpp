/*
 * Runs each entry of the scenario table as a test of its own, with its full rounds and seed 1.
 */
#include "camera/test/scenarios.h"

#include "camera/test/machine.h"

namespace camera::test {

// GoogleTest uses this to show a parameter by name and not as bytes.
void PrintTo(const Scenario& scenario, std::ostream* stream) { *stream << scenario.name; }

struct CameraScenarios : CameraMachine, testing::WithParamInterface<Scenario> {};

TEST_P(CameraScenarios, Hold) {
    ASSERT_TRUE(host.start());
    ask(TestOpcode::count);
    EXPECT_TRUE(GetParam().is_so({host, io, log, GetParam().rounds, 1})) << log;
}
INSTANTIATE_TEST_SUITE_P(, CameraScenarios, testing::ValuesIn(scenarios.begin(), scenarios.end()));

} // namespace camera::test
