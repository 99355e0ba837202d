/*
 * Runs the lens controller on a powered dummy board and checks what it tells its actuators, the
 * power chip and whoever waits for a frame. The actuators note calls as text, which a test takes
 * and compares, so both content and order count. Frames reach the filter as messages on a CPipe
 * that is bound to channel 1, and helpers then look at the semaphore, the buffer pool or the
 * host's block. The filter works beside the test's own task, hence the sleeps before a result is
 * read.
 */
#include "camera/common/PooledSemaphore.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/devices/test/devices.h"
#include "camera/drivers/I2C/CSMBusControllerDummy.h"
#include "camera/filters/LensController/CLensControllerFiske.h"
#include "camera/records/capture/pins.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/sections_lens.h"
#include "camera/records/metadata.h"
#include "camera/system/test/board.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"

namespace camera::test {
namespace {

/// Writes down what it is told.
struct RecordedActuator : CAutoFocusDevice {
    explicit RecordedActuator(CSMBusController* bus)
        : CAutoFocusDevice("Focus", nullptr, bus, 0x0C) {}
    int MoveToPosition(unsigned short position) override { return MoveToPosition(position, 0); }
    int MoveToPosition(unsigned short position, unsigned short fraction) override {
        return say(std::to_string(position) + "." + std::to_string(fraction));
    }
    int Reset() override { return say("reset"); }
    int Start() override { return say("start"); }
    void APSGetRawActuatorValue(short* code) override { *code = drive; }
    short APSGetZeroCode() const override { return zero; }
    void APSCalibrationDataSet(const sApsCalData*) override { say("record"); }

    // Entries end in a space and the comma operator yields 0, so two moves read as "300.0 301.7 ".
    int say(const std::string& what) { return told += what + " ", 0; }
    // Empties the text as well, so that a test sees just what came after its last look.
    std::string take() { return std::exchange(told, ""); }
    std::string told;
    short drive = 0, zero = 0;
};

/// Of a rear pair, whose places only one of the two may know.
struct Module : Sensor {
    // With false, ExtBaseCalDataGet answers 1 instead of 0, which is how this module says that it
    // has no places to give.
    explicit Module(bool it) : knows(it) {}
    int ApsCalDataGet(sApsCalData*) override { return 0; }
    int ExtBaseCalDataGet(sExtBaseCalData*) override { return knows ? 0 : 1; }
    int ExtBaseCalDataSet(sExtBaseCalData*) override { return 0; }
    const bool knows;
};

struct Lenses : CLensControllerEsko {
    Lenses() : CLensControllerEsko("Lens", nullptr, 100, 4, {1, lens::fiske_supplies}) {}
    int SignalProcessor(SEMA semaphore) override {
        ++signals;
        return CLensControllerEsko::SignalProcessor(semaphore);
    }
    int signals = 0;
};

struct LensController : PoweredBoard {
    LensController() {
        offer.platform = 194;
        board.wire_as(194);
    }
    /// With a lens on channel 1, whose focus somebody else steers.
    void with_lens(const std::function<void(Lenses&, RecordedActuator&)>& body) {
        powered([&](Configurator& system) {
            // Declared before the controller and so destroyed after it, because the controller is
            // given its address.
            RecordedActuator actuator(system.DummyInstanceGet());
            Lenses lenses;
            lenses.SetupLensDeviceByChannel(1, &actuator, nullptr, nullptr, this);
            lenses.Start();
            body(lenses, actuator);
            lenses.Stop();
        });
    }
};

void post(CPipe& pipe, std::size_t place, CBuffer* buffer, const sFrameExtraInfo& info) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, 0, sizeof(pellumMsgBuffRef));
    message.references = {.count = 7, .buffers = {}, .extra = {}};
    message.references.buffers[place] = buffer;
    std::memcpy(message.references.extra, &info, sizeof(info));
    pipe.Post(&message, 0);
    // The test lets go of its own reference once the message is posted, so from here on a buffer
    // that is missing from the pool is held on the filter's side.
    buffer->Release();
}

/// A frame whose metadata and extra record both name a semaphore. Answers whether the filter has
/// signalled it and let go of the buffer.
bool acknowledges(CPipe& pipe) {
    const std::size_t size = sizeof(sMetaData), alignment = 8;
    CBufferPoolStatic pool("Pool", nullptr, 1, 1, &size, &alignment);
    const PooledSemaphore done;
    CBuffer* const metadata = pool.Get(0);
    static_cast<sMetaData*>(metadata->DataPointer())->afMetaDoneSema = done;
    sFrameExtraInfo info = {};
    info.semaAckReady = done;
    post(pipe, CIC_BUFFER_METADATA, metadata, info);
    const bool signalled = pellum::port::wait(done, 3) == PELLUM_OK;
    // The signal can come before the buffer is released, so the pool is looked at a little later.
    // It has a single buffer, and a count of 1 means that this one is back.
    pellum::port::sleep(1);
    return signalled && pool.BufferInPoolGet() == 1;
}

