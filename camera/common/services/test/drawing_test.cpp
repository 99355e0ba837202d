/*
 * Checks the overlay drawing in two ways: directly on small canvases, and through the region
 * service into a pool buffer. Both reduce a drawing to its count of luma bytes that are no longer
 * zero, with a few single bytes checked for colour and place. What the service draws depends on
 * the age of the stored node, so those tests set the time code themselves and store settings and
 * nodes before they draw.
 */
#include "camera/common/SysUtil.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/services/test/services.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <cmath>
#include <random>

namespace {

constexpr sFloatRect middle = {0.25f, 0.25f, 0.5f, 0.5f};
constexpr _eColor grey = 5;

/// Its planes are blocks of their own, so that the sanitizer sees any write beyond them.
struct Picture {
    // A packed picture has two bytes to the pixel in one plane and no chroma; otherwise chroma has
    // half the rows, rounded up, so 47 rows get 24. The canvas is declared after the vectors
    // because it takes their addresses, and a copied Picture would still point into the vectors of
    // the original.
    Picture(int width, int height, bool packed)
        : luma(width * height * (packed ? 2 : 1)),
          chroma(packed ? 0 : width * ((height + 1) / 2)), canvas{luma.data(),
                                                                  packed ? nullptr : chroma.data(),
                                                                  width,
                                                                  height,
                                                                  static_cast<std::size_t>(
                                                                      packed ? 2 * width : width),
                                                                  0,
                                                                  0} {}
    std::size_t painted() const { return luma.size() - std::ranges::count(luma, 0); }

