// The hub's rings against the class that the camera's firmware has at their other end.

#include "alwayson/OSPRY/endpoints/InterruptSharedMemoryEndpoint.h"
#include "pellum/mediabus/CIOPRingBuffer.h"
#include "pellum/test/firmware.h"

#include <deque>
#include <gtest/gtest.h>
#include <random>

namespace {

using Packet = std::vector<std::byte>;

/// Fills and empties the ring by turns, in bursts. `read` answers nothing when that is empty.
void carry_packets(const std::function<bool(const Packet&)>& write,
                   const std::function<Packet()>& read) {
    // The seed is fixed, so each run sees the same packets and bursts, and a failure can be
    // repeated.
    std::mt19937 random(1);
    std::deque<Packet> on_their_way;
    for (int arrived = 0; arrived < 10'000;) {
        for (auto burst = random() % 12; burst != 0; --burst) {
            // Between 40 and 339 bytes. The varying lengths let the packets meet the end of the
            // 2048 bytes at ever different places.
            Packet packet(40 + random() % 300);
            std::ranges::generate(packet, [&] { return static_cast<std::byte>(random()); });
            // A write may be refused only while earlier packets still take up room. Refusal by an
            // empty ring would mean that space has been lost. Refused packets are dropped and not
            // expected later.
            if (write(packet))
                on_their_way.push_back(packet);
            else
                ASSERT_FALSE(on_their_way.empty());
        }
        for (auto burst = random() % 12; burst != 0 && !on_their_way.empty(); --burst, ++arrived) {
            ASSERT_EQ(read(), on_their_way.front()) << arrived;
            on_their_way.pop_front();
        }
        // Once everything sent has arrived, the ring has to be empty as well.
        ASSERT_TRUE(!on_their_way.empty() || read().empty());
    }
}

struct CameraRing : testing::Test {
    alignas(64) std::byte memory[2048];
    InterruptSharedMemoryEndpoint endpoint{"link"};
    OSPRYRing hub{endpoint};
};

TEST_F(CameraRing, CarriesPacketsToTheCamera) {
    pellum::test::run([this] {
        // The hub lays out the ring first, and the camera's object is then made on the same
        // memory.
        ASSERT_TRUE(hub.init(memory));
        CIOPRingBuffer camera("R", nullptr, memory, 0, true, -1, 0, 0, 0, false, nullptr,
                              sizeof memory);
        carry_packets(
            [&](const Packet& packet) {
                const OSPRYBytes piece = packet;
                return hub.write(0x10000007, 0, {&piece, 1});
            },
            [&] {
                Packet packet(512);
                std::size_t length = packet.size();
                // The length goes in as the room and comes back as the packet's size. A failed
                // read becomes an empty packet, which can't be mistaken for a real one, as those
                // have at least 40 bytes.
                packet.resize(camera.ReadMessage(packet.data(), length, false) == 0 ? length : 0);
                return packet;
            });
    });
}

TEST_F(CameraRing, CarriesPacketsToTheHub) {
    pellum::test::run([this] {
        ASSERT_TRUE(hub.init(memory));
        CIOPRingBuffer camera("W", nullptr, memory, sizeof memory, false, -1, 0, 0, 0, false,
                              nullptr);
        carry_packets(
            [&](const Packet& packet) {
                return camera.WriteMessage(packet.data(), packet.size(), 0, 0) == 0;
            },
            [&] {
                const auto entry = hub.peek();
                if (!entry) return Packet{};
                // The payload is copied before it is consumed, because the writer may then use its
                // place again.
                Packet packet(entry->payload.begin(), entry->payload.end());
                hub.consume();
                return packet;
            });
    });
}

} // namespace
