// Who decides where phase detection looks: the user, then objects, then the middle.

#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/roimanager/ROIManager.h"

#include <gmock/gmock.h>

namespace PDAF {
namespace {

using Roi = ROIManager::Roi;
// Checks which regions a ROIManager hands out, in which order, and how large the window around
// them becomes. Tests write the user's slots directly and feed objects through show(), one call of
// setObjects() for each frame, and then ask through get(), which also refreshes window. The
// manager keeps its objects and slots from one step of a test to the next, so the order of steps
// matters.
constexpr Rect square(int x, int y, int size) { return {{x, y}, {size, size}}; }
// Only valid objects are considered; a test that wants a doubtful one clears the flag afterwards.
constexpr Roi object(RoiType type, const Rect& rect) {
    return {.type = type, .rect = rect, .valid = true};
}
constexpr Roi face(const Rect& rect) { return object(RoiType::HUMAN_FACE, rect); }

struct Rois : testing::Test {
    /// Where it looks, in order.
    std::vector<Roi> get(const SensorDescr& descr, std::size_t most = 3) {
        // The span's length is the most that the manager may return. The vector is then cut to the
        // number that it did return.
        std::vector<Roi> rois(most);
        // With limited set the second argument is 0, and the window stays within 2560 x 1920.
        // Otherwise it is 1, and the window is the whole frame.
        rois.resize(static_cast<std::size_t>(
            manager.get(descr.focusTuning, limited ? 0 : 1, frame, rois, window)));
        return rois;
    }
    std::vector<RoiType> types(const SensorDescr& descr, std::size_t most = 3) {
        std::vector<RoiType> types;
        for (const Roi& roi : get(descr, most))
            types.push_back(roi.type);
        return types;
    }
    // With 0 frames nothing is called and the objects of before remain. An empty list, in
    // contrast, is a frame in which nothing was found.
    void show(std::initializer_list<Roi> rois, int frames = 1) {
        for (int i = 0; i < frames; ++i)
            manager.setObjects(std::span(rois.begin(), rois.size()));
    }
    ROIManager manager;
    Rect frame = {{0, 0}, {4000, 3000}}, window = {};
    bool limited = false;
    const SensorDescr &tele = SENSORDESCR_ModA_IMX353_2X1HHC,
                      &wide = SENSORDESCR_ModB_IMX343_1X1HVC;
};

TEST_F(Rois, LooksAtTheMiddleUnlessItIsToldOtherwise) {
    // Without a wish it is 1024 x 768 in the middle, (4000 - 1024) / 2 = 1488, or all of a smaller
    // frame. A wish keeps its centre when its size is corrected: 500 columns around 1250 become
    // 1280 from 1250 - 640 = 610, and 3000 around 1500 become 2560 from 220.
    const struct {
        Rect wanted, frame, rect;
    } cases[] = {
        {{}, {{0, 0}, {4000, 3000}}, {{1488, 1116}, {1024, 768}}},
        {{}, {{100, 100}, {600, 400}}, {{100, 100}, {600, 400}}},
        {{{1000, 1000}, {500, 1000}},
         {{0, 0}, {4000, 3000}},
         {{610, 1000}, {1280, 1000}}}, // too small
        {{{0, 1000}, {3000, 1000}},
         {{0, 0}, {4000, 3000}},
         {{220, 1000}, {2560, 1000}}}, // too large
    };
    for (const auto& it : cases) {
        manager.defaultSlot.rect = it.wanted;
        frame = it.frame;
        const auto rois = get(tele);
        ASSERT_EQ(rois.size(), 1u);
        EXPECT_EQ(rois[0].type, RoiType::DEFAULT);
        EXPECT_EQ(rois[0].rect, it.rect);
        EXPECT_EQ(window, frame);
    }
}

TEST_F(Rois, FitIntoTheFrontEndsWindow) {
    limited = true;
    // Cut to 2048 x 1408 around its centre (2000, 1500), hence 2000 - 1024 = 976 and 1500 - 704 =
    // 796. The window adds 256 pixels on each side, which gives exactly 2560 x 1920.
    manager.tapSlot.rect = {{500, 500}, {3000, 2000}};
    EXPECT_EQ(get(tele)[0].rect, (Rect{{976, 796}, {2048, 1408}}));
    EXPECT_EQ(window, (Rect{{720, 540}, {2560, 1920}}));
    manager.tapSlot.rect = square(3900, 10, 200); // partly outside
    EXPECT_EQ(get(tele)[0].rect, (Rect{{3900, 10}, {100, 200}}));
    // Begins where the frame ends, so nothing of it is left and the default region takes over.
    manager.tapSlot.rect = square(4000, 10, 200);
    EXPECT_EQ(types(tele), std::vector{RoiType::DEFAULT});

    manager.defaultSlot.rect = {{1472, 1032}, {1280, 960}};
    EXPECT_EQ(get(tele)[0].rect, manager.defaultSlot.rect);
    // The same 256 pixels all around: 1472 - 256 = 1216 and 1280 + 512 = 1792.
    EXPECT_EQ(window, (Rect{{1216, 776}, {1792, 1472}}));

    // The default region goes to the face.
    manager.intent = VIDEO;
    // Six frames, since a video's object is confirmed only by the sixth.
    show({face(square(200, 1500, 400))}, 6);
    const auto rois = get(tele);
    ASSERT_EQ(rois.size(), 2u);
    EXPECT_EQ(rois[0].type, RoiType::DEFAULT);
    // Centred on the face in height, 1700 - 480 = 1220. To the left it stops at the frame's edge
    // instead of becoming negative.
    EXPECT_EQ(rois[0].rect, (Rect{{0, 1220}, {1068, 960}}));
    EXPECT_TRUE(window.containsRect(rois[1].rect));
}

// Random regions never need a larger window than there is.
TEST_F(Rois, NeverAskForMoreThanThereIs) {
    limited = true;
    manager.intent = VIDEO;
    // A fixed seed, so that a failure can be repeated.
    std::srand(1);
    const auto any = [&] {
        // The size is chosen from what is left beside the corner, at least one pixel, so the
        // rectangle is never empty and never leaves the frame: x = 3998 allows a width of 1 or 2.
        const int x = std::rand() % 3999, y = std::rand() % 2999;
        return Rect{{x, y}, {1 + std::rand() % (4000 - x), 1 + std::rand() % (3000 - y)}};
    };
    for (int i = 0; i < 3000; ++i) {
        manager.defaultSlot.rect = any();
        const Rect a = any(), b = any(), c = any();
        // Every other round shows nothing new, so objects of earlier rounds meet a new default
        // region.
        show({face(a), face(b), face(c)}, i % 2 == 0 ? 6 : 0);
        const auto rois = get(i % 3 == 0 ? wide : tele);
        ASSERT_TRUE(frame.containsRect(window) && window.size.x <= 2560 && window.size.y <= 1920);
        for (const Roi& roi : rois)
            ASSERT_TRUE(window.containsRect(roi.rect)) << i;
    }
}

TEST_F(Rois, ChooseObjectsOfOneKindThatAreLargeEnough) {
    // A photo's faces count at once.
    show(
        {face({{0, 0}, {300, 200}}), face({{0, 1000}, {500, 400}}), face({{1000, 0}, {350, 200}})});
    const auto rois = get(wide);
    // The face of 300 x 200 is too small. The others come back by size, not in the order in which
    // they were shown.
    ASSERT_EQ(rois.size(), 2u);
    EXPECT_EQ(rois[0].rect.size.x, 500);
    EXPECT_EQ(rois[1].rect.size.x, 350);

    manager.objectCategoryMask = 7;
    const Roi pet = object(RoiType::PET, square(2000, 1000, 1000));
    // The face wins although the pet is larger: kinds aren't mixed.
    show({pet, face(square(0, 0, 500))}, 7);
    EXPECT_EQ(types(tele), std::vector{RoiType::HUMAN_FACE});
    // Only 200 of its 700 columns are in the frame, so the pet gets its turn, after the default
    // region.
    show({pet, face(square(3800, 0, 700))}, 7); // mostly outside
    EXPECT_EQ(types(tele), (std::vector{RoiType::DEFAULT, RoiType::PET}));
    // With room for one region, the default one is kept and the pet dropped.
    EXPECT_EQ(types(tele, 1), std::vector{RoiType::DEFAULT});
    // Pets are no longer wanted, and the face still lies mostly outside, so only the default
    // region remains.
    manager.objectCategoryMask = 1;
    EXPECT_EQ(types(tele), std::vector{RoiType::DEFAULT});

    Roi doubtful = face(square(0, 0, 500));
    doubtful.valid = false;
    show({doubtful}, 7);
    EXPECT_EQ(types(wide), std::vector{RoiType::DEFAULT});
}

TEST_F(Rois, AVideosObjectsMustStay) {
    manager.intent = VIDEO;
    const Roi still = face(square(1000, 1000, 500));
    const auto count = [&] { return manager.objects[0].trackCount; };
    // One frame short of what it takes to be confirmed.
    show({still}, 5);
    EXPECT_FALSE(manager.objects[0].confirmed);
    show({still});
    EXPECT_TRUE(manager.objects[0].confirmed);
    show({still}, 20);
    EXPECT_EQ(count(), 150);
    // Its place follows by a third of the way, rounded down: 1000 + 200 / 3 = 1066.
    show({face(square(1200, 1000, 500))}); // 60 % of it is where it was
    EXPECT_LT(count(), 150);
    EXPECT_EQ(manager.objects[0].rect.start.x, 1066);
    // A single frame without the face is enough to forget it; when it returns, its count begins at
    // 0 again.
    show({});
    EXPECT_EQ(manager.objects[0].type, RoiType::NOTSET);
    show({still});
    EXPECT_EQ(count(), 0);
}

TEST_F(Rois, ObjectsMustBeLargeEnoughForTheirPlace) {
    manager.intent = VIDEO;
    // Seven frames are enough to confirm a video's objects. The constraint is applied only then,
    // and the flags are read from the first two slots.
    const auto rejected = [&](std::initializer_list<Roi> rois) {
        show(rois, 7);
        manager.applyObjectSizeConstraint(tele.focusTuning);
        return std::vector{manager.objects[0].rejected, manager.objects[1].rejected};
    };
    // The large one is centred on (2000, 1500), the middle of the frame; the small one on (2000,
    // 975), above it.
    const Roi large = face(square(1800, 1300, 400)), small = face(square(1825, 800, 350));
    EXPECT_THAT(rejected({small, large}), testing::ElementsAre(false, false)); // nothing is known
    // Until this is set there is nothing to judge a place by, and no object is rejected.
    manager.visibleRect = frame;
    EXPECT_THAT(rejected({small, large}), testing::ElementsAre(false, true));
    // Size alone doesn't help: this one is the largest here, but its centre is (750, 750).
    EXPECT_TRUE(rejected({face(square(0, 0, 1500))})[0]); // too far outside
}

} // namespace
} // namespace PDAF
