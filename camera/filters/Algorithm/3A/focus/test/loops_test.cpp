#include "camera/test/loop.h"

#include "camera/common/services/CROIService.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"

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

struct FocusOnFaces : WholeCamera {};

TEST_F(FocusOnFaces, AFaceOfMiddlingSizeThatStaysIsntSearchedForAgain) {
    constexpr std::uint16_t window = 15, same_size = 0x1000;
    constexpr std::uint32_t with_faces = 2;
    ASSERT_TRUE(camera.start(1 << demo::Viewfinder::wide));
    demo::Viewfinder it(system, demo::Viewfinder::wide);
    it.show_card(1);
    it.on_picture = [&](const auto&) {
        _sROIInfoNode face = {};
        face.timeStamp = machine.now();
        face.numWindows = 1;
        face.windows[0].rect = {0.4f, 0.4f, 0.08f, 0.09f};
        CROIService::instance->AddROI(eROIIndex_Face, &face);
    };
    ASSERT_TRUE(
        it.start() &&
        it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_FD_CONFIG>({.first = window, .second = same_size}) &&
        it.tell<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>({.value = {1}}) &&
        it.tell<CISP_CMD_CH_AF_NEWCBAFSTATS_SET>({.value = {1}}) &&
        it.tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
            {.value = {.strictness = with_faces, .secFocus = AF_CONTINUOUS_ONE_SHOT}}) &&
        it.pass(200));
    EXPECT_GE(it.searches, 1u);
    EXPECT_LE(it.searches, 2u);
    EXPECT_TRUE(it.stop());
}

} // namespace camera::test
