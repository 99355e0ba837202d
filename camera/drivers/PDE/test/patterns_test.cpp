// Drawn pictures: spots on a plain ground, which the engine has found where they are.

#include "camera/drivers/PDE/ProbingPatternDetection.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>

namespace {

constexpr unsigned group_size = spots::group_size_least;

struct Patterns : testing::Test {
    static constexpr int width = 1104, height = 1312, columns = 444, rows = 528;

    Patterns() {
        // Both focal lengths are 2.8 / 0.0028 = 1000 pixels. With 25 between the lenses, the
        // reference at 500 has a parallax of 1000 * 25 / 500 = 50 pixels.
        module->projector.efl = module->ir.efl = 2.8;
        module->projector.pixelSize = module->ir.pixelSize = 0.0028;
        module->projector.ppx = module->ir.ppx = 0.0028 * width / 2;
        module->projector.ppy = module->ir.ppy = 0.0028 * height / 2;
        module->projectorT[0] = module->referenceCameraT[0] = -25;
        module->referenceDistance = 500;
        module->referenceNormal[2] = 1;
        module->projectorR[0] = module->projectorR[4] = module->projectorR[8] = 1;
        EXPECT_TRUE(detector->setPceCalib(module.get(), sizeof(*module)));
        // The refused call comes second on purpose: the tests still find words afterwards, so it
        // must leave the accepted calibration in place.
        EXPECT_FALSE(detector->setPceCalib(module.get(), sizeof(*module) - 1));
        // This and the 60 * 32 in dx belong together. If only one changes, the spots no longer
        // count as unmoved.
        config.defaultShiftX = -60;
        config.processingScale = 0.8;
    }

    /// Each group has its positions in two rows.
    static spots::Spot spot(unsigned position, unsigned group) {
        // Places count in 32nds of a pixel. Position 13 of group 10 lies at x = 60 + 108 + 30 =
        // 198 and y = 60 + 100 + 20 = 180, stored as 6336 and 5760.
        return {static_cast<std::uint16_t>(32 * (60 + group % 9 * 108 + position % 10 * 10)),
                static_cast<std::uint16_t>(32 * (60 + group / 9 * 100 + position / 10 * 20)), 0};
    }
    // Builds a spot file in memory: head, pattern, then for each reference a count and its spots.
    // `first` is the word that type 0 must show, in the low ten bits; `second`, that of type 1,
    // lies in the ten above.
    static std::vector<std::byte> database(std::uint32_t first, std::uint32_t second,
                                           std::uint32_t version = 1, std::uint8_t references = 1,
                                           unsigned count = spots::groups * group_size) {
        std::vector<std::byte> file;
        const auto put = [&file](const auto& record) {
            const auto bytes = std::as_bytes(std::span(&record, 1));
            file.insert(file.end(), bytes.begin(), bytes.end());
        };
        put(spots::SpotFile{version, first | second << 10 | 5u << 20, 1});
        put(spots::PatternHead{0, references});
        for (int i = 0; i < references; ++i) {
            put(static_cast<std::uint16_t>(count));
            for (unsigned k = 0; k < count; ++k)
                put(spot(k % group_size, k / group_size));
        }
        return file;
    }
    // The bytes stay in the fixture, so that a test can load the same file again.
    void load(std::uint32_t first, std::uint32_t second) {
        file = database(first, second);
        ASSERT_TRUE(detector->setSpotDB(file.data(), file.size()));
    }

    /// Pixels of 14 bits. A spot's light is a share of the ground's, without black.
    void draw(std::uint32_t type, const std::function<double(unsigned)>& light) {
        // Wipes the picture drawn before. With a black level of 50, light 1 gives 150 like the
        // ground and can't be seen, 3 gives 350 and 0.7 gives 120, darker than the ground. The
        // factor 16 comes on top.
        std::ranges::fill(picture, 16 * 150);
        for (unsigned position = 0; position < spots::positions; ++position)
            for (unsigned group = 0; group < spots::groups; ++group) {
                // Type 0 uses the second row of each group, positions 10 to 19, and other types
                // the first.
                const spots::Spot at = spot(position + (type == 0 ? 10 : 0), group);
                for (int y = -3; y <= 3; ++y)
                    for (int x = -3; x <= 3; ++x)
                        picture[std::size_t(at.y / 32 + y) * width + at.x / 32 + x] =
                            static_cast<std::uint16_t>(16 * (50 + 100 * light(position)));
            }
    }
    void draw(std::uint32_t type, std::uint32_t word) {
        draw(type, [&](unsigned k) { return spots::is_lit(word, k) ? 3.0 : 1.0; });
    }
    // The tests expect 0 for the right word, 10 when it isn't seen, -1 when there is nothing to
    // compare with, and 999 for type 2.
    int detect(std::uint32_t type, const FaceRoi& face = {}, std::uint32_t pattern = 0,
               std::uint32_t reference = 0) {
        const PPDImage ir = {picture.data(), width, height, 2 * width};
        const PPDImage x = {dx.data(), columns, rows, 2 * columns};
        const PPDImage y = {dy.data(), columns, rows, 2 * columns};
        return detector->detect(ir, &config, pattern, reference, type, x, y, face);
    }