    std::vector<std::uint8_t> luma, chroma;
    overlay::Canvas canvas;
};

TEST(Overlay, AnOutlineIsTwoPixelsThickAndEndsInsideTheFrame) {
    // On 64 x 48 the middle box starts at (16, 12). An origin of -1 moves to 0 and the size stays,
    // hence 220 again, while a box that runs past the far edges is cut and gives 204. Nothing is
    // painted when only 4 rows are left below row 44, for the full width or for a NaN.
    const std::tuple<sFloatRect, bool, std::size_t> cases[] = {
        {middle, false, 220},
        {middle, true, 2 * 222},
        {{0.5f, 0.5f, 0.9f, 0.9f}, false, 204},
        {{-1, -1, 0.5f, 0.5f}, false, 220},
        {{0, 44 / 48.0f, 0.5f, 0.5f}, false, 0},
        {{0, 0, 1, 0.5f}, false, 0},
        {{NAN, 0, 0.5f, 0.5f}, false, 0},
    };
    for (const auto& [rect, packed, expected] : cases) {
        Picture picture(64, 48, packed);
        overlay::DrawRect(picture.canvas, grey, rect);
        EXPECT_EQ(picture.painted(), expected) << rect.x << " " << packed;
    }
    Picture picture(64, 48, false);
    overlay::DrawRect(picture.canvas, 45, middle);
    overlay::DrawRect(picture.canvas, 16, middle);
    EXPECT_THAT((std::array{picture.luma[12 * 64 + 16], picture.chroma[6 * 64 + 16],
                            picture.chroma[6 * 64 + 17]}),
                ElementsAre(171, 56, 164));
    // This has to go over an outline that is there already: the count falls to 0 only if each byte
    // painted before is written again, with a luma of 0.
    overlay::DrawRect(picture.canvas, 46, middle);
    EXPECT_EQ(picture.painted(), 0u);
}

TEST(Overlay, TheSaliencyMapStandsInItsCornerOrNowhere) {
    const sROISaliencyNode node = {1, 0, {}, 1, 2, 1, 2, {0, 128}};
    Picture picture(64, 48, false);
    overlay::DrawSaliency(picture.canvas, node,
                          sSaliencyDisplayCfg::Unpack(0x20003901)); // a margin of 57
    EXPECT_EQ(picture.painted(), 0u);
    // The byte that held 57 (0x39) now holds 4. The two cells of 8 x 8 pixels span columns 44 to
    // 59 and rows 36 to 43, which leaves 4 pixels to the right and lower edges.
    overlay::DrawSaliency(picture.canvas, node, sSaliencyDisplayCfg::Unpack(0x20000441));
    EXPECT_EQ(picture.painted(), 2 * 8 * 8u);
    EXPECT_EQ(picture.luma[36 * 64 + 44], 29);  // dark blue
    EXPECT_EQ(picture.luma[43 * 64 + 59], 190); // light green
}

TEST(Overlay, NothingIsEverWrittenOutsideTheFrame) {
    std::mt19937 random(1);
    const auto below = [&](unsigned limit) { return static_cast<std::uint16_t>(random() % limit); };
    // About one value in twenty is a raw bit pattern, possibly a NaN or an infinity; the rest run
    // from -0.15 to 1.14 and so pass both edges of the frame.
    const auto fraction = [&] {
        return below(20) == 0 ? std::bit_cast<float>(std::uint32_t(random()))
                              : below(130) / 100.0f - 0.15f;
    };
    const auto offset = [&] {
        return below(10) == 0 ? static_cast<std::int32_t>(random()) : below(2) * (below(40) - 20);
    };
    std::size_t painted = 0;
    for (int round = 0; round < 20'000; ++round) {
        Picture picture(1 + below(70), 1 + below(50), below(3) == 0);
        picture.canvas.xOffset = offset();
        picture.canvas.yOffset = offset();
        const sFloatRect rect = {fraction(), fraction(), fraction(), fraction()};
        overlay::DrawRect(picture.canvas, below(50), rect);
        const sROISaliencyNode node = {1,        below(5), {rect, middle}, 1,
                                       below(8), below(8), below(2000),    {}};
        overlay::DrawSaliency(picture.canvas, node,
                              sSaliencyDisplayCfg::Unpack(random() & 0x70000F3F));
        painted += picture.painted() != 0;
    }
    // The loop has no check of its own and leaves stray writes to the sanitizer. This bound keeps
    // the test from passing merely because nothing gets drawn.
    EXPECT_GT(painted, 3000u);
}

struct Drawing : WithServices {
    static constexpr std::uint64_t second = 6'000'000;
    static CROIService& service() { return *CROIService::instance; }
    /// How many luma bytes of a 64 x 48 frame a call paints.
    static std::size_t painted_by(const std::function<void(CBuffer*)>& draw) {
        constexpr std::size_t sizes[] = {64 * 48, 64 * 24}, strides[] = {64, 64};
        CBufferPoolStatic pool("Frames", nullptr, 1, 2, sizes, strides, strides);
        CBuffer* const buffer = pool.Get(0);
        const std::span luma(static_cast<std::uint8_t*>(buffer->DataPointer()), sizes[0]);
        std::ranges::fill(luma, 0);
        draw(buffer);
        buffer->Release();
        return luma.size() - std::ranges::count(luma, 0);
    }
    // The stamp is read back, not assumed. At 1 << 40 it needs more than 32 bits and leaves room
    // to subtract a second.
    std::uint64_t now() {
        IspTimeCodeGet();
        wrapper.isp_config().set_time_code(1ull << 40);
        return IspTimeCodeGet();
    }
};

TEST_F(Drawing, RegionsAreDrawnWhileTheyAreFreshAndAskedFor) {
    serve([&] {
        const auto drawn = [](std::uint32_t mode = 0, std::uint32_t scale = 1) {
            return painted_by([&](CBuffer* it) {
                service().DrawLatestRect(eROIIndex_Face, it, 64, 48, 0, mode, 0, 0, scale);
            });
        };
        service().DrawSettingsSet(0x10200002);
        EXPECT_EQ(drawn(), 0u);
        _sROIInfoNode node = {};
        node.timeStamp = now();
        node.numWindows = 99;
        node.windows[15] = {0, middle, {0, 0, 0.125f, 0.125f}, {}, {}, 1, -200, {}, grey, grey, 0};
        // Differs from window 15 in a 0 for the 1 and in -200.5 for -200, and must add nothing to
        // the 220 bytes.
        node.windows[0] = {0, {0, 0, 0.9f, 0.9f}, {}, {}, {}, 0, -200.5f, {}, grey, grey, 0};
        service().AddROI(eROIIndex_Face, &node);
        EXPECT_THAT((std::array{drawn(), drawn(2), drawn(3), drawn(0, 0)}),
                    ElementsAre(220, 220, 0, 0));
        // The added bit 0x01000000 brings in the second, smaller rectangle of window 15 and with
        // it 52 bytes.
        service().DrawSettingsSet(0x11200002);
        EXPECT_EQ(drawn(), 220 + 52u);
        // An age of exactly one second is already too old, and a stamp one second ahead of the
        // clock isn't drawn either.
        for (const std::uint64_t time : {node.timeStamp + second, node.timeStamp - second}) {
            wrapper.isp_config().set_time_code(time);
            EXPECT_EQ(drawn(), 0u);
        }
    });
}

TEST_F(Drawing, ADisplayShowsItsFirst32BoxesForASecond) {
    serve([&] {
        const auto drawn = [](std::size_t ch = 2) {
            return painted_by(
                [&](CBuffer* it) { service().DisplayAll(ch, it, 64, 48, 0, 0, 0, 0); });
        };
        sROIDisplayNode node = {now(), 1, 1000, {}};
        // The last box that the claimed count of 1000 can reach; the empty ones before it paint
        // nothing.
        node.boxes[31] = {middle, grey};
        service().DisplaySetNode(2, eDisplayID_AFWindows, node);
        EXPECT_EQ(drawn(), 0u);
        service().DisplayEnable(eDisplayID_AFWindows, true);
        EXPECT_EQ(std::pair(drawn(), drawn(1)), std::pair(220ul, 0ul));
        // An age of 1 << 32 would look like 0, and so fresh, if the difference were cut to 32
        // bits.
        for (const std::uint64_t age : {second, 1ul << 32}) {
            wrapper.isp_config().set_time_code(node.timeStamp + age);
            EXPECT_EQ(drawn(), 0u);
        }
    });
}

} // namespace
