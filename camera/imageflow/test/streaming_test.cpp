/*
 * Reads from the log which filters start and stop, and in what order, as a flow and its channels
 * change state. that_say() runs one action and boils its log lines down to a string of filter
 * names, which the tests compare with the order they want. An empty string means that no filter
 * reported the word. The last test needs no flow and checks the arithmetic of a time limit.
 */
#include "camera/imageflow/test/flow_rig.h"

#include <sstream>

namespace camera::test {
namespace {

struct GraphStreaming : FlowRig {
    /// The filters that say so while `action` runs, in their order, without "Flow" and capture.
    std::string that_say(const std::string& word, Flow& flow, const std::function<void()>& action) {
        for (CIOObject* const filter : flow.All<CIOObject>())
            filter->DbgLevelSet(50);
        // Drops what was logged before, so that the second call returns the action's lines alone.
        said();
        action();
        std::string order;
        std::istringstream lines(said());
        for (std::string line; std::getline(lines, line);) {
            // The space before the word keeps longer words with the same ending out.
            if (!line.starts_with("MSG: ") || !line.ends_with(" " + word)) continue;
            const std::size_t first =
                std::strlen(line.starts_with("MSG: : Flow") ? "MSG: : Flow" : "MSG: : ");
            // From "MSG: : FlowSink: START" this takes the text between position 11 and the next
            // colon, "Sink".
            const std::string name = line.substr(first, line.find(':', first) - first);
            if (!name.starts_with("IC")) order += (order.empty() ? "" : " ") + name;
        }
        return order;
    }
};

TEST_F(GraphStreaming, FiltersStartAndStopInTheirOrder) {
    with_flow([&](Flow& flow) {
        flow.Open(0);
        EXPECT_EQ(that_say("START", flow, [&] { flow.Start(); }),
                  "AE00 AE02 AEIR03 AWB02 AWB00 Sink PDAF AlgoCtrl VFlow SFlow TimeMachine PDE Key "
                  "FDDcn ADDcn AICam Vio UserAgent FOD FiskeLensController");
        // These two are started by hand. LTM00 is therefore missing from the stream's starts
        // below, yet appears among its stops.
        flow.AFGet(0)->Start();
        flow.ChannelGet(0).hLTM->Start();
        EXPECT_EQ(
            that_say("START", flow, [&] { flow.Stream(0); }),
            "Sink AFDualPrime FEStat00 VisionRes00 FOD DPC00 ToneCurve00 TimeMachine PDE Key FDDcn "
            "ADDcn Vio UserAgent AICam AlgoCtrl VFlow SFlow LSC200 PDAF FiskeLensController");
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.ChannelStop(0); }),
                  "PDAF LSC200 AE00 AWB00 AFDualPrime ToneCurve00 DPC00 LTM00 FEStat00 VisionRes00 "
                  "FOD TimeMachine AlgoCtrl VFlow SFlow FDDcn ADDcn AICam PDE Vio UserAgent Sink "
                  "FiskeLensController");
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.Stop(); }),
                  "AE00 AE02 AEIR03 AWB00 AWB02 AFDualPrime AlgoCtrl VFlow SFlow PDAF Sink "
                  "TimeMachine PDE Key FDDcn ADDcn AICam Vio UserAgent FOD");
    });
}

TEST_F(GraphStreaming, GeneralProcessingOutlivesAStream) {
    with_flow([&](Flow& flow) {
        flow.Open(0);
        flow.Start();
        EXPECT_EQ(that_say("START", flow, [&] { flow.GeneralProcessStart(0); }),
                  "Sink AlgoCtrl VFlow SFlow Key FDDcn ADDcn TimeMachine UserAgent");
        // Sink, AlgoCtrl, Key and UserAgent already run for general processing and don't start
        // again. TimeMachine does, although it was running too.
        EXPECT_EQ(
            that_say("START", flow, [&] { flow.Stream(0); }),
            "AFDualPrime FEStat00 VisionRes00 FOD DPC00 ToneCurve00 TimeMachine PDE FDDcn ADDcn "
            "Vio AICam VFlow SFlow LSC200 PDAF FiskeLensController")
            << "the history goes by each stream's own frame numbers";
        const std::string stopped = that_say("STOP", flow, [&] { flow.ChannelStop(0); });
        for (const char* const kept : {"TimeMachine", "UserAgent", "Sink"})
            EXPECT_THAT(stopped, Not(HasSubstr(kept)));
        EXPECT_THAT(stopped, HasSubstr("PDE")) << "it may hold a frame whose partner won't come";
        // What the stream left running goes in two parts: Reset stops these three, and Close the
        // remaining four.
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.Reset(0); }), "UserAgent Key Sink")
            << "the next stream's settings lie in the others";
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.Close(0); }),
                  "TimeMachine AlgoCtrl VFlow SFlow");
    });
}

TEST_F(GraphStreaming, TearingDownAnIdleChannelLeavesTheOtherRunning) {
    with_flow([&](Flow& flow) {
        flow.Open(0);
        flow.Open(1);
        flow.Start();
        flow.Stream(0);
        // The stream already has the filters running, so general processing starts none, and
        // ending it stops none that the stream still needs.
        EXPECT_EQ(that_say("START", flow, [&] { flow.GeneralProcessStart(0); }), "");
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.GeneralProcessStop(0); }), "");
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.Close(1); }), "");
        // The one STAT block belongs to the stream on channel 0: closing channel 1 leaves it, and
        // stopping the stream gives it back.
        EXPECT_EQ(blocks("STAT"), 1u);
        EXPECT_THAT(that_say("STOP", flow, [&] { flow.ChannelStop(0); }), HasSubstr("FEStat00"));
        EXPECT_EQ(blocks("STAT"), 0u);
        // A second stop finds nothing left to stop.
        EXPECT_EQ(that_say("STOP", flow, [&] { flow.ChannelStop(0); }), "");
    });
}

TEST(CaptureStopLimit, IsFourFramesButAtLeastOneAndAHalfSeconds) {
    // Frame times are in microseconds and the limit in milliseconds. Four frames of 100 ms make
    // 400, so the minimum of 1500 holds; four of 500 ms make 2000, which exceeds it.
    EXPECT_EQ(CImageFlowFiske::CaptureStopLimit(100'000), 1500);
    EXPECT_EQ(CImageFlowFiske::CaptureStopLimit(500'000), 2000);
}

} // namespace
} // namespace camera::test
