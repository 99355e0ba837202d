#include "encoder/controller/common_controller.h"

#include "encoder/test/printed.h"

#include <cstring>
#include <gmock/gmock.h>
#include <string>
#include <vector>

namespace {

using testing::ElementsAre;

/// The encoder's registers as plain memory.
constexpr std::size_t windowSize = 0x1200000;

struct Controller : CMIRELCommonController {
    explicit Controller(std::uintptr_t registers) : CMIRELCommonController(registers) {
        rateControl = new CRateControl;
        frameType = new CFrameType;
    }
    using CMIRELCommonController::frameType;
    using CMIRELCommonController::IsPerMbStatsLumaVarEnForCurFrame;
    using CMIRELCommonController::lumaVariance;
    using CMIRELCommonController::rateControl;
    using CMIRELCommonController::units;

    std::int32_t Post(std::uint32_t header, Command command) override {
        posted.push_back({header, command});
        return 7;
    }
    std::int32_t ProcessInit(void*) override { return Step("init"), 5; }
    void ProcessLRMEStart(void*) override { Step("LRME start"); }
    void ProcessPipeStart(void*) override { Step("pipe start"); }
    void ProcessTranscodeStart(void*) override { Step("transcode start"); }
    void ProcessLRMEDone() override { Step("LRME done"); }
    void ProcessPipeDone() override { Step("pipe done"); }
    void ProcessTranscodeDone(void*) override { Step("transcode done"); }
    void ProcessPipeReset() override { Step("pipe reset"); }
    void ProcessTranscodeReset() override { Step("transcode reset"); }
    MirelStatus InitEncodingParameters(void*) override { return MIREL_STATUS_SUCCESS; }
    void ProcessRateControlAccumulateBits() override { Step("bits"); }
    bool GetFrameDropStatusFlag() override { return true; }
    bool IsDataRateLimitMode() override { return false; }

    void Step(const char* step) { steps.push_back(step); }

    std::vector<std::string> steps;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> posted;
};

class CommonController : public testing::Test {
  protected:
    std::uint32_t Register(std::uint32_t place) const {
        std::uint32_t value;
        std::memcpy(&value, &window[place], sizeof value);
        return value;
    }