/// Whether the filter writes what the motion was like into a frame's block for the host.
bool describes_motion(CPipe& pipe) {
    using Motion = sCIspMetaDataSharedMotionStats;
    HostLayout layout;
    layout.enable(Motion::section, true);
    const std::size_t size = layout.size(), alignment = 8;
    CBufferPoolStatic pool("Pool", nullptr, 1, 1, &size, &alignment);
    CBuffer* const buffer = pool.Get(0);
    const HostBlock block(buffer);
    layout.write_directory(*block.header());
    Motion& motion = *block.section<Motion>();
    // The version starts at 0, so another value afterwards was written by the filter.
    motion = {};
    post(pipe, CIC_BUFFER_HOST_METADATA, buffer, {});
    // No semaphore goes with this frame, so time is all there is to wait on. The block is read
    // after the reference was given up, which works because the pool still lives and nobody takes
    // its buffer again.
    pellum::port::sleep(2);
    return motion.version != 0;
}

TEST_F(LensController, MovesTheLensInOrderAndAcknowledgesFrames) {
    with_lens([](Lenses& lenses, RecordedActuator& actuator) {
        CPipe frames("Frames", nullptr, 1);
        lenses.MoveToPosition(1, 300);
        lenses.MoveToPosition(0, 5); // has no actuator
        lenses.MoveToPosition(1, 301, 7);
        lenses.BindInput(1, 0, LC_INPUT_FRAME_DONE, &frames);
        EXPECT_EQ(actuator.take(), "300.0 301.7 ");
        lenses.ChannelStart(1);
        EXPECT_TRUE(acknowledges(frames));
        lenses.ChannelStop(1);
        // The pipe ends with this body while the controller lives on, so it has to be unbound
        // first.
        lenses.BindInput(1, 0, LC_INPUT_FRAME_DONE, nullptr);
        // Stop has to bear repetition: it comes twice here, and with_lens calls it once more.
        // After TearDown a move no longer reaches the actuator.
        lenses.Stop();
        lenses.TearDown();
        lenses.MoveToPosition(1, 9);
        lenses.Stop();
        EXPECT_EQ(actuator.take(), "");
    });
}

TEST_F(LensController, FillsEachSectionThatTheHostHasOnAlsoForALensThatIsBoundAgain) {
    with_lens([&](Lenses& lenses, RecordedActuator& actuator) {
        CPipe frames("Frames", nullptr, 1);
        lenses.BindInput(1, 0, LC_INPUT_FRAME_DONE, &frames);
        lenses.ChannelStart(1);
        // No section is on yet, so the filter has to leave the block alone although the frame has
        // room for it.
        EXPECT_FALSE(describes_motion(frames));
        lenses.HostMetaDataEnable(1, CISP_META_DATA_MOTION_STATS, true);
        lenses.HostMetaDataEnable(1, CISP_META_DATA_APS_STATS, false);
        EXPECT_TRUE(describes_motion(frames)) << "only the other one is off";
        lenses.SetupLensDeviceByChannel(1, &actuator, nullptr, nullptr, this);
        EXPECT_TRUE(describes_motion(frames));
        lenses.HostMetaDataEnable(1, CISP_META_DATA_MOTION_STATS, false);
        EXPECT_FALSE(describes_motion(frames));
        lenses.ChannelStop(1);
        lenses.BindInput(1, 0, LC_INPUT_FRAME_DONE, nullptr);
    });
}

TEST_F(LensController, TicksAThousandTimesASecondWhileACameraCaptures) {
    with_lens([](Lenses& lenses, RecordedActuator& actuator) {
        RecordedActuator second(CSystemConfigurator::Instance()->DummyInstanceGet());
        lenses.SetupLensDeviceByChannel(0, &second, nullptr, nullptr, nullptr);
        const auto ticks = [&] {
            // At a thousand ticks a second, 100 ms give about 100, and the count starts from 0 for
            // each measurement.
            lenses.signals = 0;
            pellum::port::sleep(100);
            return lenses.signals;
        };
        EXPECT_EQ(ticks(), 0);
        lenses.CaptureStart(1, true);
        // A second capture must share the ticks: two cameras still give 100 in 100 ms, not 200.
        lenses.CaptureStart(0, true);
        EXPECT_EQ(actuator.take(), "reset start ");
        EXPECT_NEAR(ticks(), 100, 2);
        lenses.ChannelPrepareToStop(1);
        // Channel 0 still captures, so the ticks go on after channel 1 has stopped.
        lenses.CaptureStart(1, false);
        EXPECT_NEAR(ticks(), 100, 2);
        // Setting a channel up again ends its capture, and as it was the last one the ticks cease.
        lenses.SetupLensDeviceByChannel(0, &second, nullptr, nullptr, nullptr); // once more
        EXPECT_EQ(ticks(), 0);
    });
}