    std::unique_ptr<ProbingPatternDetection> detector = std::make_unique<ProbingPatternDetection>();
    std::unique_ptr<sCIspCmdChTarsaCalibration> module =
        std::make_unique<sCIspCmdChTarsaCalibration>();
    PCEDepthConfig config;
    std::vector<std::byte> file;
    std::vector<std::uint16_t> picture = std::vector<std::uint16_t>(width * height);
    /// Nothing has moved.
    std::vector<std::uint16_t> dx = std::vector<std::uint16_t>(columns * rows, 60 * 32 + 16);
    std::vector<std::uint16_t> dy = std::vector<std::uint16_t>(columns * rows, 16);
};

constexpr std::uint32_t word = spots::code_book[3], other = spots::code_book[20];

TEST_F(Patterns, OnlyTheExpectedWordIsFound) {
    EXPECT_EQ(detect(0), -1) << "without spots";
    load(word, other);
    draw(0, word);
    EXPECT_EQ(detect(0), 0);
    EXPECT_EQ(detect(2), 999);
    EXPECT_EQ(detect(0, {}, 4), -1);
    EXPECT_EQ(detect(0, {}, 1), -1) << "the file has no such pattern";
    EXPECT_EQ(detect(0, {}, 0, 1), -1);
    draw(0, other);
    EXPECT_EQ(detect(0), 10);
    draw(1, other);
    EXPECT_EQ(detect(1), 0);
    draw(1, [](unsigned) { return 1.0; });
    EXPECT_EQ(detect(1), 10) << "all words are alike";

    // A face's spots are enough. Those that the engine hasn't found don't count.
    draw(0, word);
    const FaceRoi face = {400, 500, 300, 300, {}, FaceRoi::FACE};
    EXPECT_EQ(detect(0, face), 0);
    EXPECT_EQ(detector->measurement()[9], spots::is_lit(word, 9) ? 80 : detector->measurement()[9]);
    // The picture still shows the right word. Only the engine's matches are gone, so the 10 comes
    // from them alone.
    std::ranges::fill(dx, std::uint16_t{511 * 32});
    EXPECT_EQ(detect(0), 10);
}

/// Two words that differ in one lit position.
std::pair<std::uint32_t, std::uint32_t> neighbours() {
    // Two words with equally many lit positions differ in two bits if one light has moved: 0011
    // and 0101 give 0110.
    for (const std::uint32_t a : spots::code_book)
        for (const std::uint32_t b : spots::code_book)
            if (std::popcount(a ^ b) == 2) return {a, b};
    return {};
}

TEST_F(Patterns, AnEmitterThatStaysDarkStopsToCount) {
    const auto [expected, rival] = neighbours();
    load(expected, expected);
    // The light that only the expected word has. Without it the picture shows just what both words
    // share: of 0011 and 0101, 0001 is left.
    const std::uint32_t dead = expected & ~rival;
    // Position 0 is the highest of the ten bits, hence 9 - k. The dead spot is drawn darker than
    // the ground.
    draw(0, [&](unsigned k) {
        return (dead >> (9 - k) & 1) != 0 ? 0.7 : spots::is_lit(expected, k) ? 3.0 : 1.0;
    });
    // The detector remembers from call to call: fifty pictures fail, and the next, unchanged,
    // passes. A new detector, or fewer calls, would not get there.
    for (int i = 0; i < 50; ++i)
        ASSERT_EQ(detect(0), 10) << i;
    EXPECT_EQ(detect(0), 0);
    draw(0, expected);
    EXPECT_EQ(detect(0), 0);
    // It is still a word of the book.
    EXPECT_TRUE(detector->setSpotDB(file.data(), file.size()));
    EXPECT_EQ(detect(0), 0);
}

TEST_F(Patterns, FilesAreCheckedToTheirLastByte) {
    const auto loads = [&](const std::vector<std::byte>& file, std::size_t lacking = 0) {
        // A copy of just the right length, so that a read past its end leaves the allocation.
        const std::vector<std::byte> exact(file.begin(), file.end() - std::ptrdiff_t(lacking));
        return detector->setSpotDB(exact.data(), exact.size());
    };
    const auto whole = database(word, other, 2, 3);
    EXPECT_TRUE(loads(whole));
    // Cuts off the last byte, then leaves only 15, 12, 8 and no bytes.
    for (const std::size_t lacking :
         {std::size_t{1}, whole.size() - 15, whole.size() - 12, whole.size() - 8, whole.size()})
        EXPECT_FALSE(loads(whole, lacking)) << lacking;
    // The whole file was accepted before. A refused one must not leave it in use.
    EXPECT_EQ(detect(0), -1);
    EXPECT_FALSE(loads(database(word, other, 3)));
    EXPECT_FALSE(loads(database(word, other, 1, 28, 1)));
    EXPECT_FALSE(loads(database(word, 0x3FF)));
    EXPECT_FALSE(loads(database(0x3FF, other)));
    const auto few = database(word, other, 1, 1, 60);
    EXPECT_TRUE(detector->setSpotDB(few.data(), few.size()));
    EXPECT_EQ(detect(0), -1) << "too few spots for ten positions";
}

} // namespace