    std::vector<std::uint8_t> window = std::vector<std::uint8_t>(windowSize);
    Controller controller{reinterpret_cast<std::uintptr_t>(window.data())};
};

TEST_F(CommonController, CommandsLeadToTheCodecsSteps) {
    char record;
    for (std::uint32_t command = 0; command <= 12; ++command)
        EXPECT_EQ(controller.CmdProcessor(command, &record), command == 2 ? 5 : 0) << command;
    EXPECT_THAT(controller.steps,
                ElementsAre("pipe reset", "transcode reset", "init", "LRME start", "pipe start",
                            "transcode start", "LRME done", "pipe done", "transcode done", "bits"));
    EXPECT_EQ(Register(0x1110130), 1u);
    EXPECT_EQ(Register(0x111012C), 0u);
}

TEST_F(CommonController, PostsUnlessToldToRunAtOnce) {
    const Printed printed(true);
    EXPECT_EQ(controller.RateControlAccumulateBits(-1), 0);
    EXPECT_EQ(printed.text(), "=====accutmulate bits=====\n");
    EXPECT_THAT(controller.steps, ElementsAre("bits"));
    EXPECT_EQ(controller.RateControlAccumulateBits(0), 7);
    controller.TranscodeError(1);
    controller.Reset(0);
    EXPECT_THAT(controller.steps, ElementsAre("bits"));
    EXPECT_THAT(controller.posted,
                ElementsAre(std::pair(0x04000004u, 10u), std::pair(0x04000105u, 11u),
                            std::pair(0x04000204u, 1u)));
}

TEST_F(CommonController, GlobalMotionReachesTheUnitsOfUsedReferences) {
    _globalMotionDetector_t detectors[2] = {};
    detectors[0].gmvCoarseX = -11;
    detectors[0].gmvCoarseY = 5;
    detectors[1].gmvCoarseX = 3;
    detectors[1].gmvCoarseY = -1;
    detectors[1].gmvFineX = -2;
    detectors[1].gmvFineY = 9;
    const std::uint32_t refCtrl[] = {0, 0xC0000001, 0, 0};
    controller.units.program_async_gmv_params(detectors, refCtrl, false);
    for (std::uint32_t place : {0x11E0010, 0x11E4010, 0x11E8010, 0x1110010, 0x1190010, 0x1170010})
        EXPECT_EQ(Register(place), 0xC0000001u | 0xFu << 25 | 3u << 20);
    EXPECT_EQ(Register(0x11904DC), 0x1FEu | 9u << 11);
    EXPECT_EQ(Register(0x11E411C), 0x1FEu | 9u << 11);
    EXPECT_EQ(Register(0x11F0010), 0u);
    EXPECT_EQ(Register(0x11E000C), 0u);

    controller.units.program_async_gmv_params(detectors, refCtrl, true);
    EXPECT_NE(Register(0x11F0010), 0u);
    EXPECT_NE(Register(0x11F411C), 0u);
}

/// Time stamps give the frame rate, the frame rate the places in a group, whatever their unit.
TEST_F(CommonController, FrameTypesOfAStream) {
    sCRCInitParams session = {};
    session.codec = 1;
    session.width = 640;
    session.height = 480;
    session.rcMode = MIREL_RC_ON;
    session.bitrate = 1'000'000;
    session.frameRate = session.baseFrameRate = 30;
    session.hierarchicalB = 1;
    session.softMaxQp = 51;
    ASSERT_EQ(controller.rateControl->Init(session), MIREL_STATUS_SUCCESS);
    sCFrameTypeInitParams params = {};
    params.idrPeriod = 16;
    params.allIntraAreIdr = 1;
    params.frameRate = params.baseFrameRate = 30;
    params.hierMode = controller.rateControl->getHierarchicalMode();
    ASSERT_EQ(controller.frameType->init(params), MIREL_STATUS_SUCCESS);

    std::vector<std::uint32_t> types, places;
    MIREL_PICMGMT_RC_UPDATE_DATA update = {};
    for (std::uint32_t number = 0; number < 6; ++number) {
        _sMIRELFrameInfo frame = {};
        frame.frameNumber = number;
        frame.timeScale = number == 2 ? 90000 : 600;
        frame.timeStamp = number * frame.timeScale / 30;
        update.keyRequest = number == 5 ? KEY_REQUEST_IDR : 0;
        update.reset = number == 5;
        const auto choice = controller.GetFrameType(frame, update);
        types.push_back(choice.decision.type);
        places.push_back(choice.groupPosition);
        for (int stage = 0; stage < 2; ++stage) // the search, then the coding
            controller.rateControl->calcFPSinstantaneous(describeFrame(frame, update), 0);
    }
    EXPECT_THAT(types, ElementsAre(3, 2, 11, 2, 1, 3));
    EXPECT_THAT(places, ElementsAre(0, 1, 2, 3, 4, 0));
    // The stream starts again with the last frame.
    EXPECT_EQ(controller.rateControl->RateControl(
                  {.sliceType = SLICE_TYPE_I, .encodeOrder = 5, .displayOrder = 5}),
              static_cast<std::uint32_t>(controller.rateControl->Pass(0).initialQp));
}

TEST_F(CommonController, SmallServices) {
    EXPECT_EQ(Controller::MBChromaStride(0, false), 0u);
    EXPECT_EQ(Controller::MBChromaStride(1, false), 64u);
    EXPECT_EQ(Controller::MBChromaStride(2, false), 128u);
    EXPECT_EQ(Controller::MBChromaStride(3, false), 256u);
    EXPECT_EQ(Controller::MBChromaStride(3, true), 0u);
    EXPECT_EQ(Controller::MBChromaStride(4, false), 0u);

    EXPECT_TRUE(controller.IsPerMbStatsLumaVarEnForCurFrame(true));
    controller.lumaVariance = {
        .statisticsMode = 3, .isEnabled = true, .isEnabledByFrame = true, .isVetoedByFrame = false};
    EXPECT_FALSE(controller.IsPerMbStatsLumaVarEnForCurFrame(false));
    controller.lumaVariance.statisticsMode = 1;
    EXPECT_TRUE(controller.IsPerMbStatsLumaVarEnForCurFrame(false));
    controller.lumaVariance.isEnabled = false;
    EXPECT_TRUE(controller.IsPerMbStatsLumaVarEnForCurFrame(false));
    controller.lumaVariance.isVetoedByFrame = true;
    EXPECT_FALSE(controller.IsPerMbStatsLumaVarEnForCurFrame(false));
}

} // namespace
