// The links with a task of the test at their other end.

#include "arch/mmio.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/bases/post.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CServices.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "camera/neighbour/places.h"
#include "camera/test/rig.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>
#include <random>

namespace camera::test {
namespace {

namespace hub = zeph::link;
using Bytes = std::vector<std::byte>;

// Lays the values end to end as they lie in memory, with nothing between them: an int and a
// uint16_t give 6 bytes. The type of each argument therefore decides the layout, which is why
// callers spell out the integer types.
template <typename... Values>
Bytes pack(const Values&... values) {
    Bytes all;
    const auto add = [&](std::span<const std::byte> bytes) {
        all.insert(all.end(), bytes.begin(), bytes.end());
    };
    (add(std::as_bytes(std::span(&values, 1))), ...);
    return all;
}

/// The other end of one link.
struct Peer {
    // The size of one ring. A peer needs two, one after the other, hence the 2 * length that Links
    // borrows for each memory.
    static constexpr std::uint32_t length = 0x2000;
    static constexpr std::uintptr_t camera_doorbell = 0x22b40090c;

    // The same memory is described twice: rings has the addresses that the filter is given, the
    // two ring objects work on the bytes themselves. The first half leads to the camera, the
    // second away from it. Building a Peer also prepares the memory, so it has to come before
    // ZephRingBufferSet, which refuses rings that were wiped.
    explicit Peer(const chip::SharedMemory& memory)
        : rings{memory.address, length, memory.address + length, length, 0xF1234000, 1},
          to_camera("ToCamera", nullptr, memory.data, length, false, -1, 0, camera_doorbell, 0x80,
                    true, nullptr),
          from_camera("FromCamera", nullptr, memory.data + length, length, true, -1, 0, 0, 0, true,
                      nullptr) {}

    /// The last `excess` bytes don't count as payload.
    void send(std::uint16_t type, std::uint16_t sequence, const Bytes& payload,
              std::size_t excess = 0) {
        // With 14 bytes of payload and an excess of 1 the header claims 13, while all 14 are sent.
        const OSPRYReportHeader header{.payloadSize =
                                           static_cast<std::uint32_t>(payload.size() - excess),
                                       .type = type,
                                       .value = sequence};
        send(pack(ZephTlPacketHeader{}, header), payload);
    }
    void send(const Bytes& head, const Bytes& tail = {}) { to_camera.WriteMessage(head, tail); }
    /// Empty: the camera hasn't said anything.
    Bytes receive() {
        Bytes message(256);
        const std::int64_t size = from_camera.TakeMessage(message);
        // A size below zero becomes an empty message, so callers need to check only for empty().
        message.resize(static_cast<std::size_t>(std::max<std::int64_t>(size, 0)));
        return message;
    }

    sZephRings rings;
    CIOPRingBuffer to_camera, from_camera;
};

struct Links : Rig {
    Links() : memory{machine.lend(2 * Peer::length), machine.lend(2 * Peer::length)} {
        // The peer's rings name this address as their notifier, so something has to be there to
        // take the camera's writes.
        machine.attach(0xF1234000, 0x1000, doorbell);
    }
    // The services are built before the filter and outlive it. What the body makes is gone before
    // Stop is called, so the body itself has to reset the links and unbind its pools and pipes.
    void with_filter(const std::function<void(CMotionCaptureZeph&)>& body) {
        run([&] {
            const CServices services("Services", nullptr);
            CMotionCaptureZeph filter("Motion", nullptr, 40, 8, false);
            filter.Start();
            body(filter);
            filter.Stop();
        });
    }