/// It would lose what it has found out since, and jump.
TEST_F(LensController, ALensInUseKeepsItsRecordWhenTheSecondCameraJoins) {
    with_lens([&](Lenses& lenses, RecordedActuator& tele) {
        RecordedActuator wide(CSystemConfigurator::Instance()->DummyInstanceGet());
        Module first(false), second(true);
        lenses.SetupLensDeviceByChannel(0, &wide, nullptr, &first, this);
        const auto join = [&] {
            // Drops what a setup or a capture start has left, such as "reset start ", so that the
            // answer holds just what joining causes.
            wide.take();
            lenses.SetupLensDeviceByChannel(1, &tele, nullptr, &second, this);
            lenses.NVMDataExchange();
            return wide.take();
        };
        EXPECT_EQ(join(), "record ");
        lenses.CaptureStart(0, true);
        EXPECT_EQ(join(), "");
        lenses.CaptureStart(0, false);
        // The end of the capture alone doesn't bring a new record; it takes the setup of channel 0
        // below.
        EXPECT_EQ(join(), "");
        lenses.SetupLensDeviceByChannel(0, &wide, nullptr, &first, this);
        EXPECT_EQ(join(), "record ");
    });
}

TEST_F(LensController, SetsTheSupplyToWhatTheCoilsDraw) {
    with_lens([&](Lenses& lenses, RecordedActuator& actuator) {
        actuator.zero = 1024; // as some chips count
        // The drive counts from the zero code: 341 - 1024 is -683 counts, about 0.100 A, and the
        // sign doesn't matter to the voltage.
        actuator.drive = 1024 - 683;
        lenses.CaptureStart(1, true);
        pellum::port::sleep(20);
        // The second module of the row with 0.101 ohm in common has 13.338 ohms of coil and 0.381
        // in series, so 0.100 A needs 1.383 V at 25 °C. Headroom of 0.3 V and a margin of 0.2 V
        // make 1.883 V, 13 steps above 1.8 V.
        const int code = board.power_chip()[0x1901];
        EXPECT_EQ(code, 13); // 1.88 V
        // The margin is in 1/256 V, so 256 more is one volt, or 160 steps of 6.25 mV.
        lenses.DynamicVoltageMarginSet(256 + 51);
        pellum::port::sleep(20);
        EXPECT_NEAR(board.power_chip()[0x1901], code + 160, 1);
        lenses.DynamicVoltageEnable(false);
        // The coil draws nothing now, which would bring the code down if the controller still
        // followed it; turned off, it leaves the last code standing.
        actuator.drive = 1024;
        pellum::port::sleep(20);
        EXPECT_NEAR(board.power_chip()[0x1901], code + 160, 1);
        lenses.CaptureStart(1, false);
    });
}

TEST_F(LensController, DoesWhatTheHostAsksAndRefusesWhatItCannot) {
    with_lens([](Lenses& lenses, RecordedActuator& actuator) {
        EXPECT_EQ(lenses.EnableAFRingingControlSet(1, 1), -1); // nor has it that
        // A refused question must leave the caller's variable alone, which is why it starts with a
        // value that can be recognised.
        std::uint32_t length = 5;
        EXPECT_EQ(lenses.ApsGetEFL(1, &length), -1); // nor measures it anything
        EXPECT_EQ(length, 5u);

        // Somebody else steers the focus: no second driver may.
        EXPECT_EQ(lenses.FocusPositionSet(1, 2, 3), 0);
        EXPECT_EQ(lenses.FocusGravityZOverride(1, true, 256), 0);
        EXPECT_EQ(actuator.take(), "");

        EXPECT_EQ(lc_command::ChannelReset.send(lenses, {1, true}), 0);
        EXPECT_EQ(actuator.take(), "reset start ");
        EXPECT_EQ((camera::Command<camera::ChannelHead>{71}.send(lenses, {1, true})), 0);

        eLCOpticalImageStabilizationMode mode{7};
        EXPECT_EQ(lenses.OisRunModeGet(1, &mode), -1); // has no loops yet
        EXPECT_EQ(mode, 7);
        EXPECT_EQ(lenses.OisRunModeGet(2, &mode), 0); // has no lens
        std::uint32_t value = 5;
        // The value read isn't checked, just that both ways answer 0 from 1300 up to 1849.
        for (std::uint32_t id = 1300; id < 1850; ++id) {
            EXPECT_EQ(lenses.PropertyWrite(1, id, 1), 0);
            EXPECT_EQ(lenses.PropertyRead(1, id, &value), 0);
        }
    });
}

} // namespace
} // namespace camera::test
