#include "camera/filters/Algorithm/3A/focus/test/loops.h"

#include "camera/common/controller/test/whole_camera.h"

namespace camera::test {

void PrintTo(const FocusLoop& loop, std::ostream* stream) { *stream << loop.name; }

struct FocusLoops : WholeCamera, testing::WithParamInterface<FocusLoop> {};

TEST_P(FocusLoops, Close) {
    EXPECT_TRUE(GetParam().closes(system));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("ERR")));
}
INSTANTIATE_TEST_SUITE_P(, FocusLoops, testing::ValuesIn(focus_loops.begin(), focus_loops.end()),
                         testing::PrintToStringParamName());

} // namespace camera::test
