/*
 * Drives the receivers through their registers while sensors stream, and checks which frames reach
 * the logs. The tests mostly bring a working path up, spoil one setting, and expect the frames to
 * stop and a status to tell why. Bringing the path up again before each slip keeps the slips
 * apart.
 */
#include "chip/devices/camera/test/bare_cameras.h"
#include "chip/devices/sensor/test/frame_log.h"

namespace {

struct Receivers : BareCameras {
    // A log's index is its camera's number: 0 and 1 come through the link's decoders, 2 through a
    // CSI receiver.
    Receivers() {
        board.link_receiver().connect(0, &logs[0]);
        board.link_receiver().connect(1, &logs[1]);
        board.csi_receiver(1).connect(&logs[2]);
    }
    // The receivers hold pointers to the logs, which die before the base class does, so the
    // cameras leave while the logs still exist.
    ~Receivers() override {
        for (unsigned camera = 0; camera < 3; ++camera)
            cameras.remove(camera);
    }
    bool frames_arrive(unsigned camera) {
        // The first 40 ms let frames from before a change run out; what counts is what arrives in
        // the 70 ms after the log is cleared.
        core.advance(40 * millisecond);
        logs[camera].frames.clear();
        core.advance(70 * millisecond);
        return !logs[camera].frames.empty();
    }
    /// Empty when the auxiliary channel doesn't answer.
    Bytes lane_status() {
        set(0, {{0x05e0, 0x00202, 3}, {0x05e3, 0x81}});
        return get(0, 0x05e4) == Bytes{1} ? get(0, 0x05f0, 2) : Bytes{};
    }
    FrameLog logs[3];
};

TEST_F(Receivers, CsiNamesWhatDisagrees) {
    using enum chip::CsiReceiver::Error;
    load_front_mode();
    stream(2);
    EXPECT_FALSE(frames_arrive(2));
    EXPECT_EQ(core.read(csi_wrapper + 0x0c), 0u) << "it is off";

    const std::pair<std::function<void()>, std::uint32_t> slips[] = {
        {[&] { write_phy(2, 0x2c); }, rate},
        {[&] { core.write(csi_core + 0x04, 3); }, lanes},
        {[&] { core.write(csi_wrapper + 0x28, 2); }, format},
        {[&] { core.write(csi_wrapper + 0x30, 2340 << 16 | 3840); }, size},
    };
    for (const auto& [slip, error] : slips) {
        bring_csi_up();
        slip();
        EXPECT_FALSE(frames_arrive(2));
        EXPECT_EQ(core.read(csi_wrapper + 0x0c), 1u);
        EXPECT_EQ(core.read(csi_wrapper + 0x1c), error);
        // Writing the bits back acknowledges them, so that the next exact comparison sees its own
        // error alone.
        core.write(csi_wrapper + 0x0c, 1);
        core.write(csi_wrapper + 0x1c, error);
    }
    // Unlike the first slip, the rate now changes after a frame has passed.
    bring_csi_up();
    EXPECT_TRUE(frames_arrive(2));
    set(2, {{0x030c, 1532, 2}});
    EXPECT_TRUE(frames_arrive(2)) << "once locked it follows the rate";
    EXPECT_EQ(core.read(csi_wrapper + 0x0c), 0u);
}

TEST_F(Receivers, TheTestInterfaceHasPages) {
    // The two addresses share their low byte. If the page were ignored, the 9 would replace the 1.
    write_phy(0x307, 1);
    write_phy(0x007, 9);
    EXPECT_EQ(board.csi_receiver(1).phy_register(0x307), 1);
    core.write(csi_core + 0x30, 1);
    EXPECT_EQ(board.csi_receiver(1).phy_register(0x007), 0);
}

TEST_F(Receivers, ALinkNeedsPowerRoutingRateAndSize) {
    load_rear_mode(0);
    stream(0);
    EXPECT_EQ(lane_status(), Bytes{});

    // An empty status means that the auxiliary channel is dead. Lane 6 is at place 2, so parking
    // it leaves 0x11 and 0. The map 0x601 swaps places 0 and 1, so place 2 alone recovers its
    // clock. The last two leave the link trained at 0x77 and 7, but no decoder takes the frames.
    const std::pair<std::function<void()>, Bytes> slips[] = {
        {[&] { core.write(0x22bd54028, 0x200000); }, {}},
        {[&] { core.write(0x22bd50014, 1 << 8); }, {}},
        {[&] { core.write(lane_control(6), 0x400); }, {0x11, 0}},
        {[&] { core.write(phy(1) + 4, 3); }, {0x01, 1}},
        {[&] { core.write(0x22bd50000, 0x601); }, {0x00, 1}},
        {[&] { core.write(0x22bd50010, 1); }, {0x77, 7}},
        {[&] { core.write(0x22bd300d4, 0); }, {0x77, 7}},
    };
    for (const auto& [slip, status] : slips) {
        bring_link_up(0);
        EXPECT_TRUE(frames_arrive(0));
        slip();
        EXPECT_EQ(lane_status(), status);
        EXPECT_FALSE(frames_arrive(0));
    }
    EXPECT_EQ(get(0, 0x05c4, 4), (Bytes{0x4d, 0, 0, 0}));
    EXPECT_GT(core.read(phy(0) + 0x44), 0u);
    // Bit 0 is clear in 2, which resets the count.
    core.write(phy(0) + 0x40, 2);
    EXPECT_EQ(core.read(phy(0) + 0x44), 0u);
    // No frame is in flight any more, so each start that was logged has either broken or been
    // counted.
    EXPECT_EQ(logs[0].starts, logs[0].breaks + board.link_receiver().frames(0));
}

TEST_F(Receivers, OneLinkGoesDownAndTheOtherKeepsItsFrames) {
    for (const unsigned camera : {0, 1}) {
        load_rear_mode(camera);
        bring_link_up(camera);
        stream(camera);
    }
    EXPECT_TRUE(frames_arrive(0));
    for (const int lane : {0, 1, 6})
        core.write(lane_control(lane), 0x400);
    EXPECT_FALSE(frames_arrive(0));
    EXPECT_TRUE(frames_arrive(1));
    // The camera's number shows that no frame took the other link's way.
    EXPECT_EQ(logs[1].frames.back().camera, 1u);
    EXPECT_EQ(logs[1].breaks, 0u);
}

} // namespace
