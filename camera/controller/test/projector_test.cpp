// The infrared camera's projector does what its host says, whatever has been before: it shines as a
// sequence has it, and goes out when that is cancelled.

#include "camera/controller/test/whole_camera.h"
#include "chip/devices/projector/light_meter.h"
#include "chip/host/camera/depth_camera.h"

namespace camera::test {
namespace {

using enum chip::DepthCamera::Pattern;

struct ObedientProjector : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        meter.on_their_way = 6; // a projector may be too hot
        ASSERT_TRUE(begin());
    }
    void TearDown() override {
        EXPECT_TRUE(depth.stop());
        WholeCamera::TearDown();
    }
    bool begin() {
        return camera.start(1 << infrared) && depth.calibrate_flood() && depth.configure({}) &&
               start();
    }
    bool start() {
        return depth.start([](const auto&) {});
    }
    template <eCIspCmdID id>
    bool tell(wire::RecordOf<id> record = {}) {
        return bool(camera.ask<id>(infrared, record));
    }
    template <eCIspCmdID id>
    bool set(auto value) {
        wire::RecordOf<id> record;
        record.value = static_cast<decltype(record.value)>(value);
        return tell<id>(record);
    }
    unsigned pulses_in(unsigned milliseconds) {
        const unsigned before = depth.projector.lasers.laser.pulses;
        pass(milliseconds);
        return depth.projector.lasers.laser.pulses - before;
    }
    /// A burst may still be under way.
    bool in_time(const std::function<bool()>& order) {
        constexpr int attempts = 10;
        for (int attempt = 0; attempt < attempts; ++attempt, pass(100))
            if (order()) return true;
        return false;
    }
    void expect_obedience() {
        constexpr unsigned a_while = 600, longer = 200; // milliseconds
        ASSERT_TRUE(
            in_time([&] { return tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>(); }));
        pass(a_while);
        ASSERT_EQ(pulses_in(longer), 0u) << "behind a cancel";
        ASSERT_TRUE(in_time([&] { return depth.light({flood, dark}); }));
        pass(a_while);
        ASSERT_GT(pulses_in(longer), 0u) << "in a new sequence";
    }

    chip::DepthCamera depth{system};
    chip::LightMeter meter{depth.projector.lasers};
};

/// In a dim room exposure lights the frames by itself until then, as many in a row as may be.
TEST_F(ObedientProjector, ShinesHoweverLateItsSequenceComes) {
    ASSERT_TRUE(depth.stop() && camera.stop());
    system.board.scene().light.lux = 300;
    ASSERT_TRUE(begin());
    pass(300);
    ASSERT_TRUE(depth.light({flood, dark}));
    pass(150);
    EXPECT_GT(pulses_in(200), 3u);
}

} // namespace
} // namespace camera::test
