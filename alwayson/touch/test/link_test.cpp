// The link by itself, on a port that does what the test wants.

#include "alwayson/test/rig.h"
#include "alwayson/touch/TouchLink.h"

#include <utility>

namespace {

using zeph::touch::Kind;
using LinkBytes = chip::hub::TouchController::Bytes;

struct ScriptedPort final : OSPRYPinDevice {
    ScriptedPort() : OSPRYPinDevice(45, 46, 0, 0, nullptr) {}
    using OSPRYPinDevice::tell;

    OSPRYResult init() override { return OSPRY_OK; }
    void transmitOn() override {}
    void transmitOff() override {}
    void receiveOn() override { ++receiver_starts; }
    void receiveOff() override {}
    std::size_t write(OSPRYBytes data, bool) override {
        const OSPRYBytes taken = data.first(std::min(data.size(), fifo_size));
        for (const std::byte each : taken)
            written.push_back(static_cast<std::uint8_t>(each));
        return taken.size();
    }
    std::size_t read(std::span<std::byte> buffer) override {
        const LinkBytes bytes = std::exchange(arrived, {});
        const OSPRYBytes piece = std::as_bytes(std::span(bytes));
        return OSPRY_iovec_copy(buffer, {&piece, 1});
    }

    std::size_t fifo_size = 4;
    int receiver_starts = 0;
    LinkBytes written, arrived;
};

struct TouchLinkAlone : StartedHub, TouchLink::Client {
    void SetUp() override {
        StartedHub::SetUp();
        inside([this] { EXPECT_EQ(link.start(RunLoop::current(), *this), OSPRY_OK); });
    }
    void requestCompleted(Kind, std::uint8_t status, std::uint8_t, OSPRYBytes response) override {
        completions.emplace_back(status, response.size());
    }
    void frameReceived(Kind, OSPRYBytes) override { ++frames; }

    void ask(OSPRYResult expected = OSPRY_OK) {
        inside([&] {
            EXPECT_EQ(link.send(zeph::touch::Operation::get_report, Kind::value, 0x42, {},
                                OSPRY_room_of(answer)),
                      expected);
        });
        hub.pass(5000);
    }
    void arrive(const LinkBytes& bytes,
                OSPRYPinDevice::Event event = OSPRYPinDevice::data_received) {
        port.arrived = bytes;
        inside([&] { port.tell(event); });
        hub.pass(500);
    }

    ScriptedPort port;
    TouchLink link{port};
    std::uint16_t answer = 0;
    std::vector<std::pair<int, std::size_t>> completions;
    int frames = 0;
};

TEST_F(TouchLinkAlone, AResponseIsCopiedOnlyWhenItFits) {
    ask();
    ask(OSPRY_ERR_BUSY);
    EXPECT_EQ(port.written, (LinkBytes{0x0f, 6, 0x81, 0, 3, 0x67, 2, 0, 0x42, 0xbc}));
    arrive(board.touch->frame(Kind::value, {1, 2, 3}, 0x81));
    EXPECT_EQ(answer, 0);
    ask();
    arrive(board.touch->frame(Kind::value, {1, 2}, 0x82));
    EXPECT_EQ(answer, 0x0201);
    EXPECT_EQ(completions, (decltype(completions){{8, 0}, {0, 2}}));
}

TEST_F(TouchLinkAlone, AStuckTransmitterFailsTheRequestAndNotTheNext) {
    port.fifo_size = 0;
    ask();
    hub.pass(1'600'000);
    EXPECT_EQ(completions, (decltype(completions){{8, 0}}));
    port.fifo_size = 4;
    ask();
    EXPECT_EQ(port.written.size(), 10u);
}

TEST_F(TouchLinkAlone, ALineErrorDropsAFrameAndEveryThirdRestartsTheReceiver) {
    const LinkBytes frame = board.touch->frame(Kind::attention, {});
    for (const int starts : {1, 1, 2}) {
        arrive({frame.begin(), frame.begin() + 4});
        arrive({}, OSPRYPinDevice::line_error);
        arrive({frame.begin() + 4, frame.end()});
        EXPECT_EQ(port.receiver_starts, starts);
    }
    arrive(frame);
    EXPECT_EQ(frames, 1);
}

} // namespace
