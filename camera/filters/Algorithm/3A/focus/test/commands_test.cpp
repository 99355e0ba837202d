// The host's focus commands as bytes, so that a field in the wrong place shows.

#include "camera/controller/test/whole_camera.h"

namespace camera::test {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Each test gets a started wide and front camera and a configured stream, and talks to them
// through raw buffers.
struct FocusCommands : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1 << wide | 1 << front));
        ASSERT_TRUE(stream.configure(small_configuration));
    }

    /// `reply` is as long as the payload afterwards, or as `room`.
    chip::CameraHost::Status send(std::uint16_t id, const Bytes& payload, std::size_t room = 0,
                                  std::uint32_t to = wide) {
        const std::uint32_t header[] = {0, id, to};
        const std::size_t sent = sizeof(header) + payload.size();
        // A payload of 4 bytes with no room asked makes a buffer of 12 + 64 bytes, of which 16
        // count as sent; the answer is then cut to 4.
        reply.assign(sizeof(header) + std::max({room, payload.size(), std::size_t{64}}), 0);
        std::memcpy(reply.data(), header, sizeof(header));
        std::ranges::copy(payload, reply.begin() + sizeof(header));
        const auto status = camera.ask(std::as_writable_bytes(std::span(reply)), sent);
        reply.erase(reply.begin(), reply.begin() + sizeof(header));
        reply.resize(std::max(room, payload.size()));
        return status;
    }
    Bytes get(std::uint16_t id, std::size_t size) {
        EXPECT_EQ(send(id, {}, size), done) << id;
        return reply;
    }

    chip::CameraStream stream{camera, wide};
    Bytes reply;
};

TEST_F(FocusCommands, SettingsReadBack) {
    const struct {
        std::uint16_t set, get;
        Bytes value;
    } settings[] = {
        {0x0406, 0x0405, {3, 0, 0, 0, 10, 90, 200, 0}},
        {0x8403, 0x8402, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
        {0x8409, 0x840A, {1, 0, 0, 0}},
        {0x840B, 0x840C, {40, 0, 2, 0, 50, 0, 7, 0, 99, 0, 0, 0}},
        {0x0411, 0x0412, {1, 0, 0, 0}},
        {0x0413, 0x0414, {2, 0, 0, 0}},
        {0x0415, 0x0416, {1, 0, 0, 0}},
        {0x0417, 0x0418, {1, 0, 0, 0, 1, 0, 0, 0}},
        {0x040F, 0x0410, {1, 0, 0, 0}},
    };
    for (const auto& it : settings) {
        // The value must differ before it is set, or a command that does nothing would pass.
        EXPECT_NE(get(it.get, it.value.size()), it.value) << it.get;
        EXPECT_EQ(send(it.set, it.value), done) << it.set;
        EXPECT_EQ(get(it.get, it.value.size()), it.value) << it.get;
    }
    // The firmware's hint has the say now.
    EXPECT_EQ(send(0x0406, {2, 0, 0, 0, 1, 2, 0, 0}), done);
    // Only the first byte is compared, which would be 2 if the command had taken effect.
    EXPECT_NE(get(0x0405, 1), Bytes{2});
}

TEST_F(FocusCommands, WhatCannotBeIsRefused) {
    // As many zero bytes as the structure is long, so that the size cannot be the reason for the
    // refusal.
    Bytes no_way_to_focus(sizeof(sAFFocusNow));
    for (const auto& [id, payload] : std::initializer_list<std::pair<std::uint16_t, Bytes>>{
             {0x0406, {0, 0, 0, 0}},
             {0x0406, {9, 0, 0, 0, 1, 2, 3, 4}},
             {0x8400, {16, 0, 0, 0}},
             {0x8401, {16, 0, 0, 0, 0, 0, 0, 0, 100, 0, 100, 0}},
             {0x8401, {0, 0, 0, 0, 0, 3, 0, 0, 0, 3, 100, 0}},
             {0x8404, {16, 0, 0, 0}},
             {0x8415, no_way_to_focus}})
        EXPECT_EQ(send(id, payload), failed) << id << ' ' << payload.size();
}

TEST_F(FocusCommands, ACameraWithAFixedLensIgnoresThem) {
    // The answer is `done` although the command is ignored, so only the log tells. It is cleared
    // for each command, lest an earlier line satisfy the check.
    for (const std::uint16_t id : {0x0400, 0x8403, 0x8404}) {
        log.clear();
        EXPECT_EQ(send(id, Bytes(16, 1), 0, front), done) << id;
        pass(1);
        EXPECT_THAT(log, testing::HasSubstr("is not valid for channel 2")) << id;
    }
}

} // namespace
} // namespace camera::test
