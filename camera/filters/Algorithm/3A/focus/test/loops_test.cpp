#include "camera/test/loop.h"

#include "camera/controller/test/whole_camera.h"

namespace camera::test {

void PrintTo(const Loop& loop, std::ostream* stream) { *stream << loop.name; }

struct FocusLoops : WholeCamera, testing::WithParamInterface<Loop> {};

TEST_P(FocusLoops, Close) {
    EXPECT_TRUE(GetParam().closes(system));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("ERR")));
}
// Under the sanitizers the others take minutes: FOCUS_LOOPS=99 runs all.
const auto chosen = loops.first(std::min<std::size_t>(count_from("FOCUS_LOOPS", 1), loops.size()));
INSTANTIATE_TEST_SUITE_P(, FocusLoops, testing::ValuesIn(chosen.begin(), chosen.end()),
                         testing::PrintToStringParamName());

} // namespace camera::test