    struct Doorbell final : chip::Device {
        std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
        void write(std::uint64_t, unsigned, std::uint64_t) override { ++rings; }
        int rings = 0;
    } doorbell;
    const chip::SharedMemory memory[2];
};

// The same x goes into the attitude and the rotation rate, so a test can follow one number through
// both.
hub::MotionSample sample_at(std::uint64_t time, float x) {
    return {
        .time = time, .attitude = {x, 0, 0, 1}, .gravity = {0, 0, -1}, .rotationRate = {x, 0, 0}};
}

TEST_F(Links, MotionReachesItsServiceAndWhoeverCaptures) {
    with_filter([&](CMotionCaptureZeph& filter) {
        Peer peer(memory[0]);
        const std::size_t size = sizeof(sMotionDataMeta), alignment = 8;
        CBufferPoolStatic pool("Pool", nullptr, 4, 1, &size, &alignment);
        CPipe samples("Samples", nullptr, 4);
        samples.AttachFilter(&pool); // somebody reads it
        filter.BindBufferPool(CMOTIONCAPTURE_POOL_FRAME, &pool);
        filter.BindOutput(CMOTIONCAPTURE_OUTPUT_LC2, &samples);
        // Takes one record without waiting; an empty pipe gives a zeroed one. The buffer is
        // released after the copy, or the small pool would run out of them.
        const auto posted = [&] {
            pellumMsg message;
            sMotionDataMeta record = {};
            if (samples.Pend(&message, 0) != 0) return record;
            CBuffer* const buffer = message.references.buffers[0];
            std::memcpy(&record, buffer->DataPointer(), sizeof(record));
            buffer->Release();
            return record;
        };
        const auto send = [&](std::uint16_t sequence, float x) {
            // The time follows from the sequence, 5000 for each step: sequence 2 is at 10,000.
            peer.send(hub::motion_sample, sequence, pack(sample_at(5000u * sequence, x)));
            pellum::port::sleep(5);
        };
        const CMotionService& service = *CMotionService::instance;

        ASSERT_EQ(filter.ZephRingBufferSet(peer.rings, hub::motion), 0);
        // The greatest sequence comes first so that the next one, 0, is a wrap. The error count
        // further down is 1, for the missing sequence 1 alone, so the wrap doesn't count as a
        // loss.
        send(65535, 0.1f);
        std::uint64_t index = 0;
        ASSERT_TRUE(service.GetLatestIndex(index));
        const sMotionDataMeta& kept = *service.GetRawMotionDataByIndex(index);
        EXPECT_EQ(kept.zephTime, 5000u * 65535);
        EXPECT_FLOAT_EQ(static_cast<float>(kept.attitude.x), 0.1f);
        EXPECT_EQ(kept.attitude.w, 1);
        EXPECT_FLOAT_EQ(kept.rotation.x, 0.1f);
        // The sample was sent just before a sleep of 5 ms, so its stamp should be about 5 * 6000 =
        // 30,000 time codes old, give or take one millisecond.
        EXPECT_NEAR(static_cast<double>(IspTimeCodeGet() - kept.ispTimeStamp), 5 * 6000, 6000);
        EXPECT_EQ(posted().kind, MOTION_DATA_RAW) << "nobody captures";

        filter.StartCapture();
        send(0, 0.2f);
        EXPECT_EQ(posted().kind, MOTION_DATA_PROCESSED);
        send(2, 0.3f);
        const sMotionDataMeta later = posted();
        EXPECT_EQ(later.packetErrors, 1u) << "one is lost";
        EXPECT_EQ(later.zephTime, 10'000u);

        // The companion of all cameras' sleep: the host sets it up anew.
        filter.ZephRingBufferReset();
        send(3, 0.4f);
        // The samples 65535, 0 and 2 took the indices 0, 1 and 2. Sample 3 was sent after the
        // reset and must not be added.
        EXPECT_TRUE(service.GetLatestIndex(index) && index == 2);
        // Prepares the same memory afresh, as a restarted hub would. The first peer isn't used
        // after this.
        Peer renewed(memory[0]);
        ASSERT_EQ(filter.ZephRingBufferSet(renewed.rings, hub::motion), 0);
        // Neither the early time nor the jump to sequence 9 starts the history over: this sample
        // simply gets index 3.
        renewed.send(hub::motion_sample, 9, pack(sample_at(1, 0)));
        pellum::port::sleep(2);
        EXPECT_TRUE(service.GetLatestIndex(index) && index == 3);
        filter.ZephRingBufferReset();
        // The pipe and the pool die with this body, before the filter stops, so the filter has to
        // let go of them here.
        filter.BindOutput(CMOTIONCAPTURE_OUTPUT_LC2, nullptr);
        filter.BindBufferPool(CMOTIONCAPTURE_POOL_FRAME, nullptr);
        samples.AttachFilter(nullptr);
    });
}

TEST_F(Links, AReplayOfOlderMotionBeginsTheHistoryAnew) {
    with_filter([&](CMotionCaptureZeph& filter) {
        const std::size_t size = sizeof(sMotionDataMeta), alignment = 8;
        CBufferPoolStatic pool("Pool", nullptr, 4, 1, &size, &alignment);
        CPipe replay("Replay", nullptr, 4);
        std::size_t sequence = 0;
        filter.BindInput(0, &replay);
        // Posts one record per time, gives the filter a moment, then returns the stamps of the
        // whole history and not just of the new records.
        const auto kept_after = [&](std::initializer_list<std::uint64_t> times) {
            for (const std::uint64_t time : times) {
                const auto buffer = HeldBuffer::From(&pool);
                auto& record = *buffer.as<sMotionDataMeta>() = {};
                record.ispTimeStamp = time;
                record.kind = MOTION_DATA_PROCESSED;
                post_buffers(&replay, sequence, {buffer.get()});
            }
            pellum::port::sleep(1);
            const CMotionService& service = *CMotionService::instance;
            std::vector<std::uint64_t> kept;
            // Nothing readable gives an empty list. Otherwise both ends count, from the oldest
            // index to the latest.
            if (std::uint64_t index, latest; service.GetReadable(index, latest))
                for (; index <= latest; ++index)
                    kept.push_back(service.GetRawMotionDataByIndex(index)->ispTimeStamp);
            return kept;
        };
        EXPECT_THAT(kept_after({500, 600}), testing::ElementsAre(500, 600));
        EXPECT_THAT(kept_after({500, 600, 700}), testing::ElementsAre(500, 600, 700));
        // 100 is older than the 700 kept last, so the three earlier records go and only the new
        // ones remain.
        EXPECT_THAT(kept_after({100, 200, 300}), testing::ElementsAre(100, 200, 300));
        CMotionService::instance->Reset(); // as between two rounds of reprocessing
        EXPECT_THAT(kept_after({100, 200}), testing::ElementsAre(100, 200));

        // The device moves meanwhile: that counts only for a stream, and then alone.
        Peer peer(memory[0]);
        ASSERT_EQ(filter.ZephRingBufferSet(peer.rings, hub::motion), 0);
        const auto move = [&](std::uint16_t n) {
            peer.send(hub::motion_sample, n, pack(sample_at(5000u * n, 0)));
            pellum::port::sleep(2);
        };
        CEnvironment::instance->reprocessMode = true;
        move(1);
        // The sample moved in before this isn't in the list: while reprocessing without a capture,
        // only the replay counts.
        EXPECT_THAT(kept_after({300}), testing::ElementsAre(100, 200, 300));
        filter.StartCapture();
        move(2);
        // Now it is the other way round. The replayed 400 and 50 are both left out, and 50 doesn't
        // clear the history. The live sample is stamped by the camera's clock, so all the test can
        // say of it is that it's later than 400.
        EXPECT_THAT(kept_after({400, 50}), testing::ElementsAre(100, 200, 300, testing::Gt(400)));
        filter.StopCapture();
        // The replay counts again once the capture stops. 500 lies before the live sample's stamp,
        // so the history begins anew.
        EXPECT_THAT(kept_after({500, 600}), testing::ElementsAre(500, 600));
        // The environment is shared, so the mode is put back for the tests that follow.
        CEnvironment::instance->reprocessMode = false;
        filter.ZephRingBufferReset();
        filter.BindInput(0, nullptr);
    });
}

/// Answers requests, each after so many milliseconds; reads with their register's number.
struct SlowHub {
    // The new task works on this object and nothing here waits for it to end. A test has to make
    // as many requests as there are delays, or the task would outlive its hub.
    explicit SlowHub(Peer& its_peer, std::vector<int> its_delays)
        : peer(its_peer), delays(std::move(its_delays)) {
        // Captures nothing, so that it can be passed as a plain function; the object comes back
        // through the task's argument.
        const auto serve = [] { static_cast<SlowHub*>(CTaskPool::InqTaskArg())->run(); };
        CTaskPool::Instance()->Spawn("HUB", 30, 4096, serve, this, true);
    }
    void run() {
        for (const int delay : delays) {
            Bytes request;
            while ((request = peer.receive()).empty())
                pellum::port::sleep(1);
            pellum::port::sleep(delay);
            OSPRYReportHeader header;
            // The report header lies behind the 16 bytes of the transport header, the order in
            // which Peer::send packs them.
            std::memcpy(&header, &request[16], sizeof(header));
            sizes.push_back(request.size());
            // The request's type with 0x80 added makes it the answer, and the request's own
            // sequence is what lets Ask accept it.
            peer.send(header.type | 0x80, header.value, answer(request), excess);
        }
        CTaskPool::Instance()->Terminate(0);
    }
    Peer& peer;
    const std::vector<int> delays;
    std::vector<std::size_t> sizes;
    std::size_t excess = 0;
    std::function<Bytes(const Bytes&)> answer = [](const Bytes& request) {
        hub::I2CRequest wanted;
        std::memcpy(&wanted, &request[44], sizeof(wanted));
        // A status of 0, then the register's number as two bytes, then eight bytes of 0xff that
        // nobody asked for. If too much were copied, those would show up in the reader's memory.
        return pack(0, std::uint16_t{wanted.address}, std::uint64_t{~0ull});
    };
};

TEST_F(Links, ALateAnswerFailsItsOwnReadOnly) {
    with_filter([&](CMotionCaptureZeph& filter) {
        std::uint8_t bytes[3] = {};
        const auto read = [&](std::uint16_t reg) {
            // A value that no expected answer has in the third place, so a byte that was written
            // by mistake is seen.
            std::ranges::fill(bytes, std::uint8_t{7});
            return filter.SendI2CReadMsgToZeph(0, 0, 0x33, reg, 2, bytes);
        };
        EXPECT_EQ(read(1), -1) << "there is no link";
        // Nothing has been set up yet, so this is -1. With other links set up and only this one
        // missing it would be 0.
        EXPECT_EQ(filter.SendTarsaSignalToQuenti(1, 1, 0), -1);
        Peer peer(memory[0]);
        ASSERT_EQ(filter.ZephRingBufferSet(peer.rings, hub::control), 0);
        // One delay for each request below. The 6 ms of the second are longer than the 5 ms that a
        // read waits.
        SlowHub slow(peer, {0, 6, 1, 0, 0, 0});
        EXPECT_EQ(read(0x1234), 0);
        // The low byte of 0x1234 comes first. The third byte keeps its 7, as only two were asked
        // for.
        EXPECT_THAT(bytes, testing::ElementsAre(0x34, 0x12, 7)) << "no more than asked for";
        EXPECT_EQ(read(0x5678), -1);
        // Time for the late answer to 0x5678 to arrive while nobody waits for it.
        pellum::port::sleep(1);
        EXPECT_EQ(read(0x9abc), 0);
        // Had the late answer been taken for this one, the byte would be 0x78.
        EXPECT_EQ(bytes[0], 0xbc);
        EXPECT_EQ(filter.SendI2CWriteMsgToZeph(0, 0, 0x33, 136, 1, bytes), 0);
        // Changed between two requests, while the hub's task only polls, so it holds from the next
        // answer on.
        slow.excess = 1;
        EXPECT_EQ(read(0xdef0), -1) << "the answer is longer than it says";
        slow.excess = 0;
        slow.answer = [](const Bytes&) { return pack(0); };
        // The status says success, but 0 bytes of data are fewer than the 2 asked for, so Ask
        // refuses it.
        EXPECT_EQ(read(0x1111), -1) << "the answer has no bytes";
        // A request's fields begin at byte 44 and take 9 bytes, which makes 53. The write, fourth
        // in the list, carries 128 more even for its single byte.
        EXPECT_THAT(slow.sizes, testing::ElementsAre(53, 53, 53, 181, 53, 53));
        pellum::port::sleep(2);
        filter.ZephRingBufferReset();
    });
}

TEST_F(Links, ARateThatIsntToldIsNone) {
    with_filter([&](CMotionCaptureZeph& filter) {
        Peer peer(memory[0]);
        ASSERT_EQ(filter.ZephRingBufferSet(peer.rings, hub::motion), 0);
        SlowHub slow(peer, {0, 0, 0});
        Bytes answer;
        // Refers to the variable above, so each new value of answer holds for the next request.
        slow.answer = [&](const Bytes&) { return answer; };
        std::uint32_t rate = 200;
        // This answer is wholly empty and lacks even the status.
        EXPECT_EQ(filter.GetMotionDataRate(&rate), -1);
        answer = pack(0);
        EXPECT_EQ(filter.GetMotionDataRate(&rate), -1);
        EXPECT_EQ(rate, 200u);
        // The same bare status is enough here, since setting a rate asks for nothing back.
        EXPECT_EQ(filter.SetMotionDataRate(&rate), 0);
        filter.ZephRingBufferReset();
    });
}

TEST_F(Links, WhatTheProximityServiceTellsIsKept) {
    with_filter([&](CMotionCaptureZeph& filter) {
        Peer peer(memory[0]);
        ASSERT_EQ(filter.ZephRingBufferSet(peer.rings, hub::tarsa), 0);
        const auto kept = [](sQuentiState::Type type) {
            sQuentiState state;
            CMotionService::instance->GetLatestQuentiState(&state, type);
            return std::pair{state.timestamp, state.mode};
        };
        SlowHub slow(peer, {0, 0});
        // The state follows the status directly. Subscribing to the detection mode has to store it
        // as that type's latest.
        slow.answer = [](const Bytes&) { return pack(0, sQuentiState{.timestamp = 5, .mode = 2}); };
        EXPECT_EQ(filter.QuentiDetectionModeSubscribe(), 0);
        EXPECT_EQ(kept(sQuentiState::detection_mode), std::pair(std::uint64_t{5}, std::uint8_t{2}));
        // A report that answers no request: its sequence is made up, and it has to be kept all the
        // same.
        peer.send(kOspryPacketTypeQuentiStateReport, 9,
                  pack(sQuentiState{.timestamp = 7, .type = sQuentiState::Type{3}, .mode = 4}));
        pellum::port::sleep(2);
        EXPECT_EQ(kept(sQuentiState::proximity_report),
                  std::pair(std::uint64_t{7}, std::uint8_t{4}));

        static constexpr std::uint32_t already_subscribed = 0xE00002BC;
        slow.answer = [](const Bytes&) { return pack(already_subscribed); };
        // A status other than 0 is handed through as it is, not turned into -1, so a caller can
        // tell this case from a failed request.
        EXPECT_EQ(filter.QuentiReportSubscribe(), static_cast<int>(already_subscribed));
        filter.ZephRingBufferReset();
    });
}

TEST(Packets, AnOlderHubsAnswersLieAsInANewerOnesPackets) {
    const auto byte = [](int value) { return static_cast<std::byte>(value); };
    Bytes packet(50);
    packet[3] = byte(always_on::rate_is), packet[4] = byte(50), packet[7] = byte(3);
    packet[24] = byte(7), packet[44] = byte(200);
    // The checksum takes the last two of the 50 bytes.
    packet[48] = byte(0x1c), packet[49] = byte(0x98); // its CRC
    const auto answer = always_on::unpack_umbel(packet);
    ASSERT_TRUE(answer.has_value());
    EXPECT_EQ(answer->sequence, 7);
    EXPECT_EQ(answer->word(1), 200u);
    // One changed byte under the old checksum must make the whole packet invalid.
    packet[44] = byte(201);
    EXPECT_FALSE(always_on::unpack_umbel(packet).has_value());
}

TEST_F(Links, WhatHostAndHubGetWrongIsAnErrorAndNoMore) {
    with_filter([&](CMotionCaptureZeph& filter) {
        // Each call prepares the memory again and spoils a fresh copy of good rings, so the one
        // change is the only reason for a refusal.
        const auto refused = [&](auto change, std::uint32_t endpoint = hub::tarsa) {
            sZephRings rings = Peer(memory[0]).rings;
            change(rings);
            return filter.ZephRingBufferSet(rings, endpoint) == -1;
        };
        EXPECT_TRUE(refused([](auto&) {}, 3));
        EXPECT_TRUE(refused([](auto& it) { it.readAddress = 64; }));
        EXPECT_TRUE(refused([](auto& it) { it.readAddress += 4; }));
        EXPECT_TRUE(refused([](auto& it) { it.readLength = 192; }));
        EXPECT_TRUE(refused([](auto& it) { it.writeAddress = it.readAddress; }));
        EXPECT_TRUE(refused([](auto& it) { it.notifierAddress = 0xFFFFFFFC; }));
        EXPECT_TRUE(refused([](auto& it) { it.notifierAddress += 1; }));
        // The hub hasn't prepared it.
        EXPECT_TRUE(refused([&](auto&) { std::memset(memory[0].data, 0, 192); }));
        // None of the refused rings may have left a link behind that can be written.
        EXPECT_EQ(filter.QuentiReportSubscribe(), -1);

        // A fixed seed gives the same packets on every run, so a failure can be repeated.
        std::mt19937 random(1);
        for (int round = 0; round < 40; ++round) {
            // The round before spoiled the start of the ring, so it has to be prepared anew before
            // it can be set.
            Peer peer(memory[0]);
            const auto link = static_cast<std::uint32_t>(round % hub::count);
            ASSERT_EQ(filter.ZephRingBufferSet(peer.rings, link), 0);
            for (int n = 0; n < 50; ++n) {
                Bytes packet(1 + random() % 300);
                std::ranges::generate(packet, [&] { return static_cast<std::byte>(random()); });
                // Random bytes seldom make a known type. Every other packet that is long enough
                // therefore gets one at byte 22, and zeros in bytes 17 to 19 keep the number that
                // begins at byte 16 below 256, so that more packets get past the first checks.
                if (packet.size() > 24 && n % 2 != 0) {
                    constexpr std::uint8_t types[] = {0, 132, 138, 160, 161, 162, 163, 200, 234};
                    packet[22] = static_cast<std::byte>(types[random() % std::size(types)]);
                    packet[23] = {};
                    packet[17] = packet[18] = packet[19] = {};
                }
                peer.send(packet);
                // Between these pauses several packets pile up, so the camera also meets a ring
                // with more than one in it.
                if (n % 8 == 0) pellum::port::sleep(1);
            }
            // Then the ring itself turns bad.
            for (int n = 0; n < 4; ++n)
                memory[0].data[random() % 192] = static_cast<std::byte>(random());
            // The bytes were changed behind the ring's back, so the doorbell is rung by hand to
            // make the camera look at them.
            arch::write32(Peer::camera_doorbell, 0x80);
            pellum::port::sleep(1);
        }
        filter.ZephRingBufferReset();
    });
}

} // namespace
} // namespace camera::test
