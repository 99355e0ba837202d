// The container, and the small services: decimation and scene classes.

#include "camera/common/services/CClassifierService.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/services/test/services.h"

#include <cmath>

namespace {

using Container = WithServices;

TEST_F(Container, BuildsItsTenServicesAndTakesThemAwayAgain) {
    run([] {
        for (int round = 0; round < 40; ++round) { // more than the pool has mutexes for
            const CServices services("S", nullptr);
            std::string names;
            for (int i = services.ChildTot(); i-- > 0;)
                names += services.Child(i)->NameGet() + std::string(" ");
            ASSERT_EQ(names, "Smotion Slens SNoiseModel Stuning SDecimation SHostMetaData "
                             "SClassifier SROI SProcWin SProcPower ");
            ASSERT_EQ(CROIService::instance, services.Child(2));
        }
        EXPECT_EQ(CROIService::instance, nullptr);
    });
}

TEST_F(Container, AServiceExistsOnlyOnce) {
    EXPECT_EQ(stop_while_serving([] { CClassifierService("Second", nullptr); }),
              "NULL == instance");
}

struct Orientation : WithServices, testing::WithParamInterface<std::pair<int, const char*>> {};
INSTANTIATE_TEST_SUITE_P(Boards, Orientation,
                         testing::Values(std::pair(172, "001101"), std::pair(194, "001111"),
                                         std::pair(163, "011111")));

TEST_P(Orientation, GoesByChannel) {
    offer.platform = GetParam().first;
    run([] {
        for (int channel = 0; channel < 6; ++channel)
            EXPECT_EQ(CServices::GetCameraOrientationByChannelId(channel),
                      GetParam().second[channel] - '0');
    });
}

struct Decimation : WithServices {
    static CPipelineDecimationService& service() { return *CPipelineDecimationService::instance; }
    /// A letter for each frame from 1 on.
    static std::string runs(std::uint16_t slot, std::size_t frames, float frameTime) {
        std::string result;
        for (std::uint32_t frame = 1; frame <= frames; ++frame)
            result += service().IsSlotReadyToRun(slot, frame, frameTime) ? 'x' : '.';
        return result;
    }
};

TEST_F(Decimation, SlotsFollowTheirPatternsAtAnyFrameRate) {
    serve([] {
        const struct {
            std::uint32_t pattern, period;
            float frameTime;
            std::string expected;
        } cases[] = {
            {0b0101, 4, 1, "xx.x.x.x."},    {0b0101, 4, 2, "xxxxx"},    {0b1, 3, 1, "x.x..x..x"},
            {0b1, 2, 0.5f, "x..x...x...x"}, {0b1, 40, 8, "x...x....x"}, {0b1, 2, NAN, "x..."},
            {0, 2, 1e30f, "..."},
        };
        for (std::uint16_t slot = 0; const auto& it : cases) {
            ASSERT_EQ(service().AddOrModifyOneConfig(slot, it.pattern, it.period), 0);
            EXPECT_FALSE(service().IsSlotReadyToRun(slot, 0, it.frameTime));
            EXPECT_EQ(runs(slot, it.expected.size(), it.frameTime), it.expected) << slot;
            EXPECT_EQ(runs(slot, it.expected.size(), 99), it.expected) << "asked again";
            ++slot;
        }
        service().AddOrModifyOneConfig(10, 0b1, 3);
        EXPECT_TRUE(service().IsSlotReadyToRun(10, 1, 1));
        EXPECT_FALSE(service().IsSlotReadyToRun(10, 1, 1));
    });
}

TEST_F(Decimation, ACameraThatIsFasterThanTheTableKeepsAllOfItsFrames) {
    serve([] {
        service().TableSelect(0, 30);
        for (const auto& [rate, frameTime] : std::initializer_list<std::pair<int, float>>{
                 {0, 1}, {15 << 8, 2}, {30 << 8, 1}, {60 << 8, 1}})
            EXPECT_EQ(service().FrameTime(rate), frameTime) << rate;
        ASSERT_EQ(service().AddOrModifyOneConfig(0, 0b1, 1), 0);
        EXPECT_EQ(runs(0, 8, service().FrameTime(60 << 8)), "xxxxxxxx");
    });
}

TEST_F(Decimation, CamerasDontTakeEachOthersTurns) {
    serve([] {
        ASSERT_EQ(service().AddOrModifyOneConfig(0, 0b1, 2), 0);
        int runs[2] = {};
        for (std::uint32_t frame = 1; frame <= 100; ++frame)
            for (const std::size_t channel : {0, 1})
                runs[channel] += service().IsSlotReadyToRun(0, frame + 50 * channel, 1, channel);
        EXPECT_EQ(runs[0], 51); // the first two positions are passed at once
        EXPECT_EQ(runs[1], 51);
    });
}

TEST_F(Decimation, ASlowFrameLeavesNoCreditsForTheFramesAfterIt) {
    serve([] {
        ASSERT_EQ(service().AddOrModifyOneConfig(0, 0b1, 2), 0);
        EXPECT_TRUE(service().IsSlotReadyToRun(0, 1, 8));
        EXPECT_EQ(runs(0, 5, 1), "x.x.x"); // frame 1 is asked again
    });
}

TEST_F(Decimation, EachTableHasItsOwnSlotsAndFillsUp) {
    EXPECT_EQ(stop_while_serving([] {
                  EXPECT_EQ(service().AddOrModifyOneConfig(0, 0, 0), -1);
                  for (std::uint16_t slot = 0; slot < 27; ++slot)
                      EXPECT_EQ(service().AddOrModifyOneConfig(slot, 1, 4, 3), slot < 26 ? 0 : -1);
                  float threshold = 0;
                  int index = 1000, table = -1;
                  EXPECT_TRUE(service().IsSlotReadyToRun(5, 0, 1, threshold, index, 1, table));
                  EXPECT_EQ(std::tuple(threshold, index, table), std::tuple(-1, -1, 0));

                  service().TableSelect(3, 120);
                  service().TableSelect(6, 1);
                  EXPECT_TRUE(service().IsSlotReadyToRun(5, 0, 1, threshold, index, 1, table = -1));
                  EXPECT_EQ(std::tuple(threshold, index, table, service().CurrentRateGet()),
                            std::tuple(4, 5, 3, 120));
                  service().AddOrModifyOneConfig(0, 0b111, 2);
              }),
              "count <= period");
}

using Classifier = WithServices;

TEST_F(Classifier, EachFilterHearsTheNewsOfEachChannelOnce) {
    serve([] {
        CClassifierService& service = *CClassifierService::instance;
        sCIspCmdSceneClassifierSet cmd = {
            {}, {1, 0.25f, 1, 1, 0.5f, 1, 1, 1, 1, 0.75f, 1, 1, 1}, {}};
        service.CClassifiersSet(1, &cmd);
        std::ranges::fill(cmd.confidences, 0.125f);
        service.CClassifiersSet(2, &cmd);

        float v[4];
        bool news;
        EXPECT_TRUE(service.GetSceneClassConfidenceforAWB(1, &v[0], &v[1], &v[2], &v[3], &news) &&
                    news);
        EXPECT_THAT(v, ElementsAre(0.25f, 1, 0.75f, 0.5f));
        service.GetSceneClassConfidenceforAWB(1, &v[0], &v[1], &(v[2] = 0), &v[3], &news);
        EXPECT_EQ(std::pair(news, v[2]), std::pair(false, 0.0f));
        service.GetSceneClassConfidenceforAWB(2, &v[0], &v[1], &v[2], &v[3], &news);
        EXPECT_EQ(std::pair(news, v[2]), std::pair(true, 0.125f));
        for (const bool expected : {true, false}) {
            service.GetSceneClassConfidenceforAE(1, &v[0], &v[1], &(v[2] = 0), &news);
            EXPECT_EQ(std::pair(news, v[2]), std::pair(expected, 0.25f));
        }
    });
}

} // namespace
