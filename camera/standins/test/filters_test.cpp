#include "camera/common/PooledSemaphore.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/drivers/I2C/CSMBusControllerDummy.h"
#include "camera/filters/LensController/CLensControllerFiske.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/system/test/board.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"

namespace camera::test {
namespace {

using FilterStandIns = PoweredBoard;

struct RecordedActuator : CAutoFocusDevice {
    explicit RecordedActuator(CSMBusController* bus)
        : CAutoFocusDevice("Focus", nullptr, bus, 0x0C) {}
    int MoveToPosition(unsigned short position) override { return MoveToPosition(position, 0); }
    int MoveToPosition(unsigned short position, unsigned short fraction) override {
        moves += std::to_string(position) + "." + std::to_string(fraction) + " ";
        return 0;
    }
    std::string moves;
};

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

    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, 0, sizeof(pellumMsgBuffRef));
    message.references = {.count = 7, .buffers = {nullptr, metadata}, .extra = {}};
    std::memcpy(message.references.extra, &info, sizeof(info));
    pipe.Post(&message, 0);
    metadata->Release();
    const bool signalled = pellum::port::wait(done, 3) == PELLUM_OK;
    pellum::port::sleep(1);
    return signalled && pool.BufferInPoolGet() == 1;
}

TEST_F(FilterStandIns, TheLensControllerMovesTheLensInOrderAndAcknowledgesFrames) {
    powered([](Configurator& system) {
        RecordedActuator actuator(system.DummyInstanceGet());
        CPipe frames("Frames", nullptr, 1);
        CLensControllerFiske lens("Lens", nullptr, 100, 96, 4);
        lens.SetupLensDeviceByChannel(1, &actuator, nullptr, nullptr, nullptr);
        lens.MoveToPosition(1, 300);
        lens.MoveToPosition(0, 5); // has no actuator
        lens.MoveToPosition(1, 301, 7);
        lens.BindInput(1, 0, LC_INPUT_FRAME_DONE, &frames);
        EXPECT_EQ(actuator.moves, "300.0 301.7 ");

        lens.Start();
        lens.ChannelStart(1);
        EXPECT_TRUE(acknowledges(frames));
        lens.TearDown();
        lens.MoveToPosition(1, 9);
        lens.Stop();
        EXPECT_EQ(actuator.moves, "300.0 301.7 ");
    });
}

} // namespace
} // namespace camera::test
