#include "chip/host/korvo/korvo_host.h"

#include "chip/devices/core/wrapper.h"
#include "chip/host/korvo/test/firmware_side.h"
#include "chip/native/machine.h"

#include <gmock/gmock.h>
#include <vector>

namespace {

using chip::Sender;
using Power = chip::KorvoHost::Power;

using firmware_side::greet;
using firmware_side::hear;
using firmware_side::say;

struct KorvoHost : testing::Test {
    void start(chip::Machine::Firmware firmware) {
        machine.emplace(std::move(firmware));
        wrapper.emplace(*machine);
        host.emplace(*machine, wrapper->mailbox());
        machine->start();
    }
    /// The firmware says and hears everything on its list.
    void finish() {
        while (!machine->stopped())
            machine->pause();
    }
    std::optional<chip::Machine> machine;
    std::optional<chip::Wrapper> wrapper;
    std::optional<chip::KorvoHost> host;
};

TEST_F(KorvoHost, GreetsPingsAndAgreesOnPower) {
    start([](std::uint64_t) {
        greet();
        EXPECT_EQ(hear().low, 0x0030000012345678u);
        say(0x0040000012345678);
        EXPECT_EQ(hear().low, 0x0050000600000001u);
        EXPECT_EQ(hear().low, 0x0060000000000010u);
        say(0x0070000000000010);
        EXPECT_EQ(hear().low, 0x00a0000000000001u);
    });
    std::vector<Sender> senders;
    host->listen([&](Sender sender, const chip::Message&) { senders.push_back(sender); });

    EXPECT_TRUE(host->greet());
    EXPECT_EQ(host->endpoints(), 0x5fu);
    EXPECT_THAT(senders,
                testing::ElementsAre(Sender::firmware, Sender::host, Sender::firmware, Sender::host,
                                     Sender::firmware, Sender::host, Sender::firmware));
    EXPECT_TRUE(host->ping(0x12345678));
    EXPECT_TRUE(host->stop_endpoint(6));
    EXPECT_TRUE(host->set_host_power(Power::on)) << "nothing to say";
    EXPECT_TRUE(host->set_firmware_power(Power::reduced));
    EXPECT_TRUE(host->hold_awake(false));
    finish();
}

TEST_F(KorvoHost, MovesMessagesBothWaysThroughFullMailboxes) {
    static constexpr std::uint64_t count = 1000;
    start([](std::uint64_t) {
        for (std::uint64_t i = 0; i < count; ++i)
            say(i, 4 + i % 2);
        for (std::uint64_t i = 0; i < count; ++i)
            ASSERT_EQ(hear(), (arch::Word128{i, 6}));
    });
    std::uint64_t handled = 0;
    host->handle(4, [&](std::uint64_t payload) { EXPECT_EQ(payload, 2 * handled++); });
    for (std::uint64_t i = 0; i < count; ++i)
        ASSERT_TRUE(host->send(6, i));
    for (std::uint64_t i = 0; i < count; i += 2)
        ASSERT_EQ(host->receive(5), i + 1);
    EXPECT_EQ(handled, count / 2);
    finish();
}

TEST_F(KorvoHost, GivesUpWhenTheFirmwareStopsOrStaysSilent) {
    start([](std::uint64_t) {
        greet();
        hear();
        for (int i = 0; i < 3'000'000; ++i)
            arch::relax();
    });
    EXPECT_TRUE(host->greet());
    EXPECT_FALSE(host->ping(1)) << "silent";
    finish();
    EXPECT_FALSE(host->ping(2)) << "stopped";
}

} // namespace
