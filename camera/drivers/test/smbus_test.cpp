// Bus and timer against the models of their hardware.

#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/Timer/CISPTimerFiske.h"
#include "camera/test/rig.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::SizeIs;
namespace port = pellum::port;

namespace {

using Bytes = std::vector<std::uint8_t>;

struct Bus : camera::test::Rig {
    static constexpr std::uint8_t present = 0x10, absent = 0x11;

    void with_bus(const std::function<void(CSMBusController&)>& body) {
        board.bus(1).connect(present, &device);
        board.bus(1).listen([this](const auto& transfer) { seen.push_back(transfer.written); });
        run([&] {
            CSMBusController bus("Smb", nullptr, reinterpret_cast<void*>(0x22BAB1000), 1, 20);
            body(bus);
        });
    }
    chip::SmbusRegisters device;
    std::vector<Bytes> seen;
};

TEST_F(Bus, ValuesGoHighByteFirstAndComeBack) {
    with_bus([&](CSMBusController& bus) {
        EXPECT_EQ(bus.Write(present, 0x0102, 0xA1B2C3D4u, 0), SMB_OK);
        const unsigned char reg[] = {0x01, 0x03};
        Bytes read(2);
        EXPECT_EQ(bus.Read(present, reg, 2, read.data(), 2, bus.defaultTimeout), SMB_OK);
        EXPECT_THAT(read, ElementsAre(0xB2, 0xC3));
        EXPECT_THAT(seen, ElementsAre(Bytes{1, 2, 0xA1, 0xB2, 0xC3, 0xD4}, Bytes{1, 3}));
    });
}

TEST_F(Bus, AWriteToNobodyIsTriedFiveTimesAndLeavesTheBusUsable) {
    with_bus([&](CSMBusController& bus) {
        EXPECT_EQ(bus.Write(absent, 0x10, std::uint8_t{1}, 0), SMB_FAILED);
        EXPECT_THAT(seen, SizeIs(5));
        EXPECT_EQ(bus.CounterGet(), 5u);
        EXPECT_EQ(bus.Write(present, 0x10, std::uint8_t{7}, 0), SMB_OK);
        EXPECT_EQ(device[0x10], 7);
    });
}

TEST_F(Bus, ABurstGoesAsAWholeOrNotAtAll) {
    with_bus([&](CSMBusController& bus) {
        const unsigned char reg[2] = {}, data[40] = {};
        for (int i = 0; i < 3; ++i)
            bus.EnqueueWrite(present, reg, 2, data, sizeof(data), 0);
        EXPECT_EQ(bus.Trigger(false, I2C_UPDATE_UNTIMED, 0), SMB_FIFO_FULL);

        // Ten words at 400 kHz, and half as much again.
        std::uint32_t margin = 299;
        bus.RegisterVBlankMargin([](void* it, auto) { return *static_cast<std::uint32_t*>(it); },
                                 &margin);
        const SEMA sent = CSemaphorePool::Instance()->ObjectAcquire();
        const auto burst = [&] {
            bus.EnqueueQuickWrite(present, 0x014D, 2, 0x010203, 3, 0);
            bus.EnqueueQuickWrite(present, 0x0200, 2, 9, 1, 0);
            return bus.Trigger(true, I2C_UPDATE_EXPOSURE, sent);
        };
        EXPECT_EQ(burst(), SMB_NO_TIME);
        EXPECT_THAT(seen, SizeIs(0));
        margin = 300;
        EXPECT_EQ(burst(), SMB_OK);
        EXPECT_EQ(port::wait(sent, 10), PELLUM_OK);
        EXPECT_THAT(seen, ElementsAre(Bytes{0x01, 0x4D, 1, 2, 3}, Bytes{2, 0, 9}));
    });
}

using Timer = camera::test::Rig;

TEST_F(Timer, CallsAtEveryPeriodUntilItsCountIsUpOrItIsStopped) {
    run([&] {
        CISPTimerFiske timer("Timer", nullptr, reinterpret_cast<void*>(0x22BAA4040), 10,
                             24'000'000);
        struct Calls {
            chip::Clock& clock;
            std::uint64_t start = clock.now();
            std::vector<std::uint64_t> milliseconds = {};
        } calls{machine};
        const auto note = [](unsigned long, void* context) {
            auto& it = *static_cast<Calls*>(context);
            it.milliseconds.push_back((it.clock.now() - it.start) / 24'000);
        };
        EXPECT_EQ(timer.Start(11'000'000, 3, note, &calls), 0);
        EXPECT_EQ(timer.Start(1'000'000, 1, note, &calls), -1);
        port::sleep(60);
        EXPECT_THAT(calls.milliseconds, ElementsAre(11, 22, 33));

        EXPECT_EQ(timer.Start(4'000'000, timer.endless, note, &calls), 0);
        port::sleep(10);
        timer.Stop();
        port::sleep(10);
        EXPECT_THAT(calls.milliseconds, SizeIs(5));
    });
}

} // namespace
