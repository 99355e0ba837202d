#include "alwayson/touch/frames.h"
#include "chip/devices/hub/touch_controller.h"

#include <gmock/gmock.h>

namespace {

using chip::hub::TouchController;
using Bytes = TouchController::Bytes;
using testing::ElementsAre;

struct TouchFrames : testing::Test {
    std::vector<Bytes> feed(std::span<const std::uint8_t> bytes) {
        parser.take(std::as_bytes(bytes));
        std::vector<Bytes> found;
        while (const auto frame = parser.next()) {
            const auto* const first = reinterpret_cast<const std::uint8_t*>(frame->data.data());
            found.emplace_back(first, first + frame->data.size());
        }
        return found;
    }

    TouchFrameParser parser;
    const Bytes data{1, 0x0f, 0x0f, 4, 5};
    const Bytes whole = TouchController::frame(zeph::touch::Kind::gesture, data);
};

TEST_F(TouchFrames, ArriveOnceWhereverTheyAreCut) {
    for (std::size_t round = 0; round < 300; ++round) {
        const std::size_t cut = round % whole.size();
        ASSERT_THAT(feed(std::span(whole).first(cut)), ElementsAre());
        ASSERT_THAT(feed(std::span(whole).subspan(cut)), ElementsAre(data));
    }
}

TEST_F(TouchFrames, BadOnesHideNoGoodOne) {
    Bytes bad_body = whole;
    ++bad_body[9];
    const Bytes before[] = {{0x0f, 0x0f, 1, 2},
                            bad_body,
                            {0x0f, 1, 0, 0, 1, 0xef, 0, 0}, // no room for a status
                            {0x0f, 1, 0, 0, 250, 0xf6},     // longer than the ring
                            {whole.begin(), whole.end() - 3}};
    for (const Bytes& noise : before) {
        EXPECT_THAT(feed(noise), ElementsAre());
        EXPECT_THAT(feed(whole), ElementsAre(data));
    }
    EXPECT_GE(parser.counts.bad_frames, std::size(before));
}

TEST_F(TouchFrames, AreWrittenOnlyWhereTheyFit) {
    std::array<std::byte, 10> buffer;
    const std::byte number{0x42};
    const TouchFrame request{zeph::touch::Kind::message, true, 5, 2, 0, {&number, 1}};
    EXPECT_TRUE(request.write(std::span(buffer).first(9)).empty());
    EXPECT_EQ(request.write(buffer).size(), 10u);
    EXPECT_THAT((std::bit_cast<std::array<std::uint8_t, 10>>(buffer)),
                ElementsAre(0x0f, 3, 0x85, 0, 3, 0x66, 2, 0, 0x42, 0xbc));
}

} // namespace
